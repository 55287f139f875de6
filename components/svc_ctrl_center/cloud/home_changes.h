// What the mirror does when the cloud has told of a change: fetches, and the events after them.
//
// All wait for the cloud: call them in a job (lanes.h).
#pragma once

#include <cstdint>
#include <span>
#include <string>

struct CTRL_DEV_NOTICE_S {
    std::string id;
    std::string pid;
    std::string gw_id;  // if any, it is fetched first
    std::string gw_pid;
};

int ctrl_on_dev_added(const CTRL_DEV_NOTICE_S& notice);
int ctrl_on_dev_restored(const CTRL_DEV_NOTICE_S& notice);
int ctrl_on_dev_deleted(const CTRL_DEV_NOTICE_S& notice);
int ctrl_on_dev_hidden(const CTRL_DEV_NOTICE_S& notice);
int ctrl_on_devs_moved(std::span<const std::string> ids);  // to another gateway, or to none

int ctrl_on_rooms_changed();
int ctrl_on_room_deleted(int32_t room_id);
