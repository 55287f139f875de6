/*
 * Checks that provisioning by QR code keeps listening for tokens until one of them activates the
 * gateway, even if the cloud is away at first. The fixture plays the device OS: a start event
 * brings a token, a job on the system queue tries to activate with it, and the result is published
 * on the same event.
 */
#include <atomic>
#include <thread>

#include "components/svc_rori_cloud/test_gateway.h"
#include "network_link/network_link.h"
#include "svc_gw_base/needs.h"

namespace {

class Provisioning : public TestGateway {
protected:
    void SetUp() override {
        TestGateway::SetUp();
        ty_subscribe_event("link.activate", "test", [this](void* data) {
            const auto* info = static_cast<const LINK_ACTIVATE_S*>(data);
            // The results published by end arrive here too and must not be taken for new tokens.
            if (info->stage != LINK_ACTIVATE_START) return 0;
            tokens_.add();
            // The token is copied, since the job runs after the event's data may be gone.
            tal_workq_schedule(WORKQ_SYSTEM, [this, token = *info->data] { end(token); });
            return 0;
        });
    }

    // The device OS of this test: it activates only once it may. The cloud may
    // deliver a token twice.
    void end(const std::string& token) {
        if (activated_.count() > 0) return;
        const bool done = may_activate_ && activate(token) == 0;
        LINK_ACTIVATE_S result;
        result.stage = done ? LINK_ACTIVATE_DONE : LINK_ACTIVATE_FAILED;
        ty_publish_event("link.activate", &result);
        if (done) activated_.add();
    }

    Counter tokens_;
    std::atomic<bool> may_activate_ = false;
};

TEST_F(Provisioning, ListensForTokensUntilOneBindsTheGateway) {
    cloud_.stop();  // a power cut hit the router too
    ASSERT_EQ(svc_netcfg_qrcode_start(), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    ASSERT_EQ(cloud_.start(dir_ / "cloud"), 0);

    EXPECT_NE(cloud_.bind("", 6500), 0);
    // The token did arrive, so the bind failed because activation was refused.
    EXPECT_TRUE(tokens_.wait(1));
    may_activate_ = true;
    EXPECT_EQ(cloud_.bind(), 0);
    EXPECT_TRUE(activated_.wait(1));
    EXPECT_EQ(rori_svc_mqtt_direct_is_connected(), 0);
}

}  // namespace
