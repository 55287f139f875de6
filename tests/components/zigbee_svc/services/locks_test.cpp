// Sessions with locks of both dialects, from the frame on the air to the cloud.
#include "rori_z3/needs/locks.h"
#include "components/zigbee_svc/services/service_world.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "home_security/home_security.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/needs/acknowledged.h"
#include "runtime/aes128.h"
#include "runtime/uni_codec.h"
#include "smart_frame/dp_report.h"
#include "subdev/subdev_api.h"
#include "tests/mutator.h"
#include "zigbee_svc/locks/lock_keys.h"
#include "zigbee_svc/locks/lock_timers.h"
#include "zigbee_svc/locks/password_sync.h"
#include "zigbee_svc/locks/rori_encrypt.h"
#include "zigbee_svc/locks/rori_reliable_fingerprint.h"
#include "zigbee_svc/reliable/reports.h"

namespace {

using testing::HasSubstr;
using testing::SizeIs;
using testing::StartsWith;

// The exchange changes keys as it goes: command 21 is sealed with a key made from the device id,
// 22 with BASE_KEY, and from 20 on everything with KEY. A test that opens a frame with the wrong
// one gets "?".
const LOCK_KEY ID_KEY = lock_key_of(bytes_of(DEV));
const LOCK_KEY BASE_KEY = lock_key_of(bin("D5D9AB17ECDA0DFDE80CEDDC85AAA6AB"));
// Sixteen bytes from three sources: four random bytes of the gateway, four of the lock, and the
// eight characters of the home's salt.
const LOCK_KEY KEY = lock_key_of(bin("A1A2A3A4 B1B2B3B4" + hex(bytes_of("homesalt"))));
// DP 21 (15 in hex), type 01, length 0001, value 01: the unlock that `unlock` orders as "21":true.
constexpr char OPEN[] = "15 01 0001 01";

BYTES seal(const std::string& plain, const LOCK_KEY& key = KEY) {
    return lock_encrypt(bin(plain), key);
}

std::string unseal(std::span<const uint8_t> sent, const LOCK_KEY& key = KEY) {
    BYTES plain;
    return lock_decrypt(sent, key, plain) == 0 ? hex(plain) : "?";
}

std::optional<LOCK_KEY> stored_key(const char* id = DEV) {
    LOCK_KEY key;
    return subdev_sto_encrypt_read(id, key) == 0 ? std::optional(key) : std::nullopt;
}

class Locks : public Services {
protected:
    void bind(uint32_t uddd) {
        add(DEV, uddd);
        ASSERT_EQ(__set_dev_config(*rori_iot_get_dev_if(DEV)), 0);
        settle();
    }
    // As after a restart, but with no sync near.
    void start_with(uint32_t uddd, uint32_t other_uddd = LOCK) {
        add(DEV, uddd);
        add(OTHER, other_uddd);
        // The keys have to be in the store before the init, so that both devices count as keyed
        // and no exchange is needed.
        for (const char* id : {DEV, OTHER}) ASSERT_EQ(subdev_sto_encrypt_write(id, KEY), 0);
        // The cloud is away just for the init, which therefore plans no sync that could mix
        // requests and frames into the test.
        world().cloud_up = 0;
        ASSERT_EQ(rori_encrypt_init(), 0);
        world().cloud_up = 1;
    }
    void unlock() { world_command(DP_CMD_MQ, R"({"cid":"a001000000000001","dps":{"21":true}})"); }

