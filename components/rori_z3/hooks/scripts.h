// Where a translation engine offers its services for the devices that it has a file of.
//
// Call from any thread; hooks run in the caller's, with no lock held, and give 0 for
// success.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "rori_z3/z3_cmd.h"
#include "tal_zigbee_host_slabs/host_message.h"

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

// Finds the product key of another maker's device, and may ask the cloud for it.
using Z3_PID_OPERATURE_CB =
    std::function<int(std::string_view manu_name, std::string_view model, std::string& pid)>;
int rori_z3_set_pid_operature(Z3_PID_OPERATURE_CB find_pid);  // -2: empty
Z3_PID_OPERATURE_CB rori_z3_get_pid_operature();              // may be empty

// --- the device layer asks; -1 until there is an engine

// "ty_z3_msg". `key` is maker and model, joined by '_'.
int rori_z3_lua_dev_register(std::string_view dev_id, std::string_view key, uint8_t endpoint);
int rori_z3_lua_dev_config(std::string_view dev_id);
int rori_z3_lua_dev_del(std::string_view dev_id);
int rori_z3_lua_reset();

// 0: a script has taken it, or has answered.
int rori_z3_lua_data_report(TY_APS_FRAME_S& frame);
int rori_z3_lua_data_down(std::string_view dev_id, const Z3_CMD_S& cmd);
int rori_z3_lua_status_query(std::string_view dev_id);  // the gateway asks for all DPs; sleeps
int rori_z3_lua_get_dp_ep(std::string_view dev_id, uint8_t dpid, uint8_t& endpoint);
int rori_z3_lua_get_hb_ep(std::string_view dev_id, uint8_t& endpoint);
int rori_z3_lua_get_grp_eps(std::string_view dev_id, std::vector<uint8_t>& endpoints);
int rori_z3_lua_get_grp_index(std::string_view dev_id, uint8_t endpoint, std::vector<int>& indexes);
