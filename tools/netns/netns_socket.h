// How a peer in this process stands elsewhere on the home's network.
#pragma once

#include <string>

// A socket in the network namespace that lies at the path `netns`; with an empty
// one in the caller's own. -1: failed.
int netns_socket(const std::string& netns, bool udp);
