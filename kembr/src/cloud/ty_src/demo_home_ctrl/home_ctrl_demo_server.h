// A demonstration of home control: one client at a time on TCP 8080, a JSON object a line.
//
// Nothing starts it, and nothing should in a home: it obeys anybody on the LAN, without a
// login and in the clear. demo_protocols.cpp has what it answers.
#pragma once

#include <cstdint>

constexpr uint16_t HOME_CTRL_DEMO_PORT = 8080;

// Starts its thread, which ends only when it can't listen. -1: no thread.
int home_ctrl_demo_server_start();
