// The interview's repeats and limits, with a device whose every answer is written here.
#include "paper_radio.h"
#include "runtime/uni_codec.h"
#include "tal_zigbee_host_slabs/join/join_table.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tests/mutator.h"

namespace {

using testing::IsEmpty;
using testing::SizeIs;

// Builds one record of a read answer: id, status 00, type 42 (text), length, characters.
// text_record("0500", "Thing") gives 0500 00 42 05 and five letters. The id is given lowest byte
// first, and the length has one byte, so a text may have at most 255 characters.
std::string text_record(const char* id, std::string_view text) {
    return id + ("00 42" + uni_hex_to_ascs(BYTES{uint8_t(text.size())})) +
           uni_hex_to_ascs(bytes_of(text));
}

// Plays the device by hand: the helpers feed its answers to the host, and `paper` keeps what the
// host sent to the radio and told the device layer. Tests that run several joins call forget_all
// between them, as they share one device id.
class Interview : public PaperRadio {
protected:
    // The answer holds maker, ZCL version 3, application version 0x45, model and power source 1.
    // Attribute 0xFFFE is refused with status 86, which still counts as an answer to it.
    static void tell_basic(std::string_view maker, std::string_view model = "TS0001") {
        hear(0x0000, "18 01 01" + text_record("0400", maker) + "0000 00 20 03  0100 00 20 45" +
                         text_record("0500", model) + "0700 00 30 01  feff 86");
    }

    // A device that no table knows, up to its descriptor: `rest` from the device id on.
    static void join(const std::string& rest) {
        // The answers follow the order in which the interview asks: Basic, the second name at
        // 0xFFC0 (refused here), the endpoint list, then the descriptor of endpoint 1 with profile
        // 0x0104. The length byte stays 0a whatever `rest` holds, so the cluster counts inside
        // have to be right.
        announce();
        tell_basic("Somebody");
        hear(0x0000, "18 02 01 c0ff 86");
        hear_zdo(0x8005, "01 00 3412 01 01");
        hear_zdo(0x8004, "01 00 3412 0a 01 0401" + rest);
    }
    // Device 0x0302 with cluster 0x0402 listed twice, so that a test can see it bound once.
    static void join_thermometer() { join("0203 01 02 0204 0204 00"); }

    // Clearing `paper` comes last, because deleting the device sends frames itself. It also takes
    // back any send_status or message_result that a test has set.
    static void forget_all() {
        z3_slabs_DeleteDevice({DEVICE_ID});
        zb_hooks().trust_center_join({NODE, DEVICE, ZB_JOIN_DEVICE_LEFT});
        paper = {};
    }

    // Decodes the records told since `paper` was last cleared. A record that does not decode would
    // be an empty optional here, so this relies on the encoder being right.
    static std::vector<TY_Z3_DEV_IF_S> announced() {
        std::vector<TY_Z3_DEV_IF_S> records;
        for (const auto& msg : messages(FROM_HOST_E::joined))
            records.push_back(*z3_dev_if_decode(msg.payload));
        return records;
    }

    // Keeps the Basic frames whose command byte is 02, write attributes. Byte 3 is the low half of
    // the attribute id, so 0xDE finds 0xFFDE and 0xC1 finds 0xFFC1.
    static std::vector<PAPER_FRAME_S> writes(uint8_t attribute_low_byte) {
        auto frames = sent(0x0000, false);
        std::erase_if(frames, [&](const auto& frame) {
            return frame.bytes[2] != 0x02 || frame.bytes[3] != attribute_low_byte;
        });
        return frames;
    }

