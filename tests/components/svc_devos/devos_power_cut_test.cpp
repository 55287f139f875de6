// The power fails at every single change of the disk: the gateway must come
// back as a member of its home, as one whose home is being restored, or
// without a home, and never as a mixture.
#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "components/storage/store_test.h"
#include "components/svc_devos/devos_world.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

// The identity that the cloud knows the gateway by. Power cuts don't touch it.
std::string cloud_file;
std::string known_name() {
    std::string name;
    std::ifstream(cloud_file) >> name;
    return name;
}

// Under other product keys the gateway gets another identity, and the one that
// it had is void.
ANSWER_S cloud_binds(const std::string& api, const std::string& body) {
    const auto gw = get_gw_cntl();
    if (api == "rori.device.token.create") {
        const std::string name = known_name();
        if (gw->gw_if.id != "id" + name || gw->gw_ai.key != "sec" + name)
            return {.ret = OPRT_API_REFUSED};
        return {R"({"token":"newtoken"})"};
    }
    if (api == "rori.device.active")
        std::ofstream(cloud_file) << (body.find("product2") != std::string::npos ? "2" : "1");
    return {activation_answer(known_name())};
}

void go_online() {
    world.cloud = cloud_binds;
    bind("AYabcdefghprod");
    for (int second = 0; second < 20; ++second) {
        settle();
        if (rori_svc_devos_get_state() == DEVOS_STATE_ACTIVE) return;
        fire_timers();
    }
}

void lose_description() {
    go_online();
    ASSERT_EQ(wd_common_delete("gw_di"), 0);
}

// The cloud will answer with another id than the one that is left.
void lose_keys_of_old_id() {
    go_online();
    GW_DI di = get_gw_cntl()->gw_if;
    di.id = "id0";
    ASSERT_EQ(wd_gw_desc_if_write(di), 0);
    ASSERT_EQ(wd_common_delete("gw_ai"), 0);
}

// Everything belongs to one activation.
void expect_whole() {
    EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
    const auto gw = get_gw_cntl();
    ASSERT_EQ(gw->gw_if.id.substr(0, 2), "id");
    const std::string name = gw->gw_if.id.substr(2);
    EXPECT_EQ(gw->gw_ai.key, "sec" + name);
    EXPECT_EQ(gw->gw_ai.lckey, local_key(name));
    EXPECT_EQ(gw->gw_if.s_id, "schema" + name);
    EXPECT_TRUE(get_gw_dev_cntl());
}

// What the gateway is after a start without the cloud.
void check_identity(const std::string& folder, const DEVOS_INIT_PARAM_S& firmware) {
    boot(folder, firmware);
    const auto gw = get_gw_cntl();
    if (gw->gw_wsm.stat != GW_STAT_ACTIVE) {
        EXPECT_EQ(rori_svc_devos_get_state(), DEVOS_STATE_UNACTIVE);
        EXPECT_EQ(gw->gw_if.pk, firmware.product_key);
        EXPECT_FALSE(gw->is_stride);
        return;
    }
    if (gw->is_data_lost || gw->is_stride) {
        EXPECT_NE(rori_svc_devos_get_state(), DEVOS_STATE_ACTIVE);
        return;
    }
    expect_whole();
}

struct WORK_S {
    const char* what;
    std::function<void()> before;  // what happened to the store, from its first start on
    std::function<void()> cut;     // after the start
    const char* product;
    const char* version;
    int stat;  // in the end
};

void PrintTo(const WORK_S& work, std::ostream* out) {
    *out << work.what;
}

class PowerCut : public testing::TestWithParam<WORK_S> {};

TEST_P(PowerCut, LeavesAWholeIdentity) {
    const WORK_S& work = GetParam();
    const TempDir dir;
    const std::string home = dir / "home/";
    const std::string store = dir / "store/";
    DEVOS_INIT_PARAM_S firmware = this_firmware();
    firmware.product_key = work.product;
    firmware.sw_ver = work.version;
    std::filesystem::create_directory(home);
    cloud_file = dir / "cloud";
    std::ofstream(cloud_file) << "1";
    if (work.before)
        one_life([&] {
            boot(home);
            work.before();
        });

    const auto prepare = [&] {
        std::filesystem::remove_all(store);
        std::filesystem::copy(home, store);
        std::ofstream(cloud_file) << "1";
    };
    const auto cut = [&] {
        world.cloud = cloud_binds;
        boot(store, firmware);
        if (work.cut) work.cut();
        settle();
    };
    const auto check = [&](bool done) {
        one_life([&] {
            check_identity(store, firmware);
            if (done) {
                EXPECT_EQ(get_gw_active_stat(), work.stat);
            }
        });
        one_life([&] {  // and it can always get a home again
            world.cloud = cloud_binds;
            boot(store, firmware);
            if (rori_svc_devos_get_state() != DEVOS_STATE_ACTIVE) go_online();
            expect_whole();
            EXPECT_EQ(get_gw_dev_id(), "id" + known_name()) << "the cloud wouldn't let it in";
        });
    };
    cut_everywhere(prepare, cut, check);
}

// The reset ends the process as an application does, while a phone binds the
// gateway again and again.
TEST(ResetRace, LeavesAWholeIdentityWhoeverIsFirst) {
    const TempDir dir;
    const std::string store = dir / "store/";
    std::filesystem::create_directory(store);
    cloud_file = dir / "cloud";
    std::ofstream(cloud_file) << "1";
    for (int round = 0; round < 20; ++round) {
        SCOPED_TRACE(round);
        one_life([&] {
            boot(store);
            GW_IOT_CBS_S cbs = get_gw_cntl()->cbs;
            cbs.reset_cb = [](int) { _exit(0); };
            set_gw_iot_cbs(cbs);
            world.cloud = cloud_binds;
            std::thread phone([] {
                for (;;) bind("AYabcdefghprod");
            });
            std::this_thread::sleep_for(std::chrono::microseconds(300 * round));
            ASSERT_EQ(round % 2 ? gw_unregister({}) : gw_unactive({}), 0);
            phone.join();
        });
        one_life([&] { check_identity(store, this_firmware()); });
    }
}

INSTANTIATE_TEST_SUITE_P(
    , PowerCut,
    testing::Values(WORK_S{"FirstStart", {}, {}, "product1", "1.0.0", 0},
                    WORK_S{"Activation", [] {}, go_online, "product1", "1.0.0", 2},
                    WORK_S{"Restore", lose_description, {}, "product1", "1.0.0", 2},
                    WORK_S{"RestoreUnderANewId", lose_keys_of_old_id, {}, "product1", "1.0.0", 2},
                    WORK_S{"NewKeys", go_online, {}, "product2", "1.0.1", 2},
                    WORK_S{"OtherProduct", go_online, {}, "product2", "1.0.0", 0},
                    WORK_S{"Reset", go_online, [] { (void)gw_unregister({}); }, "product1", "1.0.0",
                           0}),
    [](const auto& test) { return test.param.what; });

}  // namespace
