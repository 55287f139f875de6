// What gateways send each other, to the byte, and what they refuse.
#include <gtest/gtest.h>

#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_frame.h"
#include "lan_cluster/cluster_node.h"
#include "lan_cluster/deadline.h"
#include "lan_cluster/rpc/json_rpc.h"
#include "lan_cluster/rpc/key_exch.h"
#include "lan_cluster/rpc/rpc_base.h"
#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tests/mutator.h"

namespace {

using SESSION = LAN_KEY_EXCH_SESSION_S;

constexpr char LOCAL_KEY[] = "0123456789abcdef";
// What both ends derive from LOCAL_KEY and the fixed random texts in EXCHANGE_S.
constexpr char SESSION_KEY_HEX[] = "ad4d93f0f78d3ddeaaff67ba17d09be3";

TEST(ClusterTexts, HaveTheirBytes) {
    const LAN_CLUSTER_NODE_S node = {{"gw1", 0, 0, 5035}, 1, 3};
    const std::string confirm = lan_cluster_node_json_print(node);
    EXPECT_EQ(confirm, R"({"id":"gw1","cap":5035,"seq":0,"ka_seq":1,"lan_ablilty":3})");
    std::string frame;
    // The closing null byte is part of what is encrypted.
    ASSERT_EQ(lan_encrpt_frame_key2(confirm + '\0', frame), 0);
    // Comparing from byte 84 to the end also fixes the length of the frame, at 92 bytes.
    EXPECT_EQ(cloud_hex(frame.substr(84)), "77b1a1340000aa55");
    // The spaces after some of the commas belong to the expected bytes.
    EXPECT_EQ(lan_cluster_ka_json_print(node, "3.5"),
              R"({"gwId":"gw1", "active":2, "lan_cap":5035, "lan_seq":0, "ka_seq":1,)"
              R"("version":"3.5", "lan_ablilty":3})");
}

TEST(ClusterTexts, AreReadOnlyWhenSound) {
    const auto confirm = lan_cluster_master_confirm_msg_json2st;
    const auto broadcast = lan_cluster_udp_search_json2st;
    // The id is what the node holds afterwards; it stays empty wherever reading fails. A confirm
    // message gives -8 for broken JSON and -9 for a member of the wrong type or range. Ids are cut
    // to 25 characters. The limits are tried on both sides, such as 65535 and 65536, or 100 and
    // 99. 70571 is 65536 + 5035, which would look like a sound 5035 if it were cut to 16 bits
    // before the check.
    const struct {
        decltype(confirm) read;
        const char* text;
        int ret;
        const char* id = "";
    } cases[] = {
        {confirm, R"({"id":"a\"b","cap":65535,"seq":"7"})", 0, "a\"b"},
        {confirm, R"({"id":"123456789012345678901234567890","cap":1})", 0,
         "1234567890123456789012345"},
        {confirm, R"({"id":1,"cap":5035})", -9},
        {confirm, R"({"id":"","cap":5035})", -9},
        {confirm, R"({"id":"a\nb","cap":5035})", -9},
        {confirm, R"({"id":"a","cap":"5035"})", -9},
        {confirm, R"({"id":"a","cap":65536})", -9},
        {confirm, R"({"id":"a","ca)", -8},
        {broadcast, R"({"gwId":"a","active":2,"lan_cap":100})", 0, "a"},
        {broadcast, R"({"gwId":"a","active":2,"lan_cap":99})", -1},
        {broadcast, R"({"gwId":"a","active":2,"lan_cap":70571})", -1},
        {broadcast, R"({"gwId":"a","active":"2","lan_cap":5035})", -1},
        {broadcast, R"([])", -1},
        {broadcast, "", -2},
    };
    for (const auto& c : cases) {
        LAN_CLUSTER_NODE_S node;
        EXPECT_EQ(c.read(c.text, node), c.ret) << c.text;
        EXPECT_EQ(node.id, c.id);
        // Holds for the "seq":"7" case as well: a number in quotes is passed over without failing
        // the message.
        EXPECT_EQ(node.seq, 0u);
    }
}

