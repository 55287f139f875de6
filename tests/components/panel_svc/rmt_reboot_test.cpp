// The remote reboot over a real store, with cloud and LAN played.
#include "panel_svc/rmt_reboot.h"
#include "tests/eventually.h"

#include <gmock/gmock.h>

#include <regex>

#include "lan/lan_handlers.h"
#include "network_link/events.h"
#include "runtime/json_ptr.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_devos/rori_svc_devos.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"
#include "tests/test_cloud.h"

namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr TIME_S MONDAY_0725 = 1704093900;
constexpr int64_t MINUTE_MS = 60'000;
constexpr char KEY[] = "kv_dev_reboot";
const std::string WORKDAYS = R"({"loops":"0111110","time":"07:30","status":true})";

MQC_REQUEST_CB from_cloud;
LAN_EXT_PRO_CB from_lan;
std::string to_cloud, to_lan;
std::atomic<int> devos_state = DEVOS_STATE_UNACTIVE, reboots = 0;

class RemoteReboot : public testing::TestWithParam<bool> {  // true: over the LAN
protected:
    void SetUp() override {
        clock_stop();
        ASSERT_EQ(ws_db_init(dir_.path()), 0);
        ty_subscribe_event("dev_reboot", "test", [](void*) { return ++reboots, 0; });
        rori_devos_rmt_reboot_register();
        ASSERT_EQ(rori_devos_rmt_reboot_hook_run(), 0);
    }
    static void start() {
        for (const char* event : {"dev.init", "lan.enable", "mqtt.con"}) ty_publish_event(event);
    }
    static void pass(int64_t ms, int steps = 1) {
        for (int step = 0; step < steps; ++step) {
            clock_pass(ms);
            wait_behind([](WORKQ_CB work) { return tal_workq_schedule(WORKQ_SYSTEM, work); });
        }
    }
    static void set_time(TIME_S posix) {
        uni_set_time_zone_seconds(0);
        uni_time_set(posix, true);
    }
    static std::string stored() {
        std::string value;
        (void)wd_common_read(KEY, value);
        return value;
    }

    // The whole reply; the other way must have none.
    static std::string send(const std::string& request, bool by_lan) {
        to_cloud = to_lan = "";
        const JSON_PTR message(cJSON_Parse((R"({"data":)" + request + '}').c_str()));
        const int ret = by_lan ? from_lan(message->child) : from_cloud(message.get());
        const std::string reply = by_lan ? to_lan : to_cloud;
        EXPECT_EQ(by_lan ? to_cloud : to_lan, "");
        EXPECT_EQ(ret, reply.empty() ? -8 : by_lan ? OPRT_LAN_NO_REPLY : 0);
        return reply;
    }
    // What follows the reply's "rId".
    static std::string ask(const std::string& type, const std::string& members = "",
                           bool by_lan = false) {
        const std::string head = R"({"rebootType":")" + type + R"(","rId":"a\"b")";
        const std::string reply = send(head + (members.empty() ? "" : ",") + members + '}', by_lan);
        const std::string begin = R"({"reqType":"dev_reboot","data":)" + head + ',';
        if (!reply.starts_with(begin) || !reply.ends_with("}}")) return "odd: " + reply;
        return reply.substr(begin.size(), reply.size() - begin.size() - 2);
    }

    const TempDir dir_;
};

TEST_P(RemoteReboot, AddsUpdatesAndDeletesTimers) {
    start();
    const bool way = GetParam();
    const std::string added =
        ask("add", R"("timers":[)" + WORKDAYS + ',' + WORKDAYS + ',' + WORKDAYS + ']', way);
    std::smatch id;
    ASSERT_TRUE(std::regex_match(
        added, id, std::regex(R"-("timers":\["(\w{16})","(\w{16})","(\w{16})"\],"retCode":0)-")))
        << added;
    const std::string head = "\x01\x01\x3E\x07\x1E";
    EXPECT_EQ(stored(), head + id.str(1) + head + id.str(2) + head + id.str(3));

    EXPECT_EQ(ask("update",
                  R"("loops":"1000000","time":"23:05","status":false,"tid":")" +
                      id.str(2).substr(0, 12) + '"',
                  way),
              R"("retCode":0)");
    EXPECT_EQ(ask("delete", R"("tid":[")" + id.str(3) + R"(",")" + id.str(1) + R"("])", way),
              R"("retCode":0)");
    EXPECT_EQ(ask("count", "", way), R"("count":"1","retCode":0)");
    EXPECT_EQ(ask("query", "", way), R"("timers":[{"loops":"1000000","time":"23:05","tid":")" +
                                         id.str(2) + R"(","status":0}],"retCode":0)");
    EXPECT_EQ(stored().substr(0, 21), std::string(21, '\0'));

    EVENT_ACTIVATE_POST.tell({});
    EXPECT_EQ(ask("query", "", way), R"("timers":[],"retCode":0)");
    EXPECT_EQ(stored(), "");
}

