// The whole host on the serial line of the stand-in radio, with the test in the
// device layer's place.
#include <gmock/gmock.h>

#include <thread>

#include "platform/zigbee/ezsp.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/interview/rori_gw_host_device_join.h"
#include "tal_zigbee_host_slabs/join/rori_gw_host_whitelist.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/ops/link_quality.h"
#include "tal_zigbee_host_slabs/ops/network_scan.h"
#include "tal_zigbee_host_slabs/rori_gw_host_init.h"
#include "tests/eventually.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"
#include "tools/radio/stand_in_radio.h"

// Asking the radio whether it is idle would keep the line busy for good.
bool z3_slabs_NcpBusyGet() {
    // Defined outside the anonymous namespace, because it needs external linkage for the host's
    // code to be linked with it.
    return false;
}

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Serves as the host's configured key and, in the test with fifty switches, as the link key of the
// devices.
constexpr char SAFE_MODE_KEY[] = "00112233445566778899aabbccddeeff";
constexpr uint8_t FORM_NETWORK = 0x1E, SET_VALUE = 0xAB, SET_SECURITY = 0x68, GET_KEY = 0x6A,
                  PAIR_GREEN_POWER = 0xC9, LOOK_UP_ADDRESS = 0x61;

// A device of a known kind under names that no table has, so it must go through the whole
// interview. The kind has to exist, as the result is used unchecked.
RADIO_DEVICE_S foreign(std::string_view kind) {
    RADIO_DEVICE_S row = *radio_kind(kind);
    row.maker = "Somebody";
    row.model = "Thing";
    return row;
}

// Radio and device layer for a host that the tests start themselves. Messages gather in messages_
// until a test clears them, and the helpers below search them without taking any out.
class Host : public testing::Test {
protected:
    void SetUp() override {
        // The log comes first, so that the start of the radio is in it. The device layer's port is
        // opened before any host runs, so the host's first messages find a receiver.
        tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, [this](auto line) { log_ += line; });
        ASSERT_EQ(radio_.start("/radio", {.port = "/dev/ttyS1"}), 0);
        ASSERT_GE(port_ = host_channel_open(Z3_DEVICE_LAYER_PORT), 0);
    }

    void TearDown() override {
        // The output writes into log_ through `this`, so it must go before the fixture does.
        tal_log_del_output_term("def_output");
        // Prints at most the last 9000 characters. The minimum keeps the start of a shorter log at
        // 0 instead of below it.
        if (HasFailure())
            std::cerr << log_.substr(log_.size() - std::min<size_t>(log_.size(), 9000));
    }

    void take_messages(int wait_ms = 0) {
        // Waits up to wait_ms for the first message only; after that the wait is 0 and the queue
        // is emptied.
        for (TY_Z3_MSG_S msg; host_channel_recv(port_, msg, wait_ms); wait_ms = 0)
            messages_.push_back(msg);
    }

    // Decodes the messages of one type in the order they came. A payload that does not decode
    // fails the test but still takes a place in the result.
    template <class PAYLOAD>
    std::vector<PAYLOAD> got(FROM_HOST_E type) {
        std::vector<PAYLOAD> found;
        for (const TY_Z3_MSG_S& msg : messages_)
            if (msg.type == uint32_t(type)) {
                EXPECT_TRUE(host_decode(msg.payload, found.emplace_back()));
            }
        return found;
    }

    std::vector<TY_Z3_DEV_IF_S> records(const std::string& id,
                                        FROM_HOST_E type = FROM_HOST_E::joined) {
        auto found = got<TY_Z3_DEV_IF_S>(type);
        std::erase_if(found, [&](const auto& dev) { return dev.nodeEuiStr != id; });
        return found;
    }

    size_t frames_of(const std::string& id, uint16_t cluster) {
        return std::ranges::count_if(got<TY_APS_FRAME_S>(FROM_HOST_E::frame), [&](const auto& f) {
            return zb_eui64_text(f.eui64) == id && f.clusterId == cluster;
        });
    }

    // As endpoint << 16 | cluster.
    std::set<int> bindings(const std::string& id) {
        // Counts only bindings to the coordinator. Endpoint 1 with cluster 0x0B04 becomes 0x10B04;
        // a set is enough because the tests compare which bindings exist.
        std::set<int> found;
        const auto device = radio_.state(id);
        for (const RADIO_BINDING_S& binding : device->bindings)
            if (binding.to == radio_.state().eui)
                found.insert(binding.endpoint << 16 | binding.cluster);
        return found;
    }

    // dev_name must be the port that the radio was started on in SetUp.
    const ZB_HOST_CFG_S cfg_{.dev_name = "/dev/ttyS1",
                             .storage_path = "/rori",
                             .backup_path = "/rori",
                             .cache_path = "/tmp",
                             .safe_mode_key = SAFE_MODE_KEY};
    StandInRadio radio_;
    int port_ = -1;
    std::vector<TY_Z3_MSG_S> messages_;
    std::string log_;
};

