// `test_panel`: the wall panel's program, with a prompt in its screen's place.
//
// It takes lines "TAG COMMAND ARGUMENTS..." on its standard input, and ends each with
//
//     TAG gives STATUS: WHAT IT PRINTED :TAG ends.
//
// Callbacks print a line each. Each topic is a file with a function below, and a row
// in main.cpp. A test's side of it is tests/home/test_panel.h.
#pragma once

#include <string>

#include "tools/prompt/commands.h"

void panel_print(const std::string& line);  // "heard: LINE"; from any thread
void panel_check(int ret);                  // for a row: fails it with "ret CODE" unless 0

TOPIC_S panel_handle_commands();

TOPIC_S panel_lan_commands();
int panel_lan_listen();  // once the LAN service runs

TOPIC_S panel_mirror_commands();
int panel_mirror_listen();  // before the mirror starts

TOPIC_S panel_scene_commands();
int panel_clocks_start();  // after home control, which kembr starts without them
