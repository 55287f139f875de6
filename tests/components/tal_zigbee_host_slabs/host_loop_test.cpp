// The host's loop between a radio and a device layer that the test plays, by a
// clock that it moves.
#include <gmock/gmock.h>

#include <deque>
#include <numeric>

#include "host_bytes.h"
#include "platform/zigbee/device_table.h"
#include "platform/zigbee/ias_zone.h"
#include "runtime/hex_text.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_time.h"
#include "subdev/subdev_ext_api.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/join/join_table.h"
#include "tal_zigbee_host_slabs/loop/host_commands.h"
#include "tal_zigbee_host_slabs/loop/host_operate.h"
#include "tal_zigbee_host_slabs/loop/host_process.h"
#include "tal_zigbee_host_slabs/ncp/ncp_config.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/rori_gw_host_init.h"
#include "temp_dir.h"
#include "test_clock.h"
#include "tests/mutator.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using TEXTS = std::vector<std::string>;

constexpr uint16_t LAMP_NODE = 0x1A2B;
constexpr EUI64 STRANGER = {1};
// No real descriptor: host_channel_open() returns it and pass() recognises by it that the host
// wants to hear of messages.
constexpr int SOCKET = 99;
constexpr int64_t MINUTE_MS = 60'000, HOUR_MS = 60 * MINUTE_MS;

// Messages on their way to the host; host_channel_recv() takes them from the front.
std::deque<TY_Z3_MSG_S> waiting;
// Messages from the host. Those of one port stay in the order in which they were sent, which
// take() relies on.
std::multimap<uint16_t, TY_Z3_MSG_S> told;  // by port
bool installer_devices = false;

// Knows the lamp, with Level on endpoint 2; and node N as the device that begins with N.
struct RADIO_S {
    TEXTS calls;
    std::map<std::string, int> results;  // by the call's first word; else 0
    // Frames are kept here and not in calls, with results["send"] as the radio's answer. Refused
    // frames are recorded too.
    std::vector<TY_APS_FRAME_S> frames;
    int state = ZB_JOINED;
    std::string eui = "00000000000000aa";
    uint16_t code = 1;
    // Entries of the source route table: a node and the index of the entry that is one hop closer
    // to the radio.
    std::vector<std::pair<uint16_t, uint8_t>> routes;
    // Runs inside the radio's main loop, so a test can let time pass or messages arrive while the
    // host is held up there.
    std::function<void()> tick = [] {};

    int call(const std::string& name, const auto&... arguments) {
        // PrintToString puts strings in quotes and writes truth values as words, which gives texts
        // such as delete "00000000AABBCCDD" true 5 41440. It would print an 8-bit number as a
        // character, hence the unary plus in some of the calls below.
        std::stringstream text;
        ((text << name) << ... << (' ' + testing::PrintToString(arguments)));
        calls.push_back(text.str());
        // A name that isn't in the map yet is added with 0, so a call succeeds unless a test has
        // said otherwise.
        return results[name];
    }
} radio;

// Builds the table of functions through which the host reaches its radio. Commands are recorded
// and answered from radio.results, queries are answered from the other fields, and the callbacks
// that the host registers are stored where the tests call them as the radio would.
RORI_HOST_API_S played_api() {
    RORI_HOST_API_S api;
    api.rori_host_api_set_report_cbs = [](const auto& cbs) { return host_report_cbs() = cbs, 0; };
    api.rori_host_api_host_operate_cbs_reg = [](const auto& cbs) {
        return host_operate_cbs() = cbs, 0;
    };
    api.rori_host_api_main_loop = [] { return radio.tick(), 0; };
    api.rori_host_api_get_network_status = [] { return radio.state; };
    api.rori_host_api_get_packet_buffer_free_count = [] { return 200; };
    api.rori_host_api_get_zcl_next_seq = [] { return 0x42; };
    api.rori_host_api_get_ncp_ver = [](Z3_NCP_VER_S& ncp) {
        // An empty version stands for a radio that hasn't answered yet.
        return ncp.ver = radio.state == ZB_STATE_UNKNOWN ? "" : "1.0.10", 0;
    };
    api.rori_host_api_get_network_info = [](TAL_ZG_NWK_INFO_S& info) {
        info = {.nodeEuiStr = radio.eui,
                .nwk_key = {7},
                .manufacturer_code = radio.code,
                .radioTxPower = 3};
        return 0;
    };
    api.rori_host_api_leave_network = [](bool keep) { return radio.call("leave", keep); };
    api.rori_host_api_create_network = [](bool, uint16_t pan, int8_t, uint8_t) {
        return radio.call("form", pan);
    };
    api.rori_host_api_save_ncp_info = [](bool refresh) { return radio.call("save", refresh); };
    api.rori_host_api_restore_ncp_info = [](uint8_t kind) { return radio.call("restore", +kind); };
    api.rori_host_api_enable_permit_join = [](uint16_t s) { return radio.call("open", s); };
    api.rori_host_api_disable_permit_join = [] { return radio.call("close"); };
    api.rori_host_api_permit_join_gp = [](bool) { return 0; };
    api.rori_host_api_set_network_status = [](int permit) { return radio.call("permit", permit); };
    api.rori_host_api_set_radio_power = [](int8_t dbm) { return radio.call("power", +dbm); };
    // The level arrives as an unsigned byte but is meant with its sign: 194 must show as -62.
    api.rori_host_api_set_ncp_cca = [](uint8_t dbm) { return radio.call("cca", +int8_t(dbm)); };
    api.rori_host_api_set_ncp_mac = [](std::string_view) { return radio.call("mac"); };
    api.rori_host_api_send_manytoone = [] { return radio.call("routes"); };
    api.rori_host_api_send_rf_test_pack = [](ZB_BYTES, uint16_t) { return radio.call("packet"); };
    api.rori_host_api_get_rf_test_result = [] { return 2; };
    api.rori_host_api_delete_device = [](const Z3_DELETE_S& d) {
        return radio.call("delete", d.id, d.no_retry, d.node_id, d.profile_id);
    };
    // ZDO and ZCL frames end up in the same list, since the tests tell them apart by their
    // content.
    api.rori_host_api_send_zdo = api.rori_host_api_send_zcl = [](const TY_APS_FRAME_S& frame) {
        return radio.frames.push_back(frame), radio.results["send"];
    };
    api.rori_host_api_find_node_id = [](std::string_view id, uint8_t endpoint) -> int {
        // The lamp has the endpoints up to 2, and 0xFF asks for the device as such. With any other
        // endpoint or id the host has to find its own way.
        return id == LAMP_ID && (endpoint <= 2 || endpoint == 0xFF) ? LAMP_NODE : ZB_NO_NODE;
    };
    api.rori_host_api_find_endpoint = [](const Z3_ENDPOINT_QUERY_S& query, Z3_ENDPOINT_S& found) {
        // Only Level leads to an endpoint here; 0 means found and 1 not found.
        return query.dev_id == LAMP_ID && query.cluster_id == 8 ? found = {2, LAMP_NODE}, 0 : 1;
    };
    api.rori_host_api_get_eui64 = [](EUI64& eui64, uint16_t node) {
        // Node 0xBAD fails although the address has been written, so the host must go by the
        // result and not by the address.
        return eui64 = node == LAMP_NODE ? LAMP : EUI64{uint8_t(node)}, node == 0xBAD ? -1 : 0;
    };
    api.rori_host_api_get_source_route_table_size = []() -> uint8_t {
        return uint8_t(radio.routes.size());
    };
    api.rori_host_api_get_source_route_table_entry = [](uint8_t index, uint16_t& node,
                                                        uint8_t& closer) {
        // An index past the end gives an error and leaves both outputs as they were.
        return index < radio.routes.size() ? std::tie(node, closer) = radio.routes[index], 0 : 2;
    };
    api.rori_host_api_get_ncp_node_id = []() -> uint16_t { return 0; };
    return api;
}

}  // namespace

void ncpKeepFrames(uint16_t ms) {
    // Stands in for the function of this name that the host calls, so a change of the radio's
    // patience shows among the other calls.
    radio.call("keep", ms);
}

namespace {

class HostLoop : public testing::Test {
protected:
    void SetUp() override {
        // The clock must stand before the host starts, or its first deadlines would hang on real
        // time.
        clock_stop();
        ASSERT_EQ(rori_gw_host_process_init(), 0);
        ASSERT_EQ(rori_gw_host_set_path({.storage_dir = dir.path(), .backup_dir = dir.path()}), 0);
        stack(ZB_NETWORK_UP);
        // What the host tells at its start is thrown away, so a test sees only what it causes.
        told.clear();
    }

