// Answers from the source route table: one device's route, and all its nodes.
// Host thread only.
#pragma once

#include "tal_zigbee_host_slabs/host_message.h"

// A device that the table does not hold gets no answer, and neither does an empty table.
void get_route_table_rep_handle(const Z3_ROUTE_REQUEST_S& request);
void get_route_table_eui64_info_rep_handle();
