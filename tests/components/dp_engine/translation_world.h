// What surrounds the translation engine, played by the test: the cloud, its reliable
// queue, and the device layer's two ends. Stores, registry and hooks are real.
//
// The clock stands still. All that leaves the engine is one text, "; " between its parts:
//
//   "0006:01 7F00"              a cluster's own command, and its payload
//   "ABCD0008 write 004030"     a profile-wide one, here under a maker's code
//   "g18 ep2 0006:01"           to a group; to another endpoint than 1
//   "1=b1 2=v500 3=e1 query"    a report: bool, value, text, enum, bitmap (m) or raw
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <mutex>

#include "dp_engine/gw_matter_engine.h"
#include "dp_engine/store/device_file.h"
#include "gw_cntl/dp_types.h"
#include "svc_rori_cloud/reli_http.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"
#include "tools/cloud/mister_file.h"

using TEXTS = std::vector<std::string>;

constexpr char DEV[] = "a001000000000001", OTHER[] = "a001000000000002";
constexpr char KEY[] = "homemist00000001_homemist00000001_3";
constexpr char NAME[] = "homemist00000001_homemist00000001_1.0.0.Z";
constexpr char DECLINED[] = "declined";

// Change it only while the engine rests.
struct TRANS_WORLD_S {
    std::string folder;  // of the translation files, with its '/'

    int cloud_result = 0;
    std::string answer = R"({"file_exists":false})";  // to any request
    std::string content;                              // of any download
    std::vector<RELI_HTTP_SEND_CB> retries;
    int report_result = 0;

    std::mutex mtx;  // guards everything below
    TEXTS requests;  // their bodies
    TEXTS told;
    std::string log;
};
TRANS_WORLD_S& trans_world();

void open_stores(const TempDir& dir);  // of an activated gateway
void start_engine(int files_max = 101);
void settle();  // the checks and late tables that are under way
TEXTS take_requests();
TEXTS files_in_store();

// A bound device; the product's key is its schema id too.
void add(const std::string& id, uint32_t uddd = 0, uint32_t uddd2 = 0,
         const std::string& product = MISTER_PRODUCT);
void load(const std::string& file);  // as that of DEV, past the store
// The cloud has this file from now on; `members` go over those of its answer.
void offer(const std::string& name, const std::string& file, const std::string& members = "{}");

// DPs as in a report: "1=b1 5=t00b4 8=rA1B2".
std::vector<OBJ_DP_S> dps_of(const std::string& text);
// What the gateway knows of all devices. It knows a DP with "?" for a value, but no value.
void know(const std::string& reported, const std::string& last_set = "");

// These give what has left the engine, or DECLINED.
std::string out();
std::string command(const std::string& dps, DTT_TYPE_E type = DTT_SCT_UNC, const char* group = "");
std::string hears(uint32_t cluster, uint8_t cmd_id, const std::string& hex, bool is_global = true);
inline std::string report(uint32_t cluster, const std::string& hex) {
    return hears(cluster, 0x0A, hex);
}

// One rule for each direction.
struct RULE_S {
    int dp = 1;
    int type = PROP_VALUE;
    int func = 1;
    std::string fields = {};  // "4:1* 5:2": type, length, and '*' where the value goes
    int expand = 0;
    std::string data = {};
    int kind = 1;  // command, attribute, event
    int id = 1;
    int action = 1;
    uint32_t cluster = 6;
    int endpoint = 1;
};
std::string file_of(const std::vector<RULE_S>& rules, const std::string& pro_data = "{}");
std::string changed(std::string text, const std::string& from, const std::string& to);

class Translation : public testing::Test {
protected:
    Translation() {
        open_stores(dir_);
        start_engine();
        add(DEV);
    }

    TRANS_WORLD_S& world_ = trans_world();
    TempDir dir_;
};
