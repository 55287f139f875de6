// Orders about groups and scenes, from the cloud and from the installer's tool.
//
//   202  {"action":0,"cids":["a","b"],"gid":"10010"}        0 adds, else removes
//   203  {"action":0,"cids":["a","b"],"rets":[0,2],"gid":"10010"}
//   204  the same with "sid", for a scene; 205 lists only the "cids" that succeeded
//   206  {"gid":"7","sid":"1"}                              runs a scene
//
// "rets": 0 done, 1 no room in the device, 2 it is silent, 3 invalid, 4 done but
// not in the table, 5 anything else.
//
// An operation waits for each device's answer. So they are queued, and run one
// after the other on a temporary thread; the table is saved before the answer
// leaves. Call from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "runtime/json_ptr.h"

int group_scene_mq_init();   // the cloud's messages
int group_scene_cmd_init();  // DP commands to a group, or for a scene

// What the radios' managers are told to do with a device.
enum GRP_SCE_ACTION_E : int { GRP_SCE_ADD = 0, GRP_SCE_REMOVE = 1, GRP_SCE_RUN = 2 };

enum GRP_SCE_SOURCE_E : uint8_t {
    GRP_SCE_FROM_LAN = 0,  // the installer's tool
    GRP_SCE_FROM_CLOUD = 1,
};

// 0: queued, and the answer follows.
int sf_send_grp_oper_cmd(GRP_SCE_SOURCE_E source, JSON_PTR request);
int sf_send_scene_oper_cmd(GRP_SCE_SOURCE_E source, JSON_PTR request);

// 0: its frame is on the way, and the members will be asked. -2: a bad id, or no radio.
int group_scene_exec_local_scene(std::string_view group_id, std::string_view scene_id);

// Once they are registered, all answers go here: 0 with its text, or -1 for a
// malformed request. -2: both are needed.
using GRP_SCE_REPLY_CB =
    std::function<void(int result, GRP_SCE_SOURCE_E source, std::string_view text)>;
struct GRP_SCE_ENGR_CBS_S {
    GRP_SCE_REPLY_CB scene;
    GRP_SCE_REPLY_CB group;
};
int group_scene_reg_engr_cb(GRP_SCE_ENGR_CBS_S cbs);

// Told of each DP of a command to a group, on "wq_subdev_cmd"; the scene is 0.
int group_scene_reg_dp_sync_cb(
    std::function<int(std::string_view group_id, uint16_t scene_id, std::string_view dev_id,
                      uint8_t dpid, const cJSON* cmd)>
        tell);

// Runs `work` in turn with the operations, after that delay.
int group_scene_cmd_queue(std::function<void()> work, uint32_t delay_s = 0);
// When the last operation sent its answer, by plat_now_ms.
std::optional<int64_t> group_scene_cmd_answered_ms();
