// The topics on which the panel hears the devices of its home.
//
//   "smart/mb/in/ID"   a device, with those behind it; or a mesh
//   "m/dg/NUMBER"      a group
//
// They follow the mirror: those of its records and meshes, less the blacklist. The MQTT
// client keeps them over a lost session. Call from any thread; nothing waits.
#pragma once

#include <string>
#include <string_view>

// After a change of the mirror: subscribes and unsubscribes the difference.
void ctrl_topics_follow();

// Take the device's topic off the blacklist, or put it there. -6: no such device.
int rori_ctrl_subscribe_dev(std::string_view id);
int rori_ctrl_unsubscribe_dev(std::string_view id);

std::string ctrl_topic_id(std::string_view topic);  // whose it is; empty for any other topic