    // As `sent`, but decrypted and without time and counter.
    TEXTS opened(const LOCK_KEY& key = KEY) {
        TEXTS texts;
        for (const TY_APS_FRAME_S& frame : frames()) {
            // Time and counter are the last six bytes, twelve hex digits. For a "?" the
            // subtraction wraps to a huge count, so the "?" stays whole and the comparison fails
            // as it should.
            const std::string plain = unseal(frame.data, key);
            texts.push_back(hex(frame.cmdId, 1) + plain.substr(0, plain.size() - 12));
        }
        return texts;
    }
};

// --- the key exchange

TEST_F(Locks, TheExchangeAndAnUnlockToTheByte) {
    // A lock without a stored key begins the exchange as soon as it is bound.
    bind(LOCK);
    EXPECT_EQ(sent(),
              hexes({"21 A5331EE2CB925F562D7AE2D2DE32D6DB394556E34C84B310A8AEFFA371B6AC68"}));
    says(DEV, 0x21, seal("0001", ID_KEY));
    EXPECT_EQ(sent(),
              hexes({"22 F7159C06A5B4D2539D1659FE18F0AE9DB981C8483D1A7D80D66D475BD1DABD06"}));
    // Checked while the next frame is going out: the key must be in the store before the lock
    // hears command 20. In the other order a restart in between could leave the lock with a key
    // that the gateway does not have.
    world_.on_send = [](const TY_Z3_MSG_S&) { EXPECT_EQ(stored_key(), KEY); };
    says(DEV, 0x22, bin("2995649BBD078166205A3A3CAA13FF68"));
    EXPECT_EQ(opened(), hexes({"20 0003 57 00 0010 84FB19B357F3AE9312DC579C2F83F73B"}));
    // KEY already serves for commands, although the lock has not yet confirmed command 20.
    unlock();
    EXPECT_EQ(sent(), hexes({"00 477EF58E0DBA0C26BE6EFA6D904A3AB0"}));

    says(DEV, 0x20, seal("0003 00"));
    const FRAMES greeting = frames();
    ASSERT_THAT(greeting, SizeIs(2));
    // Number 0005, then the time twice, in UTC and as local time: 6553FF10 is 3600 s after
    // 6553F100. The numbers before it went to the exchange and to the unlock.
    EXPECT_THAT(unseal(greeting[0].data), StartsWith("00056553F1006553FF10"));
    EXPECT_EQ(greeting[1].cmdId, 0x03);
}

TEST_F(Locks, TheExchangeSurvivesLossesDoublesAndAFailingStore) {
    ASSERT_EQ(rori_encrypt_init(), 0);
    bind(LOCK);
    unlock();  // it has no key yet
    // 9 s bring the first repeat. It has the number of the first send, and the unlock has added no
    // frame of its own.
    pass_s(9);
    EXPECT_THAT(opened(ID_KEY), ElementsAre(StartsWith("210001"), StartsWith("210001")));
    // The second answer is a double and must not start another round of command 22: both frames
    // opened below have number 0002.
    for (int twice = 0; twice < 2; ++twice) says(DEV, 0x21, seal("0001", ID_KEY));
    pass_s(9);
    EXPECT_THAT(opened(BASE_KEY), ElementsAre(StartsWith("220002"), StartsWith("220002")));

    world_.write_result = -1;
    // The first random number counts. If the second replaced it, command 20 would not open with
    // KEY, which is built from B1B2B3B4.
    says(DEV, 0x22, seal("0002 55 00 0004 B1B2B3B4", BASE_KEY));
    says(DEV, 0x22, seal("0002 55 00 0004 C1C2C3C4", BASE_KEY));
    EXPECT_THAT(opened(), ElementsAre(StartsWith("200003")));
    EXPECT_FALSE(stored_key());
    bind(LOCK);  // once more, and the lock is asleep
    EXPECT_THAT(opened(ID_KEY), ElementsAre(StartsWith("210004")));
    // The key that could not be stored is kept and written later, even though a new exchange has
    // begun meanwhile.
    world_.write_result = 0;
    pass_s(3);
    EXPECT_EQ(stored_key(), KEY);

    // A removed device loses its stored key, and the repeats of the open exchange stop with it.
    const GW_SUB_OPT_S gone = {DEV, GW_SUB_DELETED_BY_SYNC};
    gw_event_publish(GW_EVT_SUB_OPT_STAT, gone);
    pass_s(20);
    EXPECT_FALSE(stored_key());
    EXPECT_THAT(sent(), IsEmpty());
}

// It sleeps while the home changes hands, and nobody has paired it anew.
TEST_F(Locks, TheOldKeyCountsUntilTheExchangeHasEnded) {
    ASSERT_EQ(rori_encrypt_init(), 0);
    ASSERT_EQ(subdev_sto_encrypt_write(DEV, KEY), 0);
    bind(LOCK);
    says(DEV, 0x21, seal("0001", ID_KEY));
    EXPECT_EQ(frames().back().keepMs, 7500) << "it would take a key that nobody awaits any more";
    pass_s(60);
    // Drops the frames of the exchange, so that `opened` shows the unlock alone.
    frames();
    unlock();
    // Numbers 1 and 2 went to the unfinished exchange. The unlock has 3 and is still sealed with
    // the old key.
    EXPECT_EQ(opened(), hexes({std::string("00 0003") + OPEN}));
    EXPECT_EQ(stored_key(), KEY);
}

TEST_F(Locks, WithoutSaltsOnlyStoredKeysWork) {
    start_with(LOCK);
    // The dynamic salt is no hex text. Neither dialect can then begin an exchange, which gives -1
    // for both.
    lock_salts_load(
        JSON_PTR(cJSON_Parse(R"({"lock_salt":"homesalt","lock_dynamic_salt":"01xx"})")).get());
    EXPECT_EQ(gw_encrypt_dev_add(ENCRYPT_CTX_RORI, *rori_iot_get_dev_if(DEV)), -1);
    EXPECT_EQ(rex_gw_encrypt_dev_add(ENCRYPT_CTX_REX, OTHER), -1);
    unlock();
    // Number 0001 shows that no frame of an exchange went out before the unlock.
    EXPECT_EQ(opened(), hexes({std::string("00 0001") + OPEN}));
}

// --- commands

TEST_F(Locks, AnAnsweredUnlockGoesOutOnceAndIsReported) {
    start_with(LOCK);
    // The answer comes from inside the send, the earliest moment possible. The command must
    // already be known by then, or it would be repeated.
    world_.on_send = [&](const TY_Z3_MSG_S&) { says(DEV, 0x01, seal(std::string("0001") + OPEN)); };
    unlock();
    pass_s(60);
    EXPECT_THAT(sent(), SizeIs(1));
    EXPECT_THAT(reports(), ElementsAre(R"({"21":true})"));
}

TEST_F(Locks, NoForgedFrameAnswersAnUnlockOrChangesTheKey) {
    start_with(LOCK);
    unlock();
    const std::string answer = std::string("0001") + OPEN, random = "0001 55 00 0004 C1C2C3C4";
    // The answer has seven bytes, so correct padding is nine times 09, and here one of them is 00.
    // It is encrypted with the right key without the padding step, so nothing but the check of the
    // padding can refuse it.
    BYTES bad_padding = bin(answer + "09 00 09 09 09 09 09 09 09");
    ASSERT_EQ(aes128_ecb_encode_raw(bad_padding, bad_padding, KEY), 0);
    // Most rows are sound but for one thing, such as the key, the sender, the number or the
    // missing encryption. OTHER has the same KEY, so its answer decrypts well and only its origin
    // speaks against it. The frames of the key exchange come while none is open.
    const struct {
        const char* from;
        uint8_t cmd;
        BYTES payload;
    } forged[] = {
        {DEV, 0x21, seal("0001", ID_KEY)},
        {DEV, 0x22, seal(random, LOCK_KEY{})},
        {DEV, 0x22, seal(random, BASE_KEY)},
        {OTHER, 0x01, seal(answer)},
        {DEV, 0x01, bad_padding},
        {DEV, 0x01, bin(answer)},
        {DEV, 0x01, seal(answer, LOCK_KEY{})},
        {DEV, 0x01, seal(std::string("4711") + OPEN)},  // from before a restart
        {DEV, 0x40, bin("0001 00 02 AABB")},
        {DEV, 0x42, bin("0001 00 20" + std::string(64, '0'))},
        {DEV, 0x31, seal("0001 01 0007" + hex(bytes_of("homechild")))},
    };
    for (const auto& frame : forged) says(frame.from, frame.cmd, frame.payload);
    pass_s(16);
    // The unlock counts as unanswered, so it is sent twice, both times with number 0001.
    EXPECT_EQ(opened(), hexes({"00" + answer, "00" + answer}));
    pass_s(60);  // nor does the engine repeat it
    EXPECT_THAT(sent(), IsEmpty());
    EXPECT_THAT(reports(), IsEmpty());
    EXPECT_THAT(requests(), IsEmpty());
    EXPECT_THAT(calls(), IsEmpty());
    EXPECT_EQ(stored_key(), KEY);
}

TEST_F(Locks, EachDataPointHasItsWayDown) {
    start_with(LOCK);
    // `at_once` counts frames sent within the call, `in_all` those after 45 s more. DP 40 goes out
    // directly and once again, DP 28 waits in the queue and goes out three times, DP 1 goes out
    // once. The kind decides as well: DP 8 is command 00 for LOCK and 04 for LOCK + 4.
    const struct {
        uint32_t uddd;
        uint8_t dpid, cmd;
        size_t at_once, in_all;
    } cases[] = {
        {LOCK, 1, 0, 1, 1},         {LOCK, 40, 0, 1, 2},       {LOCK, 28, 0, 0, 3},
        {LOCK, 95, 4, 0, 2},        {LOCK, 8, 0, 1, 1},        {LOCK + 4, 8, 4, 1, 1},
        {LOCK + 4, 21, 0, 1, 1},    {FINGER_LOCK, 2, 0, 0, 3}, {FINGER_LOCK, 8, 4, 1, 1},
        {FINGER_LOCK, 24, 0, 1, 1}, {MCU, 21, 0, 1, 1},
    };
    const TY_APS_FRAME_S to = {.eui64 = *z3_eui64_parse(DEV)};
    for (const auto& c : cases) {
        SCOPED_TRACE(hex(c.uddd, 4) + " DP " + std::to_string(c.dpid));
        ASSERT_EQ(rori_reliable_dp_data_down(c.uddd, BYTES{c.dpid, 0, 0, 1, 7}, to), 0);
        TEXTS all = sent();
        EXPECT_THAT(all, SizeIs(c.at_once));
        pass_s(45);
        std::ranges::copy(sent(), std::back_inserter(all));
        EXPECT_THAT(all,
                    testing::AllOf(SizeIs(c.in_all), testing::Each(StartsWith(hex(c.cmd, 1)))));
    }
    // 120 bytes are the most, including the four bytes of id, type and length.
    EXPECT_EQ(rori_reliable_dp_data_down(LOCK, BYTES(120, 1), to), 0);
    EXPECT_EQ(rori_reliable_dp_data_down(LOCK, BYTES(121, 1), to), -2);
}

// --- passwords

std::string item(const std::string& operate, const std::string& result, const char* mac = DEV) {
    // `operate` is put in without quotes, so a test can give it as a number or as a string.
    return R"({"operate":)" + operate + R"(,"mac":")" + mac + R"(","result":")" + result + "\"}";
}

