#include "svc_bt/ble_link.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"
#include "svc_bt/ble_commands.h"
#include "svc_bt/bt_port.h"
#include "svc_bt/tal_ble.h"
#include "svc_devos/rori_svc_devos.h"
#include "svc_rori_cloud/mqc_app.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/link/wifi_status.h"

namespace {

constexpr char SUBSCRIBER[] = "bt";
constexpr int64_t MONITOR_MS = 3000;
constexpr int64_t PAIRING_MS = 30'000;
constexpr uint32_t PACKET_GAP_MS = 20;

std::atomic<bool> is_enabled = true;
std::atomic<BLE_CONN_STAT_E> conn_stat = BLE_CONN_UNKNOWN;

void rori_ble_monitor_timer_cb();
void on_unpaired_phone();

struct STATE_S {
    bool is_started = false;
    bool is_bound = false;
    bool is_activating = false;  // since this start: provisioning is over
    BLE_IDENTITY_S identity;
    BleTransport transport;
    std::array<BT_DATA_CB, 10> handlers{};

    bool rests_for_cloud = false;
    bool had_cable = false;
    uint8_t told_net_stat = NET_OFFLINE;
    bool must_tell = false;
    QueueTimer monitor{ble_queue().handle(), rori_ble_monitor_timer_cb};
    QueueTimer pairing{ble_queue().handle(), on_unpaired_phone};
};

// Never destroyed: the queue may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool is_open() {
    if (!is_enabled) PR_NOTICE("BT service is closed!!");
    return is_enabled;
}

bool has_phone() {
    return conn_stat == BLE_PAIRED || conn_stat == BLE_UNBOUND_CONNECTED;
}

// --- advertising

void install_payloads(const STATE_S& st) {
    const BLE_ADV_DATA_S payloads = rori_ble_adv_build(
        st.identity, {st.is_bound, st.transport.keys.login_key, get_gw_nw_stat() == NET_CLOUD,
                      rori_svc_netmgr_linkage_is_up(NETMGR_LINK_WIRED)});
    rori_ble_hex_dump("adv_data", payloads.advertising);
    rori_ble_hex_dump("rsp_data", payloads.scan_response);
    LOG_CALL(bt_port_adv_update(payloads));
    // The monitor stops it only once for each time in the cloud.
    if (st.rests_for_cloud) LOG_CALL(bt_port_adv_stop());
}

void rest_for_cloud(STATE_S& st) {
    if (std::exchange(st.rests_for_cloud, true)) return;
    LOG_CALL(bt_port_adv_stop());
    if (rori_ble_is_connected()) LOG_CALL(bt_port_disconnect());
    PR_DEBUG("<rori_ble_monitor_timer_cb> cloud connected, stop adv!");
}

void advertise_without_cloud(STATE_S& st) {
    const bool has_cable = rori_svc_netmgr_linkage_is_up(NETMGR_LINK_WIRED);
    if (std::exchange(st.had_cable, has_cable) != has_cable) {
        PR_DEBUG("Wired state changed, reset adv[%d]", has_cable);
        rori_ble_adv_update();
    }
    if (!std::exchange(st.rests_for_cloud, false)) return;
    PR_DEBUG("<rori_ble_monitor_timer_cb> cloud disconnected, start adv!");
    if (rori_ble_is_connected())
        PR_DEBUG("ble still connected!");
    else
        LOG_CALL(bt_port_adv_start());
}

void rori_ble_monitor_timer_cb() {
    STATE_S& st = state();
    get_mqc_conn_stat() ? rest_for_cloud(st) : advertise_without_cloud(st);
    const auto net_stat = uint8_t(get_gw_nw_stat());
    if (net_stat == st.told_net_stat && !st.must_tell) return;
    PR_DEBUG("nw stat change:%d->%d, rpt to app.", st.told_net_stat, net_stat);
    st.told_net_stat = net_stat;
    (void)rori_ble_send_dev_nw_stat(net_stat, std::exchange(st.must_tell, false));  // logs
}

void rori_ble_monitor_start(STATE_S& st) {
    if (st.monitor.is_running()) {
        PR_DEBUG("timer has started");
        return;
    }
    PR_DEBUG("start ble monitor");
    st.monitor.repeat(MONITOR_MS);
}

