// Starts the gateway core with a configuration file and ends the process when
// the core wants the gateway to start anew.
#pragma once

#include <string>

#include "master/src/own_data_points.h"

class Gateway final {
public:
    Gateway(std::string config_file, OwnDataPoints& data_points)
        : config_file_(std::move(config_file)), data_points_(data_points) {}

    // 0, or the code of the step that failed. Then end the process.
    int start();

private:
    int open_core();      // configuration, stores, cloud connection
    int identify();       // who this gateway is
    int register_self();  // whom the core tells
    int run();

    const std::string config_file_;
    OwnDataPoints& data_points_;
};
