// How the files of this folder reach the gateway's state and its thread;
// home_security.cpp has them.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "home_security/security_state.h"

// For all that asks the rules: their worker pauses after each of its actions. The shared
// threads may all wait for the cloud, and a disarming must not. Logs a failure.
int security_post(std::function<void()> work);

// Lets an event happen, and does what it asks for. The result is that of its
// last report; a failed one is logged, and changes nothing else.
int security_turn(const std::function<void(SecurityEvent&)>& happen);

// Whom that mode would have to ignore now. Waits for the rule worker, so never
// within a turn. -2: a bad mode; -1: the rules have failed.
int security_ask_rules(std::string_view mode, std::vector<std::string>& dev_ids);
