// Broadcasts between the panels of a home, over the LAN.
//
// An infrared air conditioner reports nothing, so the panel that has worked it tells the
// others. Call from any thread. -2 for an empty argument.
#pragma once

#include <cjson/cJSON.h>

#include <functional>
#include <string_view>

#include "lan_device/rori_lan_dev.h"

int rori_cc_bsct_init();
int rori_cc_bsct_proxy_init();  // receives from "gw.base.run" on

// The targets.
int rori_cc_brcst_add_dev(std::string_view dev_id);
int rori_cc_bsct_del_dev(std::string_view dev_id);

// To each other target that is on the LAN. 0 also when sends have failed.
int rori_cc_bcst_send(std::string_view data);
int rori_cc_bsct_reg_recv_cb(LAN_COM_DATA_CB cb);  // in the place of this module's own

// `dp_data` is a JSON object, `communicate` the id of who carries the device's traffic.
int rori_ctrl_ir_click_broadcast(std::string_view communicate, std::string_view dp_data);
// Gets those of other panels, whole, on the LAN service's thread. The first one stays.
using CC_IR_AIR_UI_CB = std::function<int(std::string_view gw_id, const cJSON* message)>;
int rori_cc_bcst_reg_ir_air_ui_cb(CC_IR_AIR_UI_CB ir_air_ui_cb);
