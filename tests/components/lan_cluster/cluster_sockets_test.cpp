// The whole cluster of one gateway, with its threads and ports, on a clock that
// stands. The test is the other gateway of its home, and a stranger.
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/socket.h>

#include <atomic>

#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_frame.h"
#include "lan_cluster/cluster_runner.h"
#include "lan_cluster/lan_dev_base.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "lan_cluster/messages/pub_sub.h"
#include "lan_cluster/messages/reliable_trans.h"
#include "lan_cluster/node/cluster_loop.h"
#include "lan_cluster/node/cluster_udp.h"
#include "lan_cluster/node/heard_nodes.h"
#include "lan_cluster/rpc/key_exch.h"
#include "lan_cluster/rpc/key_exch_nodes.h"
#include "lan_cluster/rpc/lan_rpc.h"
#include "lan_cluster/shared_socket.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "tests/components/lan_cluster/cluster_stores.h"
#include "tests/eventually.h"
#include "tests/mutator.h"
#include "tests/test_clock.h"
#include "tests/test_link.h"
#include "tools/home/private_root.h"
#include "tools/netns/netns_socket.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr char STRANGER_IP[] = "10.0.0.4";
// Sixteen bytes. The ack in the master's test spells the same text out in its keyMap, so the two
// must change together.
constexpr char PEER_KEY[] = "the peer's key..";
constexpr int WAIT_MS = 60'000;
const std::string ZEROS(16, '\0');

uint32_t own_ip() {
    return tal_net_str2addr(GATEWAY_IP);
}

// In the other namespace; it blocks, for a minute at most.
SOCKET_PTR open_socket(bool udp, const char* ip, uint16_t port = 0) {
    const int fd = netns_socket(LAN_NAMESPACE, udp);
    // With port 0 the system picks a free port, which will do for an outgoing connection. A fixed
    // port is for sockets that the gateway itself sends or connects to.
    EXPECT_EQ(tal_net_bind(fd, tal_net_str2addr(ip), port), 0);
    EXPECT_EQ(tal_net_set_timeout(fd, WAIT_MS, false), 0);
    return socket_own(fd);
}

// Empty for an orderly close, "reset" for any other.
std::string read_from(const SOCKET_PTR& socket) {
    std::array<uint8_t, 5000> buffer;
    // A read that fails for whatever reason gives a negative size, so "reset" on a datagram socket
    // means that no datagram could be had.
    const int size = tal_net_recv(*socket, buffer);
    return size < 0 ? "reset" : std::string(text_of(std::span(buffer).first(size_t(size))));
}

// Looks without waiting, as the timeout is 0. On a listening socket, readable means that a
// connection waits to be accepted.
bool is_readable(const SOCKET_PTR& socket) {
    pollfd fd = {*socket, POLLIN, 0};
    return poll(&fd, 1, 0) > 0;
}

// Goes on with an exchange up to its end; the key, or empty.
std::string converse(const SOCKET_PTR& socket, LAN_KEY_EXCH_SESSION_S session, std::string reply) {
    std::string key;
    // The loop ends once the session can give its key. The end that opens the exchange passes its
    // first message as the reply; the other passes an empty one and so begins by reading. An
    // orderly close comes as an empty text and goes to the session like other input, while a
    // reset, or a text the session refuses, breaks the exchange off.
    while (lan_key_exch_session_key_get(session, key) != 0) {
        if (!reply.empty()) (void)tal_net_send(*socket, bytes_of(reply));  // the read tells
        const std::string got = read_from(socket);
        if (got == "reset" || lan_key_exch_on_data_recv(session, got, reply) != 0) break;
    }
    return key;
}

// One gateway's or stranger's address.
struct HOST_S {
    // Must stay ahead of the socket, whose initializer uses it.
    const char* ip;
    // One socket sends the datagrams for every port. It is bound to the RPC port, so the gateway's
    // requests and answers arrive on it too.
    SOCKET_PTR rpc = open_socket(true, ip, LAN_RPC_PORT);

