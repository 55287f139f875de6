// The lists that the screen is drawn from, and the wish to hide a device there.
//
// All results are copies, written on success only. Call from any thread; nothing waits for
// the network.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/mirror/views.h"

// --- devices

enum RORI_DEV_FLAG_E : uint32_t {
    RORI_DEV_FLAG_SENSOR = 0x01,
    RORI_DEV_FLAG_P2P = 0x02,
    RORI_DEV_FLAG_GROUP = 0x04,
    RORI_DEV_FLAG_IR = 0x08,
    RORI_DEV_FLAG_LOCAL = 0x10,  // behind the panel itself
    RORI_DEV_FLAG_STD_DPS = 0x20,
    RORI_DEV_FLAG_NO_REPORT = 0x40,  // its state is what was last sent to it
};

struct RORI_DEV_BRIEF_INFO_S {
    std::string dev_id;
    std::string name;
    std::string category;
    std::string icon_path;
    bool online = false;
    uint32_t flags = 0;
};

// Those that are shown, in the screen's order. -6: there are none.
int rori_get_dev_brief_info_list(std::vector<RORI_DEV_BRIEF_INFO_S>& list);
// Shown or not. None without the device or its product's configuration.
std::optional<RORI_DEV_BRIEF_INFO_S> rori_get_dev_brief_info(std::string_view id);

int rori_get_shortcut_switch_list(std::vector<RORI_SHORTCUT_INFO_S>& list);  // shown ones, or -6

// --- rooms

struct RORI_ROOM_INFO_S {
    int32_t room_id = 0;
    std::string room_name;
    int32_t seq = 0;
    std::vector<std::string> dev_ids;  // those that are shown
};

int rori_get_room_info_list(std::vector<RORI_ROOM_INFO_S>& list);  // in the screen's order, or -6
inline int rori_get_room_list(std::vector<RORI_ROOM_INFO_S>& list) {
    return rori_get_room_info_list(list);
}
std::optional<RORI_ROOM_INFO_S> rori_get_room_info(int32_t room_id);
size_t rori_get_room_dev_num(int32_t room_id);  // devices and groups, shown or not

// --- shown and hidden

int rori_get_dev_display_list(std::vector<std::string>& display, std::vector<std::string>& hide);
int rori_get_room_dev_display_list(int32_t room_id, std::vector<std::string>& display,
                                   std::vector<std::string>& hide);  // -6: no such room
// Asks the cloud, whose notice then changes the mirror. -1 for a list that is not empty and
// has nothing to change.
int rori_set_dev_display(std::span<const std::string> restore, std::span<const std::string> hide);

// --- anew from the cloud, soon

int rori_ctrl_center_force_sync();  // all, with the products
int rori_ctrl_center_sync_room();