TEST(JsonRpc, TellsTheKindsApart) {
    // The kind follows from which members are there and of what type. An error needs its message,
    // a method must be a string, and a method beside a result fits no kind.
    const struct {
        const char* members;
        JRPC_TYPE_E type;
    } cases[] = {
        {R"("id":1,"method":"m")", JRPC_REQUEST},
        {R"("method":"m","params":{})", JRPC_NOTIFY},
        {R"("id":1,"result":{})", JRPC_RESPONSE},
        {R"("id":1,"error":{"code":-1,"message":"no"})", JRPC_ERROR},
        {R"("id":1,"error":{"code":-1})", JRPC_UNKNOWN},
        {R"("id":1,"result":{},"method":"m")", JRPC_UNKNOWN},
        {R"("id":1,"method":7)", JRPC_UNKNOWN},
    };
    for (const auto& c : cases) {
        JSON_RPC_S rpc;
        // The two stray bytes after the closing brace must not disturb the parser.
        const int ret = jrpc_parse(rpc, std::string(R"({"json_rpc":"2.0",)") + c.members + "}\4\4");
        EXPECT_EQ(ret, c.type == JRPC_UNKNOWN ? JRPC_INVALID_REQUEST : 0) << c.members;
        EXPECT_EQ(rpc.type, c.type) << c.members;
    }
    JSON_RPC_S rpc;
    // The version is expected under "json_rpc"; the standard spelling "jsonrpc" is refused.
    EXPECT_EQ(jrpc_parse(rpc, R"({"jsonrpc":"2.0","id":1,"method":"m"})"), JRPC_INVALID_REQUEST);
    EXPECT_EQ(jrpc_parse(rpc, "{"), JRPC_PARSE_ERROR);
    ASSERT_EQ(jrpc_parse(rpc, R"({"json_rpc":"2.0","id":1,"method":"m","params":{"a":1,"b":"2"}})"),
              0);
    std::string text;
    int number = 0;
    // Nothing is converted: a number read as a string, a string read as a number and a member of
    // an absent object all give -9.
    EXPECT_EQ(jrpc_read_string(rpc, JRPC_PARAMS, "a", text), -9);
    EXPECT_EQ(jrpc_read_int(rpc, JRPC_PARAMS, "b", number), -9);
    EXPECT_EQ(jrpc_read_int(rpc, JRPC_RESULT, "a", number), -9);
}

// One end of the connection, with nothing behind it. Requests that reach the handler, replies to
// calls and time-outs all land in heard_, in the order in which they happen, so one list shows
// both what got through and what did not.
class RpcFrames : public testing::Test {
protected:
    // A call without a reply is told of its end with an empty value, noted here as "time-out".
    int call(int64_t deadline_ms) {
        const auto tell = [this](const auto& reply) {
            heard_.push_back(reply.value_or("time-out"));
        };
        return rpc_base_call_async(base_, {peer_, deadline_ms, tell}, "question");
    }

    const RPC_PEER_S peer_ = {"peer", 7, 6608, LOCAL_KEY};
    std::vector<std::string> heard_;
    // What sending gives back; a test sets it to -1 to let a call fail at once.
    int send_result_ = 0;
    RPC_BASE_S base_ = {[this](const auto&, auto) { return send_result_; },
                        [this](const auto&, const RPC_FRAME_S& frame) {
                            heard_.push_back(frame.payload);
                            return 0;
                        },
                        {}};
};

TEST_F(RpcFrames, HaveTheirBytes) {
    const std::string key(text_of(uni_ascs_to_hex(SESSION_KEY_HEX)));
    JSON_RPC_S reply = jrpc_create_response(0);
    ASSERT_EQ(jrpc_write_int(reply, JRPC_RESULT, "param", 0), 0);
    std::string payload;
    // The payload is encrypted before it is framed, with the same key that rpc_frame_write gets.
    ASSERT_EQ(lan_ecb_encrypt(key, jrpc_print(reply), payload), 0);
    EXPECT_EQ(cloud_hex(rpc_frame_write({1, RPC_CMD_RESPONSE, payload}, key)),
              "55aa0000000047000101" + std::string(40, '0') +
                  "593ba72535cbf61c0d7ea57090bba0e1c453c9d0f48dde8041208a39272e6890"
                  "1efb1ee86e861c50e109fc989beee88c77190921746c039c614d28ef11309634"
                  "9e734c76d9214647b7a578c7feb0eeb11a20");
}