TEST_F(Locks, ListedPasswordsArriveAndAreAcknowledged) {
    start_with(LOCK);
    // Two of six items are sound. The others have an id in quotes, an id above one byte (280 would
    // wrap round to 24), text that is no Base64, and 117 bytes, which with the four of the head
    // pass the limit of 120.
    world_.answers["confirm.list"] = '[' + item("24", "AQID") + ',' + item("\"25\"", "AQID") + ',' +
                                     item("280", "AQID") + ',' + item("25", "?") + ',' +
                                     item("26", uni_base64_encode(BYTES(117))) + ',' +
                                     item("27", uni_base64_encode(BYTES(116)), OTHER) + ']';
    // The result reports the unsound items, and the sound ones are sent all the same.
    EXPECT_EQ(encrypt_sync_config(ENCRYPT_CTX_RORI), -9);
    EXPECT_THAT(requests(), ElementsAre("confirm.list"));
    pass_s(3);
    EXPECT_EQ(opened(),
              hexes({"00 0001 18 00 0003 010203", "00 0002 1B 00 0074" + hex(BYTES(116))}));

    world_.answers["temppwd.ack"] = "fail";
    // The lock's answer comes twice, but the cloud is asked once.
    for (int twice = 0; twice < 2; ++twice) says(DEV, 0x01, seal("0001 18 00 0002 0102"));
    const std::string ack = R"(temppwd.ack{"mac":"a001000000000001","dpId":24,"result":"AQI="})";
    EXPECT_THAT(requests(), ElementsAre(ack));
    world_.answers.erase("temppwd.ack");
    // OTHER has not answered its password. Without this its repeats would go on, and `sent` could
    // not be empty below.
    gw_encrypt_dev_del(ENCRYPT_CTX_RORI, OTHER);
    pass_s(30);
    // The refused acknowledgement was tried again, and having succeeded it is not sent a third
    // time.
    EXPECT_THAT(requests(), ElementsAre(ack));
    EXPECT_THAT(sent(), IsEmpty());
    EXPECT_THAT(reports(), IsEmpty());

    world_.answers["confirm.list"] = "fail";
    EXPECT_EQ(encrypt_sync_config(ENCRYPT_CTX_RORI), -2050);
}