    void send(const std::string& bytes, uint16_t port) const {
        EXPECT_GT(tal_net_send_to(*rpc, bytes_of(bytes), own_ip(), port), 0);
    }
    // Takes any text, so that a test can also send a confirm that lacks most of its fields.
    void confirm_text(const std::string& text) const {
        std::string frame;
        (void)lan_encrpt_frame_key2(text, frame);
        send(frame, LAN_CONFIRM_PORT);
    }
    void confirm(const std::string& id) const {
        confirm_text(lan_cluster_node_json_print({{id, 0, 0, 5035}, 1, 3}));
    }
    void announce(const std::string& id) const {
        std::string frame;
        (void)gw_ty_lan_frame_pack_ka(lan_cluster_ka_json_print({{id, 0, 0, 5035}, 0, 3}, "3.5"),
                                      frame);
        send(frame, 6667);
    }
    // The key is used twice, to encrypt the text and to write the frame around it. A test forges a
    // frame by passing a key other than the one the gateway expects.
    void frame(const std::string& key, uint8_t command, uint16_t sequence,
               const std::string& text) const {
        std::string payload;
        (void)lan_ecb_encrypt(key, text, payload);
        send(rpc_frame_write({sequence, command, payload}, key), LAN_RPC_PORT);
    }
    // The queue's own number goes into the params, apart from the frame's sequence, which is 0
    // here. "IN", 5 and "before" give
    // {"json_rpc":"2.0","id":1,"method":"IN","params":{"param":"before","seq":5}}. The text is
    // quoted as a JSON string, so it may itself be JSON.
    void message(const std::string& key, const std::string& service, int seq,
                 const std::string& text) const {
        frame(key, RPC_CMD_REQUEST, 0,
              R"({"json_rpc":"2.0","id":1,"method":")" + service + R"(","params":{"param":)" +
                  json_quoted(text) + R"(,"seq":)" + std::to_string(seq) + "}}");
    }
    // The next frame, with its payload in the clear.
    std::optional<RPC_FRAME_S> next(const std::string& key) const {
        // Expects a whole frame: the sequence in bytes 7 and 8, high byte first, the command in
        // byte 9, the encrypted payload from byte 30 up to the last 34 bytes. A datagram of 96
        // bytes thus holds a payload of 32.
        const std::string bytes = read_from(rpc);
        if (bytes == "reset") return std::nullopt;
        RPC_FRAME_S got = {ByteReader(bytes.substr(7)).be16(), uint8_t(bytes[9]), ""};
        (void)lan_ecb_decrypt(key, bytes.substr(30, bytes.size() - 64), got.payload);
        return got;
    }
    // Frames with another command are dropped on the way and can't be taken later, so the order of
    // calls matters. After a failed read an empty frame comes back, and the caller's expectation
    // on the payload fails.
    RPC_FRAME_S take(const std::string& key, uint8_t command) const {
        while (const auto got = next(key))
            if (got->command == command) return *got;
        return {};
    }
    SOCKET_PTR connect() const {
        const SOCKET_PTR socket = open_socket(false, ip);
        (void)tal_net_connect(*socket, own_ip(), LAN_KEY_EXCH_PORT);  // the first read tells
        return socket;
    }
    // Plays the A end with the gateway's local key and sends the first message itself. The socket
    // is a temporary that lives until converse() has returned, so the connection closes only after
    // the key is known or given up.
    std::string exchange_as_master() const {
        auto session = lan_key_exch_session_alloc(KEY_EXCH_A_NEW, OWN_KEY);
        const std::string first = lan_key_exch_send_randA_msg(session);
        return converse(connect(), session, first);
    }
};

// Serves both ways: as the start of the answer expected from the gateway, and as the peer's answer
// to the gateway's own messages.
constexpr char REPLY[] = R"({"json_rpc":"2.0","id":0,"result":{"param":0}})";

