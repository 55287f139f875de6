#include "rori_z3/join/join.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <set>

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/command/window.h"
#include "rori_z3/decoders/battery.h"
#include "rori_z3/groups/membership.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/host_link.h"
#include "rori_z3/join/heartbeat.h"
#include "rori_z3/join/rounds.h"
#include "rori_z3/models/describe.h"
#include "rori_z3/models/identify.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/needs/mcu.h"
#include "rori_z3/needs/replacement.h"
#include "rori_z3/needs/translation.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_work.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "subdev/cloud/subdev_commands.h"
#include "subdev/needs.h"
#include "subdev/services/subdev_data_cache.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_ext_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/join/models.h"
#include "tal_zigbee_host_slabs/join/rori_whitelist_mgr.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

// Long enough for a join record that is on its way, and for a rebind.
constexpr int64_t STRANGER_GRACE_MS = 2000;

// Why a join has failed, for the trace lines.
enum TRACE_E {
    TRACE_SEND_FAILED = -12813,
    TRACE_BIND_FAILED = -12821,
    TRACE_NO_HEARTBEAT = -12822,
    TRACE_CLOSED = -12823,
    TRACE_UNKNOWN_KIND = -12824,
    TRACE_REFUSED_PRODUCT = -12825,
    TRACE_OTHER_PROFILE = -12829,
};

struct STRANGER_S {
    std::string id;
    int64_t due_ms;
};

void send_stranger_away();

struct STATE_S {
    std::mutex mtx;                      // guards the next two
    std::deque<STRANGER_S> strangers;    // the earliest first
    std::multiset<std::string> awaited;  // the cloud is asked for their product keys
    Z3Timer stranger_timer{send_stranger_away};
    std::atomic<uint32_t> reset_count = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- devices that the gateway doesn't know

bool may_join(std::string_view dev_id) {
    return rori_z3_permit_is_open() || rori_whitelist_dev_check(dev_id);
}

// While a gateway or a device is being replaced, the network has devices of another home.
bool is_somebody_elses() {
    return subdev_other_mode_has_devices(gw_mgr_get_engr_mode()) || fault_replace_is_restoring() ||
           fault_replace_last_stat_set() || !dev_replace_is_idle();
}

void note_stranger(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (std::ranges::count(st.strangers, dev_id, &STRANGER_S::id)) return;
    st.strangers.push_back({std::string(dev_id), plat_now_ms() + STRANGER_GRACE_MS});
    if (st.strangers.size() == 1) st.stranger_timer.start(STRANGER_GRACE_MS);
}

void send_stranger_away() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const std::string id = st.strangers.front().id;
    st.strangers.pop_front();
    const bool is_awaited = st.awaited.contains(id);
    if (!st.strangers.empty()) st.stranger_timer.start(st.strangers.front().due_ms - plat_now_ms());
    lock.unlock();

    if (is_awaited || rori_z3_dev_is_known(id) || may_join(id) || is_somebody_elses()) return;
    const bool is_empty_home =
        !rori_iot_ext_engr_dev_flag_exist() && !rori_iot_ext_normal_dev_flag_exist();
    if (is_empty_home) return (void)rori_z3_dev_del(id);  // its next frame brings it back here
    // The home may have lost it by mistake, with a backup or the cloud's list. So it stays, and
    // is found when somebody opens the network.
    if (const auto eui64 = z3_eui64_parse(id))
        LOG_CALL(rori_z3_MsgSendTo(host_msg(TO_HOST_E::left_over, *eui64)));
}

// --- joining

