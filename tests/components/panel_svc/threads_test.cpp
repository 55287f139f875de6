// The threads' health check and their dumps.
#include <gmock/gmock.h>

#include "panel_svc/diagnostics/thread_dump.h"
#include "panel_svc/diagnostics/thread_health_check.h"
#include "runtime/gw_thread_pool.h"
#include "runtime/tal_log.h"
#include "tests/eventually.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

void hang() {
    for (;;) pause();
}

// A module of the test's own comes last in each round, and lets the next one begin
// only when the threads that work have answered.
class Health : public testing::Test {
protected:
    void SetUp() override {
        tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024, [](std::string_view line) {
            const std::lock_guard lock(mtx_);
            *log_ += line;
        });
        clock_stop();
        ASSERT_EQ(thread_health_check_init(), 0);
        ASSERT_EQ(thread_health_check_core_reg({[] {}, end_round, [] {}}), 0);
        for (auto& thread : pool_)
            ASSERT_EQ(gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "t", thread), 0);
    }

    static bool end_round() {
        ++rounds_;
        while (allowed_ <= rounds_) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return true;
    }

    static void on_pool(GW_THRD_POOL_HDL thread, const std::function<void()>& work) {
        uint16_t id = 0;
        gw_thread_pool_reg_msgcb(
            thread, [work](MESSAGE_S&) { work(); }, id);
        gw_thread_pool_post_msg(thread, id);
    }

    void let_answer() {
        const auto left = std::make_shared<std::atomic<int>>(all_work_ ? 3 : 1);
        const auto done = [left] { --*left; };
        clock_pass(1000);
        on_pool(pool_[1], done);
        if (all_work_) on_pool(pool_[0], done);
        if (all_work_) tal_workq_schedule(WORKQ_HIGHPRI, done);
        EXPECT_TRUE(eventually([&] { return *left == 0; }));
    }

    void go_to_round(int last) {
        while (rounds_ < last) {
            const int next = ++allowed_;
            ASSERT_TRUE(clock_pass_until([&] { return rounds_ == next; }, 20'000));
            let_answer();
        }
    }

    static int logged(const std::string& text) {
        const std::lock_guard lock(mtx_);
        int count = 0;
        for (size_t at = 0; (at = log_->find(text, at)) != std::string::npos; ++at) ++count;
        return count;
    }

    static inline std::mutex mtx_;
    static inline auto* log_ = new std::string;
    static inline std::atomic<int> rounds_ = 0, allowed_ = 0;
    GW_THRD_POOL_HDL pool_[2] = {};
    bool all_work_ = true;  // else only the timers and the second pool thread
};

TEST_F(Health, ReportsNoIdleThreadAndEachBlockedOneOnce) {
    go_to_round(36);
    EXPECT_EQ(logged("check fail"), 0);

    all_work_ = false;
    on_pool(pool_[0], hang);
    tal_workq_schedule(WORKQ_HIGHPRI, hang);
    go_to_round(38);
    EXPECT_EQ(logged("check fail"), 0);
    go_to_round(39);
    EXPECT_EQ(logged("thr_pool check fail"), 1);
    go_to_round(65);
    EXPECT_EQ(logged("cmmod check fail"), 0);
    go_to_round(66);
    EXPECT_EQ(logged("cmmod check fail"), 1);
    go_to_round(70);
    EXPECT_EQ(logged("check fail"), 2);
}

TEST_F(Health, ReportsTheTimersOnceAndHasRoomForEight) {
    const TempDir dir;
    ASSERT_EQ(thread_dump_init(dir.path()), 0);
    TIMER_ID timer = 0;
    sys_add_timer(hang, timer);
    sys_start_timer(timer, 1, TIMER_ONCE);
    allowed_ = 8;
    clock_set_rate(2000);  // clock_pass would wait for the timers
    ASSERT_TRUE(eventually([] { return rounds_ == 8; }));
    EXPECT_EQ(logged("sys timer check fail"), 1);
    EXPECT_FALSE(fs::is_empty(dir / "thread_dump"));

    const THR_HTH_CHK_MOD_S module = {[] {}, [] { return true; }, [] {}};
    EXPECT_EQ(thread_health_check_core_reg({.check = module.check}), -2);
    for (const int result : {0, 0, 0, -2}) EXPECT_EQ(thread_health_check_core_reg(module), result);
}

// A kernel that shows stack pointers, as files.
class ThreadDump : public testing::Test {
protected:
    void add_thread(pid_t tid, const std::string& name, uintptr_t stack_pointer) {
        std::string stat = std::to_string(tid) + " (" + name + ") S";
        for (int field = 4; field < 29; ++field) stat += " 7";
        fs::create_directories(own_ + "task/" + std::to_string(tid));
        fs::create_directories(dir_ / "proc/" + std::to_string(tid));
        put_file(dir_ / "proc/" + std::to_string(tid) + "/stat",
                 stat + ' ' + std::to_string(stack_pointer) + " 7\n");
    }
    std::string take_dump(const std::string& begin) {
        const fs::directory_iterator file(dir_ / "thread_dump");
        if (file == fs::directory_iterator()) return "none";
        EXPECT_THAT(file->path().filename().string(), testing::StartsWith(begin));
        EXPECT_EQ(file->status().permissions(), fs::perms(0600));
        const std::string text = file_text(file->path());
        fs::remove(file->path());
        return text;
    }

    const TempDir dir_;
    const std::string own_ = dir_ / "proc/" + std::to_string(getpid()) + '/';
};

TEST_F(ThreadDump, ShowsTheWordsThatPointIntoOwnCode) {
    constexpr pid_t WORKER = 5'000'001;  // above every real one
    const std::string code =
        "10000-20000 r-xp 0 0:0 0 /bin/kembr\n30000-40000 r-xp 0 0:0 0 /lib/own.so\n";
    add_thread(getpid(), "kembr", 0);
    add_thread(WORKER, "a) b/c", 0x100 + sizeof(uintptr_t));
    put_file(own_ + "maps",
             "100-200 rw-p 0 0:0 0\n" + code + "50000-60000 r-xp 0 0:0 0 /lib/libc-2.so\n");
    const uintptr_t stack[] = {0x10001, 0x10002, 7,       0x50000, 0x30003,
                               0x20000, 0x10004, 0x10005, 0x10006};
    put_file(own_ + "mem", std::string(0x100, '\0') +
                               std::string(reinterpret_cast<const char*>(stack), sizeof stack));

    EXPECT_EQ(thread_dump_by_tid(WORKER), -2);
    ASSERT_EQ(thread_dump_init(dir_.path(), dir_ / "proc"), 0);
    EXPECT_EQ(thread_dump_all(), -4);
    EXPECT_EQ(thread_dump_process_map("why"), 0);
    EXPECT_EQ(take_dump("map_"), "why\ndump text section \n" + code);

    add_thread(getpid(), "kembr", 0x900);  // in no stack
    const std::string worker =
        "\nname:a) b/c id:5000001 \n00010002 00030003 00010004 00010005 \n00010006 \n\n";
    EXPECT_EQ(thread_dump_by_tid(WORKER), 0);
    EXPECT_EQ(take_dump("5000001_a) b_c_"), worker + "dump text section \n" + code);
    EXPECT_EQ(thread_dump_by_name("b/c"), 0);
    EXPECT_THAT(take_dump("5000001_b_c_"), HasSubstr(worker));
    EXPECT_EQ(thread_dump_all(), 0);
    EXPECT_THAT(take_dump("pid_"),
                HasSubstr("\nname: id:" + std::to_string(getpid()) + " \n\n\n" + worker));
    EXPECT_EQ(thread_dump_by_name("nobody"), -6);
    EXPECT_EQ(thread_dump_by_tid(WORKER + 1), -6);
    EXPECT_EQ(thread_dump_by_tid(getpid()), -2);
}

}  // namespace
