#include "lan_device/rori_lan_dev.h"

#include <memory>
#include <mutex>
#include <utility>

#include "lan_device/lan_cntl_send.h"
#include "lan_device/lan_dev_list.h"
#include "lan_device/lan_dev_list_core.h"
#include "lan_device/lan_dev_localkey.h"
#include "lan_device/lan_dp_query.h"
#include "lan_device/lan_dp_up.h"
#include "lan_device/lan_subdev_ol.h"
#include "lan_device/rori_lan_dev_base.h"
#include "runtime/steps.h"
#include "svc_rori_lan_pro_client/rori_lan_pro_client.h"

namespace {

struct STATE_S {
    std::mutex init_mtx;  // held during the start; guards the count
    size_t steps_done = 0;

    std::mutex mtx;  // guards the pointer
    std::shared_ptr<const RORI_LAN_DEV_INTF_S> intf = std::make_shared<RORI_LAN_DEV_INTF_S>();
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

template <class ENTRY, class... ARGS>
int call(ENTRY RORI_LAN_DEV_INTF_S::*entry, ARGS&&... args) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto intf = st.intf;
    lock.unlock();
    const ENTRY& run = (*intf).*entry;
    return run ? run(std::forward<ARGS>(args)...) : OPRT_NOT_SUPPORTED;
}

int list_get(std::vector<std::string>& ids) {
    const LAN_ID_SET all = rori_lan_dev_list_cache_get_all();
    if (all.empty()) {
        PR_DEBUG("no node");
        return OPRT_NOT_FOUND;
    }
    ids.assign(all.begin(), all.end());
    return OPRT_OK;
}

int install_normal() {
    return rori_lan_dev_intf_register({
        .list_get = list_get,
        .list_get_ext = list_get,
        .list_find = rori_lan_dev_list_cache_find,
        .reg_dev_online_cb = lan_dev_list_listen,
        .dp_query = lan_dp_query_ask,
        .reg_dp_query_rsp_cb = lan_dp_query_listen,
        .watch_dev_dp_set = lan_dp_up_watch,
        .reg_dp_report_cb = lan_dp_up_listen,
        .reg_master_dp_report_cb = lan_dp_up_listen_as_master,
        .dp_send = lan_cntl_dp_send,
        .scene_exe = lan_cntl_scene_exe,
        .rule_exe = lan_cntl_rule_exe,
        .reg_com_data_recv_cb = lan_cntl_com_data_listen,
        .com_data_send = lan_cntl_com_data_send,
        .subdev_online_query = lan_subdev_ol_query,
        .reg_subdev_online_cb = lan_subdev_ol_listen,
    });
}

// After a failure it goes on at the step that failed.
int rori_lan_dev_normal_init(size_t& steps_done) {
    const STEP_S steps[] = {
        {"call rori_lan_pro_client_init() return ", rori_lan_pro_client_init},
        {"call rori_lan_dev_base_init() return ", rori_lan_dev_base_init},
        {"call rori_lan_dev_localkey_mod_init() return ", rori_lan_dev_localkey_mod_init},
        {"call rori_lan_dev_list_cache_mod_init() return ", rori_lan_dev_list_cache_mod_init},
        {"call rori_lan_dp_query_mod_init() return ", rori_lan_dp_query_mod_init},
        {"call rori_lan_dp_query_rsp_mod_init() return ", rori_lan_dp_query_rsp_mod_init},
        {"call rori_lan_dpup_mod_init() return ", rori_lan_dpup_mod_init},
        {"call rori_lan_cntl_send_mod_init() return ", rori_lan_cntl_send_mod_init},
        {"call rori_lan_subdev_ol_cache_mod_init() return ", rori_lan_subdev_ol_cache_mod_init},
        {"call rori_lan_subdev_ol_core_mod_init() return ", rori_lan_subdev_ol_core_mod_init},
        // Last, since it sets the others to work.
        {"call rori_lan_dev_list_core_mod_init() return ", rori_lan_dev_list_core_mod_init},
        {"call __init_dev_normal() return ", install_normal},
    };
    for (; steps_done < std::size(steps); steps_done++)
        if (const int ret = run_steps({&steps[steps_done], 1})) return ret;
    return OPRT_OK;
}

}  // namespace