// Else they would know no password that the cloud makes with the gateway's new keys.
TEST_F(Locks, AfterAnActivationLocksGetANewDynamicKey) {
    start_with(LOCK);
    // Counts the locks that get a new dynamic key, and answers each with its own number and 00, so
    // that the delivery counts as finished before the next round.
    const auto given = [&] {
        rori_encrypt_cloud_came();
        settle();
        size_t count = 0;
        for (const TY_APS_FRAME_S& frame : frames()) {
            if (frame.cmdId != 0x20) continue;
            ++count;
            says(zb_eui64_text(frame.eui64), 0x20, seal(unseal(frame.data).substr(0, 4) + "00"));
        }
        return count;
    };
    EXPECT_EQ(given(), 2U);
    EXPECT_EQ(given(), 0U);
    // The gateway has another key, as after an activation. Coming back to the same cloud with the
    // same key gave nothing in the round before.
    gw_cntl_update([](GW_CNTL_S& gw) { return gw.gw_ai.key = "another", 0; });
    EXPECT_EQ(given(), 2U);
}

TEST_F(Locks, ACloudThatCameFirstIsToldAndAskedAfterTheStart) {
    // Not done with `start_with`, which takes the cloud away during the init: here it has to be
    // there already.
    lock_salts_load(JSON_PTR(cJSON_Parse(R"({"lock_salt":"homesalt"})")).get());
    add(DEV, LOCK);
    ASSERT_EQ(subdev_sto_encrypt_write(DEV, KEY), 0);
    ASSERT_EQ(rori_encrypt_init(), 0);
    pass_s(3);
    EXPECT_EQ(opened(), hexes({"25 0001 01"}));
    // The lock confirms the message about the cloud, so command 25 is not repeated in the 57 s
    // that follow.
    says(DEV, 0x26, seal("0001 00"));
    pass_s(57);
    EXPECT_THAT(sent(), IsEmpty());
    EXPECT_THAT(requests(), ElementsAre("confirm.list"));
}

TEST_F(Locks, SyncsKeepToTheirGrid) {
    SyncSchedule schedule;
    EXPECT_EQ(schedule.next_delay_s(3600), 3600U);
    clock_pass(4'000'000);
    // The first sync was due at 3600 s. At 4000 s the next one belongs at 7200, not a full hour
    // later: 3200 s remain.
    EXPECT_EQ(schedule.next_delay_s(3600), 3200U);
    clock_pass(9'000'000);
    // At 13000 s the grid's next point has passed as well, so the hour counts from now.
    EXPECT_EQ(schedule.next_delay_s(3600), 3600U);
}

// --- keys from the cloud

const std::string PROOF(64, 'b');

std::string auth_answer(const std::string& key = hex(KEY)) {
    // The challenge takes its first half from `hmacRandomA` and its second from `aesRandomB`.
    // `hmacRandomB` is kept back as the proof that the lock has to give.
    return R"({"hmacRandomA":")" + std::string(64, 'a') + R"(","hmacRandomB":")" + PROOF +
           R"(","aesRandomB":")" + std::string(64, 'c') + R"(","sessionKey":")" + key + "\"}";
}

