// What happens in the whole home, for who has no device open.
//
//   rori_home_ctrl_subscribe_dev_change(redraw);
//
// Call from any thread, also before the init. Callbacks run in the publisher's thread, in
// the order of their coming, after the handles of that device were told. They may call all
// of home control. One that has been unsubscribed may still hear the event under way.
//
// The same callback subscribes once, and a lambda is the same whatever it captured
// (runtime/callback.h). -2: no callback; -6: it is not subscribed.
#pragma once

#include <cstdint>
#include <functional>

#include "panel_scenes/scene_events.h"
#include "runtime/types.h"
#include "svc_ctrl_center/ctrl_events.h"

constexpr char HOME_CTR_SDK_DES[] = "home_ctrl_sdk";                // home control as a subscriber
constexpr char TY_EVENT_SCENE_ROOM_CHANGE[] = "scene_room_change";  // int32_t: the room's id

int rori_home_ctrl_event_init();  // after rori_home_ctrl_dev_init

template <class RECORD>
using RORI_HOME_CTRL_CB = std::function<void(const RECORD&)>;

int rori_home_ctrl_subscribe_dev_online(const RORI_HOME_CTRL_CB<TY_CTRL_ONLINE_EVENT_S>& cb);
int rori_home_ctrl_unsubscribe_dev_online(const RORI_HOME_CTRL_CB<TY_CTRL_ONLINE_EVENT_S>& cb);

int rori_home_ctrl_subscribe_dev_shortcut(const RORI_HOME_CTRL_CB<TY_CTRL_SHORTCUT_EVENT_S>& cb);
int rori_home_ctrl_unsubscribe_dev_shortcut(const RORI_HOME_CTRL_CB<TY_CTRL_SHORTCUT_EVENT_S>& cb);

int rori_home_ctrl_subscribe_dp_name_update(const RORI_HOME_CTRL_CB<TY_CTRL_DP_NAME_EVENT_S>& cb);
int rori_home_ctrl_unsubscribe_dp_name_update(const RORI_HOME_CTRL_CB<TY_CTRL_DP_NAME_EVENT_S>& cb);

int rori_home_ctrl_subscribe_dev_change(const RORI_HOME_CTRL_CB<TY_CTRL_DEV_CHANGE_S>& cb);
int rori_home_ctrl_unsubscribe_dev_change(const RORI_HOME_CTRL_CB<TY_CTRL_DEV_CHANGE_S>& cb);

int rori_home_ctrl_subscribe_dev_icon_update(const RORI_HOME_CTRL_CB<TY_CTRL_ICON_EVENT_S>& cb);
int rori_home_ctrl_unsubscribe_dev_icon_update(const RORI_HOME_CTRL_CB<TY_CTRL_ICON_EVENT_S>& cb);

int rori_home_ctrl_subscribe_dev_name_update(const RORI_HOME_CTRL_CB<TY_CTRL_DEV_NAME_EVENT_S>& cb);
int rori_home_ctrl_unsubscribe_dev_name_update(
    const RORI_HOME_CTRL_CB<TY_CTRL_DEV_NAME_EVENT_S>& cb);

int rori_home_ctrl_subscribe_dev_dps_update(const RORI_HOME_CTRL_CB<TY_CTRL_DPS_CHANGE_S>& cb);
int rori_home_ctrl_unsubscribe_dev_dps_update(const RORI_HOME_CTRL_CB<TY_CTRL_DPS_CHANGE_S>& cb);

int rori_home_ctrl_subscribe_room_change(const RORI_HOME_CTRL_CB<TY_CTRL_ROOM_CHANGE_S>& cb);
int rori_home_ctrl_unsubscribe_room_change(const RORI_HOME_CTRL_CB<TY_CTRL_ROOM_CHANGE_S>& cb);

int rori_home_ctrl_subscribe_scene_change(const RORI_HOME_CTRL_CB<TY_SCENE_CHANGE_S>& cb);
int rori_home_ctrl_unsubscribe_scene_change(const RORI_HOME_CTRL_CB<TY_SCENE_CHANGE_S>& cb);

int rori_home_ctrl_subscribe_scene_icon_update(const RORI_HOME_CTRL_CB<TY_SCENE_ICON_EVENT_S>& cb);
int rori_home_ctrl_unsubscribe_scene_icon_update(
    const RORI_HOME_CTRL_CB<TY_SCENE_ICON_EVENT_S>& cb);

int rori_home_ctrl_subscribe_scene_name_update(const RORI_HOME_CTRL_CB<TY_SCENE_NAME_EVENT_S>& cb);
int rori_home_ctrl_unsubscribe_scene_name_update(
    const RORI_HOME_CTRL_CB<TY_SCENE_NAME_EVENT_S>& cb);

// The room's id.
int rori_home_ctrl_subscribe_scene_room_change(const std::function<void(int32_t)>& cb);
int rori_home_ctrl_unsubscribe_scene_room_change(const std::function<void(int32_t)>& cb);

int rori_home_ctrl_subscribe_scene_switch_info_notify(
    const RORI_HOME_CTRL_CB<SCENE_SWITCH_RULE_NOTIFY_S>& cb);
int rori_home_ctrl_unsubscribe_scene_switch_info_notify(
    const RORI_HOME_CTRL_CB<SCENE_SWITCH_RULE_NOTIFY_S>& cb);

// The time, when the clock has been set.
int rori_home_ctrl_subscribe_time_sync(const std::function<void(TIME_S)>& cb);
int rori_home_ctrl_unsubscribe_time_sync(const std::function<void(TIME_S)>& cb);
