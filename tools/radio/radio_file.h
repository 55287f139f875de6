// The text of "radio.json": all that the radio and its devices keep without power.
#pragma once

#include "tools/radio/chip.h"

std::string radio_file_text(RADIO_CHIP_S& chip);
int radio_file_load(const std::string& text, RADIO_CHIP_S& chip);  // one without devices

// One device of it, on its way to another radio.
std::string radio_file_device_text(RADIO_NODE_S& node);
void radio_file_device_load(const std::string& text, RADIO_AIR_S& air);
