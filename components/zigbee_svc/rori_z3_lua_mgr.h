// Where a translation engine offers its services for the devices that it has a file of.
//
// The device layer calls the hooks through the wrappers of rori_z3/needs.h, which give
// -1 until there is an engine. Call from any thread; hooks run in the caller's, with no
// lock held, and give 0 for success.
#pragma once

#include <functional>
#include <memory>

#include "rori_z3/needs.h"

struct Z3_LUA_OPERATURE_S {
    using OF_DEVICE = std::function<int(std::string_view dev_id)>;

    // These three are not asked of a device that was known by its names.
    std::function<int(std::string_view dev_id, uint8_t endpoint, std::vector<int>& indexes)>
        get_grp_index;
    std::function<int(std::string_view dev_id, std::vector<uint8_t>& endpoints)> get_grp_eps;
    std::function<int(std::string_view dev_id, uint8_t dpid, uint8_t& endpoint)> get_ep_by_dp;
    std::function<int(std::string_view dev_id, bool& is_fast)> is_fast_join_dev;

    std::function<int(std::string_view dev_id, uint8_t& endpoint)> get_hb_ep;
    std::function<int(std::string_view dev_id, std::string_view key, uint8_t endpoint)>
        dev_register;
    OF_DEVICE dev_bind;
    OF_DEVICE dev_del;
    std::function<int(std::string_view dev_id, const Z3_CMD_S& cmd)> data_down;
    std::function<int(TY_APS_FRAME_S& frame)> data_report;
    // After a dev_bind that worked: read, write, report.
    OF_DEVICE write_attr_cfg;
    OF_DEVICE read_attr_cfg;
    OF_DEVICE report_cfg;
    std::function<int()> reset;
    // `mode` is 1; `origin` is a Z3_QUERY_TYPE_E. On "z3_work".
    std::function<int(const DP_QUERY_S& query, uint8_t mode, uint8_t origin)> dp_query;
};

// -2 unless every slot is set; the earlier table then stays.
int rori_z3_set_lua_operature(const Z3_LUA_OPERATURE_S& hooks);
std::shared_ptr<const Z3_LUA_OPERATURE_S> rori_z3_get_lua_operature();  // never null

int rori_z3_set_pid_operature(Z3_PID_OPERATURE_CB find_pid);  // -2: empty
