// What the user does with infrared remotes in the app.
#include <algorithm>

#include "runtime/uni_codec.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_screens.h"
#include "tools/cloud/cloud_state.h"

namespace {

constexpr int GATEWAY_REQUEST = 64;
constexpr int SCREEN_NOTICE = 903;
constexpr int DP_CONTROL = 201, DP_LEARNED = 202;
// Learned keys are numbered from here by the length of the key list: with 3 keys in it, the next
// gets 2000003.
constexpr int FIRST_LEARNED_ID = 2'000'000;

// "ir_control" or "ir_code_copy", to the blaster's gateway.
int ask_gateway(StandInCloud& cloud, const char* request, const std::string& blaster,
                const std::string& members) {
    // `members` is pasted in before the closing brace, so it must hold at least one member and no
    // braces around them.
    return cloud.send(blaster, GATEWAY_REQUEST,
                      R"({"reqType":)" + json_quoted(request) + R"(,"dev_id":)" +
                          json_quoted(blaster) + R"(,"lang":"zh",)" + members + '}');
}

int tell_blaster(StandInCloud& cloud, const std::string& blaster, const char* control) {
    // Quoted twice, because the data point is a string whose content is itself a JSON text.
    return cloud.set(blaster, DP_CONTROL,
                     json_quoted(R"({"control":)" + json_quoted(control) +
                                 R"(,"ver":"3","devid":)" + json_quoted(blaster) + '}'));
}

// The DP is raw, and holds a JSON text. Empty: there is none.
std::string code_in(const JSON_PTR& value) {
    // A wait that ran out, a value that is no string and bad base64 all end in "".
    std::vector<uint8_t> bytes;
    if (!cJSON_IsString(value.get()) || uni_base64_decode(value->valuestring, bytes) != 0)
        return "";
    return json_string(json_parse_whole(text_of(bytes)).get(), "data");
}

// Gives the member by which "ir_code_copy" names it.
std::string add_learned_key(CLOUD_REMOTE_S& remote, const std::string& name,
                            const std::string& code) {
    // Relies on "keyCodeList" being an array, which add_remote() checked. The id is taken from its
    // length before the new key is added.
    const JSON_PTR library = json_parse_whole(remote.library);
    cJSON* keys = cJSON_GetObjectItem(library.get(), "keyCodeList");
    const std::string id = std::to_string(FIRST_LEARNED_ID + cJSON_GetArraySize(keys));
    const std::string key = R"({"key":)" + json_quoted(name) + R"(,"keyId":)" + id +
                            R"(,"weatherStudy":1,"compressPulse":)" + json_quoted(code) + '}';
    // The array takes ownership of the parsed key, which is freed along with `library`.
    cJSON_AddItemToArray(keys, cJSON_Parse(key.c_str()));
    remote.library = json_text(library);
    remote.changed++;
    // Air conditioners name a learned key by its name, other remotes by its id.
    return remote.is_air() ? R"("keys":[)" + json_quoted(name) + ']' : R"("keyIds":[)" + id + ']';
}

}  // namespace

// Returns the new device's id, or "" when the blaster is unknown, the library has no key list, or
// saving or the request fails.
std::string StandInCloud::add_remote(std::string_view blaster, const std::string& category,
                                     std::string_view library) {
    const std::string blaster_id = device_id(blaster);
    const JSON_PTR json = json_parse_whole(library);
    if (blaster_id.empty() || !cJSON_IsArray(cJSON_GetObjectItem(json.get(), "keyCodeList")))
        return "";
    const CLOUD_REMOTE_S remote = {blaster_id, category, json_text(json), now_s()};
    const std::string pid = remote.is_air() ? "homeair000000001" : "homeremote000001";

    std::unique_lock lock(st_->mtx);
    CLOUD_HOME_S& home = st_->home;
    // Empty at first so that the loop runs at least once; it ends at the first free number, -v-2
    // if only -v-1 is taken.
    std::string node;
    for (int n = 1; node.empty() || home.devices.contains(node); n++)
        node = blaster_id + "-v-" + std::to_string(n);
    home.remotes[node] = remote;
    // The remote gets the blaster's gateway, as it is reached through it.
    CLOUD_DEVICE_S& device = home.devices[node] = {.gw = home.devices[blaster_id].gw,
                                                   .name = category,
                                                   .pid = pid,
                                                   .schema_id = cloud_schema_id(pid)};
    // Starting values as JSON texts within the ranges of the product's schema, hence the quotes
    // around the two enums.
    if (remote.is_air())
        device.dps = {
            {101, "false"}, {102, R"("0")"}, {103, "20"}, {104, R"("0")"}, {105, "false"}};
    const std::string members = R"("operate":1,"vir_dev":[{"id":)" +
                                json_quoted(cloud_screen_id(home, node)) + R"(,"name":)" +
                                json_quoted(category) + "}]";
    lock.unlock();
    return cloud_save(*st_) == 0 && ask_gateway(*this, "ir_control", blaster_id, members) == 0
               ? node
               : "";
}

// Returns -2 for something that is no remote and -1 when no code came; otherwise 0 or the error of
// the step that failed.
int StandInCloud::learn(std::string_view remote, const std::string& key, int timeout_ms) {
    const std::string node = device_id(remote);
    const CLOUD_HOME_S known = home();
    if (!known.remotes.contains(node)) return -2;
    const std::string& blaster = known.remotes.at(node).blaster;
    // Must come before "study", or the wait below could take an earlier code for the new one.
    st_->events.forget(CLOUD_EVENT_E::REPORT, blaster, std::to_string(DP_LEARNED));
    if (const int ret = tell_blaster(*this, blaster, "study")) return ret;
    const std::string code = code_in(wait_report(blaster, DP_LEARNED, timeout_ms));
    // "study_exit" stands first so that it is sent even when no code came.
    if (tell_blaster(*this, blaster, "study_exit") != 0 || code.empty()) return -1;

    // The wait ran without the lock, so the key is added to the live home, not to the copy in
    // `known`.
    std::unique_lock lock(st_->mtx);
    const std::string listed = add_learned_key(st_->home.remotes.at(node), key, code);
    lock.unlock();
    int ret = cloud_save(*st_);
    const std::string id = json_quoted(cloud_screen_id(known, node));
    // Once a step fails, no more panels are told and the gateway is not asked; the first error is
    // returned.
    for (const CLOUD_GATEWAY_S& gw : known.gateways)
        if (ret == 0 && gw.panel && gw.bound && gw.home.empty())
            ret = send(gw.dev_id, SCREEN_NOTICE,
                       R"({"type":"screen_infrared_diy","body":{"id":)" + id + "}}",
                       R"({"type":"update"})");
    return ret != 0 ? ret
                    : ask_gateway(*this, "ir_code_copy", blaster,
                                  R"("vir_dev_id":)" + id + ',' + listed);
}
