// New firmware for a group of devices at once.
#pragma once

int subdev_group_upgrade_active();
