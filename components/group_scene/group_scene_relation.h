// Bringing the table into line with the cloud's lists of group members.
//
// A Zigbee group loses the members that the cloud no longer lists, also in the
// device, and never gains any. A mesh group becomes what the cloud lists. A fetch
// that fails is tried twice more, a second apart.
//
// Fetches run in turn with the operations of group_scene_cmd.h, so that no answer
// is older than a change of the table. Call from any thread.
#pragma once

// While `is_ahead` says that the table has members of which the cloud will only hear
// later, a fetch waits.
void group_scene_relation_hold(bool (*is_ahead)());

// Each fetches in 10 to 14 s.
int group_scene_query_delay_start();     // mesh groups; a second call starts the wait anew
int group_scene_relation_query_start();  // Zigbee groups
