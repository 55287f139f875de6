// Crashes, each in a child.
#include "panel_svc/diagnostics/crash_dump.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <csignal>
#include <latch>

#include "panel_svc/diagnostics/crash_text.h"
#include "runtime/tal_log.h"
#include "tests/temp_dir.h"

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

void in_named_thread() {
    std::thread([] {
        // The slashes must not reach the file name as they are: "../a/b" becomes "_.._a_b_" there.
        pthread_setname_np(pthread_self(), "../a/b");
        abort();
    }).join();
}

void in_two_threads() {
    // The latch releases both threads together, so their signals come almost at once. Still only
    // one file may result.
    std::latch both(2);
    const auto crash = [&] {
        both.arrive_and_wait();
        raise(SIGBUS);
    };
    const std::jthread first(crash), second(crash);
}

void while_the_log_is_held() {
    // Static, because the detached thread still uses it after this function's frame is gone.
    static std::latch held(1);
    tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 256, [](std::string_view) {
        // The callback never returns, so the log stays busy for good. A handler that wrote to the
        // log would wait for ever.
        held.count_down();
        for (;;) pause();
    });
    std::thread([] { PR_ERR("for ever"); }).detach();
    held.wait();
    raise(SIGFPE);
}

void behind_many_mappings() {
    for (int i = 0; i < 1000; ++i)  // unlike their neighbours, or they would be one
        mmap(nullptr, 4096, i % 2 ? PROT_READ : PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    // Volatile forces the value onto the stack, where the dump has to show it as "c0ffee42".
    volatile uint32_t mark = 0xC0FFEE42;
    raise(SIGSEGV);
    (void)mark;
}

void with_a_full_console() {
    int ends[2];
    // Non-blocking at first, so that the loop ends when the pipe is full. The flag is then
    // cleared, and the next write to standard output blocks.
    if (pipe2(ends, O_NONBLOCK) != 0) return;
    while (write(ends[1], "x", 1) == 1) {
    }
    fcntl(ends[1], F_SETFL, 0);
    dup2(ends[1], STDOUT_FILENO);
    raise(SIGILL);
}

struct CASE_S {
    const char* name;
    void (*crash)();
    int signal_number;
    // Follows the signal unless a case names another: with a full console the process gets SIGILL
    // but is ended by SIGALRM.
    int ends_by = signal_number;
    const char* in_file_name = "_crash_dump_test_";
    const char* in_file = "";
};

void PrintTo(const CASE_S& c, std::ostream* out) {
    *out << c.name;
}

class Crash : public testing::TestWithParam<CASE_S> {};

TEST_P(Crash, LeavesOneWholeFileAndEndsTheProcess) {
    const CASE_S& c = GetParam();
    const TempDir dir;
    const auto child = [&] {
        const rlimit no_core = {};
        setrlimit(RLIMIT_CORE, &no_core);
        // These 15 characters are the most that a Linux thread name can hold. They appear in the
        // expected file name.
        pthread_setname_np(pthread_self(), "crash_dump_test");
        dup2(open((dir / "console").c_str(), O_WRONLY | O_CREAT, 0600), STDOUT_FILENO);
        init_dump_info(dir.path());
        set_crash_cb([](int number) { CrashText().text("told ").decimal(number).write_to(1); });
        set_stack_dump_len(16384);
        c.crash();
    };
    // The child has to die from the signal itself; a normal exit would fail here.
    ASSERT_EXIT(child(), testing::KilledBySignal(c.ends_by), "");

    ASSERT_EQ(std::distance(fs::directory_iterator(dir / "crash"), {}), 1);
    const fs::path file = fs::directory_iterator(dir / "crash")->path();
    EXPECT_THAT(file.filename().string(), HasSubstr(c.in_file_name));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
    const std::string text = file_text(file), number = std::to_string(c.signal_number);
    EXPECT_THAT(text,
                testing::ContainsRegex("^signal recv:" + number +
                                       "\nstack_addr=0x[0-9a-f]+ \nstack_addr_start=0x[0-9a-f]+ \n"
                                       "stack dump: \n([0-9a-f]{8}[ \n]){4}"));
    EXPECT_THAT(text, testing::ContainsRegex("\nstack dump End\ndump text section \n[^\n]* r-xp "));
    EXPECT_THAT(text, HasSubstr(c.in_file));
    // The listed mappings must not include those of the C++ library.
    EXPECT_EQ(text.find("stdc++"), text.npos);
    // In this case standard output is the full pipe, so the console file has none of the closing
    // words. The checks on the dump file above still apply.
    if (c.ends_by == SIGALRM) return;
    // The callback writes no line end, so the handler's words follow the number directly.
    EXPECT_THAT(file_text(dir / "console"), HasSubstr("told " + number + "after crash cb"));
    EXPECT_THAT(file_text(dir / "console"), testing::EndsWith("after dump. fsync \n"));
}

INSTANTIATE_TEST_SUITE_P(
    , Crash,
    testing::Values(CASE_S{"NamedThread", in_named_thread, SIGABRT, SIGABRT, "_.._a_b_"},
                    CASE_S{"TwoThreads", in_two_threads, SIGBUS},
                    CASE_S{"LogIsHeld", while_the_log_is_held, SIGFPE},
                    CASE_S{.name = "ManyMappings",
                           .crash = behind_many_mappings,
                           .signal_number = SIGSEGV,
                           .in_file = "c0ffee42"},
                    CASE_S{"FullConsole", with_a_full_console, SIGILL, SIGALRM}));

TEST(CrashFolder, KeepsItsSixteenNewest) {
    const TempDir dir;
    // The space and the semicolon would split the path if it were ever passed to a shell.
    const std::string folder = dir / "a b;c/crash/";
    fs::create_directories(folder);
    // The number in the name is the age in hours: 0 to 15 stay, 16 to 19 go.
    for (int age = 0; age < 20; ++age) {
        put_file(folder + "old " + std::to_string(age), "");
        fs::last_write_time(folder + "old " + std::to_string(age),
                            fs::file_time_type::clock::now() - std::chrono::hours(age));
    }
    init_dump_info(dir / "a b;c");
    for (int age = 0; age < 20; ++age)
        EXPECT_EQ(fs::exists(folder + "old " + std::to_string(age)), age < 16) << age;
    // The folder existed before the init, so its rights must be narrowed and not only set on
    // creation.
    EXPECT_EQ(fs::status(folder).permissions(), fs::perms(0700));
}

}  // namespace

// On a busy disk a real one could outlast the handler's deadline.
extern "C" int fsync(int) {
    return 0;
}
