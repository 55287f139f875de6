// Which ids in a rule are gateways, and whether the rule may name them.
//
// Call from any thread.
#pragma once

#include <string_view>

// This gateway's id, as actions and conditions name it. -2: empty.
int scene_linkage_gw_vid_set(std::string_view id);
inline int scene_linkage_cond_gw_vid_set(std::string_view id) {
    return scene_linkage_gw_vid_set(id);
}
bool scene_linkage_is_gw_vid(std::string_view id);

// 0: this gateway, or one of the cluster. Strictly only members are that, else also any
// that was one.
int scene_linkage_gw_member_check(std::string_view gw_id, bool strict);
// 0: its devices may stand in status conditions. -4: a member that can't serve them.
int scene_linkage_sta_cond_dev_check(std::string_view gw_id, bool strict);
