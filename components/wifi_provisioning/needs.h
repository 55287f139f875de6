// What Wi-Fi provisioning calls in the Bluetooth service above it. It goes by name
// because it is an order that must hold also when that service has not started yet.
#pragma once

// 0 closes the Bluetooth service: no advertising, no phone. From any thread.
int rori_ble_service_enable(int on);
