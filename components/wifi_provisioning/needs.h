// What Wi-Fi provisioning calls in higher folders.
#pragma once

// 0 closes the Bluetooth service: no advertising, no phone. From any thread.
int rori_ble_service_enable(int on);
