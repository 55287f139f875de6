// Joins the rules to the cluster. Rules that span gateways run on the master: it sees
// the reports of all, and sends each action to the gateway of its device. When that
// gateway has twice not answered, commands and scenes also go by the cloud, so they
// may come twice. They go there at once when it is no member, and never twice. Without
// the cloud they are lost, as are the others.
//
// Call from any thread.
#pragma once

#include <string_view>

// Starts the rules too. After a failure the next call goes on at the step that failed;
// until then actions for other gateways fail.
int lan_scene_linkage_init(std::string_view gw_id);
int lan_scene_linkage_master_stat_cb(int cloud_connected);  // the cloud has come or gone

// The way by the cloud; the results of gw_mq_ctrl_send.
int lan_mq_ctrl_init();
int lan_mq_ctrl_send_dp_cmd(std::string_view gw_id, std::string_view cmd);
// `t`: the second of the wish, as in the copy that went over the LAN; 0: none did.
int lan_mq_ctrl_send_scene(std::string_view gw_id, std::string_view scene_id, uint32_t t = 0);