    // As the real loop: a pass only when the host has said that there is work.
    static void pass(int64_t ms = 0) {
        // Polls when a deadline is due or a message waits on a socket the host is listening to,
        // else moves the clock to the next deadline or to the end. With 100 ms to pass and a
        // deadline in 30, it advances 30, polls and asks again. A host that names another
        // descriptor, as in a pause, doesn't get its messages.
        const int64_t end_ms = plat_now_ms() + ms;
        for (int passes = 0; passes < 5000; ++passes) {
            const HOST_WAIT_S wait = rori_gw_host_process_wait();
            if (wait.until_ms <= plat_now_ms() || (wait.fd == SOCKET && !waiting.empty()))
                rori_gw_host_process_poll();
            else if (plat_now_ms() < end_ms)
                clock_pass(std::min(wait.until_ms, end_ms) - plat_now_ms());
            else
                return;
        }
        // Reached when 5000 rounds weren't enough, for instance because a deadline that is due is
        // never moved on.
        FAIL() << "the loop never rests";
    }

    static void send(TO_HOST_E type, const auto&... payload) {
        waiting.push_back(host_msg(type, payload...));
        // After a message the host waits 10 ms before it takes the next, so this leaves it ready
        // for another send().
        pass(10);
    }

    static void stack(uint8_t status) {
        // The state changes before the report, since the host may ask for it while it handles the
        // status. Every status but ZB_NETWORK_UP counts as having no network.
        radio.state = status == ZB_NETWORK_UP ? ZB_JOINED : ZB_NO_NETWORK;
        host_report_cbs().stack_status(status);
        pass();
    }

    // These take what they show.
    static TEXTS calls() { return std::exchange(radio.calls, {}); }
    static std::vector<uint32_t> types() {
        std::vector<uint32_t> all;
        // Also empties the list, for both ports.
        for (const auto& [port, msg] : std::exchange(told, {})) all.push_back(msg.type);
        return all;
    }
    template <class PAYLOAD>
    static PAYLOAD take(FROM_HOST_E type, uint16_t port = Z3_DEVICE_LAYER_PORT) {
        // Finds the oldest message of that type, so repeated calls give them in the order they
        // were sent. Others stay in the list.
        const auto it = std::ranges::find_if(told, [&](const auto& sent) {
            return sent.first == port && sent.second.type == uint32_t(type);
        });
        PAYLOAD payload{};
        // The test for the end must come first, as nothing can be extracted there. If none is
        // found the expectation fails and an empty payload is returned.
        EXPECT_TRUE(it != told.end() && host_decode(told.extract(it).mapped().payload, payload));
        return payload;
    }

    static bool commands_pass() {
        // Shows whether an ordinary command reaches the radio at this moment, and leaves no frame
        // behind.
        send(TO_HOST_E::send_frame, ON);
        return !std::exchange(radio.frames, {}).empty();
    }

    static void delete_too_early() {
        // The radio refuses because it isn't ready. Clearing the results at the end lets a later
        // attempt succeed; the refused call stays in the list.
        radio.results["delete"] = Z3_HOST_NOT_READY;
        send(TO_HOST_E::delete_device, Z3_DELETE_S{LAMP_ID});
        radio.results.clear();
    }

    static int hear(uint16_t cluster, uint8_t cmd_type, uint8_t cmd, uint8_t seq,
                    const std::string& data) {
        // The list is emptied first, so the result counts only the messages that this one frame
        // from the lamp brought about.
        told.clear();
        host_report_cbs().command_received({.eui64 = LAMP,
                                            .nodeId = LAMP_NODE,
                                            .clusterId = cluster,
                                            .srcEp = 1,
                                            .cmdType = cmd_type,
                                            .cmdId = cmd,
                                            .zclSeq = seq,
                                            .lastHopLqi = 200,
                                            .data = bytes_from(data)});
        return int(told.size());
    }

