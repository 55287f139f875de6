// Commands that come by two roads, since their sender fears that one of them has failed.
//
//   {"cid":"a4c1380000000001","dps":{"1":true},"t":1800000000}
//
// Both copies have the same "t", the POSIX second of the wish, and only the one that comes
// first counts: a line that hangs may bring the other minutes later, and must not open a door
// again. The same by one road is two wishes: a remote's "louder" may come twice in a second.
// Without a "t" each counts, and so it does after 64 others.
//
// Call from any thread; memory only.
#pragma once

#include <cjson/cJSON.h>

#include "gw_cntl/dp_types.h"

// Of a command or {"sceneId":ID}, the wish that a rule runs. True: it has come before, by
// another of the roads DP_CMD_LAN, DP_CMD_MQ and DP_CMD_CLUSTER, and is to be dropped.
bool dp_copy_is_second(DP_CMD_TYPE_E road, const cJSON* wish);