// --- the phone

void on_unpaired_phone() {
    PR_NOTICE("device no permit to connect, disconect!!");
    LOG_CALL(bt_port_disconnect());
}

void on_connected(STATE_S& st) {
    PR_NOTICE("Ble Connected");
    st.transport.rori_ble_sn_reset();
    rori_ble_conn_stat_set(st.is_bound ? BLE_PAIRED : BLE_UNBOUND_CONNECTED);
    st.pairing.start(plat_peer_ms(PAIRING_MS));
}

void on_disconnected(STATE_S& st) {
    PR_NOTICE("Ble Disonnected");
    st.pairing.stop();
    st.transport.rori_ble_sn_reset();
    st.transport.rori_ble_pair_rand_clear();
    rori_ble_conn_stat_set(st.is_bound ? BLE_BOUND_ALONE : BLE_UNBOUND_ALONE);
    if (!get_mqc_conn_stat()) LOG_CALL(bt_port_adv_start());
}

void rori_ble_data_rx(STATE_S& st, std::span<const uint8_t> packet) {
    PR_TRACE("Dev Rev BT Package");
    BLE_COMMAND_S command;
    const int ret =
        st.transport.ty_ble_rx_proc(packet, {st.is_bound, conn_stat == BLE_PAIRED}, command);
    if (ret == OPRT_BLE_OLD_NUMBER) LOG_CALL(bt_port_disconnect());
    if (ret != OPRT_OK || rori_ble_cmd_dispatch(command) != OPRT_OK) return;
    PR_DEBUG("Rev BT user Data. type:%d", command.cmd);
    for (const BT_DATA_CB on_data : st.handlers)
        if (on_data) on_data(command);
}

void rori_ble_event_cb(BT_EVENT_E event, std::span<const uint8_t> data) {
    STATE_S& st = state();
    if (!is_open() || !st.is_started) return;
    PR_TRACE("rev ble event %d", event);
    switch (event) {
        case BT_CONNECTED:
            return on_connected(st);
        case BT_DISCONNECTED:
            return on_disconnected(st);
        case BT_DATA:
            return rori_ble_data_rx(st, data);
        case BT_READY:
            return install_payloads(st);
    }
}

// What a phone must understand before it has the local key goes under the auth key.
bool goes_under_auth_key(uint16_t cmd) {
    const uint8_t stat = get_gw_active_stat();
    if (cmd == BLE_CMD_NET_RESULT) return stat != GW_STAT_META;
    if (cmd == BLE_CMD_NET_STATE) return stat < GW_STAT_ACTIVE;
    return cmd == BLE_CMD_NET_CONFIG || cmd == 0x001A || cmd == 0x001B;
}

// --- the start

int rori_bt_sdk_init(STATE_S& st, const GW_CNTL_S& gw) {
    if (st.is_started) return OPRT_OK;
    st.identity = ble_identity_of(gw.gw_bi.uuid, gw.gw_if.pk, uint8_t(rori_devos_get_is_fk()));
    PR_DEBUG("upd product_id type:%d %s", st.identity.product_id_type,
             st.identity.product_id.c_str());
    st.transport.keys.auth_key = ble_bytes_of<32>(gw.gw_bi.auth_key);
    st.is_bound = true;
    int ret = bt_port_init(TAL_BLE_PERIPHERAL | TAL_BLE_CENTRAL, rori_ble_event_cb);
    if (ret != OPRT_OK) {
        PR_ERR("start bt sdk init failed,ret:%d ", ret);
        return ret;
    }
    if (ret = bt_dp_init(); ret != OPRT_OK) {
        PR_ERR("start recv dp cmd err:%d", ret);
        return ret;
    }
    st.is_started = true;
    PR_DEBUG("ty bt sdk init success finish");
    return OPRT_OK;
}

void take_local_key() {
    const auto gw = get_gw_cntl();
    if (gw->gw_wsm.stat >= GW_STAT_ACTIVE && !gw->gw_ai.lckey.empty())
        rori_ble_login_key_update(gw->gw_ai.lckey, true);
}

