// A gateway in the test's own process, beside its stand-in cloud: it does what
// the device OS and the data points do in the real one.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/mqtt_direct.h"
#include "tests/temp_dir.h"
#include "tests/test_link.h"
#include "tools/cloud/stand_in_cloud.h"

constexpr const char* TEST_UUID = "rori0123456789ab";
constexpr const char* TEST_AUTH_KEY = "0123456789abcdef0123456789abcdef";

// Counts, and waits for a count.
class Counter final {
public:
    void add() {
        const std::lock_guard lock(mtx_);
        count_++;
        changed_.notify_all();  // with the lock: the one who waits may end the counter
    }
    int count() const {
        const std::lock_guard lock(mtx_);
        return count_;
    }
    bool wait(int wanted, int timeout_ms = 60'000) {
        std::unique_lock lock(mtx_);
        return changed_.wait_for(lock, std::chrono::milliseconds(timeout_ms),
                                 [&] { return count_ >= wanted; });
    }

private:
    mutable std::mutex mtx_;
    std::condition_variable changed_;
    int count_ = 0;
};

class TestGateway : public testing::Test {
protected:
    void SetUp() override {
        (void)tal_log_create_manage_and_init(LOG_LEVEL_INFO, 1024, tkl_log_output);
        ASSERT_EQ(cloud_.start(dir_ / "cloud"), 0);
        ASSERT_EQ(cloud_.add(TEST_UUID, TEST_AUTH_KEY, "testpid"), 0);

        const std::string store = dir_ / "gw/";
        std::filesystem::create_directory(store);
        const std::string text =
            R"({"storage_path":")" + store + R"(","rori":{"cloud":)" + cloud_.config() + "}}";
        const JSON_PTR config(cJSON_Parse(text.c_str()));
        ASSERT_EQ(rori_set_config(config.get()), 0);
        ASSERT_EQ(ws_db_init(store), 0);
        ASSERT_EQ(gw_cntl_update([](GW_CNTL_S& gw) {
                      gw.is_init = true;
                      gw.ext_stat = GW_EXT_NORMAL;
                      gw.gw_bi.uuid = TEST_UUID;
                      gw.gw_bi.auth_key = TEST_AUTH_KEY;
                      gw.gw_if.pk = "testpid";
                      gw.gw_if.pv = "2.3";
                      gw.gw_if.lpv = "3.5";
                      gw.gw_if.swv = "1.0.0";
                      return 0;
                  }),
                  0);
        test_link_set(true);
        ASSERT_EQ(rori_tls_init({}), 0);
        ASSERT_EQ(mqc_app_init(), 0);
        ty_subscribe_event("mqtt.con", "test", [this](void*) {
            EXPECT_EQ(get_mqc_conn_stat(), 1);
            connects_.add();
            return 0;
        });
        ty_subscribe_event("mqtt.disc", "test", [this](void*) {
            EXPECT_EQ(get_mqc_conn_stat(), 0);
            disconnects_.add();
            return 0;
        });
    }

    // The gateway's threads go on until the process ends, so the test ends
    // them from its side: no cloud, no events.
    void TearDown() override {
        ty_unsubscribe_event("mqtt.con", "test");
        ty_unsubscribe_event("mqtt.disc", "test");
        mqc_app_quit();
        rori_svc_mqtt_direct_stop();
        cloud_.stop();
        Counter last;  // a token that came twice may still be at work
        tal_workq_schedule(WORKQ_SYSTEM, [&] { last.add(); });
        EXPECT_TRUE(last.wait(1));
    }

    // Joins the home: waits for the token, activates and connects.
    void join() {
        ASSERT_EQ(rori_svc_mqtt_direct_reg_cb([this](std::string_view text) {
                      tal_workq_schedule(WORKQ_SYSTEM, [this, token = std::string(text)] {
                          if (activated_.count() == 0 && activate(token) == 0) activated_.add();
                      });
                  }),
                  0);
        ASSERT_EQ(rori_svc_mqtt_direct_start(), 0);
        ASSERT_EQ(cloud_.bind(), 0);
        ASSERT_TRUE(activated_.wait(1));
        rori_svc_mqtt_direct_stop();
        ASSERT_EQ(mqc_app_start(), 0);
        ASSERT_TRUE(connects_.wait(1));
    }

    static int activate(const std::string& token) {
        int ret =
            rori_devos_set_token_region(token.substr(2, 8), token.substr(0, 2), token.substr(10));
        if (ret == 0) ret = http_iot_dns_get_cloud_url();
        JSON_PTR answer;
        if (ret == 0) ret = http_gw_active(answer);
        if (ret != 0) return ret;
        return gw_cntl_update(
            [&](GW_CNTL_S& gw) {
                gw.gw_if.id = json_string(answer.get(), "devId");
                gw.gw_ai.key = json_string(answer.get(), "secKey");
                gw.gw_ai.lckey = json_string(answer.get(), "localKey");
                gw.gw_wsm.stat = GW_STAT_ACTIVE;
                return 0;
            },
            GW_STORE_AI | GW_STORE_DI | GW_STORE_WSM);
    }

    // Does each command and reports it.
    void serve_commands() {
        iot_mqc_app_register_cb(5, [this](cJSON* message) {
            const JSON_PTR dps(
                cJSON_DetachItemFromObject(cJSON_GetObjectItem(message, "data"), "dps"));
            commands_.add();
            return mqc_prot_data_rept(4, R"({"dps":)" + json_text(dps) + "}", 1, 5);
        });
    }

    const TempDir dir_;
    StandInCloud cloud_;
    Counter connects_;
    Counter disconnects_;
    Counter activated_;
    Counter commands_;
};