TEST_F(Locks, AnAuthKeyLockIsKeyedOnlyByAWholeExchange) {
    add(DEV, AUTH_LOCK);
    // The rows build on each other. "one try only" follows a wrong proof and now sends the right
    // one: it must fail, because the earlier challenge has been used up. Until the last row DEV
    // has to stay without a key.
    const struct {
        const char* what;
        std::string answer, proof;
        int write_result;
        bool is_challenged, passes;
    } cases[] = {
        {"refused", "fail", PROOF, 0, false, false},
        {"no hex", auth_answer(std::string(32, 'x')), PROOF, 0, false, false},
        {"a wrong proof", auth_answer(), PROOF.substr(1) + 'c', 0, true, false},
        {"one try only", "fail", PROOF, 0, false, false},
        {"not stored", auth_answer(), PROOF, -1, true, false},
        {"sound", auth_answer(), PROOF, 0, true, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        world_.answers["config.get"] = c.answer;
        world_.write_result = c.write_result;
        // The four bytes are cut in half: AABB is the encrypted key and CCDD its HMAC.
        says(DEV, 0x40, bin("0007 00 04 AABB CCDD"));
        EXPECT_THAT(requests(), ElementsAre(R"(config.get{"uuid":"a001000000000001",)"
                                            R"("encryptedAuthKey":"AABB","hmac":"CCDD"})"));
        // 0040 is the length of both halves together, 32 bytes each.
        const std::string challenge = "41 0007 0040" + std::string(64, 'A') + std::string(64, 'C');
        EXPECT_EQ(sent(), c.is_challenged ? hexes({challenge}) : TEXTS());
        // Sent in each row, also without a challenge before it, and answered with 01 unless the
        // whole exchange held.
        says(DEV, 0x42, bin("0008 00 20" + c.proof));
        EXPECT_EQ(sent(), hexes({c.passes ? "42 0008 0001 00" : "42 0008 0001 01"}));
        EXPECT_EQ(gw_encrypt_is_keyed(ENCRYPT_CTX_RORI, DEV), c.passes);
        EXPECT_EQ(stored_key().has_value(), c.passes);
    }
    // Lengths that promise more than the frame brings are refused before the cloud is asked.
    EXPECT_EQ(dispatch(DEV, 0x40, bin("0007 00 04 AABB CC")), -2);
    EXPECT_EQ(dispatch(DEV, 0x42, bin("0008 00 20 00")), -2);
    says(DEV, 0x43, bin("0009"));
    EXPECT_THAT(opened(), ElementsAre(HasSubstr("5700001084FB19B3")));
}

TEST_F(Locks, TheCloudIsAskedOnceAndItsLateAnswerDropped) {
    start_with(AUTH_LOCK);
    world_.answers["config.get"] = auth_answer();
    std::promise<void> release;
    // Holds the cloud's answers until `release` is set, so that the repeats below arrive while the
    // first request is still open.
    world_.hold = release.get_future();
    for (int twice = 0; twice < 2; ++twice) {
        says(DEV, 0x40, bin("0007 00 02 AABB"));
        says(OTHER, 0x44, seal("0009"));
    }
    // Adding the device anew ends the exchange that the held answer belongs to. No challenge goes
    // out when it comes, only the reply to OTHER.
    gw_encrypt_dev_add_bare(ENCRYPT_CTX_RORI, DEV);
    release.set_value();
    settle();
    EXPECT_THAT(requests(),
                ElementsAre(StartsWith("config.get"),
                            R"(remotepwd.create{"mac":"a001000000000002","meshId":"gw01"})"));
    EXPECT_EQ(opened(), hexes({"44 0009 00 00"}));
    EXPECT_EQ(dispatch(DEV, 0x44, bin("0009")), -4);
}

// --- reports that the lock repeats

class LockReports : public Locks {
protected:
    LockReports() {
        start_with(LOCK, MCU);
        // Stands for the rules: "event" is noted when a report gets as far as them.
        sf_regist_dp_rept_cb(
            {.dp_recv_filter_cb = {},
             .dp_rept_pre_cb = {},
             .dp_rept_post_cb = [](int, const SF_DP_REPT_S&) { return note("event"), 0; }});
    }
};

TEST_F(LockReports, ArriveOnceAndAreAlwaysAcknowledged) {
    // Number, a flag for the time, and the time. 6553F000 is 1699999744, the value reported beside
    // the data point.
    const std::string head = "0000 00 00000000", timed = "0005 01 6553F000";
    for (int twice = 0; twice < 2; ++twice) {
        says(DEV, 0x23, seal(head + "01 01 0001 01  06 00 0001 FF  02 02 0004 00000007"));
        says(DEV, 0x23, seal(timed + "01 01 0001 01"));
    }
    // The raw DP 6 leaves in a report of its own, before the others of its frame. The second round
    // adds nothing here, yet all four frames are acknowledged below.
    EXPECT_THAT(reports(), ElementsAre(R"({"6":"/w=="})", R"({"1":true,"2":7})",
                                       R"({"1":true}{"1":1699999744})"));
    EXPECT_EQ(opened(), hexes({"23" + head, "23" + timed, "23" + head, "23" + timed}));

    // What can never arrive is acknowledged too; what is cut off is not.
    for (const char* report : {"0006 00 00000000 63 00 0001 00", "0007 00 00000000 03 04 0001 09",
                               "0008 00 00000000 27 00 0001 FF", "0009 00 00000000 01 01 0002 00"})
        says(DEV, 0x23, seal(report));
    // Number 0009 announces two bytes and brings one, so it gets no acknowledgement and the lock
    // will send it again whole.
    EXPECT_EQ(opened(),
              hexes({"23 0006 00 00000000", "23 0007 00 00000000", "23 0008 00 00000000"}));
    // DP 39, 27 in hex, goes to the cloud as a request and not as a report.
    EXPECT_THAT(requests(), ElementsAre(HasSubstr(R"("dpId":39,"result":"/w==")")));

    // The last ten are remembered.
    for (uint16_t seq = 20; seq < 26; ++seq) gw_encrypt_rept_check(DEV, seq, 0, REPT_RECORD);
    // Numbers 0, 5, 6, 7 and 8 have been heard, and six more make eleven. 0 has dropped out and
    // counts as new, while 5 with its time is still known.
    EXPECT_EQ(gw_encrypt_rept_check(DEV, 0, 0, REPT_CHECK), 0);
    EXPECT_EQ(gw_encrypt_rept_check(DEV, 5, 0x6553F000, REPT_CHECK), -1);

    // Any device may send them, and one that is paired anew counts from the start.
    for (int twice = 0; twice < 2; ++twice) {
        // Adding the device clears its memory. The same number is therefore new both times, which
        // gives two reports.
        add(OTHER, MCU);
        says(OTHER, 0x23, bin("0001 00 00000009 01 01 0001 01"));
    }
    EXPECT_EQ(sent(), hexes({"23 0001 00 00000009", "23 0001 00 00000009"}));
    EXPECT_THAT(reports(), SizeIs(2));
}

TEST_F(LockReports, ReachPhonesAndRulesOnceWhileTheCloudIsAway) {
    world().phones = 1;
    world().cloud_up = 0;
    const auto repeat_all = [this] {
        // Twelve reports are more than the ten that are remembered otherwise. Those the cloud has
        // not got yet must not fall out, or the repeats would run the rules again.
        for (uint16_t seq = 1; seq <= 12; ++seq)
            says(DEV, 0x23, seal(hex(seq, 2) + "00 00000000 01 01 0001 01"));
    };
    for (int repeats = 0; repeats < 3; ++repeats) repeat_all();
    EXPECT_EQ(calls(), TEXTS(12, "event"));
    EXPECT_THAT(world_take(&WORLD_S::on_lan), SizeIs(12));
    // No acknowledgement while the cloud is away, so that the lock keeps the reports and repeats
    // them.
    EXPECT_THAT(sent(), IsEmpty());

    // Rules have acted on them hours ago.
    world().cloud_up = 1;
    repeat_all();
    EXPECT_THAT(calls(), IsEmpty());
    EXPECT_THAT(reports(), SizeIs(12));
    // Now the cloud gets all twelve, and only now are they acknowledged.
    EXPECT_THAT(sent(), SizeIs(12));
}

TEST_F(LockReports, RunNoRuleAgainAfterARestart) {
    const std::string report = "0001 00 00000000 01 01 0001 01";
    const std::string key = "heard_";
    world().cloud_up = 0;
    says(DEV, 0x23, seal(report));
    EXPECT_EQ(calls(), TEXTS{"event"});

    // A device that has said nothing yet stands for the same one after the restart.
    add(OTHER, MCU);
    // OTHER gets DEV's record under its own id. With nothing about it in memory, the service has
    // to go by the store, as it would after a restart.
    world_.stored[key + OTHER] = world_.stored[key + DEV];
    says(OTHER, 0x23, bin(report));
    EXPECT_THAT(calls(), IsEmpty());

    world().cloud_up = 1;
    says(DEV, 0x23, seal(report));
    says(OTHER, 0x23, bin(report));
    EXPECT_THAT(calls(), IsEmpty());
    // Once the cloud has the report, the stored record has done its work and is removed.
    EXPECT_FALSE(world_.stored.contains(key + DEV) || world_.stored.contains(key + OTHER));
}

// Somebody has come home, and the family has left since: an old opening must not disarm.
TEST_F(LockReports, RunNoRuleForWhatWasBeforeTheHomesMode) {
    ASSERT_EQ(home_security_mode_set({.mode = "1", .sid = "c17000000000001"}), 0);
    const std::string old_report = "0001 01 6553EF00 01 01 0001 01";  // 256 s before
    says(DEV, 0x23, seal(old_report));
    // The old opening still reaches the cloud, as the next line shows. Only the rules are spared.
    EXPECT_THAT(calls(), IsEmpty());
    EXPECT_THAT(reports(), SizeIs(1));
    says(DEV, 0x23, seal("0002 01 6553F100 01 01 0001 01"));
    EXPECT_EQ(calls(), TEXTS{"event"});
    says(OTHER, 0x23, bin(old_report));
    EXPECT_EQ(calls(), TEXTS{"event"}) << "no lock: its smoke may still be there";
}

// --- fingerprints

class Fingers : public Locks {
protected:
    Fingers() {
        start_with(FINGER_LOCK, FINGER_LOCK);
        // 256 hex digits for a file of 128 bytes: 127 times 11, then FE. The odd last byte makes
        // the end of the file recognisable.
        world_.answers["distributed.get"] = '"' + std::string(254, '1') + "fe\"";
    }
    int give(uint16_t finger, const std::string& until = "00000002") {
        // 000A covers the finger's number and two times, 2 + 4 + 4 bytes. A shorter `until` breaks
        // that length, which one test uses.
        return rori_reliable_finger_task_add(
            DEV, bin("2C 00 000A" + hex(finger, 2) + "00000001" + until));
    }
};

TEST_F(Fingers, AreServedWithinTheirEdges) {
    // The second task for the same finger replaces the first: one request follows, and the frame
    // has 00000002 as its end.
    ASSERT_EQ(give(7, "00000001") + give(7), 0);
    pass_s(5);
    EXPECT_THAT(requests(), ElementsAre(R"(distributed.get{"mac":"a001000000000001","sn":7})"));
    // 0080 is the size in bytes. 0000096D is the sum of the bytes, 127 * 17 + 254 = 2413, and
    // 00003169 the sum of the characters in the hex text, 254 * 49 + 102 + 101 = 12649.
    EXPECT_EQ(opened(),
              hexes({"50 0001 00 A1A2A3A4 0007 00000001 00000002 0080 0000096D 00003169"}));
    // Mode 00 reads the bytes and 01 the hex text, so the same file ends at 0080 or at 0100. A
    // read near the end is shortened: two bytes from 007E, one character from 00FF. 30 is the
    // largest piece, 31 and 00 are refused. The four random bytes, the finger and the lock must
    // all fit. A request that is cut off gets no answer at all.
    const struct {
        const char *from, *request, *answer;
    } cases[] = {
        {DEV, "00 A1A2A3A4 0007 007E 30", "00 00 0007 007E 02 11FE"},
        {DEV, "01 A1A2A3A4 0007 00FF 30", "01 00 0007 00FF 01 65"},
        {DEV, "00 A1A2A3A4 0007 0080 01", "00 01"},
        {DEV, "01 A1A2A3A4 0007 0100 01", "01 01"},
        {DEV, "00 A1A2A3A4 0007 0000 31", "00 01"},
        {DEV, "00 A1A2A3A4 0007 0000 00", "00 01"},
        {DEV, "02 A1A2A3A4 0007 0000 01", "02 01"},
        {DEV, "00 A1A2A3A5 0007 0000 01", "00 01"},
        {DEV, "00 A1A2A3A4 0008 0000 01", "00 01"},
        {OTHER, "00 A1A2A3A4 0007 0000 01", "00 01"},
        {DEV, "00 A1A2A3A4 0007 0000", nullptr},
    };
    for (const auto& c : cases) {
        says(c.from, 0x51, seal(std::string("0009") + c.request));
        EXPECT_EQ(opened(), c.answer ? hexes({std::string("52 0009") + c.answer}) : TEXTS())
            << c.request;
    }

    // The result ends it; then comes the list, whose sound items run newest first.
    says(DEV, 0x53, seal("000A 0000"));
    const auto listed = [](const char* sn, const char* from, const char* mac = DEV) {
        return std::string(R"({"mac":")") + mac + R"(","sn":)" + sn + R"(,"effectiveTime":")" +
               from + R"(","invalidTime":"9"})";
    };
    // Of five items 1 and 4 are sound. The others lack a start time, have a number above 16 bits,
    // or name a device by too short an id.
    world_.answers["distributed.list"] = '[' + listed("1", "5") + ',' + listed("2", "") + ',' +
                                         listed("70000", "5") + ',' + listed("3", "5", "a001") +
                                         ',' + listed("4", "5") + ']';
    pass_s(30 + 60 + 5 + 45 + 30);
    EXPECT_THAT(requests(), ElementsAre(R"(distributed.list{"devId":"gw01"})",
                                        HasSubstr(R"("sn":4)"), HasSubstr(R"("sn":1)")));
    EXPECT_THAT(sent(), SizeIs(2));
}

