// The world around sub-device management, for its tests: the cloud, the phones and
// the managers of the devices are played by the test. Stores, events, pools and
// the engine of the data points are the real ones; the clock is set by hand.
//
// Its notes: events ("dev.bind d1"), callbacks ("bound d1 0"), messages ("mq 25 {...}",
// "lan {...}").
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "notes.h"
#include "one_life.h"
#include "runtime/json_ptr.h"
#include "subdev/gw_subdev.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_base.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"
#include "svc_rori_cloud/schema_upgrade.h"
#include "temp_dir.h"
#include "tests/test_cloud.h"

constexpr char ONE_DP[] = R"([{"id":1,"mode":"rw","property":{"type":"bool"}}])";
constexpr char TWO_DPS[] = R"([{"id":1,"mode":"rw","property":{"type":"bool"}},)"
                           R"({"id":2,"mode":"rw","property":{"type":"bool"}}])";
constexpr char BAD_SCHEMA[] = R"([{"id":1,"mode":"rw","property":{"type":"date"}}])";

constexpr char API_BIND[] = "rori.device.sub.bind";
constexpr char API_LIST[] = "rori.device.sub.list";

// Set these only while nothing is under way.
struct SUBDEV_WORLD_S {
    std::atomic<int> net = NET_CLOUD;
    // Gets the callback of each publish, in the place of a broker that confirms at once.
    std::function<void(MQC_DONE_CB)> broker;
    std::function<void(RELI_HTTP_SEND_CB)> reliable;  // else each report is tried at once
    int permit_result = 1;
    SCHEMA_UPDATE_CB schema_update;
    SCHEMA_GET_CB schema_get;
};
extern SUBDEV_WORLD_S world;

// Unless the test says so, a bind gets ONE_DP, the list names all devices, and others succeed.
std::string bind_answer(const std::string& schema_id, const std::string& schema,
                        const std::string& more_members = "");

// To the gateway's handlers; their results.
int deliver(uint32_t protocol, const std::string& message);
int deliver_request(const std::string& request);
int deliver_lan(uint32_t frame_type, const std::string& text, std::string& error);
int deliver_lan_request(const std::string& name, const std::string& data);

void open_stores(const std::string& folder);  // of an activated gateway, "gw1"
void boot(const std::string& folder);         // and gw_subdev_init
void go_online();                             // gw_subdev_active, and the first list

// Lets time go by in steps, and waits after each for what it has set off.
void pass(int64_t ms, int64_t step_ms = 100);
void settle();

// A bound device, without the cloud.
SUBDEV_NODE_PTR add_device(const std::string& id, const std::string& schema_id = "s1",
                           const SUBDEV_CHANGE_CB& fill = {});
int ask_bind(const std::string& id, const std::string& pk = "lamp");

TEXTS ids_of(SUBDEV_STATE_E state);  // sorted
std::map<std::string, DEV_IF_S> stored_records();
bool has_schema(const std::string& schema_id);
size_t dp_count(const std::string& id);

class Subdev : public testing::Test {
protected:
    void SetUp() override { boot(dir.path()); }
    TempDir dir;
};
