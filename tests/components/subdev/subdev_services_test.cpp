#include <future>
#include <thread>

#include "components/subdev/subdev_world.h"
#include "eventually.h"
#include "gw_cntl/rori_iot_config.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_time.h"
#include "subdev/services/gw_debug_log.h"
#include "subdev/services/gw_msg_queue.h"
#include "subdev/services/notify_handle.h"
#include "subdev/services/subdev_data_cache.h"
#include "subdev/services/subdev_meta.h"
#include "subdev/subdev_ext_api.h"
#include "subdev/subdev_worker.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST(NotifyHandle, EndsEachWaitOnce) {
    clock_stop();
    NOTIFY_HANDLE handle;
    ASSERT_EQ(create_notify_handle(handle), 0);
    const auto wait = [&](uint32_t timeout_ms) {
        const auto tell = [](int status, int code) { note(std::to_string(status * 100 + code)); };
        ASSERT_EQ(register_notify_handle(handle, tell, timeout_ms), 0);
    };
    wait(500);
    EXPECT_EQ(notify_handle_error(handle, 7), 0);
    EXPECT_EQ(notify_handle_finish(handle), OPRT_COM_ERROR);
    wait(100);
    wait(1000);
    clock_pass(900);
    EXPECT_THAT(take_notes(), ElementsAre("107"));
    clock_pass(100);
    EXPECT_EQ(notify_handle_finish(handle), OPRT_COM_ERROR);
    EXPECT_THAT(take_notes(), ElementsAre("200"));

    for (int i = 0; i < 50; ++i) {
        wait(1);
        std::jthread([&, timer = std::jthread([] { clock_pass(1); })] {
            (void)notify_handle_finish(handle);
        }).join();
        ASSERT_EQ(take_notes().size(), 1U);
    }
}

