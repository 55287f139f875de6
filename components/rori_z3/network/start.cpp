#include "rori_z3/network/start.h"

#include <algorithm>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/host_link.h"
#include "rori_z3/needs/block_transfer.h"
#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/needs/replacement.h"
#include "rori_z3/needs/start.h"
#include "rori_z3/network/host_receiver.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network_state.h"
#include "rori_z3/radio/radio.h"
#include "rori_z3/z3_work.h"
#include "runtime/event_bus.h"
#include "runtime/hex_text.h"
#include "runtime/json_ptr.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "subdev/needs.h"
#include "subdev/subdev_ext_api.h"
#include "subdev/subdev_sto.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/files/unsettled_file.h"

namespace {

constexpr char NET_INFO_KEY[] = "lgw_nkey";

constexpr unsigned LINK_CHECKS = 49;
constexpr int64_t LINK_CHECK_MS = 1000;
constexpr int64_t RETRY_MS = 3000;  // after a failed bind or send
constexpr int64_t FORMING_MS = 10'000;
constexpr int64_t NET_INFO_MS = 200;
constexpr int64_t SETTLE_MS = 1000;  // of a network, before the first broadcast
constexpr uint32_t NETWORK_UP = 3;

void check_link();
void on_network_settled();

struct STATE_S {
    Listener<Z3_NWK_INFO_CB> network_info;

