// What the size of a file costs a translation, and what the engine costs a device
// that it doesn't serve. The two of each pair take turns, so that load hits both.
#include <algorithm>
#include <chrono>
#include <cstdio>

#include "bench/measuring.h"
#include "components/smart_frame/engine_world.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "dp_engine/zigbee/report.h"
#include "rori_z3/frames/entry.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/report/dp_report.h"
#include "smart_frame/dp_report.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tests/temp_dir.h"
#include "tools/cloud/mister_file.h"

namespace {

using Clock = std::chrono::steady_clock;

// `work` gives the time that it took.
void compare(const char* what, const char* against,
             const std::function<Clock::duration(bool)>& work) {
    // Odd, so that the sorted times have one middle element, at index 2000.
    constexpr size_t ROUNDS = 4001;
    std::vector<Clock::duration> times[2];
    // Even rounds measure the plain case, odd ones the one of interest, 8002 calls in all.
    // times[0] gets the results of work(false), times[1] those of work(true).
    for (size_t round = 0; round < 2 * ROUNDS; ++round) times[round % 2].push_back(work(round % 2));
    // Sorts in place, so it may run only after the last round. Asking twice for the same side just
    // sorts a sorted list again.
    const auto median_us = [&](bool which) {
        std::ranges::sort(times[which]);
        return std::chrono::duration<double, std::micro>(times[which][ROUNDS / 2]).count();
    };
    std::printf("%-36s %8.2f us, %.2f times %s\n", what, median_us(true),
                median_us(true) / median_us(false), against);
}

// The mister's, with more rules in front until each direction has 100.
std::string large_file() {
    // Adds 97 rules with "Direct" 1 and 96 with 2. DPIDs run from 5 to 101, then from 5 to 100,
    // and SIDs from 1 to 193. Each rule ends with a comma, so the list that they are put in front
    // of must not be empty, and the first '[' of the text must be the one that opens it.
    std::string rules;
    for (int n = 0; n < 97 + 96; ++n)
        rules += R"({"DP":{"DPType":1,"MType":1,"MName":1,"DPID":)" + std::to_string(5 + n % 97) +
                 R"(},"Cluster":{"EPID":1,"CID":8,"SType":2,"Act":4,"MType":1,"MName":1,)" +
                 R"("MFmt":"[{\"T\":4,\"L\":1,\"F\":1}]","SID":)" + std::to_string(1 + n) +
                 R"(},"Direct":)" + (n < 97 ? "1}," : "2},");
    std::string text = MISTER_FILE;
    return text.insert(text.find('[') + 1, rules);
}

// Both files stay in the engine under their own keys while the pairs run, so a round differs from
// the next only in the key that it asks for.
void measure_file_size() {
    need(transition_eng_file_insert_buf(MISTER_FILE, "small") == 0 &&
             transition_eng_file_insert_buf(large_file(), "large") == 0,
         "the files");
    const auto timed = [](auto translate) {
        // The time includes the search for the file by its key, as well as the translation itself.
        return [translate](bool is_large) {
            const Clock::time_point begin = Clock::now();
            const TRANS_FILE_PTR file =
                transition_file_map_find_by_file_key(is_large ? "large" : "small");
            need(translate(*file) == 0, "a translation");
            return Clock::now() - begin;
        };
    };
    // DP 2 is below the DPIDs of the added rules, which begin at 5, so none of those is for it.
    compare("one DP down, 100 rules", "that of 3", timed([](const MATTER_DP_T& file) {
                MATTER_FRAMES frames;
                return transition_eng_obj_dp_to_frame(file, {.dps = {dp_make(2, PROP_VALUE, 500)}},
                                                      frames);
            }));
    // The added rules share endpoint 1 and cluster 8 with this frame, but their SIDs begin at 1
    // and the attribute here is 0.
    compare("one DP up, 100 rules", "that of 4", timed([](const MATTER_DP_T& file) {
                const MATTER_FRAME_T frame = {
                    .cid = 8, .ep = 1, .subTp = MT_ATTRIBUTE, .attrs = {{0, 0, {{127}}}}};
                TRANS_DPS_S dps;
                return transition_eng_frame_to_dp(file, {&frame, 1}, dps);
            }));
    // The next measurement counts on having its own 100 files and no others.
    transition_eng_file_clear();
}

// Set before each report by measure_plain_lamp and read by rori_z3_lua_data_report, which this
// program defines itself.
bool has_engine = false;

// Times a report from its entry as a radio frame to the callback registered here, which notes the
// moment in `hooked`. The stores, the lamp and the 100 files are the same for both sides; just
// has_engine changes.
void measure_plain_lamp() {
    constexpr char ID[] = "a001000000000001";
    // Static, so that the callback can set it without a capture.
    static Clock::time_point hooked;
    const TempDir dir;
    need(ws_db_init(dir.path()) == 0 && rcd_db_init(dir.path()) == 0 && subdev_core_init() == 0,
         "the stores");
    world().keep_texts = false;
    // Answers each publish at once with success, so that none stays open.
    world().on_publish = [](std::string_view, const std::function<void(int)>& done) { done(0); };
    world_start("");
    sf_regist_dp_rept_cb(
        {.dp_rept_post_cb = [](int, const SF_DP_REPT_S&) { return hooked = Clock::now(), 0; }});
    const auto cntl = world_add(ID, R"([{"id":1,"mode":"rw","property":{"type":"bool"}}])");
    const DEV_IF_S lamp = {.id = ID,
                           .tp = 3,
                           .s_id = "homelight0000001",
                           .pk = "homelight0000001",
                           .uddd = 0x02600200};
    need(subdev_core_create_bind_node(lamp, cntl) == 0, "the lamp");
    rori_z3_set_started(1);
    need(tal_log_set_level(LOG_LEVEL_ERR) == 0, "the log");
    // The product parts of the keys run from homelight0000100 to homelight0000199, and the lamp's
    // is homelight0000001, so no file is for it.
    for (int n = 100; n < 200; ++n)
        need(transition_eng_file_insert_buf(MISTER_FILE,
                                            "homelight0000" + std::to_string(n) + "_s_3") == 0,
             "a file");

    uint8_t on = 0;
    compare("a plain lamp's report, 100 files", "that without an engine", [&](bool with) {
        has_engine = with;
        cntl->find(1)->short_rule = {};  // it would allow 200 reports a minute
        // Made before the clock starts, and with the value flipped each time, so that no report
        // repeats the one before.
        TY_APS_FRAME_S frame =
            rori_z3_frame_to(*rori_z3_eui64_of(ID), 6, Z3_CMD_GLOBAL, 0x0A, {0, 0, 0x10, on ^= 1});
        const Clock::time_point begin = Clock::now();
        rori_z3_dev_data_report(frame);
        // An older stamp would be before `begin`, so this holds only if the callback ran during
        // this very call.
        need(hooked > begin, "the report");
        return hooked - begin;
    });
}

}  // namespace

// With -1 the frame is left to the caller, as if no engine were there. The check in
// measure_plain_lamp demands that the lamp's report arrives either way.
int rori_z3_lua_data_report(TY_APS_FRAME_S& frame) {
    return has_engine ? gw_zigbee_data_report(frame) : -1;
}

int rori_iot_fresh_dev_hb(std::string_view) {
    return 0;
}

int main() {
    measure_file_size();
    measure_plain_lamp();
}
