// Which sub-devices' reports a node forwards to the master: only those that the
// master's rules name. The master keeps a list for each node, and sends it when
// the node asks or joins and when it has grown. Lists never shrink.
//
// Call from any thread; nothing waits or calls back.
#pragma once

#include <string_view>

int lan_dp_report_cntl_master_init();
int lan_dp_report_cntl_base_init();

// For the master's rules: it wants the reports of this device of that gateway. -2:
// not started, or no id.
int lan_dp_report_add_subdev(std::string_view gw_id, std::string_view dev_id);

// On a node: 1 when the device's reports are to be forwarded, else 0. Until it has
// the whole list of its present master, all are.
int lan_dp_report_is_synced(std::string_view dev_id);
