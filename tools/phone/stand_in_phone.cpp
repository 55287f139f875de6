#include "tools/phone/stand_in_phone.h"

#include <mbedtls/hkdf.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>

#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

constexpr size_t RAND_SIZE = 16;
constexpr size_t ENVELOPE_HEAD_SIZE = 15;
constexpr int PROTOCOL_COMMAND = 5;

enum TYPE_E : uint32_t {
    KEY_START = 3,
    KEY_ANSWER = 4,
    KEY_FINISH = 5,
    REPORT = 8,
    TOKEN = 12,
    COMMAND = 13,
    QUERY = 16,
    AP_ANNOUNCEMENT = 17,
    REFRESH = 18,
    ADD_SUB_DEVICE = 14,
    EXTENSION = 64,
};

JSON_PTR parse(std::string_view text) {
    return JSON_PTR(cJSON_ParseWithLength(text.data(), text.size()));
}

JSON_PTR object_with(const char* name, std::string_view text) {
    JSON_PTR object(cJSON_CreateObject());
    if (!text.empty()) cJSON_AddStringToObject(object.get(), name, std::string(text).c_str());
    return object;
}

// Null for what is no broadcast of a gateway for phones. Those between gateways
// come to the same port under the same key.
JSON_PTR read_broadcast(std::string_view bytes, std::string_view key) {
    LAN_FRAME_S frame;
    if (lan_frame_open(LAN_FORM_LPV35, bytes, key, frame) != 0 || lan_frame_take_word(frame) != 0)
        return nullptr;
    JSON_PTR root = parse(frame.payload);
    const char* mark = frame.type == AP_ANNOUNCEMENT ? "apConfigType" : "clientLink";
    return cJSON_HasObjectItem(root.get(), mark) ? std::move(root) : nullptr;
}

std::string provisioning_key(std::string_view uuid, std::string_view auth_key,
                             std::string_view label) {
    std::array<uint8_t, LAN_KEY_SIZE> key{};
    (void)mbedtls_hkdf(mbedtls_md_info_from_type(MBEDTLS_MD_SHA256), bytes_of(uuid).data(),
                       uuid.size(), bytes_of(auth_key).data(), auth_key.size(),
                       bytes_of(label).data(), label.size(), key.data(),
                       key.size());  // no gateway takes the zeros of a failure
    return std::string(text_of(key));
}

std::string session_key(std::string_view local_key, std::string_view ours,
                        std::string_view theirs) {
    std::string mixed(ours);
    for (size_t i = 0; i < mixed.size(); i++) mixed[i] = char(mixed[i] ^ theirs[i]);
    const std::string sealed = cloud_seal_iv(local_key, ours.substr(0, CLOUD_IV_SIZE), {}, mixed);
    return sealed.substr(CLOUD_IV_SIZE, LAN_KEY_SIZE);
}

}  // namespace

JSON_PTR StandInPhone::find(std::string_view id, int timeout_ms) const {
    const std::string key(text_of(uni_md5_digest(bytes_of(settings_.key))));
    return phone_hear_broadcast(netns_, timeout_ms, [&](std::string_view bytes) {
        JSON_PTR found = read_broadcast(bytes, key);
        const auto is = [&](const char* name) { return json_string(found.get(), name) == id; };
        return id.empty() || is("gwId") || is("uuid") ? std::move(found) : nullptr;
    });
}

int StandInPhone::open(const std::string& ip, std::string key, int timeout_ms) {
    disconnect();
    link_ = std::make_unique<PhoneLink>(LAN_FORM_LPV35, LAN_FORM_LPV35, std::move(key));
    return link_->connect(netns_, ip, timeout_ms);
}

int StandInPhone::negotiate(std::string_view local_key, int timeout_ms) {
    std::array<uint8_t, RAND_SIZE> random;
    uni_random_bytes(random);
    const std::string_view ours = text_of(random);
    (void)send(KEY_START, ours);  // a failure leaves it without an answer, as below
    const PHONE_ANSWER_S answer = wait_frame(KEY_ANSWER, timeout_ms);
    if (answer.word != 0) return -2;
    const std::string theirs = answer.text.substr(0, RAND_SIZE);
    if (answer.text != theirs + cloud_hmac(local_key, ours)) return -3;
    (void)link_->send(KEY_FINISH, cloud_hmac(local_key, theirs),
                      session_key(local_key, ours, theirs));
    // Nothing answers that frame: only the next one shows that the gateway took it.
    return request(PHONE_HEARTBEAT, {}, timeout_ms).word == 0 ? 0 : -2;
}

int StandInPhone::connect(const std::string& ip, std::string_view local_key, int timeout_ms) {
    int ret = open(ip, std::string(local_key), timeout_ms);
    if (ret == 0) ret = negotiate(local_key, timeout_ms);
    if (ret == 0) link_->keep_alive();
    if (ret != 0) disconnect();
    return ret;
}

int StandInPhone::connect_unbound(const std::string& ip, std::string_view uuid,
                                  std::string_view auth_key, int timeout_ms) {
    int ret = open(ip, provisioning_key(uuid, auth_key, settings_.label), timeout_ms);
    if (ret == 0 && request(PHONE_HEARTBEAT, {}, timeout_ms).word != 0) ret = -2;
    if (ret == 0) link_->keep_alive();
    if (ret != 0) disconnect();
    return ret;
}

void StandInPhone::disconnect() {
    link_.reset();
    values_.clear();
}

