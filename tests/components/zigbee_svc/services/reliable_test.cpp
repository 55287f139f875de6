// The dispatcher, an MCU's version and update, and the children of a bridge.
#include <fstream>

#include "components/zigbee_svc/services/service_world.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/mcu.h"
#include "rori_z3/z3_work.h"
#include "runtime/bytes.h"
#include "subdev/subdev_api.h"
#include "zigbee_svc/locks/lock_session.h"
#include "zigbee_svc/master_only/mcu_version_check.h"
#include "zigbee_svc/reliable/rori_reliable_mcu.h"
#include "zigbee_svc/reliable/rori_reliable_trd_dev.h"

namespace {

using Dispatcher = Services;

TEST_F(Dispatcher, ChecksCommandSenderAndLength) {
    add(DEV, MCU);
    add(OTHER, BRIDGE);
    const struct {
        const char* from;
        uint8_t cmd;
        const char* payload;
        int ret;
        TEXTS answer = {};
    } cases[] = {
        {DEV, 0x24, "00", -2},
        {DEV, 0x24, "0000", 0, {"24 0000 6553F100 6553FF10"}},
        {DEV, 0x25, "0107", 0, {"25 0107 01"}},
        {DEV, 0x02, "0001 150100", -1},
        {DEV, 0x02, "0001 15010000", -2001},
        {DEV, 0x60, "0001 11", -2001},
        {DEV, 0x7F, "0001", -6},
        {DEV, 0x22, "0001 55 00 0004 C1C2C3C4", -6},
        {DEV, 0x43, "0001", -6},
        {DEV, 0x40, "0001 00 00", -4},
        {DEV, 0x44, "0001", -4},
        {DEV, 0x53, "0001 0000", -4},
        {DEV, 0x34, "0001 01 0007 00", -4},
        {DEV, 0x36, "0001 01 0007 00", -4},
        {OTHER, 0x36, "0001 01 0007", -1},
        {OTHER, 0x36, "0001 01 0007 00", -2001},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(hex(c.cmd, 1) + ' ' + c.payload);
        EXPECT_EQ(dispatch(c.from, c.cmd, bin(c.payload)), c.ret);
        EXPECT_EQ(sent(), hexes(c.answer));
    }
}

// Unlocks wait on the same thread.
TEST_F(Dispatcher, AnswersOnlyOnceWhoeverAsksAllTheTime) {
    add(DEV, MCU);
    ASSERT_EQ(z3_work_post([] {
                  for (int i = 0; i < 5; ++i) {
                      TY_APS_FRAME_S frame;
                      frame.cmdId = 0x24;
                      frame.data = bin("0000");
                      EXPECT_EQ(rori_reliable_cmd_process(*rori_iot_get_dev_if(DEV), frame), 0);
                  }
              }),
              0);
    settle();
    EXPECT_EQ(sent().size(), 1U);
    EXPECT_EQ(dispatch(DEV, 0x24, bin("0000")), 0);
    EXPECT_EQ(sent().size(), 1U) << "and again at the next time";
}

// --- an MCU

class Mcu : public Services {
protected:
    Mcu() {
        add(DEV, MCU);
        add(OTHER, MCU);
        std::ofstream(path_) << std::string(99, '\1') << '\xFF';
    }
    int start(const char* version = "1.1.8", uint32_t size = 100) {
        return rori_reliable_mcu_ug_start(DEV, {9, "", version, size, ""}, path_);
    }

