// Reliable reports, with a clock that the test sets and a cloud that it plays.
#include "svc_rori_cloud/reli_http.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "tests/test_cloud.h"

namespace {

std::atomic<int64_t> now_ms = 0;
std::atomic<int> meta_failures = 0;

thread_local bool is_sender = false;

// What was sent, in order.
class Log final {
public:
    void add(std::string entry) {
        is_sender = true;
        const std::lock_guard lock(mtx_);
        entries_.push_back(std::move(entry));
        settled_ = false;
    }
    // The sender has looked at the clock after its last entry: it may move now.
    void settle() {
        {
            const std::lock_guard lock(mtx_);
            settled_ = true;
        }
        changed_.notify_all();
    }
    // The next entry; empty when none comes.
    std::string next(std::chrono::milliseconds patience) {
        std::unique_lock lock(mtx_);
        if (!changed_.wait_for(lock, patience, [&] { return settled_ && read_ < entries_.size(); }))
            return "";
        return entries_[read_++];
    }

private:
    std::mutex mtx_;
    std::condition_variable changed_;
    std::vector<std::string> entries_;
    size_t read_ = 0;
    bool settled_ = true;
};

Log& sent() {
    static auto* log = new Log;
    return *log;
}

// Wakes the thread by a meta item, which waits in the queue from before the
// clock moves.
void move_clock(int64_t to_ms) {
    ASSERT_EQ(gw_http_report_meta_delay("wake", R"("w":1)"), 0);
    now_ms = to_ms;
    ASSERT_EQ(gw_http_report_meta_delay("wake", R"("w":1)"), 0);
}

}  // namespace

int64_t plat_now_ms() {
    if (is_sender) sent().settle();
    return now_ms;
}
int http_meta_save(const cJSON* metas) {
    sent().add("meta " + json_text(JSON_PTR(cJSON_Duplicate(metas, true))));
    return meta_failures-- > 0 ? -1 : 0;
}

TEST(ReliHttp, RefusesBeforeItsInit) {
    EXPECT_EQ(gw_reli_http_report_data([](uint32_t) { return 0; }, 1), -2);
    EXPECT_EQ(gw_http_report_meta("a", R"({"a":1})"), -2);
    ASSERT_EQ(gw_reli_http_report_init(), 0);
    EXPECT_EQ(gw_reli_http_report_data({}, 1), -2);
    EXPECT_EQ(gw_http_report_meta("", R"({"a":1})"), -2);
    EXPECT_EQ(gw_http_report_meta("a", ""), -2);
    EXPECT_EQ(gw_http_report_meta("a", R"({"a":)"), -2);
}

TEST(ReliHttp, DoesNotGrowWithoutEndWhileTheCloudIsAway) {
    ASSERT_EQ(gw_reli_http_report_init(), 0);
    const auto send = [](uint32_t) { return 0; };
    EXPECT_EQ(gw_reli_http_report_data(send, 1, 600'000), 0);
    EXPECT_EQ(gw_reli_http_report_data(send, 1, 600'000), -24);
    EXPECT_EQ(gw_reli_http_report_data(send, 1), 0);
}

TEST(ReliHttp, RepeatsBehindTheOthersUntilTheTriesAreUsedUp) {
    test_cloud().connected = true;
    ASSERT_EQ(gw_reli_http_report_init(), 0);
    ASSERT_EQ(gw_reli_http_report_data(
                  [](uint32_t attempt) {
                      sent().add("try " + std::to_string(attempt));
                      return -1;
                  },
                  5),
              0);
    const std::string wake = R"(meta {"metas":{"w":1}})";
    const struct {
        int64_t at_ms;
        std::string sent;
    } steps[] = {
        {99, ""},          {100, "try 1"},     // 100 ms after it was queued
        {10'099, ""},      {10'100, wake},     // 10 s after a failure, the next in turn
        {11'099, ""},      {11'100, "try 2"},  // 1 s after a success
        {21'100, wake},    {22'100, "try 3"}, {32'100, wake},    {33'100, "try 4"},
        {93'099, ""},      {93'100, wake},  // 60 s from the fourth failure on
        {94'100, "try 5"}, {154'100, wake},   {1'000'000, wake}, {2'000'000, wake},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.at_ms);
        move_clock(step.at_ms);
        EXPECT_EQ(sent().next(std::chrono::milliseconds(step.sent.empty() ? 20 : 60'000)),
                  step.sent);
    }
}

TEST(ReliHttp, WaitsForTheSession) {
    ASSERT_EQ(gw_reli_http_report_init(), 0);
    ASSERT_EQ(gw_http_report_meta("a", R"({"a":1})"), 0);
    move_clock(100);
    EXPECT_EQ(sent().next(std::chrono::milliseconds(50)), "");
    test_cloud().connected = true;
    move_clock(3'100);
    EXPECT_EQ(sent().next(std::chrono::minutes(1)), R"(meta {"metas":{"a":1,"w":1}})");
}

TEST(ReliHttp, GathersMetaTextsOfAllForms) {
    test_cloud().connected = true;
    ASSERT_EQ(gw_reli_http_report_init(), 0);
    gw_meta_cap_set(1);
    ASSERT_EQ(gw_meta_cap_report(), 0);
    gw_meta_cap_set(0x10);
    ASSERT_EQ(gw_http_report_meta_delay("ip", R"({"lanIp":"1.2.3.3"})"), 0);
    ASSERT_EQ(gw_http_report_meta_delay("pvu", R"({\"pvu\":1})"), 0);
    ASSERT_EQ(gw_http_report_meta_delay("attr", R"(\"protocolAttr\":2)"), 0);
    ASSERT_EQ(gw_http_report_meta_delay("ip", R"({"lanIp":"1.2.3.4"})"), 0);
    meta_failures = 1;
    move_clock(3'000);
    const std::string all =
        R"(meta {"metas":{"gwCapability":17,"pvu":1,"protocolAttr":2,"lanIp":"1.2.3.4","w":1}})";
    EXPECT_EQ(sent().next(std::chrono::minutes(1)), all);

    // What failed comes again, but not over a newer text.
    ASSERT_EQ(gw_http_report_meta("pvu", R"({"pvu":2})"), 0);
    move_clock(13'000);
    const std::string again = sent().next(std::chrono::minutes(1));
    EXPECT_THAT(again, testing::HasSubstr(R"("lanIp":"1.2.3.4")"));
    EXPECT_THAT(again, testing::HasSubstr(R"("pvu":2)"));
    EXPECT_THAT(rori_devos_get_active_attr(), testing::EndsWith(R"("gwCapability":17)"));
}
