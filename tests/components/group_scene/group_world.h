// The world around groups and scenes: cloud, phones, the registry of devices and their
// managers are played by the test. Stores, events and threads are real; the clock
// is set by hand.
//
// A device's first letter says what it is: "z" Zigbee, "m" mesh, "w" of type 0, "u"
// Zigbee and not bound. Others are unknown. Each has the DPs 1 and 2, and 3 that
// only reports.
//
// Its notes: "group 0 z1 7", "scene 0 z1 7 1", "mq 203 {...}", "lan 208 0 {...}",
// "ask z1 1,2", "grpdel 7", "saved".
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <string>
#include <vector>

#include "group_scene/group_scene.h"
#include "notes.h"
#include "runtime/json_ptr.h"
#include "temp_dir.h"

// Set these only while nothing is under way.
struct GROUP_WORLD_S {
    std::function<int(std::string_view dev_id)> group_result, scene_result;  // else 0
};
extern GROUP_WORLD_S world;

void open_store(const std::string& folder);               // the service is not started
int deliver(uint32_t protocol, const std::string& data);  // and waits for its operation
void deliver_dp(uint8_t trans_type, uint8_t dpid, const std::string& command);
void settle();  // until the fetches and the queued operations are done

// "7/0:z1,z2 7/1:z1"
std::string table();
void fill_table(const std::string& table);

class GroupScene : public testing::Test {
protected:
    void SetUp() override {
        open_store(dir.path());
        ASSERT_EQ(group_scene_serve_init(dir.path()), 0);
    }
    TempDir dir;
};