    unsigned link_checks = 0;     // only on "z3_work", as the next
    bool has_given_back = false;  // the home's network to a radio
    Z3Timer link_timer{check_link};
    Z3Timer settle_timer{on_network_settled};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

TY_Z3_STATUS_E status() {
    return rori_z3_get_globals().eTyZ3status;
}

void set_status(TY_Z3_STATUS_E status) {
    rori_z3_globals_change([&](TY_Z3_GLOBALS_S& globals) { globals.eTyZ3status = status; });
}

// --- finding the host

void give_up_on_host() {
    PR_ERR("ucMsgCheckCnt Error.");
    if (rori_zigbee_errno_notify(ZG_ERRNO_HOST_CONNECT_FAIL) == 0)
        PR_ERR("ucMsgCheckCnt Error. publish zg_errno_host_connect_fail");
}

void check_link() {
    STATE_S& st = state();
    const TY_Z3_STATUS_E now = status();
    const unsigned sent = now == TY_Z3_MSG_CHECK ? st.link_checks++ : 0;
    const int is_ug = rori_z3_get_is_ug();
    PR_DEBUG("rori_z3_init status: %d, isUg=%d", int(now), is_ug);
    if (now != TY_Z3_MSG_CHECK || is_ug) return;  // an update keeps the host busy
    if (sent == LINK_CHECKS) return give_up_on_host();
    (void)rori_z3_link_check();  // logged, and the next one follows
    st.link_timer.start(LINK_CHECK_MS);
}

// The host may speak as soon as the port is open, so the status comes first.
void open_channel() {
    set_status(TY_Z3_MSG_CHECK);
    if (rori_z3_MsgCommInit() == 0) return state().link_timer.start(0);
    PR_ERR("rori_z3_MsgCommInit Error.");
    set_status(TY_Z3_MSG_INIT);
    static auto* again = new Z3Timer(open_channel);
    again->start(RETRY_MS);
}

void on_host_answer(const std::string& version) {
    bool is_first = false;
    rori_z3_globals_change([&](TY_Z3_GLOBALS_S& globals) {
        globals.net.ver = version;
        is_first = globals.eTyZ3status < TY_Z3_NET_INIT;
        if (is_first) globals.eTyZ3status = TY_Z3_NET_INIT;
    });
    if (is_first) PR_INFO("rori msg init end: %d.", int(TY_Z3_NET_INIT));
    rori_zigbee_host_connect_post();
}

// --- whether to form a network

struct STORED_S {
    bool any = false;
    bool maybe_zigbee = false;  // also: what can't be read
};

STORED_S stored_devices() {
    int readable = 0;
    bool zigbee = false;
    const int ret = subdev_sto_if_read_all([&](const DEV_IF_S& dev) {
        ++readable;
        zigbee = zigbee || dev.tp == DEV_TYPE_ZIGBEE;
        return 0;
    });
    const bool is_damaged = ret != 0 || readable < subdev_sto_if_num();
    if (is_damaged) PR_ERR("stored sub-devices can't all be read (%d), keep the network", ret);
    return {.any = is_damaged || readable > 0, .maybe_zigbee = is_damaged || zigbee};
}

// The host goes on with its interview when the network is opened.
bool somebody_is_joining() {
    return std::ranges::count(unsettled_file_read(), false, &UNSETTLED_S::removed) != 0;
}

bool network_is_somebody_elses() {
    if (fault_replace_is_restoring()) {
        PR_INFO("gw in restore state, do not create zigbee network.");
        return true;
    }
    if (!dev_replace_is_idle()) {
        PR_INFO("gw in dev replace state, don't create zigbee network.");
        return true;
    }
    return subdev_other_mode_has_devices(gw_mgr_get_engr_mode());
}

void recover_net_info(int read_error) {
    PR_INFO("rori_plateform_cfg->backup_dir=%s", rori_get_config().backup_path.c_str());
    if (rori_z3_net_info_restore() == 0)
        PR_INFO("Recover lgw network info successfully!");
    else
        PR_ERR("read %s err:%d, the start goes on", NET_INFO_KEY, read_error);
}

// --- the network

// One request, and the wait for its answer. The status comes before the send,
// since the answer comes during the pause.
bool ask_for_network(bool form) {
    const int ret = form ? rori_z3_NetInit() : rori_z3_net_info_req();
    if (form && ret == 0) PR_DEBUG("rori_z3_init status2: %d.", int(TY_Z3_NET_CREATE));
    if (form && ret != 0) PR_ERR("rori_z3_NetInit Error.");

    const int64_t wait_ms = ret != 0 ? RETRY_MS : plat_peer_ms(form ? FORMING_MS : NET_INFO_MS);
    return rori_z3_globals_wait(TY_Z3_NET_INFO_GOT, wait_ms);
}

std::string record_of(const TAL_ZG_NWK_INFO_S& net) {
    const std::string key = lower_hex(net.nwk_key);
    const JSON_PTR record(cJSON_CreateObject());
    cJSON_AddStringToObject(record.get(), "Channel", std::to_string(net.channel).c_str());
    cJSON_AddStringToObject(record.get(), "PanId", std::to_string(net.panId).c_str());
    cJSON_AddStringToObject(record.get(), "ExtPanId", net.nodeEuiStr.c_str());
    cJSON_AddStringToObject(record.get(), "NetworkKey", key.c_str());
    cJSON_AddStringToObject(record.get(), "CooAddress", net.nodeEuiStr.c_str());
    return json_text(record);
}

// A radio without a network tells of none, and that is no news about the home's. After a
// factory reset it tells of the old home's until a new one is formed.
void keep_record(const TAL_ZG_NWK_INFO_S& net) {
    if (net.netStatus != NETWORK_UP || host_network_is_given_up(net.nwk_key)) return;
    if (std::string saved; wd_common_read(NET_INFO_KEY, saved) == 0 && saved == record_of(net))
        return;
    // Without the record the stored devices still keep the next start from forming.
    if (rori_z3_net_info_save(net) == 0) (void)ty_publish_event(EVENT_Z3_NETWORK_STO);
}

void announce_network(const TAL_ZG_NWK_INFO_S& net) {
    keep_record(net);
    state().network_info.tell(net.ver);

    const ZG_INFO_CHANGE_S zg_info_change = {net.channel};
    if (const int ret = gw_event_publish(GW_EVT_ZG_NETINFO_CHANGE, zg_info_change); ret != 0)
        PR_ERR("call %s return %d", "gw_event_publish(GW_EVT_ZG_NETINFO_CHANGE, zg_info_change)",
               ret);
    rori_z3_set_tx_power_by_country();
    rori_z3_gw_info_post_start();
    state().settle_timer.start(SETTLE_MS);
}

// A radio from another home brings that one's network, and our devices don't hear it. A network
// may change its PAN id by itself, and a busy radio doesn't tell the key.
bool has_anothers_network() {
    const TAL_ZG_NWK_INFO_S now = rori_z3_get_globals().net;
    TAL_ZG_NWK_DATA_S ours;
    return now.netStatus == NETWORK_UP && stored_devices().maybe_zigbee &&
           host_network_file_read(ours) == 0 && now.nwk_key != ours.network_key &&
           now.extendedPanId != zb_eui64_text(ours.extended_pan_id) &&
           !fault_replace_last_stat_set() && !network_is_somebody_elses();
}

void on_network_settled() {
    // Once: a radio that keeps its own after all must do.
    if (!state().has_given_back && has_anothers_network()) {
        PR_ERR("the radio has another home's network, and gets this one's");
        state().has_given_back = true;
        LOG_CALL(rori_z3_fault_replace_notify());
        return;
    }
    (void)rori_z3_version_broadcast_read();  // the heartbeat asks whoever has missed it
    rori_z3_channel_guard_set(true);
}

int logged_step(const char* name, int ret) {
    if (ret == 0)
        PR_DEBUG("SUCCESS:%s.", name);
    else
        PR_ERR("%s ERROR.op_ret = %d.", name, ret);
    return ret;
}

}  // namespace

int rori_z3_init() {
    if (const TY_Z3_STATUS_E now = status(); now != TY_Z3_MSG_INIT) {
        PR_ERR("Error: status is error: %d.", int(now));
        return OPRT_COM_ERROR;
    }
    if (const int ret = logged_step("rori_z3_sce_init", rori_z3_sce_init())) return ret;
    if (const int ret = logged_step("rori_z3_packet_init", rori_z3_packet_init())) return ret;
    // Devices work without these two, which log by themselves.
    (void)zigbee_subdev_dp_cache_init();
    (void)rori_z3_user_dev_load();
    open_channel();
    return 0;
}

bool rori_z3_NetDataInit() {
    if (network_is_somebody_elses()) return false;
    std::string saved;
    const int ret = wd_common_read(NET_INFO_KEY, saved);
    if (ret != 0 && ret != OPRT_NOT_FOUND) {
        recover_net_info(ret);
        return false;
    }
    if (!rori_z3_user_dev_db_is_empty()) {
        PR_DEBUG("user device list is not empty, dont re-create network");
        return false;
    }
    const STORED_S stored = stored_devices();
    if (ret != 0) return !stored.maybe_zigbee;
    return !stored.any && !somebody_is_joining();
}

int rori_z3_network_init() {
    const bool form = rori_z3_NetDataInit();
    (void)logged_step("rori_z3_NetDataInit", 0);
    set_status(form ? TY_Z3_NET_CREATE : TY_Z3_NET_INFO_REQ);
    while (!ask_for_network(form)) {
    }
    set_status(TY_Z3_INIT_END);
    PR_DEBUG("rori_z3_init end: %d.", int(TY_Z3_INIT_END));
    rori_z3_ncp_mac_check();
    return 0;
}

int rori_z3_link_check() {
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::link_check));
}

