// A home for the program `master`, in a private root: the stand-in cloud, the
// gateway's configuration and its network.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "tools/cloud/stand_in_cloud.h"

constexpr char MASTER_LOG[] = "/tmp/master.log";  // also what the cloud tells

class MasterHome final {
public:
    ~MasterHome() { cut_power(); }

    bool open(CLOUD_OPTIONS_S options = {});
    bool start(std::vector<std::string> command = {MASTER});
    void cut_power();       // of the gateway
    bool ends_by_itself();  // it wants to be started again
    bool join();
    // Whether a command's value comes back. A gateway that has just started
    // doesn't hear the first ones.
    bool obeys(int value);

    StandInCloud cloud;
    pid_t master = 0;
};
