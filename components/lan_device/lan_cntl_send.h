// Commands, scenes, rules and common data on their way: carried out here, sent over
// the own connection, or handed to the master on "LAN_CNTL_SEND".
//
// Call from any thread. All happens within the call, and none of it waits.
#pragma once

#include <string_view>

#include "lan_device/rori_lan_dev.h"

int rori_lan_cntl_send_mod_init();

int lan_cntl_dp_send(std::string_view dev_id, std::string_view dp_json);
int lan_cntl_scene_exe(std::string_view dev_id, std::string_view group_id,
                       std::string_view scene_id);
int lan_cntl_rule_exe(std::string_view dev_id, std::string_view rule_id);
int lan_cntl_com_data_send(std::string_view node_id, std::string_view json);
int lan_cntl_com_data_listen(LAN_COM_DATA_CB receive);
