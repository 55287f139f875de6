// OTA files: firmware for a device or for the co-processor, in the standard's envelope.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/zigbee/zigbee_types.h"

struct ZB_OTA_ELEMENT_S {
    uint16_t tag = 0;  // 0: the firmware
    uint32_t offset = 0;
    uint32_t size = 0;
};

struct ZB_OTA_FILE_S {
    ZB_OTA_ID_S id{};
    std::vector<ZB_OTA_ELEMENT_S> elements{};
    std::vector<uint8_t> bytes{};  // the whole file
};

// Reads the file and checks it whole. Nothing, and a log line, when it is
// missing, cut off or no OTA file.
std::optional<ZB_OTA_FILE_S> zb_ota_open(const std::string& path);
