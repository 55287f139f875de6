#include "engineering/agent/discovery.h"

#include <mutex>
#include <utility>

#include "engineering/agent/engr_lan.h"
#include "gw_cntl/gw_cntl.h"
#include "lan/lan_broadcast.h"
#include "lan/lan_frame.h"
#include "lan/lan_keys.h"
#include "network_link/wired_link.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "wifi_provisioning/link/tal_wifi.h"

namespace {

constexpr uint64_t PERIOD_MS = 5000;
constexpr uint32_t EVERYBODY = 0xFFFFFFFF;
constexpr int BAD_FORMAT = -9;

struct INTERFACE_S {
    int (*get_ip)(TKL_WIRED_IP_S& ip);
    const char* name;  // for the log
    std::string ip = {};
    int fd = -1;
};

struct STATE_S {
    TIMER_ID timer = 0;
    // Of the timer thread alone.
    INTERFACE_S interfaces[2] = {
        {tal_wired_get_ip, ""},
        {[](TKL_WIRED_IP_S& ip) { return tal_wifi_get_ip(WIFI_IF_AP, ip); }, "wifi "},
    };

    std::mutex mtx;         // guards the next
    std::string node_text;  // what the cluster announces: members, each with its comma
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int on_node_change(void* data) {
    const auto* node = static_cast<const cJSON*>(data);
    if (!node) {
        PR_ERR("param is NULL");
        return OPRT_INVALID_PARM;
    }
    if (!cJSON_IsNumber(cJSON_GetObjectItem(node, "lan_cap")) ||
        !cJSON_IsNumber(cJSON_GetObjectItem(node, "lan_seq"))) {
        PR_ERR("data format error");
        return BAD_FORMAT;
    }
    std::string text;
    for (const char* member : {"lan_cap", "lan_seq", "lan_ablilty"})
        text +=
            json_quoted(member) + ':' + std::to_string(int64_t(json_number(node, member))) + ',';
    PR_DEBUG("my_lan_node_change %s.", text.c_str());
    const std::lock_guard lock(state().mtx);
    state().node_text = std::move(text);
    return 0;
}

std::string announcement(const std::string& ip) {
    const auto gw = get_gw_cntl();
    const GW_DI& own = gw->gw_if;
    const std::lock_guard lock(state().mtx);
    return R"({"ip":)" + json_quoted(ip) + R"(,"gwId":)" +
           json_quoted(own.id.empty() ? gw->gw_bi.uuid : own.id) + R"(,"active":)" +
           (gw->gw_wsm.stat > GW_STAT_UNACTIVE ? "2" : "0") + R"(,"ablilty":)" +
           std::to_string(own.abi) + R"(,"encrypt":true,"productKey":)" + json_quoted(own.pk) +
           R"(,"version":"3.3",)" + state().node_text + R"("token":true)" +
           (rori_iot_wired_stub() == 1 ? R"(,"wf_cfg":true})" : "}");
}

void close_socket(INTERFACE_S& at) {
    if (at.fd >= 0) (void)tal_net_close(std::exchange(at.fd, -1));  // it is gone either way
}

// False: it has no address.
bool follow_address(INTERFACE_S& at) {
    TKL_WIRED_IP_S now;
    if (at.get_ip(now) != 0 || tal_net_str2addr(now.ip.c_str()) == 0 || now.ip.empty())
        return false;
    if (now.ip == at.ip) return true;
    PR_DEBUG("change %snet env", at.name);
    at.ip = now.ip;
    close_socket(at);
    return true;
}

void announce(INTERFACE_S& at) {
    if (!follow_address(at)) return;
    if (at.fd < 0 && (at.fd = lan_broadcast_socket(at.ip)) < 0) return;
    const std::string text = announcement(at.ip);
    PR_TRACE("BufToSend %d:%s", int(text.size()), text.c_str());
    LAN_FRAME_S frame = {.type = ENGR_FRM_DISCOVERY};
    std::string bytes;
    if (lan_ecb_encrypt(lan_default_key(), text, frame.payload) != 0 ||
        lan_frame_wrap(LAN_FORM_CODE_CRC, frame, {}, bytes) != 0) {
        PR_ERR("mlp_gw_send_da error");
        return;
    }
    const int sent = tal_net_send_to(at.fd, bytes_of(bytes), EVERYBODY, LAN_BROADCAST_PORT);
    if (sent >= 0) return;
    const int error = tal_net_get_errno();
    PR_ERR("sendto %sFailed,len:%zu ret:%d,errno:%d port:%d", at.name, bytes.size(), sent, error,
           LAN_BROADCAST_PORT);
    close_socket(at);
}

void tick() {
    PR_TRACE("Send udp discover");
    if (app_agent_engr_socket_num() >= int(ENGR_LAN_CLIENTS_MAX)) {
        PR_DEBUG("socket Num Too Many,Cannot Send Udp Broadcast");
        return;
    }
    for (INTERFACE_S& at : state().interfaces) announce(at);
}

}  // namespace

int engr_lan_discovery_start() {
    TIMER_ID& timer = state().timer;  // a start that has failed leaves one
    int ret = timer ? 0 : sys_add_timer(tick, timer);
    if (ret == 0) ret = ty_subscribe_event("gw.lkg.nd.ch", "engr", on_node_change);
    if (ret == 0) ret = sys_start_timer(timer, PERIOD_MS, TIMER_CYCLE);
    return ret == 0 ? sys_trigger_timer(timer) : ret;
}
