// How the files of this folder reach the gateway's state; home_security.cpp has it.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "home_security/security_state.h"

// Lets an event happen, and does what it asks for. The result is that of its
// last report; a failed one is logged, and changes nothing else.
int security_turn(const std::function<void(SecurityEvent&)>& happen);

// Whom that mode would have to ignore now. Waits for the rule worker, so never
// within a turn. -2: a bad mode; -1: the rules have failed.
int security_ask_rules(std::string_view mode, std::vector<std::string>& dev_ids);
