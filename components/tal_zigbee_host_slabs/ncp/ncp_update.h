// New firmware for the co-processor, flashed so that a power cut does no harm.
//
// The bootloader erases the old firmware at the first block. So an image and its
// marker, a "pair", lie on the disk from before the launch until the new firmware
// runs, and a start that finds a pair flashes it. There are two: the backup of
// an update that has begun, and the packaged image that comes with the gateway's
// own firmware. Host loop only; a flashing holds it for a minute or so.
#pragma once

#include <cstdint>
#include <string>

#include "platform/zigbee/ezsp.h"
#include "platform/zigbee/ota_file.h"

// Flashes the element with this tag of the OTA file at `source`: 1 done, 0 not.
// Once the bootloader was reached for, the link is closed and a reset requested.
int ncpBootloadLaunch(const std::string& source, uint16_t tag = 0);

// Its middle: the upload, to a bootloader that is waiting for it.
bool ncpBootloadTransferEbl(const ZB_OTA_FILE_S& image, uint16_t tag);

bool ncpBackupUpdatePending();  // there is a pair
bool ncpPackagePresent();
void ncpPackageRemove();

// The updates that nobody orders. One that succeeds asks for a reboot. While the
// co-processor answers only one is tried in a run, or a bad image would keep a
// working radio out of service.
enum class NCP_UPDATE_E { none, failed, done };
// The backup pair; or the packaged one, if the co-processor does not answer.
NCP_UPDATE_E ncpBackupForceUpdate();
// The packaged pair, into a co-processor that speaks this protocol version.
NCP_UPDATE_E ncpBackup65ForceUpdate(uint8_t protocol = ZB_EZSP_VERSION);

// "ugcoo" in the temporary folder tells the device's other software of such an update.
void ncpUpgradeMarkerCreate();
void ncpUpgradeMarkerRemove();
