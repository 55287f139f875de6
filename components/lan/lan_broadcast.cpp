#include "lan/lan_broadcast.h"

#include <atomic>
#include <mutex>
#include <string>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_keys.h"
#include "lan/rori_svc_lan.h"
#include "network_link/events.h"
#include "runtime/json_ptr.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"

namespace {

constexpr uint32_t FRAME_TYPE = 19;
constexpr uint32_t EVERYBODY = 0xFFFFFFFF;

struct STATE_S {
    std::atomic<TIMER_ID> timer = 0;
    std::atomic<bool> wants_new_socket = false;
    std::atomic<bool> stopped = false;

    // Of the timer thread alone.
    int fd = -1;
    std::string ip;

    std::mutex mtx;  // guards the members
    const JSON_PTR members{cJSON_CreateObject()};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void copy_members(STATE_S& st, cJSON* into) {
    const std::lock_guard lock(st.mtx);
    const cJSON* member = nullptr;
    cJSON_ArrayForEach(member, st.members.get())
        cJSON_AddItemToObject(into, member->string, cJSON_Duplicate(member, true));
}

std::string announcement(STATE_S& st, int free_places) {
    const auto gw = get_gw_cntl();
    const bool has_home = gw->gw_wsm.stat > GW_STAT_UNACTIVE;
    const std::string& id = has_home && !gw->gw_if.id.empty() ? gw->gw_if.id : gw->gw_bi.uuid;
    const JSON_PTR root(cJSON_CreateObject());
    cJSON_AddStringToObject(root.get(), "ip", st.ip.c_str());
    cJSON_AddStringToObject(root.get(), "gwId", id.c_str());
    cJSON_AddStringToObject(root.get(), "uuid", gw->gw_bi.uuid.c_str());
    cJSON_AddNumberToObject(root.get(), "active", has_home ? GW_STAT_ACTIVE : 0);
    cJSON_AddNumberToObject(root.get(), "ablilty", 0);  // spelt as the phones read it
    cJSON_AddTrueToObject(root.get(), "encrypt");
    cJSON_AddStringToObject(root.get(), "productKey", gw->gw_if.pk.c_str());
    cJSON_AddStringToObject(root.get(), "version", gw->gw_if.lpv.c_str());
    copy_members(st, root.get());
    cJSON_AddTrueToObject(root.get(), "token");
    cJSON_AddTrueToObject(root.get(), "wf_cfg");
    cJSON_AddNumberToObject(root.get(), "clientLink", free_places);
    return json_text(root);
}

void close_socket(STATE_S& st) {
    if (st.fd >= 0) (void)tal_net_close(std::exchange(st.fd, -1));  // it is gone either way
}

// False: the link has none.
bool follow_address(STATE_S& st) {
    std::string ip;
    if (lan_svc_link_ip(ip) != OPRT_OK) return false;
    if (ip == st.ip) return true;
    PR_DEBUG("udp ip: %s", ip.c_str());
    st.ip = ip;
    if (st.fd >= 0) PR_DEBUG("udp close fd, and start to recreate");
    close_socket(st);
    lan_svc_new_address(tal_net_str2addr(ip.c_str()));
    (void)EVENT_LAN_LINKAGE.tell();  // its subscribers answer for themselves
    return true;
}

void send(STATE_S& st, const std::string& text) {
    if (st.wants_new_socket.exchange(false)) close_socket(st);
    if (st.fd < 0 && (st.fd = lan_broadcast_socket(st.ip)) < 0) return;
    std::string frame;
    if (gw_ty_lan_frame_pack_v2({0, FRAME_TYPE, text, true, lan_default_key(), "3.5"}, frame) != 0)
        return;
    const int sent = tal_net_send_to(st.fd, bytes_of(frame), EVERYBODY, LAN_BROADCAST_PORT);
    if (sent >= 0) return;
    const int error = tal_net_get_errno();
    PR_ERR("sendto Fail: len:%zu ret:%d,errno:%d port:%d", frame.size(), sent, error,
           LAN_BROADCAST_PORT);
    close_socket(st);
}

void tick() {
    STATE_S& st = state();
    if (st.stopped) {  // here, where the socket is at home
        close_socket(st);
        (void)sys_stop_timer(st.timer);
        return;
    }
    lan_svc_wake();
    if (!follow_address(st)) return;

    const LAN_SETTINGS_S settings = lan_svc_settings();
    const int free_places = int(settings.client_limit) - lan_pro_cntl_valid_client_num();
    if (free_places <= 0 && !settings.broadcast_when_full)
        PR_DEBUG("socket Num Too Many");
    else
        send(st, announcement(st, free_places));
}

void tick_now() {
    (void)sys_trigger_timer(state().timer);  // there is none before the start
}

}  // namespace

int lan_broadcast_socket(const std::string& ip) {
    const int fd = tal_net_socket_create(true);
    if (fd >= 0 && uni_net_bind_str(fd, ip.c_str(), 0) == 0 && tal_net_set_broadcast(fd) == 0 &&
        tal_net_set_block(fd, false) == 0)
        return fd;
    PR_ERR("create socket err");
    if (fd >= 0) (void)tal_net_close(fd);  // it is gone either way
    return -1;
}

int lan_broadcast_start(uint32_t period_s) {
    STATE_S& st = state();
    TIMER_ID timer = st.timer;  // a start that has failed leaves one
    if (const int ret = timer ? OPRT_OK : sys_add_timer(tick, timer); ret != OPRT_OK) return ret;
    st.timer = timer;
    st.stopped = false;
    const int ret = sys_start_timer(timer, uint64_t{period_s} * 1000, TIMER_CYCLE);
    tick_now();
    return ret;
}

void lan_broadcast_stop() {
    state().stopped = true;
    tick_now();
}

void lan_broadcast_anew() {
    state().wants_new_socket = true;
    tick_now();
}

void lan_broadcast_add_members(cJSON* object) {
    if (!cJSON_IsObject(object)) return;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    while (object->child) {
        cJSON* member = cJSON_DetachItemViaPointer(object, object->child);
        const std::string name = member->string;
        cJSON_DeleteItemFromObject(st.members.get(), name.c_str());
        cJSON_AddItemToObject(st.members.get(), name.c_str(), member);
    }
}

void lan_broadcast_remove_members(const cJSON* object) {
    if (!cJSON_IsObject(object)) return;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const cJSON* member = nullptr;
    cJSON_ArrayForEach(member, object) cJSON_DeleteItemFromObject(st.members.get(), member->string);
}
