#include "wifi_provisioning/svc_netcfg_qrcode.h"

#include <gmock/gmock.h>

#include <atomic>
#include <future>

#include "components/svc_rori_cloud/test_gateway.h"
#include "network_link/network_link.h"
#include "tests/eventually.h"
#include "tests/test_clock.h"

namespace {

class QrCode : public TestGateway {
protected:
    void SetUp() override {
        clock_set_rate(CLOCK_FAST);
        TestGateway::SetUp();
        GW_IOT_CBS_S cbs;
        cbs.short_url_cb = [this](std::string_view json) {
            const std::lock_guard lock(mtx_);
            shown_ = json;
        };
        set_gw_iot_cbs(cbs);
        ty_subscribe_event("link.activate", "test", [this](void* data) {
            const auto* info = static_cast<const LINK_ACTIVATE_S*>(data);
            if (info->stage != LINK_ACTIVATE_START) return 0;
            tokens_.add();
            tal_workq_schedule(WORKQ_SYSTEM, [this, token = *info->data] { end(token); });
            return 0;
        });
    }

    void TearDown() override {
        set_gw_iot_cbs({});
        tell(LINK_ACTIVATE_DONE);
        TestGateway::TearDown();
    }

    static void tell(uint8_t stage) {
        LINK_ACTIVATE_S result;
        result.stage = stage;
        ty_publish_event("link.activate", &result);
    }

    // The device OS of this test: it activates only once it may. The cloud may
    // deliver a token twice.
    void end(const std::string& token) {
        if (activated_.count() > 0) return;
        const bool done = may_activate_ && activate(token) == 0;
        tell(done ? LINK_ACTIVATE_DONE : LINK_ACTIVATE_FAILED);
        if (done) activated_.add();
    }

    bool shows_code(bool wanted) {
        return eventually([&] {
            const std::lock_guard lock(mtx_);
            return wanted ? shown_.find(TEST_UUID) != std::string::npos : shown_.empty();
        });
    }

    std::mutex mtx_;
    std::string shown_;
    Counter tokens_;
    std::atomic<bool> may_activate_ = false;
};

TEST_F(QrCode, ShowsTheCodeWhileItsConnectionIsUp) {
    test_link_set(false);
    ASSERT_EQ(cloud_.answer("rori.device.qrcode.info.get", "{}"), 0);
    svc_netcfg_qrcode_set_app_id("app7");
    ASSERT_EQ(svc_netcfg_qrcode_start(), 0);
    EXPECT_FALSE(cloud_.wait_request("rori.device.qrcode.info.get", 300)) << "without a link";

    test_link_set(true);
    const JSON_PTR request = cloud_.wait_request("rori.device.qrcode.info.get", 60'000);
    EXPECT_EQ(json_string(request.get(), "appId"), "app7");
    EXPECT_TRUE(cloud_.wait_request("rori.device.qrcode.info.get", 60'000)) << "it had no URL";
    ASSERT_EQ(cloud_.answer("rori.device.qrcode.info.get", ""), 0);
    EXPECT_TRUE(shows_code(true));

    cloud_.broker_stop();
    EXPECT_TRUE(shows_code(false));
    ASSERT_EQ(cloud_.broker_restart(), 0);
    EXPECT_TRUE(shows_code(true));
}

TEST_F(QrCode, ListensForTokensUntilOneBindsTheGateway) {
    cloud_.stop();  // a power cut hit the router too
    std::promise<void> failed;
    tal_log_add_output_term("test", [&, first = true](std::string_view line) mutable {
        if (line.find("start config failed") != line.npos && std::exchange(first, false))
            failed.set_value();
    });
    ASSERT_EQ(svc_netcfg_qrcode_start(), 0);
    failed.get_future().wait();
    tal_log_del_output_term("test");
    ASSERT_EQ(cloud_.start(dir_ / "cloud"), 0);

    EXPECT_TRUE(eventually([&] { return cloud_.bind("", 100) != 0 && tokens_.count() > 0; }));
    may_activate_ = true;
    EXPECT_EQ(cloud_.bind("", 60'000), 0);
    EXPECT_TRUE(activated_.wait(1));
    EXPECT_TRUE(eventually([] { return rori_svc_mqtt_direct_is_connected() == 0; }));
}

}  // namespace
