/*
 * Picks the key for a frame from the gateway's activation state, the frame type and the session
 * key that the caller holds for the connection. Before the activation both directions use
 * key_before_activation and ignore the session key. Afterwards a frame to send falls back to the
 * local key when there is no session, while a received one gets the local key only during the
 * negotiation. The default key and the two early keys are made once and kept until the process
 * ends. lan_session_key stands apart and works on its arguments alone.
 */
#include "lan/lan_keys.h"

#include <mbedtls/hkdf.h>

#include <algorithm>
#include <array>
#include <functional>

#include "gw_cntl/config_text.h"
#include "gw_cntl/gw_cntl.h"
#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_frame.h"
#include "lan/lan_frame_types.h"
#include "lan/rare_log.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

std::string setting(const char* name, const char* otherwise) {
    return rori_config_text("lan", name, otherwise);
}

std::string make_netcfg_key() {
    const auto gw = get_gw_cntl();
    const std::string label = setting("label", "rorinetcfg");
    const auto salt = bytes_of(gw->gw_bi.uuid);
    const auto secret = bytes_of(gw->gw_bi.auth_key);
    if (secret.empty()) return {};  // anybody could derive that key

    std::array<uint8_t, LAN_KEY_SIZE> key;
    const int ret = mbedtls_hkdf(mbedtls_md_info_from_type(MBEDTLS_MD_SHA256), salt.data(),
                                 salt.size(), secret.data(), secret.size(), bytes_of(label).data(),
                                 label.size(), key.data(), key.size());
    if (ret == 0) return std::string(text_of(key));
    PR_ERR("mbedtls_hkdf error:0x%x", unsigned(-ret));
    return {};
}

// The first call makes both keys, whatever the type, and later calls only choose between them. An
// empty netcfg key would be kept as well, so the identity must be known before that call.
const std::string& key_before_activation(uint32_t frame_type) {
    static const auto* own = new std::string(lan_key_of_setting("key66", "rori-lan-type-66"));
    static const auto* netcfg = new std::string(make_netcfg_key());
    return frame_type == LAN_TYPE_OWN_KEY ? *own : *netcfg;
}

// A member whose records are lost has none until they are back.
std::string local_key(const GW_CNTL_S& gw) {
    return gw.gw_ai.lckey.size() == LAN_KEY_SIZE ? gw.gw_ai.lckey : std::string();
}

}  // namespace

std::string lan_key_of_setting(const char* name, const char* otherwise) {
    return std::string(text_of(uni_md5_digest(bytes_of(setting(name, otherwise)))));
}

const std::string& lan_default_key() {
    static const auto* key = new std::string(lan_key_of_setting("key", "rori-lan-default"));
    return *key;
}

void lan_keys_init() {
    (void)key_before_activation(0);
}

std::string lan_key_to_send(uint32_t frame_type, std::string_view session_key) {
    const auto gw = get_gw_cntl();
    if (gw->gw_wsm.stat != GW_STAT_ACTIVE) return key_before_activation(frame_type);
    return session_key.empty() ? local_key(*gw) : std::string(session_key);
}

std::string lan_key_to_receive(uint32_t frame_type, std::string_view session_key) {
    const auto gw = get_gw_cntl();
    if (gw->gw_wsm.stat != GW_STAT_ACTIVE) {
        PR_TRACE("%s", frame_type == LAN_TYPE_OWN_KEY ? "use app key3" : "use netcfg key");
        return key_before_activation(frame_type);
    }
    const bool negotiates = frame_type >= LAN_TYPE_KEY_START && frame_type <= LAN_TYPE_KEY_FINISH;
    // A connection that already has a session key gets an empty key here, so it can't negotiate a
    // second time.
    if (negotiates && !session_key.empty()) {
        PR_WARN("already have the session_key, reset session..");
        return {};
    }
    if (negotiates) {
        PR_TRACE("use local_key:***");
        return local_key(*gw);
    }
    // One counter for all connections, since it is static.
    static RareLog without_session;
    if (!session_key.empty())
        PR_TRACE("use session_key");
    else if (without_session.count())
        PR_ERR("ERROR, no session_key");
    return std::string(session_key);
}

int lan_session_key(std::string_view pv, std::string_view local_key, std::string_view rand_a,
                    std::string_view rand_b, std::string& out) {
    if (rand_a.size() != LAN_RAND_SIZE || rand_b.size() != LAN_RAND_SIZE) return OPRT_INVALID_PARM;
    std::string mixed(LAN_RAND_SIZE, '\0');
    // Byte by byte, so 0x0F and 0xF0 give 0xFF.
    std::ranges::transform(rand_a, rand_b, mixed.begin(), std::bit_xor<char>());
    // The order of the two matters although XOR has none: the IV is the start of `rand_a`, so both
    // ends must pass the same side's bytes first.
    if (pv == "3.5")
        return gw_ty_gcm_pack35(local_key, rand_a.substr(0, CLOUD_IV_SIZE), mixed, out);
    if (pv != "3.4") return OPRT_NOT_SUPPORTED;
    const int ret = lan_ecb_encrypt(local_key, mixed, out);
    // The 16 bytes fill a cipher block exactly, so padding adds a second one: 32 bytes come out
    // and the first 16 are the key.
    if (ret == OPRT_OK) out.resize(LAN_KEY_SIZE);  // without the block of padding
    return ret;
}
