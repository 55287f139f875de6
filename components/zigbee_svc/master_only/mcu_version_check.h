// A device whose MCU has not told its version yet is asked again: when it rejoins, and
// once after the start. Call from any thread; the queries are only queued.
#pragma once

void ___zigbee_dev_mcu_ver_check_timmer_enable_();  // all devices, in 30 s