// Runs the host's own main loop in a thread, on a clock that moves by itself. The test waits for
// results instead of counting time, and speaks to the host by messages alone.
TEST_F(Host, RunsAHomeByMessagesAlone) {
    // The thread outlives the test, so it gets its own copy of the configuration. The texts in it
    // are literals or static, and stay valid.
    std::thread([cfg = cfg_] { rori_gw_host_main(cfg); }).detach();
    const auto until = [&](const std::function<bool()>& ready) {
        return eventually([&] { return take_messages(), ready(); });
    };
    const auto tell = [](const auto&... what) {
        host_channel_send(Z3_HOST_PORT, host_msg(what...));
    };
    // The version message shows that radio and host have found each other; the network is formed
    // after that.
    ASSERT_TRUE(until([&] { return !got<Z3_NCP_VER_S>(FROM_HOST_E::ncp_version).empty(); }));
    tell(TO_HOST_E::form_network, Z3_FORM_S{false, true, 0x1A2B, 10, 15});
    ASSERT_TRUE(until([&] { return !got<TAL_ZG_NWK_INFO_S>(FROM_HOST_E::network_info).empty(); }));

    // The wall switch is known by its names; plug and door contact have to be interviewed.
    const std::string wall = radio_.pair("switch"), plug = radio_.pair(foreign("plug")),
                      door = radio_.pair(foreign("door"));
    tell(TO_HOST_E::permit_join, uint16_t{120});
    // Waits for the end of the whole set-up, not just for the records: bindings made, first values
    // reported, 13 written to 0xFFDE of the switch, and the door contact enrolled (zone state 1).
    ASSERT_TRUE(until([&] {
        return bindings(wall) == std::set{0x10000, 0x10006, 0x20000, 0x20006} &&
               bindings(plug) == std::set{0x10000, 0x10006, 0x10702, 0x10B04} &&
               bindings(door) == std::set{0x10000, 0x10001} && frames_of(door, 0x0001) > 0 &&
               frames_of(plug, 0x0006) > 0 && radio_.get(wall, {0, 0xFFDE}) == RADIO_BYTES{13} &&
               radio_.get(door, {0x0500, 0x0000}) == RADIO_BYTES{1};
    }));

    // Fills in what the three records have in common. The node id is the radio's choice, and
    // stepTime and retryCnt depend on timing, so they are taken over instead of compared. The
    // encoded bytes are compared as hex, so a failure shows where they differ.
    const auto expect_one = [&](TY_Z3_DEV_IF_S expected) {
        const auto found = records(expected.nodeEuiStr);
        ASSERT_THAT(found, SizeIs(1));
        expected.basicDone = true, expected.zclver = 3, expected.appVer = 0x45;
        expected.bindMsgState = Z3_BIND_MSG_FAILED;  // it is being sent
        expected.nodeId = radio_.state(expected.nodeEuiStr)->node_id;
        expected.stepTime = found[0].stepTime, expected.retryCnt = found[0].retryCnt;
        EXPECT_EQ(uni_hex_to_ascs(z3_dev_if_encode(found[0])),
                  uni_hex_to_ascs(z3_dev_if_encode(expected)));
    };
    TY_Z3_DEV_IF_S known;
    // The status is still the one of the Basic read: names that are known send the record out
    // before the endpoints have been asked for.
    known.nodeEuiStr = wall, known.dev_status = Z3_DEV_READ_BASIC, known.attrFlags = 0x3F;
    known.manuName = "_TZ18_homeswitch000001", known.modeId = "TS0002", known.power_source = 1;
    known.isFastJoin = true, known.uddd = 0x02600201, known.abilityBits = {0x81};
    known.pid = "homeswitch000001", known.sw_ver = "1.0.5";
    expect_one(known);

    TY_Z3_DEV_IF_S other;
    other.manuName = "Somebody", other.modeId = "Thing", other.attrFlags = 0x5F;
    other.dev_status = Z3_DEV_CONFIGURE, other.profileId = {0x0104}, other.ucEnd = {1};
    other.ucEndNum = other.sdMask = other.ucType = other.cSpcFlag = other.ucIsTypeVaild = 1;
    other.nodeEuiStr = plug, other.devid = {0x0051}, other.power_source = 1;
    // Input clusters first, then the output cluster 0x0019.
    other.clusters[0] = {0x0000, 0x0003, 0x0004, 0x0005, 0x0006, 0x0702, 0x0B04, 0x0019};
    expect_one(other);
    // The same record is used again, so whatever differs from the plug must be set anew. Assigning
    // the shorter list leaves none of the plug's clusters behind.
    other.nodeEuiStr = door, other.devid = {0x0402}, other.power_source = 3;
    other.clusters[0] = {0x0000, 0x0003, 0x0001, 0x0500, 0x0019};
    expect_one(other);

    tell(TO_HOST_E::delete_device, Z3_DELETE_S{plug});
    EXPECT_TRUE(until([&] { return !radio_.state(plug)->joined; }));

    // The first command finds no network, and so starts the restore.
    ASSERT_EQ(radio_.fault(R"({"forget":true})"), 0);
    // Commands sent before the restore is through are lost, so this one is repeated. It is On (1)
    // and not Toggle, so a command that arrives twice does no harm.
    ASSERT_TRUE(until([&] {
        tell(TO_HOST_E::send_frame, TY_APS_FRAME_S{.eui64 = *z3_eui64_parse(wall),
                                                   .clusterId = 6,
                                                   .dstEp = 2,
                                                   .cmdType = Z3_CMD_CLUSTER,
                                                   .cmdId = 1});
        // Also the pause between two attempts.
        take_messages(200);
        return radio_.get(wall, {0x0006, 0x0000, 2}) == RADIO_BYTES{1};
    }));
    // Frames from before the restore must not satisfy the wait below.
    messages_.clear();
    // Presses again at each try, so it does not matter if one press is lost.
    EXPECT_TRUE(until([&] { return radio_.press(door), frames_of(door, 0x0500) > 0; }));
}

