// Who is let in, and how its endpoints are found.
#include "tal_zigbee_host_slabs/join/admission.h"

#include "paper_radio.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/ncp/permit_status.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using SLOTS = std::vector<std::string>;

class Admission : public PaperRadio {
protected:
    Admission() { record_slots(); }

    // Static, so that the captureless lambdas in the tables can call it and still turn into plain
    // function pointers.
    static void trust_center(uint8_t status) {
        zb_hooks().trust_center_join({NODE, DEVICE, status});
    }
    // The vector plays the disk: a save replaces the whole list, and a later unsettled_load()
    // reads it back as after a restart.
    void keep_unsettled() {
        host_operate_cbs().unsettled_load = [this] { return unsettled_; };
        host_operate_cbs().unsettled_save = [this](std::span<const UNSETTLED_S> devices) {
            return unsettled_.assign(devices.begin(), devices.end()), 0;
        };
    }
    static void key_exchange(uint8_t status) { zb_hooks().key_establishment(DEVICE, status); }

    std::vector<UNSETTLED_S> unsettled_;  // on disk
};

TEST_F(Admission, DecidesByEventTableWindowAndWhitelist) {
    const auto announces = [] { announce(); };
    // Addresses travel low byte first, so 3412 is node 0x1234. The byte after the sequence number
    // is the status: 00 is success, and the 81 in the next line a refusal.
    const auto tells_id = [] { hear_zdo(0x8001, "01 00 efcdab8967452301 3412"); };
    const auto refuses_id = [] { hear_zdo(0x8001, "01 81 efcdab8967452301 3412"); };
    const auto is_found = [] { hear_zdo(0x8000, "01 00 efcdab8967452301 3412"); };
    const auto rejoins = [] { trust_center(ZB_JOIN_SECURED_REJOIN); };
    const auto joins = [] { trust_center(ZB_JOIN_UNSECURED_JOIN), announce(); };
    const auto leaves = [] { trust_center(ZB_JOIN_DEVICE_LEFT); };
    const auto moves = [] { announce(0x4321); };
    const auto has_no_id = [] { hear_zdo(0x8000, "01 00 efcdab8967452301 ffff"); };
    // The announcement breaks off after seven of the eight address bytes.
    const auto stammers = [] { hear_zdo(0x0013, "01 3412 efcdab89674523"); };
    // Both pairs share the values 0 and 1, so they fit the integer fields below and known can be
    // tested as a condition.
    enum { STRANGER, KNOWN, CLOSED = 0, OPEN };
    const struct {
        const char* what;
        void (*event)();
        int known, permit;
        bool whitelisted;
        SLOTS slots;
    } cases[] = {
        {"new", joins, STRANGER, OPEN, false, {"new"}},
        {"announces when closed", announces, STRANGER, CLOSED, false, {"new"}},
        {"found out when closed", tells_id, STRANGER, CLOSED, false, {"stranger"}},
        {"found out, but listed", tells_id, STRANGER, CLOSED, true, {"new"}},
        {"found out when open", tells_id, STRANGER, OPEN, false, {}},
        {"refuses to say", refuses_id, STRANGER, CLOSED, false, {}},
        {"unknown rejoins", rejoins, STRANGER, OPEN, false, {"new", "rejoin"}},
        {"cut off", stammers, STRANGER, OPEN, false, {}},
        {"power is back", announces, KNOWN, OPEN, false, {"back"}},
        {"was reset", joins, KNOWN, OPEN, false, {"anew"}},
        {"was reset, but closed", joins, KNOWN, CLOSED, false, {"back"}},
        {"listed", announces, KNOWN, CLOSED, true, {"anew"}},
        {"only answers", is_found, KNOWN, OPEN, true, {"heard"}},
        {"rejoins", rejoins, KNOWN, OPEN, true, {"back", "rejoin"}},
        {"leaves", leaves, KNOWN, OPEN, false, {"leave"}},
        {"names a broadcast address", has_no_id, KNOWN, OPEN, false, {}},
        {"has another node id", moves, KNOWN, CLOSED, false, {"back", "moved"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Each case starts from an empty table, so an entry from the case before cannot make a
        // stranger known.
        zb_device_table_clear();
        if (c.known)  // as it is after a load
            *zb_device_first_free() = {.node_id = NODE, .eui64 = DEVICE, .join_flag = 0xFF};
        z3_slabs_SetNetworkStatus(c.permit);
        whitelisted_ = c.whitelisted;
        c.event();
        EXPECT_EQ(slots(), c.slots);
        // No event here adds or removes an entry, not even "new" or "leave"; the table stays as
        // the case set it up.
        EXPECT_EQ(zb_device_by_eui64(DEVICE) != nullptr, c.known == KNOWN);
    }
    // Relies on the last case in the table, in which the known device announces itself under node
    // id 0x4321.
    EXPECT_EQ(z3_slabs_FindNodeId(DEVICE_ID, Z3_ANY_ENDPOINT), 0x4321);
}

TEST_F(Admission, SendsADeletedDeviceAwayWhenItComesBack) {
    keep_unsettled();
    z3_slabs_DeleteDevice({DEVICE_ID});  // it is unplugged
    // Gives the list time to be saved before it is loaded again below.
    pass(100);
    // Reading the slots also empties them, so this discards what the deletion itself reported.
    slots();
    // An announcement alone does not undo the deletion, whether the window is closed or open: both
    // times the device is told to leave once.
    for (const int permit : {0, 1}) {
        unsettled_load();  // as after a restart
        z3_slabs_SetNetworkStatus(permit);
        paper.sent.clear();
        announce();
        EXPECT_THAT(slots(), ElementsAre("leave"));
        EXPECT_THAT(sent(0x0034, true), SizeIs(1));
    }
    // A fresh join lifts the deletion, so the announcement that follows counts as a new device.
    trust_center(ZB_JOIN_UNSECURED_JOIN);
    announce();
    EXPECT_THAT(slots(), ElementsAre("new")) << "it joins anew";
    trust_center(ZB_JOIN_DEVICE_LEFT);
    pass(100);
    EXPECT_THAT(unsettled_, IsEmpty());
}

TEST_F(Admission, FindsWhoseInterviewARestartHasCutOff) {
    keep_unsettled();
    // The restart may come before or after the device got its table entry, and the interview must
    // be taken up again either way.
    for (const bool has_entry : {false, true}) {
        trust_center(ZB_JOIN_UNSECURED_JOIN);
        if (has_entry) *zb_device_first_free() = {.node_id = NODE, .eui64 = DEVICE};
        pass(100);
        unsettled_load();
        z3_slabs_SetNetworkStatus(Z3_PERMIT_CLOSED);
        hear_zdo(0x8001, "01 00 efcdab8967452301 3412");
        // An ordinary stranger would be reported as such in a closed window. One with an
        // unfinished interview is left in peace, and is "heard" if it has an entry.
        EXPECT_THAT(slots(), has_entry ? SLOTS{"heard"} : SLOTS{}) << "it is not sent away";

        z3_slabs_SetNetworkStatus(1);
        paper.sent.clear();
        unsettled_search();
        pass(3000);
        EXPECT_THAT(sent(0x0000, true), SizeIs(1));
        for (int i = 0; i < 2; ++i) hear_zdo(0x8000, "01 00 efcdab8967452301 3412");
        // The first answer to the search starts the interview again. What the second adds is left
        // open.
        EXPECT_EQ(slots()[0], "new");
        EXPECT_EQ(zb_device_by_eui64(DEVICE) != nullptr, has_entry);
    }
    unsettled_forget(DEVICE);
    unsettled_left_over(DEVICE);
    hear_zdo(0x8000, "01 00 efcdab8967452301 3412");
    EXPECT_THAT(slots(), ElementsAre("new")) << "the home had lost it";
    unsettled_left_over(DEVICE);
    // A frame from the device itself also restarts the interview, once: "new" precedes the first
    // frame and does not come again with the second.
    for (int i = 0; i < 2; ++i) hear(0x0500, "09 01 00 0100 00 00 0000");
    EXPECT_THAT(slots(), ElementsAre("new", "frame", "frame")) << "a sleeper answers no search";
    unsettled_left_over({9});
    EXPECT_FALSE(unsettled_is_cut_off({9})) << "it has left";
    for (uint8_t i = 0; i < 250; ++i) unsettled_removed({i, 1});
    pass(100);
    ASSERT_THAT(unsettled_, SizeIs(200));
    // 250 removals go into a list that keeps 200, so the oldest 50, numbers 0 to 49, have dropped
    // out.
    EXPECT_EQ(unsettled_[0].eui64, (EUI64{50, 1}));
}

TEST_F(Admission, AdmitsADeviceWhoseAnnouncementIsLost) {
    trust_center(ZB_JOIN_UNSECURED_JOIN);
    pass(1000);
    zb_hooks().trust_center_join({NODE + 1, {9}, ZB_JOIN_UNSECURED_JOIN});
    // The first device joined at 0 ms and the second at 1,000, so this is 4,999 ms, one short of
    // the five seconds after which a silent joiner is let in.
    pass(3999);
    hear_zdo(0x8001, "01 00 efcdab8967452301 3412");  // who it is is no announcement
    EXPECT_THAT(slots(), IsEmpty());
    // At 5,000 ms the first is admitted and at 6,000 the second, each on its own deadline.
    for (const int later_ms : {1, 1000}) {
        pass(later_ms);
        EXPECT_THAT(slots(), ElementsAre("new"));
    }

    // The plus turns both lambdas into function pointers, which gives the list a single type. An
    // announcement or a departure must also cancel the five-second wait, so nothing more comes in
    // the next minute.
    for (const auto then : {+[] { announce(); }, +[] { trust_center(ZB_JOIN_DEVICE_LEFT); }}) {
        trust_center(ZB_JOIN_UNSECURED_JOIN);
        then();
        EXPECT_THAT(slots(), SizeIs(1));
        pass(60'000);
        EXPECT_THAT(slots(), IsEmpty());
    }

    zb_hooks().trust_center_join({ZB_BROADCAST_MIN, DEVICE, ZB_JOIN_UNSECURED_JOIN});  // nobody's
    pass(60'000);
    EXPECT_THAT(slots(), IsEmpty());
}

TEST_F(Admission, SendsANewDeviceAwayFromAFullTable) {
    // With the whole table taken there is no place for an entry, so the device is told to leave
    // and nobody hears of it.
    for (TAL_ZG_DEVICE_TABLE_S& entry : zb_device_table()) entry = {.node_id = 7, .eui64 = {7}};
    announce();
    EXPECT_THAT(slots(), IsEmpty());
    EXPECT_THAT(sent(0x0034, true), SizeIs(1));
}

TEST_F(Admission, WaitsInTheLongWindowForTheKeyOrTwentySeconds) {
    z3_slabs_SetNetworkStatus(Z3_PERMIT_LONG);
    const struct {
        const char* what;
        void (*then)();
        // The columns are read at 19,999, 34,998 and 35,000 ms after the announcement. A device
        // that never verifies comes up in the second, past 20,000; one that announces again at
        // 15,000 waits anew and comes up in the third.
        SLOTS at_once, at_20_s, at_35_s;
    } cases[] = {
        {"never verifies", [] {}, {}, {"new"}, {}},
        {"verifies", [] { key_exchange(ZB_KEY_VERIFIED); }, {"new"}, {}, {}},
        {"wrong key", [] { key_exchange(ZB_KEY_FAILED); }, {}, {}, {}},
        {"exchange times out", [] { key_exchange(ZB_KEY_TIMEOUT); }, {}, {}, {}},
        {"announces again", [] { announce(); }, {}, {}, {"new"}},
        {"leaves", [] { trust_center(ZB_JOIN_DEVICE_LEFT); }, {"leave"}, {}, {}},
        {"is deleted", [] { z3_slabs_DeleteDevice({DEVICE_ID}); }, {"leave"}, {}, {}},
    };
    // The deletion stands last, because a deleted device that merely announces itself is sent
    // away, which would spoil a case after it.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        announce();
        EXPECT_EQ(z3_slabs_IeeeAddrRequest(NODE), 0);
        pass(15'000);
        c.then();
        pass(4'999);
        EXPECT_EQ(slots(), c.at_once);
        pass(14'999);
        EXPECT_EQ(slots(), c.at_20_s);
        pass(2);
        EXPECT_EQ(slots(), c.at_35_s);
    }
    EXPECT_THAT(sent(0x0001, true), IsEmpty()) << "who has announced itself is not asked";
}

class Discovery : public Admission {
protected:
    // EXPECT and not ASSERT, since ASSERT returns from its function and a constructor does not
    // allow that.
    Discovery() { EXPECT_EQ(z3_slabs_DevJoinStandardProcedure(NODE, DEVICE_ID), 0); }
};

TEST_F(Discovery, TakesOnlySoundAnswersToItsOwnQuestions) {
    constexpr char LIGHT[] = "01 00 3412 0c 01 0401 0001 01 02 0000 0600 01 1900";
    hear_zdo(0x8004, LIGHT);  // not asked for yet
    // These three are bad in themselves: endpoint 0, a refusal, and a list that promises two
    // endpoints but names one.
    hear_zdo(0x8004, "01 00 3412 08 00 0401 0001 01 00 00");
    hear_zdo(0x8005, "01 81 3412 01 01");
    hear_zdo(0x8005, "01 00 3412 02 01");
    EXPECT_THAT(slots(), IsEmpty());

    // Four endpoints are listed, 1, 0, 2 and 1 again. Zero and the repetition fall away, so two
    // questions go out. The second list, with endpoint 9, comes too late to add a third.
    hear_zdo(0x8005, "01 00 3412 04 01 00 02 01");
    hear_zdo(0x8005, "01 00 3412 01 09");
    pass(100);
    EXPECT_THAT(sent(0x0004, true), SizeIs(2));
    hear_zdo(0x8004, "01 83 3412 0c 01 0401 0001 01 02 0000 0600 01 1900");
    // The last cluster lacks its second byte, so the answer is dropped and no entry is made.
    hear_zdo(0x8004, "01 00 3412 0c 01 0401 0001 01 02 0000 0600 01 19");
    EXPECT_THAT(slots(), ElementsAre("endpoints"));
    EXPECT_EQ(zb_device_by_node(NODE), nullptr);

    hear_zdo(0x8004, LIGHT);
    // Endpoint 1 has already been described, so this other device id must not replace 0x0100.
    hear_zdo(0x8004, "01 00 3412 08 01 0401 0203 01 00 00");  // a second answer, and another
    EXPECT_THAT(slots(), ElementsAre("endpoint"));
    const TAL_ZG_DEVICE_TABLE_S& entry = *zb_device_by_eui64(DEVICE, 1);
    EXPECT_EQ(entry.device_id, 0x0100);
    // Clusters 0 and 6 fill places 0 and 1, so the second list, with 0x19, begins at place 2.
    // Unused places hold 0xFFFF.
    EXPECT_EQ(entry.client_start, 2);
    EXPECT_THAT(std::span(entry.clusters).first(4), ElementsAre(0, 6, 0x19, 0xFFFF));

    // Announces 0x19, that is 25, clusters and gives 8 for each. They fill the entry's whole
    // array, so the surplus and the 0x19 behind them are cut off.
    std::string many = "01 00 3412 3c 02 0401 0001 01 19";
    for (int i = 0; i < 25; ++i) many += "0800";
    hear_zdo(0x8004, many + "01 1900");
    EXPECT_THAT(zb_device_by_eui64(DEVICE, 2)->clusters, testing::Each(8));
    // Both endpoints have been answered for, so nothing is left to ask.
    EXPECT_FALSE(discovery_has_task(DEVICE));
}

TEST_F(Discovery, InvitesASensorOnceMore) {
    hear_zdo(0x8005, "01 00 3412 01 01");
    hear_zdo(0x8004, "01 00 3412 0a 01 0401 0204 01 01 0005 00");
    // The sensor's cluster 0x0500 gets one frame at once and a second within the minute, but no
    // third.
    EXPECT_THAT(sent(0x0500, false), SizeIs(1));
    pass(60'000);
    EXPECT_THAT(sent(0x0500, false), SizeIs(2));
}

TEST_F(Discovery, GivesUpAMuteDeviceThoughItAnswersTheSearch) {
    for (int second = 0; second < 61; ++second) {
        // Counted before the clock moves, so the comparison below shows whether a search went out
        // in this second, and only then is it answered.
        const size_t searches = sent(0x0000, true).size();
        pass(1000);
        if (sent(0x0000, true).size() > searches) hear_zdo(0x8000, "01 00 efcdab8967452301 3412");
    }
    EXPECT_FALSE(discovery_has_task(DEVICE));
    EXPECT_THAT(slots(), IsEmpty());
    const auto asked = sent(0x0005, true);
    // One question every two seconds from 0 to 60 makes 31. Answers to the search do not prolong
    // the effort.
    ASSERT_THAT(asked, SizeIs(31));
    EXPECT_EQ(asked[1].time_ms - asked[0].time_ms, 2000);
    EXPECT_THAT(sent(0x0000, true), SizeIs(10));
}

TEST_F(Discovery, SparesABusyLineAndAFullRadio) {
    z3_slabs_NcpBusySet(true);
    pass(29'000);
    EXPECT_THAT(paper.sent, IsEmpty());
    pass(1'500);
    // The line is still marked busy, yet between 29 and 30.5 seconds the question goes out all the
    // same.
    EXPECT_THAT(paper.sent, SizeIs(1)) << "not for ever";

    z3_slabs_NcpBusySet(false);
    // Clears the question of the device that the fixture started with, so that the five below are
    // the ones seen.
    z3_slabs_QueuePurgeEui(DEVICE);
    paper = {};
    paper.send_status = EMBER_MAX_MESSAGE_LIMIT_REACHED;
    // The character code serves as node id and the digit sixteen times over as device id, so the
    // frames can be read back as digits.
    for (const char digit : std::string("12345"))
        z3_slabs_DevJoinStandardProcedure(uint16_t(digit), std::string(16, digit));
    pass(3'900);
    std::string nodes;
    for (const PAPER_FRAME_S& frame : paper.sent) nodes += char(frame.node);
    // All five are asked once and refused. Within 3.9 seconds 1, 2 and 5 are asked again, while 3
    // and 4 still wait.
    EXPECT_EQ(nodes, "12345125") << "the third and fourth refusal wait longer";
}

}  // namespace