TEST_F(Fingers, UnsoundFilesAndTooManyTasksAreRefused) {
    // 51 tasks find room and the next is refused. Finger 50 is taken again, since it replaces its
    // own task and needs no new place.
    for (uint16_t finger = 0; finger < 51; ++finger) ASSERT_EQ(give(finger), 0);
    EXPECT_EQ(give(51), -1);
    EXPECT_EQ(give(50), 0);
    EXPECT_EQ(give(1, "000000"), -2);
    // An odd number of digits, a character that is no hex digit, and 65536 bytes, one more than
    // the size field of two bytes can hold. Each time one request is made and the lock hears
    // nothing.
    for (const std::string& file :
         {std::string(255, '1'), std::string(255, '1') + 'x', std::string(131072, '1')}) {
        world_.answers["distributed.get"] = '"' + file + '"';
        pass_s(15);
        EXPECT_THAT(requests(), SizeIs(1));
        EXPECT_THAT(sent(), IsEmpty());
    }
}

// --- the other dialect

class RexLocks : public Locks {
protected:
    int tells(const std::string& flag_and_type, const BYTES& body, const char* from = DEV) {
        // Starts at 9, a value no test expects, so it shows whether the call has filled the answer
        // in.
        answer_ = {.ack_type = 9};
        // Flag, type, one byte of length, then the body. The caller seals the body or leaves it
        // plain.
        const BYTES frame = bin(flag_and_type + hex(uint32_t(body.size()), 1) + hex(body));
        const int ret = rex_encrypt_process_rept(ENCRYPT_CTX_REX, from, frame, answer_);
        settle();
        return ret;
    }
    // Of the one frame that was sent: flag, type and body.
    std::string body(const LOCK_KEY& key) {
        const BYTES frame = frames().at(0).data;
        // Byte 0 counts the frames and byte 3 is the length. Both are skipped here, and the sealed
        // part begins at byte 4.
        return hex(std::span(frame).subspan(1, 2)) + unseal(std::span(frame).subspan(4), key);
    }
    void open_door() {
        ASSERT_EQ(rex_encrypt_process_cmd(ENCRYPT_CTX_REX, {DEV, {1}, 121, 0, 17, 2, 0, 1}), 0);
    }