// The test's thread is the host's, and the clock moves only when radio and host are idle.
class Joining : public Host {
protected:
    // The clock is stopped before anything reads it. The host is then started without its loop,
    // and settle does the loop's work from here on.
    void SetUp() override {
        clock_stop();
        Host::SetUp();
        ASSERT_EQ(rori_gw_host_start(cfg_), 0);
        ASSERT_EQ(tal_zigbee_host_create_network(0, true, 0x1A2B, 10, 15), 0);
        settle();
    }

    // What the radio had to do before a command, it has told before the next one's answer.
    void settle() {
        // Goes round until no deadline was due at the start of a round. The deadlines are read
        // before the pass, because the work done in it can cause more, which the next round picks
        // up. A deadline that stayed due would keep this running for good.
        for (bool busy = true; busy;) {
            ezspGetNodeId(), ezspGetNodeId();
            busy = std::min(zb_next_deadline(), dev_join_next_deadline()) <= plat_now_ms();
            rori_gw_host_pass(0);
            take_messages();
        }
    }

    // Moves the clock step by step and settles after each, so timers run at most one step late.
    // Time is rounded up to whole steps: pass(120) moves it by 150 ms. Long waits take larger
    // steps to save rounds.
    void pass(int64_t ms, int64_t step_ms = 50) {
        for (settle(); ms > 0; ms -= step_ms) clock_pass(step_ms), settle();
    }

    // Opens or closes both sides, the host's own status and the radio's permission to join.
    void permit(uint16_t seconds) {
        tal_zigbee_host_set_network_status(0, seconds != 0);
        EXPECT_EQ(seconds ? tal_zigbee_host_enable_permit_join(0, seconds)
                          : tal_zigbee_host_disable_permit_join(0),
                  0);
    }

    // Leaves the network open for what remains of the 60 s, so a test that needs it closed calls
    // permit(0).
    std::string join(std::string_view kind) {
        const std::string id = radio_.pair(kind);
        permit(60);
        pass(1500);
        EXPECT_THAT(records(id), SizeIs(1));
        return id;
    }

    // Sends Toggle (control 0x11, sequence 1, command 2) and sees whether On/Off has changed. This
    // works from either state, but each call leaves the device switched over.
    bool obeys(const std::string& id) {
        const auto before = radio_.get(id, {0x0006, 0x0000});
        const auto node = uint16_t(tal_zigbee_host_find_node_id(0, id, 1));
        tal_zigbee_host_send_zcl(
            0, {.nodeId = node, .clusterId = 6, .dstEp = 1, .data = {0x11, 1, 2}});
        settle();
        return radio_.get(id, {0x0006, 0x0000}) != before;
    }

    // The radio answers the next `count` commands with this id with status 112, and later ones as
    // usual.
    void refuse(int command, int count = 1) {
        ASSERT_EQ(radio_.fault(R"({"refuse":{"status":112,"id":)" + std::to_string(command) +
                               R"(,"count":)" + std::to_string(count) + "}}"),
                  0);
    }