void log_record(const TY_Z3_DEV_IF_S& dev) {
    PR_DEBUG("************ EuiStr:%s dev join ***************", dev.nodeEuiStr.c_str());
    for (size_t i = 0; i < dev.ucEndNum; ++i)
        PR_DEBUG("endpoint[%zu] =  0x%x. profileId =  0x%04x. devid =  0x%04x.", i, dev.ucEnd[i],
                 dev.profileId[i], dev.devid[i]);
    PR_DEBUG("ucEndNum =  %d. dev_status =  %d. cSpcFlag =  %d. power_source =  %d.", dev.ucEndNum,
             int(dev.dev_status), dev.cSpcFlag, dev.power_source);
    PR_DEBUG("zclver =  0x%x. appVer =  0x%x. manuName =  %s. modeId =  %s.", dev.zclver,
             dev.appVer, uni_printable(dev.manuName).c_str(), uni_printable(dev.modeId).c_str());
    PR_DEBUG("resetFactoryFlag =  %d. ucType =  %d. ucIsTypeVaild =  %d.", dev.resetFactoryFlag,
             dev.ucType, dev.ucIsTypeVaild);
    PR_DEBUG("cRejoinFlag =  %d. isFastJoin =  %d. isOem = %d. uddd =  0x%x. uddd2 =  0x%x.",
             dev.cRejoinFlag, dev.isFastJoin, dev.isOem, unsigned(dev.uddd), unsigned(dev.uddd2));
}

bool has_id(const TY_Z3_DEV_IF_S& dev) {
    if (z3_eui64_parse(dev.nodeEuiStr)) return true;
    PR_ERR("join record has no device id: %s", uni_printable(dev.nodeEuiStr).c_str());
    return false;
}

int end_join(const TY_Z3_DEV_IF_S& dev, int ret, int why_failed) {
    PR_FLOW(zb_flow::gateway_dev_join, ret == 0 ? 0 : why_failed, "[ nodeId:0x%04x, devId:%s]",
            dev.nodeId, dev.nodeEuiStr.c_str());
    return ret;
}

// It would believe that it is at home, and no later search would find it. In an open window
// it would come back at once.
void send_from_full_home(const std::string& dev_id) {
    (void)z3_work_post([dev_id] {  // each of these logs its failure
        if (rori_z3_permit_is_open()) {
            rori_z3_permit_end();
            (void)subdev_tell_full();
        }
        (void)rori_z3_dev_del(dev_id);
    });
}

// The three that are told first only prepare themselves, and always give 0.
int rori_z3_dev_bind(const TY_Z3_DEV_IF_S& dev, const Z3_IDENTITY_S& id, std::string_view version) {
    constexpr size_t SCRIPT_KEY_MAX = 63;
    const std::string& dev_id = dev.nodeEuiStr;
    rori_z3_grp_note_owing(dev_id);
    if (const auto& set_stat = zigbee_subdev_dp_cache_get_ops().set_stat)
        (void)set_stat(dev_id, SUBDEV_CACHE_OPEN);
    (void)rori_z3_lua_dev_register(
        dev_id, (dev.manuName + '_' + id.model).substr(0, SCRIPT_KEY_MAX), dev.ucEnd[0]);
    (void)rori_zigbee_lc_dev_join_notify(dev_id, id.pid, version);

    std::vector<SUBDEV_ATTR_S> parts;
    if (rori_z3_uddd_need_mcu_update(id.uddd)) {
        PR_DEBUG("dev support mcu update.");
        parts.push_back({.tp = 9, .ver = "4.0.0", .md5 = {}});  // until the MCU has told
    }
    const int ret = rori_iot_gw_bind_dev_attr(DEV_TYPE_ZIGBEE, id.uddd, id.uddd2, dev_id, id.pid,
                                              version, parts, id.is_oem);
    if (ret == 0) return 0;
    PR_ERR("rori_iot_gw_bind_dev err: %d.", ret);
    if (subdev_limit_over() && !rori_z3_dev_is_known(dev_id)) send_from_full_home(dev_id);
    return ret;
}

int bind_and_tell(const TY_Z3_DEV_IF_S& dev, const Z3_IDENTITY_S& id, std::string_view version) {
    const int ret = rori_z3_dev_bind(dev, id, version);
    const auto& tell = rori_reliable_trd_get_ops().join;
    if (ret == 0 && tell && !id.is_standard) tell(dev, id.uddd, version);
    return end_join(dev, ret, TRACE_BIND_FAILED);
}

int join_green_power(const TY_Z3_DEV_IF_S& dev) {
    PR_DEBUG("Green power dev join.");
    const int ret =
        rori_z3_dev_bind(dev, rori_z3_green_power_identify(dev), rori_z3_ver_text(dev.appVer));
    if (ret != 0) return end_join(dev, ret, TRACE_BIND_FAILED);
    const DEV_IF_PTR node = rori_iot_get_dev_if(dev.nodeEuiStr);
    return end_join(dev, node ? rori_z3_heartbeat_set(*node) : OPRT_NOT_FOUND, TRACE_NO_HEARTBEAT);
}

