// Log upload to phone apps on the LAN, whose service the test plays. The cloud's
// side is tested against the stand-in cloud.
#include "svc_devos/rori_devos_log_upd.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <future>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "components/storage/store_test.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/needs.h"
#include "tests/eventually.h"
#include "tests/test_clock.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::MatchesRegex;

namespace {

struct FRAME_S {
    int socket;
    uint32_t type;
    std::string data;
};
struct LAN_S {
    std::mutex mtx;
    std::condition_variable changed;
    std::vector<FRAME_S> frames;
    std::map<std::string, LAN_EXT_PRO_CB, std::less<>> handlers;
    std::function<void(const FRAME_S&)> on_frame;
    int socket = 0;  // of the request that is handled
};
LAN_S& lan() {
    static auto* st = new LAN_S;
    return *st;
}

int ask(int socket, const char* name, const char* data = "{}") {
    const JSON_PTR json(cJSON_Parse(data));
    lan().socket = socket;
    return lan().handlers.at(name)(json.get());
}

// The texts that a phone got until `last` came.
std::vector<std::string> texts(int socket, const std::string& last) {
    std::unique_lock lock(lan().mtx);
    const auto has_last = [&] {
        for (const FRAME_S& frame : lan().frames)
            if (frame.socket == socket && frame.type == 64 &&
                frame.data.find(last) != std::string::npos)
                return true;
        return false;
    };
    EXPECT_TRUE(lan().changed.wait_for(lock, std::chrono::minutes(1), has_last)) << last;
    std::vector<std::string> found;
    std::erase_if(lan().frames, [&](const FRAME_S& frame) {
        if (frame.socket != socket || frame.type != 64) return false;
        found.push_back(frame.data);
        return true;
    });
    return found;
}

std::vector<FRAME_S> take_bytes() {
    const std::lock_guard lock(lan().mtx);
    return std::exchange(lan().frames, {});
}

void drain() {
    std::promise<void> done;
    const auto schedule = [&] {  // fails while the queue is full
        return tal_workq_schedule(WORKQ_SYSTEM, [&] { done.set_value(); }) == 0;
    };
    ASSERT_TRUE(eventually(schedule));
    done.get_future().wait();
}

int level() {
    int now = -1;
    (void)tal_log_get_level(now);
    return now;
}

std::string text(const char* request, int status) {
    return std::string(R"({"reqType":")") + request + R"(","data":{"signal":-30},"status":)" +
           std::to_string(status) + "}";
}

class LogUpload : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(tal_log_create_manage_and_init(LOG_LEVEL_INFO, 512, tkl_log_output), 0);
        ASSERT_EQ(ws_db_init(dir_.path()), 0);
        ASSERT_EQ(gw_cntl_update([](GW_CNTL_S& gw) {
                      gw.gw_if.id = "gw0123456789abcdef01";
                      return 0;
                  }),
                  0);
        ASSERT_EQ(rori_log_upd_init(), 0);
        ty_publish_event("lan.enable");
        ASSERT_EQ(tal_log_set_level(LOG_LEVEL_WARN), 0);
    }
    void TearDown() override { drain(); }

    void offer(const std::string& path) {
        rori_devos_log_upd_set_cb({[path](std::string& out) {
                                       out = path;
                                       return 0;
                                   },
                                   [this](int status) { ends_.push_back(status); }});
    }
    std::string log_file(size_t size) {
        std::string bytes(size, ' ');
        for (size_t i = 0; i < size; ++i) bytes[i] = char('a' + i % 23);
        put_file(dir_ / "rori.log", bytes);
        return bytes;
    }

    TempDir dir_;
    std::vector<int> ends_;
};

std::string le32(uint32_t value) {
    std::string out;
    for (int i = 0; i < 4; ++i) out += char(value >> (8 * i));
    return out;
}