    const std::string path_ = dir_.path() + "/image";
    const std::string image_ = hex(bytes_of("homemcu0")) + "58";
};

TEST_F(Mcu, IsAskedForAVersionThatItHasNotTold) {
    add(OTHER, LOCK);
    ___zigbee_dev_mcu_ver_check_timmer_enable_();
    pass_s(30);
    gw_lock_cmd_timer_cb(ENCRYPT_CTX_RORI);
    EXPECT_EQ(sent(), hexes({"10 0001"}));
    says(DEV, 0x11, bin("0001 58"));
    EXPECT_THAT(calls(), ElementsAre("a001000000000001 has 1.1.8"));

    EXPECT_TRUE(rori_reliable_mcu_need_ver_query("1.1.8", LOCK));
    EXPECT_FALSE(rori_reliable_mcu_need_ver_query("1.1.7", LOCK));
    EXPECT_FALSE(rori_reliable_mcu_need_ver_query("1.1.8", FINGER_LOCK));
}

TEST_F(Mcu, GetsItsImageAndNoStrangerDisturbsIt) {
    ASSERT_EQ(start(), 0);
    EXPECT_EQ(sent(), hexes({"12 0001" + image_ + "00000064 00000162"}));
    std::filesystem::remove(path_);
    const std::string other_version = image_.substr(0, 16) + "59";
    const struct {
        const char* from;
        std::string request, answer;
    } cases[] = {
        {DEV, image_ + "00000000 40", "00" + image_ + "00000000" + hex(BYTES(64, 1))},
        {OTHER, image_ + "00000000 40", "01"},
        {DEV, image_ + "00000000 41", "01"},
        {DEV, image_ + "00000065 01", "01"},
        {DEV, other_version + "00000000 01", "01"},
        {DEV, image_ + "00000040 30", "00" + image_ + "00000040" + hex(BYTES(35, 1)) + "FF"},
    };
    for (const auto& c : cases) {
        says(c.from, 0x13, bin("0007" + c.request));
        EXPECT_EQ(sent(), hexes({"14 0007" + c.answer})) << c.request;
    }
    says(OTHER, 0x15, bin("0008 00" + other_version));
    says(DEV, 0x15, bin("0008 00" + image_.substr(0, 16)));
    EXPECT_TRUE(rori_z3_get_is_ug());
    says(DEV, 0x15, bin("0008 00" + image_));
    EXPECT_FALSE(rori_z3_get_is_ug());
    EXPECT_THAT(calls(), ElementsAre("2% of 9", "2% of 9", "64% of 9", "a001000000000002 has 1.1.9",
                                     "a001000000000001 now 1.1.8"));
}

TEST_F(Mcu, EveryRefusedStartEndsTheUpdate) {
    const std::pair<std::function<int()>, int> starts[] = {
        {[&] { return start("1.0.16"); }, -2},
        {[&] { return start("1.1"); }, -2},
        {[&] { return start("1.1.8", 101); }, -1},
        {[&] { return world_.sends_fail = true, start(); }, -1},
        {[&] { return std::ofstream(path_).close(), start("1.1.8", 0); }, -1},
        {[&] { return add(DEV, BRIDGE), start(); }, -4},
    };
    for (const auto& [begin, ret] : starts) {
        rori_z3_set_is_ug(1);
        EXPECT_EQ(begin(), ret);
        EXPECT_FALSE(rori_z3_get_is_ug());
    }
    EXPECT_THAT(sent(), IsEmpty());
}

// --- a bridge

class Bridge : public Services {
protected:
    Bridge() { add(DEV, BRIDGE); }
    const std::string child_ = "a001000000000001-v-1a2b";
};

TEST_F(Bridge, AnnouncesOnlySoundChildren) {
    const struct {
        const char *head, *pid;
        int ret;
    } cases[] = {
        {"01 1A2B", "1234567", -1},   {"01 1A2B", "12345678901234567", -1},
        {"01 1A2B", "1234\n678", -1}, {"02 1A2B", "12345678", -1},
        {"01 1A2B", "12345678", 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(dispatch(DEV, 0x31, bin(std::string("0001") + c.head + hex(bytes_of(c.pid)))),
                  c.ret);
    EXPECT_THAT(calls(), ElementsAre("bind " + child_ + " 12345678"));
    says(DEV, 0x36, bin("0002 01 0009 01 01 0001 01"));  // of one that was never announced
    EXPECT_EQ(sent(), hexes({"30 0001 01 0009"}));
}

TEST_F(Bridge, CarriesTheFramesOfItsChildren) {
    add(child_, 0x08120080);
    EXPECT_EQ(rori_reliable_trd_dev_match(child_, 0) + rori_reliable_trd_dev_match(child_, -1), 0);
    EXPECT_EQ(rori_reliable_trd_dp_down(child_, bin("01 01 0001 01")), 0);
    EXPECT_EQ(rori_reliable_trd_dev_query(child_) + rori_reliable_trd_dev_del_match(child_), 0);
    EXPECT_EQ(rori_reliable_trd_dp_down(child_, BYTES(118)), -2);
    EXPECT_EQ(rori_reliable_trd_dev_query(child_ + '0'), -2);
    EXPECT_EQ(rori_reliable_trd_dev_match("a001000000000009-v-0001", 0), -1);
    EXPECT_EQ(sent(), hexes({"32 0001 01 1A2B 01", "32 0002 01 1A2B 00",
                             "35 0003 01 1A2B 0101000101", "39 0004 01 1A2B", "33 0005 01 1A2B"}));
    says(DEV, 0x36, bin("0002 01 1A2B 01 01 0001 01"));
    EXPECT_THAT(reports(), ElementsAre(R"({"1":true})"));
}

TEST_F(Bridge, ItsChildrenShareItsFate) {
    add(child_, 0x08120080);
    add("a001000000000002-v-0001", 0x08120080);
    rori_reliable_trd_father_online_update(DEV, false);
    EXPECT_EQ(dispatch(DEV, 0x34, bin("0001 01 1A2B 00 00")), -1);
    EXPECT_EQ(dispatch(DEV, 0x34, bin("0001 01 0009 00")), 0);
    EXPECT_EQ(dispatch(DEV, 0x34, bin("0001 01 1A2B 00")), 0);
    EXPECT_EQ(rori_reliable_trd_father_check("a001000000000002-v-0001"), 0);
    settle();
    EXPECT_THAT(calls(), ElementsAre(child_ + " offline", "unbind " + child_,
                                     "unbind a001000000000002-v-0001"));

    // One that comes back before its unbind has had its turn stays.
    std::promise<void> release;
    z3_cloud_post([&] { release.get_future().wait(); });
    EXPECT_EQ(rori_reliable_trd_clean_list(DEV), 0);
    add(child_, 0x08120080);
    release.set_value();
    settle();
    EXPECT_THAT(calls(), IsEmpty());
}

}  // namespace
