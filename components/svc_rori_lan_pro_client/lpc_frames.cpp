#include "svc_rori_lan_pro_client/lpc_frames.h"

#include <algorithm>
#include <utility>

#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_frame_types.h"
#include "runtime/aes128.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/needs.h"
#include "svc_rori_lan_pro_client/lpc_key_pro.h"

namespace {

constexpr uint32_t PROTOCOL_COMMAND = 5;

constexpr LPC_PROTOCOL_S PROTOCOLS[] = {
    {"3.3", LAN_FORM_CODE_CRC, false},
    {"3.4", LAN_FORM_CODE_HMAC, true},
    {"3.5", LAN_FORM_LPV35, true},
};

bool is_command(uint32_t type) {
    return type == LAN_TYPE_COMMAND || type == LAN_TYPE_COMMAND_NEW;
}

int open_frame(const LPC_PROTOCOL_S& protocol, std::string_view bytes, std::string_view key,
               LAN_FRAME_S& frame) {
    int ret = lan_frame_open(protocol.answer_form, bytes, key, frame);
    if (protocol.answer_form == LAN_FORM_LPV35) {
        if (ret == OPRT_OK) ret = lan_frame_take_word(frame);
        if (ret != OPRT_OK) PR_ERR("gw_ty_lan_frame_unpack35 err:%d", ret);
        return ret;
    }
    if (ret == OPRT_COM_ERROR) PR_ERR("hmac is not match");
    return ret == OPRT_OK ? ret : LPC_RECV_FAILED;
}

int decrypt_padded(std::string_view sealed, std::string_view key, std::string& text) {
    const int ret = lan_ecb_decrypt(key, sealed, text);
    const int length = ret == OPRT_OK ? aes_get_actual_length(bytes_of(text)) : ret;
    if (length < 0) {
        PR_ERR("aes128_ecb_decode error: %d", length);
        return length;
    }
    text.resize(size_t(length));
    return OPRT_OK;
}

// Up to where a report's header begins.
int decrypt(const LPC_PROTOCOL_S& protocol, const LAN_FRAME_S& frame, std::string_view key,
            std::string& text) {
    if (protocol.answer_form == LAN_FORM_CODE_HMAC) return decrypt_padded(frame.payload, key, text);
    if (protocol.has_session || frame.type == LAN_TYPE_REPORT) {
        text = frame.payload;
        return OPRT_OK;
    }
    const int ret = lpc_decrpt_frame_localkey(frame.payload, key, text);
    if (ret != OPRT_OK) PR_ERR("lpc_decrpt_frame_localkey err:%d", ret);
    return ret;
}

int take_header(const LPC_PROTOCOL_S& protocol, std::string_view key, LPC_FRAME_S& frame) {
    const std::string payload = std::move(frame.data);
    if (payload.size() < PROTOCOL_HEAD_SIZE)
        PR_ERR("data is NULL OR Len Invalid %zu", payload.size());
    PROTOCOL_HEAD_S head;
    const int ret = rori_parse_protocol_data(protocol.pv, payload, key, frame.data, &head);
    frame.hdr1 = head.serial;
    frame.hdr2 = head.source;
    return ret;
}

int unpack(const LPC_PROTOCOL_S& protocol, std::string_view key, LPC_FRAME_S& frame) {
    const auto head = lan_frame_peek(frame.raw);
    if (!head) return LPC_RECV_FAILED;
    frame.type = head->type;
    frame.seq = head->sequence;
    if (frame.type == LAN_TYPE_HEARTBEAT) return OPRT_OK;

    LAN_FRAME_S opened;
    if (const int ret = open_frame(protocol, frame.raw, key, opened)) return ret;
    frame.ret = opened.ret_code;
    if (opened.ret_code != 0 || opened.payload.empty()) return OPRT_OK;
    if (const int ret = decrypt(protocol, opened, key, frame.data)) return ret;
    return frame.type == LAN_TYPE_REPORT ? take_header(protocol, key, frame) : OPRT_OK;
}

}  // namespace

const LPC_PROTOCOL_S* lpc_protocol_find(std::string_view pv) {
    const auto* found = std::ranges::find(PROTOCOLS, pv, &LPC_PROTOCOL_S::pv);
    return found == std::end(PROTOCOLS) ? nullptr : found;
}

int lpc_pack_payload(const LPC_PROTOCOL_S& protocol, uint32_t type, std::string_view text,
                     std::string_view local_key, std::string& payload) {
    if (is_command(type))
        return rori_pack_protocol_data(protocol.pv, text, PROTOCOL_COMMAND, sf_get_serial_no(), 0,
                                       local_key, payload);
    payload = text;
    return OPRT_OK;
}

int lpc_pack_frame(const LPC_PROTOCOL_S& protocol, uint32_t seq, uint32_t type,
                   std::string_view payload, std::string_view key, std::string& out) {
    const bool encrypt = protocol.has_session || !is_command(type);
    return gw_ty_lan_frame_pack({seq, type, payload, encrypt, key, protocol.pv}, out);
}

int lpc_unpack_frame(const LPC_PROTOCOL_S& protocol, std::string_view bytes, std::string_view key,
                     LPC_FRAME_S& out) {
    LPC_FRAME_S frame = {.raw = std::string(bytes), .pv = std::string(protocol.pv)};
    const int ret = unpack(protocol, key, frame);
    if (ret == OPRT_OK)
        out = std::move(frame);
    else
        PR_ERR("lpc_unpack_frame Fails %d", ret);
    return ret;
}

JSON_PTR lpc_parse_object(const std::string& text) {
    JSON_PTR root(cJSON_ParseWithOpts(text.c_str(), nullptr, true));
    if (!cJSON_IsObject(root.get())) root.reset();
    return root;
}
