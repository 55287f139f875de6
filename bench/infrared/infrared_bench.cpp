// Composing an air conditioner's command, from a small library and from a large one.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "infrared/ctrl_ir.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/tal_log.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/mirror/store.h"
#include "temp_dir.h"

namespace {

// A size is the number of keys in a library and also names its file and its device, so the
// benchmark's arguments have to come from this list.
constexpr int SIZES[] = {20, 2000};

// Temperatures go in steps of two, so that a wish needs the search.
std::string library(int size) {
    // Mode changes fastest, then S, then W, and T rises once every 40 keys. Key 47 is
    // M2_T18_S1_W0: 47 % 5 = 2, 47 / 40 = 1 step above 16, 47 / 5 % 4 = 1 and 47 / 20 % 2 = 0. The
    // 20 keys of the small library all have T16 and W0.
    std::string keys;
    for (int i = 0; i < size; i++)
        keys += std::string(i ? "," : "") + R"({"key":"M)" + std::to_string(i % 5) + "_T" +
                std::to_string(16 + i / 40 * 2) + "_S" + std::to_string(i / 5 % 4) + "_W" +
                std::to_string(i / 20 % 2) +
                R"(","keyId":0,"weatherStudy":0,"compressPulse":"01%$0020A0B1C2D3@^"})";
    return R"({"head":"020ED800000000000500140014003C00961130","keyCodeList":[)" + keys + "]}";
}

bool start(const TempDir& dir) {
    (void)tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024, [](std::string_view) {});
    // The first step that gives a nonzero status ends the setup, and compose then reports an error
    // instead of a time.
    if (rori_base_event_init() || rcd_db_init(dir.path()) || rori_ctrl_storage_init()) return false;
    std::filesystem::create_directory(dir / "ir_code");
    for (const int size : SIZES) {
        const std::string id = std::to_string(size);
        put_file(dir / ("ir_code/" + id), library(size));
        ctrl_dev_put(id, "air", [](RORI_DEV_DATA_S& dev) {
            dev.ir_ctrl = {.is_ir = true, .category = std::string(TY_CTRL_IR_AIR)};
        });
    }
    return rori_ctrl_ir_init(dir.path()) == 0;
}

void compose(benchmark::State& state) {
    static const TempDir dir;
    // Both sizes share one setup, made on the first call and outside the timed loop.
    static const bool is_started = start(dir);
    const std::string id = std::to_string(state.range(0));
    // An odd temperature is in neither library, as the keys hold 16, 18, 20 and so on.
    const TY_CTRL_STD_DP_S wish = {"temp_set", PROP_VALUE, 23};
    std::string command;
    std::vector<std::string> keys;
    for (auto _ : state)
        if (!is_started ||
            rori_ctrl_ir_dp_composition(id, "gw", "b-v-1", {&wish, 1}, command, keys))
            state.SkipWithError("no command");
}
BENCHMARK(compose)->Arg(SIZES[0])->Arg(SIZES[1]);

}  // namespace