int join_user_device(const TY_Z3_DEV_IF_S& dev) {
    PR_DEBUG("user device, dev_id: %s, manu: %s, model: %s", dev.nodeEuiStr.c_str(),
             uni_printable(dev.manuName).c_str(), uni_printable(dev.modeId).c_str());
    const int ret = rori_z3_user_dev_join(dev);
    if (ret != 0) PR_ERR("rori_z3_user_dev_join err: %d", ret);
    return ret;
}

int rori_z3_fast_join(const TY_Z3_DEV_IF_S& dev) {
    Z3_IDENTITY_S id = {.uddd = dev.uddd,
                        .uddd2 = dev.uddd2 | UDDD2_FAST_JOINED,
                        .pid = dev.pid,
                        .is_oem = dev.isOem,
                        .model = dev.modeId};
    gw_zigbee_bridge_light_type_get(dev, id.uddd2);
    PR_DEBUG("dev:%s fast joining,uddd:0x%08x, uddd2:0x%08x", dev.nodeEuiStr.c_str(),
             unsigned(id.uddd), unsigned(id.uddd2));
    const int ret = bind_and_tell(dev, id, dev.sw_ver);
    if (ret == 0) PR_DEBUG("dev:%s fast joined", dev.nodeEuiStr.c_str());
    return ret;
}

int join_by_tables(const TY_Z3_DEV_IF_S& dev) {
    rori_z3_join_count_reset();
    if (dev.isFastJoin) return rori_z3_fast_join(dev);

    Z3_IDENTITY_S id;
    if (const int ret = rori_z3_dev_identify(dev, id); ret != 0)
        return end_join(dev, ret,
                        ret == OPRT_NOT_SUPPORTED ? TRACE_REFUSED_PRODUCT : TRACE_UNKNOWN_KIND);
    if (!id.is_standard) {
        gw_zigbee_bridge_light_type_get(dev, id.uddd2);
        (void)gw_zigbee_bridge_set_uddd2_type_join(dev, id.uddd, id.uddd2);  // most have no type
    }
    PR_DEBUG("complete PID:%s, uddd = 0x%08x, uddd2 = 0x%08x.", uni_printable(id.pid).c_str(),
             unsigned(id.uddd), unsigned(id.uddd2));
    return bind_and_tell(dev, id, rori_z3_dev_ver_str(id.uddd, dev.appVer, dev.manuName));
}

int rori_z3_script_pid_join(const TY_Z3_DEV_IF_S& dev, const Z3_PID_OPERATURE_CB& find_pid) {
    Z3_IDENTITY_S id = {.model = dev.modeId};
    // Its script knows what we don't, but for the heartbeat that a sleeper needs.
    if (rori_uddd_build(dev, id.uddd) != 0)
        id.uddd = dev.power_source == Z3_POWER_BATTERY ? UDDD_SLEEPY : 0;
    if (const int ret = find_pid(dev.manuName, dev.modeId, id.pid); ret != 0) {
        PR_DEBUG("Get pid from local and cloud fail.");
        return ret;
    }
    PR_DEBUG("------------------------------------------------>get pid:%s.",
             uni_printable(id.pid).c_str());
    const std::string version = rori_z3_dev_ver_str(id.uddd, dev.appVer, dev.manuName);
    return rori_z3_dev_bind(dev, id, version) == 0 ? 0 : OPRT_NOT_SUPPORTED;
}

// The window may be closed by then, and the device has reported already.
int join_by_cloud(const TY_Z3_DEV_IF_S& dev, const Z3_PID_OPERATURE_CB& find_pid) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto awaited = st.awaited.insert(dev.nodeEuiStr);
    lock.unlock();
    const auto forget = [&st, awaited] {
        const std::lock_guard again(st.mtx);
        st.awaited.erase(awaited);
    };
    const int ret = z3_cloud_post([=] {
        if (rori_z3_script_pid_join(dev, find_pid) != 0) (void)join_by_tables(dev);  // traced
        forget();
    });
    if (ret != 0) forget();
    return ret;
}

