// What the Zigbee service calls in the folders above it. Three are how it registers its
// callbacks there, and the last is a step within one of those.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

struct FW_UG_S;
struct Z3_PANEL_SCENE_S;

// How the replacement of a gateway reads and changes the radio's EUI-64. Both may sleep.
void fault_replace_reg_zigbee_cb(std::function<std::string()> get_mac,
                                 std::function<void(std::string_view mac)> set_mac);

// What the installer's mode may ask of the Zigbee service. All may sleep; a channel is 11
// to 26, else the result is -2.
struct ENG_ZIG_CBS_S {
    std::function<int(const FW_UG_S& fw)> upgrade_notify;  // of the gateway or its radio
    std::function<int(std::string_view dev_id, const FW_UG_S& fw)> dev_upgrade;
    std::function<int(int channel)> channel_set;  // a new network, without any device
    std::function<int(int& channel)> channel_get;
    std::function<int(std::string_view dev_id, std::span<const Z3_PANEL_SCENE_S> scenes)>
        sce_panel_set;
};
int rori_engineer_reg_zig_cb(const ENG_ZIG_CBS_S& cbs);
// A request of the installer's tool.
int rori_iot_engr_reg_extra_lan(std::string_view req_type,
                                std::function<int(std::string_view json)> handler);
void util_engr_subdev_remove_all();
