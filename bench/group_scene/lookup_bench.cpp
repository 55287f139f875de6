// That the lookups of light commands and of rules don't wait while another thread saves.
#include "bench/round_trips.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_sto.h"
#include "home_security/home_security.h"
#include "home_security/needs.h"
#include "runtime/tal_log.h"
#include "storage/rori_ws_db.h"
#include "tests/temp_dir.h"

namespace {

using namespace std::chrono_literals;

// With the sleep of 20 us after each call, one pass takes at least 0.4 s.
constexpr int CALLS = 20000;

// Sorts the single times and takes index 20000 * 99 / 100 = 19800, so 199 calls may be slower than
// the result. A rare wait for a lock shows here, where a mean would hide it.
double p99_ns(const std::function<void()>& call) {
    std::vector<double> times;
    for (int i = 0; i < CALLS; ++i) {
        const auto begin = std::chrono::steady_clock::now();
        call();
        times.push_back((std::chrono::steady_clock::now() - begin) / 1.0ns);
        std::this_thread::sleep_for(20us);  // so that the calls spread over many saves
    }
    std::ranges::sort(times);
    return times[CALLS * 99 / 100];
}

// Measures the same call twice, first alone and then while a second thread saves without a pause.
void beside(const char* what, const std::function<void()>& call,
            const std::function<int(int round)>& save) {
    const double idle_ns = p99_ns(call);
    int saves = 0;
    std::jthread saver([&](const std::stop_token& stop) {
        while (!stop.stop_requested())
            if (save(++saves) != 0) bench_fail("not saved");
    });
    const double busy_ns = p99_ns(call);
    // Assigning an empty thread asks the old one to stop and joins it. Only after that may
    // `saves`, a plain int, be read here.
    saver = {};
    std::printf("%-32s 99%%: %.0f ns, beside %d saves %.0f ns\n", what, idle_ns, saves, busy_ns);
}

}  // namespace

// Names the same two devices whatever the text is. The device looked up below, a003000000000003,
// is neither of them.
int secne_linkage_parse_alarm(std::string_view, std::vector<std::string>& dev_ids) {
    dev_ids = {"a001000000000001", "a002000000000002"};
    return 0;
}

int main() {
    const TempDir dir;
    if (tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024, [](std::string_view) {}) != 0 ||
        ws_db_init(dir.path()) != 0)
        bench_fail("no store");
    // Spreads 200 lamps over the 20 groups 10010, 10020 and so on to 10200, ten in each: lamp19
    // goes to 10010 + 19 * 10 = 10200.
    for (int i = 0; i < 200; ++i)
        group_add_store(std::to_string(10010 + i % 20 * 10), false, "lamp" + std::to_string(i));
    rori_iot_group_dev_add(10200, "LGT_LL");
    beside(
        "rori_iot_group_get_dev_list", [] { rori_iot_group_get_dev_list(10200); },
        [](int round) {
            // Rounds count from 1, so odd ones add the lamp and even ones remove it, and each save
            // has a change to write. The group looked up, 10200, is not the one that changes.
            const auto change = round % 2 ? group_add_store : group_scene_del_store;
            return change("10010", false, "one more") + group_scene_save_check();
        });

    rori_iot_home_security_set("1", "", R"({"1":0,"2":0})");
    // The mode was set to "1" just before, and round 1 sets "2", so each call changes it.
    beside(
        "home_security_is_ignore_device",
        [] { home_security_is_ignore_device("a003000000000003"); },
        [](int round) { return rori_iot_home_security_set(round % 2 ? "2" : "1", ""); });
}
