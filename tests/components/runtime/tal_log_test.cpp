/*
 * Tests the way of a message through the log: the filter by level, the prefix, the cut to the
 * buffer and the outputs that receive the finished line. The fixture creates the log manager with
 * the level for debug, a buffer of 1024 bytes and an output that stores each text in lines_, which
 * the tests then compare. Outputs may be added, replaced and removed by name at run time, and may
 * log themselves, which must neither recurse nor block.
 */
#include "runtime/tal_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "runtime/uni_time.h"
#include "runtime/workq.h"

namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;

class Log : public testing::Test {
protected:
    // A later creation only sets the level, as FilteredLineEvaluatesNothing shows, so capture_ is
    // put in place only if the process has no manager yet.
    void SetUp() override {
        ASSERT_EQ(tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 1024, capture_), 0);
    }

    std::vector<std::string> lines_;
    LOG_OUTPUT_CB capture_ = [this](std::string_view text) { lines_.emplace_back(text); };
};

// Needs a process in which no manager has been created so far.
TEST(LogWithoutManager, PrintsNothing) {
    EXPECT_EQ(log_print_error("a.c", 1, "x"), OPRT_INVALID_PARM);
    EXPECT_EQ(tal_log_print_raw("x"), OPRT_INVALID_PARM);
    EXPECT_EQ(tal_log_set_level(LOG_LEVEL_INFO), OPRT_INVALID_PARM);
    // In this call only the size is out of range, in the next one only the level.
    EXPECT_EQ(tal_log_create_manage_and_init(LOG_LEVEL_INFO, 63, tkl_log_output),
              OPRT_INVALID_PARM);
    EXPECT_EQ(tal_log_create_manage_and_init(6, 1024, tkl_log_output), OPRT_INVALID_PARM);
}

TEST_F(Log, PrefixTellsTimeLevelThreadAndPlace) {
    // Midnight UTC shows as 08:00 in the zone set below. The patterns also accept second 01, since
    // the clock runs on during the test.
    uni_time_set(1'709'251'200, true);  // 2024-03-01 00:00 UTC
    uni_set_time_zone("+08:00");
    const struct {
        const char* file;
        // What follows the last slash or backslash; a null name has a text of its own.
        const char* shown;
    } cases[] = {{"/a/b/gw.c", "gw.c"}, {"a\\b.c", "b.c"}, {"c.c", "c.c"}, {nullptr, "Null"}};
    for (const auto& c : cases) {
        lines_.clear();
        EXPECT_EQ(log_print_info(c.file, 42, "hello %d", 7), 0);
        ASSERT_EQ(lines_.size(), 1u);
        EXPECT_THAT(lines_[0], MatchesRegex("\\[03-01 08:00:0[01] RORI I\\]\\[[0-9a-f]{1,4}\\]\\[" +
                                            std::string(c.shown) + ":42\\] hello 7\r\n"));
    }
    // Changes the thread field as well: from at most four hex digits to a number of any length
    // with 0x in front.
    tal_log_set_ms_format(true);
    log_print_warn("gw.c", 42, "hello");
    EXPECT_THAT(lines_.back(), MatchesRegex("\\[03-01 08:00:0[01]:[0-9]{1,3} RORI W\\]"
                                            "\\[0x[0-9a-f]+\\]\\[gw.c:42\\] hello\r\n"));
}

TEST_F(Log, CutsALongMessageButNotTheLineEnd) {
    const std::string message(2000, 'x');
    EXPECT_EQ(log_print_info("gw.c", 42, "%s", message.c_str()), 0);
    // Of the 1024 bytes 1021 go to prefix and message and 2 to the line end, which leaves one
    // over. The cut is made before the line end is added, so that it always survives.
    EXPECT_EQ(lines_.at(0).size(), 1021u + 2);
    EXPECT_THAT(lines_[0], EndsWith("x\r\n"));

    const std::string path(2000, 'p');  // the prefix alone is longer than the buffer
    log_print_info(path.c_str(), 42, "%s", message.c_str());
    EXPECT_EQ(lines_.at(1).size(), 1021u + 2);
}

TEST_F(Log, FilteredLineEvaluatesNothing) {
    int calls = 0;
    // The macro has to test the level before it evaluates its arguments, or the increment would
    // happen for a line nobody sees.
    PR_TRACE("%d", ++calls);
    EXPECT_EQ(calls, 0);
    // The return value tells a line below the level from one that passes the level but has no
    // text.
    EXPECT_EQ(log_print_trace("a.c", 1, "x"), OPRT_LOG_FILTERED);
    EXPECT_EQ(log_print_debug("a.c", 1, "%s", ""), OPRT_LOG_EMPTY);
    EXPECT_EQ(lines_.size(), 0u);

    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, tkl_log_output);  // only sets the level
    PR_TRACE("%d", ++calls);
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(lines_.size(), 1u);
}

