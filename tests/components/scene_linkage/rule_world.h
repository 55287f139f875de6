// The world around the rules, for their tests. The cloud, the phones, the cluster and
// the hook that takes commands are played by the test. The stores, the engine of the
// data points and home security are the real ones; the clock is set by hand.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "notes.h"
#include "one_life.h"
#include "runtime/json_ptr.h"
#include "scene_linkage/rule/rule.h"
#include "temp_dir.h"
#include "tests/test_cloud.h"

using testing::ElementsAre;
using testing::IsEmpty;

// The gateway "gw1" and the devices "a", "b" and "c" all have these DPs:
//   1, 2 bool   3 value, -1000 to 1000   4 enum none|pir|far|alarm   5 string   6 bitmap
//   7 bool that nobody can command
//   8, 9 the buttons sos and single_click|hold   10 enum click|hold
//   11 enum normal|alarm that nobody can command
// "gw2" is a member of the cluster, "gw3" one without status conditions, "gw4" a former one.

constexpr TIME_S SUNDAY_NOON = 1749988800;  // 15 June 2025, UTC

// Set these only while nothing is under way.
struct RULE_WORLD_S {
    std::map<std::string, std::string> rules[LINKAGE_RULE_NUM];  // the cloud's, by id
    // By the API's name without "rori.device.linkage.". Gets the usual answer.
    std::map<std::string, std::function<ANSWER_S(ANSWER_S usual)>> answers;
    std::string offline_device;
    DP_CMD_TYPE_E command_source = DP_CMD_AUTOMATION;  // that commands must have
};
extern RULE_WORLD_S world;

void open_stores(const std::string& folder);
void boot(const std::string& folder, bool first_sync = false);

// Its notes: "cmd a {"1":true}", "pause 30", "scene 7 2", "mq 65 {...}", "rule.list {...}".
inline TEXTS commands() {
    return take_after("cmd ");
}

// These wait for all that they set off.
void report(const std::string& dev_id, const std::string& dps, uint8_t form = 0);
void put(const std::string& rule, int linkage_type = LINKAGE_OWN);  // past the store
void run(const std::string& rule_id);
void pass(int64_t ms, int64_t step_ms = 100);
void settle();

// To the gateway's handlers; their results. These don't wait.
void report_only(const std::string& dev_id, const std::string& dps, uint8_t form = 0);
int deliver(uint32_t protocol, const std::string& data);
int deliver_request(const std::string& request);
int deliver_lan(uint32_t frame_type, const std::string& text, std::string& error);

TEXTS stored_ids(int linkage_type = LINKAGE_OWN);  // sorted

// --- writing rules. Apostrophes stand for quotes, here and in `report` and `deliver`.

std::string json(std::string text);
// `expr` as in "'$dp1','==',true". Members in `more` win over the usual ones.
std::string when(const std::string& dev_id, const std::string& expr, const std::string& more = "");
std::string act(const std::string& executor, const std::string& dev_id, const std::string& property,
                const std::string& more = "");
inline std::string set(const std::string& dev_id, const std::string& dps) {
    return act("dpIssue", dev_id, dps);
}
inline std::string wait(int seconds) {
    return act("delay", "", "{'seconds':'" + std::to_string(seconds) + "'}");
}
// All conditions must hold, unless `more` has a "matchType".
std::string rule(const std::string& id, const TEXTS& conditions, const TEXTS& actions,
                 const std::string& more = "");

inline const std::string DOOR_OPENS = when("a", "'$dp1','==',true");
inline const std::string LIGHT_ON = set("b", "{'1':true}");
inline const std::string LIGHT_OFF = set("b", "{'1':false}");
constexpr char LIT[] = R"(b {"1":true})";  // their commands
constexpr char DARK[] = R"(b {"1":false})";

class Rules : public testing::Test {
protected:
    void SetUp() override { boot(dir.path()); }
    TempDir dir;
};
