// The health monitor: a thread that looks every 5 s at memory, queues and
// timers, and tells of trouble by events.
//
// "dev.reboot.req" asks for a restart; whoever agrees publishes
// "dev.reboot.ack". "health.notify" names (const char*) what is stuck:
// "workq", "msgq" or "mqtt". "health.alert" with a uint32_t* counts a problem
// for the item of that number.
//
// rori_devos_health_add_node (svc_rori_cloud/needs.h) adds an item, also from
// inside an alarm. Call from any thread.
#pragma once

#include <cstdint>

#include "svc_rori_cloud/needs.h"

// Starts it; 0 also when it runs already.
int rori_devos_health_init(uint32_t watchdog_s, uint32_t detect_s);

// One look at all items that are due. The monitor's thread calls it every 5 s,
// and a test in between.
void health_pass();
