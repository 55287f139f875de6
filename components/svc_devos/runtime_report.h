// The runtime report: an hourly line about the gateway for the cloud's log.
#pragma once

// On "wq_system", from the health monitor.
void runtime_report();
