// Remote reboot: the cloud or a phone on the LAN restarts the panel, at once or
// by up to three timers.
//
//   {"reqType":"dev_reboot","data":{"rebootType":"immediate","rId":"7"}}
//
// The types are "immediate", "add", "update", "delete", "count" and "query". A
// request changes all that it asks for or nothing. The reboot itself is the event
// "dev_reboot", published on "wq_system". The timers are stored with this
// module's lock held, so that the store sees their changes in order.
#pragma once

// Has `rori_iot_init` start the service; so call it before.
void rori_devos_rmt_reboot_register();
int rori_devos_rmt_reboot_init();
