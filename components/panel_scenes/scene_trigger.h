// Runs a scene: over the LAN when all its devices that are online can be reached there,
// else by asking the cloud.
//
// A "delay" action pauses a LAN run. The rest waits in the timer store, and so outlasts a
// reconnect and a power cut. Call from any thread, with no lock that a subscriber of the
// mirror's events could want; nothing waits for the network.
#pragma once

#include <cstdint>
#include <string_view>

enum RORI_SCENE_STATUS_E : int32_t {
    RORI_SCENE_CANNOT_RUN = 0,
    RORI_SCENE_SOME_ONLINE = 1,
    RORI_SCENE_ALL_ONLINE = 2,
    RORI_SCENE_CLOUD_ONLY = 3,  // no device of it is online, but the cloud may have more to do
};

// 0: it is under way, which doesn't say that every send worked. -1 with the status
// RORI_SCENE_CANNOT_RUN: no such scene, no device online, or no road.
int rori_scene_triggle(std::string_view id, RORI_SCENE_STATUS_E& status);
