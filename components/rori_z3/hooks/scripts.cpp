#include "rori_z3/hooks/scripts.h"

#include <mutex>

#include "rori_z3/query_type.h"
#include "runtime/types.h"
#include "smart_frame/dp_model.h"

namespace {

using HOOKS = Z3_LUA_OPERATURE_S;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::shared_ptr<const HOOKS> hooks = std::make_shared<HOOKS>();
    Z3_PID_OPERATURE_CB find_pid;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool is_whole(const HOOKS& h) {
    return h.get_grp_index && h.get_grp_eps && h.get_ep_by_dp && h.is_fast_join_dev &&
           h.get_hb_ep && h.dev_register && h.dev_bind && h.dev_del && h.data_down &&
           h.data_report && h.write_attr_cfg && h.read_attr_cfg && h.report_cfg && h.reset &&
           h.dp_query;
}

int invalid() {
    PR_ERR("Invalid param");
    return OPRT_INVALID_PARM;
}

int call(auto slot, auto&&... arguments) {
    const auto hooks = rori_z3_get_lua_operature();
    const auto& hook = *hooks.*slot;
    return hook ? hook(arguments...) : OPRT_COM_ERROR;
}

int call_unless_fast(auto slot, std::string_view dev_id, auto&... arguments) {
    bool is_fast = true;
    (void)call(&HOOKS::is_fast_join_dev, dev_id, is_fast);  // else it stays true
    return is_fast ? OPRT_COM_ERROR : call(slot, dev_id, arguments...);
}

}  // namespace

int rori_z3_set_lua_operature(const Z3_LUA_OPERATURE_S& hooks) {
    if (!is_whole(hooks)) return invalid();
    std::unique_lock lock(state().mtx);
    state().hooks = std::make_shared<HOOKS>(hooks);
    lock.unlock();
    PR_DEBUG("rori z3 set lua_operature OK.");
    return 0;
}

std::shared_ptr<const Z3_LUA_OPERATURE_S> rori_z3_get_lua_operature() {
    const std::lock_guard lock(state().mtx);
    return state().hooks;
}

int rori_z3_set_pid_operature(Z3_PID_OPERATURE_CB find_pid) {
    if (!find_pid) return invalid();
    std::unique_lock lock(state().mtx);
    state().find_pid = std::move(find_pid);
    lock.unlock();
    PR_DEBUG("rori z3 set pid_operature OK.");
    return 0;
}

Z3_PID_OPERATURE_CB rori_z3_get_pid_operature() {
    const std::lock_guard lock(state().mtx);
    return state().find_pid;
}

int rori_z3_lua_get_grp_index(std::string_view dev_id, uint8_t endpoint,
                              std::vector<int>& indexes) {
    return call_unless_fast(&HOOKS::get_grp_index, dev_id, endpoint, indexes);
}

int rori_z3_lua_get_grp_eps(std::string_view dev_id, std::vector<uint8_t>& endpoints) {
    return call_unless_fast(&HOOKS::get_grp_eps, dev_id, endpoints);
}

int rori_z3_lua_get_dp_ep(std::string_view dev_id, uint8_t dpid, uint8_t& endpoint) {
    return call_unless_fast(&HOOKS::get_ep_by_dp, dev_id, dpid, endpoint);
}

int rori_z3_lua_get_hb_ep(std::string_view dev_id, uint8_t& endpoint) {
    return call(&HOOKS::get_hb_ep, dev_id, endpoint);
}

int rori_z3_lua_dev_register(std::string_view dev_id, std::string_view key, uint8_t endpoint) {
    (void)call(&HOOKS::dev_register, dev_id, key, endpoint);  // the join goes on in any case
    return 0;
}

int rori_z3_lua_dev_config(std::string_view dev_id) {
    if (call(&HOOKS::dev_bind, dev_id) != 0) return OPRT_COM_ERROR;
    for (const auto slot : {&HOOKS::read_attr_cfg, &HOOKS::write_attr_cfg, &HOOKS::report_cfg})
        (void)call(slot, dev_id);  // a file need not have all three tables
    return 0;
}

int rori_z3_lua_dev_del(std::string_view dev_id) {
    return call(&HOOKS::dev_del, dev_id);
}

int rori_z3_lua_data_down(std::string_view dev_id, const Z3_CMD_S& cmd) {
    return call(&HOOKS::data_down, dev_id, cmd);
}

int rori_z3_lua_status_query(std::string_view dev_id) {
    constexpr uint8_t MODE = 1;
    const auto dev = get_dev_cntl(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    DP_QUERY_S query = {.cmd_tp = DP_CMD_DAEMON, .cid = std::string(dev_id), .dpid = {}};
    for (const DP_CNTL_S& dp : dev->dps) query.dpid.push_back(dp.dp_desc.id);
    return call(&HOOKS::dp_query, query, MODE, uint8_t(GATEWAY_QUERY_TYPE));
}

int rori_z3_lua_data_report(TY_APS_FRAME_S& frame) {
    return call(&HOOKS::data_report, frame);
}

int rori_z3_lua_reset() {
    (void)call(&HOOKS::reset);  // the gateway's reset goes on in any case
    return 0;
}
