// The frames that only our co-processor's firmware knows. Host thread only.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "platform/zigbee/zigbee_types.h"

// 0 or -1. A new EUI-64 counts from the radio's next reset.
int z3_custom_frame_set_eui(const EUI64& eui64);
int z3_custom_frame_set_cca(uint8_t threshold);

// From the radio: a group command that it has overheard, for the report callbacks.
void ezspCustomFrameHandler(std::span<const uint8_t> payload);

std::string z3_spaced_hex(std::span<const uint8_t> bytes);  // "02 08 ", for the log
