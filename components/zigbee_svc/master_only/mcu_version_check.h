// The periodic look at the versions of the devices' MCUs.
#pragma once

void ___zigbee_dev_mcu_ver_check_timmer_enable_();
