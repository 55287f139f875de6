// The rooms of the home.
//
// Records never change, like those of devices.h. Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/ctrl_events.h"

struct TY_CTRL_ROOM_S {
    int32_t room_id = 0;
    std::string name;
    int32_t seq = 0;                   // its place on the screen
    std::vector<std::string> dev_ids;  // devices, then groups; whether the mirror has them or not
};
using TY_CTRL_ROOM_PTR = std::shared_ptr<const TY_CTRL_ROOM_S>;

// Null for none.
TY_CTRL_ROOM_PTR rori_ctrl_get_room_unlock(int32_t room_id);
TY_CTRL_ROOM_PTR rori_ctrl_get_room_by_dev_unlock(std::string_view dev_id);  // the first with it
std::vector<TY_CTRL_ROOM_PTR> rori_ctrl_get_rooms();  // in the order of their last change

// From the cloud's item with its "seq", or from the store; the caller stores it. -2: no room.
int __rori_ctrl_parse_room(const cJSON* item, TY_CTRL_ROOM_CHANGE_S& change);
int rori_ctrl_del_room(int32_t room_id);  // from the store too; -6: there is none
