// The home of a test or a benchmark: new, with a gateway of known identity.
#pragma once

#include "tools/home/home.h"

constexpr char GATEWAY_UUID[] = "rori0123456789ab";
constexpr char GATEWAY_AUTH_KEY[] = "0123456789abcdef0123456789abcdef";

std::string program(const std::string& name);  // the path of a home_program

// Of a home before this one, nothing stays.
bool open_new_home(Home& home, const CLOUD_OPTIONS_S& options = {}, HOME_FORM_E form = HOME_ALONE);
// Binds the gateway that runs, and waits until it takes commands.
bool join_home(Home& home);
// In a HOME_CLUSTER: so many gateways "gw1" and on, which run this program and are
// bound, the greatest id first. Empty: one of them failed.
std::vector<Machine*> start_gateways(Home& home, int count, const std::string& path,
                                     std::string_view config = "{}");
// Whether a command to the gateway's own value comes back.
bool gateway_obeys(Home& home, int value);
