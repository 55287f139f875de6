// Bringing the table into line with the cloud's lists of group members.
//
// A Zigbee group loses the members that the cloud no longer lists, also in the
// device, and never gains any. A mesh group becomes what the cloud lists. A fetch
// that fails is tried twice more, a second apart.
//
// The cloud may take half a minute to answer, and nobody who changes a group waits for that.
// Only taking over the answer runs in turn with the operations of group_scene_cmd.h; one
// that an operation has overtaken is fetched anew. Call from any thread.
#pragma once

#include <cstdint>
#include <functional>

// While `is_ahead` says that the table has members of which the cloud will only hear
// later, a fetch waits.
void group_scene_relation_hold(bool (*is_ahead)());

// Each fetches in 10 to 14 s.
int group_scene_query_delay_start();     // mesh groups; a second call starts the wait anew
int group_scene_relation_query_start();  // Zigbee groups

// Runs `work` in turn with the fetches, after that delay.
int group_scene_relation_queue(std::function<void()> work, uint32_t delay_s = 0);
