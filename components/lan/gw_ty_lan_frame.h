// Frames by protocol version ("3.3", "3.4", "3.5"), and the ready-made ones that
// gateways send each other under the default LAN key. All are a few lines over
// lan_frame.h, whose results they pass on. Call from any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// --- LPV35 under a given key

struct LPV35_FRAME_S {
    uint32_t sequence = 0;
    uint32_t type = 0;
    std::string data;
};
size_t lpv35_frame_buf_len(const LPV35_FRAME_S& frame);  // its size on the wire
int lpv35_frame_serialize(std::string_view key, const LPV35_FRAME_S& frame, std::string& out);
int lpv35_frame_parse(std::string_view key, std::string_view bytes, LPV35_FRAME_S& out);

struct LPV35_RET_FRAME_S {
    uint32_t sequence = 0;
    uint32_t type = 0;
    uint32_t ret_code = 0;
    std::string data;  // begins with the 4 bytes of the return code
};
int gw_ty_lan_frame_unpack35(std::string_view dec_key, std::string_view input,
                             LPV35_RET_FRAME_S& output);

// The JSON text of a frame, up to its last "}": its length, or a negative code
// (-1: there is no "}"). An empty key stands for the default LAN key.
int lan_pro_cntl_frame_decode(std::string_view frame, std::string_view key, std::string& text);

// AES-128-GCM without additional data; the tag is dropped.
int gw_ty_gcm_pack35(std::string_view key, std::string_view nonce, std::string_view data,
                     std::string& out);

// --- by version

struct GW_TY_LAN_PACK_PARAM_S {
    uint32_t seq = 0;
    uint32_t cmd = 0;  // the frame type
    std::string_view data;
    bool encrypt = true;  // counts only for requests of "3.3" and "3.4"
    std::string_view enc_key;
    std::string_view pv;  // -4 for an unknown one
};
int gw_ty_lan_frame_pack(const GW_TY_LAN_PACK_PARAM_S& param, std::string& out);  // a request
// A response with the return code 0. Also "3.4" gets a CRC here, and neither
// that nor "3.3" takes empty data.
int gw_ty_lan_frame_pack_v2(const GW_TY_LAN_PACK_PARAM_S& param, std::string& out);

int gw_ty_lan_frame_get_type(std::string_view frame, uint32_t& type);  // -2: no frame
int gw_ty_lan_frame_is_pv35(std::string_view frame);                   // 1 or 0

// --- between gateways
//
// Anybody can send these, so only every 720th failure to open one is logged.

// The payload of a response under the default LAN key. -4: neither head. That of a
// 55AA frame (at most 512 bytes in all) comes with its padding.
int gw_ty_lan_frame_unpack(std::string_view frame, std::string& out);
int gw_ty_lan_frame_unpack33(std::string_view frame, std::string& out);
int gw_ty_lan_frame_check33(std::string_view frame);  // -2: a wrong head, length or tail

// The keep-alive, in the gateway's own LAN version.
int gw_ty_lan_frame_pack_ka(std::string_view json, std::string& out);
// The search for nodes; adds the zero byte behind the text.
int gw_pack_pv35_search_msg(std::string_view search_data, std::string& out);
// The master's confirmation; the caller's text ends with its zero byte.
int lan_encrpt_frame_key2(std::string_view text, std::string& out);
int lan_decrpt_frame_key2(std::string_view frame, std::string& out);