TEST_F(Subdev, TheDataCacheKeepsOrderAndLimits) {
    const auto open = [](const char* id) {
        gw_subdev_data_cache_set_stat(3, id, SUBDEV_CACHE_OPEN);
    };
    const auto add = [](const char* id, int data) {
        return gw_subdev_data_cache_add(3, id, bytes_of("k"), data);
    };
    ASSERT_EQ(gw_subdev_data_cache_init(), 0);
    std::vector<int64_t> times_ms;
    gw_subdev_data_cache_reg_cb(3, {2, 3, 300},
                                [&](std::string_view id, auto key, auto& data, int64_t) {
                                    times_ms.push_back(plat_now_ms());
                                    note(std::string(id.substr(21)) + std::string(text_of(key)) +
                                         std::to_string(std::any_cast<int>(data)));
                                });
    const char *a = "012345678901234567890a", *b = "012345678901234567890b", *c = "c";
    EXPECT_EQ(add(a, 1), OPRT_COM_ERROR);
    for (const char* id : {a, b, c}) open(id);
    EXPECT_EQ(add(c, 1), OPRT_COM_ERROR);
    EXPECT_EQ(add(a, 1) + add(b, 9) + add(a, 2) + add(a, 3), 0);
    EXPECT_EQ(add(a, 4), OPRT_COM_ERROR);

    ASSERT_EQ(uni_time_set(2'000'000'000, true), 0);
    pass(280'000, 5000);
    gw_subdev_data_cache_set_stat(3, a, SUBDEV_CACHE_DELIVER);
    EXPECT_EQ(add(b, 9), 0);
    TEXTS delivered;
    ASSERT_TRUE(clock_pass_until(
        [&] {
            std::ranges::move(take_notes(), std::back_inserter(delivered));
            return delivered.size() == 3;
        },
        10));
    EXPECT_THAT(delivered, ElementsAre("ak1", "ak2", "ak3"));
    EXPECT_GE(times_ms[2] - times_ms[0], 200);

    pass(25'000, 5000);
    EXPECT_EQ(add(b, 9), OPRT_COM_ERROR) << "expired";
    open(c);
    gw_subdev_data_cache_set_stat(3, c, SUBDEV_CACHE_DROP);
    EXPECT_EQ(add(c, 1), OPRT_COM_ERROR);
}

TEST_F(Subdev, TheDelayQueueHoldsUpNobodyElse) {
    ASSERT_EQ(normal_queue_init(), 0);
    const auto released = std::make_shared<std::promise<void>>();
    uint16_t id = 0;
    const auto take = [wait = released->get_future().share()](MESSAGE_S& message) {
        wait.wait();
        note(std::string(text_of(std::any_cast<std::vector<uint8_t>&>(message.data))));
    };
    ASSERT_EQ(gw_msg_queue_reg_msgcb(take, id), 0);
    ASSERT_EQ(gw_msg_queue_post_msg(id, bytes_of(std::string("report"))), 0);
    settle();
    released->set_value();
    EXPECT_TRUE(eventually([] { return take_notes() == TEXTS{"report"}; }));
}

TEST_F(Subdev, AWorkerAsksOnceMoreWhenItsTurnHasCome) {
    std::promise<void> released;
    ASSERT_EQ(subdev_base_temp_add([until = released.get_future().share()] { until.wait(); }), 0);
    std::atomic<int> asked = 0, passes = 0;
    std::atomic<bool> cloud_is_away = false;
    const auto wait = [&]() -> CLOUD_DELAY {
        const bool put_off = cloud_is_away;
        ++asked;
        return put_off ? CLOUD_DELAY(1000) : std::nullopt;
    };
    // Never destroyed: its timer may still be in use.
    auto* worker = new SubdevWorker(wait, [&]() -> CLOUD_DELAY { return ++passes, std::nullopt; });
    ASSERT_EQ(worker->start(1), 0);
    clock_pass(1);
    ASSERT_TRUE(eventually([&] { return asked == 1; }));
    cloud_is_away = true;
    released.set_value();
    ASSERT_TRUE(eventually([&] { return asked == 2; }));
    EXPECT_EQ(passes, 0);
    cloud_is_away = false;
    EXPECT_TRUE(clock_pass_until([&] { return passes == 1; }, 1000));
}

TEST_F(Subdev, MetasAndDebugTextsAreEscaped) {
    const TEXTS ids = {"d1", "d2"};
    EXPECT_EQ(gw_http_report_sdk_version_meta(ids, "1.2"), 0);
    EXPECT_EQ(gw_http_report_subdev_meta(ids, R"({\"main_network_sdk_full_version\":\"1.2\"})"), 0);
    EXPECT_EQ(gw_http_report_subdev_meta(TEXTS(9, "d"), "{}"), OPRT_INVALID_PARM);
    EXPECT_EQ(gw_http_report_sdk_version_meta(TEXTS{"d"}, "a\"b"), 0);
    const std::string body =
        R"({"metas":"{\"main_network_sdk_full_version\":\"1.2\"}", "nodeIds":"[\"d1\",\"d2\"]"})";
    EXPECT_THAT(take_requests("rori.device.meta.sub.save"),
                ElementsAre(body, body, testing::HasSubstr(R"(\"a\\\"b\")")));

    const auto upload = [](const cJSON* data) {
        return gw_debug_log_upload(json_string(data, "text"));
    };
    const auto ask = [](const std::string& name, const std::string& text) {
        return deliver_request(R"({"reqType":"gwDebugLog","data":{"logType":")" + name +
                               R"(","text":)" + json_quoted(text) + "}}");
    };
    ASSERT_EQ(gw_debug_log_reg_handler("net", upload), 0);
    EXPECT_EQ(gw_debug_log_reg_handler("net", upload), -4);
    EXPECT_EQ(ask("other", "x"), OPRT_NOT_FOUND);
    EXPECT_EQ(ask("net", std::string(1025, 'x')), OPRT_INVALID_PARM);
    EXPECT_EQ(ask("net", "say \"a\"\n"), 0);
    EXPECT_THAT(take_requests("rori.device.debug.log.v2"),
                ElementsAre(R"({"type":"gw_debug_log","data":"say \"a\"\n"})"));
}

TEST(SubdevExt, FlagsAndHelpers) {
    const TempDir dir;
    const std::string config = R"({"storage_path":)" + json_quoted(dir / "sub") + '}';
    ASSERT_EQ(rori_set_config(JSON_PTR(cJSON_Parse(config.c_str())).get()), 0);
    std::filesystem::create_directory(dir / "sub");
    EXPECT_EQ(rori_iot_ext_engr_dev_flag_create(true), 0);
    EXPECT_TRUE(std::filesystem::exists(dir / "sub/engineer_dev_flag.ini"));
    EXPECT_TRUE(rori_iot_ext_engr_dev_flag_exist() && !rori_iot_ext_normal_dev_flag_exist());
    EXPECT_EQ(rori_iot_ext_engr_dev_flag_create(false), 0);
    EXPECT_FALSE(rori_iot_ext_engr_dev_flag_exist());

    EXPECT_EQ(rori_iot_ext_exec_cmd(TEXTS{"touch", dir / "a;b c"}), 0);
    EXPECT_TRUE(std::filesystem::exists(dir / "a;b c"));
    EXPECT_EQ(rori_iot_ext_exec_cmd(TEXTS{"false"}), 1);

    std::string hex = "a1b2c3";
    EXPECT_EQ(rori_iot_ext_hex_str_reverse(hex), 6);
    EXPECT_EQ(hex, "c3b2a1");
}
