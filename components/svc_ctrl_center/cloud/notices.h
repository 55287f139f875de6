// What the cloud tells the panel of its home, on the panel's own topic; and what a connect starts.
//
//     2   a device was added, deleted, hidden or restored
//    38   a room was added, changed or deleted
//   903   screen notices; other modules have handlers for it too
//   904   frequent screen notices
//
// A handler checks the members and returns their code. All else, with its events, follows in a
// job (lanes.h), because the MQTT thread must not wait; only 904 is done at once.
#pragma once

#include <cstdint>

constexpr uint32_t TY_PRO_DEV_REQ = 2;
constexpr uint32_t TY_PRO_ROOM_UPDATE = 38;
constexpr uint32_t TY_PRO_SCREEN_MSG_NOTIFY = 903;
constexpr uint32_t TY_PRO_SCREEN_FREQUENTLY_MSG_NOTIFY = 904;

int rori_ctrl_mqc_init();