// The gateway under test runs with its real threads, so the tests don't look at results right
// after a call. They wait with eventually(), settle() or notes(), and its callbacks leave their
// traces in the notes.
class Sockets : public WithStores {
protected:
    void SetUp() override {
        // Comes first, so that the whole setup happens at one moment and timers advance only where
        // a test lets time pass.
        clock_stop();
        WithStores::SetUp();
        ASSERT_TRUE(lay_cable());
        // Gives the other namespace a second address on the same device. It must be there before
        // the stranger's socket is bound to it.
        const std::string second_address = std::string("nsenter --net=") + LAN_NAMESPACE +
                                           " ip address add " + STRANGER_IP + "/24 dev socket";
        ASSERT_EQ(std::system(second_address.c_str()), 0);
        peer_ = {LAN_IP};
        stranger_ = {STRANGER_IP};
        test_link_ip = GATEWAY_IP;
        test_link_set(true);
        // The stored list makes gw1 and gw9 gateways of this home before the cluster starts. Other
        // ids used in the tests are not in it.
        const char* homes =
            R"([{"id":"gw1","st":1,"cap":1,"seq":0},{"id":"gw9","st":1,"cap":1,"seq":0}])";
        ASSERT_EQ(gw_kv_db_sec_write("dev_cls_info", homes), 0);
    }

    // With the service "IN" towards this end, and "OUT" towards the other.
    void start(LAN_MQ_END_E own_end) {
        // An ASSERT that fails in here leaves only this function, and the test that called it goes
        // on.
        ASSERT_EQ(lan_dev_base_module_init(OWN_ID), 0);
        // A received message is noted as sender and text, as in "gw9:first".
        const auto hear = [this](const std::string& from, const std::string& text) {
            note(from + ':' + text);
            return 0;
        };
        // A finished message is noted by the first four characters of its text and its result:
        // "call" with result 0 becomes "call=0".
        const auto done = [this](int result, auto&, const std::string& text, auto&) {
            note(text.substr(0, 4) + '=' + std::to_string(result));
        };
        const LAN_MQ_END_E other_end = own_end == LAN_MQ_NODE ? LAN_MQ_MASTER : LAN_MQ_NODE;
        ASSERT_EQ(lan_simple_mq_add_recv_service({"IN", own_end, hear}), 0);
        ASSERT_EQ(lan_simple_mq_add_send_service({"OUT", other_end, {}, done}, out_), 0);
        settle();
    }

    static void settle() {
        // Posts a job into the cluster and blocks until it has run. The job holds a reference to
        // the promise, so the wait must stay in this function.
        std::promise<void> done;
        cluster_post([&](CLUSTER_S&) { done.set_value(); });
        done.get_future().wait();
    }
    static bool has(LAN_CLS_ST_E status) {
        return eventually([=] { return lan_cluster_role().status == status; });
    }
    void follow() const {
        // All six confirms fall into one moment of the standing clock. The role changes in the
        // cluster's own thread, hence the wait for it.
        for (int i = 0; i < 6; i++) peer_->confirm("gw9");
        ASSERT_TRUE(has(LAN_CLS_ST_NODE));
    }
    // Lets seconds pass, with the peer announcing itself in each.
    bool pass_until(const std::function<bool()>& ready) const {
        return eventually([&] {
            if (ready()) return true;
            // The clock moves before the announcement goes out. Otherwise the time compared below
            // could stem from the second before.
            clock_pass(1000);
            peer_->announce("gw1");
            return !eventually(
                [] { return cluster_view()->nodes.find("gw1")->heard_ms == plat_now_ms(); });
        });
    }

    // Called from the callbacks, which may run in a thread of the cluster while the test reads.
    void note(const std::string& what) {
        const std::lock_guard lock(mtx_);
        notes_.push_back(what);
    }
    // Waits for at least so many notes, then returns what there is, be it fewer or more. The
    // caller therefore has to compare the size or the contents. With 0 it returns at once.
    std::vector<std::string> notes(size_t count) {
        std::vector<std::string> copy;
        (void)eventually([&] {
            const std::lock_guard lock(mtx_);
            return (copy = notes_).size() >= count;
        });
        return copy;
    }

    // Optional, because building a host opens and binds its socket, which can't be done before
    // SetUp() has laid the cable.
    std::optional<HOST_S> peer_;
    std::optional<HOST_S> stranger_;
    LAN_SIMPLE_MQ_SVC_S out_;
    std::mutex mtx_;  // guards the notes
    std::vector<std::string> notes_;
};

