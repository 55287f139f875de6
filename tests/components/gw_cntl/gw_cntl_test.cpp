#include "gw_cntl/gw_cntl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "tests/test_cloud.h"
#include "tests/test_link.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

// The store of this test: what was written last, in which order, and which
// record cannot be written.
std::vector<std::string> writes;
std::string broken;
GW_WSM stored_wsm;
GW_AI stored_ai;

static int write_record(const char* name) {
    if (broken == name) return -7;
    writes.emplace_back(name);
    return 0;
}
int wd_gw_base_if_write(const GW_BI&) {
    return write_record("gw_bi");
}
int wd_gw_desc_if_write(const GW_DI&) {
    return write_record("gw_di");
}
int wd_gw_actv_if_write(const GW_AI& ai) {
    stored_ai = ai;
    return write_record("gw_ai");
}
int wd_gw_wsm_write(const GW_WSM& wsm) {
    stored_wsm = wsm;
    return write_record("gw_wsm");
}

namespace {

void make_ready(const char* id) {
    const auto load = [&](GW_CNTL_S& cntl) {
        cntl.is_init = true;
        cntl.gw_if.id = id;
        return 0;
    };
    ASSERT_EQ(gw_cntl_update(load), 0);
}

TEST(GwCntl, ShowsAChangeOnlyWhenItIsStored) {
    const auto activate = [](GW_CNTL_S& cntl) {
        cntl.gw_ai.lckey = "secret";
        cntl.gw_wsm.stat = GW_STAT_ACTIVE;
        return 0;
    };
    const auto before = get_gw_cntl();
    broken = "gw_wsm";
    EXPECT_EQ(gw_cntl_update(activate, GW_STORE_AI | GW_STORE_WSM), -7);
    EXPECT_EQ(get_gw_active_stat(), GW_STAT_FACTORY);

    broken.clear();
    writes.clear();
    EXPECT_EQ(gw_cntl_update(activate, GW_STORE_WSM | GW_STORE_DI | GW_STORE_BI | GW_STORE_AI), 0);
    EXPECT_THAT(writes, ElementsAre("gw_ai", "gw_di", "gw_bi", "gw_wsm"));
    EXPECT_EQ(get_gw_bt_login_info(), "secret");
    EXPECT_EQ(get_gw_active_stat(), GW_STAT_ACTIVE);
    EXPECT_EQ(before->gw_wsm.stat, GW_STAT_FACTORY) << "a snapshot never changes";

    const auto refuse = [](GW_CNTL_S& cntl) {
        cntl.gw_wsm.stat = GW_STAT_FACTORY;
        return -5;
    };
    EXPECT_EQ(gw_cntl_update(refuse, GW_STORE_WSM), -5);
    EXPECT_EQ(get_gw_active_stat(), GW_STAT_ACTIVE);
}

// Writers of different members from several threads: none is lost, and the
// store ends with what the memory holds.
TEST(GwCntlRace, StoresNoOlderCopyOverANewerOne) {
    make_ready("gw1");
    constexpr int ROUNDS = 300;
    std::atomic<bool> done = false;
    std::thread reader([&] {
        while (!done) {
            const auto cntl = get_gw_cntl();
            EXPECT_EQ(cntl->gw_ai.key, cntl->gw_ai.lckey) << "half a change";
        }
    });
    std::vector<std::thread> writers;
    for (int member = 0; member < 3; ++member)
        writers.emplace_back([member] {
            for (int i = 1; i <= ROUNDS; ++i) {
                const std::string text = std::to_string(i);
                if (member == 0) (void)rori_devos_set_token_region(text, "", "");
                if (member == 1) (void)rori_devos_set_token_region("", "", text);
                if (member != 2) continue;
                const auto change = [&](GW_CNTL_S& cntl) {
                    cntl.gw_ai.key = cntl.gw_ai.lckey = text;
                    return 0;
                };
                (void)gw_cntl_update(change, GW_STORE_AI);
            }
        });
    for (auto& writer : writers) writer.join();
    done = true;
    reader.join();

    EXPECT_EQ(get_gw_cntl()->gw_wsm.token, "300");
    EXPECT_EQ(get_gw_cntl()->gw_wsm.reg_key, "300");
    EXPECT_EQ(get_gw_cntl()->gw_wsm, stored_wsm);
    EXPECT_EQ(get_gw_cntl()->gw_ai, stored_ai);
}

TEST(GwCntl, TellsTheApplicationOfActivation) {
    std::vector<int> told;
    GW_IOT_CBS_S cbs;
    cbs.active_stat_cb = [&](uint8_t status) {
        told.push_back(status);
        set_gw_ext_stat(GW_EXT_NORMAL);  // may call back in
    };
    set_gw_iot_cbs(cbs);
    for (const uint8_t stat : {3, 2, 1, 4, 0}) set_gw_active_stat(stat);
    EXPECT_THAT(told, ElementsAre(1, 4));
}

TEST(GwCntl, HandsOutTheDeviceOnlyWhenThereIsOne) {
    EXPECT_EQ(get_gw_dev_if(), nullptr) << "not loaded";
    EXPECT_EQ(rori_devos_set_token_region("12345678", "AY", "prod"), GW_NOT_READY);
    make_ready("gw1");
    EXPECT_EQ(get_gw_dev_if(), nullptr) << "factory state";
    set_gw_active_stat(GW_STAT_ACTIVE);
    ASSERT_NE(get_gw_dev_if(), nullptr);
    EXPECT_EQ(get_gw_dev_if()->id, "gw1");
    EXPECT_EQ(get_gw_dev_cntl(), nullptr);
}

TEST(GwCntl, KnowsItsOwnId) {
    std::string id = "old";
    EXPECT_EQ(gw_base_get_dev_id(id), OPRT_NOT_FOUND);
    EXPECT_EQ(id, "old");
    EXPECT_TRUE(gw_is_self_dev_id(""));
    EXPECT_FALSE(gw_is_self_dev_id("gw1"));
    make_ready("gw1");
    EXPECT_TRUE(gw_is_self_dev_id("gw1"));
    EXPECT_TRUE(gw_is_self_dev_id("GW1"));
    EXPECT_FALSE(gw_is_self_dev_id("gw2"));
    EXPECT_EQ(gw_base_get_dev_id(id), 0);
    EXPECT_EQ(id, "gw1");
}

TEST(GwCntl, KeepsTheBindingTokenOutOfTheLog) {
    std::string log;
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, [&](std::string_view t) { log += t; });
    std::vector<LINK_ACTIVATE_S> requests;
    ty_subscribe_event("link.activate", "test", [&](void* data) {
        requests.push_back(*static_cast<const LINK_ACTIVATE_S*>(data));
        return 0;
    });
    test_link_set(true);
    EXPECT_EQ(rori_devos_user_bind_token("AYabcdefghprod"), 0);
    EXPECT_EQ(rori_devos_user_bind_token(""), 0);