// Empty when the join of this device doesn't ask the cloud.
Z3_PID_OPERATURE_CB pid_hook_for(const TY_Z3_DEV_IF_S& dev) {
    return rori_z3_rori_manu_prefix(dev.manuName).empty() ? rori_z3_get_pid_operature() : nullptr;
}

// The record may be changed by its bind meanwhile, so no copy is written back.
int take_description(const TY_Z3_DEV_IF_S& dev) {
    bool has_file = false;
    const int ret = subdev_core_sto_if_update(dev.nodeEuiStr, [&](DEV_IF_S& node) {
        uint32_t uddd2 = node.uddd2;
        if (gw_zigbee_bridge_set_uddd2_type(dev, node.uddd, uddd2) != 0) return;
        node.uddd2 = uddd2;
        has_file = node.bind;
    });
    if (ret == OPRT_NOT_FOUND) PR_ERR("do not found device dev_id:%s", dev.nodeEuiStr.c_str());
    if (ret != 0) return OPRT_COM_ERROR;
    if (!has_file) return 0;
    return z3_cloud_post(std::bind_front(gw_zigbee_bridge_bind_trans_file, dev.nodeEuiStr));
}

// --- after the bind; each step logs its failure, and the device works without it

void log_query(int ret) {
    if (ret < 0) PR_ERR("rori_Z3_GetDevStatusPro_process err:%d", ret);
}

void ask_first_values(const DEV_IF_S& dev) {
    const uint32_t uddd = dev.uddd;
    log_query(rori_Z3_GetDevStatusPro_process(dev.id, uddd));
    if (rori_z3_uddd_need_mcu_update(uddd) && !rori_z3_uddd_is_encrypt(uddd)) {
        PR_DEBUG("dev need update mcu version uddd: 0x%x", unsigned(uddd));
        (void)rori_reliable_mcu_ver_query(dev.id);
    }
    if (!rori_z3_uddd_is_sleepy(uddd) || rori_z3_uddd_is_green_power(uddd)) return;
    if (!rori_z3_uddd_is_encrypt_lock(uddd)) rori_z3_battery_dp_init_report(dev.id, uddd);
    log_query(rori_z3_power_val_read(dev.id, uddd));
}

}  // namespace

bool rori_z3_dev_del_unknown(std::string_view dev_id, bool accept, bool rejoin) {
    if (!rori_z3_is_started()) {
        PR_WARN("Gw is uncompleted initialization");
        return false;
    }
    if (rori_z3_dev_is_known(dev_id)) return true;
    if (rejoin || may_join(dev_id)) {
        if (!accept)
            PR_WARN("Waring:Don't found device dev_id: %s.", uni_printable(dev_id).c_str());
        return accept;
    }
    PR_WARN("Del Z3 dev table, because don't found it in rori table.");
    note_stranger(dev_id);
    return false;
}

int rori_z3_dev_join_handle(const TY_Z3_DEV_IF_S& dev) {
    if (!has_id(dev)) return OPRT_COM_ERROR;
    log_record(dev);
    rori_z3_report_ctr_note_join();
    if (!rori_z3_permit_admits(dev.nodeEuiStr)) return OPRT_COM_ERROR;
    if (rori_whitelist_dev_check(dev.nodeEuiStr))
        PR_DEBUG("whitelist dev:%s join", dev.nodeEuiStr.c_str());
    if (!rori_z3_dev_del_unknown(dev.nodeEuiStr, true, dev.cRejoinFlag != 0)) {
        PR_WARN("Join permit status is FALSE or gw is initing, so don't handle, rejoin flag: %d.",
                dev.cRejoinFlag);
        return end_join(dev, OPRT_COM_ERROR, TRACE_CLOSED);
    }

    if (rori_z3_is_green_power_join(dev)) return join_green_power(dev);
    if (rori_z3_user_dev_match(dev.manuName, dev.modeId)) return join_user_device(dev);
    const Z3_PID_OPERATURE_CB find_pid = pid_hook_for(dev);
    return find_pid ? join_by_cloud(dev, find_pid) : join_by_tables(dev);
}

int rori_z3_dev_des_read_end(const TY_Z3_DEV_IF_S& dev) {
    if (!has_id(dev)) return OPRT_COM_ERROR;
    PR_DEBUG("************ EuiStr:%s dev des read end ***************", dev.nodeEuiStr.c_str());
    if (!pid_hook_for(dev)) return take_description(dev);
    return z3_cloud_post(std::bind_front(take_description, dev));  // behind its join
}

