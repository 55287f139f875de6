#include "svc_rori_lan_pro_client/lpc_key_pro.h"

#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_frame.h"
#include "lan/lan_keys.h"
#include "lan/rare_log.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

const std::string& message_key() {
    static const auto* key = new std::string(lan_key_of_setting("key_msg", "rori-lan-message"));
    return *key;
}

// Devices pad in their own ways: the object is what counts.
int take_object(const std::string& padded, std::string& text) {
    const size_t last = padded.rfind('}');
    if (last == std::string::npos) return OPRT_COM_ERROR;
    text = padded.substr(0, last + 1);
    return OPRT_OK;
}

}  // namespace

int lpc_key_pro_init() {
    gw_ty_lan_default_key_init();
    (void)message_key();
    return OPRT_OK;
}

int lpc_check_lan_pro_frame(std::string_view data) {
    return gw_ty_lan_frame_check33(data);
}

int lpc_decrpt_master_confirm(std::string_view frame, std::string& text) {
    std::string padded;
    const int ret = lan_decrpt_frame_key2(frame, padded);
    return ret == OPRT_OK ? take_object(padded, text) : ret;
}

int lpc_decrpt_frame_localkey(std::string_view data, std::string_view localkey, std::string& text) {
    static RareLog failures;
    std::string padded;
    int ret = lan_ecb_decrypt(localkey, data, padded);
    if (ret == OPRT_OK) ret = take_object(padded, text);
    if (ret != OPRT_OK && failures.count()) PR_ERR("__gw_lan_parse_data err:%d", ret);
    return ret;
}

int lpc_encrpt_lan_msg(std::string_view text, std::string_view key, std::string& out) {
    const int ret = lan_ecb_encrypt(key.empty() ? message_key() : key, text, out);
    if (ret != OPRT_OK) PR_ERR("encrpt_lan_msg error:%d", ret);
    return ret;
}

int lpc_decrpt_lan_msg(std::string_view data, std::string& text) {
    return lpc_decrpt_frame_localkey(data, message_key(), text);
}
