// Commands of the cloud to the device OS: unactivate or reset the gateway, set
// summer time, fetch settings again, tell the signal strength. They run on the MQTT
// thread, and leave what asks the cloud to "wq_system".
#pragma once

int rori_devos_mqc_init();  // by the device OS, once the gateway is active
