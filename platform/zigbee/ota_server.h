// The OTA server: one device at a time fetches one image, block by block.
#pragma once

#include "platform/zigbee/ota_file.h"

// From now on this image is served, and this node is the client. Sends it the
// Image Notify, with the image's maker and type.
EmberStatus zb_ota_notify(ZB_OTA_FILE_S image, uint16_t node, uint8_t endpoint);
uint16_t zb_ota_client();  // ZB_NO_NODE before the first

// False for a command that is unknown or too short.
bool zb_ota_server(ZB_COMMAND_S& command);