    ASSERT_EQ(requests.size(), 2u);
    ASSERT_NE(requests[0].data, nullptr);
    EXPECT_EQ(*requests[0].data, "AYabcdefghprod");
    EXPECT_EQ(requests[0].timeout, 10u);
    EXPECT_EQ(requests[1].data, nullptr);
    EXPECT_THAT(log, HasSubstr("user bind token: ***"));
    EXPECT_THAT(log, HasSubstr("user bind token: NULL"));
    EXPECT_THAT(log, Not(HasSubstr("abcdefgh")));
}

TEST(GwCntl, AsksTheActiveLink) {
    test_link_set(true);
    std::string ip;
    int8_t rssi = 0;
    EXPECT_EQ(rori_devos_get_ip(ip), 0);
    EXPECT_EQ(ip, "127.0.0.1");
    EXPECT_EQ(rori_devos_get_rssi(rssi), 0);
    EXPECT_EQ(rssi, 99);
    EXPECT_EQ(rori_devos_get_serial_no(), "020000000001");

    ASSERT_EQ(rori_svc_netmgr_linkage_init_all(1), 0);
    EXPECT_EQ(get_gw_nw_stat(), 1);
    ty_publish_event("mqtt.con");
    EXPECT_EQ(get_gw_nw_stat(), 0) << "the session has gone, its event is on the way";
    test_cloud().connected = true;
    EXPECT_EQ(get_gw_nw_stat(), 2);
    ty_publish_event("mqtt.disc");
    EXPECT_EQ(get_gw_nw_stat(), 1);
}

TEST(GwCntl, ReadsTheSummerTimes) {
    const struct {
        const char* text;
        int ret;
    } cases[] = {
        {"", OPRT_INVALID_PARM},
        {"[[1,2]", -8},
        {"{}", -8},
        {"[[1,2],[3,4],[5,6],[7,8],[9,10],[11,12],[13,14]]", OPRT_INVALID_PARM},
        {"[[100,200],[300],7,[4000000000,4000000100]]", 0},
    };
    for (const auto& c : cases) EXPECT_EQ(rori_devos_set_dst_tbl(c.text), c.ret) << c.text;
    EXPECT_TRUE(uni_is_in_sum_zone(150));
    EXPECT_FALSE(uni_is_in_sum_zone(300));
    EXPECT_TRUE(uni_is_in_sum_zone(4000000050));
}

TEST(GwCntl, FitsOldDescriptionsToTheNewLayout) {
    const GW_ATTACH_ATTR_S attach[] = {{3, "2.0.1", ""}, {9, "1.4.0", ""}};
    GW_DI di;
    EXPECT_EQ(ver_update(di, "1.0.3", "1.0.5", 9, attach), 0);
    EXPECT_EQ(di, GW_DI{});
    EXPECT_EQ(ver_update(di, "1.0.2", "1.0.5", 9, attach), 0);
    EXPECT_EQ(di.dev_swv, "1.4.0");
    EXPECT_EQ(di.dtp, 9);
    EXPECT_EQ(di.attr_num, 2);
    EXPECT_EQ(di.attach[1], attach[1]);
    EXPECT_EQ(ver_update(di, "", "1.0.3", 0, std::vector<GW_ATTACH_ATTR_S>(11)), OPRT_INVALID_PARM);
}

}  // namespace