void open(bool offers_provisioning, bool is_recovering) {
    if (!is_open()) return;
    PR_DEBUG("bt startup attr:%x", 0xFF);
    PR_DEBUG("bt link open");
    STATE_S& st = state();
    const auto gw = get_gw_cntl();
    if (const int ret = rori_bt_sdk_init(st, *gw); ret != OPRT_OK) {
        PR_ERR("ty_bt_init_env %d", ret);
        return;
    }
    if (gw->gw_wsm.nc_tp == NC_IDLE)
        LOG_CALL(bt_port_adv_stop());
    else if (offers_provisioning && !is_recovering && !st.is_activating)
        LOG_CALL(bt_netcfg_start());  // which advertises
    else if (offers_provisioning || is_recovering)
        rori_ble_adv_update();
    take_local_key();
    rori_ble_monitor_start(st);
}

int on_link_activate(const LINK_ACTIVATE_S& info) {
    if (!wifi_netcfg_is_ended_by(info)) return OPRT_OK;
    PR_DEBUG("active event, type:%d, stage:%d", info.type, info.stage);
    return ble_queue().post([] {
        state().is_activating = true;
        bt_netcfg_stop();
    });
}

int on_activate_post(const cJSON&) {
    PR_DEBUG("receive post active event");
    return ble_queue().post(take_local_key);
}

// A gateway that only returns to its home gets no answer from the cloud.
int on_run() {
    return ble_queue().post([] {
        if (state().transport.keys.login_key == BLE_SHORT_KEY{}) take_local_key();
    });
}

constexpr NETMGR_LINKAGE_S LINK = {
    .type = NETMGR_LINK_BLE,
    .flags = NETMGR_FLAG_ACTIVATE | NETMGR_FLAG_ACTIVATE_BLE,
    .open_cb = rori_bt_link_open,
};

}  // namespace

int rori_bt_link_init() {
    PR_DEBUG("bt init...");
    LOG_CALL(EVENT_LINK_ACTIVATE.listen(SUBSCRIBER, on_link_activate));
    LOG_CALL(EVENT_ACTIVATE_POST.listen(SUBSCRIBER, on_activate_post, SUBSCRIBE_TYPE_ONETIME));
    LOG_CALL(EVENT_RUN.listen(SUBSCRIBER, on_run, SUBSCRIBE_TYPE_ONETIME));
    const int ret = rori_svc_netmgr_linkage_register(&LINK);
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return ret;
}

int rori_bt_link_open(uint32_t open_flags) {
    const bool is_recovering = rori_svc_devos_get_state() == DEVOS_STATE_ACTIVATING;
    return ble_queue().post([=] { open(open_flags & WIFI_OPEN_FOR_PROVISIONING, is_recovering); });
}

void rori_bt_sdk_close() {
    STATE_S& st = state();
    if (!std::exchange(st.is_started, false)) return;
    PR_NOTICE("BT Serv closing...");
    st.monitor.stop();
    st.pairing.stop();
    bt_dp_uninit();
    bt_netcfg_stop();
    LOG_CALL(bt_port_adv_stop());
    LOG_CALL(bt_port_disconnect());
    LOG_CALL(bt_port_deinit());
    rori_ble_conn_stat_set(BLE_CONN_UNKNOWN);
}

int rori_ble_service_enable(int on) {
    is_enabled = on != 0;
    return on ? OPRT_OK : ble_queue().post(rori_bt_sdk_close);
}

int rori_ble_is_connected() {
    return is_enabled && conn_stat == BLE_PAIRED;
}

BLE_CONN_STAT_E rori_ble_conn_stat_get() {
    PR_DEBUG("ble get conn stat:%d", int(conn_stat));
    return conn_stat;
}

void rori_ble_conn_stat_set(BLE_CONN_STAT_E stat) {
    PR_DEBUG("ble set conn stat:%d", int(stat));
    conn_stat = stat;
}

bool rori_ble_bound_stat_get() {
    return state().is_bound;
}

void rori_ble_bound_stat_set(bool is_bound) {
    STATE_S& st = state();
    PR_DEBUG("cur bound stat:%d, update bound stat:%d", st.is_bound, is_bound);
    if (std::exchange(st.is_bound, is_bound) != is_bound) rori_ble_adv_update();
}

