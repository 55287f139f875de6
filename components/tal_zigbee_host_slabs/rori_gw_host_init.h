// The start of the Zigbee host, and its loop.
//
// The loop is the host's only thread: it runs the device layer's commands, the
// interview and the radio kit with all its callbacks. Between passes it sleeps
// until the radio or the device layer has something, or a deadline comes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

struct ZB_HOST_CFG_S;

// Returns only when the start fails. A missing or dead radio is no failure.
int rori_gw_host_main(const ZB_HOST_CFG_S& cfg);

// Its two halves, for a caller that has a loop of its own. A pass first sleeps,
// for `max_wait_ms` at most (negative: as long as nothing is due).
int rori_gw_host_start(const ZB_HOST_CFG_S& cfg);
void rori_gw_host_pass(int64_t max_wait_ms);

// What the host gives its serial link as a command line, the program's name first.
std::vector<std::string> rori_gw_host_command_line(const ZB_HOST_CFG_S& cfg);

void rori_gw_host_log_output(std::string_view text);
