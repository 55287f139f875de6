// What home security calls in the rule engine above it. It goes by name because it is a
// question whose answer arming waits for, also before the rules have started (-2).
#pragma once

#include <string>
#include <string_view>
#include <vector>

// The devices whose condition in an alarm rule of that mode holds already. Waits
// for the rule worker, unless called by it.
int secne_linkage_parse_alarm(std::string_view mode, std::vector<std::string>& dev_ids);
