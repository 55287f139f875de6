// Which sub-devices are online.
//
// A device on mains is asked for a sign of life in every sweep in which it kept
// quiet, and is offline after `query_max` questions without an answer. One on a
// battery is never asked, and offline when its timeout has passed. For the first
// 30 s all read online, since nobody has been asked yet.
//
// Changes of bound devices are gathered for 300 ms. Then "subdev.ol" and the
// notify callback tell of them on "subdev_mod", and the cloud a second later.
//
// Call from any thread; no call waits. Callbacks run with no lock held and may
// call back in. Results: 0, -6 for an unknown device, or as noted.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "subdev/subdev_node.h"

// --- start

int subdev_hb_ol_init();
int subdev_hb_ol_lansrv_enable();  // phones may ask from now on

// Starts the thread "heartbeat", which calls `query`, at most once in the interval.
using SUBDEV_HB_QUERY_CB = std::function<void(std::string_view dev_id)>;
int gw_subdev_sys_mag_hb_init(SUBDEV_HB_QUERY_CB query, uint32_t min_interval_ms);

using SUBDEV_ONLINE_CB = std::function<void(std::string_view dev_id, bool online)>;
int subdev_hb_ol_reg_notify_cb(int on, SUBDEV_ONLINE_CB tell);  // `on` 0 forgets it

// The installer's mode takes the reports in the cloud's place. Both are needed.
struct SUBDEV_HB_ENGR_CBS_S {
    std::function<bool()> check;  // false: no report now
    std::function<void(std::string_view json)> sink;
};
int subdev_hb_ol_reg_engr_cb(SUBDEV_HB_ENGR_CBS_S cbs);

// --- watching: -1 before gw_subdev_sys_mag_hb_init

// The timeout is at least 60 s, or SUBDEV_HB_UNWATCHED. `query_max` 0 means 2.
int subdev_hb_ol_set_dev_hb_cfg(std::string_view id, uint32_t timeout_s, uint32_t query_max,
                                bool low_power);
int subdev_hb_ol_fresh_dev_hb(std::string_view id);  // the device was heard
int subdev_hb_ol_set_hb_stat(bool pause);

// --- the state

int subdev_hb_ol_get_online(std::string_view id, bool& online);
inline int gw_subdev_is_online(std::string_view id, bool& online) {
    return subdev_hb_ol_get_online(id, online);
}
// Of all bound devices.
int gw_subdev_get_online_dev_list(std::vector<std::string>& online,
                                  std::vector<std::string>& offline);

// `force`: it is reported even when nothing has changed.
int gw_subdev_online_stat_update(std::string_view id, bool online, bool force);
// The same, and that counts as a sign of life, or ends what the last one says.
int subdev_hb_ol_tell_stat(std::string_view id, bool online, bool force);

void subdev_hb_ol_sto_clear();  // forgets the stored offline devices

// These report nothing.
int subdev_hb_ol_set_online(std::string_view id, bool online);
int subdev_hb_ol_set_rept_stat(std::string_view id, SUBDEV_REPT_STAT_E stat);
int subdev_hb_ol_set_hb_time(std::string_view id, std::optional<int64_t> heard_ms);
int subdev_hb_ol_get_hb_data(std::string_view id, SUBDEV_HB_S& out);
int subdev_hb_ol_set_hb_data(std::string_view id, const SUBDEV_HB_S& hb);
// The same for whoever has waited for the cloud, while the id may have got a new node.
void subdev_hb_ol_set_online(SUBDEV_NODE_S& node, bool online);
void subdev_hb_ol_set_rept_stat(SUBDEV_NODE_S& node, SUBDEV_REPT_STAT_E stat);
