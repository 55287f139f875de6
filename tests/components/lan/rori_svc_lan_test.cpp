// The service with real sockets, phones and the engine of data points. The clock
// stands still unless a test moves it.
#include "lan/rori_svc_lan.h"
#include "smart_frame/sf_init.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <poll.h>

#include <array>
#include <atomic>
#include <thread>

#include "gw_cntl/gw_cntl.h"
#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_handlers.h"
#include "lan/lan_net_svr.h"
#include "runtime/event_bus.h"
#include "runtime/tal_net.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_report.h"
#include "svc_devos/rori_svc_devos.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tests/eventually.h"
#include "tests/mutator.h"
#include "tests/test_clock.h"
#include "tests/test_link.h"
#include "tools/phone/stand_in_phone.h"

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr char IP[] = "127.0.0.1";
constexpr char KEY[] = "0123456789abcdef";
constexpr char UUID[] = "rori0123456789ab";
constexpr char AUTH_KEY[] = "0123456789abcdef0123456789abcdef";
constexpr char RAND_A[] = "aaaaaaaabbbbbbbb";
constexpr char SCHEMA[] = R"([{"id":1,"mode":"rw","property":{"type":"bool"}}])";
const PHONE_ANSWER_S DONE = {0, ""};
const PHONE_ANSWER_S BAD_FORMAT = {1, "data format error"};

std::atomic<int> devos_state = DEVOS_STATE_UNACTIVE;

// Never destroyed: the service's threads outlive the test.
std::atomic<int>& count_events(const char* name) {
    auto* count = new std::atomic<int>(0);
    ty_subscribe_event(name, "counter", [count](void*) { return ++*count, 0; });
    return *count;
}

void activate() {
    gw_cntl_update([](GW_CNTL_S& gw) {
        gw.gw_if.id = "gw01";
        gw.gw_ai.lckey = KEY;
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        return gw_create_dev_cntl("gw01", SCHEMA, gw.dev_cntl);
    });
    devos_state = DEVOS_STATE_ACTIVE;
}

bool connect(StandInPhone& phone) {
    return eventually([&] { return phone.connect(IP, KEY) == 0; });
}

bool connect_unbound(StandInPhone& phone, const char* ip = IP) {
    return eventually([&] { return phone.connect_unbound(ip, UUID, AUTH_KEY) == 0; });
}

std::unique_ptr<PhoneLink> raw_link(const char* key = KEY) {
    auto link = std::make_unique<PhoneLink>(LAN_FORM_LPV35, LAN_FORM_LPV35, key);
    EXPECT_EQ(link->connect("", IP), 0);
    return link;
}

std::string frame(uint32_t sequence, uint32_t type, std::string payload = {}) {
    std::string bytes;
    EXPECT_EQ(lan_frame_wrap(LAN_FORM_LPV35, {sequence, type, 0, std::move(payload)}, KEY, bytes),
              0);
    return bytes;
}

// Then all that was sent before has been handled.
bool is_served(StandInPhone& phone) {
    return phone.request(LAN_TYPE_HEARTBEAT, {}) == DONE;
}

bool has_clients(int count) {
    return eventually([&] { return lan_pro_cntl_get_socket_num() == count; });
}

class LanService : public testing::Test {
protected:
    void SetUp() override {
        clock_stop();
        test_link_set(true);
        gw_cntl_update([](GW_CNTL_S& gw) {
            gw.is_init = true;
            gw.gw_bi.uuid = UUID;
            gw.gw_bi.auth_key = AUTH_KEY;
            gw.gw_if.pk = "product1";
            gw.gw_if.lpv = "3.5";
            gw.cbs.obj_cmd_cb = [](const SF_OBJ_CMD_S& cmd) {
                dev_report_dp_query_async({}, cmd.dps);
            };
            gw.cbs.dp_query_cb = [](const SF_DP_QUERY_S& query) {
                lan_pro_cntl_send_all(LAN_TYPE_GROUP_RESULT, 0, query.cid);
            };
            return 0;
        });
        ASSERT_EQ(sf_init(), 0);
    }

