// The engine's frames as ZCL frames, and on their way to the device.
//
// Each send sleeps, as rori_z3_send_zcl does. A payload above 256 bytes is not sent.
// Results: 0, -1 for a frame that ZCL has no form for, or the send's.
#pragma once

#include <optional>

#include "dp_engine/translate/frame.h"
#include "gw_cntl/dev_if.h"

// A command, a write or a read; to the device, or to a group.
int zigbee_dp_frame_down(const DEV_IF_S& dev, const MATTER_FRAME_T& frame,
                         std::optional<uint16_t> group_id);
// The read of a query. It also asks for an attribute that no device has, by which the
// answer tells who has asked. `origin`: Z3_QUERY_TYPE_E. -2: no read, or one of more than 15.
int _zigbee_frame_down(const DEV_IF_S& dev, const MATTER_FRAME_T& frame, uint8_t origin);

// One entry of a file's tables. -1 also for a value that isn't hexadecimal.
int zigbee_read_attr_send(const DEV_IF_S& dev, const ZG_READ_ITEM_T& item);
int zigbee_write_attr_send(const DEV_IF_S& dev, const ZG_WRITE_ITEM_T& item);
int zigbee_cfg_report_send(const DEV_IF_S& dev, const ZG_REP_ITEM_T& item);