TEST_F(Log, OutputsAreKnownByName) {
    std::string order;
    tal_log_add_output_term("a", [&](std::string_view) { order += "old"; });
    tal_log_add_output_term("b", [&](std::string_view) { order += "b"; });
    // Takes the place of the old "a" and does not move to the front: b still comes first, so the
    // order is "ba" and not "ab".
    tal_log_add_output_term("a", [&](std::string_view) { order += "a"; });
    PR_INFO("x");
    EXPECT_EQ(order, "ba");  // newest first
    tal_log_del_output_term("a");
    PR_INFO("x");
    EXPECT_EQ(order, "bab");

    struct SAYS_BYE_S {
        // Logs while the output that owns it is being destroyed, so removing an output must not
        // hold anything that printing needs.
        ~SAYS_BYE_S() { PR_INFO("bye"); }
    };
    tal_log_add_output_term("c", [bye = std::make_shared<SAYS_BYE_S>()](std::string_view) {});
    tal_log_del_output_term("c");
    EXPECT_THAT(lines_.back(), EndsWith("bye\r\n"));
}

TEST_F(Log, HexDumpHasRowsOfAtLeast64Bytes) {
    const std::vector<uint8_t> data(65, 0xAB);
    // TRACE lies below the fixture's level, so this dump gives no line at all.
    tal_log_hex_dump(LOG_LEVEL_TRACE, "a.c", 1, "key", 16, data);
    EXPECT_EQ(lines_.size(), 0u);
    tal_log_hex_dump(LOG_LEVEL_DEBUG, "a.c", 1, "key", 16, data);
    ASSERT_EQ(lines_.size(), 2u);
    EXPECT_THAT(lines_[0], EndsWith("key 65\r\n"));
    // The asked width of 16 is raised to 64. Each byte takes three characters, "ab ", so the first
    // row ends after 192 and the 65th byte gets a row of its own.
    EXPECT_EQ(lines_[1].find("\r\n"), 64u * 3);
    EXPECT_THAT(lines_[1], EndsWith("\r\nab \r\n\r\n"));
}

// The live log queues each line on the work queue: a full queue logs, and so
// would the output itself.
TEST_F(Log, OutputThatLogsDoesNotHang) {
    std::promise<void> go;
    // Keeps the worker busy, so that nothing drains the queue while the printer asks for a place
    // 1100 times.
    tal_workq_schedule(WORKQ_SYSTEM, [held = go.get_future().share()] { held.wait(); });
    tal_log_add_output_term("live", [](std::string_view) {
        tal_workq_schedule(WORKQ_SYSTEM, [] {
            // Without it the message would go to the outputs again and queue another item, without
            // end.
            const LogSilence silence;
            PR_ERR("sent");
        });
        PR_ERR("from an output");
    });
    std::thread printer([] {
        for (int i = 0; i < 1100; ++i) PR_INFO("line %d", i);
    });
    // Looks at the queue while the other thread fills it and logs, so a wrong order of locks
    // between queue and log would hang here.
    tal_workq_dump(WORKQ_SYSTEM);
    printer.join();
    // Removed before the worker is let go, so the lines of the queued items cannot queue new ones.
    tal_log_del_output_term("live");
    go.set_value();
    std::promise<void> done;
    // A full queue refuses the item, so it is offered until there is room.
    while (tal_workq_schedule_instant(WORKQ_SYSTEM, [&] { done.set_value(); }) != 0)
        std::this_thread::yield();
    done.get_future().wait();
    for (const auto& line : lines_) {
        EXPECT_THAT(line, testing::Not(HasSubstr("from an output")));
        EXPECT_THAT(line, testing::Not(HasSubstr("sent")));
    }
}

}  // namespace