TEST_P(RemoteReboot, ChangesNothingForABadRequest) {
    start();
    ASSERT_THAT(ask("add", R"("timers":[)" + WORKDAYS + ']'), HasSubstr(R"("retCode":0)"));
    const std::string before = stored(), shown = ask("query"), id = before.substr(5, 16);
    const auto second = [](const std::string& item) {
        return R"("timers":[{"loops":"0000000","time":"01:00","status":true},)" + item + ']';
    };
    const std::string sound = R"("loops":"0000000","time":"01:00","status":true)";
    const std::pair<const char*, std::string> cases[] = {
        {"add", ""},
        {"add", R"("timers":[])"},
        {"add", second(WORKDAYS + ',' + WORKDAYS + ',' + WORKDAYS)},
        {"add", second("7")},
        {"add", second(R"({"loops":"0111110","time":"07:30"})")},
        {"add", second(R"({"loops":"011","time":"07:30","status":true})")},
        {"add", second(R"({"loops":"0111112","time":"07:30","status":true})")},
        {"add", second(R"({"loops":"0111110","time":"7","status":true})")},
        {"add", second(R"({"loops":"0111110","time":"24:00","status":true})")},
        {"add", second(R"({"loops":"0111110","time":"07:60","status":true})")},
        {"add", second(R"({"loops":"0111110","time":"-7:30","status":true})")},
        {"add", second(R"({"loops":"0111110","time":730,"status":true})")},
        {"update", sound},
        {"update", sound + R"(,"tid":"")"},
        {"update", sound + R"(,"tid":"none")"},
        {"update", R"("loops":"0000000","status":true,"tid":")" + id + '"'},
        {"update", R"("loops":"0000000","time":"1:00","status":true,"tid":")" + id + '"'},
        {"delete", ""},
        {"delete", R"("tid":[])"},
        {"delete", R"("tid":[")" + id + R"(",""])"},
        {"delete", R"("tid":[")" + id + R"(",7])"},
    };
    for (const auto& [type, members] : cases)
        EXPECT_EQ(ask(type, members, GetParam()), R"("retCode":-8)") << type << ' ' << members;
    for (const char* unanswered :
         {R"({"rId":"1"})", R"({"rebootType":"count"})", R"({"rebootType":"other","rId":"1"})",
          R"({"rebootType":1,"rId":2})", "[]"})
        EXPECT_EQ(send(unanswered, GetParam()), "") << unanswered;

    store_fault_set(1, STORE_FAULT_E::fail);
    EXPECT_THAT(ask("add", second(WORKDAYS), GetParam()), testing::StartsWith(R"("retCode":-)"));
    EXPECT_EQ(stored(), before);
    EXPECT_EQ(ask("query"), shown);
}

INSTANTIATE_TEST_SUITE_P(ByLan, RemoteReboot, testing::Bool());

TEST_F(RemoteReboot, AtOnceLetsItsReplyLeave) {
    start();
    EXPECT_EQ(ask("immediate"), R"("retCode":0)");
    pass(1999);
    EXPECT_EQ(reboots, 0);
    pass(1);
    EXPECT_EQ(reboots, 1);
}

TEST_F(RemoteReboot, StoredTimersFireInTheirMinute) {
    const std::string weekly =
        "\x01\x01\x20\x07\x1E"
        "aaaaaaaaaaaaaaaa";  // Mondays
    const std::string once = "\x01\x01\x00\x07\x20"s + "bbbbbbbbbbbbbbbb";
    const std::string off = "\x01\x00\x7F\x07\x1C"s + "cccccccccccccccc";
    wd_common_write(KEY, weekly + once + off + 'x');
    start();
    EXPECT_EQ(ask("count"), R"("count":"0","retCode":0)");

    wd_common_write(KEY, weekly + once + off);
    start();
    uni_time_set(MONDAY_0725 + 4 * 60, false);
    pass(MINUTE_MS);  // 07:30, by a clock that nobody has set
    pass(MINUTE_MS / 2);
    set_time(MONDAY_0725);
    pass(MINUTE_MS, 4);
    EXPECT_EQ(reboots, 0);
    pass(MINUTE_MS);
    EXPECT_EQ(reboots, 1);

    start();
    pass(MINUTE_MS, 2);
    EXPECT_EQ(reboots, 2);
    EXPECT_EQ(stored(), weekly + '\0' + once.substr(1) + off);

    start();
    set_time(MONDAY_0725 + 86400);
    pass(MINUTE_MS, 10);
    EXPECT_EQ(reboots, 2);
    set_time(MONDAY_0725 + 7 * 86400);
    pass(MINUTE_MS, 10);
    EXPECT_EQ(reboots, 3);
}

TEST_F(RemoteReboot, TellsEachHomeOnceThatItCan) {
    constexpr char API[] = "rori.device.meta.save";
    constexpr char META[] = R"({"metas":{"supportDevReboot":true}})";
    test_cloud().answers[API] = [failures = 1](auto) mutable {
        return ANSWER_S{.ret = failures-- > 0 ? -1 : 0};
    };
    start();
    pass(5000, 3);
    EXPECT_THAT(take_requests(API), ElementsAre());
    devos_state = DEVOS_STATE_ACTIVE;
    pass(5000, 5);
    EXPECT_THAT(take_requests(API), ElementsAre(META, META));
    start();
    pass(5000, 2);
    EXPECT_THAT(take_requests(API), ElementsAre());
    reset_tell(GW_RESET_REMOTE_UNACTIVE);
    start();
    pass(5000, 2);
    EXPECT_THAT(take_requests(API), ElementsAre(META));
}

}  // namespace

int mqc_app_reg_cmd_proto(std::string_view, MQC_REQUEST_CB handler) {
    from_cloud = handler;
    return 0;
}
int mqc_app_cmd_proto_report(std::string_view json, int) {
    to_cloud = json;
    return 0;
}
int lan_pro_cntl_ext_pro_register(std::string_view, LAN_EXT_PRO_CB handler) {
    from_lan = handler;
    return 0;
}
int lan_pro_cntl_get_ext_cmd_param(LAN_EXT_CMD_PARAM_S& out) {
    out = {.socket = 5, .sequence = 9, .frame_type = 64};
    return 0;
}
int lan_pro_cntl_send_to_socket(int socket, uint32_t sequence, uint32_t type, uint32_t,
                                std::string_view data) {
    if (socket == 5 && sequence == 9 && type == 64) to_lan = data;
    return 0;
}
int rori_svc_devos_get_state() {
    return devos_state;
}
