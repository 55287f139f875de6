#include "gateway_replacement/gateway/ncp_mac.h"

#include "gateway_replacement/archive/transfer.h"
#include "gateway_replacement/gateway/fault_replace.h"
#include "runtime/hex_text.h"
#include "runtime/listeners.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr size_t MAC_DIGITS = 16;
constexpr int64_t RADIO_RESET_MS = 8000;
constexpr uint32_t REBOOT_PAUSE_MS = 5000;
constexpr char FAILED[] = "Replace failed.";

struct RADIO_S {
    std::function<std::string()> get_mac;
    std::function<void(std::string_view)> set_mac;
};

// Never destroyed: threads may still use it while the process exits.
Listener<RADIO_S>& registered() {
    static auto* radio = new Listener<RADIO_S>;
    return *radio;
}

void refuse(int id, const char* log, const char* reason) {
    PR_ERR("%s", log);
    (void)http_replace_mac_result_report(id, {}, reason);  // logs by itself
}

void replace_mac(const RADIO_S& radio, int id, const std::string& mac) {
    if (mac.size() != MAC_DIGITS || !is_hex_text(mac))
        return refuse(id, "message value get fail", "Input parm is invalid.");
    const std::string former = radio.get_mac();
    if (former.empty()) return refuse(id, "current ncp mac get failed", FAILED);
    if (uni_same_text(former, mac))
        return refuse(id, "current ncp mac is same, not update mac", "Replace MAC is same.");

    radio.set_mac(mac);
    tal_system_sleep(uint32_t(plat_peer_ms(RADIO_RESET_MS)));
    if (uni_same_text(radio.get_mac(), mac)) {
        PR_NOTICE("update zigbee mac success.");
        (void)http_replace_mac_result_report(id, former, {});  // logs by itself
    } else {
        refuse(id, "update zigbee mac failed.", FAILED);
    }
    PR_NOTICE("replace zigbee mac ending, will reboot soon...");
    replacement_restart(REBOOT_PAUSE_MS);
}

int __gw_replace_mac_cb(const cJSON* request) {
    const RADIO_S radio = registered().get();
    if (!radio.get_mac) {
        PR_ERR("not supported");
        return OPRT_COM_ERROR;
    }
    if (!cJSON_IsNumber(cJSON_GetObjectItem(request, "id"))) {
        PR_ERR("not have id");
        return OPRT_INVALID_PARM;
    }
    fault_replace_inf().lane.post(std::bind_front(replace_mac, radio, json_int(request, "id"),
                                                  json_string(request, "message")));
    return 0;
}

}  // namespace

int fault_replace_ncp_mac_init() {
    return mqc_app_reg_cmd_proto("gateway_replace_mac", __gw_replace_mac_cb);
}

void fault_replace_reg_zigbee_cb(std::function<std::string()> get_mac,
                                 std::function<void(std::string_view)> set_mac) {
    if (get_mac && set_mac) registered().set({std::move(get_mac), std::move(set_mac)});
}