    // The sequence number is not compared.
    static BYTES zcl(PAPER_FRAME_S frame) { return frame.bytes[1] = 0, frame.bytes; }
};

TEST_F(Interview, SendsTheseBytes) {
    z3_slabs_SetSubdevSafemode(1);
    join_thermometer();
    // Lets work that is due run without moving the clock.
    pass(0);
    // Control byte 10, sequence, command 00 (read), then six attribute ids, lowest byte first. The
    // second name at 0xFFC0 is asked for in a read of its own.
    EXPECT_EQ(zcl(paper.sent[0]), bytes_from("10 00 00 04 00 00 00 01 00 05 00 07 00 fe ff"));
    EXPECT_EQ(zcl(paper.sent[1]), bytes_from("10 00 00 c0 ff"));
    const auto binds = sent(0x0021, true);
    ASSERT_THAT(binds, SizeIs(2)) << "temperature and Basic, each once";
    // The first byte is the sequence number and is left out. What follows is the device's id,
    // endpoint 1, cluster 0x0402, address mode 03, and the coordinator's id and endpoint.
    EXPECT_EQ(BYTES(binds[0].bytes.begin() + 1, binds[0].bytes.end()),
              bytes_from("efcdab8967452301 01 0204 03 8877665544332211 01"));
    ASSERT_THAT(sent(0x0402, false), SizeIs(1));
    // Sets up reports of attribute 0 as a signed 16-bit number: at least 5 s apart, at most 0x0E10
    // = 3600 s, on a change of 0x3C = 60, which is 0.6 degrees in hundredths.
    EXPECT_EQ(zcl(sent(0x0402, false)[0]), bytes_from("10 00 06 00 00 00 29 05 00 10 0e 3c 00"));
    EXPECT_EQ(zcl(paper.sent.back()), bytes_from("10 00 02 de ff 20 0d"));

    EXPECT_EQ(z3_slabs_DeleteDeviceData(DEVICE_ID), 0);  // a stranger gets the leave too
    EXPECT_EQ(z3_slabs_DeleteDevice({.id = DEVICE_ID, .node_id = NODE}), 0);
    // The device's own data is gone by now, so the node id must come from the call.
    EXPECT_EQ(paper.sent.back().node, NODE);
    EXPECT_EQ(zcl(paper.sent.back()), bytes_from("01 00 e1 ef cd ab 89 67 45 23 01 00"));
}

// Two devices claim one node id. The one that joined last keeps it, and the other must be searched
// for before it can be reached again.
TEST_F(Interview, GivesTheDeviceANodeIdThatAnotherHadAlone) {
    constexpr char ABSENT_ID[] = "0000000000000007";
    const auto node_of_absent = [&] {
        return uint16_t(z3_slabs_FindNodeId(ABSENT_ID, Z3_ANY_ENDPOINT));
    };
    *zb_device_first_free() = {.endpoint = 1, .node_id = NODE, .eui64 = {7}};
    join_thermometer();
    EXPECT_THAT(announced(), SizeIs(1));
    EXPECT_EQ(z3_slabs_FindNodeId(DEVICE_ID, 1), NODE);

    paper.sent.clear();
    const TY_APS_FRAME_S frame = {
        .eui64 = {7}, .nodeId = node_of_absent(), .clusterId = 6, .data = {1}};
    // Without a node id of its own the frame must not go out, as it would reach the device that
    // has the number now.
    EXPECT_NE(z3_slabs_SendZdo(frame), 0);
    EXPECT_THAT(paper.sent, IsEmpty());
    // Both sends fail, but the search that the first one starts is not repeated by the second.
    for (int i = 0; i < 2; ++i) EXPECT_NE(z3_slabs_ZclSend(frame), 0);
    EXPECT_THAT(paper.sent, SizeIs(1)) << "it is searched for";
    // An answer from a third node still gives the old number. Taking it would rob the new device
    // of its node id.
    hear(0x8000, "01 00 0700000000000000 3412", 0, NODE + 1);  // by its parent, which is behind
    EXPECT_EQ(z3_slabs_FindNodeId(DEVICE_ID, 1), NODE);
    // The absent device's own announcement, sent from 0x4321, is believed.
    hear(0x0013, "01 2143 0700000000000000 8e", 0, 0x4321);
    EXPECT_EQ(node_of_absent(), 0x4321);
}

TEST_F(Interview, TakesOurNamesFromBehindAnotherMakers) {
    // Value at 0xFFC0, then the maker and model expected. Names are replaced if the value has our
    // prefix and an underscore behind the product id, even with an empty model after it. Both are
    // cut at 32 characters: the prefix of 6 leaves 26 of the 30 p, and one of the 33 m is lost.
    const std::array<std::string, 3> cases[] = {
        {"_TZ30_homelamp00000001_TS0001", "_TZ30_homelamp00000001", "TS0001"},
        {"_TYZB01_abcdefgh_", "_TYZB01_abcdefgh", ""},
        {"_TZ30_homelamp00000001", "Somebody", "Thing"},
        {"Other_maker_model", "Somebody", "Thing"},
        {"_TZ30_" + std::string(30, 'p') + '_' + std::string(33, 'm'),
         "_TZ30_" + std::string(26, 'p'), std::string(32, 'm')},
    };
    for (const auto& [value, maker, model] : cases) {
        announce();
        tell_basic("Somebody", "Thing");
        // The maker record at the end claims nine characters and carries one. It must not spoil
        // the names taken from the record before it.
        hear(0x0000, "18 02 01" + text_record("c0ff", value) + "0400 00 42 09 41");
        // A reference into the join table, good until forget_all removes the entry.
        const TY_Z3_DEV_IF_S& dev = get_dev_z3_table(DEVICE_ID)->dev_if;
        EXPECT_EQ(dev.dev_status, Z3_DEV_WAIT_ENDPOINTS);
        EXPECT_EQ(dev.manuName, maker);
        EXPECT_EQ(dev.modeId, model);
        forget_all();
    }
}

TEST_F(Interview, TakesALampWithoutAVersionWhoseProxyEndpointComesFirst) {
    announce();
    hear(0x0000, "18 01 01" + text_record("0400", "Somebody") +
                     "0000 00 20 03  0100 86  0500 89  0700 00 30 01  feff 86");
    // Status 86 for the version counts as an answer, but 89 for the model does not, so the
    // interview stays where it is until the model comes.
    EXPECT_EQ(get_dev_z3_table(DEVICE_ID)->dev_if.dev_status, Z3_DEV_READ_BASIC)
        << "there was no room for the model";
    hear(0x0000, "18 01 01" + text_record("0500", "Thing"));
    hear(0x0000, "18 02 01 c0ff 86");
    // Endpoint 0xF2 comes first and has the Green Power profile 0xA1E0. The record must begin with
    // the lamp's endpoint 1 all the same.
    hear_zdo(0x8005, "01 00 3412 02 f2 01");
    hear_zdo(0x8004, "01 00 3412 0a f2 e0a1 6100 01 00 01 2100");
    hear_zdo(0x8004, "01 00 3412 0a 01 0401 0101 01 01 0600 00");
    ASSERT_THAT(announced(), SizeIs(1));
    const TY_Z3_DEV_IF_S dev = announced()[0];
    EXPECT_EQ(std::tuple(dev.ucEnd[0], dev.devid[0], dev.attrFlags & Z3_ATTR_RESET_FACTORY),
              std::tuple(1, 0x0101, 0));
}

TEST_F(Interview, AsksWhatKindOfDeviceItIs) {
    // Results that are no type: NEVER expects no record at all, NO_TYPE a record without a valid
    // type. Both are negative, so they cannot equal a ucType.
    constexpr int NEVER = -1, NO_TYPE = -2;
    // Descriptors from the device id on. SENSOR has the same device id, 0x0101, as the lamp
    // further down; what brings the question is its cluster 0x0406.
    constexpr char PLUG[] = "5100 01 01 040b 00", COVERING[] = "0202 01 01 0201 00",
                   ZONE[] = "0204 01 01 0005 00", SENSOR[] = "0101 01 01 0604 00";
    // For plugs the overload current (0x0802) is divided by the divisor (0x0603): 0x20 / 2 = 16
    // gives type 1, 0x0F / 1 = 15 gives type 0. A divisor of 0 yields a record without a type. A
    // missing limit, a cut-off value or an unknown code leaves the question open, and the device
    // is not announced.
    const struct {
        const char *what, *descriptor;
        uint16_t cluster;
        const char* answer;
        int type;
    } cases[] = {
        {"16 A", PLUG, 0x0B04, "0306 00 21 0200  0208 00 29 2000", 1},
        {"10 A", PLUG, 0x0B04, "0306 00 21 0100  0208 00 29 0f00", 0},
        {"an outlet", "0900 01 01 040b 00", 0x0B04, "0306 00 21 0100  0208 00 29 1000", 1},
        {"divisor 0", PLUG, 0x0B04, "0306 00 21 0000  0208 00 29 1000", NO_TYPE},
        {"no limit", PLUG, 0x0B04, "0306 00 21 0100  0208 86", NEVER},
        {"no meter", "5100 01 01 0600 00", 0, nullptr, NO_TYPE},
        {"position", COVERING, 0x0102, "0000 00 30 00  0800 00 20 64  1700 00 18 00", 1},
        {"no position", COVERING, 0x0102, "0000 00 30 00  0800 86  1700 00 18 00", 0},
        {"button", ZONE, 0x0500, "0000 00 30 01  0100 00 31 2c00", 5},
        {"unknown zone", ZONE, 0x0500, "0100 00 31 7777", NEVER},
        {"cut off", ZONE, 0x0500, "0100 00 31 2c", NEVER},
        {"ultrasonic", SENSOR, 0x0406, "0100 00 30 01", 3},
        {"unknown sensor", SENSOR, 0x0406, "0100 00 30 07", NEVER},
        {"a lamp", "0101 01 01 0800 00", 0, nullptr, NO_TYPE},
        {"a lock", "0a00 01 01 0101 00", 0, nullptr, NO_TYPE},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        join(c.descriptor);
        if (c.answer) {
            // The question has gone out already. Two seconds of silence bring exactly one repeat
            // and no record.
            const size_t asked = sent(c.cluster, false).size();
            pass(2000);
            EXPECT_THAT(sent(c.cluster, false), SizeIs(asked + 1)) << "asked again";
            EXPECT_THAT(announced(), IsEmpty());
            // Drops what was told so far, so that the count below sees just the answer being
            // passed on.
            paper.messages.clear();
            hear(c.cluster, std::string("18 03 01") + c.answer);
            if (c.cluster != 0x0500) {
                EXPECT_THAT(messages(FROM_HOST_E::frame), SizeIs(1));
            }
        }
        // Long enough for the interview either to finish or to give up. The join entry has to be
        // gone in both cases.
        pass(100'000);
        EXPECT_EQ(get_dev_z3_table(DEVICE_ID), nullptr);
        // The comparison gives 0 or 1, the number of records expected.
        ASSERT_THAT(announced(), SizeIs(c.type != NEVER));
        for (const auto& dev : announced())
            EXPECT_EQ(dev.ucIsTypeVaild ? dev.ucType : NO_TYPE, c.type);
        forget_all();
    }
}

TEST_F(Interview, GivesUpInEachStatusAndBeginsAnewAtTheNextJoin) {
    // The first step is empty, so given == 1 is a device that announces itself and then says
    // nothing. Each further step leaves it silent one status later.
    const std::function<void()> answers[] = {
        [] {},
        [] { tell_basic("Somebody"); },
        [] { hear(0x0000, "18 02 01 c0ff 86"); },
        [] { hear_zdo(0x8005, "01 00 3412 01 01"); },
        [] { hear_zdo(0x8004, "01 00 3412 0a 01 0401 0204 01 01 0005 00"); },
    };
    for (size_t given = 1; given <= std::size(answers); ++given) {
        SCOPED_TRACE(given);
        announce();
        for (size_t i = 0; i < given; ++i) answers[i]();
        // After 11 s the interview is still trying, after 61 s it has given up.
        pass(11'000);
        EXPECT_NE(get_dev_z3_table(DEVICE_ID), nullptr);
        pass(50'000);
        EXPECT_EQ(get_dev_z3_table(DEVICE_ID), nullptr);
        if (given == 1) {
            // The first request and six repeats.
            EXPECT_THAT(sent(0x0000, false), SizeIs(7));
        }
    }
    // No forget_all before this: what a failed interview leaves behind must not hinder the next
    // one.
    join_thermometer();
    EXPECT_THAT(announced(), SizeIs(1));
}

TEST_F(Interview, EndsInOneWholeRecordWhenTheDeviceJoinsAgainOnTheWay) {
    // One maker is known by its name, the other needs the whole interview.
    for (const char* maker : {"_TZ18_homelight0000001", "Somebody"}) {
        const bool by_name = maker[0] == '_';
        // Gives the steps of a whole join as functions, for the node id that the device has in
        // that join. They capture by copy, because they outlive the call that makes them.
        const auto answers = [&](uint16_t node) {
            const auto zdo = [=](uint16_t cluster, const char* bytes) {
                return [=] { hear(cluster, bytes, 0, node); };
            };
            const auto basic = [=](std::string records) {
                return [=] { hear(0x0000, "18 01 01" + records, 1, node); };
            };
            return std::vector<std::function<void()>>{
                [=] {
                    zb_hooks().trust_center_join({node, DEVICE, ZB_JOIN_UNSECURED_JOIN});
                },
                [=] { announce(node); },
                basic(text_record("0400", maker) + text_record("0500", "TS0002") +
                      "0000 00 20 03  0100 00 20 45  0700 00 30 01"),
                basic("c0ff 86"),
                zdo(0x8005, "01 00 3412 02 01 02"),
                zdo(0x8004, "01 00 3412 0a 01 0401 0001 01 01 0600 00"),
                zdo(0x8004, "01 00 3412 0a 02 0401 0001 01 01 0600 00"),
                [] { pass(0); },
            };
        };
        // Breaks the first join off after 2 to 8 steps, then plays a whole second one from another
        // node id. The first two steps are the join and the announcement.
        for (size_t given = 2; given <= answers(NODE).size(); ++given) {
            SCOPED_TRACE(maker + (' ' + std::to_string(given)));
            for (size_t i = 0; i < given; ++i) answers(NODE)[i]();
            // Messages are kept, so the single record below counts over both joins, while the
            // binds are those of the second.
            paper.sent.clear();
            for (const auto& answer : answers(0x4321)) answer();

            EXPECT_THAT(announced(), SizeIs(1));
            const TY_Z3_DEV_IF_S dev = get_dev_z3_table(DEVICE_ID)->dev_if;
            EXPECT_EQ(std::tuple(dev.dev_status, dev.nodeId, dev.sdMask, dev.isFastJoin),
                      std::tuple(Z3_DEV_CONFIGURE, 0x4321, 3, by_name));
            // Two endpoints, each with On/Off and Basic.
            EXPECT_THAT(sent(0x0021, true), SizeIs(4)) << "a device that was reset is bound again";
            EXPECT_EQ(z3_slabs_FindNodeId(DEVICE_ID, 2), 0x4321);
            forget_all();
        }
    }
}

TEST_F(Interview, StoresADeviceBeforeItIsAnnounced) {
    // Notes at each save of the device table how many records were out by then. The comma
    // expression makes the callback return 0, success.
    std::vector<size_t> announced_at_save;
    host_operate_cbs().device_table_save = [&](auto) {
        return announced_at_save.push_back(announced().size()), 0;
    };
    size_t unsettled = 0;
    host_operate_cbs().unsettled_save = [&](auto devices) { return unsettled = devices.size(), 0; };
    join_thermometer();
    // The device stays on the unsettled list for about 5 s after its record went out: it is there
    // at 4999 ms and gone at 5100 ms.
    pass(4'999);
    EXPECT_EQ(unsettled, 1U);
    pass(101);
    EXPECT_EQ(unsettled, 0U) << "the device layer has it on disk";
    forget_all();
    // With joining closed, the same device stays on the list even after 100 s.
    z3_slabs_SetNetworkStatus(Z3_PERMIT_CLOSED);
    join_thermometer();
    pass(100'000);
    EXPECT_TRUE(unsettled == 1 && unsettled_is_cut_off(DEVICE)) << "it may have been refused";
    z3_slabs_SetNetworkStatus(1);
    forget_all();
    announce();
    tell_basic("_TZ30_homelamp00000001");
    EXPECT_THAT(announced(), SizeIs(1));
    // Two saves over the three joins, both at a moment when no record was out.
    EXPECT_THAT(announced_at_save, testing::ElementsAre(0, 0));
}

TEST_F(Interview, RepeatsWhatTheRadioRefusesAndWritesUntilAnswered) {
    z3_slabs_SetSubdevSafemode(1);
    join_thermometer();
    paper.send_status = EMBER_MAX_MESSAGE_LIMIT_REACHED;
    pass(21'000);
    // Two binds with eleven attempts each. Refused frames are noted in `paper` as well.
    EXPECT_THAT(sent(0x0021, true), SizeIs(2 * 11));
    paper.send_status = ZB_OK;
    pass(1'000);
    EXPECT_THAT(sent(0x0402, false), SizeIs(2));

    hear(0x0000, "18 00 04 00");  // the answer to no write of ours
    pass(200'000);
    // Twelve writes of each attribute within 84 s, eleven gaps that cannot all be the same whole
    // number of seconds.
    for (const uint8_t attribute : {0xDE, 0xC1}) {
        ASSERT_THAT(writes(attribute), SizeIs(12));
        EXPECT_EQ(writes(attribute).back().time_ms - writes(attribute)[0].time_ms, 84'000);
    }
    EXPECT_EQ(get_dev_z3_table(DEVICE_ID), nullptr);

    forget_all();
    join_thermometer();
    for (const uint8_t attribute : {0xDE, 0xC1}) {
        pass(3'000);
        // Answers with the sequence number of the first write, which makes it count. Unlike the
        // answer above it ends the repeats, and 0xFFDE stays at two writes instead of twelve.
        hear(0x0000, "18" + uni_hex_to_ascs({&writes(attribute).at(0).bytes[1], 1}) + "04 00");
    }
    pass(0);
    EXPECT_EQ(get_dev_z3_table(DEVICE_ID), nullptr);
    EXPECT_THAT(writes(0xDE), SizeIs(2));
}

TEST_F(Interview, SendsADeviceAwayThatCannotBeAnnounced) {
    // The device layer takes no message. Six attempts are made within 5 s, and only after the last
    // does the device get its leave request (0x0034) and vanish from both tables.
    paper.message_result = -1;
    join_thermometer();
    pass(5'000);
    EXPECT_THAT(announced(), SizeIs(6));
    EXPECT_THAT(sent(0x0034, true), IsEmpty());
    pass(100);
    EXPECT_THAT(sent(0x0034, true), SizeIs(1));
    EXPECT_EQ(get_dev_z3_table(DEVICE_ID), nullptr);
    EXPECT_EQ(zb_device_by_eui64(DEVICE), nullptr);
}

TEST_F(Interview, PassesOnTheBasicAnswerOfADeviceThatIsLongKnown) {
    // Makes the device known without a join, so its Basic answer belongs to no interview and must
    // not start one.
    z3_slabs_DeviceTableForceUpdate(NODE, DEVICE_ID);
    // Application version 0x46, 0x41 at 0xFFE6, and 0x012C = 300 at 0xFFCF. Each of them reaches
    // the device layer in a message of its own kind, and the whole frame is passed on besides.
    hear(0x0000, "18 01 01  0100 00 20 46  e6ff 00 20 41  cfff 00 21 2c01");
    EXPECT_EQ(messages(FROM_HOST_E::mcu_version).at(0).payload, bytes_from("efcdab8967452301 41"));
    EXPECT_EQ(messages(FROM_HOST_E::heard).at(0).payload[24], 0x46);
    EXPECT_EQ(messages(FROM_HOST_E::heartbeat_time).at(0).payload,
              bytes_from("efcdab8967452301 02000000 2c01"));
    EXPECT_THAT(messages(FROM_HOST_E::frame), SizeIs(1));
    EXPECT_EQ(get_dev_z3_table(DEVICE_ID), nullptr);
}

TEST_F(Interview, SurvivesSpoiltInput) {
    // One descriptor for each way on from there: a plain sensor, and the three kinds that are
    // asked a further question.
    const struct {
        const char* descriptor;
        uint16_t cluster;
        const char* answer;
    } kinds[] = {
        {"0203 01 02 0204 0204 00", 0x0402, "0000 00 29 6608"},
        {"5100 01 01 040b 00", 0x0B04, "0306 00 21 0200  0208 00 29 2000"},
        {"0202 01 01 0201 00", 0x0102, "0000 00 30 00  0800 00 20 64  1700 00 18 00"},
        {"0204 01 01 0005 00", 0x0500, "0000 00 30 01  0100 00 31 2c00"},
    };
    fuzz(
        [&](Mutator& mutate) {
            const auto maybe = [&](const std::string& sound) {
                // About one answer in four is spoilt. If all were, hardly a run would get past the
                // first status.
                return mutate.one_in(4) ? uni_hex_to_ascs(mutate.bytes(bytes_from(sound))) : sound;
            };
            const auto& kind = mutate.pick(kinds);
            // Cleans up at the start, since the run before may have stopped anywhere.
            forget_all();
            announce();
            hear(0x0000, maybe("18 01 01" + text_record("0400", "Somebody") +
                               "0000 00 20 03  0100 00 20 45" + text_record("0500", "TS0001") +
                               "0700 00 30 01  feff 86"));
            hear(0x0000, maybe("18 02 01" + text_record("c0ff", "Other_maker_model")));
            hear_zdo(0x8005, maybe("01 00 3412 01 01"));
            hear_zdo(0x8004, maybe(std::string("01 00 3412 0a 01 0401") + kind.descriptor));
            hear(kind.cluster, maybe(std::string("18 03 01") + kind.answer));
            pass(100'000);
            EXPECT_EQ(get_dev_z3_table(DEVICE_ID), nullptr) << "the interview never ends";
            // Tells the fuzzer whether this run still led to a record, so that runs which get
            // nowhere can be told from those that do.
            return !announced().empty();
        },
        40);
}

}  // namespace
