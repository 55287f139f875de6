// Keeps the open devices current, and tells their handles (dev_handles.h).
//
// Reports are stored and told as they come. A refresh takes a device's views anew:
//
//   no view                          it is gone: reads and sets give -6
//   back, or another shape           the rebuild: its handles must list its DPs again
//   the same shape                   the values and the name that differ are told
//
// The shape is the category with the codes, ids, types, modes and ranges of all DPs. All of
// this runs in the caller's thread, and does nothing for a device that is not open.
#pragma once

#include <string_view>

#include "panel_scenes/scene_events.h"
#include "svc_ctrl_center/ctrl_events.h"

// To the three kinds of reports, and to "cc_dp_sync".
int _rori_home_ctrl_dev_sub_or_unsubscribe_event(bool subscribe);

void home_ctrl_refresh(std::string_view dev_id);          // without an id: all, one after the other
void _ir_code_get_cb(const TY_CTRL_DPS_CHANGE_S& event);  // a rebuild, whatever the shape
void _rori_home_ctrl_dev_name_update_notify(const TY_CTRL_DEV_NAME_EVENT_S& event);  // a refresh

// These are only passed on.
void _rori_home_ctrl_dev_online_update_event(const TY_CTRL_ONLINE_EVENT_S& event);
void _rori_home_ctrl_dp_name_update_notify(const TY_CTRL_DP_NAME_EVENT_S& event);
void _rori_home_ctrl_dev_icon_path_update_notify(const TY_CTRL_ICON_EVENT_S& event);
void __event_scene_switch_info_notify_cb(const SCENE_SWITCH_RULE_NOTIFY_S& event);
