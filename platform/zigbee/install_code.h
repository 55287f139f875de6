// Install codes: the digits on a device's label, from which its link key follows.
#pragma once

#include "platform/zigbee/zigbee_types.h"

// `code` with its CRC. ZB_BAD_ARGUMENT unless it has 8, 10, 14 or 18 bytes;
// ZB_BAD_CRC. Both are logged here.
EmberStatus emberAfInstallCodeToKey(ZB_BYTES code, ZB_KEY& key);