TEST_F(LogUpload, SendsAFileInPackets) {
    offer(dir_ / "rori.log");
    EXPECT_EQ(ask(7, "logUpd_Qry"), OPRT_LAN_NO_REPLY);
    EXPECT_THAT(texts(7, "Qry"),
                ElementsAre(R"({"reqType":"logUpd_Qry","data":{"logType":1,"signal":-30},)"
                            R"("status":0})"));
    const struct {
        size_t size;
        uint32_t count;
    } cases[] = {{8192, 2}, {20000, 3}, {0, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        const std::string bytes = log_file(c.size);
        EXPECT_EQ(ask(7, "logUpd_Start", R"({"ts":60})"), OPRT_LAN_NO_REPLY);
        // Another phone asks at the same time, and gets nothing of the file.
        EXPECT_EQ(ask(8, "logUpd_Qry"), OPRT_LAN_NO_REPLY);
        EXPECT_THAT(
            texts(7, "Fin"),
            ElementsAre(MatchesRegex(R"(.*"name":"gw0123456789abcdef01_[0-9]{14}.rori.log",)"
                                     R"("signal":-30},"status":0})"),
                        text("logUpd_Fin", 0)));
        EXPECT_EQ(texts(8, "Qry").size(), 1u);
        drain();
        uint32_t sequence = 0;
        size_t at = 0;
        for (const FRAME_S& frame : take_bytes()) {
            const std::string part = bytes.substr(at, 8192);
            EXPECT_EQ(frame.socket, 7);
            EXPECT_EQ(frame.type, 48u);
            EXPECT_EQ(frame.data,
                      le32(c.count) + le32(++sequence) + le32(uint32_t(part.size())) + part);
            at += part.size();
        }
        EXPECT_EQ(at, c.size);
        EXPECT_THAT(std::exchange(ends_, {}), ElementsAre(0));
        EXPECT_EQ(level(), LOG_LEVEL_WARN);
    }
}

TEST_F(LogUpload, RefusesASecondOneAndStopsInTheMiddle) {
    log_file(20000);
    offer(dir_ / "rori.log");
    lan().on_frame = [](const FRAME_S& frame) {
        if (frame.type != 48) return;
        EXPECT_EQ(level(), LOG_LEVEL_DEBUG);
        EXPECT_EQ(ask(8, "logUpd_Start", R"({"ts":60})"), OPRT_LAN_NO_REPLY);
        EXPECT_EQ(ask(8, "logUpd_Stop"), OPRT_LAN_NO_REPLY);
    };
    EXPECT_EQ(ask(7, "logUpd_Start", R"({"ts":60})"), OPRT_LAN_NO_REPLY);
    EXPECT_THAT(texts(8, "Start"), ElementsAre(HasSubstr(R"("name":"","signal":-30},"status":1)")));
    EXPECT_EQ(texts(7, "Stop").size(), 2u);
    drain();
    EXPECT_EQ(take_bytes().size(), 1u);  // one packet, and no finish
    EXPECT_THAT(ends_, ElementsAre(3));
    EXPECT_EQ(level(), LOG_LEVEL_WARN);
}

TEST_F(LogUpload, TellsWhyThereIsNoFile) {
    const std::string large = dir_ / "large.log";
    std::ofstream(large).close();
    std::filesystem::resize_file(large, 5 * 1024 * 1024 + 1);
    const struct {
        std::string path;
        int status;
    } cases[] = {{"", -1}, {dir_ / "missing", -30}, {large, 2}, {dir_.path(), -28}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path);
        offer(c.path);
        EXPECT_EQ(ask(7, "logUpd_Start", R"({"ts":60})"), OPRT_LAN_NO_REPLY);
        const auto got = texts(7, "Fin");
        ASSERT_EQ(got.size(), 2u);
        EXPECT_EQ(got[1], text("logUpd_Fin", c.status));
        drain();
        EXPECT_EQ(level(), LOG_LEVEL_WARN);
    }
    EXPECT_EQ(ask(7, "logUpd_Start", R"({"ts":0})"), OPRT_LAN_NO_REPLY);
    drain();
    EXPECT_EQ(ask(7, "logUpd_Start", "{}"), OPRT_LAN_NO_REPLY);
    EXPECT_EQ(ask(7, "logUpd_Stop"), OPRT_LAN_NO_REPLY);
    drain();
    EXPECT_THAT(take_bytes(), IsEmpty());
    EXPECT_EQ(level(), LOG_LEVEL_WARN);
}

TEST_F(LogUpload, StreamsLinesWhileTheQueueIsFull) {
    clock_stop();  // the writers may take longer than the phone listens
    EXPECT_EQ(ask(7, "logUpd_Start", R"({"ts":2})"), OPRT_LAN_NO_REPLY);
    EXPECT_THAT(texts(7, "Start"), ElementsAre(HasSubstr(R"("name":"","signal":-30},"status":0)")));
    drain();

    std::promise<void> open;
    ASSERT_EQ(tal_workq_schedule(WORKQ_SYSTEM, [&] { open.get_future().wait(); }), 0);
    while (tal_workq_schedule(WORKQ_SYSTEM, [] {}) == 0) continue;
    std::vector<std::thread> writers;
    for (int i = 0; i < 4; ++i)
        writers.emplace_back([i] {
            for (int line = 0; line < 1000; ++line) PR_DEBUG("writer %d line %d", i, line);
        });
    for (std::thread& writer : writers) writer.join();
    open.set_value();
    drain();
    clock_pass(200);  // lines are sent so often
    drain();

    clock_pass(2000);
    EXPECT_THAT(texts(7, "Fin"), ElementsAre(text("logUpd_Fin", 0)));
    EXPECT_EQ(level(), LOG_LEVEL_WARN);
    size_t bytes = 0;
    size_t lines = 0;
    for (const FRAME_S& frame : take_bytes()) {
        EXPECT_EQ(frame.type, 48u);
        bytes += frame.data.size();
        lines += frame.data.find("writer") != std::string::npos;
    }
    EXPECT_GT(lines, 100u);
    EXPECT_LT(bytes, 200'000u);  // the rest is lost, not kept

    PR_ERR("after the end");
    clock_pass(500);
    drain();
    EXPECT_THAT(take_bytes(), IsEmpty());
}

}  // namespace

int lan_pro_cntl_ext_pro_register(std::string_view name, LAN_EXT_PRO_CB handler) {
    return lan().handlers.emplace(name, std::move(handler)).second ? 0 : -4;
}
int lan_pro_cntl_close_all() {
    return 0;
}
int lan_pro_cntl_get_ext_cmd_param(LAN_EXT_CMD_PARAM_S& out) {
    out.socket = lan().socket;
    return 0;
}
int lan_pro_cntl_send_to_socket(int socket, uint32_t, uint32_t type, uint32_t,
                                std::string_view data) {
    const FRAME_S frame{socket, type, std::string(data)};
    {
        const std::lock_guard lock(lan().mtx);
        lan().frames.push_back(frame);
    }
    lan().changed.notify_all();
    if (lan().on_frame) lan().on_frame(frame);
    return 0;
}
