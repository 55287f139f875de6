// The world around home security: cloud, rules and other gateways are played by the
// test. Store and threads are real; the clock is set by hand.
//
// Its notes: "702 {...}", "post API {...}", "share mode 1", "share alarm 0".
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <vector>

#include "home_security/home_security.h"
#include "home_security/lan_security.h"
#include "notes.h"
#include "runtime/json_ptr.h"
#include "temp_dir.h"

// Set these only while nothing is under way.
struct SECURITY_WORLD_S {
    // Else mode "N" has to ignore "doorN".
    std::function<int(std::string_view mode, TEXTS& dev_ids)> rules;
    // The result as JSON; empty: a failure. Without it the cloud is away.
    std::function<std::string(std::string_view api)> cloud;
    LAN_SECURITY_CBS_S cluster;  // how the others reach this gateway
};
extern SECURITY_WORLD_S& world;

void open_store(const std::string& folder);  // the module is not started
int command(const std::string& data);        // from the cloud; the handler's result
int set_mode(const std::string& mode);
std::string stored(const char* key);  // empty: nothing

class Security : public testing::Test {
protected:
    void SetUp() override {
        open_store(dir.path());
        ASSERT_EQ(home_security_init(), 0);
    }
    TempDir dir;
};