TEST_F(RpcFrames, ReachNoHandlerWhenSpoilt) {
    const std::string whole = rpc_frame_write({1, RPC_CMD_REQUEST, "text"}, LOCAL_KEY);
    // Flips one bit in each byte in turn and tries each shorter beginning as well, so no byte of
    // the frame may go unchecked.
    for (size_t at = 0; at < whole.size(); at++) {
        std::string spoilt = whole;
        spoilt[at] ^= 0x40;
        EXPECT_EQ(rpc_base_recv(base_, peer_, spoilt), -1) << at;
        EXPECT_EQ(rpc_base_recv(base_, peer_, whole.substr(0, at)), -1) << at;
    }
    EXPECT_EQ(rpc_base_recv(base_, peer_, whole + 'x'), -1);
    // Without a key a peer is refused, even though the frame was made with the same empty key.
    EXPECT_EQ(rpc_base_recv(base_, {"keyless", 7, 6608, ""}, rpc_frame_write({}, "")), -1);
    // Well framed and under the right key, but with commands that are not accepted.
    for (const uint8_t command : {3, 6})
        EXPECT_EQ(rpc_base_recv(base_, peer_, rpc_frame_write({1, command, ""}, LOCAL_KEY)), -1);
    // Accepted, but not passed on: heard_ has only the text of the whole frame at the end.
    EXPECT_EQ(rpc_base_recv(base_, peer_, rpc_frame_write({1, RPC_CMD_NONE, ""}, LOCAL_KEY)), 0);
    EXPECT_EQ(rpc_base_recv(base_, peer_, whole), 0);
    EXPECT_EQ(heard_, std::vector<std::string>{"text"});
}

// Else an old reply, or one of this end sent back to it, would pass for a later call's.
TEST_F(RpcFrames, NeverUseANumberTwiceUnderOneKey) {
    // Replying to the peer's request 1 uses up that number, so the call after it has to take 2.
    // That is why a reply with 1 finds no call and one with 2 does.
    ASSERT_EQ(rpc_base_reply(base_, peer_, 1, "own"), 0);
    ASSERT_EQ(call(1000), 0);
    // The waiting call has 2, so a reply of this end may not carry it as well.
    EXPECT_EQ(rpc_base_reply(base_, peer_, 2, "own"), -1);
    const auto arrive = [this](uint16_t number) {
        return rpc_base_recv(base_, peer_,
                             rpc_frame_write({number, RPC_CMD_RESPONSE, "true"}, LOCAL_KEY));
    };
    EXPECT_EQ(arrive(1), -6);
    EXPECT_EQ(arrive(2), 0);
    // Sets the counter back, as if it had come round. The next call must still pass over 1 and 2
    // and take 3.
    base_.sequence = 0;
    ASSERT_EQ(call(1000), 0);
    EXPECT_EQ(arrive(2), -6);
    EXPECT_EQ(arrive(3), 0);
}

TEST_F(RpcFrames, AnswerACallWhoseNumberHasServedHere) {
    // The peer chooses the numbers of its requests itself, so one of them can equal the number of
    // a call that waits here.
    const auto reply = [this] { return rpc_base_reply(base_, peer_, 1, "own"); };
    ASSERT_EQ(call(1000), 0);  // with the number 1
    EXPECT_EQ(reply(), -1) << "it could come back as the receipt";
    (void)rpc_base_async_timeout(base_, 1000);
    // Once the call has timed out, nothing waits for number 1 any more and the reply may go.
    EXPECT_EQ(reply(), 0);
}

TEST_F(RpcFrames, EndACallOnlyByItsTrueReplyOrItsTime) {
    // The results are joined with a bitwise or, so a single failure makes the sum differ from 0.
    ASSERT_EQ(call(1000) | call(1000) | call(1000) | call(1001), 0);
    send_result_ = -1;
    // A call that could not be sent is not kept: with its deadline of 1000 it would add a third
    // time-out below.
    ASSERT_EQ(call(1000), -1);

    const std::string reply = rpc_frame_write({1, RPC_CMD_RESPONSE, "answer"}, LOCAL_KEY);
    // A wrong command and a wrong key are both refused with -1, and the call goes on waiting.
    EXPECT_EQ(rpc_base_recv(base_, peer_, rpc_frame_write({1, 4, "forged"}, LOCAL_KEY)), -1);
    EXPECT_EQ(rpc_base_recv(base_, peer_, rpc_frame_write({1, 1, "forged"}, "another key, 16b")),
              -1);
    // The right number and key from another port match no call.
    EXPECT_EQ(rpc_base_recv(base_, {"peer", 7, 6609, LOCAL_KEY}, reply), -6);
    // The peer has a new key by now, but the reply is checked with the key that the call was made
    // with. Otherwise a change of key would cut off the calls under way.
    EXPECT_EQ(rpc_base_recv(base_, {"peer", 7, 6608, "its key by now.."}, reply), 0);
    // The first reply has ended the call, so the same one again finds nothing.
    EXPECT_EQ(rpc_base_recv(base_, peer_, reply), -6);

    // Gives back the next deadline. At 999 nothing ends, at 1000 the two calls still open for that
    // time end and 1001 is next, and after the last call there is none.
    EXPECT_EQ(rpc_base_async_timeout(base_, 999), 1000);
    EXPECT_EQ(rpc_base_async_timeout(base_, 1000), 1001);
    EXPECT_EQ(heard_, (std::vector<std::string>{"answer", "time-out", "time-out"}));
    EXPECT_EQ(rpc_base_async_timeout(base_, 1001), DEADLINE_NEVER);
}

