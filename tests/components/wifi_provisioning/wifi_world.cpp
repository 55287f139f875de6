/*
 * Plays the Wi-Fi port and the link's neighbours from one global `world`, and gives tests the
 * steps that drive the real link. A connect looks the SSID up in the router table and sets the
 * station status, which the cloud status then follows. A test opens the store, boots, and goes on
 * with `on_wifi`, `pass` or `hear`, which wait until the queue is empty. That wait is what lets
 * the test's thread read `world` without a lock.
 */
#include "wifi_world.h"

#include <future>

#include "lan/rori_svc_lan.h"
#include "runtime/event_bus.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/mqc_app.h"
#include "test_clock.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/needs.h"
#include "wifi_provisioning/wifi_link.h"

WIFI_WORLD_S world;

namespace {

// A wrong password still returns 0 and shows only in the status, while an unknown SSID also fails
// the call. The record is written in all three cases.
int join(const std::string& ssid, const std::string& passwd) {
    const auto router = world.routers.find(ssid);
    world.status = router == world.routers.end() ? WIFI_STATION_NO_ROUTER
                   : router->second == passwd    ? WIFI_STATION_GOT_IP
                                                 : WIFI_STATION_WRONG_PASSWORD;
    world.record = ssid + '/' + passwd;
    return router == world.routers.end() ? OPRT_WIFI_NO_ROUTER : 0;
}

int note_token(void* data) {
    const auto& info = *static_cast<const LINK_ACTIVATE_S*>(data);
    // A null `data` is noted as an empty string, so an activation without a token still leaves an
    // entry. Later stages leave none.
    if (info.stage == LINK_ACTIVATE_START) world.tokens.push_back(info.data ? *info.data : "");
    return 0;
}

}  // namespace

GW_WSM member_of(const WIFI_NETWORK_S& network) {
    GW_WSM wsm;
    wsm.nc_tp = wsm.md = NC_BY_AP;
    wsm.ssid = network.ssid;
    wsm.passwd = network.passwd;
    wsm.stat = GW_STAT_ACTIVE;
    wsm.token = "abcdefgh";
    return wsm;
}

GW_WSM stored_wsm() {
    GW_WSM wsm;
    EXPECT_EQ(wd_gw_wsm_read(wsm), 0);
    return wsm;
}

GW_WSM wsm_now() {
    return get_gw_cntl()->gw_wsm;
}

void open_store(const std::string& folder) {
    clock_stop();
    ASSERT_EQ(ws_db_init(folder), 0);
}

int boot(uint8_t mthd, uint8_t start_mode, const std::optional<GW_WSM>& stored) {
    // Written before the init, and read back below. With nothing given the store stays as it is,
    // and the read must still succeed.
    EXPECT_EQ(stored ? wd_gw_wsm_write(*stored) : 0, 0);
    ty_subscribe_event("link.activate", "test", note_token);
    // The start mode goes into the second byte: method 2 with start mode 1 gives 0x0102.
    const int ret = rori_wifi_link_init(mthd | start_mode << 8);
    const GW_WSM wsm = stored_wsm();
    rori_iot_wifi_netcfg_init(start_mode, wsm);
    gw_cntl_update([&](GW_CNTL_S& gw) {
        gw.is_init = true;
        gw.ext_stat = GW_EXT_NORMAL;
        gw.gw_wsm = wsm;
        gw.gw_bi.uuid = "rori0123456789ab";
        gw.gw_ai.lckey = LOCAL_KEY;
        return 0;
    });
    const bool is_active = wsm.stat == GW_STAT_ACTIVE;
    // On the queue, so that the world is touched by one thread at a time.
    on_wifi([&] { return rori_wifi_link_open(is_active ? 1 : 7); });
    if (is_active) on_wifi([] { return ty_publish_event("dev.run"); });
    return ret;
}

