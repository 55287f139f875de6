// How a simulated device gets new firmware, and the files that it comes in.
//
// After an Image Notify it fetches the file block by block and compares it with
// what radio_device_image makes for that version. Then it restarts, and has the
// version's low byte as Basic 0x0001.
#pragma once

#include "tools/radio/zcl.h"

// A whole OTA file with one element.
std::string radio_ota_file(uint16_t image_type, uint32_t version, std::span<const uint8_t> element);
std::string radio_device_image(uint32_t version, size_t size);

std::span<const RADIO_CLUSTER_COMMAND_S> ota_client_commands();