TEST_F(Sockets, ANodeTalksWithItsMasterAndNoStranger) {
    start(LAN_MQ_NODE);
    follow();
    EXPECT_TRUE(lan_dev_base_is_local_ctrl_allowed());
    // Before an exchange the peer speaks under the local key. The 5 used here doesn't bar the 1
    // sent under the session key below, as a new key begins a new count.
    peer_->message(OWN_KEY, "IN", 5, "before");
    EXPECT_THAT(peer_->take(OWN_KEY, RPC_CMD_RESPONSE).payload, testing::StartsWith(REPLY));
    const std::string key = peer_->exchange_as_master();
    // The peer may have the key a little before the gateway shows it, so the test waits for both
    // ends to agree before it uses the key.
    ASSERT_TRUE(eventually([&] { return !key.empty() && cluster_view()->session_key == key; }));
    peer_->message(key, "IN", 1, "first");
    ASSERT_EQ(lan_simple_mq_send(out_, "", "call"), 0);
    // Skips the answer to "first". The call stays unanswered until near the end of the test, so
    // the forged answers in between have something to hit.
    const RPC_FRAME_S call = peer_->take(key, RPC_CMD_REQUEST);
    EXPECT_THAT(call.payload, HasSubstr(R"("method":"OUT","params":{"param":"call","seq":1}})"));
    ASSERT_EQ(notes(2).size(), 2u);

    EXPECT_EQ(stranger_->exchange_as_master(), "") << "even with the local key";
    for (const HOST_S* host : {&*stranger_, &*peer_}) {
        // A connection that ends without a byte must be met with a reset, from the peer's address
        // as well.
        const SOCKET_PTR bare = host->connect();
        (void)shutdown(*bare, SHUT_WR);
        EXPECT_EQ(read_from(bare), "reset");
        host->message(ZEROS, "IN", 7, "forged");
        // Neither frame may finish the call: this one has the right key but another command, the
        // next the right command but another key. From the stranger, even the right key comes from
        // the wrong address. Had one of them counted, "call=0" would stand before "gw9:second" in
        // the notes.
        host->frame(key, 4, call.sequence, REPLY);
        host->frame(ZEROS, RPC_CMD_RESPONSE, call.sequence, REPLY);
    }
    stranger_->message(key, "IN", 7, "from elsewhere");
    for (int i = 0; i < 1000; i++) stranger_->announce("made-up" + std::to_string(i));

    // A repeat of number 1 under the same key, which must be dropped. Only number 2 adds a note,
    // so there are three: before, first and second.
    peer_->message(key, "IN", 1, "first");
    peer_->message(key, "IN", 2, "second");
    ASSERT_EQ(notes(3).size(), 3u);
    peer_->frame(key, RPC_CMD_RESPONSE, call.sequence, REPLY);
    EXPECT_THAT(notes(4), ElementsAre("gw9:before", "gw9:first", "gw9:second", "call=0"));
    settle();
    EXPECT_EQ(cluster_view()->session_key, key);
    EXPECT_EQ(cluster_view()->own.seq, 0u);
    uint32_t ability = 0;
    // -6 means that the made-up id has not entered the topology, while the master is still found
    // there.
    EXPECT_EQ(lan_dev_base_topo_get_node_ability("made-up0", ability), -6);
    EXPECT_EQ(lan_dev_base_topo_get_node_ability("gw9", ability), 0);
}

TEST_F(Sockets, NothingButANewKeyMakesAnOldMessageNewAgain) {
    start(LAN_MQ_NODE);
    follow();
    const std::string key = peer_->exchange_as_master();
    ASSERT_TRUE(eventually([&] { return !key.empty() && cluster_view()->session_key == key; }));
    // The reference for the rest: number 3 has been used under this key.
    peer_->message(key, "IN", 3, "open");
    ASSERT_EQ(notes(1).size(), 1u);
    // Confirms in the master's name, from the wrong and the right address, must not clear what is
    // remembered of the numbers. Nor must switching the role off and on below.
    for (const HOST_S* host : {&*stranger_, &*peer_}) host->confirm("gw9");
    settle();
    ASSERT_EQ(lan_master_dyn_enable_set(false), 0);
    ASSERT_TRUE(has(LAN_CLS_ST_NONE));
    ASSERT_EQ(lan_master_dyn_enable_set(true), 0);
    follow();
    // Its number is higher than any used so far, but the local key no longer counts once there is
    // a session key.
    peer_->message(OWN_KEY, "IN", 9, "recorded before the exchange");
    peer_->message(key, "IN", 3, "open");
    peer_->message(key, "IN", 4, "shut");
    // Number 3 again, now that 4 was the last. Comparing with the last number for equality alone
    // would let it through; only 5 is new after this.
    peer_->message(key, "IN", 3, "open");
    peer_->message(key, "IN", 4, "shut");
    peer_->message(key, "IN", 5, "lock");
    EXPECT_THAT(notes(3), ElementsAre("gw9:open", "gw9:shut", "gw9:lock"));
}