    // Cluster command 1 of cluster 6 to endpoint 1, which goes out as the bytes 11 42 01.
    static inline const TY_APS_FRAME_S ON{
        .eui64 = LAMP, .clusterId = 6, .dstEp = 1, .cmdType = 2, .cmdId = 1};
    // PAN id 77, power 8 and channel 15, as the recorded calls show.
    static constexpr Z3_FORM_S FORM{false, true, 77, 8, 15, 1};
    TempDir dir;
};

// --- messages

TEST_F(HostLoop, TakesALoneMessageAtOnceAndTheNextAfter10Ms) {
    // The message in the middle brings no answer but takes its turn at 10 ms. The third is
    // therefore taken at 20 ms, and at 19 nothing more has been told.
    waiting = {host_msg(TO_HOST_E::link_check), {0x0010, {}}, host_msg(TO_HOST_E::link_check)};
    pass();
    EXPECT_EQ(take<Z3_VERSION_S>(FROM_HOST_E::link_check).ver, "1.0.10");
    pass(19);
    EXPECT_THAT(types(), IsEmpty());
    pass(10'000);
    EXPECT_THAT(types(), ElementsAre(0x1006));
}

TEST_F(HostLoop, ShortMessagesAndBadIdsNeverReachTheRadio) {
    // The last digit isn't hexadecimal, and the next id is only half as long as it should be.
    // Neither may lead to a call.
    send(TO_HOST_E::set_ncp_mac, Z3_ID_S{"112233445566778g"});
    send(TO_HOST_E::delete_device, Z3_DELETE_S{"11223344"});
    send(TO_HOST_E::delete_device, Z3_DELETE_S{"00000000AABBCCDD", true, 5, 0xA1E0});
    EXPECT_THAT(calls(), ElementsAre("delete \"00000000AABBCCDD\" true 5 41440"));

    // The shortest payload that each command accepts, by message type. A command that isn't listed
    // accepts an empty one.
    const std::map<uint32_t, size_t> needs = {
        {0x0022, 1},  {0x1027, 1},  {0x2012, 1},  {0x20F1, 1},  {0x300B, 1},  {0x0002, 2},
        {0x0013, 4},  {0x0021, 4},  {0x2021, 4},  {0x2022, 4},  {0x0001, 16}, {0x0007, 16},
        {0x2020, 16}, {0x0004, 22}, {0x000B, 24}, {0x0009, 32}, {0x000D, 32}, {0x0015, 32},
        {0x2011, 32}, {0x20F3, 34}, {0x0016, 36}, {0x2009, 40}, {0x0020, 8}};
    // Fails when a command is added or removed, as a reminder that the sizes above have to be
    // checked as well.
    ASSERT_EQ(rori_host_msg_handler_table().size(), 39U);
    for (const HOST_COMMAND_S& command : rori_host_msg_handler_table()) {
        SCOPED_TRACE(uint32_t(command.type));
        const auto need = needs.find(uint32_t(command.type));
        if (need != needs.end()) {
            calls();
            // One byte too few must be refused before the radio is touched, so the calls of the
            // command before are thrown away first.
            EXPECT_FALSE(command.run(BYTES(need->second - 1)));
            EXPECT_THAT(calls(), IsEmpty());
        }
        EXPECT_TRUE(command.run(BYTES(need == needs.end() ? 0 : need->second)));
        // The longest payload with every bit set only has to be survived; its result doesn't
        // matter.
        command.run(BYTES(Z3_PAYLOAD_MAX, 0xFF));
    }
}

// The radio has one time for all, and may look at it only when it is over.
TEST_F(HostLoop, AFrameThatOpensADoorShortensTheRadiosPatienceForAWhile) {
    TY_APS_FRAME_S unlock = ON;
    unlock.keepMs = 7500;
    const auto after = [](int64_t ms, const TY_APS_FRAME_S& frame) {
        pass(ms);
        send(TO_HOST_E::send_frame, frame);
        return calls();
    };
    EXPECT_THAT(after(0, ON), IsEmpty());
    // Every send() takes another 10 ms. The ON after it comes at 7010 ms, within the 7500, and
    // changes nothing; the next comes at about 8.5 s and is the first to set the time back, with
    // keep 0. Once that is done, frames bring no further call.
    EXPECT_THAT(after(0, unlock), ElementsAre("keep 7500"));
    EXPECT_THAT(after(7000, ON), IsEmpty());
    EXPECT_THAT(after(1500, ON), ElementsAre("keep 0"));
    EXPECT_THAT(after(0, ON), IsEmpty());
}

TEST_F(HostLoop, OnlyAnOpenThatWorkedHoldsOffTheNext) {
    const auto permit = [](uint16_t seconds, int64_t after_ms = 0) {
        pass(after_ms);
        send(TO_HOST_E::permit_join, seconds);
        return calls();
    };
    // A refused open doesn't hold off the next one, so the same request a moment later goes to the
    // radio again.
    radio.results["open"] = 0xA1;
    EXPECT_THAT(permit(60), ElementsAre("open 60", "permit 1"));
    radio.results["open"] = 0;
    EXPECT_THAT(permit(60), ElementsAre("open 60", "permit 1"));
    // About 5 s after the open that worked, only the permit state is renewed; after about 9 s the
    // radio is asked again.
    EXPECT_THAT(permit(170, 5000), ElementsAre("permit 2"));
    EXPECT_THAT(permit(170, 4000), ElementsAre("open 170", "permit 2"));
    // 0xFFFF closes the network although it is the largest number. Closing also ends the holding
    // off, so the 60 after it opens at once.
    EXPECT_THAT(permit(0xFFFF), ElementsAre("permit 2", "close"));
    EXPECT_THAT(permit(60), ElementsAre("open 60", "permit 1"));
    EXPECT_THAT(permit(0), ElementsAre("permit 0", "close"));
}

TEST_F(HostLoop, AWindowOutlivesAResetOfTheRadio) {
    // The window counts from the request, even though the radio refused it: 30 s later 140 of the
    // 170 seconds are left, after another 30 s 110.
    radio.results["open"] = Z3_HOST_NOT_READY;
    send(TO_HOST_E::permit_join, uint16_t{170});
    calls();
    radio.results.clear();
    for (const char* left : {"open 140", "open 110"}) {
        pass(30'000);
        stack(ZB_NETWORK_UP);
        EXPECT_THAT(calls(), Contains(left));
    }
    // A closed window must not come back with the next reset.
    send(TO_HOST_E::permit_join, uint16_t{0});
    calls();
    stack(ZB_NETWORK_UP);
    EXPECT_THAT(calls(), IsEmpty());
}

TEST_F(HostLoop, ADeviceThatIsDeletedWhileTheRadioIsDownGoesAfterwards) {
    delete_too_early();
    // Two calls, because the refused attempt is still in the list along with its repetition. The
    // second time the device is no longer waiting to be deleted.
    for (const size_t deletes : {2, 0}) {
        stack(ZB_NETWORK_UP);
        EXPECT_THAT(calls(), SizeIs(deletes));
    }
}

TEST_F(HostLoop, TheDebugPortGetsNoKey) {
    send(TO_HOST_E::debug_network_info);
    // The same message goes to both ports; only the copy for the debug port has its key blanked.
    EXPECT_EQ(take<TAL_ZG_NWK_INFO_S>(FROM_HOST_E::debug_network_info).nwk_key, ZB_KEY{7});
    EXPECT_EQ(take<TAL_ZG_NWK_INFO_S>(FROM_HOST_E::debug_network_info, Z3_DEBUG_PORT).nwk_key,
              ZB_KEY{});
}

TEST_F(HostLoop, TimeIsUsedOnceAndSetsTheClockOnlyInAProcess) {
    // Without a time the answer is 0, and the host asks the device layer for one with message
    // 0x1007.
    EXPECT_EQ(host_report_cbs().get_utc_time(), 0U);
    EXPECT_THAT(types(), ElementsAre(0x1007));
    // The thread comes first, because a clock that has been set would stay set and the check for
    // "not set" could no longer fail.
    for (const bool thread_mode : {true, false}) {
        rori_gw_host_config_save({.thread_mode = thread_mode});
        send(TO_HOST_E::time, Z3_TIME_S{1, 2, 1'700'000'000, 7200});
        send(TO_HOST_E::time_zone, int32_t{-3600});
        EXPECT_EQ(uni_time_get_posix() >= 1'700'000'000, !thread_mode);
        EXPECT_EQ(uni_get_time_zone_seconds() == -3600, !thread_mode);
    }
    // The local time is taken by itself and leaves the other one in place; a second question for
    // UTC then finds nothing.
    EXPECT_EQ(host_report_cbs().get_local_time(), 2U);
    EXPECT_EQ(host_report_cbs().get_utc_time(), 1U);
    EXPECT_EQ(host_report_cbs().get_utc_time(), 0U);

    send(TO_HOST_E::time, Z3_TIME_S{3, 4, 1'700'000'000, 7200});  // asked for twice
    // A time that nobody fetched for an hour is too old to hand out.
    pass(3'600'000);
    EXPECT_EQ(host_report_cbs().get_utc_time(), 0U);
}

TEST_F(HostLoop, PowerCcaAndTheRadioTest) {
    send(TO_HOST_E::tx_power, int8_t{-5});
    // The radio refuses 20, so that value isn't kept, and -5 is what is set in the end.
    radio.results["power"] = OPRT_INVALID_PARM;
    send(TO_HOST_E::force_tx_power, int8_t{20});
    send(TO_HOST_E::force_tx_power, int8_t{0});
    host_operate_cbs().ncp_reset_init_flag(1);
    pass();
    EXPECT_THAT(calls(), ElementsAre("power -5", "power 20", "power -5"));

    // With maker code 1 the grades 0 and 9 become -62 and -32. With 0x2020 the number goes through
    // as it is, and with 3 there is no call, which leaves three calls for four rows.
    for (const auto& [code, grade] : {std::pair{1, 0}, {1, 9}, {0x2020, 4}, {3, 4}}) {
        radio.code = uint16_t(code);
        send(TO_HOST_E::cca, uint8_t(grade));
    }
    EXPECT_THAT(calls(), ElementsAre("cca -62", "cca -32", "cca 4"));

    send(TO_HOST_E::radio_test, Z3_RF_TEST_S{1, 11, 3, 0, {1, 2, 3}});
    // Two packets have gone after 260 ms. The third follows within the next second, and then the
    // result is told, which is the 2 that the played radio gives.
    pass(250);
    EXPECT_EQ(calls().size(), 2U);
    pass(1000);
    EXPECT_EQ(calls().size(), 1U);
    EXPECT_EQ(take<uint16_t>(FROM_HOST_E::radio_test), 2);
}

// --- sending

TEST_F(HostLoop, Sends) {
    using F = TY_APS_FRAME_S;
    // The expected bytes begin with frame control, number and command; 0x42 is the number the
    // played radio hands out. In frame control 0x01 marks a cluster's own command, 0x04 a maker's
    // code, which follows low byte first, and 0x10 asks for no default response. So 0x1002 turns
    // 11 42 into 15 0210 42.
    const struct {
        const char* what;
        void (*change)(F&);
        // No value means that the frame must not reach the radio. Three bytes of header and 252 of
        // data make 255 and still go; with a maker's code it is 5 and 251, which is one too many.
        std::optional<std::string> zcl;
        // The address the host must have worked out: the node from the radio or the join table,
        // 0xFFFF for a broadcast, and the endpoint that has the cluster if the named one is
        // unknown.
        uint16_t node = LAMP_NODE;
        uint8_t endpoint = 1, mode = 0;
    } cases[] = {
        {"plain", [](F&) {}, "11 42 01"},
        {"a maker's", [](F& f) { f.mfrCode = 0x1002, f.data = {9}; }, "15 0210 42 01 09"},
        {"an odd read",
         [](F& f) {
             // A read lists ids of two bytes each, so the third byte can't be one and is dropped.
             // As a default response is wanted, the frame control is 00.
             f.cmdType = 1, f.cmdId = 0, f.defaultRsp = 1, f.data = {1, 2, 3};
         },
         "00 42 00 0102"},
        {"an unlisted command",
         [](F& f) { f.cmdType = 1, f.cmdId = 0x0C, f.mfrCode = 1, f.data = {9}; },
         "14 0100 42 0C 09"},
        {"ZDO", [](F& f) { f.cmdType = 3, f.sendMode = 1, f.data = {9}; }, "09", LAMP_NODE, 0xFF},
        {"endpoint by cluster", [](F& f) { f.dstEp = 7, f.clusterId = 8; }, "11 42 01", LAMP_NODE,
         2},
        {"any endpoint", [](F& f) { f.dstEp = 7, f.clusterId = 8, f.anyEndpoint = true; },
         "11 42 01", LAMP_NODE, 7},
        {"an unknown endpoint", [](F& f) { f.dstEp = 7; }, "11 42 01", LAMP_NODE, 7},
        {"still joining", [](F& f) { f.eui64 = {2}; }, "11 42 01", 0x22},
        {"group", [](F& f) { f.eui64 = STRANGER, f.sendMode = 1; }, "11 42 01", 0, 1, 1},
        {"broadcast", [](F& f) { f.eui64 = STRANGER, f.broadcast = true; }, "11 42 01", 0xFFFF, 1,
         2},
        {"255 bytes", [](F& f) { f.data.resize(252); }, "11 42 01" + zeros(252)},
        {"256 bytes", [](F& f) { f.data.resize(251), f.mfrCode = 1; }, {}},
        {"unresolved", [](F& f) { f.eui64 = STRANGER; }, {}},
        {"an unknown type", [](F& f) { f.cmdType = 4; }, {}},
    };
    // This device is known to the join table alone; the played radio doesn't find its id.
    TY_Z3_DEV_IF_S joining;
    joining.nodeEuiStr = "0000000000000002", joining.nodeId = 0x22;
    add_dev_z3_table(joining);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        F frame = ON;
        c.change(frame);
        radio.frames.clear();
        send(TO_HOST_E::send_frame, frame);
        // Has to be fatal, because the first frame is looked at below.
        ASSERT_EQ(radio.frames.size(), c.zcl ? 1U : 0U);
        if (!c.zcl) continue;
        const F& sent = radio.frames[0];
        EXPECT_EQ(sent.data, bytes_from(*c.zcl));
        EXPECT_EQ(std::tie(sent.nodeId, sent.dstEp, sent.sendMode),
                  std::tie(c.node, c.endpoint, c.mode));
    }
}

TEST_F(HostLoop, ARejoiningDeviceIsLeftInPeaceUntilItIsHeard) {
    host_report_cbs().device_rejoin(LAMP);
    EXPECT_EQ(take<EUI64>(FROM_HOST_E::rejoined), LAMP);
    TY_APS_FRAME_S to_group = ON;
    // A group frame isn't meant for the rejoining device alone, so it isn't held back.
    to_group.sendMode = Z3_SEND_GROUP;
    send(TO_HOST_E::send_frame, to_group);
    EXPECT_EQ(std::exchange(radio.frames, {}).size(), 1U);
    // The group frame took 10 ms, so the first attempt comes 3000 ms after the rejoin and is still
    // held back. The second comes 10 ms later and goes.
    pass(2990);
    EXPECT_FALSE(commands_pass());
    EXPECT_TRUE(commands_pass());

    host_report_cbs().device_rejoin(LAMP);
    // Any frame from the device ends the wait at once, even a default response that isn't passed
    // on.
    hear(6, 1, 0x0B, 1, "0100");
    EXPECT_TRUE(commands_pass());
}

TEST_F(HostLoop, CongestionPausesMessages) {
    // With this refusal the second message stays in the queue for 1500 ms, to the millisecond.
    radio.results["send"] = 0x18;
    waiting.assign(2, host_msg(TO_HOST_E::send_frame, ON));
    pass(1499);
    EXPECT_EQ(radio.frames.size(), 1U);
    pass(1);
    EXPECT_EQ(radio.frames.size(), 2U);
}

TEST_F(HostLoop, WhatIsToldToGroupsWaitsForRoom) {
    const auto to = [](uint16_t group, uint16_t cluster, uint8_t cmd,
                       const std::string& data = "") {
        TY_APS_FRAME_S frame = ON;
        // Group 0 stands for the lamp itself here.
        frame.sendMode = group ? Z3_SEND_GROUP : Z3_SEND_UNICAST;
        frame.groupId = group, frame.clusterId = cluster, frame.cmdId = cmd;
        frame.data = bytes_from(data);
        return host_msg(TO_HOST_E::send_frame, frame);
    };
    constexpr uint16_t ON_OFF = 0x0006, LEVEL = 0x0008, DPS = 0xEF00;
    const struct {
        const char* what;
        std::deque<TY_Z3_MSG_S> told;
        TEXTS sent;  // once there is room: the group, and the frame behind its number
        // Only this refusal means that waiting helps. One like 0x74 is final, and the frame is
        // dropped although there is room later.
        int refusal = ZB_NETWORK_BUSY;
        // Five seconds are within the time a frame is kept, 10.1 are beyond it.
        int64_t busy_ms = 5000;
    } cases[] = {
        {"a slider, then off",
         {to(7, LEVEL, 0, "10"), to(7, LEVEL, 0, "20"), to(7, ON_OFF, 1), to(7, ON_OFF, 0)},
         {"7 0020", "7 00"}},
        {"each group and each toggle",
         {to(7, ON_OFF, 1), to(9, ON_OFF, 0), to(9, ON_OFF, 2), to(9, ON_OFF, 2)},
         {"7 01", "9 00", "9 02", "9 02"}},
        {"data points, numbered or not",
         {to(7, DPS, 0, "0001 01010001 01"), to(7, DPS, 0, "02010001 01"),
          to(7, DPS, 0, "0002 01010001 00"), to(7, DPS, 0, "02010001 00")},
         {"7 0000020101000100", "7 000201000100"}},
        {"one lamp's off is the last word, but no gate opens twice",
         {to(7, ON_OFF, 1), to(0, ON_OFF, 0), to(9, ON_OFF, 0), to(0, ON_OFF, 1)},
         {"7 01", "0 00", "9 00"}},
        {"too long", {to(7, ON_OFF, 0)}, {}, ZB_NETWORK_BUSY, 10'100},
        {"refused for good", {to(7, ON_OFF, 0)}, {}, 0x74},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // First all messages are taken while the radio is busy, so they wait within the host. Then
        // the refused attempts are thrown away, and what goes out in the next 3 seconds is what
        // had been kept. A newer state for the same group and cluster replaces the older one, but
        // each toggle counts.
        radio.results["send"] = c.refusal;
        waiting = c.told;
        pass(c.busy_ms);
        radio.results.clear();
        radio.frames.clear();
        pass(3000);
        TEXTS sent;
        // Without frame control and number, the command and its data remain: level command 00 with
        // 20 shows as 0020. A data point keeps its own leading number, which must not make it a
        // different one.
        for (const TY_APS_FRAME_S& frame : radio.frames)
            sent.push_back(std::to_string(frame.groupId) + ' ' +
                           lower_hex(std::span(frame.data).subspan(2)));
        EXPECT_EQ(sent, c.sent);
    }
}

TEST_F(HostLoop, ARuleForManyGroupsReachesAllOfThem) {
    constexpr uint16_t GROUPS = 30;
    const auto tell = [](uint16_t group, uint8_t cmd) {
        TY_APS_FRAME_S frame = ON;
        frame.sendMode = Z3_SEND_GROUP, frame.groupId = group, frame.cmdId = cmd;
        waiting.push_back(host_msg(TO_HOST_E::send_frame, frame));
    };
    const int busy = radio.results["send"] = ZB_NETWORK_BUSY;
    for (uint16_t group = 1; group <= GROUPS; ++group) tell(group, 0);
    // Comes last in the queue, so its turn would be after all thirty groups.
    tell(GROUPS + 1, 2);  // a toggle, which nobody expects any more
    pass(5000);
    std::vector<uint16_t> reached;
    // Each turn lets one frame out and then keeps the radio busy for 500 ms, so thirty groups need
    // over 15 s. That is longer than a lone frame is kept when nothing gets through, but here none
    // may be lost and the order must hold. Only the toggle is given up.
    for (int second = 0; second < 40; ++second) {
        // The attempts refused in the busy half are in the list too and would be counted twice.
        radio.frames.clear();
        radio.results.clear();
        for (int i = 0; i < 50 && radio.frames.empty(); ++i) pass(10);
        for (const TY_APS_FRAME_S& frame : radio.frames) reached.push_back(frame.groupId);
        radio.results["send"] = busy;
        pass(500);
    }
    std::vector<uint16_t> all(GROUPS);
    std::iota(all.begin(), all.end(), 1);
    EXPECT_EQ(reached, all);
}

TEST_F(HostLoop, FramesDoNotWaitForADeadRadio) {
    const struct {
        int64_t held_up_ms;
        bool ready;
        size_t frames;
    } cases[] = {{2000, true, 2}, {2000, false, 0}, {20'000, true, 0}};
    for (const auto& c : cases) {
        host_ncp_ready_set(c.ready);
        // The messages arrive while the host is stuck in the radio's loop, and the time passes
        // before it can read them. After 2 s the frames are still wanted if the radio is ready;
        // after 20 s they are not.
        radio.tick = [&] {
            waiting = {host_msg(TO_HOST_E::send_frame, ON),
                       host_msg(TO_HOST_E::delete_device, Z3_DELETE_S{LAMP_ID}),
                       host_msg(TO_HOST_E::send_frame, ON)};
            clock_pass(c.held_up_ms);
        };
        rori_gw_host_pass(0);
        pass(100);
        EXPECT_THAT(calls(), SizeIs(1)) << "the device must go in any case";
        EXPECT_EQ(std::exchange(radio.frames, {}).size(), c.frames);
    }
}

// --- receiving

TEST_F(HostLoop, Repeats) {
    const struct {
        const char* what;
        // Time since the row before. The repeats at 4 and 7 s don't extend the 8 seconds, which
        // count from the frame that was passed on.
        int64_t after_ms;
        uint16_t cluster;
        // Numbers are compared in a circle of 256. Up to 48 behind the last one is a late repeat,
        // 49 behind is a new beginning, and 3 after 250 is simply 9 further on. Cluster, type and
        // command are told apart, so number 100 can pass several times.
        uint8_t type, cmd, seq;
        int passes;
    } cases[] = {
        {"first", 0, 6, 1, 0x0A, 100, 1},           {"again", 4000, 6, 1, 0x0A, 100, 0},
        {"at 7 s", 3000, 6, 1, 0x0A, 100, 0},       {"at 8 s", 1000, 6, 1, 0x0A, 100, 1},
        {"another cluster", 0, 8, 1, 0x0A, 100, 1}, {"a response", 0, 6, 1, 0x01, 100, 1},
        {"48 below", 0, 6, 1, 0x0A, 52, 0},         {"49 below", 0, 6, 1, 0x0A, 51, 1},
        {"above", 0, 6, 1, 0x0A, 250, 1},           {"the wrap", 0, 6, 1, 0x0A, 3, 1},
        {"unfiltered", 0, 1, 1, 0x0A, 3, 1},        {"again", 0, 1, 1, 0x0A, 3, 1},
        {"a zone", 0, 0x500, 2, 0, 3, 1},           {"again", 0, 0x500, 2, 0, 3, 0},
        {"its report", 0, 0x500, 1, 0x0A, 3, 1},    {"time", 0, 0x0A, 1, 0, 4, 0},
        {"default response", 0, 6, 1, 0x0B, 9, 0},  {"a cluster's own 0x0B", 0, 6, 2, 0x0B, 9, 1},
    };
    for (const auto& c : cases) {
        clock_pass(c.after_ms);
        EXPECT_EQ(hear(c.cluster, c.type, c.cmd, c.seq, "0000 10 01"), c.passes) << c.what;
    }
    EXPECT_EQ(take<TY_APS_FRAME_S>(FROM_HOST_E::frame).data, bytes_from("0000 10 01"));
    // Leaving makes the host forget the numbers, so 9 and 10 are new and only the length decides:
    // 1135 bytes are passed on, 1136 are not.
    host_report_cbs().device_leave(LAMP, true);
    EXPECT_EQ(hear(6, 1, 0x0A, 9, zeros(1135)), 1);
    EXPECT_EQ(hear(6, 1, 0x0A, 10, zeros(1136)), 0);
    // Node 0 is the radio itself, and the other frame has no address to say who sent it.
    host_report_cbs().command_received({.eui64 = LAMP, .nodeId = 0, .clusterId = 1});
    host_report_cbs().command_received({.nodeId = 0x33, .clusterId = 1});
    EXPECT_THAT(types(), IsEmpty());
}

TEST_F(HostLoop, ANumberWithOtherBytesIsNoRepeat) {
    const struct {
        // The status is part of the comparison: a known number with other bytes is news from a
        // device that counts anew. The last row differs, since number 2 has come in between and
        // these bytes were already seen with number 1.
        const char *what, *status;
        uint8_t seq;
        int passes;
    } cases[] = {
        {"open", "0100", 1, 1},
        {"again", "0100", 1, 0},
        {"closed, counted anew", "", 1, 1},
        {"again", "", 1, 0},
        {"open, counted anew", "0100", 1, 1},
        {"the next", "", 2, 1},
        {"a late repeat", "0100", 1, 0},
    };
    for (const auto& c : cases) EXPECT_EQ(hear(0x500, 2, 0, c.seq, c.status), c.passes) << c.what;
}

TEST_F(HostLoop, ASensorsLastWordIsKeptHoweverItComes) {
    TAL_ZG_IAS_TABLE_S& zone = zb_ias_table()[0];
    zone = {.eui64 = LAMP, .endpoint = 1, .zone_id = 0};
    // The status comes in three forms, each with the low byte first: as a notification, as a
    // report with type 0x19 before the value, and as a read answer with a result byte in between.
    // The values alternate, so each step must change the zone to pass.
    hear(0x0500, Z3_CMD_CLUSTER, 0x00, 1, "0100 00 00 0000");
    EXPECT_EQ(zone.zone_status, 1);
    hear(0x0500, Z3_CMD_GLOBAL, 0x0A, 2, "0200 19 0000");
    EXPECT_EQ(zone.zone_status, 0);
    host_report_cbs().read_attr_rsp({.eui64 = LAMP, .nodeId = LAMP_NODE, .srcEp = 1, .cmdId = 0x01},
                                    0x0500, bytes_from("0200 00 19 0100"));
    EXPECT_EQ(zone.zone_status, 1);
}

TEST_F(HostLoop, APressThatIsToldAgainIsOne) {
    const struct {
        const char* what;
        // The frames have new numbers each time, so only time and content can show a repeat. One
        // 500 ms after the press is still the same press, at 900 ms it is the next.
        int64_t after_ms;
        uint8_t type, cmd, seq;
        // Another kind of press counts at once, and so does the first kind after it. Reports of a
        // state and the steps of a knob aren't merged, since two equal ones can both be meant.
        const char* how;
        int passes;
    } cases[] = {
        {"a press", 0, 2, 0xFD, 1, "00", 1},         {"again", 200, 2, 0xFD, 2, "00", 0},
        {"and again", 300, 2, 0xFD, 3, "00", 0},     {"the next press", 400, 2, 0xFD, 4, "00", 1},
        {"a double one", 100, 2, 0xFD, 5, "01", 1},  {"once more", 100, 2, 0xFD, 6, "00", 1},
        {"a state", 0, 1, 0x0A, 7, "0000 10 01", 1}, {"again", 0, 1, 0x0A, 8, "0000 10 01", 1},
        {"a knob's step", 0, 2, 0xFC, 9, "01", 1},   {"the next", 100, 2, 0xFC, 10, "01", 1},
    };
    for (const auto& c : cases) {
        clock_pass(c.after_ms);
        EXPECT_EQ(hear(6, c.type, c.cmd, c.seq, c.how), c.passes) << c.what;
    }
}

TEST_F(HostLoop, PressesOfAButtonThatCountsAnewAreToldApart) {
    constexpr uint16_t BUTTON = 0x0006, KEYPAD = 0x0501;
    struct CASE_S {
        const char* what;
        int64_t after_ms;
        uint16_t cluster;
        uint8_t seq;
        const char* how;
        int passes;
    };
    // A button that sends the same number every time. At first a repeat after 3 s is taken for a
    // late copy. After two presses that lie 10 s apart the host knows better: one after 1 s
    // counts, and only one after 100 ms is still a copy.
    const std::vector<CASE_S> always_7 = {
        {"a press", 0, BUTTON, 7, "00", 1},        {"may be a repeat", 3000, BUTTON, 7, "00", 0},
        {"the next", 10'000, BUTTON, 7, "00", 1},  {"the next", 10'000, BUTTON, 7, "00", 1},
        {"now we know", 1000, BUTTON, 7, "00", 1}, {"told again", 100, BUTTON, 7, "00", 0},
    };
    // The numbers start at 1 with each press. The 1 after a 2 would otherwise look like a late
    // copy.
    const std::vector<CASE_S> from_1 = {
        {"a press", 0, BUTTON, 1, "00", 1},     {"its end", 500, BUTTON, 2, "02", 1},
        {"the next", 1000, BUTTON, 1, "00", 1}, {"told again", 100, BUTTON, 1, "00", 0},
        {"its end", 500, BUTTON, 2, "02", 1},
    };
    // 2 after 6 is only a little way back, but with other bytes it must get through, or disarming
    // would be lost.
    const std::vector<CASE_S> keypad = {
        {"armed", 0, KEYPAD, 5, "03", 1},
        {"told again", 100, KEYPAD, 6, "03", 0},
        {"disarmed", 100, KEYPAD, 2, "00", 1},
    };
    for (const auto& cases : {always_7, from_1, keypad}) {
        // What was learnt about the numbers of one button must not carry over to the next.
        host_report_cbs().device_leave(LAMP, true);  // so the next one is new
        for (const CASE_S& c : cases) {
            clock_pass(c.after_ms);
            EXPECT_EQ(hear(c.cluster, 2, 0xFD, c.seq, c.how), c.passes) << c.what;
        }
    }
}

TEST_F(HostLoop, AnswersInPartsAreJoined) {
    const TY_APS_FRAME_S read{.eui64 = LAMP,
                              .clusterId = 6,
                              .dstEp = 0xFF,
                              .cmdType = 1,
                              .sendMode = Z3_SEND_UNICAST,
                              .data = bytes_from("0000 0140 FEFE")};
    // Answers to attributes 0x0000 and 0x4001, each with a good result, type and value, and a
    // refusal (0x86) of 0xFEFE.
    const std::string on = "0000 00 10 01 ", time = "0140 00 21 0500 ", refused = "FEFE 86";
    const auto hear_all = [](const TEXTS& parts) {
        int passed = 0;
        // Each hear() empties the list, so the count is that of the last part.
        for (const std::string& part : parts) passed = hear(6, 1, 0x01, 0x42, part);
        return passed;
    };
    const auto passed = [] { return take<TY_APS_FRAME_S>(FROM_HOST_E::frame).data; };

    // One piece, three pieces, a piece that comes twice, and a result of 0x89 that is replaced by
    // the later, final 0x86. Each time a single message with all three answers in the order of the
    // question must result.
    for (const TEXTS& parts :
         {TEXTS{on + time + refused}, TEXTS{on, time, refused}, TEXTS{on, on, time + refused},
          TEXTS{on + time + "FEFE 89", refused}}) {
        send(TO_HOST_E::send_frame, read);
        EXPECT_EQ(hear_all(parts), 1);
        EXPECT_EQ(passed(), bytes_from(on + time + refused));
    }
    // The request is forgotten by now, so a part is passed on as it is instead of waiting for
    // others.
    pass(10'000);
    EXPECT_EQ(hear(6, 1, 0x01, 0x42, on), 1) << "nobody asks any more";

    // A zone's answers take another road, and may not pass for reports either.
    TY_APS_FRAME_S zone = read;
    zone.clusterId = 0x0500;
    send(TO_HOST_E::send_frame, zone);
    zone = {.eui64 = LAMP, .nodeId = LAMP_NODE, .srcEp = 1, .cmdType = 1, .cmdId = 1};
    zone.zclSeq = 0x42;
    told.clear();
    for (const std::string& part : {on, time, refused})
        host_report_cbs().read_attr_rsp(zone, 0x0500, bytes_from(part));
    EXPECT_EQ(passed(), bytes_from(on + time + refused));

    // It answers one at a time, and at last not at all.
    radio.frames.clear();
    send(TO_HOST_E::send_frame, read);
    EXPECT_EQ(hear_all({on}), 0);
    pass(500);
    EXPECT_EQ(hear_all({time}), 0);
    pass(500);
    ASSERT_THAT(radio.frames, SizeIs(3));
    // Three bytes of header are skipped, which leaves the ids asked for.
    EXPECT_EQ(lower_hex(std::span(radio.frames[1].data).subspan(3)), "0140fefe");
    EXPECT_EQ(lower_hex(std::span(radio.frames[2].data).subspan(3)), "fefe");
    EXPECT_THAT(types(), IsEmpty());
    // A report isn't part of the answer and passes at once, but it is newer than the value already
    // collected.
    EXPECT_EQ(hear(6, 1, 0x0A, 0x43, "0000 10 00"), 1) << "somebody switches it off";
    told.clear();
    pass(1500);
    // The joined answer therefore says off, not the on that came first, and the attribute that
    // never came gets the result 0x94.
    EXPECT_EQ(passed(), bytes_from("0000 00 10 00" + time + "FEFE 94"));
}

TEST_F(HostLoop, BasicAttributesBecomeMessages) {
    // Attribute 0xFFDF holds records of 5 bytes, a time and a value. Of the 13 bytes two records
    // can be made and 3 are left over. Times count from the year 2000, so 1 becomes 946684801,
    // while 0 stays 0.
    EXPECT_EQ(hear(0, 1, 0x0A, 1, "DFFF 41 0D 0100000007 0000000008 010203"), 1);
    EXPECT_EQ(told.begin()->second.payload,
              host_encode(Z3_DEVICE_LOG_S{LAMP_ID, 8, {{946684801, 7}, {0, 8}}}));
    // 128 bytes would hold 25 records, but no more than 15 are passed on.
    hear(0, 1, 0x0A, 1, "DFFF 41 80" + zeros(128));
    EXPECT_EQ(take<Z3_DEVICE_LOG_S>(FROM_HOST_E::device_log).records.size(), 15U);

    // The second attribute in this report brings no message of its own.
    EXPECT_EQ(hear(0, 1, 0x0A, 1, "FEFF 30 01  0100 20 45"), 1);
    EXPECT_EQ(take<TY_APS_FRAME_S>(FROM_HOST_E::reset_result).sendMode, 1);

    // One report, three messages. The last carries the value 5 of attribute 0x0001 in sendMode,
    // and 0xFF as its command.
    EXPECT_EQ(hear(0, 1, 0x0A, 1, "E3FF 42 01 33  E6FF 20 41  0100 20 05"), 3);
    EXPECT_EQ(take<Z3_SDK_VERSION_S>(FROM_HOST_E::sdk_version).text, "3");
    EXPECT_EQ(take<Z3_MCU_VERSION_S>(FROM_HOST_E::mcu_version).version, 0x41);
    EXPECT_EQ(told.begin()->second.payload,
              host_encode(
                  TY_APS_FRAME_S{.eui64 = LAMP, .cmdId = 0xFF, .sendMode = 5, .lastHopLqi = 200}));

    hear(0, 1, 0x0A, 1, "0400 42 01 33");
    EXPECT_THAT(types(), ElementsAre(0x1004));
}

TEST_F(HostLoop, ADeviceThatWasSwitchedOnBeginsItsNumbersAnew) {
    EXPECT_EQ(hear(6, 1, 0x0A, 5, ""), 1);
    // The value 0xFF in attribute 0x0001 shows that the device has just started. Number 5 is then
    // new again, although it was heard a moment ago.
    hear(0, 1, 0x0A, 1, "0100 20 FF");
    EXPECT_EQ(take<TY_APS_FRAME_S>(FROM_HOST_E::heard).cmdId, 0);
    EXPECT_EQ(hear(6, 1, 0x0A, 5, ""), 1);
    // The device layer hears of each request, but the radio renews its routes only if more than 30
    // s have passed: not at exactly 30,000 ms, but at 30,001.
    for (const int64_t after_ms : {0, 30'000, 1}) {
        clock_pass(after_ms);
        hear(0, 1, 0x0A, 1, "0100 20 45  E4FF 20 01");
        EXPECT_TRUE(take<TY_APS_FRAME_S>(FROM_HOST_E::heard).routeRefresh);
        EXPECT_EQ(calls().size(), after_ms == 30'000 ? 0U : 1U);
    }
}

TEST_F(HostLoop, UpdatesAreReportedEvery10Seconds) {
    // Blocks 0 to 11 come a second apart. Block 10 comes exactly 10 s after the first and isn't
    // told yet, block 11 is.
    for (uint32_t block = 0; block < 12; ++block, clock_pass(1000))
        host_report_cbs().ota_progress(LAMP, block);
    // A new update starts the waiting time afresh, so block 99 is told about a second after block
    // 11.
    send(TO_HOST_E::update_device, Z3_ID_S{LAMP_ID});
    host_report_cbs().ota_progress(LAMP, 99);
    for (const uint32_t offset : {0, 11, 99})
        EXPECT_EQ(take<Z3_OTA_PROGRESS_S>(FROM_HOST_E::update_progress).offset, offset);
    EXPECT_THAT(types(), IsEmpty());
}

TEST_F(HostLoop, AStrangerOnAClosedNetworkIsSentAway) {
    const auto is_sent_away = [](const EUI64& eui64) {
        // Throws away earlier calls, so that the comparison sees only what this address answer
        // caused.
        calls();
        host_report_cbs().addr_rsp(eui64, 5);
        return calls() == TEXTS{"delete \"" + zb_eui64_text(eui64) + "\" true 5 0"};
    };
    send(TO_HOST_E::whitelist, Z3_WHITELIST_S{60, LAMP_ID});
    EXPECT_FALSE(is_sent_away(LAMP));
    EXPECT_TRUE(is_sent_away(STRANGER));
    // With an installer's devices about, a stranger may be one of them and stays. In the
    // installer's own mode that excuse doesn't count, and an open network lets everyone in.
    installer_devices = true;
    EXPECT_FALSE(is_sent_away(STRANGER));
    rori_gw_host_config_save({.engr_mode = true});
    EXPECT_TRUE(is_sent_away(STRANGER));
    send(TO_HOST_E::permit_join, uint16_t{60});
    EXPECT_FALSE(is_sent_away(STRANGER));
}

TEST_F(HostLoop, AFactoryResetSendsAwayWhoeverIsLeft) {
    *zb_device_first_free() = {.node_id = 5, .eui64 = LAMP};
    installer_devices = true;
    send(TO_HOST_E::factory_reset);
    EXPECT_THAT(calls(), IsEmpty()) << "it may be the installer's";
    installer_devices = false;
    send(TO_HOST_E::factory_reset);
    EXPECT_THAT(calls(), ElementsAre("delete \"" + zb_eui64_text(LAMP) + "\" true 5 0"));
}

TEST_F(HostLoop, GreenPowerSwitchesMustKnowTheirCheckByte) {
    const auto commission = [](const std::string& digits) {
        ZB_GP_RECORD record{};
        std::ranges::copy(bytes_from(digits), record.begin());
        // The id is given low byte first, so 4, 3, 2, 1 becomes 01020304, with zeros in front to
        // the length of an EUI64.
        host_report_cbs().gpd_join({.id = {4, 3, 2, 1}}, 2, record);
    };
    commission("10 6162636465666768 45 564F5A493031 70");
    const auto dev = take<TY_Z3_DEV_IF_S>(FROM_HOST_E::joined);
    EXPECT_EQ(dev.nodeEuiStr + dev.manuName + dev.modeId, "0000000001020304abcdefghVOZI01");
    // 242 and 0xA1E0 are the endpoint and the profile that Zigbee reserves for Green Power. The
    // device id is the second argument of the join.
    EXPECT_EQ(std::tuple(dev.appVer, dev.ucEnd[0], dev.profileId[0], dev.devid[0]),
              std::tuple(0x45, 242, 0xA1E0, 2));
    for (const char* bad :
         {"10 6162636465666768 45 564F5A493031 71", "11 6162636465666768 45 564F5A493031 70",
          "10 6162636465666700 45 564F5A493031 70"}) {
        commission(bad);
        EXPECT_THAT(types(), IsEmpty());
        // A switch that is refused is also removed from the radio, here with retries allowed.
        EXPECT_THAT(calls(), ElementsAre("delete \"0000000001020304\" false 65535 41440"));
    }
}

// --- routes

TEST_F(HostLoop, RoutesEnd) {
    const auto route = [] {
        send(TO_HOST_E::route, Z3_ROUTE_REQUEST_S{Z3_ROUTE_ONLY, LAMP_ID});
        TEXTS ids;
        for (const auto& hop : take<Z3_ROUTE_S>(FROM_HOST_E::route).hops) ids.push_back(hop.id);
        return ids;
    };
    // Entry 1 is the lamp; from it the way leads to entry 2, then to 0, and 255 ends it. Node
    // 0xBAD gives no address, so its hop has an empty id, as has the last one.
    radio.routes = {{7, 255}, {LAMP_NODE, 2}, {0xBAD, 0}};
    EXPECT_THAT(route(), ElementsAre(LAMP_ID, "", "0000000000000007", ""));
    host_report_cbs().lqi(nullptr, 7, -40, 200, 0);
    // Only the link to the next hop of the route is told; this one names the lamp instead and is
    // dropped.
    host_report_cbs().lqi(nullptr, 7, -40, 100, LAMP_NODE);
    EXPECT_EQ(take<Z3_LINK_QUALITY_S>(FROM_HOST_E::link_quality).lqi, 200);
    EXPECT_THAT(types(), IsEmpty());

    // Now entry 0 points back to the lamp and the route is a circle. It must still end after each
    // entry has been visited once.
    radio.routes[0].second = 1;
    EXPECT_EQ(route().size(), 4U);
    host_report_cbs().lqi(nullptr, 7, -40, 150, 0);  // the first request's
    EXPECT_EQ(take<Z3_LINK_QUALITY_S>(FROM_HOST_E::link_quality).lqi, 150);
    radio.routes = {{LAMP_NODE, 1}};
    // A chain of 100 entries, of which the route shows no more than 59 hops.
    for (uint8_t i = 1; i < 100; ++i) radio.routes.emplace_back(i, i + 1);
    EXPECT_EQ(route().size(), 59U);
}

TEST_F(HostLoop, NodesComeInPackagesOf100) {
    // Exactly 100 nodes must not bring an empty second package.
    for (const std::vector<size_t>& sizes : {std::vector<size_t>{100}, {100, 100, 50}}) {
        radio.routes.assign(sizes.size() == 1 ? 100 : 250, {7, 255});
        send(TO_HOST_E::node_list);
        for (size_t i = 0; i < sizes.size(); ++i) {
            const auto list = take<Z3_NODE_LIST_S>(FROM_HOST_E::node_list);
            EXPECT_EQ(std::tuple(list.packages, list.index, list.total, list.nodes.size()),
                      std::tuple(sizes.size(), i, radio.routes.size(), sizes[i]));
        }
        EXPECT_THAT(types(), IsEmpty());
    }
}

// --- the network

TEST_F(HostLoop, FormingLeavesFirstAndRepeatsARefusal) {
    // A PAN id of 0, a power of 20 and channel 27, which is beyond Zigbee's last channel, 26. Each
    // is refused before the radio leaves its network.
    for (const Z3_FORM_S& bad :
         {Z3_FORM_S{false, true, 0, 8, 15}, {false, true, 77, 20, 15}, {false, true, 77, 8, 27}})
        send(TO_HOST_E::form_network, bad);
    EXPECT_THAT(calls(), IsEmpty());

    radio.results = {{"form", 1}, {"send", ZB_NETWORK_DOWN}};
    send(TO_HOST_E::form_network, FORM);
    stack(ZB_NETWORK_DOWN);
    send(TO_HOST_E::link_check);
    EXPECT_THAT(calls(), ElementsAre("leave false"));
    // The link check stays unanswered while the network is being formed.
    EXPECT_THAT(types(), IsEmpty());
    send(TO_HOST_E::send_frame, ON);  // must not bring the old network back
    pass(2500);
    // The radio refuses each time, and the host tries again until it succeeds.
    EXPECT_THAT(calls(), ElementsAre("form 77", "form 77"));
    radio.results.clear();
    pass(5000);
    stack(ZB_NETWORK_UP);
    // Power, backup and CCA follow only when the network is up. The backup is replaced, not
    // refreshed, because it is a new network.
    EXPECT_THAT(calls(), ElementsAre("form 77", "power 8", "save false", "cca -47"));
    EXPECT_EQ(take<TAL_ZG_NWK_INFO_S>(FROM_HOST_E::network_info).netStatus, 3U);
}

TEST_F(HostLoop, TheOldNetworkOfARadioThatComesBackIsNotTheNewOne) {
    radio.state = ZB_STATE_UNKNOWN;
    send(TO_HOST_E::form_network, FORM);
    // The radio comes back with the network it is about to leave. Nothing may be saved or set for
    // it.
    stack(ZB_NETWORK_UP);
    pass(1000);
    EXPECT_THAT(calls(), ElementsAre("leave false"));
}

TEST_F(HostLoop, FormingBeginsAnewAfterAResetOfTheRadio) {
    const auto restart = [](int state) {
        radio.state = state;
        calls();
        host_operate_cbs().ncp_reset_init_flag(1);
        pass();
    };
    send(TO_HOST_E::form_network, FORM);
    // First the reset comes while the host waits for the old network to end, then while it waits
    // for the new one to come up. Without a network the host has to form it again in both cases.
    for (const char* awaited : {"down", "up"}) {
        restart(ZB_NO_NETWORK);
        pass(1000);
        EXPECT_THAT(calls(), Contains("form 77")) << "instead of " << awaited;
    }
    restart(ZB_JOINED);  // it has kept the new network
    stack(ZB_NETWORK_UP);
    pass(1000);
    EXPECT_THAT(calls(), Contains("save false"));
}

TEST_F(HostLoop, RecoveryRestoresTwiceAndHoldsCommandsBack) {
    send(TO_HOST_E::fault_replace);
    EXPECT_THAT(calls(), IsEmpty()) << "without a backup";
    EXPECT_TRUE(commands_pass());

    delete_too_early();
    calls();
    // Even an empty network makes a backup, and that is all a recovery needs to start.
    rori_gw_host_nwk_info_save_cb({});
    send(TO_HOST_E::fault_replace);
    // The host goes on only with each report from the radio: it leaves, restores, waits until the
    // network is up, then leaves and restores again. Commands are held back at every one of these
    // steps.
    for (const uint8_t status : {ZB_NETWORK_DOWN, ZB_NETWORK_UP, ZB_NETWORK_DOWN}) {
        EXPECT_FALSE(commands_pass());
        stack(status);
    }
    EXPECT_THAT(calls(), ElementsAre("leave true", "restore 1", "leave true", "restore 0"))
        << "the power may fail in between";
    // Commands are let through after the second restore, but the remembered deletion waits until
    // the network is up.
    EXPECT_TRUE(commands_pass());
    stack(ZB_NETWORK_UP);
    EXPECT_THAT(calls(), Contains(testing::HasSubstr("delete"))) << "now that it is heard";
}

TEST_F(HostLoop, EveryRecoveryEnds) {
    const struct {
        const char* what;
        TO_HOST_E start;
        int state;
        const char* failing;
        TEXTS calls;
    } cases[] = {
        {"blank, and never up",
         TO_HOST_E::fault_replace,
         ZB_NO_NETWORK,
         "",
         {"restore 1", "restore 0"}},
        {"restore refused", TO_HOST_E::fault_replace, ZB_NO_NETWORK, "restore", {"restore 1"}},
        {"leave refused", TO_HOST_E::fault_replace, ZB_JOINED, "leave", {"leave true"}},
        {"forced values", TO_HOST_E::force_apply, ZB_NO_NETWORK, "", {"restore 0"}},
        {"address not writable", TO_HOST_E::recover_mac, ZB_NO_NETWORK, "", {}},
    };
    rori_gw_host_nwk_info_save_cb({});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        radio.state = c.state;
        // An empty name matches no call, so nothing fails in those rows.
        radio.results = {{c.failing, 1}};
        send(c.start);
        // Without any report from the radio the host must give up by itself, or commands would be
        // held back for good.
        pass(5000);
        EXPECT_EQ(calls(), c.calls);
        EXPECT_TRUE(commands_pass());
    }
    // A frame refused because the network is down also starts a recovery, as the radio has none
    // and there is a backup.
    radio.results = {{"send", ZB_NETWORK_DOWN}};
    send(TO_HOST_E::send_frame, ON);
    EXPECT_THAT(calls(), ElementsAre("restore 0"));
}

TEST_F(HostLoop, TheBackupFollowsTheNetwork) {
    const auto looks_after = [](int64_t ms) {
        // Nothing may happen up to the last millisecond, then the look must come at once.
        pass(ms - 1);
        EXPECT_THAT(calls(), IsEmpty());
        pass(1);
        return calls();
    };
    const TEXTS look = {"save true"};
    EXPECT_EQ(looks_after(MINUTE_MS), look) << "after the start";
    EXPECT_THAT(types(), Contains(0x0018));
    // A backup that is fresh is next looked at after an hour, and nothing is told about it. A
    // changed PAN id or channel still leads to a look at once.
    radio.results = {{"save", Z3_BACKUP_IS_FRESH}};
    EXPECT_EQ(looks_after(HOUR_MS), look);
    host_report_cbs().stack_status(0x9A);
    pass();
    EXPECT_EQ(calls(), look) << "the radio has changed its PAN id";
    send(TO_HOST_E::set_channel, uint8_t{20});
    EXPECT_EQ(calls(), look);
    EXPECT_THAT(types(), IsEmpty());

    radio.results.clear();
    // The new address isn't taken over until the radio shows it. Until then the backup is only
    // refreshed; with the new address it is replaced.
    send(TO_HOST_E::set_ncp_mac, Z3_ID_S{"00000000000000cd"});
    stack(ZB_NETWORK_UP);
    EXPECT_THAT(calls(), ElementsAre("mac", "save true")) << "it has kept its address";
    radio.eui = "00000000000000cd";
    stack(ZB_NETWORK_UP);
    EXPECT_THAT(calls(), ElementsAre("save false"));

    // A backup of another network isn't overwritten at the first look. Only when the next one, a
    // minute later, finds the same is it replaced.
    radio.results = {{"save", Z3_BACKUP_OF_ANOTHER}};
    stack(ZB_NETWORK_UP);
    EXPECT_EQ(looks_after(MINUTE_MS), look) << "a take-over may have begun";
    EXPECT_THAT(looks_after(MINUTE_MS), ElementsAre("save true", "save false"));
}

TEST_F(HostLoop, ARadioWithoutAddressOrLinkKeyIsRepairedOnceADay) {
    rori_gw_host_nwk_info_save_cb({});
    // As leaving is refused, each repair ends with its first call and the radio stays as it was.
    // The calls to leave are thus the number of repairs.
    radio.results = {{"save", Z3_BACKUP_NO_LINK_KEY}, {"leave", 1}};
    const auto leaves_within = [](int64_t hours) {
        pass(hours * HOUR_MS);
        return std::ranges::count(calls(), "leave true");
    };
    EXPECT_EQ(leaves_within(23), 0);
    EXPECT_EQ(leaves_within(2), 1);
    radio.eui = "0000000000000000";
    send(TO_HOST_E::mac_writable);
    // The first repair fell between hours 23 and 25, so after 22 more hours a day hasn't passed,
    // even though the radio now lacks its address as well.
    EXPECT_EQ(leaves_within(22), 0);
    EXPECT_EQ(leaves_within(2), 1);
}

TEST_F(HostLoop, ARadioWithoutANetworkGetsItBackUnasked) {
    const auto restart = [] {
        radio.state = ZB_NO_NETWORK;
        host_operate_cbs().ncp_reset_init_flag(1);
        // The host gives the radio 10 s to find its network by itself.
        pass(9999);
        EXPECT_THAT(calls(), IsEmpty());
        pass(1);
        return calls();
    };
    EXPECT_THAT(restart(), IsEmpty()) << "there is no backup";
    rori_gw_host_nwk_info_save_cb({});
    radio.results = {{"restore", 1}};
    EXPECT_THAT(restart(), ElementsAre("restore 0"));
    // The pauses double up to 32 minutes and then stay at an hour. restart() has already used
    // 10,000 ms of each pause, so the two steps below add up to exactly the rest. A reset in
    // between neither shortens nor restarts a pause.
    for (const int minutes : {1, 2, 4, 8, 16, 32, 60, 60}) {
        EXPECT_THAT(restart(), IsEmpty());
        pass(minutes * MINUTE_MS - 10'001);
        EXPECT_THAT(calls(), IsEmpty());
        pass(1);
        EXPECT_THAT(calls(), ElementsAre("restore 2")) << "no step of the counter more";
    }
    stack(ZB_NETWORK_UP);
    restart();
    pass(HOUR_MS);
    EXPECT_THAT(calls(), Contains("restore 1")) << "some have heard it";
    stack(ZB_NETWORK_UP);
    pass(HOUR_MS);
    stack(ZB_NETWORK_UP);  // after a reset of the radio

    radio.state = ZB_JOINED;
    radio.results = {{"send", ZB_NETWORK_DOWN}};
    calls();
    // The radio refuses the frame but says that it has joined, so it is believed and nothing is
    // restored.
    send(TO_HOST_E::send_frame, ON);
    EXPECT_THAT(calls(), IsEmpty()) << "it has its network after all";
    // The network has been up since, so the host is back to the short wait of 10 s and the first
    // kind of restore.
    EXPECT_THAT(restart(), ElementsAre("restore 0"));
}

// --- spoilt input

TEST_F(HostLoop, SurvivesSpoiltInputOfTheDeviceLayer) {
    const BYTES payloads[] = {
        host_encode(ON),
        host_encode(FORM),
        host_encode(Z3_DELETE_S{LAMP_ID, true, LAMP_NODE, 0x0104}),
        host_encode(Z3_TIME_S{1, 2, 1'700'000'000, 7200}),
        host_encode(Z3_RF_TEST_S{1, 11, 3, 0, {1, 2, 3}}),
        host_encode(Z3_WHITELIST_S{60, LAMP_ID}),
        host_encode(Z3_INSTALL_CODE_S{LAMP, {1, 2}, 18, 3, 180}),
        host_encode(Z3_ROUTE_REQUEST_S{Z3_ROUTE_ONLY, LAMP_ID}),
        host_encode(Z3_ID_S{LAMP_ID}),
    };
    // Gives route requests something to follow.
    radio.routes = {{7, 255}, {LAMP_NODE, 0}};
    fuzz([&](Mutator& mutate) {
        TY_Z3_MSG_S msg = host_msg(TO_HOST_E::send_frame, ON);
        // One message in four stays the plain frame. The others pair any command with any payload,
        // so most are wrong for it even before they are spoilt.
        if (!mutate.one_in(4))
            msg = {uint32_t(mutate.pick(rori_host_msg_handler_table()).type),
                   mutate.pick(payloads)};
        msg.payload = mutate.bytes(msg.payload);
        // The message goes through the datagram's coding, so only what could really arrive is
        // handed to the host.
        if (host_datagram_decode(host_datagram_encode(msg), msg)) waiting = {msg};
        pass(100);
        // Network reports now and then let recoveries and the forming of networks move on to their
        // later steps.
        if (mutate.one_in(16)) stack(ZB_NETWORK_UP);
        radio.frames.clear();
        // The sum empties both lists in any case, which a logical or would not do. The result says
        // whether the input had any effect.
        return calls().size() + types().size() > 0;
    });
}

TEST_F(HostLoop, SurvivesSpoiltInputOfADevice) {
    const char* reports[] = {"DFFF 41 0D 0100000007 0000000008 010203", "FEFF 30 01  0100 20 45",
                             "E3FF 42 01 33  E6FF 20 41  0100 20 05", "0100 20 45  E4FF 20 01"};
    fuzz([&](Mutator& mutate) {
        // Spoils the bytes and not the digits, because hear() expects text that can be read as
        // hexadecimal.
        const std::string data = uni_hex_to_ascs(mutate.bytes(bytes_from(mutate.pick(reports))));
        calls();
        return hear(0, 1, mutate.one_in(4) ? 0x01 : 0x0A, 1, data) > 0;
    });
}

}  // namespace

const RORI_HOST_API_S& rori_host_api() {
    // Built at the first call and then shared, so the host and the tests work with the same played
    // radio.
    static const RORI_HOST_API_S api = played_api();
    return api;
}

int host_channel_open(uint16_t) {
    return SOCKET;
}

bool host_channel_recv(int, TY_Z3_MSG_S& msg, int) {
    // Returns at once instead of waiting, since time passes only through the played clock.
    if (waiting.empty()) return false;
    msg = waiting.front();
    waiting.pop_front();
    return true;
}

int rori_msg_send_now(const TY_Z3_MSG_S& msg) {
    // Recorded under the port that the message would go to, so that take() can tell the device
    // layer from the debug port.
    return told.emplace(Z3_DEVICE_LAYER_PORT, msg), 0;
}
int rori_msg_send_dbg(const TY_Z3_MSG_S& msg) {
    return told.emplace(Z3_DEBUG_PORT, msg), 0;
}

int rori_iot_ext_engr_dev_flag_exist() {
    return installer_devices;
}
int rori_iot_ext_normal_dev_flag_exist() {
    return 0;
}