    void start_activated() {
        activate();
        ASSERT_EQ(lan_pro_cntl_init(), 0);
        ASSERT_TRUE(connect(phone_));
    }

    StandInPhone phone_;
};

TEST_F(LanService, ClosesEachClientThatNegotiatesWronglyAndNoOther) {
    start_activated();
    const auto begin = [](PhoneLink& link) {
        link.send(LAN_TYPE_KEY_START, RAND_A);
        const std::string answer = link.take(LAN_TYPE_KEY_ANSWER).value().payload;
        EXPECT_EQ(cloud_hex(answer.substr(16)),
                  "2a2cd92fb8ddf438e5408762d18d402a779497d2b63eb7f96642bf82eadbc2d5");
        return cloud_hmac(KEY, answer.substr(0, 16));
    };
    const struct {
        const char* what;
        std::function<void(PhoneLink&)> misbehave;
    } cases[] = {
        {"a query without a session", [](auto& link) { link.send(LAN_TYPE_QUERY, "{}"); }},
        {"a heartbeat without a session", [](auto& link) { link.send(LAN_TYPE_HEARTBEAT, ""); }},
        {"a wrong key",
         [](auto& link) {
             link.send(LAN_TYPE_KEY_START, "too short", "fedcba9876543210");
             link.send(LAN_TYPE_KEY_START, RAND_A);
         }},
        {"a wrong HMAC",
         [&](auto& link) { link.send(LAN_TYPE_KEY_FINISH, cloud_sha256(begin(link))); }},
        {"a second negotiation",
         [&](auto& link) {
             link.send(LAN_TYPE_KEY_FINISH, begin(link));
             link.send(LAN_TYPE_KEY_START, RAND_A);
         }},
        {"the local key in a session",
         [&](auto& link) {
             link.send(LAN_TYPE_KEY_FINISH, begin(link));
             link.send(LAN_TYPE_QUERY, "{}");
         }},
        {"a proof without a challenge",
         [](auto& link) {
             link.send(LAN_TYPE_KEY_FINISH, cloud_hmac(KEY, ""));
             link.send(LAN_TYPE_HEARTBEAT, "");
         }},
        {"a sequence number of 0", [](auto& link) { link.send_raw(frame(0, 3, RAND_A)); }},
        {"a repeated sequence number",
         [&](auto& link) {
             begin(link);
             link.send_raw(frame(1, LAN_TYPE_KEY_START, RAND_A));
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const auto link = raw_link();
        c.misbehave(*link);
        EXPECT_TRUE(link->wait_closed());
        EXPECT_TRUE(has_clients(1)) << "not the phone has hung up, but the gateway";
        for (const uint32_t type : {4, 9, 10}) EXPECT_FALSE(link->take(type, 0));
        EXPECT_TRUE(is_served(phone_));
    }
}

TEST_F(LanService, SkipsRubbishAndWithAThresholdRepeatedFrames) {
    lan_pro_cntl_set_cfg(LAN_CFG_SEQUENCE_THRESHOLD, 2u);
    start_activated();
    std::string wrong_tail = frame(90, LAN_TYPE_QUERY);
    wrong_tail.back() = 0;
    phone_.send_raw("rubbish" + frame(91, LAN_TYPE_QUERY, std::string(4046, 'x')) + wrong_tail);
    EXPECT_EQ(phone_.request(LAN_TYPE_QUERY, std::string(4045, 'x')), BAD_FORMAT);  // number 4

    phone_.send_raw(frame(3, LAN_TYPE_HEARTBEAT));
    EXPECT_EQ(phone_.request(LAN_TYPE_QUERY, "x"), BAD_FORMAT);
    EXPECT_EQ(phone_.wait_frame(LAN_TYPE_HEARTBEAT, 0).word, -1);
    phone_.send_raw(frame(3, LAN_TYPE_HEARTBEAT));
    EXPECT_TRUE(phone_.wait_closed());
}

TEST_F(LanService, AnswersRequests) {
    // Before the service runs.
    ASSERT_EQ(lan_pro_cntl_register_cb(14,
                                       [](const std::string& text, std::string& error) {
                                           if (text == "refuse") error = "no";
                                           return text == "fail" ? -1 : 0;
                                       }),
              0);
    ASSERT_EQ(
        rori_svc_lan_ext_proto_reg(
            "is", [](const cJSON* data) { return data ? int(cJSON_GetNumberValue(data)) : 0; }),
        0);
    start_activated();
    EXPECT_EQ(phone_.query(""), (PHONE_ANSWER_S{1, "json obj data unvalid"}));
    EXPECT_EQ(phone_.set("", 1, "true"), DONE);
    EXPECT_TRUE(cJSON_IsTrue(phone_.wait_report("", 1).get()));

    const auto command = [&](const char* json) { return phone_.envelope(json); };
    const PHONE_ANSWER_S none, values = {0, R"({"dps":{"1":true}})"};
    const struct {
        uint32_t type;
        std::string payload;
        PHONE_ANSWER_S answer;
    } cases[] = {
        {7, command(R"({"data":{"dps":{"1":true}}})"), DONE},
        {7, "short", {1, "parse data error"}},
        {7, command("{"), BAD_FORMAT},
        {7, command("{}"), none},
        {7, command(R"({"data":[1]})"), BAD_FORMAT},
        {7, command(R"({"data":{"cid":5,"dps":{"1":false}}})"), BAD_FORMAT},
        {10, "{}", values},
        {16, R"({"cid":"gw01"})", values},
        {10, R"({"cid":"other"})", {1, "devid not found"}},
        {10, R"({"cid":["gw01"]})", BAD_FORMAT},
        {10, "", BAD_FORMAT},
        {12, "{", BAD_FORMAT},
        {12, R"({"token":5})", BAD_FORMAT},
        {18, R"({"cid":"lamp","dpId":[1]})", DONE},
        {18, R"({"cid":["plug"],"dpId":[1]})", DONE},
        {18, R"({"dpId":[1]})", DONE},
        {18, R"({"cid":5,"dpId":[1]})", BAD_FORMAT},
        {18, R"({"cid":"lamp"})", {1, "query dp failed"}},
        {18, "{", BAD_FORMAT},
        {64, R"({"reqType":"is"})", DONE},
        {64, R"({"reqType":"is","data":-1})", {1, "ext pro handle err"}},
        {64, R"({"reqType":"is","data":-5379})", none},
        {64, R"({"reqType":"IS"})", {1, "lan pro not register"}},
        {64, R"({"reqType":5})", BAD_FORMAT},
        {64, "{", BAD_FORMAT},
        {14, "", DONE},
        {14, "refuse", {1, "no"}},
        {14, "fail", none},
        {11, "{}", none},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        phone_.send(c.type, c.payload);
        ASSERT_TRUE(is_served(phone_));
        const PHONE_ANSWER_S answer = phone_.wait_frame(c.type, 0);
        EXPECT_EQ(answer.word, c.answer.word);
        EXPECT_EQ(answer.text, c.answer.text);
    }
    EXPECT_EQ(phone_.refresh("bulb", std::array{1}), DONE);
    for (const char* asked : {"lamp", "plug", "gw01", "bulb"})
        EXPECT_EQ(phone_.wait_frame(LAN_TYPE_GROUP_RESULT, 0).text, asked);

    set_gw_ext_stat(GW_EXT_UPGRADE);
    EXPECT_EQ(phone_.set("", 1, "false"), (PHONE_ANSWER_S{1, "device is upgrading..."}));
}

TEST_F(LanService, KeepsTheTextsOfDataPointsOutOfTheLog) {
    static std::mutex mtx;  // guards the log
    static std::string log;
    ASSERT_EQ(tal_log_set_level(LOG_LEVEL_TRACE), 0);
    ASSERT_EQ(tal_log_add_output_term("test",
                                      [](std::string_view line) {
                                          const std::lock_guard lock(mtx);
                                          log += line;
                                      }),
              0);
    start_activated();
    phone_.set("", 1, R"("OpenSesame")");
    lan_pro_cntl_post_report(mk_rfc_msg_data(R"({"dps":{"24":"OpenSesame"}})"));
    EXPECT_TRUE(phone_.wait_report("", 24));

    tal_log_del_output_term("test");
    const std::lock_guard lock(mtx);
    EXPECT_THAT(log, HasSubstr(R"("1":"***")"));
    EXPECT_THAT(log, HasSubstr(R"("24":"***")"));
    EXPECT_THAT(log, Not(HasSubstr("OpenSesame")));
}

// It lies in memory on most devices.
TEST_F(LanService, AStrangersConnectionsCannotFillTheLog) {
    static std::atomic<int> lines = 0;
    start_activated();
    ASSERT_EQ(tal_log_set_level(LOG_LEVEL_DEBUG), 0);
    ASSERT_EQ(tal_log_add_output_term("test", [](std::string_view) { lines++; }), 0);
    for (int i = 0; i < 200; i++) {
        const auto link = raw_link();
        if (i % 2) (void)link->send_raw(frame(1, LAN_TYPE_QUERY, "{}"));  // may be closed
    }
    ASSERT_TRUE(has_clients(1));
    tal_log_del_output_term("test");
    EXPECT_LT(lines, 30);
}

TEST_F(LanService, AnswersAQueryInOrderWithTheReports) {
    start_activated();
    std::unique_lock a_report_is_under_way(get_gw_dev_cntl()->send_mtx);
    EXPECT_EQ(phone_.request(LAN_TYPE_QUERY, "{}", 100).word, -1);
    a_report_is_under_way.unlock();
    EXPECT_NE(phone_.wait_frame(LAN_TYPE_QUERY).word, -1);
}

TEST_F(LanService, LimitsItsRegistries) {
    const auto handler = [](const std::string&, std::string&) { return 0; };
    for (const uint32_t type : {1, 1, 2, 3, 4, 5, 6, 7, 8, 9})
        EXPECT_EQ(lan_pro_cntl_register_cb(type, handler), 0);
    EXPECT_EQ(lan_pro_cntl_register_cb(10, handler), -24);
    const auto extension = [](const cJSON*) { return 0; };
    EXPECT_EQ(lan_pro_cntl_ext_pro_register("", extension), -2);
    EXPECT_EQ(lan_pro_cntl_ext_pro_register("name", extension), 0);
    EXPECT_EQ(lan_pro_cntl_ext_pro_register("name", extension), -4);
    EXPECT_EQ(lan_pro_cntl_ext_report("{}"), -2);
}

TEST_F(LanService, TakesATokenAndThenListensOnAllAddresses) {
    ty_subscribe_event("link.activate", "test", [](void* data) {
        const auto& token = static_cast<const LINK_ACTIVATE_S*>(data)->data;
        if (token && *token == "good") activate();  // sooner than the answer
        return 0;
    });
    ASSERT_EQ(lan_pro_cntl_init(), 0);
    ASSERT_TRUE(connect_unbound(phone_));
    StandInPhone other;
    EXPECT_EQ(other.connect_unbound("127.0.0.2", UUID, AUTH_KEY), -1);
    phone_.send(LAN_TYPE_KEY_START, RAND_A);
    EXPECT_EQ(phone_.bind("bad"), DONE);
    EXPECT_EQ(phone_.wait_frame(LAN_TYPE_KEY_ANSWER, 0).word, -1) << "there is no local key yet";
    EXPECT_EQ(phone_.bind("good"), (PHONE_ANSWER_S{1, "active ongoing"}));
    LINK_ACTIVATE_S failure;
    failure.stage = LINK_ACTIVATE_FAILED;
    ty_publish_event("link.activate", &failure);
    EXPECT_EQ(phone_.bind("good"), DONE);

    ty_publish_event("dev.run");
    EXPECT_TRUE(phone_.wait_closed());
    ASSERT_TRUE(eventually([&] { return other.connect("127.0.0.2", KEY) == 0; }));
    ty_publish_event("dev.run");
    EXPECT_TRUE(is_served(other) && is_served(other));
}

TEST_F(LanService, TellsOnlyPhonesWithASessionAndNeverTheNextOnesMessages) {
    static std::atomic<int> asker = 0;
    lan_pro_cntl_ext_pro_register("who", [](const cJSON*) {
        LAN_EXT_CMD_PARAM_S request;
        lan_pro_cntl_get_ext_cmd_param(request);
        asker = request.socket;
        lan_pro_cntl_send_to_socket(request.socket, request.sequence, request.frame_type, 0, "you");
        return OPRT_LAN_NO_REPLY;
    });
    static std::atomic<int> closed = 0;
    ty_subscribe_event("lan.cli.close", "test",
                       [](void* data) { return closed = *static_cast<int*>(data), 0; });
    start_activated();
    EXPECT_EQ(phone_.ext("who").text, "you");
    phone_.disconnect();
    ASSERT_TRUE(eventually([] { return closed == asker; }));
    EXPECT_EQ(lan_pro_cntl_ext_report("{}"), OPRT_LAN_NO_CLIENT);
    ASSERT_TRUE(connect(phone_));
    EXPECT_EQ(lan_pro_cntl_send_to_socket(asker, 0, 64, 0, "a log"), OPRT_LAN_NO_CLIENT);

    const auto stranger = raw_link();
    ASSERT_TRUE(has_clients(2));
    ty_publish_event("localkey.upd");
    EXPECT_EQ(phone_.wait_frame(64).text, R"({"reqType":"local_key_update"})");
    for (const char* value : {"true", "false"}) {  // the first has passed all when the second comes
        phone_.set("", 1, value);
        EXPECT_TRUE(phone_.wait_report("", 1));
    }
    stranger->send(LAN_TYPE_KEY_START, RAND_A);
    ASSERT_TRUE(stranger->take(LAN_TYPE_KEY_ANSWER));
    EXPECT_FALSE(stranger->take(64, 0) || stranger->take(LAN_TYPE_REPORT, 0));
}

// New connections inherit it, so that their outbox fills after some 100 kB.
void shrink_the_servers_buffer() {
    for (int fd = 0; fd < 100; fd++) {
        sockaddr_in own{};
        socklen_t size = sizeof own;
        if (getsockname(fd, reinterpret_cast<sockaddr*>(&own), &size) == 0 &&
            own.sin_family == AF_INET && ntohs(own.sin_port) == LAN_TCP_PORT)
            tal_net_set_bufsize(fd, 16384, true);
    }
}

TEST_F(LanService, NoPhoneHoldsUpAnother) {
    lan_pro_cntl_set_cfg(LAN_CFG_CLIENT_NUM, 32u);
    start_activated();
    shrink_the_servers_buffer();
    StandInPhone halfway, deaf, slow;
    ASSERT_TRUE(connect(halfway) && connect(deaf) && connect(slow));
    halfway.send_raw(frame(100, LAN_TYPE_QUERY, "{}").substr(0, 40));
    deaf.stop_reading();
    slow.stop_reading();
    const std::jthread visitors([](const std::stop_token& stop) {
        while (!stop.stop_requested()) (void)StandInPhone().connect(IP, KEY);
    });

    const auto report = [](int number) {
        return R"({"n":)" + std::to_string(number) + R"(,"text":")" + std::string(20'000, 'x') +
               "\"}";
    };
    constexpr int FIT_THE_OUTBOX = 12;
    constexpr int FIT_NO_BUFFER = 50;
    for (int sent = 0, heard_late = 0; sent < FIT_NO_BUFFER; sent++) {
        ASSERT_EQ(lan_pro_cntl_post_report(mk_rfc_msg_data(report(sent))), 0);
        ASSERT_TRUE(json_text(phone_.wait_any_report()) == report(sent)) << sent;
        if (sent + 1 < FIT_THE_OUTBOX) continue;
        slow.stop_reading(false);
        for (; heard_late <= sent; heard_late++)
            ASSERT_TRUE(json_text(slow.wait_any_report()) == report(heard_late)) << heard_late;
    }
    EXPECT_TRUE(deaf.wait_closed());
    EXPECT_TRUE(is_served(phone_));
}

TEST_F(LanService, DropsWhoIsIdleAndTakesNoMoreThanItsLimit) {
    static std::atomic<int> hook_answer = 1;
    lan_pro_cntl_set_cfg(LAN_CFG_CLOSED_CB,
                         std::function<int()>([] { return hook_answer.load(); }));
    EXPECT_EQ(lan_pro_cntl_check_idle(), 1);
    start_activated();
    EXPECT_EQ(lan_pro_cntl_check_idle(), 0);
    lan_pro_cntl_set_cfg(LAN_CFG_CLIENT_NUM, 32u);  // too late
    const auto silent = raw_link(), halfway = raw_link();
    EXPECT_TRUE(raw_link()->wait_closed());

    clock_pass(29'000);
    halfway->send_raw(frame(1, LAN_TYPE_KEY_START).substr(0, 30));
    ASSERT_TRUE(is_served(phone_) && is_served(phone_));
    EXPECT_EQ(lan_pro_cntl_valid_client_num(), 3);
    clock_pass(1'000);
    EXPECT_TRUE(silent->wait_closed() && halfway->wait_closed());
    EXPECT_TRUE(is_served(phone_));

    phone_.disconnect();
    ASSERT_TRUE(has_clients(0));
    hook_answer = 0;
    EXPECT_EQ(lan_pro_cntl_check_idle(), 0);
}

TEST_F(LanService, StaysClosedAfterAReset) {
    start_activated();
    lan_pro_cntl_close_all();
    EXPECT_TRUE(phone_.wait_closed());
    clock_pass(10'000);
    EXPECT_EQ(phone_.connect(IP, KEY), -1);
}

TEST_F(LanService, EndsForGoodWhenItIsDisabled) {
    const auto& enabled = count_events("lan.enable");
    const auto& disabled = count_events("lan.disable");
    start_activated();
    EXPECT_EQ(lan_pro_cntl_init(), 0);
    EXPECT_EQ(lan_pro_cntl_disable(), 0);
    EXPECT_EQ(lan_pro_cntl_disable(), -1);
    EXPECT_TRUE(phone_.wait_closed());
    EXPECT_TRUE(eventually([] { return lan_pro_cntl_ext_report("{}") == -2; }));
    EXPECT_EQ(lan_pro_cntl_init(), 0);
    EXPECT_EQ(phone_.connect(IP, KEY), -1);
    EXPECT_EQ(enabled, 1);
    EXPECT_EQ(disabled, 1);
}

class LanBroadcast : public LanService {
protected:
    void SetUp() override {
        LanService::SetUp();
        ASSERT_EQ(__setup_udp_server_socket(6667, fd_), 0);
    }

    // Empty: none came.
    std::string heard() const {
        pollfd socket = {fd_, POLLIN, 0};
        std::array<uint8_t, 1024> buffer;
        const int size = poll(&socket, 1, 60'000) > 0 ? tal_net_recv(fd_, buffer) : 0;
        std::string text;
        (void)gw_ty_lan_frame_unpack(text_of(std::span(buffer).first(size_t(size))), text);
        return text;
    }

    std::string next() const {
        clock_pass(5'000);
        return heard();
    }

    int fd_ = -1;
};

TEST_F(LanBroadcast, BeginsWithTheLinkAndFollowsItsAddress) {
    const auto& moves = count_events("lan.linkage");
    test_link_set(false);
    ASSERT_EQ(lan_pro_cntl_init(), 0);
    clock_pass(0);
    EXPECT_EQ(phone_.connect_unbound(IP, UUID, AUTH_KEY), -1);
    test_link_set(true);
    EXPECT_EQ(heard(), R"({"ip":"127.0.0.1","gwId":"rori0123456789ab","uuid":"rori0123456789ab",)"
                       R"("active":0,"ablilty":0,"encrypt":true,"productKey":"product1",)"
                       R"("version":"3.5","token":true,"wf_cfg":true,"clientLink":3})");
    ASSERT_TRUE(connect_unbound(phone_));
    EXPECT_THAT(next(), HasSubstr(R"("clientLink":2)"));
    EXPECT_TRUE(is_served(phone_));
    EXPECT_EQ(moves, 1);

    // As a member whose records are lost: activated, and still bound to one address.
    activate();
    devos_state = DEVOS_STATE_INIT;
    test_link_ip = "127.0.0.2";
    EXPECT_THAT(
        next(),
        HasSubstr(R"({"ip":"127.0.0.2","gwId":"gw01","uuid":"rori0123456789ab","active":2)"));
    EXPECT_TRUE(eventually([&] { return phone_.connect("127.0.0.2", KEY) == 0; }));
    next();
    EXPECT_EQ(moves, 2);
}

TEST_F(LanBroadcast, CarriesExtraMembersAndPausesWhileNoPlaceIsFree) {
    const auto change = [](uint32_t option, const char* json) {
        const JSON_PTR members(cJSON_Parse(json));
        EXPECT_EQ(lan_pro_cntl_set_cfg(option, members.get()), 0);
    };
    change(LAN_CFG_BROADCAST_ADD, R"({"LAN_CAP":1,"lan_seq":2})");
    change(LAN_CFG_BROADCAST_ADD, R"({"lan_cap":3})");
    EXPECT_EQ(lan_pro_cntl_set_cfg(LAN_CFG_BROADCAST_ADD, 1u), -2);
    lan_pro_cntl_set_cfg(LAN_CFG_CLIENT_NUM, 1u);
    activate();
    ASSERT_EQ(lan_pro_cntl_init(), 0);
    EXPECT_THAT(heard(), HasSubstr(R"("version":"3.5","lan_seq":2,"lan_cap":3,"token")"));

    ASSERT_TRUE(connect(phone_));
    clock_pass(5'000);
    change(LAN_CFG_BROADCAST_REMOVE, R"({"lan_cap":null})");
    lan_pro_cntl_set_cfg(LAN_CFG_BROADCAST_WHEN_FULL, 1u);
    const std::string text = next();
    EXPECT_THAT(text, Not(HasSubstr("lan_cap"))) << "it was sent while no place was free";
    EXPECT_THAT(text, HasSubstr(R"("lan_seq":2,"token":true,"wf_cfg":true,"clientLink":0})"));
}

TEST_F(LanService, SurvivesSpoiltInput) {
    ASSERT_EQ(rori_svc_lan_ext_proto_reg("is", [](const cJSON*) { return 0; }), 0);
    start_activated();
    const std::pair<uint32_t, const char*> requests[] = {
        {7, R"({"protocol":5,"t":1700000000,"data":{"cid":"gw01","ctype":0,"dps":{"1":true}}})"},
        {13, R"({"data":{"mbid":"7","ctype":2,"dps":{"1":false}}})"},
        {10, R"({"cid":"gw01"})"},
        {12, R"({"token":"AYabcdefghpro"})"},
        {18, R"({"cid":["gw01","plug"],"dpId":[1,2]})"},
        {64, R"({"reqType":"is","data":{"a":1}})"},
    };
    fuzz(
        [&](Mutator& mutate) {
            const auto& [type, sound] = mutate.pick(requests);
            std::string payload = mutate.json(sound);
            if (type == 7 || type == 13) payload = phone_.envelope(payload);
            phone_.send(type, mutate.one_in(8) ? mutate.text(payload) : payload);
            EXPECT_TRUE(is_served(phone_));
            return phone_.wait_frame(type, 0).word == 0;
        },
        100);
}

}  // namespace

int rori_svc_devos_get_state() {
    return devos_state;
}