TEST_F(Sockets, RequestsAreAnsweredAndTextsFillADatagramAtMost) {
    start(LAN_MQ_NODE);
    follow();
    const std::string subscribe =
        R"({"json_rpc":"2.0","id":3,"method":"rori_rpc_subscribe","params":{"id":"a","func":"f","cmd":0}})";
    // The order matters: the same subscription succeeds once and is then refused with -2. The next
    // three are the JSON-RPC errors for an unknown method, a request without a method and
    // unreadable JSON. In the last, the param is a number where a text is due.
    const std::pair<std::string, const char*> cases[] = {
        {subscribe, R"("id":1,"result":{"code":0})"},
        {subscribe, R"("id":1,"result":{"code":-2})"},
        {R"({"json_rpc":"2.0","id":3,"method":"none"})", R"("code":-32601)"},
        {R"({"json_rpc":"2.0","id":3})", R"("code":-32600)"},
        {"{", R"("code":-32700)"},
        {R"({"json_rpc":"2.0","id":3,"method":"IN","params":{"param":1,"seq":1}})",
         R"({"param":-9})"},
    };
    // One for a master, which may be this gateway's own, sent back to it.
    peer_->frame(
        OWN_KEY, RPC_CMD_REQUEST, 8,
        R"({"json_rpc":"2.0","id":3,"method":"LAN_PUBLISH","params":{"param":"","seq":1}})");
    for (const auto& [request, reply] : cases) {
        peer_->frame(OWN_KEY, RPC_CMD_REQUEST, 9, request);
        const RPC_FRAME_S answer = peer_->take(OWN_KEY, RPC_CMD_RESPONSE);
        // The first answer to arrive must be the one to sequence 9. An answer to LAN_PUBLISH, sent
        // before with sequence 8, would come first and fail here. Answers are matched by this
        // sequence and not by the JSON id, which is 1 for a request with 3.
        EXPECT_EQ(answer.sequence, 9);
        EXPECT_THAT(answer.payload, HasSubstr(reply));
    }

    // The limit applies to the text as it is sent: each quote needs a backslash, so 2000 of them
    // take 4000 bytes.
    EXPECT_EQ(lan_simple_mq_send(out_, "", std::string(2000, '"')), -2);
    // Counts down to the longest text that is accepted. That one is really sent, and its datagram
    // is the one measured below.
    size_t size = LAN_RPC_DATAGRAM_MAX;
    while (lan_simple_mq_send(out_, "", std::string(size, 'x')) == -2) size--;
    EXPECT_GT(size, 3900u);
    EXPECT_LE(read_from(peer_->rpc).size(), LAN_RPC_DATAGRAM_MAX);
}

TEST_F(Sockets, TheTextsOfDataPointsStayOutOfTheLog) {
    // Static, as the output function captures nothing and can reach no local variable.
    static std::mutex mtx;  // guards the log
    static std::string log;
    // The most talkative level, set before the start so that the start is logged as well.
    ASSERT_EQ(tal_log_set_level(LOG_LEVEL_TRACE), 0);
    ASSERT_EQ(tal_log_add_output_term("test",
                                      [](std::string_view line) {
                                          const std::lock_guard lock(mtx);
                                          log += line;
                                      }),
              0);
    start(LAN_MQ_NODE);
    follow();
    peer_->message(OWN_KEY, "IN", 1, R"({"cid":"lock","dps":{"24":"OpenSesame"}})");
    (void)peer_->take(OWN_KEY, RPC_CMD_RESPONSE);

    tal_log_del_output_term("test");
    const std::lock_guard lock(mtx);
    // Proves that the message was logged, with its value masked. Without this, a log that left the
    // message out would pass the next check.
    EXPECT_THAT(log, HasSubstr(R"("24":"***")"));
    EXPECT_THAT(log, testing::Not(HasSubstr("OpenSesame")));
}