    static TAL_ZG_NWK_DATA_S backup() {
        TAL_ZG_NWK_DATA_S stored;
        EXPECT_EQ(host_operate_cbs().nwk_info_restore(stored), 0);
        return stored;
    }

    // The host learns of the radio's restart, and starts it again.
    void restart_radio(const char* how) {
        ASSERT_EQ(radio_.fault(how), 0);
        settle();
        ASSERT_TRUE(host_ncp_ready());
    }
};

TEST_F(Joining, GetsTheRecordOfOddDevicesToo) {
    // A stranger's maker and model, with one of our names at 0xFFC0. The value has a length byte
    // in front, 29 here.
    RADIO_DEVICE_S rebranded = foreign("light");
    const std::string_view ours = "_TZ30_homelamp00000001_TS0001";
    rebranded.attributes = {{{0, 0xFFC0}, 0x42, ByteWriter().u8(ours.size()).text(ours).take()}};
    // Endpoint 1 and the sixteen added here make 17, one more than sdMask has bits.
    RADIO_DEVICE_S strip = foreign("light");
    for (uint8_t number = 2; number <= 17; ++number)
        strip.endpoints.push_back({number, 0x0100, {6}});
    const std::string lamp = radio_.pair(rebranded), sockets = radio_.pair(strip),
                      slow = radio_.pair("thermometer"), curt = radio_.pair("light");
    ASSERT_EQ(radio_.fault(R"({"device":")" + curt + R"(","answers_at_most":3})"), 0);
    radio_.on_frame(slow, [&](const RADIO_FRAME_S& frame) {
        if (frame.endpoint == 0 || frame.command() != 0 || frame.payload().size() <= 2)
            return false;
        const std::string_view maker = "_TZ18_hometemp00000001";
        ByteWriter first_only;
        first_only.u8(0x18).u8(frame.sequence()).u8(1).le16(4).u8(0).u8(0x42).u8(maker.size());
        return radio_.send(slow, {0x0000, first_only.text(maker).take()}) == 0;
    });
    permit(60);
    pass(8000);

    ASSERT_THAT(records(lamp), SizeIs(1));
    // Differs from the 0x02600200 that the same names give as maker and model by the bit
    // 0x00400000. This device gets no bindings either.
    EXPECT_EQ(records(lamp)[0].uddd, 0x02200200U);
    EXPECT_THAT(records(lamp, FROM_HOST_E::described), SizeIs(1));
    EXPECT_THAT(bindings(lamp), IsEmpty());

    ASSERT_THAT(records(sockets), SizeIs(1));
    // The mask is full with sixteen endpoints. The 17th has no bit in it, but is described and
    // bound like the others: 17 endpoints with two clusters each.
    EXPECT_EQ(records(sockets)[0].sdMask, 0xFFFF);
    EXPECT_EQ(records(sockets)[0].devid[16], 0x0100);
    EXPECT_THAT(bindings(sockets), SizeIs(2 * 17));

    ASSERT_THAT(records(slow), SizeIs(1));
    EXPECT_TRUE(records(slow)[0].readOneByOne);
    // The mask leaves out the upper bits, so the check does not hang on the power source.
    EXPECT_EQ(records(slow)[0].uddd & 0x01FFFF, 0x0101U);
    EXPECT_THAT(bindings(slow), ElementsAre(0x10000, 0x10001, 0x10402, 0x10405));
    EXPECT_EQ(radio_.get(slow, {0, 0xFFDE}), RADIO_BYTES{0}) << "a sleeper keeps its power";

    EXPECT_THAT(records(curt), SizeIs(1)) << "it answers the first three attributes";
}

