// Queries, thermostats, infrared blasters, weather, and the cache of joining devices.
#include "components/zigbee_svc/services/service_world.h"
#include "rori_z3/decoders/ir_control.h"
#include "rori_z3/encoders/temp_ctrl.h"
#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_cmd.h"
#include "runtime/bytes.h"
#include "subdev/services/gw_weather.h"
#include "subdev/services/subdev_data_cache.h"
#include "zigbee_svc/devices/zigbee_data_query.h"
#include "zigbee_svc/master_only/query_cache.h"
#include "zigbee_svc/master_only/rori_zigbee_weather.h"

namespace {

using testing::HasSubstr;
using testing::SizeIs;

// --- queries

class Queries : public Services {
protected:
    // A read as "cluster@endpoint attributes", any other frame as its command and payload.
    std::string asked() {
        // Takes the frames sent so far, so each call describes what came since the last one.
        std::string all;
        for (const TY_APS_FRAME_S& frame : frames()) {
            all += all.empty() ? "" : ", ";
            if (frame.clusterId == 0xEF00) {
                all += hex(frame.cmdId, 1) + ' ' + hex(frame.data);
                continue;
            }
            all += hex(frame.clusterId, 2) + '@' + std::to_string(frame.dstEp);
            ByteReader in(frame.data);
            while (in.left() > 2) all += ' ' + hex(in.le16(), 2);
            // The loop stops two bytes before the end. Each read must close with attribute FEFD,
            // which is checked here and left out of the text.
            EXPECT_EQ(in.le16(), 0xFEFD);
        }
        return all;
    }
};

TEST_F(Queries, AskEachKindInItsWay) {
    constexpr uint32_t STD_RELIABLE = 0x48200200, MCU_QUERY = 1 << 26;
    // 101 to 110 are 65 to 6E in hex, as the MCU row expects them behind two zero bytes. Ten is
    // the most for one query: eleven give -2 there, and for STD_RELIABLE a bare `07`, the same
    // frame as for an empty list.
    const BYTES ten = {101, 102, 103, 104, 105, 106, 107, 108, 109, 110};
    BYTES eleven = ten;
    eleven.push_back(111);
    // The first row names DP 8 twice, and no read is repeated. With {1, 50, 2} the read for DP 1
    // has already gone out when the query fails with -1. STD_RELIABLE splits its list: 101 travels
    // in command 07, DP 1 as an ordinary read.
    const struct {
        uint32_t uddd;
        BYTES dpids;
        const char* asked;
        int ret = 0;
        uint32_t uddd2 = 0;
    } cases[] = {
        {0x0200, {8, 23, 50, 21, 8, 15}, "0006@2 4001 4002, 0006@1 8001, 0B04@1 0505 0508"},
        {0x0210, {1, 101, 15}, "0006@1 0000, 0006@1 8001"},
        {0x0281, {101, 102}, "0006@1 0000, 0008@1 0000"},
        {0x0282, {101}, "0006@1 5001"},
        {0x0308, {11}, "0006@3 4001 4002, 0B04@1 0505 0508 050B"},
        {0x03A8, {11}, "0006@1 4001 4002, 0B04@1 0505 0508 050B"},
        {0x0B80, {1, 5}, "0006@1 0000, 0300@1 F002"},
        {0x0B80, {1, 50, 2}, "0006@1 0000", -1},
        {0x0C00, {1, 4, 5, 89}, "0300@1 0007, 0300@2 0000 0001 F001, 0300@1 F002, 0006@1 0000"},
        {0x0C06, {2, 3, 4}, "0300@1 F000, 0008@1 F000, 0300@1 E000, 0300@1 F102, 0006@1 0000"},
        {0x0C0C, {38}, "E003@1 F013, 0300@1 F002, 0006@1 0000"},
        {0x0C0C, {}, "E003@1 F000 F001 F002 F003, 0300@1 F002, 0006@1 0000"},
        {0x0C10, {2, 3}, "0008@64 0000, 0006@64 0000"},
        {0x10100, {}, "0008@11 0000, 0300@11 0000 0001 0007, 0006@11 0000"},
        {0x10500, {}, "0006@255 0000"},
        {0x0900, {1}, "", -4},
        {BRIDGE, {1}, "", -4},
        {MCU, ten, "08 000065666768696A6B6C6D6E", 0, MCU_QUERY},
        {MCU, eleven, "", -2, MCU_QUERY},
        {STD_RELIABLE, {1, 101}, "07 000165, 0006@1 0000"},
        {STD_RELIABLE, eleven, "07 "},
        {STD_RELIABLE, {}, "07 "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(hex(c.uddd, 4));
        // The same id is added anew with another `uddd`, so each row starts from a device of its
        // own kind.
        add(DEV, c.uddd, c.uddd2);
        EXPECT_EQ(zigbee_dev_dp_query_direct({DP_CMD_MQ, DEV, c.dpids}), c.ret);
        EXPECT_EQ(asked(), c.asked);
    }
    EXPECT_EQ(zigbee_dev_dp_query_direct({DP_CMD_MQ, OTHER, {1}}), -1);
}

TEST_F(Queries, OfTheDaemonGoOutOneASecondWhateverComesMeanwhile) {
    add(DEV, 0x0200);
    const DP_QUERY_S query = {DP_CMD_DAEMON, DEV, {1}};
    EXPECT_EQ(zigbee_dev_dp_query(query), -1);
    // One query a second, and room for two. The query before this call is refused because there is
    // no queue yet.
    zigbee_query_async_init({1000, 2});
    EXPECT_EQ(zigbee_dev_dp_query(query), 0);
    clock_pass(900);
    EXPECT_EQ(zigbee_dev_dp_query(query), 0);
    // The first two still wait at 900 ms, so the third finds no room.
    EXPECT_EQ(zigbee_dev_dp_query(query), -1);
    // A query from the cloud goes out at once. It neither takes a place in the queue nor moves the
    // daemon's next turn, which still comes at 1000 ms.
    EXPECT_EQ(zigbee_dev_dp_query({DP_CMD_MQ, DEV, {16}}), 0);
    settle();
    EXPECT_EQ(asked(), "0006@1 5000");
    clock_pass(100);
    settle();
    EXPECT_EQ(asked(), "0006@1 0000");
    // The second query follows, and the one that was refused never does.
    pass_s(5);
    EXPECT_EQ(asked(), "0006@1 0000");
}

// --- thermostats

using Thermostat = Services;

TEST_F(Thermostat, SpeaksItsCompactFrames) {
    add(DEV, 0x0600);
    TY_APS_FRAME_S to = {.eui64 = *z3_eui64_parse(DEV)};
    // -10 goes out as the two bytes FFF6. DP 24 given as a number makes no frame and uses up no
    // counter: the frame after 00 is 01, for DP 1. It is sent only from the raw command, with six
    // bytes.
    const DP_OBJ_CMD_S objects = {
        DP_CMD_MQ,
        DTT_SCT_UNC,
        DEV,
        "",
        {dp_make(2, PROP_VALUE, -10), dp_make(24, PROP_VALUE, 1), dp_make(1, PROP_BOOL, 1)}};
    DP_RAW_CMD_S raw = {DP_CMD_MQ, DTT_SCT_UNC, DEV, 24, "", BYTES(6, 9)};
    EXPECT_EQ(
        temp_ctrl_dp_to_zcl(0, {.obj = &objects}, to) + temp_ctrl_dp_to_zcl(0, {.raw = &raw}, to),
        0);
    // Five bytes instead of six are refused, and again no counter is lost: the default frames
    // carry on with 03 and 04.
    raw.data.pop_back();
    EXPECT_EQ(temp_ctrl_dp_to_zcl(0, {.raw = &raw}, to), -1);
    EXPECT_EQ(temp_ctrl_send_default(to), 0);
    EXPECT_EQ(sent(), hexes({"00 00 02 02 FFF6", "00 01 01 01 01", "00 02 18 06 090909090909",
                             "00 03 1E 01 00", "00 04 1E 01 01"}));

    // Three of the eight are reported. The others are cut short, are empty or have the id 1F, and
    // they must not disturb those that follow.
    for (const char* frame : {"00 02 02 FFF6", "00 02 02 FF", "00 1F 01 01", "00 18 06 0102030405",
                              "00 18 06 010203040506", "00 03 01 01", "00 01 01", ""})
        says(DEV, 0, bin(frame), 0x0FA0, Z3_CMD_ZDO);
    EXPECT_THAT(reports(), ElementsAre(R"({"2":-10})", R"({"24":"AQIDBAUG"})", R"({"3":"high"})"));
}

// --- infrared

using Infrared = Services;

TEST_F(Infrared, LearnedCodesAreReported) {
    add(DEV, 0x1401);
    rori_ir_study_reg_bad_length_cb([](std::string_view id) { note(std::string(id)); });
    EXPECT_EQ(gw_svc_ir_study_report(DEV, BYTES{1, 2, 3}), 0);
    // Too long and empty both return -1, yet each still sends a report on DP 202, with a different
    // last letter, and calls the callback for a bad length.
    EXPECT_EQ(gw_svc_ir_study_report(DEV, BYTES(2048)), -1);
    EXPECT_EQ(gw_svc_ir_study_report(DEV, {}), -1);
    // {"ver":"3","ir_feq":38000,"data":"AQID"}, then the two failures
    EXPECT_THAT(reports(),
                ElementsAre(R"({"202":"eyJ2ZXIiOiIzIiwiaXJfZmVxIjozODAwMCwiZGF0YSI6IkFRSUQifQ=="})",
                            R"({"202":"AAAAAAAAAAAA"})", R"({"202":"AAAAAAAAAAAB"})"));
    EXPECT_THAT(calls(), ElementsAre(DEV, DEV));
}

TEST_F(Infrared, ARefusedCapabilityHoldsUpNoOther) {
    // With the cloud away the reports are accepted and kept. Version 5, given twice, is kept once.
    world().cloud_up = 0;
    for (const uint8_t version : BYTES{5, 5, 6})
        EXPECT_EQ(rori_svc_ir_attribute_report(2, version, DEV), 0);
    EXPECT_EQ(rori_svc_ir_attribute_report(5, 1, DEV), -2);
    pass_s(3);
    world().cloud_up = 1;
    // The cloud is back but refuses the request. Version 5 then has to queue behind version 6: 6
    // is asked within the next 59 s, and 5 again within the 70 s after that.
    world_.answers["batch.save"] = "fail";
    pass_s(1);
    const std::string fifth =
        R"(batch.save{"devId":"a001000000000001","value":"{\"ir_device_issue_type\":)"
        R"(\"rori_fastlz\",\"ir_device_issue_version\":\"5\"}"})";
    EXPECT_THAT(requests(), ElementsAre(fifth));
    world_.answers.clear();
    pass_s(59);
    EXPECT_THAT(requests(), ElementsAre(HasSubstr(R"(\"6\")")));
    pass_s(70);
    EXPECT_THAT(requests(), ElementsAre(fifth));
}

// --- weather

using Weather = Services;

TEST_F(Weather, RequestsAreReadWholeOrNotAtAll) {
    // A city is asked for by its name in plain characters, while the other keys are single bytes,
    // some with an operand.
    const std::string city = hex(bytes_of("c.city"));
    // 12 takes a number of days, where 3 is taken and 8 is too many, and 13 says whether today is
    // wanted. Both are refused without their operand. 63 2E is "c.", the cut beginning of a key.
    // An unknown mode in the second byte gives -3 instead of -1.
    const struct {
        std::string payload;
        int ret;
        TEXTS keys = {};
        bool city_only = false;
    } cases[] = {
        {"11 00 01 12 03 13 01", 0, {"w.temp", "w.date.3", "w.currdate"}},
        {"11 01 13 00" + city, 0, {"c.city"}, true},
        {"11 00 11" + city, 0, {"w.tlow", "c.city"}},
        {"11 00 12 08", -1},
        {"11 00 12", -1},
        {"11 00 13", -1},
        {"11 00 63 2E", -1},
        {"11 00 14", -1},
        {"10 00 01", -1},
        {"11", -1},
        {"11 02 01", -3},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.payload);
        ZIGBEE_WEATHER_REQ_S request;
        EXPECT_EQ(get_zigbee_weather_pub_param(DEV, bin(c.payload), request), c.ret);
        // Compared for refused payloads too, which must leave no key behind.
        EXPECT_EQ(request.keys, c.keys);
        EXPECT_EQ(request.city_only, c.city_only);
    }
}

