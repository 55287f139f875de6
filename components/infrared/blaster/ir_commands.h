// What the panel says to a blaster: JSON texts in commands of the cluster 0xE004.
//
// Of "ir_remote_ctrl" alone, since each frame sleeps. -2: the id is no blaster's.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "infrared/ir_control_dp.h"
#include "tal_zigbee_host_slabs/host_message.h"

enum IR_COMMAND_E : uint8_t {
    IR_CMD_STUDY = 0,
    IR_CMD_SEND_KEYS = 1,  // that it has
    IR_CMD_SEND_CODES = 2,
    IR_CMD_DELETE = 3,
    IR_CMD_FILE = 6,
    IR_CMD_FILE_OF_KEYS = 7,
};
TY_APS_FRAME_S ir_command_frame(const std::string& dev_id, IR_COMMAND_E command);  // without data

int ir_command_study(const std::string& dev_id, IR_STUDY_E mode);
int ir_command_delete(const std::string& dev_id, const std::string& vir_id);
// By their ids or names where the blaster has that remote, else by their codes.
int __rori_ir_send(std::span<const TY_IR_SEND_KEY_S> keys, const IR_DEV_PAIR_S& pair);