// Both ends of an exchange, with fixed random texts so that the bytes can be compared. The order
// of the members matters: type3 is written by a, which must exist before it and then waits for the
// answer.
struct EXCHANGE_S {
    SESSION a = {KEY_EXCH_A_NEW, LOCAL_KEY, "aaaaaaaabbbbbbbb"};
    SESSION b = {KEY_EXCH_B_NEW, LOCAL_KEY, "0011223344556677"};
    std::string type3 = lan_key_exch_send_randA_msg(a);
};

// The reply to a frame that comes in two reads.
std::string answer(SESSION& session, std::string_view frame, size_t cut = 1) {
    std::string reply;
    // Leaves at least one byte for the second read, because an empty read stands for the close of
    // the connection. The frame itself needs two bytes or more.
    cut = std::min(cut, frame.size() - 1);
    EXPECT_EQ(lan_key_exch_on_data_recv(session, frame.substr(0, cut), reply), 0);
    EXPECT_EQ(lan_key_exch_on_data_recv(session, frame.substr(cut), reply), 0);
    return reply;
}

std::string key_hex(const SESSION& session) {
    std::string key;
    return lan_key_exch_session_key_get(session, key) == 0 ? cloud_hex(key) : "none";
}

TEST(KeyExchange, HasItsBytesWhereverTheyAreCut) {
    // The longest frame, type4, has 94 bytes: 60 that are skipped below and 34 that are compared.
    // Cuts from 1 to 93 thus fall at each place inside it, and for the shorter frames answer
    // limits them.
    for (size_t cut = 1; cut < 94; cut++) {
        EXCHANGE_S x;
        const std::string type4 = answer(x.b, x.type3, cut);
        const std::string type5 = answer(x.a, type4, cut);
        ASSERT_EQ(cloud_hex(x.type3),
                  "55aa00030000003200000000a025b1bd238eebafd4b083db8ae05160"
                  "1208523958c0df28ab213f514a10ac4de0062f39d92f964cf7a8b8346efbd22daa55");
        ASSERT_EQ(cloud_hex(type4.substr(60)),
                  "a9fb0842127f795095d53c80e08f09facf66dc1647dc61a04c7b3aa17486872baa55");
        ASSERT_EQ(cloud_hex(type5.substr(44)),
                  "a275211d388dd7eeaa11775a55f388989b6bec661f3d6054476f5337b9abafd0aa55");
        // B has nothing more to say after type5; that it closes without a refusal is its consent.
        ASSERT_EQ(answer(x.b, type5, cut), "");
        ASSERT_EQ(key_hex(x.a), "none") << "before the close";
        std::string reply;
        // The empty read is the close. Only now does A have its key, while B has had it since
        // type5, so a lost close leaves the two ends apart.
        ASSERT_EQ(lan_key_exch_on_data_recv(x.a, "", reply), 0);
        ASSERT_EQ(key_hex(x.a), SESSION_KEY_HEX);
        ASSERT_EQ(key_hex(x.b), SESSION_KEY_HEX);
    }
}

TEST(KeyExchange, EndsAtASpoiltFrame) {
    const std::string type3 = EXCHANGE_S().type3;
    // A copy of type3 with a single byte replaced.
    const auto with = [&](size_t at, char byte) {
        return std::string(type3).replace(at, 1, 1, byte);
    };
    // Spoils the start, the type, the length, the content and the last byte. Byte 7 holds the
    // length 50, so 49 and 51 are one off on either side. The last two cases are a byte too many
    // and a close before any frame.
    const std::string cases[] = {with(0, 'x'),  with(3, 6),  with(7, 49),
                                 with(7, 51),   with(12, 0), with(30, 'x'),
                                 with(61, 'x'), type3 + 'x', ""};
    for (const std::string& frame : cases) {
        std::string reply;
        EXCHANGE_S x;
        EXPECT_EQ(lan_key_exch_on_data_recv(x.b, frame, reply), -15) << cloud_hex(frame);
        EXPECT_EQ(reply, "");
        // Even the sound frame is refused now, so a connection gives only one try.
        EXPECT_NE(lan_key_exch_on_data_recv(x.b, type3, reply), 0) << "no second chance";
    }
}