// It lies in memory on most devices.
TEST_F(Sockets, AStrangerCannotFillTheLog) {
    // Atomic, as lines may be logged from several threads at once.
    static std::atomic<int> lines = 0;
    ASSERT_EQ(tal_log_set_level(LOG_LEVEL_DEBUG), 0);
    ASSERT_EQ(tal_log_add_output_term("test", [](std::string_view) { lines++; }), 0);
    start(LAN_MQ_NODE);
    follow();
    // The lines of the start and of the role change are not held against the stranger.
    const int before = lines;
    for (int i = 0; i < 1000; i++) {
        stranger_->message(ZEROS, "IN", 7, "forged");
        // Alternates between an empty id and a new one, so that a limit for each id would not
        // help.
        stranger_->announce(i % 2 ? "" : "made-up" + std::to_string(i));
        stranger_->confirm_text(R"({"id":"x"})");
        stranger_->confirm("gw9");
        if (i % 10 == 0) (void)stranger_->connect();
        peer_->message(ZEROS, "IN", 7, "forged with its address");
        if (i % 50 == 0) settle();  // else the sockets' buffers overflow
    }
    // After the flood the real master must still be served. Its answer also shows that the gateway
    // has got this far in its input.
    peer_->message(OWN_KEY, "IN", 1, "last");
    (void)peer_->take(OWN_KEY, RPC_CMD_RESPONSE);
    settle();
    tal_log_del_output_term("test");
    // Five datagrams a round make 5000, and there are 100 connections besides, all within one
    // moment of the clock.
    EXPECT_LT(lines - before, 200);
}