    REX_LOCK_ANSWER_S answer_;
};

TEST_F(RexLocks, TheExchangeAndAnUnlockToTheByte) {
    start_with(REX_LOCK);
    bind(REX_LOCK);
    // This dialect makes its first key from the id in capitals, so ID_KEY would not open these
    // frames.
    const LOCK_KEY upper_id = lock_key_of(bytes_of("A001000000000001"));
    pass_s(3);
    EXPECT_EQ(body(upper_id), hexes({"11 05 56 00 10 10 0001 6553F100" + hex(BASE_KEY)})[0]);
    pass_s(9);
    EXPECT_THAT(body(upper_id), StartsWith("1105560010100002"));
    // The repeat had number 0002, but an answer to 0001 is just as good, as a slow lock may have
    // heard the first.
    EXPECT_EQ(tells("11 05", seal("56 00 00 10 0001 00000000", upper_id)),
              0);  // the earlier number
    pass_s(3);
    EXPECT_EQ(body(BASE_KEY), hexes({"11 01 55 00 04 10 0003 6553F100 A1A2A3A4"})[0]);
    EXPECT_EQ(tells("11 02", seal("55 00 04 10 0003 00000000 B1B2B3B4", BASE_KEY)), 0);
    EXPECT_EQ(answer_.result_dpid, 0);
    EXPECT_EQ(stored_key(), KEY);

    open_door();
    const TY_APS_FRAME_S frame = frames().at(0);
    // 03 is the fourth frame counted from 0: two of type 05, one of type 01, then this. The last
    // 10 is the length, one AES block.
    EXPECT_EQ(frame.data, bin("03 11 03 10 4046153D7C129B6D4E2392B0EE34B8E5"));
    EXPECT_EQ(frame.clusterId, 0x0FA0);
    EXPECT_EQ(frame.cmdType, Z3_CMD_ZDO);

    // Through the decoder.
    says(DEV, 0, bin("00 11 04 10" + hex(seal("15 00 01 10 0004 00000000 01"))), 0x0FA0,
         Z3_CMD_ZDO);
    EXPECT_THAT(reports(), ElementsAre(R"({"21":true})"));
    // The result for number 0004 has ended the command, so no repeat follows.
    pass_s(10);
    EXPECT_THAT(sent(), IsEmpty());
    EXPECT_THAT(requests(), ElementsAre("confirm.list"));
}

