#include "wifi_provisioning/modes/frame_sniffer.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"

namespace {

constexpr int MODE_READS_MAX = 101;

// Never destroyed: the queue may still use it while the process exits.
std::optional<WIFI_NETCFG_FRAME_SNIFFER_S>& sniffer() {
    static auto* instance = new std::optional<WIFI_NETCFG_FRAME_SNIFFER_S>;
    return *instance;
}

// On the port's thread.
void wifi_netcfg_sniffer_frame_cb(std::span<const uint8_t> frame, int8_t rssi) {
    uint8_t channel = 0;
    if (const int ret = get_cur_channel(channel); ret != OPRT_OK)
        PR_ERR("get_cur_channel err:%d", ret);
    wifi_queue().post_unless_flooded(
        [bytes = std::vector(frame.begin(), frame.end()), rssi, channel] {
            if (sniffer()) sniffer()->deliver({bytes, rssi, channel});
        });
}

int turn_on() {
    const int ret = tal_wifi_set_sniffer(true, wifi_netcfg_sniffer_frame_cb);
    if (ret != OPRT_OK) PR_ERR("sniffer_set fail:%d", ret);
    sniffer()->sniffer_on = ret == OPRT_OK;
    return ret;
}

bool softap_is_up() {
    for (int i = 0; i < MODE_READS_MAX; i++) {
        WIFI_WORK_MODE_E mode = WIFI_MODE_UNKNOWN;
        (void)tal_wifi_get_work_mode(mode);  // stays unknown
        PR_DEBUG("wf work mode:%d, set sniffer cb", mode);
        if (mode == WIFI_MODE_SOFTAP || mode == WIFI_MODE_STATION_AP) return true;
    }
    return false;
}

}  // namespace

int WIFI_NETCFG_FRAME_SNIFFER_S::reg(uint32_t type, WIFI_NETCFG_SNIFFER_REG_S listener) {
    PR_DEBUG("----register netcfgType:0x%x", unsigned(type));
    if (std::ranges::find(nodes_, type, &NODE_S::type) != nodes_.end()) return OPRT_INVALID_PARM;
    nodes_.insert(nodes_.begin(), {type, std::move(listener)});
    return OPRT_OK;
}

void WIFI_NETCFG_FRAME_SNIFFER_S::unreg(uint32_t type) {
    PR_DEBUG("----unregister netcfgType:0x%x", unsigned(type));
    std::erase_if(nodes_, [&](const NODE_S& node) { return node.type == type; });
}

void WIFI_NETCFG_FRAME_SNIFFER_S::start(uint32_t type) {
    PR_DEBUG("----start netcfgType:0x%x", unsigned(type));
    for (NODE_S& node : nodes_) node.is_enabled |= node.type == type;
}

void WIFI_NETCFG_FRAME_SNIFFER_S::stop() {
    PR_DEBUG("----stop netcfgType");
    for (NODE_S& node : nodes_) node.is_enabled = false;
    if (!std::exchange(sniffer_on, false)) return;
    const int ret = tal_wifi_set_sniffer(false);
    PR_DEBUG("++++sinffer ret:%d", ret);
}

void WIFI_NETCFG_FRAME_SNIFFER_S::start_all_except(uint32_t type) {
    PR_DEBUG("----start all netcfgType,except 0x%x", unsigned(type));
    for (NODE_S& node : nodes_) node.is_enabled |= node.type != type;
}

void WIFI_NETCFG_FRAME_SNIFFER_S::stop_all_except(uint32_t type) {
    PR_DEBUG("----stop all netcfgType,except 0x%x", unsigned(type));
    for (NODE_S& node : nodes_) node.is_enabled &= node.type == type;
}

void WIFI_NETCFG_FRAME_SNIFFER_S::deliver(const WIFI_SNIFFED_S& frame) const {
    for (const NODE_S& node : nodes_)
        if (node.is_enabled) node.listener.frame_cb(frame);
}

void wifi_netcfg_frame_sniffer_init() {
    if (!sniffer()) sniffer().emplace();
}

void wifi_netcfg_frame_sniffer_deinit() {
    if (sniffer()) sniffer()->stop();
    sniffer().reset();
}

WIFI_NETCFG_FRAME_SNIFFER_S* wifi_netcfg_frame_sniffer_get() {
    return sniffer() ? &*sniffer() : nullptr;
}

int wifi_netcfg_sniffer_start() {
    if (!sniffer()) return OPRT_INVALID_PARM;
    const int ret = wf_wk_mode_set(WIFI_MODE_SNIFFER);
    return ret == OPRT_OK ? turn_on() : ret;
}

int wifi_netcfg_sniffer_start_on_softap() {
    if (!sniffer()) return OPRT_INVALID_PARM;
    LOG_CALL(tal_wifi_set_channel(WIFI_SOFTAP_CHANNEL));
    if (!softap_is_up()) PR_DEBUG("++++timeout");
    return turn_on();
}
