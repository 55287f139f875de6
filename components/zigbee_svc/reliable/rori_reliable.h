// Acknowledged exchanges with locks and devices that have an MCU.
#pragma once

void rori_reliable_net_stat_notify_all();  // tells them whether the cloud is there