TEST_F(Weather, RepliesFitTheirFrames) {
    const auto number = [](int32_t n) { return WEATHER_VALUE_S{false, n}; };
    const auto text = [](const char* t) { return WEATHER_VALUE_S{true, 0, t}; };
    const auto reply = [&](std::vector<WEATHER_RESULT_ITEM_S> items, bool city_only = false) {
        zigbee_weather_result_notify_cb(0, {DEV, 0, std::move(items), city_only, 0});
        return sent();
    };
    // Three days follow today: 21, 22, 23 and -1 become 0015, 0016, 0017 and FFFF, two bytes each.
    EXPECT_EQ(reply({{"w.temp", true, 3, number(21), {number(22), number(23), number(-1)}}}),
              hexes({"61 11 00 12 03 13 01 01 0015 0016 0017 FFFF"}));
    // Items are ordered by their id byte, not as given. Wind speed and UV index go out in tenths,
    // 3.5 as 0023 and 1 as 0A, while condition 120 stays 78. The wind direction is no number and
    // comes out as FF.
    EXPECT_EQ(reply({{"w.windDir", true, 0, text("SW")},
                     {"w.windSpeed", true, 0, text("3.5")},
                     {"w.conditionNum", true, 0, text("120")},
                     {"w.uvi", true, 0, text("1")}}),
              hexes({"61 11 00 12 00 13 01 03 78 05 FF 06 0023 07 0A"}));
    EXPECT_THAT(reply({{"w.unknown", true}}), IsEmpty());
    // Counted in hex digits: one command byte, six bytes of head and three blocks of 17, though
    // four items were given. Values that are missing are filled with FF.
    EXPECT_THAT(
        reply({{"w.temp", false, 7}, {"w.aqi", false, 7}, {"w.o3", false, 7}, {"w.co", false, 7}}),
        ElementsAre(SizeIs(2 * (1 + 6 + 3 * 17)), testing::StartsWith("611100120713000EFFFF")));
    // A city stands as its key directly followed by its text. The area has a number where a text
    // belongs, so it is left out.
    EXPECT_EQ(reply({{"c.city", true, 0, text("Ulm")}, {"c.area", true, 0, number(1)}}, true),
              hexes({"61 11 00" + hex(bytes_of("c.cityUlm"))}));
}

