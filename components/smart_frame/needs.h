// What the engine of the data points calls in the links to phones, above it. They go by
// name because a report's result and a value's fate depend on their answers, also while
// those services don't run.
#pragma once

#include "smart_frame/dp_message.h"

// --- LAN service

constexpr int OPRT_LAN_NO_CLIENT = -5378;

// Queues the message for all phones on the LAN. Called with the lock held that
// keeps a device's messages in order: it must not wait, or call back in.
int lan_pro_cntl_post_report(const SF_MSG_PTR& message);
inline int lan_dp_sata_report(const SF_MSG_PTR& message) {
    return lan_pro_cntl_post_report(message);
}
int lan_pro_cntl_valid_client_num();

// --- Bluetooth link

int rori_ble_is_connected();  // 1 while a phone is connected
