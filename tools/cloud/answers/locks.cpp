// What the cloud holds for door locks: passwords until a lock has confirmed them,
// fingerprints until they are fetched, and the keys of the locks that have an auth key.
#include "runtime/aes128.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_answers.h"

namespace {

// Serves gateways with what waits for their locks, and sets up session keys with locks. Passwords
// and fingerprints are items in two lists of the home; a gateway is shown those whose lock is its
// device. An item leaves when its password is acknowledged or its fingerprint file fetched. The
// key exchange stores nothing and works out the lock's key from its uuid at each call. Saving and
// loading treat both lists alike, through one table.
constexpr size_t FINGER_BYTES = 200;
// 31536000 seconds. The product is an int before it is widened, so a span of more than 68 years
// would overflow here.
constexpr int64_t FINGER_VALID_S = 365 * 86400;

// An item whose lock has left the home is no gateway's: it is passed over in the answers but stays
// in its list.
bool is_of(const CLOUD_HOME_S& home, const CLOUD_GATEWAY_S& gw, const CLOUD_LOCK_ITEM_S& item) {
    const auto lock = home.devices.find(item.lock);
    return lock != home.devices.end() && lock->second.gw == gw.dev_id;
}

// The caller chooses the name under which the number goes out: "operate" for passwords, "sn" for
// fingerprints, "number" in the saved state. The list owns the result, so a caller may add fields
// to it but must not free it.
cJSON* add_item(cJSON* list, const CLOUD_LOCK_ITEM_S& item, const char* number) {
    cJSON* json = cJSON_CreateObject();
    cJSON_AddItemToArray(list, json);
    cJSON_AddStringToObject(json, "mac", item.lock.c_str());
    cJSON_AddNumberToObject(json, number, item.number);
    if (!item.value.empty()) cJSON_AddStringToObject(json, "result", item.value.c_str());
    return json;
}

// The oldest that the request names.
void take_out(std::vector<CLOUD_LOCK_ITEM_S>& items, const cJSON* body, const char* number) {
    // Lock and number both have to match. Only one item goes, so a second with the same pair waits
    // for the next request, and a request that matches nothing changes nothing.
    const auto item = std::ranges::find_if(items, [&](const CLOUD_LOCK_ITEM_S& each) {
        return each.lock == json_string(body, "mac") && each.number == json_int(body, number);
    });
    if (item != items.end()) items.erase(item);
}

CLOUD_ANSWER_S on_passwords(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S&) {
    const JSON_PTR list(cJSON_CreateArray());
    // Listing takes nothing out, so a password is offered again until it is acknowledged.
    for (const CLOUD_LOCK_ITEM_S& item : home.passwords)
        if (is_of(home, gw, item)) add_item(list.get(), item, "operate");
    return cloud_result(list);
}

CLOUD_ANSWER_S on_password_ack(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    // The number that the list calls "operate" comes back as "dpId".
    take_out(home.passwords, call.body, "dpId");
    return cloud_says_true(home, gw, call);
}

CLOUD_ANSWER_S on_fingers(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const JSON_PTR list(cJSON_CreateArray());
    for (const CLOUD_LOCK_ITEM_S& item : home.fingers) {
        if (!is_of(home, gw, item)) continue;
        cJSON* json = add_item(list.get(), item, "sn");
        // The year runs from the moment of asking and isn't stored, so each listing moves both
        // ends. The times are strings here, not numbers.
        cJSON_AddStringToObject(json, "effectiveTime", std::to_string(call.now_s).c_str());
        cJSON_AddStringToObject(json, "invalidTime",
                                std::to_string(call.now_s + FINGER_VALID_S).c_str());
    }
    return cloud_result(list);
}

// Every finger has a file, made of its number.
CLOUD_ANSWER_S on_finger_file(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    take_out(home.fingers, call.body, "sn");
    // Each round appends the 32 bytes of the hash of all so far. The number 7 starts with 1 byte
    // and reaches 225 after 7 rounds, which is cut to 200, or 400 hex digits. The list isn't
    // consulted, so a second fetch gives the same file.
    std::string file = std::to_string(json_int(call.body, "sn"));
    while (file.size() < FINGER_BYTES) file += cloud_sha256(file);
    return {json_quoted(cloud_hex(file.substr(0, FINGER_BYTES))), {}};
}

// The lock has signed a value with its auth key. It gets a secret under that key, signs
// that as its proof, and takes the first half as the session key.
CLOUD_ANSWER_S on_auth_key(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    const std::string key =
        cloud_sha256("auth key of " + json_string(call.body, "uuid")).substr(0, AES128_BLOCK);
    const auto value = uni_ascs_to_hex(json_string(call.body, "encryptedAuthKey"));
    // The lock sends only the first AES128_BLOCK bytes, and only those are compared; the answer
    // carries the signature in full. A mismatch ends the call before a secret is made.
    const std::string signature = cloud_hmac(key, text_of(value));
    if (text_of(uni_ascs_to_hex(json_string(call.body, "hmac"))) !=
        signature.substr(0, AES128_BLOCK))
        return cloud_failure("PARAM_INVALID");

    // Whole blocks need no padding, so the sealed secret is just as long as the plain one.
    std::array<uint8_t, 2 * AES128_BLOCK> secret, sealed;
    uni_random_bytes(secret);
    (void)aes128_ecb_encode_raw(secret, sealed,
                                bytes_of(key).first<AES128_BLOCK>());  // whole blocks
    const JSON_PTR json(cJSON_CreateObject());
    const auto add = [&](const char* name, std::string_view bytes) {
        cJSON_AddStringToObject(json.get(), name, cloud_hex(bytes).c_str());
    };
    add("hmacRandomA", signature);
    add("aesRandomB", text_of(sealed));
    // Signs the plain secret, not the sealed one, so it can be checked only after decrypting.
    add("hmacRandomB", cloud_hmac(key, text_of(secret)));
    add("sessionKey", text_of(secret).substr(0, AES128_BLOCK));
    return cloud_result(json);
}

// The names are keys in the saved state, so renaming one loses what was saved under it. A further
// list needs just a row here to be saved and loaded.
constexpr struct {
    const char* name;
    std::vector<CLOUD_LOCK_ITEM_S> CLOUD_HOME_S::*items;
} LISTS[] = {{"passwords", &CLOUD_HOME_S::passwords}, {"fingers", &CLOUD_HOME_S::fingers}};

void save(const CLOUD_HOME_S& home, cJSON* root) {
    for (const auto& [name, items] : LISTS) {
        cJSON* list = cJSON_AddArrayToObject(root, name);
        for (const CLOUD_LOCK_ITEM_S& item : home.*items) add_item(list, item, "number");
    }
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    for (const auto& [name, items] : LISTS) {
        const cJSON* json = nullptr;
        // Appends in the saved order, so the oldest item stays first for take_out.
        cJSON_ArrayForEach(json, cJSON_GetObjectItem(root, name))
            (home.*items)
                .push_back({json_string(json, "mac"), json_int(json, "number"),
                            json_string(json, "result")});
    }
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.zigbee.lock.temppwd.confirm.list", on_passwords},
    {"rori.device.zigbee.lock.temppwd.ack", on_password_ack},
    {"rori.device.lock.remotepwd.create", cloud_says_true},
    {"rori.device.lock.finger.distributed.list", on_fingers},
    {"rori.device.lock.finger.distributed.get", on_finger_file},
    {"rori.device.fa.config.get", on_auth_key},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_LOCKS = {.apis = APIS, .save = save, .load = load};
