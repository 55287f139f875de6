// Starts the gateway core with a configuration file and ends the process when
// the core wants the gateway to start anew.
#pragma once

#include <string>

#include "master/src/own_data_points.h"
#include "wifi_provisioning/link/wifi_state.h"

class Gateway final {
public:
    // `wifi`: how a board with a radio offers to be given the home's network.
    Gateway(std::string config_file, OwnDataPoints& data_points, WF_CFG_MTHD_S wifi = {})
        : config_file_(std::move(config_file)), data_points_(data_points), wifi_(wifi) {}

    // 0, or the code of the step that failed. Then end the process.
    int start();

private:
    int open_core();      // configuration, stores, cloud connection
    int identify();       // who this gateway is
    int register_self();  // whom the core tells
    int run();

    const std::string config_file_;
    OwnDataPoints& data_points_;
    const WF_CFG_MTHD_S wifi_;
};