TEST_F(Sockets, AMasterTakesNothingFromANodeBeforeItHasItsKey) {
    // Stands ready before the start, as here the gateway is the master and opens the connection
    // itself.
    const SOCKET_PTR listener = open_socket(false, LAN_IP, LAN_KEY_EXCH_PORT);
    ASSERT_EQ(tal_net_listen(*listener, 1), 0);
    start(LAN_MQ_MASTER);
    ASSERT_TRUE(pass_until([] { return lan_cluster_node_is_member("gw1") == 0; }));
    // None of these may be heard, not even under the peer's real key: the gateway learns that key
    // only from the ack below.
    for (const std::string& key : {ZEROS, std::string(PEER_KEY), std::string(OWN_KEY)})
        peer_->message(key, "IN", 1, "too early");
    // Accepted with 0 all the same. The failure comes later, through the done callback, as
    // "lost=-20".
    ASSERT_EQ(lan_simple_mq_send(out_, "gw1", "lost"), 0);
    ASSERT_TRUE(pass_until([&] { return !notes(0).empty(); }));
    // Nothing has gone out to the peer, neither the lost message nor an answer to the early ones.
    EXPECT_FALSE(is_readable(peer_->rpc));

    const JSON_PTR ack(cJSON_Parse(R"({"success":["gw1"],"keyMap":{"gw1":"the peer's key.."}})"));
    ASSERT_EQ(lan_master_node_report_ack(ack.get()), 0);
    const auto serve = [&](bool ends_well) {
        uint32_t ip = 0;
        uint16_t port = 0;
        const SOCKET_PTR socket = socket_own(tal_net_accept(*listener, ip, port));
        // Lingering for 0 seconds turns the close into a reset. The socket closes when this
        // function returns, after the exchange itself has gone through.
        const linger how = {!ends_well, 0};
        (void)setsockopt(*socket, SOL_SOCKET, SO_LINGER, &how, sizeof how);
        return converse(socket, lan_key_exch_session_alloc(KEY_EXCH_B_NEW, PEER_KEY), "");
    };
    ASSERT_NE(serve(false), "");
    // The peer had a key from the first exchange, but the gateway must drop it and connect again.
    ASSERT_TRUE(pass_until([&] { return is_readable(listener); })) << "a reset is no success";
    const std::string key = serve(true);
    ASSERT_TRUE(eventually([&] { return cluster_view()->nodes.find("gw1")->key == key; }));

    stranger_->message(key, "IN", 1, "from elsewhere");
    peer_->message(key, "IN", 1, "in time");
    EXPECT_THAT(notes(2), ElementsAre("lost=-20", "gw1:in time"));
    // 0 for the member. For gw9, which is in the stored list but was never heard in this test, it
    // is -6.
    EXPECT_EQ(lan_dev_base_topo_is_udp_node("gw1"), 0);
    EXPECT_EQ(lan_dev_base_topo_is_udp_node("gw9"), -6);

    lan_cluster_forget_home();
    ASSERT_TRUE(eventually([] { return lan_cluster_node_is_member("gw1") == -1; }));
    settle();
    // Both entries are gone, as stored() gives "none" for each.
    EXPECT_EQ(stored("cls_lck_key_a") + stored("dev_cls_info"), "nonenone");
}

TEST_F(Sockets, TheStartGoesOnWhereItFailedAndTriesATakenPortAgain) {
    ASSERT_EQ(wd_common_write("lan_cls_seq", "255"), 0);
    ASSERT_EQ(gw_kv_db_sec_write("lan_master_enable", with_nul("1")), 0);
    // Made in the gateway's own namespace and bound to any address, so the gateway can't have the
    // port.
    SOCKET_PTR taken = socket_own(tal_net_socket_create(false));
    ASSERT_EQ(tal_net_bind(*taken, 0, LAN_KEY_EXCH_PORT) | tal_net_listen(*taken, 1), 0);
    // Each failed start must leave the way open for the next: -4 for this profile, -2 for the id
    // after it, then 0 from start(), and 0 again for a cluster that already runs.
    lan_cluster_set_profile({.cap = 999});
    EXPECT_EQ(lan_dev_base_module_init(OWN_ID), -4);
    lan_cluster_set_profile({});
    EXPECT_EQ(lan_dev_base_module_init(""), -2);
    start(LAN_MQ_NODE);
    EXPECT_EQ(lan_dev_base_module_init(OWN_ID), 0);

    ASSERT_TRUE(eventually([] { return !lan_dev_base_get_enable(); }));
    EXPECT_EQ(cluster_view()->own.cap, 99);
    // The stored number is used, and the one after it is stored for the next start. After 255
    // comes 0.
    EXPECT_EQ(cluster_view()->own.seq, 255u);
    std::string next_seq;
    (void)wd_common_read("lan_cls_seq", next_seq);
    EXPECT_EQ(next_seq, with_nul("0"));

    // With the port free, it takes some passing of the clock until the gateway tries again.
    taken.reset();
    EXPECT_TRUE(clock_pass_until([&] { return !peer_->exchange_as_master().empty(); }, 5000));
    ASSERT_EQ(lan_master_dyn_enable_set(true), 0);
    // Switching on raises the number by 10, modulo 256: 255 + 10 = 265, which leaves 9.
    EXPECT_TRUE(eventually([] { return cluster_view()->own.seq == 9; }));
    EXPECT_EQ(stored("lan_master_enable"), "none");
}

TEST_F(Sockets, CallbacksMaySendAndPublishWhileTheRoleChanges) {
    start(LAN_MQ_NODE);
    static LAN_PUB_SUB_PUB_SVC_S topic;
    static LAN_SIMPLE_MQ_SVC_S counted;
    // The number of accepted sends whose done callback hasn't come yet.
    static std::atomic<int> open_sends = 0;
    static const auto send_both = [](const std::string& text) {
        (void)lan_pub_sub_mq_publish(topic, "{}");  // either fails without a master
        // Counted before the send, as the done callback may run in another thread before the send
        // returns. A refused send gets no callback, so it is taken back at once.
        open_sends++;
        if (lan_simple_mq_send(counted, "", text) != 0) open_sends--;
        return 0;
    };
    const auto done = [](int, auto&, const std::string& text, auto&) {
        // Sends from within a done callback, and counts the new message before the old one is
        // taken off. Only "first" does so, else the chain would never end.
        if (text == "first") send_both("second");
        open_sends--;
    };
    ASSERT_EQ(lan_simple_mq_add_send_service({"COUNTED", LAN_MQ_MASTER, {}, done}, counted), 0);
    ASSERT_EQ(lan_pub_sub_mq_add_publish_service("T", topic), 0);
    ASSERT_EQ(lan_pub_sub_mq_add_subscribe_service({"T", [](auto&) { return send_both("first"); }}),
              0);
    ASSERT_EQ(lan_cluster_state_cb_reg([](auto, auto&) { send_both("first"); }), 0);

    // Pushes in real time while the roles change, with rising numbers, as a repeated one would be
    // dropped. The thread is stopped and joined when the test's scope ends.
    std::jthread pusher([&](const std::stop_token& stop) {
        for (int seq = 1; !stop.stop_requested(); seq++) {
            peer_->message(OWN_KEY, "LAN_PUSH", seq,
                           R"({"topic":"T","content":{},"src_id":"gw9"})");
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    for (int round = 0; round < 10; round++) {
        ASSERT_EQ(lan_master_dyn_enable_set(true), 0);
        follow();
        // The peer never answers, so messages pile up. The role is then switched off with several
        // still open, and each must be given back.
        ASSERT_TRUE(eventually([] { return open_sends > 3; }));
        ASSERT_EQ(lan_master_dyn_enable_set(false), 0);
        ASSERT_TRUE(has(LAN_CLS_ST_NONE));
    }
    EXPECT_TRUE(eventually([] { return open_sends == 0; })) << "each has had its done callback";
}

// The peer's own messages, and its answers to those that wait in this gateway's queue.
TEST_F(Sockets, TheQueuesSurviveSpoiltInput) {
    start(LAN_MQ_NODE);
    follow();
    LAN_SIMPLE_MQ_SVC_S unheeded;  // the last message may outlast the test
    ASSERT_EQ(lan_simple_mq_add_send_service({"UNHEEDED", LAN_MQ_MASTER}, unheeded), 0);
    int seq = 0;
    // Takes the notes away as it looks, so that each round sees only its own.
    const auto has_heard = [&] {
        const std::lock_guard lock(mtx_);
        return !std::exchange(notes_, {}).empty();
    };
    // One round of the fuzzer: a spoilt request to the gateway and a spoilt answer to its message.
    // The result tells whether the request still reached the receiver.
    const auto is_heard = [&](Mutator& mutate) {
        lan_msg_del_peer_node("gw9");  // its queue may wait for a retry, on a clock that stands
        lan_msg_add_peer_node("gw9");
        EXPECT_EQ(lan_simple_mq_send(unheeded, "", "call"), 0);
        const std::string request =
            mutate.json(R"({"json_rpc":"2.0","id":1,"method":"IN","params":{"param":"x","seq":)" +
                        std::to_string(++seq) + "}}");
        // Mutation may lengthen a text, so it is cut to what a frame can carry.
        peer_->frame(OWN_KEY, RPC_CMD_REQUEST, 0, request.substr(0, LAN_RPC_TEXT_MAX));
        peer_->frame(OWN_KEY, RPC_CMD_REQUEST, 9, "{");  // its answer comes last
        for (std::optional<RPC_FRAME_S> got; (got = peer_->next(OWN_KEY));) {
            if (got->command == RPC_CMD_RESPONSE && got->sequence == 9) return has_heard();
            if (got->command != RPC_CMD_REQUEST) continue;
            // The sound answer follows the spoilt one, so the message is answered properly
            // whatever became of the first.
            for (const std::string& reply : {mutate.json(REPLY), std::string(REPLY)})
                peer_->frame(OWN_KEY, RPC_CMD_RESPONSE, got->sequence,
                             reply.substr(0, LAN_RPC_TEXT_MAX));
        }
        // Reached only when a read fails before the answer with sequence 9 has come.
        ADD_FAILURE() << "no answer";
        return false;
    };
    fuzz(is_heard, 100);
}

}  // namespace
