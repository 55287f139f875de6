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

// For the calling thread. A rule that is taken over from the cloud is parsed strictly:
// its gateways must be members of the cluster now. A stored one may name any that was.
void scene_linkage_gw_check_strict_set(bool strict);
bool scene_linkage_gw_check_is_strict();

// 0: this gateway, or one of the cluster.
int scene_linkage_gw_member_check(std::string_view gw_id);
// 0: its devices may stand in status conditions. -4: a member that can't serve them.
int scene_linkage_sta_cond_dev_check(std::string_view gw_id);
