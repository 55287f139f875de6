// What a served device says, turned into DPs and reported. On "delay_queue"; nothing waits.
#pragma once

#include "dp_engine/translate/frame.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

using ZCL_ATTR_REC_T = ZCL_ATTR_S;
inline constexpr auto& zcl_attr_value_len = attributer_analysis_function2;

// 0: the file has made a DP of it, whatever became of that. -1: it is the fixed
// decoders' turn. Sets `queryFlag` of a frame that answers a query.
int gw_zigbee_data_report(TY_APS_FRAME_S& received);

// A cluster's own command, or the attributes of a report or of a read's answer.
// -1: it is none of these, has no value, or has a record that can't be read.
int zigbee_report_frame_prepare(const TY_APS_FRAME_S& received, MATTER_FRAME_T& frame);
