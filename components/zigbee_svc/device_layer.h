// What the device layer sets going once its network is up: heartbeats, the rounds
// through all devices, and the cloud's requests. Call from any thread.
#pragma once

int rori_z3_dev_layer_start();  // 0 or -1
int rori_z3_dev_layer_init();