int StandInPhone::send(uint32_t type, std::string_view payload) {
    return link_ ? link_->send(type, payload) : -1;
}

PHONE_ANSWER_S StandInPhone::request(uint32_t type, std::string_view payload, int timeout_ms) {
    return send(type, payload) == 0 ? wait_frame(type, timeout_ms) : PHONE_ANSWER_S();
}

PHONE_ANSWER_S StandInPhone::bind(std::string_view token) {
    return request(TOKEN, json_text(object_with("token", token)));
}

std::string StandInPhone::envelope(std::string_view json) {
    return std::string(
        text_of(ByteWriter().text("3.5").fill(4).be32(++serial_).be32(1).text(json).view()));
}

PHONE_ANSWER_S StandInPhone::set(std::string_view cid, int dp, std::string_view value) {
    while (take_values(0)) continue;
    std::erase_if(values_, [&](const VALUE_S& old) { return old.cid == cid && old.dp == dp; });

    JSON_PTR item(cJSON_ParseWithOpts(std::string(value).c_str(), nullptr, true));
    if (!item) item.reset(cJSON_CreateString(std::string(value).c_str()));
    JSON_PTR data = object_with("cid", cid);
    cJSON_AddItemToObject(cJSON_AddObjectToObject(data.get(), "dps"), std::to_string(dp).c_str(),
                          item.release());
    const JSON_PTR message(cJSON_CreateObject());
    cJSON_AddNumberToObject(message.get(), "protocol", PROTOCOL_COMMAND);
    cJSON_AddNumberToObject(message.get(), "t", double(std::time(nullptr)));
    cJSON_AddItemToObject(message.get(), "data", data.release());
    return request(COMMAND, envelope(json_text(message)));
}

PHONE_ANSWER_S StandInPhone::query(std::string_view cid) {
    return request(QUERY, json_text(object_with("cid", cid)));
}

PHONE_ANSWER_S StandInPhone::refresh(std::string_view cid, std::span<const int> dpids) {
    const JSON_PTR message = object_with("cid", cid);
    cJSON* list = cJSON_AddArrayToObject(message.get(), "dpId");
    for (const int dp : dpids) cJSON_AddItemToArray(list, cJSON_CreateNumber(dp));
    return request(REFRESH, json_text(message));
}

PHONE_ANSWER_S StandInPhone::ext(std::string_view req_type, std::string_view data) {
    const JSON_PTR message = object_with("reqType", req_type);
    if (!data.empty()) cJSON_AddRawToObject(message.get(), "data", std::string(data).c_str());
    return request(EXTENSION, json_text(message));
}

PHONE_ANSWER_S StandInPhone::permit(int seconds) {
    return request(ADD_SUB_DEVICE, R"({"type":0,"time":)" + std::to_string(seconds) + '}');
}

// The report and the empty answer have the same type, and either may come first.
JSON_PTR StandInPhone::online(std::span<const std::string> cids, int timeout_ms) {
    PHONE_ANSWER_S frame =
        ext("subdev_online_stat_query", R"({"cids":)" + json_text(json_array_of(cids)) + '}');
    JSON_PTR report;
    for (bool answered = false; frame.word == 0; frame = wait_frame(EXTENSION, timeout_ms)) {
        answered = answered || frame.text.empty();
        if (!report) report.reset(cJSON_Parse(frame.text.c_str()));
        if (answered && report) return JSON_PTR(cJSON_DetachItemFromObject(report.get(), "data"));
    }
    return nullptr;
}

JSON_PTR StandInPhone::wait_any_report(int timeout_ms) {
    const PHONE_ANSWER_S report = wait_frame(REPORT, timeout_ms);
    if (!report.text.starts_with("3.5") || report.text.size() < ENVELOPE_HEAD_SIZE) return nullptr;
    const JSON_PTR message = parse(std::string_view(report.text).substr(ENVELOPE_HEAD_SIZE));
    return JSON_PTR(cJSON_DetachItemFromObject(message.get(), "data"));
}

bool StandInPhone::take_values(int timeout_ms) {
    const JSON_PTR data = wait_any_report(timeout_ms);
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, cJSON_GetObjectItem(data.get(), "dps"))
        if (dp->string)
            values_.push_back(
                {json_string(data.get(), "cid"), std::atoi(dp->string), json_text(dp)});
    return data != nullptr;
}

JSON_PTR StandInPhone::wait_report(std::string_view cid, int dp, int timeout_ms) {
    const Deadline deadline(timeout_ms);
    do {
        const auto found = std::ranges::find_if(
            values_, [&](const VALUE_S& value) { return value.cid == cid && value.dp == dp; });
        if (found == values_.end()) continue;
        JSON_PTR value = parse(found->json);
        values_.erase(found);
        return value;
    } while (take_values(deadline.left_ms()));
    return nullptr;
}

PHONE_ANSWER_S StandInPhone::wait_frame(uint32_t type, int timeout_ms) {
    auto frame = link_ ? link_->take(type, timeout_ms) : std::nullopt;
    if (!frame) return {};
    return {frame->ret_code != 0, std::move(frame->payload)};
}

bool StandInPhone::wait_closed(int timeout_ms) {
    return !link_ || link_->wait_closed(timeout_ms);
}

int StandInPhone::send_raw(std::string_view bytes) {
    return link_ ? link_->send_raw(bytes) : -1;
}

void StandInPhone::stop_reading(bool stop) {
    if (link_) link_->set_reading(!stop);
}