int rori_z3_NetInit() {
    Z3_FORM_S form = {.isAuto = true,
                      .centralizedNetwork = true,
                      .panId = 0x2345,
                      .radioTxPower = 6,
                      .channel = 11,
                      .cca_grade = 2};
    if (uint8_t channel = 0; rori_zigbee_read_app_channel(channel) == 0) {
        PR_DEBUG("use last app set zigbee channel:%d", channel);
        form.isAuto = false;
        form.channel = channel;
    }
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::form_network, form));
}

int rori_z3_net_info_req() {
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::network_info));
}

int rori_z3_net_info_save(const TAL_ZG_NWK_INFO_S& net) {
    const int ret = wd_common_write(NET_INFO_KEY, record_of(net));
    if (ret == 0) return 0;
    PR_ERR("wd_common_write op_ret:%d", ret);
    return OPRT_Z3_NET_INFO_WRITE;
}

int rori_z3_net_info_restore() {
    TAL_ZG_NWK_DATA_S file;
    if (const int ret = host_network_file_read(file); ret != 0) return ret;
    return rori_z3_net_info_save({.nodeEuiStr = zb_eui64_text(file.eui64),
                                  .panId = file.pan_id,
                                  .nwk_key = file.network_key,
                                  .channel = file.radio_channel});
}

int rori_z3_network_forget() {
    // The installer's reset leaves the network of the home alone.
    if (gw_mgr_get_engr_mode() && rori_iot_ext_normal_dev_flag_exist()) return 0;
    const int ret = host_network_forget();
    const int deleted = wd_common_delete(NET_INFO_KEY);
    return ret != 0 ? ret : deleted;
}

int rori_z3_reg_nwk_info_cb(Z3_NWK_INFO_CB tell) {
    if (!tell) {
        PR_ERR("cb is null");
        return OPRT_INVALID_PARM;
    }
    state().network_info.set(std::move(tell));
    return 0;
}

void rori_z3_link_check_recv(const Z3_VERSION_S& answer) {
    on_host_answer(answer.ver);
}

void rori_z3_coo_ver_recv(const Z3_NCP_VER_S& ncp) {
    PR_DEBUG("Coo ver is: %s.", uni_printable(ncp.ver).c_str());
    on_host_answer(ncp.ver);
}

void rori_z3_net_info_handle(const TAL_ZG_NWK_INFO_S& net) {
    rori_z3_globals_change([&](TY_Z3_GLOBALS_S& globals) {
        TY_Z3_STATUS_E& status = globals.eTyZ3status;
        globals.net = net;
        ++globals.net_answers;
        if (status == TY_Z3_NET_INFO_REQ ||
            (status == TY_Z3_NET_CREATE && net.netStatus == NETWORK_UP))
            status = TY_Z3_NET_INFO_GOT;
    });

    PR_DEBUG("nodeEuiStr = %s.", net.nodeEuiStr.c_str());
    PR_DEBUG("nodeId = 0x%04x.", net.nodeId);
    PR_DEBUG("panId = 0x%04x.", net.panId);
    PR_DEBUG("channel = 0x%02x.", net.channel);
    PR_DEBUG("ver = %s.", uni_printable(net.ver).c_str());
    PR_DEBUG("netStatus = 0x%02x.", unsigned(net.netStatus));
    PR_DEBUG("manufacturerID = 0x%04x.", net.manufacturer_code);
    (void)z3_work_post([net] { announce_network(net); });  // logs by itself
}

void rori_z3_channel_recv(uint8_t channel) {
    PR_DEBUG("Radio Channel: %d", channel);
    rori_z3_globals_change([&](TY_Z3_GLOBALS_S& globals) { globals.net.channel = channel; });
}