TEST_F(Joining, TakesAWholeRoomAtOnceWhoeverIsMute) {
    // A maker that is known with a model that is not, so the names do not shorten the interview.
    // Three endpoints with two clusters each make the six bindings expected below.
    RADIO_DEVICE_S row = *radio_kind("switch");
    row.model = "Triple";
    row.endpoints.push_back({3, 0x0100, {6}});
    row.link_key = uni_ascs_to_hex(SAFE_MODE_KEY);
    std::vector<std::string> ids;
    for (int i = 0; i < 50; ++i) ids.push_back(radio_.pair(row));
    // The first device gives no answer to the descriptor request (ZDO 0x0004) and so cannot
    // finish. The last one drops writes (command 2), which come after its record.
    radio_.on_frame(ids[0],
                    [](const auto& frame) { return frame.endpoint == 0 && frame.cluster == 4; });
    radio_.on_frame(ids[49],
                    [](const auto& frame) { return frame.endpoint && frame.command() == 2; });
    tal_zigbee_host_set_subdev_safemode(0, 1);
    // Has to last through the rejoin further down: 13 s and 180 s pass before it, 193 of the 250.
    permit(250);

    pass(13'000);
    for (const std::string& id : std::span(ids).subspan(1)) {
        ASSERT_THAT(records(id), SizeIs(1)) << id;
        EXPECT_THAT(bindings(id), SizeIs(6));
        // The write to 0xFFC1 brings it to 0. The device that drops writes still has 1 there.
        EXPECT_EQ(radio_.get(id, {0, 0xFFC1}), RADIO_BYTES{id == ids[49]});
    }
    // Enough for the mute ones to be given up. No deadline, join entry or search may be left over
    // from any of them.
    pass(180'000, 1000);
    EXPECT_EQ(dev_join_next_deadline(), INT64_MAX);
    for (const std::string& id : ids) EXPECT_EQ(get_dev_z3_table(id), nullptr);
    EXPECT_FALSE(discovery_has_task(*z3_eui64_parse(ids[0])));
    EXPECT_THAT(records(ids[0]), IsEmpty());

    // Takes the handler away, and the device that failed before joins in the usual way.
    radio_.on_frame(ids[0], nullptr);
    radio_.rejoin(ids[0]);
    pass(1000);
    EXPECT_THAT(records(ids[0]), SizeIs(1));

    EXPECT_EQ(tal_zigbee_host_delete_device(0, {ids[1]}), 0);
    pass(1000);
    EXPECT_FALSE(radio_.state(ids[1])->joined);
}

TEST_F(Joining, SendsAStrangerAwayUnlessTheWhitelistHasIt) {
    const std::string listed = join("light"), expired = join("light");
    permit(0);
    pass(5000, 1000);
    // Makes strangers of both lamps, though they are still in the network and have its key.
    tal_zigbee_host_clear_device_table(0);
    EXPECT_THAT(host_operate_cbs().device_table_load(), IsEmpty());
    // Two seconds later the second entry, made for 1 s, has run out, while the first still holds.
    whitelist_timeout_add(listed, 60);
    whitelist_timeout_add(expired, 1);
    pass(2000, 1000);

    messages_.clear();
    // Asks both nodes for their long address (ZDO 0x0001). The answers are what makes the host
    // notice them; the closing le16(0) covers request type and start index.
    for (const auto& id : {listed, expired})
        tal_zigbee_host_send_zdo(
            0, {.nodeId = radio_.state(id)->node_id,
                .clusterId = 0x0001,
                .data = ByteWriter().u8(1).le16(radio_.state(id)->node_id).le16(0).take()});
    pass(1000);
    EXPECT_THAT(records(listed), SizeIs(1));
    EXPECT_TRUE(obeys(listed));
    EXPECT_THAT(records(expired), IsEmpty());
    EXPECT_FALSE(radio_.state(expired)->joined);
    EXPECT_THAT(host_operate_cbs().device_table_load(), SizeIs(1));
}

TEST_F(Joining, LetsInTheOneDeviceWhoseInstallCodeItHas) {
    RADIO_DEVICE_S row = *radio_kind("light");
    row.install_code = uni_ascs_to_hex("000102030405060708090A0B0C0D0E0FE913");
    const std::string coded = radio_.pair(row), other = radio_.pair("light");
    // The 18 bytes are a code of 16 and its checksum of 2. They are not filled in yet, so the
    // first call is turned down.
    Z3_INSTALL_CODE_S install{.eui64 = *z3_eui64_parse(coded), .code_len = 18};
    EXPECT_EQ(tal_zigbee_host_install_code_info(0, install), ZB_BAD_CRC);
    std::ranges::copy(row.install_code, install.code.begin());
    // Opens the network for this one id. There is no permit call in the test, and the other lamp
    // must stay outside.
    EXPECT_EQ(tal_zigbee_host_install_code_info(0, install), 0);
    pass(1500);
    EXPECT_THAT(records(coded), SizeIs(1));
    EXPECT_FALSE(radio_.state(other)->joined);
}

TEST_F(Joining, ForgetsADeletedZoneAndAGreenPowerSwitch) {
    const std::string door = join("door");
    ASSERT_THAT(host_operate_cbs().iaszone_table_load(), SizeIs(1));
    // Deleting must clear both tables, the zones and the devices, and send the contact away.
    EXPECT_EQ(tal_zigbee_host_delete_device(0, {door}), 0);
    pass(100);
    EXPECT_FALSE(radio_.state(door)->joined);
    EXPECT_THAT(host_operate_cbs().iaszone_table_load(), IsEmpty());
    EXPECT_THAT(host_operate_cbs().device_table_load(), IsEmpty());

    const std::string rocker = radio_.pair("rocker");
    ASSERT_EQ(tal_zigbee_host_permit_join_gp(0, true), 0);
    pass(1500);
    // A Green Power switch has a source id of four bytes, which fills the lower half of the id
    // text.
    ASSERT_THAT(records("0000000001020304"), SizeIs(1));
    // Moves the switch's frame counter on before the radio loses what it knows.
    for (int i = 0; i < 3; ++i) radio_.press(rocker), settle();
    EXPECT_EQ(tal_zigbee_host_save_ncp_info(0, false), 0);
    restart_radio(R"({"forget":true})");
    EXPECT_EQ(tal_zigbee_host_restore_ncp_info(0, 0), 0);
    settle();
    const auto given = radio_.state().commands;
    const auto pairing = std::ranges::find(given, PAIR_GREEN_POWER, &RADIO_COMMAND_S::id);
    ASSERT_NE(pairing, given.end());
    EXPECT_EQ(pairing->parameters[45], 4) << "the frames that it has sent count no more";
    // The first round hears the press and then deletes the switch; the second must hear nothing.
    // Deleting it once more still returns 0. Its frames carry an id of zeros, hence the text that
    // is searched for.
    for (const size_t heard : {1, 0}) {
        messages_.clear();
        radio_.press(rocker);
        settle();
        EXPECT_EQ(frames_of("0000000000000000", 0x0021), heard);
        EXPECT_EQ(tal_zigbee_host_delete_device(0, {"0000000001020304", false, 0xFFFF, 0xA1E0}), 0);
    }
}

TEST_F(Joining, WritesNothingForRemovedDevicesThatGoOnTalking) {
    const std::string ids[] = {join("plug"), join("plug")};
    permit(0);
    // Lets both joins settle, so the list of unsettled devices changes no more on their account.
    pass(8000, 500);
    // Drops the leave request (0x0034), so the plugs stay in the network and go on sending.
    for (const std::string& id : ids)
        radio_.on_frame(id, [](const auto& f) { return f.endpoint == 0 && f.cluster == 0x34; });
    for (const std::string& id : ids) (void)tal_zigbee_host_delete_device(0, {id});
    pass(2000);
    const auto noted = host_operate_cbs().unsettled_load();
    // 200 s in turns of 5 s. Each device alone and the change between the two must leave the
    // stored list as it was after the deletion.
    for (int i = 0; i < 40; i++) {
        radio_.press(ids[i % 2]);
        pass(5000, 500);
        EXPECT_EQ(host_operate_cbs().unsettled_load(), noted);
    }
}

TEST_F(Joining, OffersADeviceItsOwnImage) {
    const std::string light = join("light");
    std::filesystem::create_directory("/tmp/ota-files");
    // An image for the radio is no image for a device: with this file alone the start returns 1.
    // An unknown device gives 2.
    put_file("/tmp/ota-files/NcpUpgrade.ota", StandInRadio::firmware(0x100B, 300));
    EXPECT_EQ(tal_zigbee_host_start_ota_device(0, light), 1);
    // Version 0x46 is one above the 0x45 that the devices report.
    put_file("/tmp/ota-files/ZigbeeDevUpgrade.ota", StandInRadio::device_image(0x46, 300));
    EXPECT_EQ(tal_zigbee_host_start_ota_device(0, "0123456789abcdef"), 2);
    EXPECT_EQ(tal_zigbee_host_start_ota_device(0, light), 0);
    pass(3000);
    EXPECT_THAT(got<Z3_OTA_PROGRESS_S>(FROM_HOST_E::update_progress), SizeIs(1));
    const auto ends = got<Z3_OTA_END_S>(FROM_HOST_E::update_end);
    ASSERT_THAT(ends, SizeIs(1));
    EXPECT_EQ(std::tuple(zb_eui64_text(ends[0].eui64), ends[0].status, ends[0].version),
              std::tuple(light, 0, 0x46));

    // Without its file the update of the radio still returns 0, and the firmware stays what it
    // was.
    std::filesystem::remove("/tmp/ota-files/NcpUpgrade.ota");
    EXPECT_EQ(tal_zigbee_host_start_ota_ncp(0), 0);
    EXPECT_EQ(radio_.state().firmware, 0x100A);
}

TEST_F(Joining, TellsTheLinkQualityOfEveryNode) {
    for (int i = 0; i < 20; ++i) radio_.pair("light");
    permit(60);
    pass(3000);
    messages_.clear();
    EXPECT_EQ(lqi_all_nodes_request(), 0);
    pass(1000);
    // A multiset, so that a node told twice would be noticed.
    std::multiset<std::string> nodes;
    int behind_a_relay = 0;
    // The coordinator has node id 0; any other parent is a relay.
    for (const auto& link : got<Z3_LINK_QUALITY_S>(FROM_HOST_E::link_quality))
        nodes.insert(link.id), behind_a_relay += link.parent_node_id != 0;
    for (const auto& device : radio_.state().devices) EXPECT_EQ(nodes.count(device.id), 1U);
    EXPECT_EQ(behind_a_relay, 4);
}

TEST_F(Joining, ScansAgainAfterAResetAndEndsARadioTest) {
    // The mask has one bit for each channel, 11 and 20 here. The reset cuts this scan off, and the
    // host must not go on believing that it runs.
    rori_host_network_scan_start(1 << 11 | 1 << 20);
    restart_radio(R"({"reset":true})");
    messages_.clear();
    rori_host_network_scan_start(1 << 11 | 1 << 20);
    // Asked for while the second scan is running. It brings no result of its own: one scan is
    // told, and it ends with channel 20.
    rori_host_network_scan_start(1 << 12);
    pass(3000, 250);
    const auto scans = got<Z3_SCAN_S>(FROM_HOST_E::scan);
    ASSERT_THAT(scans, SizeIs(1));
    EXPECT_EQ(scans[0].results.back().channel, 20);

    // Split in two, as \xAA would otherwise take the digits behind it into the escape.
    const auto packet = bytes_of(
        "\x55\xAA"
        "0123456789..");
    tal_zigbee_host_start_rf_test(0, {.type = 1, .channel = 11});
    EXPECT_EQ(tal_zigbee_host_send_rf_test_pack(0, packet, 3), 0);
    pass(100);
    EXPECT_EQ(tal_zigbee_host_get_rf_test_result(0), 3);
    tal_zigbee_host_start_rf_test(0, {.type = 1, .channel = 11});
    // Starting with the type STOP ends the test mode, after which packets are refused.
    tal_zigbee_host_start_rf_test(0, {.type = Z3_RF_TEST_STOP});
    EXPECT_NE(tal_zigbee_host_send_rf_test_pack(0, packet, 1), 0);
}

using Backup = Joining;

TEST_F(Backup, RaisesTheCounterByKindAndRange) {
    ASSERT_EQ(tal_zigbee_host_save_ncp_info(0, false), 0);
    // The counter is rounded down to 0x1000 and raised by 0x1000000 for kind 0, 0x10000 for kind 1
    // and nothing for kind 2: 0x12345 becomes 0x12000, then 0x1012000, 0x22000 or 0x12000. If the
    // large step would overflow, the small one is taken (0xFF000000 to 0xFF010000); if that
    // overflows too, the result is 0xFFFFF000. A counter already there goes to 0x7FFFF000.
    const struct {
        uint32_t stored;
        uint8_t kind;
        uint32_t restored;
    } cases[] = {
        {0x12345, 0, 0x1012000},     {0x12345, 1, 0x22000},       {0x12345, 2, 0x12000},
        {0xFEFFFFFF, 0, 0xFFFFF000}, {0xFF000000, 0, 0xFF010000}, {0xFFFF0000, 1, 0xFFFFF000},
        {0xFFFFF000, 0, 0x7FFFF000},
    };
    for (const auto& c : cases) {
        TAL_ZG_NWK_DATA_S stored = backup();
        stored.network_fc = c.stored;
        ASSERT_EQ(host_operate_cbs().nwk_info_save(stored), 0);
        // The radio has to lose its network first, since a restore is refused while it has one.
        restart_radio(R"({"forget":true})");
        EXPECT_EQ(tal_zigbee_host_restore_ncp_info(0, c.kind), 0);
        // The raised value is stored as well as given to the radio, so a second restore starts
        // from there.
        EXPECT_EQ(backup().network_fc, c.restored) << std::hex << c.stored;
        EXPECT_EQ(radio_.state().network.frame_counter, c.restored);
        settle();
    }
}

TEST_F(Backup, ARefreshRenewsWhatARestoreWouldGetWrong) {
    using DATA = TAL_ZG_NWK_DATA_S;
    // Gives the stored counters below a fixed distance: 0xFFF0 lies 0x10010 behind and is renewed,
    // 0x18000 lies 0x8000 behind and counts as fresh. The smaller step of a restore, 0x10000,
    // would make up for the second but not for the first.
    ASSERT_EQ(tal_zigbee_host_set_nwk_frame_counter(0, 0x20000), 0);
    ASSERT_EQ(tal_zigbee_host_save_ncp_info(0, false), 0);
    const DATA saved = backup();
    const struct {
        const char* what;
        void (*change)(DATA&);
        int ret;
    } cases[] = {
        {"PAN id", [](DATA& d) { d.pan_id = 7; }, 0},
        {"channel", [](DATA& d) { d.radio_channel = 26; }, 0},
        {"key", [](DATA& d) { d.network_key[0] ^= 1; }, 0},
        {"its sequence", [](DATA& d) { d.network_key_seq ^= 1; }, 0},
        {"counter", [](DATA& d) { d.network_fc = 0xFFF0; }, 0},
        {"hardly the counter", [](DATA& d) { d.network_fc = 0x18000; }, Z3_BACKUP_IS_FRESH},
        {"address", [](DATA& d) { d.eui64[0] ^= 1; }, Z3_BACKUP_IS_FRESH},
        {"all", [](DATA& d) { d.extended_pan_id[0] ^= 1; }, Z3_BACKUP_OF_ANOTHER},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        DATA stored = saved;
        c.change(stored);
        ASSERT_EQ(host_operate_cbs().nwk_info_save(stored), 0);
        EXPECT_EQ(tal_zigbee_host_save_ncp_info(0, true), c.ret);
        // A backup that is fresh or of another network must stay as it was, with the changed field
        // still in it.
        DATA expected = c.ret == 0 ? saved : stored;
        // The radio's counter may have moved on, so it is left out of the comparison and checked
        // against its lower limit instead.
        expected.network_fc = backup().network_fc;
        EXPECT_EQ(backup(), expected);
        EXPECT_GE(expected.network_fc, c.ret == 0 ? saved.network_fc : stored.network_fc);
    }
}

TEST_F(Backup, ARefreshNeedsNoAddressOfTheRadio) {
    ASSERT_EQ(tal_zigbee_host_save_ncp_info(0, false), 0);
    // Puts the radio far ahead of the backup, so that the refresh has something to write. The
    // address cannot be read then, and the backup must still have one.
    ASSERT_EQ(tal_zigbee_host_set_nwk_frame_counter(0, 0x2000000), 0);
    refuse(LOOK_UP_ADDRESS, 10);
    EXPECT_EQ(tal_zigbee_host_save_ncp_info(0, true), 0);
    EXPECT_GE(backup().network_fc, 0x2000000U);
    EXPECT_NE(backup().eui64, EUI64{});
}

TEST_F(Backup, GivesANewRadioTheNetworkOrSaysWhyNot) {
    const std::string light = join("light");
    EXPECT_EQ(tal_zigbee_host_restore_ncp_info(0, 0), -1) << "there is none yet";
    // Three refusals make the save fail with the radio's status, two do not: the key is asked for
    // up to three times.
    refuse(GET_KEY, 3);
    EXPECT_EQ(tal_zigbee_host_save_ncp_info(0, true), 112);
    refuse(GET_KEY, 2);
    ASSERT_EQ(tal_zigbee_host_save_ncp_info(0, true), 0);
    EXPECT_EQ(backup().pan_id, 0x1A2B) << "without a file all is saved";
    ASSERT_EQ(tal_zigbee_host_set_channel(0, 20), 0);
    pass(2000, 500);
    ASSERT_EQ(tal_zigbee_host_save_ncp_info(0, true), 0);
    const TAL_ZG_NWK_DATA_S saved = backup();
    EXPECT_EQ(saved.radio_channel, 20);

    // Refused, and the backup must come out unchanged: a raised counter must not be stored for a
    // restore that did not happen.
    EXPECT_NE(tal_zigbee_host_restore_ncp_info(0, 0), 0) << "the radio has a network";
    EXPECT_EQ(backup(), saved);
    settle();

    restart_radio(R"({"new_chip":true})");
    // Fails the restore at each of three commands in turn. The status is handed back, no network
    // is left half formed, and the next attempt begins anew.
    for (const int command : {SET_SECURITY, SET_VALUE, FORM_NETWORK}) {
        refuse(command);
        EXPECT_EQ(tal_zigbee_host_restore_ncp_info(0, 1), 112) << command;
        EXPECT_FALSE(radio_.state().network.formed);
        settle();
    }
    EXPECT_EQ(tal_zigbee_host_restore_ncp_info(0, 0), 0);
    pass(2000, 500);
    // The new chip takes the address of the old one, and the lamp obeys without having joined
    // again.
    EXPECT_EQ(radio_.state().eui, saved.eui64);
    EXPECT_TRUE(obeys(light));

    tal_zigbee_host_print_ncp_all_info(0);
    // Without spaces and in capitals, a key would be found even if it were printed in pairs or in
    // small letters.
    std::erase(log_, ' ');
    std::ranges::transform(log_, log_.begin(), ::toupper);
    for (const ZB_KEY& key : {saved.network_key, saved.global_key})
        EXPECT_EQ(log_.find(uni_hex_to_ascs(key)), log_.npos);
}

}  // namespace
