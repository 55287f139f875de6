// A scene's run over the LAN: sends its actions one after the other, up to the next delay.
//
// What has been done by then waits in the timer store, as the ids of the actions. So the run
// goes on in the right place also when the rule has changed meanwhile. Call from any thread,
// with no lock that a subscriber of the mirror's events could want.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "panel_scenes/scene_rule.h"
#include "runtime/gw_thread_pool.h"

// A send that fails is logged, and the others follow. The result is that of the last one.
// `is_late`: a pause before `first` has ended more than 30 s too late, so locks are left out.
int rori_scene_send_lan_cmd(const RORI_SCENE_RULE_S& rule, size_t first, bool is_late = false);

// Who carries the traffic of this action now; empty when that isn't known.
std::string scene_action_lan_id(const RORI_SCENE_ACTION_S& action);

GW_THRD_POOL_HDL scene_thread();  // "iot_scene", where a run goes on

int rori_iot_scene_delay_init();
int rori_iot_scene_create_timer(const RORI_SCENE_RULE_S& rule);  // if it has a delay
int rori_iot_scene_destroy_timer(std::string_view id);
