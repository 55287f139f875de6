// A gateway with real stores, registry, groups and host files, between a cloud and a
// radio that the test plays. The clock stands still; whoever sleeps moves it.
#pragma once

#include <gmock/gmock.h>

#include <map>
#include <mutex>

#include "gateway_replacement/archive/backup_file.h"
#include "gateway_replacement/states.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tests/eventually.h"
#include "tests/one_life.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

constexpr char KEY[] = "0123456789abcdef";
constexpr char LAMP[] = "a001000000000001";
constexpr char LOCK[] = "a002000000000002";
constexpr char NEW_LAMP[] = "a003000000000003";
constexpr char LOCK_KEY[] = "00112233445566778899AABBCCDDEEFF";
constexpr uint32_t LAMP_UDDD = 0x02600200, LOCK_UDDD = 0x8FD00900;
constexpr uint16_t OWN_PAN = 0x1111, OTHER_PAN = 0x2222;

constexpr char PLACE[] = "rori.device.oss.upload.filepath.get";
constexpr char SAVE[] = "rori.device.oss.filepath.save";
constexpr char SOURCE[] = "rori.device.transfer.gw.filepath.get";
constexpr char INITED[] = "rori.device.transfer.gw.inited";
constexpr char RECOVERED[] = "rori.device.recover.status.report";
constexpr char LIST[] = "rori.device.sub.list";
constexpr char DETAILS[] = "rori.device.sub.detail.batch.get";
constexpr char SCHEMA[] = "rori.device.schema.get";
constexpr char STEP_DONE[] = "rori.device.transfer.sub.device.report";

using TEXTS = std::vector<std::string>;
using FILES = std::map<std::string, std::string>;

struct WORLD_S {
    // The cloud.
    bool online = true;
    std::map<std::string, std::string> answers = {};  // in the place of the usual one, by API
    std::map<std::string, int> failures = {};         // so many more requests fail
    std::map<std::string, TEXTS> requests = {};       // their bodies
    std::string download = {};
    int put_status = 200;
    TEXTS puts = {};
    std::function<void()> during_put = {};
    TEXTS listed = {};
    std::string omitted = {};  // from the details

    // The radio.
    std::string version = "1.0.10";
    bool takes_over = true;
    TAL_ZG_NWK_DATA_S network = {};
    TEXTS group_calls = {};
    std::string failing_group = {};

    int restarts = 0;
};

// `world()->online = false`, with the lock held for that statement.
class WorldAccess final {
public:
    WorldAccess();
    WORLD_S* operator->() const;

private:
    std::unique_lock<std::recursive_mutex> lock_;
};
inline WorldAccess world() {
    return {};
}

TEXTS requests_to(const char* api);
int cloud_sends(const std::string& type, const std::string& members);  // the handler's result
bool pass_until(const std::function<bool()>& ready);                   // second by second
bool wait_restart();
void settle_backup_lane();

void add_device(const std::string& id, uint32_t uddd = LAMP_UDDD);  // bound
TEXTS members_of(uint16_t group);

TAL_ZG_DEVICE_TABLE_S table_entry(const std::string& id, uint8_t endpoint = 1);
TAL_ZG_IAS_TABLE_S zone_entry(const std::string& id, uint8_t zone);
std::string device_list_of(const TEXTS& ids);  // LOCK has its key
ARCHIVE other_home();                          // a backup with LAMP and LOCK, on OTHER_PAN
ARCHIVE with(ARCHIVE archive, const std::string& name, std::optional<std::string> bytes);
std::string sealed(const ARCHIVE& archive, std::optional<FLT_RPL_META_DATA_S> meta = {{0, 1}});

// Its folder begins with a network of its own, OWN_PAN, and one entry in each table.
class Replacement : public testing::Test {
protected:
    Replacement();

    void start();  // as `master` does
    // One run of the program, in a process of its own. False: the power was cut.
    bool life(const std::function<void()>& work);
    FILES files() const;  // all but the stores

    // Each up to its restart.
    void stage_1(const ARCHIVE& backup = other_home());
    void stage_2(const TEXTS& listed = {LAMP, LOCK});

    TempDir dir_;
};

// A job's step; returns when it has ended. `more` stands before the usual members, so it wins.
void job_step(const std::string& event, int job_id = 7, const std::string& more = "");
std::string last_result();  // "eventResult" of the last report, which is forgotten; "-": none
