// Commands that a device acknowledges. All of this may send.
#pragma once

#include <cstdint>
#include <span>

#include "gw_cntl/dev_if.h"
#include "tal_zigbee_host_slabs/host_message.h"

// OPRT_RELIABLE_PASS: not its command; `frame.data` is then what is left to decode.
constexpr int OPRT_RELIABLE_PASS = -2001;
int rori_reliable_cmd_process(const DEV_IF_S& dev, TY_APS_FRAME_S& frame);
// `records` are bare: it adds the sequence number.
int rori_reliable_dp_data_down(uint32_t uddd, std::span<const uint8_t> records,
                               const TY_APS_FRAME_S& to);
uint16_t rori_encrypt_get_seq();
