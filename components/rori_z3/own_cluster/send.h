// Data points to devices that take them as they are, on the private cluster.
//
//   device or command                     the records (dp_record.h) go
//   without acknowledged commands         alone
//   behind a bridge                       by rori_reliable_trd_dp_down, up to 117 bytes
//   to a group                            behind the group counter
//   up to 120 bytes                       by rori_reliable_dp_data_down
//   longer, and not encrypted             behind the next sequence number
//
// No command is split. All of these sleep and give the result of their send, see
// host_link.h; -2 when it is too long, and -4 when an encrypted device would get it in
// the clear: to a group, or without acknowledged commands.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "rori_z3/z3_cmd.h"

enum Z3_COM_PRO_CMD_E : uint8_t {
    COM_PRO_CMD_DATA = 0,
    COM_PRO_CMD_QUERY = 3,
    COM_PRO_CMD_STD_DATA = 4,
    COM_PRO_CMD_STD_QUERY = 7,
    COM_PRO_CMD_LIST_QUERY = 8,
};

// A scene command is also booked, see groups/scene_list.h.
int rori_z3_com_pro_data_down(uint32_t uddd, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& to,
                              std::string_view dev_id);
// One DP. -4 also for a device that is not standard-reliable.
int rori_z3_std_reliable_dp_send(uint32_t uddd, const TY_APS_FRAME_S& to, const OBJ_DP_S& dp);
int rori_z3_std_reliable_dp_send(uint32_t uddd, const TY_APS_FRAME_S& to, const DP_RAW_CMD_S& raw);

// The three queries tell the link filter that the device's state is coming.
int rori_z3_com_pro_send(const TY_APS_FRAME_S& to, std::span<const uint8_t> payload,
                         uint8_t cmd_id);
inline int rori_z3_com_pro_query(const TY_APS_FRAME_S& to) {
    return rori_z3_com_pro_send(to, {}, COM_PRO_CMD_QUERY);
}
inline int rori_z3_std_reliable_query(const TY_APS_FRAME_S& to) {
    return rori_z3_com_pro_send(to, {}, COM_PRO_CMD_STD_QUERY);
}

// A block transfer takes longer than the engine waits, so the DPs of a command
// that goes by one are not repeated.
void rori_z3_bigdata_retrans_cancel(size_t frame_bytes, const Z3_CMD_S& cmd,
                                    std::string_view dev_id);

// Any frame, between the endpoints 1. -2 also for a text that is no device id.
int rori_z3_DevDataDown_Send(std::string_view dev_id, std::span<const uint8_t> payload,
                             uint16_t cluster, uint8_t cmd_id, uint8_t cmd_type,
                             uint16_t keep_ms = 0);
