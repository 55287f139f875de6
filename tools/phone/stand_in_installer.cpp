#include "tools/phone/stand_in_installer.h"

#include <algorithm>

#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_envelope.h"

namespace {

constexpr char ENVELOPE[] = "3.3";
constexpr uint32_t PROTOCOL_COMMAND = 5;
constexpr size_t LOG_HEAD_BYTES = 8;

std::string key_of(std::string_view text) {
    return std::string(text_of(uni_md5_digest(bytes_of(text))));
}

// None: it was another key. Nothing but the look of the text tells that.
std::optional<std::string> open_text(std::string_view key, std::string_view payload) {
    std::string text;
    if (lan_ecb_decrypt(key, payload, text) != 0) return std::nullopt;
    const size_t padding = uint8_t(text.back());
    if (padding == 0 || !text.ends_with(std::string(padding, text.back()))) return std::nullopt;
    text.erase(text.size() - padding);
    const auto is_noise = [](uint8_t c) { return c < ' ' && !std::isspace(c); };
    return std::ranges::any_of(text, is_noise) ? std::nullopt : std::optional(text);
}

PHONE_ANSWER_S read_answer(const std::optional<LAN_FRAME_S>& frame) {
    if (!frame) return {};
    PHONE_ANSWER_S answer = {frame->ret_code != 0, frame->payload};
    if (frame->type == ENGR_FRM_REPORT)
        (void)rori_parse_protocol_data(ENVELOPE, frame->payload, INSTALLER_LOCAL_KEY, answer.text);
    else if (const auto text = open_text(INSTALLER_LOCAL_KEY, frame->payload))
        answer.text = *text;
    else
        answer.text = open_text(key_of(INSTALLER_KEY), frame->payload).value_or(answer.text);
    return answer;
}

JSON_PTR read_broadcast(std::string_view bytes) {
    LAN_FRAME_S frame;
    if (lan_frame_open(LAN_FORM_CODE_CRC, bytes, {}, frame) != 0) return nullptr;
    const auto text = open_text(key_of(PHONE_SETTINGS_S().key), frame.payload);
    return frame.type == ENGR_FRM_DISCOVERY && text ? JSON_PTR(cJSON_Parse(text->c_str()))
                                                    : nullptr;
}

}  // namespace

std::string installer_describe(std::string_view image, std::string_view version) {
    return R"("swVer":)" + json_quoted(version) + R"(,"fileSize":)" + std::to_string(image.size()) +
           R"(,"fileMd5":)" + json_quoted(uni_hex_to_ascs(uni_md5_digest(bytes_of(image))));
}

JSON_PTR StandInInstaller::find(int timeout_ms) const {
    return phone_hear_broadcast(netns_, timeout_ms, read_broadcast);
}

int StandInInstaller::connect(const std::string& ip, int timeout_ms) {
    disconnect();
    link_ = std::make_unique<PhoneLink>(LAN_FORM_CRC, LAN_FORM_CODE_CRC, "");
    if (link_->connect(netns_, ip, timeout_ms) != 0) return -1;
    link_->keep_alive();
    key_ = INSTALLER_LOCAL_KEY;
    PHONE_ANSWER_S answer = ext("engineer_abi");
    if (answer.text == "parse data error") {
        key_ = key_of(INSTALLER_KEY);
        answer = ext("engineer_abi");
    }
    if (answer.word != 0) return -2;
    const JSON_PTR report(cJSON_Parse(wait_frame(FRM_LAN_EXTRA_PROTOCOL_ENGR).text.c_str()));
    gateway_id_ = json_string(cJSON_GetObjectItem(report.get(), "data"), "gwid");
    return 0;
}

void StandInInstaller::disconnect() {
    link_.reset();
    passed_.clear();
}

int StandInInstaller::send_unsealed(uint32_t type, std::string_view payload) {
    return link_ ? link_->send(type, payload) : -1;
}

int StandInInstaller::send(uint32_t type, std::string_view text) {
    if (text.empty()) return send_unsealed(type, {});
    std::string payload;
    const int ret =
        type == ENGR_FRM_COMMAND || type == ENGR_FRM_COMMAND_NEW
            ? rori_pack_protocol_data(ENVELOPE, text, PROTOCOL_COMMAND, ++serial_, 1, key_, payload)
            : lan_ecb_encrypt(key_, text, payload);
    return ret == 0 ? send_unsealed(type, payload) : ret;
}

PHONE_ANSWER_S StandInInstaller::request(uint32_t type, std::string_view text, int timeout_ms) {
    if (send(type, text) != 0) return {};
    const PHONE_ANSWER_S answer = wait_reply(type, timeout_ms);
    if (type == FRM_USER_BIND_REQ_ENGR && answer.word == 0) key_ = INSTALLER_LOCAL_KEY;
    return answer;
}

