// The devices of the home that a panel reaches on the LAN: Wi-Fi devices, other
// gateways and the devices behind those. docs/lan_devices.md tells how it works.
//
// Only the panel that leads the cluster holds connections; the others work through
// it, with the same calls. A device behind a gateway is named by the gateway's id
// and its own "cid".
//
// Call from any thread, also with locks held: no call waits for another thread.
// Callbacks run on the service's threads with no lock held, and must not wait. Only
// common data that a panel sends to itself arrives within the call.
//
// Results: -4 until rori_lan_dev_init has succeeded; -2 for an empty argument; -1
// while the panel has no id.
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

constexpr int LAN_DEV_NO_MASTER = -5;  // no panel leads the cluster just now

using LAN_ID_SET = std::set<std::string>;

int rori_lan_dev_init();  // by the gateway manager, after the cluster has started

// --- which can be reached

// The list: all that the leader is connected to, and the leader. A change shows
// there after 10 s. -6: it is empty, or hasn't that id.
int rori_lan_dev_list_get(std::vector<std::string>& ids);
int rori_lan_dev_list_get_ext(std::vector<std::string>& ids);
int rori_lan_dev_list_find(std::string_view dev_id);

// Of each id that enters or leaves the list, and "online" again after a lost connection:
// reports may have been missed. -1: no callback; -2: there are 8.
using LAN_DEV_ONLINE_CB = std::function<void(const std::string& dev_id, bool online)>;
int rori_lan_reg_dev_online_cb(LAN_DEV_ONLINE_CB tell);
constexpr char LAN_DEV_EVT_NODE_CHANGE[] = "gw.lan.nd.chg";  // on the bus: only the changes
struct LAN_DEV_NODE_CHANGE_S {
    std::string dev_id;
    int online = 0;
};

enum LAN_SUBDEV_STATE_E : uint8_t {
    LAN_SUBDEV_OFFLINE = 0,
    LAN_SUBDEV_ONLINE = 1,
    LAN_SUBDEV_UNKNOWN = 2,  // its gateway is not in the list, or has told nothing
};
int rori_lan_subdev_online_query(std::string_view gw_id, std::string_view cid,
                                 LAN_SUBDEV_STATE_E& online);

// Of those that came and went. A gateway's first word has all that are offline, and
// nothing else. -1: no callback; -2: there are 4.
using LAN_SUBDEV_ONLINE_CB = std::function<void(const std::string& gw_id, const LAN_ID_SET& online,
                                                const LAN_ID_SET& offline)>;
int rori_lan_reg_subdev_online_cb(LAN_SUBDEV_ONLINE_CB tell);

// --- what they tell

// `dp_json` is an object such as {"dps":{"1":true},"cid":"..."}.
using LAN_DEV_DP_CB = std::function<void(const std::string& dev_id, const std::string& dp_json)>;

// Replaces the ids whose reports are wanted; the own one may be among them.
int rori_lan_watch_dev_dp_set(const LAN_ID_SET& dev_ids);
// -24: there are 4. The second hears all reports, watched or not, but only on the leader.
int rori_lan_reg_dp_report_cb(LAN_DEV_DP_CB tell);
int rori_lan_reg_master_dp_report_cb(LAN_DEV_DP_CB tell);

// Asks for all DPs; the answer takes 2 to 3 s, and never overtakes a newer report.
// No `cid`, or `dev_id` again, means the device itself.
int rori_lan_dev_dp_query(std::string_view dev_id, std::string_view cid = {});
int rori_lan_reg_dp_query_rsp_cb(LAN_DEV_DP_CB tell);  // -1: no callback; -2: there are 4

// --- commands: 0 says that one is on its way. On the leader -6 is an unknown device,
// and -14 one without a connection.

int rori_lan_dev_dp_send(std::string_view dev_id, std::string_view dp_json);
int rori_lan_dev_scene_exe(std::string_view dev_id, std::string_view group_id,
                           std::string_view scene_id);
int rori_lan_dev_rule_exe(std::string_view dev_id, std::string_view rule_id);

// A JSON object for another panel. A receiver replaces the one before.
int rori_lan_com_data_send(std::string_view node_id, std::string_view json);
using LAN_COM_DATA_CB = std::function<void(const std::string& json)>;
int rori_lan_reg_com_data_recv_cb(LAN_COM_DATA_CB receive);

// --- keys for the time without the cloud; at any time

struct LAN_DEV_CON_INFO_S {
    std::string local_key;    // a secret of 16 characters
    std::string cad_version;  // empty for an older device
};
// 0: `info` is filled. It replaces the one before, and may be empty. Always 0.
using LAN_DEV_CON_INFO_CB = std::function<int(const std::string& dev_id, LAN_DEV_CON_INFO_S& info)>;
int rori_lan_dev_reg_get_con_info_cb(LAN_DEV_CON_INFO_CB get);

// --- what stands behind the calls above; an empty entry gives -4

struct RORI_LAN_DEV_INTF_S {
    std::function<int(std::vector<std::string>& ids)> list_get;
    std::function<int(std::vector<std::string>& ids)> list_get_ext;
    std::function<int(std::string_view dev_id)> list_find;
    std::function<int(LAN_DEV_ONLINE_CB)> reg_dev_online_cb;
    std::function<int(std::string_view dev_id, std::string_view cid)> dp_query;
    std::function<int(LAN_DEV_DP_CB)> reg_dp_query_rsp_cb;
    std::function<int(const LAN_ID_SET& dev_ids)> watch_dev_dp_set;
    std::function<int(LAN_DEV_DP_CB)> reg_dp_report_cb;
    std::function<int(LAN_DEV_DP_CB)> reg_master_dp_report_cb;
    std::function<int(std::string_view dev_id, std::string_view dp_json)> dp_send;
    std::function<int(std::string_view dev_id, std::string_view gid, std::string_view sid)>
        scene_exe;
    std::function<int(std::string_view dev_id, std::string_view rule_id)> rule_exe;
    std::function<int(LAN_COM_DATA_CB)> reg_com_data_recv_cb;
    std::function<int(std::string_view node_id, std::string_view json)> com_data_send;
    std::function<int(std::string_view gw_id, std::string_view cid, LAN_SUBDEV_STATE_E& online)>
        subdev_online_query;
    std::function<int(LAN_SUBDEV_ONLINE_CB)> reg_subdev_online_cb;
};
int rori_lan_dev_intf_register(RORI_LAN_DEV_INTF_S intf);  // replaces the table; always 0