TEST(KeyExchange, TakesNoRecordedProof) {
    // A whole exchange whose frames are played back below to sessions that have drawn random texts
    // of their own.
    EXCHANGE_S recorded;
    const std::string type4 = answer(recorded.b, recorded.type3);
    const std::string type5 = answer(recorded.a, type4);
    std::string reply;

    SESSION a = lan_key_exch_session_alloc(KEY_EXCH_A_NEW, LOCAL_KEY);
    (void)lan_key_exch_send_randA_msg(a);
    // The proof in type4 answers the random text of the recorded exchange, not the one that this
    // session has just sent.
    EXPECT_EQ(lan_key_exch_on_data_recv(a, type4, reply), -1);
    // After the refusal a close must not count as consent.
    EXPECT_EQ(lan_key_exch_on_data_recv(a, "", reply), -15);

    SESSION b = lan_key_exch_session_alloc(KEY_EXCH_B_NEW, LOCAL_KEY);
    (void)answer(b, recorded.type3);
    // B answers a recorded type3 like a new one, but with its own random text, so the recorded
    // type5 does not fit and no key comes about.
    EXPECT_EQ(lan_key_exch_on_data_recv(b, type5, reply), -1);
    EXPECT_EQ(key_hex(b), "none");
    // A copy, because the next call writes into reply.
    const std::string refusal = reply;
    EXPECT_EQ(refusal.size(), 47u);
    // The recorded A has sent its type5 and waits for the close; a refusal in its place ends the
    // exchange for it.
    EXPECT_EQ(lan_key_exch_on_data_recv(recorded.a, refusal, reply), -15);
}

TEST_F(RpcFrames, TheyAndAllOtherTextsSurviveSpoiltInput) {
    const LAN_CLUSTER_NODE_S sound = {{"gw1", 0, 0, 5035}, 1, 3};
    const char* calls[] = {R"({"json_rpc":"2.0","id":1,"method":"m","params":{"a":1,"b":"2"}})",
                           R"({"json_rpc":"2.0","id":1,"result":{"a":1,"b":"2"}})",
                           R"({"json_rpc":"2.0","id":1,"error":{"code":-1,"message":"no"}})"};
    // Results are mostly ignored, since surviving is what counts. It returns true only if an input
    // has come through the frame and the parser to the readers at the end.
    fuzz([&](Mutator& mutate) {
        LAN_CLUSTER_NODE_S node;
        (void)lan_cluster_master_confirm_msg_json2st(
            mutate.json(lan_cluster_node_json_print(sound)), node);
        (void)lan_cluster_udp_search_json2st(mutate.json(lan_cluster_ka_json_print(sound, "3.5")),
                                             node);

        EXCHANGE_S x;
        std::string frame = x.type3;
        // The order of the real exchange: B gets type3, A gets type4 and B gets type5. Each reply
        // is written to frame and becomes the next input, so one spoilt frame also tests how the
        // later steps take what follows.
        for (SESSION* to : {&x.b, &x.a, &x.b}) {
            // A copy, since the call below reads it while it writes its reply to frame.
            const std::string bytes = mutate.one_in(3) ? mutate.text(frame) : frame;
            (void)lan_key_exch_on_data_recv(*to, bytes, frame);
        }

        heard_.clear();
        frame = rpc_frame_write({1, RPC_CMD_REQUEST, mutate.json(mutate.pick(calls))}, LOCAL_KEY);
        // A quarter of the frames are spoilt as a whole. The rest stay sound, or hardly any spoilt
        // JSON would get past the frame's checks to the parser.
        if (rpc_base_recv(base_, peer_, mutate.one_in(4) ? mutate.text(frame) : frame) != 0)
            return false;
        JSON_RPC_S rpc;
        if (jrpc_parse(rpc, heard_.at(0)) != 0) return false;
        // The readers are called whatever the kind of the message, so they must also bear members
        // that are absent or of another type.
        std::string text;
        int number = 0;
        (void)jrpc_read_method(rpc, text);
        (void)jrpc_read_error(rpc, number, text);
        (void)jrpc_read_int(rpc, JRPC_RESULT, "a", number);
        (void)jrpc_read_string(rpc, JRPC_PARAMS, "b", text);
        return true;
    });
}

}  // namespace
