// What the cloud asks of the Zigbee network itself, and what we ask it at a reset.
//
//   "set_zig_channel"   a new network on that channel, only while there are no devices
//   "subdev_reboot"     up to 8 devices restart
//   "zigbee_param_set"  forced power, channel, key, ...
//
// A request is checked on the MQTT thread, where -8 means that it is malformed, and
// carried out in a temporary thread, one after the other.
#pragma once

#include <string>

// Each registers its request.
int __set_zigbee_channel_init();
void zigbee_subdev_reboot_init();
void zigbee_param_set_init();

int rori_zigbee_delete_zig_channel();

// These wait for the cloud. -1: its answer lacks the member.
int gw_get_reset_reason(int& reason);
int gw_get_transfer_mac(std::string& mac);  // of the gateway that this one replaces
