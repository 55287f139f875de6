// Firmware that nobody has to confirm: every six hours the upgrade service is
// asked about each device that is online, one after the other. The walk is a worker of
// subdev_worker.h.
#pragma once

int subdev_upgrade_init();
int subdev_upgrade_active();  // the first walk begins after five to six minutes