void rori_ble_login_key_update(std::string_view local_key, bool is_bound) {
    STATE_S& st = state();
    PR_DEBUG("upd login key, bound stat:%d", is_bound);
    st.transport.keys.login_key = ble_bytes_of<6>(local_key);
    st.is_bound = is_bound;
    rori_ble_adv_update();
}

void rori_ble_adv_update() {
    const STATE_S& st = state();
    if (!is_open() || !st.is_started || get_gw_cntl()->gw_wsm.nc_tp == NC_IDLE) return;
    install_payloads(st);
    PR_DEBUG("ble adv && resp changed");
}

const BLE_IDENTITY_S& rori_ble_identity() {
    return state().identity;
}

BLE_KEYS_S& rori_ble_keys() {
    return state().transport.keys;
}

void rori_ble_phone_is_known() {
    STATE_S& st = state();
    st.pairing.stop();
    PR_DEBUG("conn monitor timer stopped");
    st.must_tell = true;
}

int rori_ble_sdk_send(BLE_COMMAND_S command) {
    const bool is_paired = rori_ble_keys().pair_rand != BLE_SHORT_KEY{};
    if (goes_under_auth_key(command.cmd))
        command.mode = is_paired ? BLE_MODE_AUTH_PAIRED : BLE_MODE_AUTH;
    else
        command.mode = is_paired ? BLE_MODE_LOGIN_PAIRED : BLE_MODE_LOGIN;
    PR_DEBUG("rori_ble_sdk_send. cmd:0x%x encrpyt:%d", command.cmd, command.mode);
    return ble_send_data_to_app(command);
}

int ble_send_data_to_app(const BLE_COMMAND_S& command) {
    if (!is_open()) return OPRT_OK;
    if (!has_phone()) {
        PR_DEBUG("ble_sdk_send skip, no connect:%d", int(conn_stat));
        return OPRT_OK;
    }
    rori_ble_hex_dump("bt_ack_uncrypt", command.data);
    std::vector<BLE_BYTES> packets;
    if (const int ret = state().transport.rori_ble_data_packaging(command, packets)) {
        PR_ERR("rori_ble_data_packaging fail. %d", ret);
        return OPRT_INVALID_PARM;
    }
    int ret = OPRT_OK;
    size_t sent = 0;
    for (const BLE_BYTES& packet : packets) {
        if (ret = rori_hal_bt_send(packet); ret != OPRT_OK) break;
        sent += packet.size();
        tal_system_sleep(PACKET_GAP_MS);  // also behind the last: a disconnect may follow
    }
    if (ret != OPRT_OK) PR_ERR("bt hal send fail.%d", ret);
    PR_DEBUG("ble_send_data_to_app finish. len:%d, send_ret:0x%x", int(sent), unsigned(ret));
    return ret;
}

int rori_ble_send_dev_nw_stat(uint8_t net_stat, bool force) {
    uint8_t wifi = WIFI_STATUS_IDLE;
    if (const int ret = force ? OPRT_OK : get_wf_nw_stat(wifi); ret != OPRT_OK) {
        PR_DEBUG("get_wf_nw_stat err:%d", ret);
        return ret;
    }
    if (wifi == WIFI_STATUS_OFFERS_EZ || wifi == WIFI_STATUS_OFFERS_AP ||
        wifi == WIFI_STATUS_OFFERS_BOTH) {
        PR_DEBUG("no need to send nw stat to app");
        return OPRT_OK;
    }
    PR_DEBUG("rori_ble_send_dev_nw_stat:%d, force:%d", net_stat, force);
    return rori_ble_sdk_send({.cmd = BLE_CMD_NET_STATE, .data = {net_stat}});
}

int rori_bt_sdk_handler_register(BT_DATA_CB on_data) {
    auto& handlers = state().handlers;
    const auto place = std::ranges::find(handlers, nullptr);
    if (place == handlers.end()) return OPRT_BLE_HANDLERS_FULL;
    *place = on_data;
    return OPRT_OK;
}

void rori_bt_sdk_handler_free(BT_DATA_CB on_data) {
    std::ranges::replace(state().handlers, on_data, nullptr);
}
