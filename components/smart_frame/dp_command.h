// Commands to devices, from the cloud, phones, timers and automation.
//
//   {"cid":"a4c1380000000001","dps":{"1":true,"2":null}}
//
// gives DP 1 a value and asks for DP 2. "devId" may stand for "cid"; without
// either the gateway itself is meant. "ctype" tells how the command is
// distributed (DTT_TYPE_E); one to a group of devices has its number in "mbid". What
// comes by two roads has a "t", see dp_copies.h.
//
// A worker takes the commands in the order of their arrival and hands them to the
// callbacks of the gateway control record: "wq_highpri" those to the gateway
// itself, "wq_subdev_cmd" those to sub-devices. The second may sleep in a
// callback, since a radio takes one frame in 100 ms, and holds up nothing else. Whoever
// drags a slider sends more than that: of a phone's or the cloud's commands that only set
// numbers or colours, one is dropped when its turn comes and there is a newer one.
// Commands to sub-devices are repeated until the device reports the value, see
// dp_reliable.h.
//
// Call from any thread. Callbacks run with no lock held.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "runtime/json_ptr.h"

// Queues the command. -2: none; else the queue's error, and the command is gone.
int send_gw_dev_cmd(DP_CMD_TYPE_E cmd_from, JSON_PTR cmd);

// Runs `work` on "wq_subdev_cmd", behind the commands that wait there.
int sf_subdev_cmd_schedule(std::function<void()> work);
// Returns when those commands have been carried out; never call it on that queue.
int sf_subdev_cmd_flush();

// Asks devices for their values: `dev_ids` is an array of texts, null for the
// gateway itself, `dpids` an array of numbers. They answer by reports.
int sf_handle_dp_query(DP_CMD_TYPE_E source, const cJSON* dev_ids, const cJSON* dpids);

// 1 when each DP of the command is about to get its value, or has it and is about to
// get no other; else 0. The command needs a "cid".
int sf_dp_cmd_is_current(const cJSON* cmd);

// Told of each DP of a command with this "ctype", before the device is. -4: no
// such type. The last callback of a type counts.
using SF_TRANS_TYPE_CB = std::function<void(uint8_t dpid, const cJSON* cmd)>;
int sf_trans_type_register_cb(uint8_t trans_type, SF_TRANS_TYPE_CB tell);

// Offered each DP above 199 of any command. DP_SPECIAL_DONE: handled, the DP goes
// no further. -2: 5 hooks are there.
constexpr int DP_SPECIAL_DONE = -3584;
using SF_SPECIAL_DP_CB = std::function<int(uint8_t dpid, const cJSON* value)>;
int sf_special_dp_register_cb(SF_SPECIAL_DP_CB take);

// The cloud's messages 5 and 31, called with the whole message.
int mqc_dp_cmd_cb(cJSON* message);
int mqc_dp_query_cb(cJSON* message);