int rori_z3_dev_rejoin_update(const TY_Z3_DEV_IF_S& dev) {
    // What only the maker's name or the interview can tell, not the endpoints.
    constexpr uint32_t NAMED_FLAGS = 0xFCF00000;
    if (!has_id(dev)) return OPRT_COM_ERROR;
    log_record(dev);
    uint32_t uddd = dev.uddd;
    const uint32_t kept = uddd == 0 ? NAMED_FLAGS : 0;
    if (uddd == 0 && rori_uddd_build(dev, uddd) != 0) return OPRT_COM_ERROR;
    const uint32_t uddd2 = rori_z3_typ5_uddd2_update(dev, dev.uddd2);

    const int ret = subdev_core_sto_if_update(dev.nodeEuiStr, [&](DEV_IF_S& node) {
        PR_DEBUG("old uddd = 0x%08x, old uddd2 = 0x%08x.", unsigned(node.uddd),
                 unsigned(node.uddd2));
        node.uddd = (uddd & ~kept) | (node.uddd & kept);
        node.uddd2 = uddd2;
        PR_DEBUG("new uddd = 0x%08x, new uddd2 = 0x%08x.", unsigned(node.uddd), unsigned(uddd2));
    });
    if (ret == 0) return 0;
    PR_ERR("%s", ret == OPRT_NOT_FOUND ? "####dev_if is null." : "set uddd failed.");
    return OPRT_COM_ERROR;
}

int rori_z3_dev_bind_inform(std::string_view dev_id) {
    PR_NOTICE("[device bind success inform,the devid is %s]", uni_printable(dev_id).c_str());
    const DEV_IF_PTR dev = dev_id.empty() ? nullptr : rori_iot_get_dev_if(dev_id);
    if (!dev) {
        PR_ERR("not found device,devid:%s", uni_printable(dev_id).c_str());
        return OPRT_COM_ERROR;
    }
    (void)rori_z3_lua_dev_config(dev_id);  // most have no script
    (void)rori_z3_heartbeat_set(*dev);     // logs by itself
    if (rori_z3_uddd_is_bridge_child(dev->uddd)) {
        if (__set_dev_config(*dev) != 0) PR_ERR("trd dev set dev config err.");
        return 0;
    }
    rori_z3_grp_restore(dev_id);
    ask_first_values(*dev);
    if (const int ret = __set_dev_config(*dev)) PR_ERR("__set_dev_config err:%d", ret);
    // Without an answer it keeps the longest heartbeat.
    if (rori_z3_uddd_is_sleepy(dev->uddd)) (void)rori_z3_basic_ffcf_read(dev_id, dev->uddd);
    return 0;
}

void rori_z3_qandor_dev_reset_write(const DEV_IF_S& dev) {
    const uint32_t seq = ++state().reset_count;
    const std::optional<EUI64> eui64 = z3_eui64_parse(dev.id);
    const uint8_t kind = rori_z3_uddd_kind(dev.uddd);
    const bool can = eui64 && kind == Z3_KIND_HA;
    if (!can) PR_WARN("Waring: don't susport ty profileid :0x%x.", kind);
    PR_FLOW(zb_flow::gateway_sp_typrofile, can ? 0 : TRACE_OTHER_PROFILE, " [ devId:%s, seqNum:%u]",
            dev.id.c_str(), unsigned(seq));
    if (!can) return;

    // Attribute 0x8002, a boolean, true.
    TY_APS_FRAME_S frame = rori_z3_frame_to(*eui64, Z3_CLUSTER_BASIC, Z3_CMD_GLOBAL,
                                            ZCL_WRITE_ATTRIBUTES, {0x02, 0x80, 0x10, 0x01});
    frame.seqNum = seq;
    const int ret = rori_z3_send_zcl(frame);
    if (ret != 0) PR_ERR("msg send err");
    PR_FLOW(zb_flow::gateway_send_reset_cmd, ret == 0 ? 0 : TRACE_SEND_FAILED,
            " [ devId:%s, seqNum:%u]", dev.id.c_str(), unsigned(seq));
}
