// The lists of scenes that the screen is drawn from, and the wish to hide one there.
//
// Tap-to-run scenes come first, the newest at the top. Light scenes follow by room, kind and
// the user's order. Results are copies, and an empty list is no failure. Call from any
// thread; nothing waits for the network.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum RORI_SCENE_TYPE_E : uint8_t { RORI_SCENE_TAP_TO_RUN = 0, RORI_SCENE_LIGHT = 1 };

struct RORI_SCENE_INFO_S {
    std::string id;
    std::string name;
    std::string icon_path;   // empty until it is downloaded, and for a hidden scene
    uint16_t frequency = 0;  // how often this panel has run it; 0 for a hidden scene
    RORI_SCENE_TYPE_E type = RORI_SCENE_TAP_TO_RUN;
    uint8_t light_type = 0;
    uint32_t room_id = 0;
    bool operator==(const RORI_SCENE_INFO_S&) const = default;
};
using RORI_SCENE_LIST = std::vector<RORI_SCENE_INFO_S>;

int rori_iot_scene_get_list(RORI_SCENE_LIST& list);  // the tap-to-run scenes that are shown

// The hidden ones are known from the first sync on.
int rori_iot_scene_get_show_and_hide_list(RORI_SCENE_LIST& display, RORI_SCENE_LIST& hide);
int rori_iot_scene_get_list_by_room(uint32_t room_id, RORI_SCENE_LIST& display,
                                    RORI_SCENE_LIST& hide);
int rori_iot_scene_get_list_by_type(RORI_SCENE_TYPE_E type, RORI_SCENE_LIST& display,
                                    RORI_SCENE_LIST& hide);

int rori_iot_scene_get_info(std::string_view id, RORI_SCENE_INFO_S& info);  // -6: none, or hidden

// Asks the cloud, whose notice then changes the lists. -2 without any id, else the first
// failure.
int rori_iot_scene_set_hide_stat(std::span<const std::string> show,
                                 std::span<const std::string> hide);