// Asks from inside the queue how much still waits behind the question. If work B posts D while the
// question is already queued, the answer is 1 and a second round follows D. A post that fails also
// leads to another round, without touching the future.
void settle() {
    for (bool is_idle = false; !is_idle;) {
        const auto answer = std::make_shared<std::promise<bool>>();
        auto future = answer->get_future();
        const auto ask = [answer] {
            answer->set_value(tal_workqueue_get_num(wifi_queue().handle()) == 0);
        };
        is_idle = wifi_post(ask) == 0 && future.get();
    }
}

int on_wifi(const std::function<int()>& work) {
    int ret = 0;
    // The closure holds references to `ret` and `work`, which is sound only because `settle`
    // returns after it has run.
    wifi_post([&] { ret = work(); });
    settle();
    return ret;
}

void pass(int64_t ms, int64_t step_ms) {
    // 2500 ms in steps of 1000 pass as 1000, 1000 and 500. Settling after each step lets work that
    // became due run before time moves on.
    for (; ms > 0; ms -= step_ms) {
        clock_pass(std::min(ms, step_ms));
        settle();
    }
}

void hear(const std::vector<uint8_t>& frame) {
    // Called through a copy, because the callback may switch the sniffer off and so replace
    // `world.sniffer` while it runs.
    if (const WIFI_SNIFFER_CB tell = world.sniffer) tell(frame, -50);
    settle();
}

// --- the port

int tkl_wifi_scan_all(std::vector<WIFI_AP_S>& found) {
    return found = world.scan, 0;
}
int tkl_wifi_set_channel(uint8_t channel) {
    if (!world.can_tune) return -1;
    return world.tunings.push_back(world.channel = channel), 0;
}
int tkl_wifi_get_channel(uint8_t& channel) {
    return channel = world.channel, 0;
}
int tkl_wifi_sniff(bool on, WIFI_SNIFFER_CB tell) {
    return world.sniffer = on ? tell : nullptr, 0;
}
int tkl_wifi_send_mgnt(std::span<const uint8_t> frame) {
    return world.sent.emplace_back(frame.begin(), frame.end()), 0;
}
int tkl_wifi_get_ip(WIFI_INTERFACE_E, TKL_WIRED_IP_S& ip) {
    return ip.ip = world.ap_ip, 0;
}
int tkl_wifi_get_mac(WIFI_INTERFACE_E, WIFI_MAC& mac) {
    return mac = AP_MAC, 0;
}
int tkl_wifi_set_work_mode(WIFI_WORK_MODE_E mode) {
    return world.mode = mode, 0;
}
int tkl_wifi_get_work_mode(WIFI_WORK_MODE_E& mode) {
    return mode = world.mode, 0;
}
int tkl_wifi_connect(const std::string& ssid, const std::string& passwd) {
    world.connects.push_back(ssid);
    return join(ssid, passwd);
}
int tkl_wifi_fast_connect(const std::string& record) {
    // Splits at the first slash: "home/secret12" gives "home" and "secret12". A password may hold
    // a slash, an SSID may not, and a record without one makes the second `substr` throw.
    const std::string ssid = record.substr(0, record.find('/'));
    world.connects.push_back("fast " + ssid);
    return join(ssid, record.substr(ssid.size() + 1));
}
int tkl_wifi_disconnect() {
    return world.status = WIFI_STATION_IDLE, 0;
}
int tkl_wifi_get_station_status(WIFI_STATION_STATUS_E& status) {
    return status = world.status, 0;
}
int tkl_wifi_get_connected_ap_info(std::string& record) {
    return record = world.record, 0;
}

// --- the neighbours

int get_mqc_conn_stat() {
    return world.has_cloud && world.status == WIFI_STATION_GOT_IP;
}
int rori_svc_netmgr_get_net_stat() {
    return get_mqc_conn_stat() ? NET_CLOUD : NET_OFFLINE;
}
int mqc_app_cmd_proto_report(std::string_view json, int) {
    return world.replies.emplace_back(json), 0;
}
int lan_pro_cntl_init() {
    return 0;
}
int rori_ble_service_enable(int on) {
    return world.has_ble = on, 0;
}
