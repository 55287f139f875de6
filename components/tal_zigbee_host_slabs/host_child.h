// The host as a process of its own.
//
// The gateway has threads, so it can't just fork: it starts its own program
// again, under the name "Silicon_host", and `main` asks first whether it is that
// child. The child gets the host's port and its configuration, and is killed when
// the thread that started it ends.
#pragma once

#include <sys/types.h>

#include "tal_zigbee_host_slabs/host_config.h"

// `socket`: of host_channel_open, and still the caller's. 0 or -1.
int host_child_spawn(const ZB_HOST_CFG_S& cfg, int socket, pid_t& child);
void host_child_wait(pid_t child);  // until it has ended

bool host_child_is_this(int argc, const char* const* argv);
[[noreturn]] void host_child_main();  // ends with 1 when the host can't start
