#include "lan/gw_ty_lan_frame.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_frame.h"
#include "lan/lan_keys.h"
#include "lan/rare_log.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

constexpr size_t LPV35_OVERHEAD = 50;
constexpr size_t MAX_55AA_TOTAL = 512;
constexpr uint32_t TYPE_NODE = 19;  // keep-alive and master confirm
constexpr uint32_t TYPE_NODE_34 = 35;
constexpr uint32_t TYPE_SEARCH = 37;

struct VERSION_S {
    std::string_view pv;
    LAN_FORM_E request;
    LAN_FORM_E response;
};
constexpr VERSION_S VERSIONS[] = {
    {"3.3", LAN_FORM_CRC, LAN_FORM_CODE_CRC},
    {"3.4", LAN_FORM_HMAC, LAN_FORM_CODE_CRC},
    {"3.5", LAN_FORM_LPV35, LAN_FORM_LPV35},
};

int pack_lpv35(const GW_TY_LAN_PACK_PARAM_S& param, std::string text, std::string& out) {
    if (param.enc_key.empty()) {
        PR_ERR("%s null", "pack_param->enc_key");
        return OPRT_INVALID_PARM;
    }
    const int ret =
        lpv35_frame_serialize(param.enc_key, {param.seq, param.cmd, std::move(text)}, out);
    if (ret != OPRT_OK) PR_ERR("lpv35_frame_serialize fail:%d", ret);
    return ret;
}

int pack(const GW_TY_LAN_PACK_PARAM_S& param, bool is_response, std::string& out) {
    if (param.pv.empty()) {
        PR_ERR("%s null", "pack_param->pv");
        return OPRT_INVALID_PARM;
    }
    const auto* version = std::ranges::find(VERSIONS, param.pv, &VERSION_S::pv);
    if (version == std::end(VERSIONS)) {
        PR_ERR("pv %s not support", std::string(param.pv).c_str());
        return OPRT_NOT_SUPPORTED;
    }
    const LAN_FORM_E form = is_response ? version->response : version->request;
    std::string data(param.data);
    if (form == LAN_FORM_LPV35)
        return pack_lpv35(param, is_response ? lan_frame_with_word(0, data) : data, out);

    if (is_response || (param.encrypt && !data.empty())) {
        if (const int ret = lan_ecb_encrypt(param.enc_key, param.data, data); ret != OPRT_OK) {
            PR_ERR("aes128_ecb_encode error:%d", ret);
            return ret;
        }
    }
    return lan_frame_wrap(form, {param.seq, param.cmd, 0, std::move(data)}, param.enc_key, out);
}

// The encrypted payload of a 55AA response.
std::optional<std::string> open_55aa(std::string_view bytes, RareLog& failures) {
    LAN_FRAME_S frame;
    if (lan_frame_open(LAN_FORM_CODE_CRC, bytes.substr(0, MAX_55AA_TOTAL), {}, frame) == OPRT_OK) {
        PR_TRACE("recv master confirm frame_len[%zu] data_len[%zu]", bytes.size(),
                 frame.payload.size());
        return frame.payload;
    }
    if (!failures.count()) return std::nullopt;
    const auto head = lan_frame_peek(bytes);
    if (!head || head->head != LAN_HEAD_55AA)
        PR_ERR("recv frame first2byte %x", unsigned(ByteReader(bytes).be32()));
    else if (head->total_bytes > std::min(bytes.size(), MAX_55AA_TOTAL))
        PR_ERR("recv huge frame %u", unsigned(head->total_bytes));
    else
        PR_ERR("recv tail:0x%x",
               unsigned(ByteReader(bytes.substr(size_t(head->total_bytes) - 4)).be32()));
    return std::nullopt;
}

int unpack_lpv35(std::string_view bytes, std::string& out) {
    static RareLog failures;
    LAN_FRAME_S frame;
    int ret = lan_frame_open(LAN_FORM_LPV35, bytes, lan_default_key(), frame);
    if (ret == OPRT_OK) ret = lan_frame_take_word(frame);
    if (ret == OPRT_OK)
        out = std::move(frame.payload);
    else if (const auto number = failures.count())
        PR_ERR("gw_ty_lan_frame_unpack35 error %u", *number);
    return ret;
}

}  // namespace

size_t lpv35_frame_buf_len(const LPV35_FRAME_S& frame) {
    return frame.data.size() + LPV35_OVERHEAD;
}

int lpv35_frame_serialize(std::string_view key, const LPV35_FRAME_S& frame, std::string& out) {
    const int ret =
        lan_frame_wrap(LAN_FORM_LPV35, {frame.sequence, frame.type, 0, frame.data}, key, out);
    if (ret == OPRT_INVALID_PARM)
        PR_ERR("PARAM ERROR");
    else if (ret != OPRT_OK)
        PR_ERR("mbedtls_cipher_auth_encrypt_wrapper:0x%x", unsigned(-ret));
    return ret;
}

