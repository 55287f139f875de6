// Everything at once: reports, commands, acknowledgements, syncs, phones asking
// for the state, new schemas, and a device that comes and goes.
#include <gtest/gtest.h>

#include <thread>

#include "components/smart_frame/engine_world.h"
#include "eventually.h"
#include "runtime/json_ptr.h"
#include "runtime/sw_timer.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_renew.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_sync.h"
#include "smart_frame/dp_value.h"

namespace {

constexpr int REPORTERS = 8;
constexpr int DPS = 4;
constexpr auto LEAST_DURATION = std::chrono::seconds(1);
constexpr int LEAST_MESSAGES = 100;

std::string schema() {
    std::string text = "[";
    for (int id = 1; id <= DPS; ++id) {
        text += id > 1 ? "," : "";
        text += R"({"mode":"rw","property":{"type":"value","min":0,"max":9999},"id":)";
        text += std::to_string(id) + "}";
    }
    return text + "]";
}

void report(const char* dev_id, int seed) {
    const OBJ_DP_S dps[] = {
        {.dpid = uint8_t(1 + seed % DPS), .type = PROP_VALUE, .value = {.dp_value = seed % 5000}},
        {.dpid = uint8_t(1 + (seed + 1) % DPS),
         .type = PROP_VALUE,
         .value = {.dp_value = seed % 99}},
    };
    if (seed % 50 == 0)
        dev_report_dp_stat_sync_extend(dev_id, dps, 1, true);
    else
        dev_report_dp_json_async(dev_id, dps);
}

// Whether a message about the lamp has the values that the model has now.
bool is_current(std::string_view json) {
    if (json.find(LAMP) == json.npos) return true;
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    const auto lamp = get_dev_cntl(LAMP);
    const std::lock_guard lock(lamp->mtx);
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, cJSON_GetObjectItem(root.get(), "dps"))
        if (lamp->find(dp_id_parse(dp->string))->prop.prop_value.value != dp->valueint)
            return false;
    return true;
}

void add_lamp(const std::shared_ptr<DEV_CNTL_S>& lamp) {
    const std::lock_guard lock(world().mtx);
    world().devices[LAMP] = lamp;
}

void renew_lamp() {
    std::shared_ptr<DEV_CNTL_S> renewed;
    gw_create_dev_cntl(LAMP, schema(), renewed);
    dp_renew(LAMP, *renewed, [&] { return add_lamp(renewed), 0; });
}

// Else an old value could stay in the cloud as the confirmed one.
TEST(DpRace, NoMessageLeavesWithAnOlderValueThanTheModel) {
    world_start(schema());
    for (DP_CNTL_S& dp : world_add(LAMP, schema())->dps)
        dp.short_rule = {};  // no value is held back

    std::atomic<int> late = 0, published = 0;
    world().on_publish = [&](std::string_view json, auto done) {
        if (!is_current(json)) ++late;
        ++published;
        const std::lock_guard lock(world().mtx);
        world().open.push_back(std::move(done));
    };

    std::atomic<bool> stop = false;
    std::vector<std::thread> threads;
    const auto repeat = [&](auto what) {
        threads.emplace_back([&stop, what] {
            for (int i = 1; !stop; ++i) what(i);
        });
    };
    for (int n = 0; n < REPORTERS; ++n)
        repeat([n](int i) { report(n % 4 == 3 ? "guest" : LAMP, i * REPORTERS + n); });
    repeat([](int i) {
        world_command(DP_CMD_MQ, R"({"cid":"a4c1380000000001","dps":{"1":)" +
                                     std::to_string(i % 100) + R"(,"2":null}})");
    });
    repeat([](int) { (void)sf_pack_local_obj_data(*get_dev_cntl(LAMP)); });
    repeat([](int) {
        renew_lamp();
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    });
    repeat([](int i) {
        world_ack(i % 10 == 0 ? -1 : 0);
        std::this_thread::sleep_for(std::chrono::microseconds(300));
    });
    repeat([](int) {
        hand_now_ms += 100;
        tal_sw_timer_get_num();  // wakes the timers
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    });
    repeat([](int) {
        world_add("guest", schema());
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        const std::lock_guard lock(world().mtx);
        world().devices.erase("guest");
    });
    std::this_thread::sleep_for(LEAST_DURATION);
    EXPECT_TRUE(eventually([&] { return published > LEAST_MESSAGES; }));
    stop = true;
    {
        // The acknowledgements go on until nobody waits for one.
        const std::jthread acks([](const std::stop_token& joined) {
            while (!joined.stop_requested()) {
                world_ack(0);
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
            }
        });
        for (auto& thread : threads) thread.join();
    }

    world_settle();
    world_ack(0);
    EXPECT_EQ(late, 0);
    for (const DP_CNTL_S& dp : get_dev_cntl(LAMP)->dps)
        EXPECT_NE(dp.pv_stat, PV_SENT) << "waits for nobody: " << int(dp.dp_desc.id);
}

}  // namespace