TEST_F(RexLocks, OnlyTheLocksEncryptedResultEndsACommand) {
    start_with(REX_LOCK, REX_LOCK);
    open_door();
    const std::string result = "79 00 01 10 0001 00000000 01";
    // Eleven bytes need five times 05 as padding, and one is 00. As in the other dialect, only the
    // check of the padding can catch it.
    BYTES bad_padding = bin(result + "05 00 05 05 05");
    ASSERT_EQ(aes128_ecb_encode_raw(bad_padding, bad_padding, KEY), 0);
    EXPECT_EQ(tells("10 04", bin(result)), -2);
    EXPECT_EQ(tells("11 04", bad_padding), -1);
    // OTHER is a lock with the same KEY, so the frame decrypts, but the command was not sent to
    // it.
    EXPECT_EQ(tells("11 04", seal(result), OTHER), -6);
    EXPECT_EQ(tells("11 02", seal("55 00 04 10 0001 00000000 C1C2C3C4", LOCK_KEY{})), -6);
    // 41 is 65 bytes of data, and they are really there: the size itself is refused.
    EXPECT_EQ(tells("11 04", seal("79 00 41 10 0001 00000000" + hex(BYTES(65)))), -2);
    EXPECT_EQ(tells("11 06", seal(result)), -2);
    // The sound result comes last and is still accepted, which shows that none of the six before
    // it ended the command.
    EXPECT_EQ(tells("11 04", seal(result)), 0);
    EXPECT_EQ(answer_.ack_type, 0U);

    // Unasked, a password's result goes to the cloud and any other DP to the decoder.
    EXPECT_EQ(tells("11 03", seal("8B 00 02 10 0001 00000000 0102")), 0);
    EXPECT_EQ(answer_.ack_type, 1U);
    EXPECT_THAT(requests(), ElementsAre(HasSubstr(R"("dpId":139,"result":"AQI=")")));
    // Flag 10 marks a plain body. It is enough for a report that nobody asked for, though not for
    // the result of a command.
    EXPECT_EQ(tells("10 03", bin("6E 01 01 10 0001 00000000 32")), 0);
    EXPECT_EQ(answer_.result, BYTES{0x32});

    frames();
    // 129 bytes are too many and 128 just fit. Only DP 25 goes out, 19 in hex with length 0080,
    // and here the skipped item does not change the result.
    world_.answers["confirm.list"] = '[' + item("24", uni_base64_encode(BYTES(129))) + ',' +
                                     item("25", uni_base64_encode(BYTES(128))) + ']';
    EXPECT_EQ(encrypt_sync_config(ENCRYPT_CTX_REX), 0);
    pass_s(6);
    EXPECT_THAT(body(KEY), StartsWith("1103190080"));
}

// --- spoilt input, of all that have a protocol of their own inside a cluster

TEST_F(Locks, TheyAndOtherPrivateProtocolsSurviveSpoiltInput) {
    start_with(LOCK);
    const std::string dps = "01 01 0001 01  06 00 0001 FF  02 02 0004 00000007  03 04 0001 01";
    const std::pair<uint8_t, std::string> frames_of_all[] = {
        {0x01, "0001" + dps},
        {0x02, "0001" + dps},
        {0x05, "0001" + dps},
        {0x01, "0001 18 00 0002 0102"},
        {0x11, "0001 45"},
        {0x22, "0002 55 00 0004 B1B2B3B4"},
        {0x23, "0005 01 6553F000" + dps},
        {0x24, "0001"},
        {0x31, "0001 01 0007" + hex(bytes_of("homechild"))},
        {0x36, "01 1A2B 0001" + dps},
        {0x40, "0007 00 04 AABB CCDD"},
        {0x42, "0008 00 20" + PROOF},
        {0x51, "0009 00 A1A2A3A4 0007 007E 30"},
        {0x60, "0001 11 00 01 12 03 13 01"},
    };
    const uint32_t kinds[] = {LOCK, FINGER_LOCK, AUTH_LOCK, MCU, BRIDGE};
    const char *rex_lock = OTHER, *thermostat = "a001000000000003";
    add(rex_lock, REX_LOCK);
    add(thermostat, 0x0600);
    // Follows the kind of DEV, since the frames of MCU and BRIDGE are not encrypted.
    bool is_lock = true;
    fuzz([&](Mutator& mutate) {
        if (mutate.one_in(32)) {
            const uint32_t uddd = mutate.pick(kinds);
            is_lock = uddd != MCU && uddd != BRIDGE;
            add(DEV, uddd);
        }
        if (mutate.one_in(8)) {
            // Spoilt first and sealed afterwards. The other way round, decryption would refuse
            // nearly all of it, and the parser behind would hardly be tried.
            const BYTES body = lock_encrypt(mutate.bytes(bin("15 00 01 10 0004 00000000 01")), KEY);
            says(rex_lock, 0, bin("00 11 03" + hex(uint32_t(body.size()), 1) + hex(body)), 0x0FA0,
                 Z3_CMD_ZDO);
        } else if (mutate.one_in(8)) {
            says(thermostat, 0, mutate.bytes(bin("00 18 06 010203040506")), 0x0FA0, Z3_CMD_ZDO);
        } else {
            const auto& [cmd, sound] = mutate.pick(frames_of_all);
            const BYTES plain = mutate.bytes(bin(sound));
            // Commands 40 and 42 belong to the exchange that first yields a key, so they travel
            // unsealed even from a lock.
            const bool is_sealed = is_lock && cmd != 0x40 && cmd != 0x42;
            // One in eight goes out under any command below 70, so that sound content also meets
            // the wrong handler.
            says(DEV, mutate.one_in(8) ? uint8_t(mutate.below(0x70)) : cmd,
                 is_sealed ? lock_encrypt(plain, KEY) : plain);
        }
        // Lets repeats and timeouts run between the frames, on whatever state these have left.
        if (mutate.one_in(32)) pass_s(1);
        // Emptied in each round, so that the notes of a long run do not pile up.
        frames(), requests(), calls();
        return !reports().empty();
    });
}

}  // namespace