// --- what a device says before its bind

using EarlyReports = Services;

TEST_F(EarlyReports, ComeAfterTheBindUnlessANewerValueIsThere) {
    ASSERT_EQ(zigbee_subdev_dp_cache_init(), 0);
    const auto& set_stat = zigbee_subdev_dp_cache_get_ops().set_stat;
    const auto tells = [](const char* id, const OBJ_DP_S& dp) {
        rori_z3_dev_report_obj_dp(id, {&dp, 1}, NONE_QUERY_TYPE);
    };
    // Both devices speak before `add`, while their caches are open, so that delivering and
    // dropping can be compared on the same reports.
    for (const char* id : {DEV, OTHER}) {
        set_stat(id, SUBDEV_CACHE_OPEN);
        tells(id, dp_make(1, PROP_BOOL, 0));
        tells(id, dp_make(2, PROP_VALUE, 1));
        rori_z3_dev_report_raw_dp(id, 6, BYTES(300, 0xFF));
        tells(id, dp_make(2, PROP_VALUE, 2));
        add(id, MCU);
    }
    // Told after the bind, this goes out at once. The cached `false` for DP 1 is then older than
    // what the cloud knows and must not follow it.
    tells(DEV, dp_make(1, PROP_BOOL, 1));
    set_stat(OTHER, SUBDEV_CACHE_DROP);
    set_stat(DEV, SUBDEV_CACHE_DELIVER);
    settle();
    // Both values of DP 2 arrive in their order, since nothing newer came after the bind. The 300
    // bytes of FF make 400 characters of Base64, all slashes. Nothing from OTHER appears.
    EXPECT_THAT(reports(), ElementsAre(R"({"1":true})", R"({"2":1})",
                                       R"({"6":")" + std::string(400, '/') + "\"}", R"({"2":2})"));
}

}  // namespace