int lpv35_frame_parse(std::string_view key, std::string_view bytes, LPV35_FRAME_S& out) {
    LAN_FRAME_S frame;
    const int ret = lan_frame_open(LAN_FORM_LPV35, bytes, key, frame);
    switch (ret) {
        case OPRT_OK:
            out = {frame.sequence, frame.type, std::move(frame.payload)};
            break;
        case OPRT_INVALID_PARM:
            PR_ERR("PARAM ERROR");
            break;
        case OPRT_LAN_HEAD_OR_TAIL:
            PR_ERR("LPV35 HEAD OR TAIL ERROR");
            break;
        case OPRT_COM_ERROR:
            PR_ERR("length error, length:%zu", bytes.size());
            break;
        default:
            PR_ERR("mbedtls_cipher_auth_decrypt_wrapper:0x%x", unsigned(-ret));
    }
    return ret;
}

int gw_ty_lan_frame_unpack35(std::string_view dec_key, std::string_view input,
                             LPV35_RET_FRAME_S& output) {
    LPV35_FRAME_S frame;
    if (const int ret = lpv35_frame_parse(dec_key, input, frame); ret != OPRT_OK) return ret;
    ByteReader in(frame.data);
    const uint32_t ret_code = in.be32();
    if (!in.ok()) return OPRT_COM_ERROR;
    output = {frame.sequence, frame.type, ret_code, std::move(frame.data)};
    return OPRT_OK;
}

int lan_pro_cntl_frame_decode(std::string_view bytes, std::string_view key, std::string& text) {
    LPV35_FRAME_S frame;
    const int ret = lpv35_frame_parse(key.empty() ? lan_default_key() : key, bytes, frame);
    if (ret != OPRT_OK) {
        PR_ERR("lpv35_frame_parse fail:%d", ret);
        return ret;
    }
    const size_t last = frame.data.rfind('}');
    if (last == std::string::npos) {
        PR_ERR("find last } fails %zu", frame.data.size());
        return OPRT_COM_ERROR;
    }
    text = frame.data.substr(0, last + 1);
    return int(text.size());
}

int gw_ty_gcm_pack35(std::string_view key, std::string_view nonce, std::string_view data,
                     std::string& out) {
    std::string tag;
    const int ret = mbedtls_cipher_auth_encrypt_wrapper({key, nonce, {}, data}, out, tag);
    if (ret != OPRT_OK) PR_ERR("mbedtls_cipher_auth_encrypt_wrapper error: %d", ret);
    return ret;
}

int gw_ty_lan_frame_pack(const GW_TY_LAN_PACK_PARAM_S& param, std::string& out) {
    return pack(param, false, out);
}

int gw_ty_lan_frame_pack_v2(const GW_TY_LAN_PACK_PARAM_S& param, std::string& out) {
    return pack(param, true, out);
}

int gw_ty_lan_frame_get_type(std::string_view frame, uint32_t& type) {
    const auto head = lan_frame_peek(frame);
    if (!head) return OPRT_INVALID_PARM;
    type = head->type;
    return OPRT_OK;
}

int gw_ty_lan_frame_is_pv35(std::string_view frame) {
    return ByteReader(frame).be32() == LAN_HEAD_LPV35;
}

int gw_ty_lan_frame_unpack(std::string_view frame, std::string& out) {
    if (gw_ty_lan_frame_is_pv35(frame)) return unpack_lpv35(frame, out);
    if (ByteReader(frame).be32() == LAN_HEAD_55AA) return gw_ty_lan_frame_unpack33(frame, out);
    return OPRT_NOT_SUPPORTED;
}

int gw_ty_lan_frame_check33(std::string_view frame) {
    static RareLog failures;
    return open_55aa(frame, failures) ? OPRT_OK : OPRT_INVALID_PARM;
}

int gw_ty_lan_frame_unpack33(std::string_view frame, std::string& out) {
    static RareLog failures;
    const auto sealed = open_55aa(frame, failures);
    if (!sealed) return OPRT_INVALID_PARM;
    const int ret = lan_ecb_decrypt(lan_default_key(), *sealed, out);
    if (ret != OPRT_OK && failures.count()) PR_ERR("decrpt_lan_msg error %d", ret);
    return ret;
}

int gw_ty_lan_frame_pack_ka(std::string_view json, std::string& out) {
    const std::string pv = get_gw_cntl()->gw_if.lpv;
    const uint32_t type = pv == "3.4" ? TYPE_NODE_34 : TYPE_NODE;
    return gw_ty_lan_frame_pack_v2({0, type, json, true, lan_default_key(), pv}, out);
}

int gw_pack_pv35_search_msg(std::string_view search_data, std::string& out) {
    const std::string text = std::string(search_data) + '\0';
    const int ret =
        gw_ty_lan_frame_pack({1, TYPE_SEARCH, text, true, lan_default_key(), "3.5"}, out);
    if (ret != OPRT_OK) PR_ERR("gw_ty_lan_frame_pack error %u", unsigned(ret));
    return ret;
}

int lan_encrpt_frame_key2(std::string_view text, std::string& out) {
    return gw_ty_lan_frame_pack_v2({0, TYPE_NODE, text, true, lan_default_key(), "3.3"}, out);
}

int lan_decrpt_frame_key2(std::string_view frame, std::string& out) {
    static RareLog failures;
    const auto sealed = open_55aa(frame, failures);
    if (!sealed) return OPRT_INVALID_PARM;
    const int ret = lan_ecb_decrypt(lan_default_key(), *sealed, out);
    if (ret == OPRT_OK) return ret;
    PR_ERR("aes128_ecb_decode error:%d", ret);
    if (const auto number = failures.count()) PR_ERR("decrpt_lan_msg error %u", *number);
    return ret;
}