int rori_lan_dev_init() {
    STATE_S& st = state();
    const std::lock_guard lock(st.init_mtx);
    const int ret = rori_lan_dev_normal_init(st.steps_done);
    if (ret != OPRT_OK) PR_ERR("call %s return %d", "rori_lan_dev_normal_init()", ret);
    return ret;
}

int rori_lan_dev_intf_register(RORI_LAN_DEV_INTF_S intf) {
    std::shared_ptr<const RORI_LAN_DEV_INTF_S> table =
        std::make_shared<RORI_LAN_DEV_INTF_S>(std::move(intf));
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.intf.swap(table);
    return OPRT_OK;
}

int rori_lan_dev_list_get(std::vector<std::string>& ids) {
    return call(&RORI_LAN_DEV_INTF_S::list_get, ids);
}

int rori_lan_dev_list_get_ext(std::vector<std::string>& ids) {
    return call(&RORI_LAN_DEV_INTF_S::list_get_ext, ids);
}

int rori_lan_dev_list_find(std::string_view dev_id) {
    return call(&RORI_LAN_DEV_INTF_S::list_find, dev_id);
}

int rori_lan_reg_dev_online_cb(LAN_DEV_ONLINE_CB tell) {
    return call(&RORI_LAN_DEV_INTF_S::reg_dev_online_cb, std::move(tell));
}

int rori_lan_subdev_online_query(std::string_view gw_id, std::string_view cid,
                                 LAN_SUBDEV_STATE_E& online) {
    return call(&RORI_LAN_DEV_INTF_S::subdev_online_query, gw_id, cid, online);
}

int rori_lan_reg_subdev_online_cb(LAN_SUBDEV_ONLINE_CB tell) {
    return call(&RORI_LAN_DEV_INTF_S::reg_subdev_online_cb, std::move(tell));
}

int rori_lan_watch_dev_dp_set(const LAN_ID_SET& dev_ids) {
    return call(&RORI_LAN_DEV_INTF_S::watch_dev_dp_set, dev_ids);
}

int rori_lan_reg_dp_report_cb(LAN_DEV_DP_CB tell) {
    return call(&RORI_LAN_DEV_INTF_S::reg_dp_report_cb, std::move(tell));
}

int rori_lan_reg_master_dp_report_cb(LAN_DEV_DP_CB tell) {
    return call(&RORI_LAN_DEV_INTF_S::reg_master_dp_report_cb, std::move(tell));
}

int rori_lan_dev_dp_query(std::string_view dev_id, std::string_view cid) {
    return call(&RORI_LAN_DEV_INTF_S::dp_query, dev_id, cid);
}

int rori_lan_reg_dp_query_rsp_cb(LAN_DEV_DP_CB tell) {
    return call(&RORI_LAN_DEV_INTF_S::reg_dp_query_rsp_cb, std::move(tell));
}

int rori_lan_dev_dp_send(std::string_view dev_id, std::string_view dp_json) {
    return call(&RORI_LAN_DEV_INTF_S::dp_send, dev_id, dp_json);
}

int rori_lan_dev_scene_exe(std::string_view dev_id, std::string_view group_id,
                           std::string_view scene_id) {
    return call(&RORI_LAN_DEV_INTF_S::scene_exe, dev_id, group_id, scene_id);
}

int rori_lan_dev_rule_exe(std::string_view dev_id, std::string_view rule_id) {
    return call(&RORI_LAN_DEV_INTF_S::rule_exe, dev_id, rule_id);
}

int rori_lan_com_data_send(std::string_view node_id, std::string_view json) {
    return call(&RORI_LAN_DEV_INTF_S::com_data_send, node_id, json);
}

int rori_lan_reg_com_data_recv_cb(LAN_COM_DATA_CB receive) {
    return call(&RORI_LAN_DEV_INTF_S::reg_com_data_recv_cb, std::move(receive));
}