PHONE_ANSWER_S StandInInstaller::ext(std::string_view req_type, std::string_view members) {
    return request(FRM_LAN_EXTRA_PROTOCOL_ENGR, R"({"data":{"reqType":)" + json_quoted(req_type) +
                                                    (members.empty() ? "" : ",") +
                                                    std::string(members) + "}}");
}

PHONE_ANSWER_S StandInInstaller::set(std::string_view cid, int dp, std::string_view value) {
    while (take(ENGR_FRM_REPORT, true, 0)) continue;
    return request(ENGR_FRM_COMMAND, (cid.empty() ? "{" : R"({"cid":)" + json_quoted(cid) + ',') +
                                         R"("dps":{")" + std::to_string(dp) +
                                         "\":" + std::string(value) + "}}");
}

PHONE_ANSWER_S StandInInstaller::upgrade(std::string_view cid, std::string_view image,
                                         std::string_view version, int kind) {
    const std::string which =
        R"({"cid":)" + json_quoted(cid) + R"(,"firmwareType":)" + std::to_string(kind);
    PHONE_ANSWER_S answer =
        request(kind == INSTALLER_FW_GATEWAY ? ENGR_FRM_GW_UG_QUERY : ENGR_FRM_DEV_UG_QUERY,
                which + ',' + installer_describe(image, version) + '}');
    if (answer.word == 0) answer = request(ENGR_FRM_UG_START, which + '}');
    while (answer.word == 0) {
        answer = wait_frame(ENGR_FRM_UG_PIECE);
        if (answer.word != 0) return wait_reply(ENGR_FRM_UG_START, 0);  // a late refusal
        const JSON_PTR asked(cJSON_Parse(answer.text.c_str()));
        const auto offset = uint32_t(json_number(asked.get(), "offset"));
        if (offset >= image.size()) return {0, ""};
        const auto piece = image.substr(offset, size_t(json_int(asked.get(), "downloadSize")));
        (void)send_unsealed(ENGR_FRM_UG_PIECE,  // else no further request comes
                            text_of(ByteWriter().be32(offset).text(piece).view()));
    }
    return answer;
}

std::optional<std::string> StandInInstaller::fetch_log() {
    std::string log;
    (void)send(FRM_GET_RORI_LOG, {});  // else nothing comes
    while (const auto frame = take(FRM_GET_RORI_LOG, false, PHONE_WAIT_MS)) {
        if (frame->ret_code != 0 || frame->payload.size() < LOG_HEAD_BYTES) break;
        log += frame->payload.substr(LOG_HEAD_BYTES);
        ByteReader head(frame->payload);
        if (const uint32_t count = head.be32(); head.be32() == count) return log;
    }
    return std::nullopt;
}

std::optional<LAN_FRAME_S> StandInInstaller::take(uint32_t type, bool is_report, int timeout_ms) {
    const auto is_wanted = [&](const LAN_FRAME_S& frame) {
        return frame.type == type && (frame.sequence == 0) == is_report;
    };
    if (const auto old = std::ranges::find_if(passed_, is_wanted); old != passed_.end()) {
        LAN_FRAME_S frame = std::move(*old);
        passed_.erase(old);
        return frame;
    }
    const Deadline deadline(timeout_ms);
    while (auto frame = link_ ? link_->take(type, deadline.left_ms()) : std::nullopt) {
        if (is_wanted(*frame)) return frame;
        passed_.push_back(std::move(*frame));
    }
    return std::nullopt;
}

PHONE_ANSWER_S StandInInstaller::wait_reply(uint32_t type, int timeout_ms) {
    return read_answer(take(type, false, timeout_ms));
}

PHONE_ANSWER_S StandInInstaller::wait_frame(uint32_t type, int timeout_ms) {
    return read_answer(take(type, true, timeout_ms));
}

JSON_PTR StandInInstaller::wait_report(std::string_view cid, int dp, int timeout_ms) {
    for (const Deadline deadline(timeout_ms);;) {
        const PHONE_ANSWER_S frame = wait_frame(ENGR_FRM_REPORT, deadline.left_ms());
        if (frame.word < 0) return nullptr;
        const JSON_PTR report(cJSON_Parse(frame.text.c_str()));
        if (json_string(report.get(), "cid") != cid) continue;
        JSON_PTR value(cJSON_DetachItemFromObject(cJSON_GetObjectItem(report.get(), "dps"),
                                                  std::to_string(dp).c_str()));
        if (value) return value;
    }
}

bool StandInInstaller::wait_closed(int timeout_ms) {
    return !link_ || link_->wait_closed(timeout_ms);
}
