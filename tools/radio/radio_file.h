// The text of "radio.json": all that the radio and its devices keep without power.
#pragma once

#include "tools/radio/chip.h"

std::string radio_file_text(RADIO_CHIP_S& chip);
int radio_file_load(const std::string& text, RADIO_CHIP_S& chip);  // one without devices
