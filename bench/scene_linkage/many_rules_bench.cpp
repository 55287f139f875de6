// What 500 rules on other devices cost against 10: at the start, and on the way from a
// report to its command, also while a full sync replaces them all.
#include "bench/measuring.h"
#include "bench/round_trips.h"
#include "components/scene_linkage/rule_world.h"
#include "runtime/tal_log.h"
#include "scene_linkage/cloud/rule_sync.h"
#include "scene_linkage/store/rule_storage.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "test_clock.h"

namespace {

// The hall rule keeps its modification time while the others take the version. After a new version
// they count as changed and the hall rule doesn't. A count of 10 means hall and r1 to r9.
void fill_cloud(int count, int version) {
    auto& rules = world.rules[LINKAGE_OWN];
    const std::string time = "'gmtModified':" + std::to_string(version);
    rules["hall"] =
        rule("hall", {when("a", "'$dp1','==',true", "'trigger':1")}, {LIGHT_ON}, "'gmtModified':1");
    for (int i = 1; i < count; ++i) {
        const std::string id = 'r' + std::to_string(i);
        rules[id] = rule(id, {when("dev-" + id, "'$dp1','==',true")}, {LIGHT_ON}, time);
    }
}

double report_to_command(int) {
    clock_pass(6000);  // past flow control
    const double ms = ms_of([] { report("a", "{'1':true}"); });
    // The other rules wait for devices that don't report here, so exactly one command is due,
    // however many rules there are.
    if (commands().size() != 1) bench_fail("no command");
    return ms;
}

void measure_with(int count, const std::string& folder) {
    open_stores(folder);
    (void)tal_log_set_level(LOG_LEVEL_WARN);
    store_fault_set(0, STORE_FAULT_E::fail);
    const double start_ms = ms_of([&] { boot(folder); });
    (void)rcd_db_save_all();
    // The count is read after the save, so it includes writes that the start left pending, while
    // the time covers the start alone.
    std::printf("%d rules: start %.1f ms, %d changes of the disk\n", count, start_ms,
                store_fault_count());
    measure_ms("  report to command", report_to_command);

    int version = 1;
    test_cloud().connected = true;
    // Each request for the list raises the version and asks for another sync, so a new one follows
    // for as long as the process lives. The rules are filled before the list is written, so both
    // name the same version.
    world.answers["rule.list"] = [&](ANSWER_S) {
        fill_cloud(count, ++version);
        (void)scene_linkage_update_from_server(LINKAGE_OWN, 1);  // and so on
        std::string list = "[{'ruleId':'hall','gmtModified':1}";
        for (int i = 1; i < count; ++i)
            list += ",{'ruleId':'r" + std::to_string(i) +
                    "','gmtModified':" + std::to_string(version) + '}';
        return ANSWER_S{list + ']'};
    };
    (void)scene_linkage_update_from_server(LINKAGE_OWN, 1);
    measure_ms("  ... during a full sync", report_to_command);
    std::fflush(stdout);
    // Leaves without destructors, which the running sync could still need, and without flushing,
    // hence the fflush before it.
    _exit(0);  // the sync is still at it
}

}  // namespace

int main() {
    for (const int count : {10, 500}) {
        const TempDir dir;
        // The first life leaves the rules on disk and the second starts from them. The second ends
        // in _exit, so a life has to be a process of its own for the loop to reach 500.
        one_life([&] {
            boot(dir.path());
            fill_cloud(count, 1);
            for (const auto& [id, text] : world.rules[LINKAGE_OWN])
                (void)scene_linkage_storage_write(LINKAGE_OWN, id, text);
            if (scene_linkage_storage_save(LINKAGE_OWN) != 0) bench_fail("not stored");
        });
        one_life([&] { measure_with(count, dir.path()); });
    }
}
