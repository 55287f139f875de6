// The port's services that need no network.
#include <crypt.h>
#include <gmock/gmock.h>
#include <pwd.h>

#include "panel_port/tkl_cmd.h"
#include "panel_port/tkl_file.h"
#include "panel_port/tkl_log_backend.h"
#include "panel_port/tkl_passwd.h"
#include "panel_port/tkl_queue.h"
#include "panel_port/tkl_system.h"
#include "panel_port/tkl_tar.h"
#include "runtime/bytes.h"
#include "storage/store_file.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::MatchesRegex;
using WORDS = std::vector<std::string>;

TEST(Command, GetsAllItsWordsAndIsReadToItsEnd) {
    std::string words, output;
    for (int i = 0; i < 40; ++i) words += " w" + std::to_string(i);
    EXPECT_EQ(tkl_cmd_run("/bin/echo $HOME;" + words, &output), 0);
    EXPECT_EQ(output, "$HOME;" + words + '\n');

    EXPECT_EQ(tkl_cmd_run("/usr/bin/seq 100000", &output), 0);
    EXPECT_TRUE(output.ends_with("\n99999\n100000\n"));
    EXPECT_EQ(tkl_cmd_run("/usr/bin/seq 100000", &output, 5), 0);  // no SIGPIPE
    EXPECT_EQ(output, "1\n2\n3");

    for (const char* failing : {"true", "/bin/false", "/bin/none", "/bin"})
        EXPECT_EQ(tkl_cmd_run(failing), -1) << failing;
    EXPECT_EQ(tkl_cmd_run(" "), -2);
    EXPECT_EQ(tkl_cmd_run("/bin/echo " + std::string(1014, 'x')), -2);
}

TEST(Command, RunsInAShellWithNoneOfOurFiles) {
    const TempDir dir;
    ASSERT_EQ(dup2(STDOUT_FILENO, 77), 77);
    std::string output;
    EXPECT_EQ(tkl_cmd_run_shell("test -e /proc/self/fd/77 || echo closed; exit 3", &output), 0);
    EXPECT_EQ(output, "closed\n");

    FILE* stream = __popen("cat >" + dir / "got" + "; exit 3", "w");
    ASSERT_TRUE(stream);
    std::fputs("text", stream);
    const int status = __popen_close(stream);
    EXPECT_EQ(WEXITSTATUS(status), 3);
    EXPECT_EQ(file_text(dir / "got"), "text");
    EXPECT_FALSE(__popen("true", "rw"));
    EXPECT_EQ(__popen_close(stdout), -1);
}

TEST(Tar, TakesEveryPathForAPath) {
    const TempDir dir;
    fs::current_path(dir.path());
    const WORDS paths = {"a b", "-C", "--exclude=a b"};
    for (const std::string& path : paths) put_file(path, "in " + path);
    fs::create_directory("-o ut");
    ASSERT_EQ(tkl_tar_pack("-the archive", paths), 0);
    ASSERT_EQ(tkl_tar_unpack("-the archive", "-o ut"), 0);
    for (const std::string& path : paths) EXPECT_EQ(file_text("-o ut/" + path), "in " + path);

    EXPECT_EQ(tkl_tar_pack("other", WORDS{"none"}), -1);
    EXPECT_EQ(tkl_tar_pack("other", {}), -2);
    EXPECT_EQ(tkl_tar_unpack("none"), -1);
}

TEST(File, IsWrittenInPlaceAndNeverMade) {
    const TempDir dir;
    EXPECT_EQ(tkl_file_write(dir / "f", bytes_of("ab")), -2);
    EXPECT_EQ(tkl_file_exists_check(dir / "f"), 0);
    put_file(dir / "f", "1234");
    EXPECT_EQ(tkl_file_write(dir / "f", bytes_of("ab")), 2);
    std::array<uint8_t, 3> read;
    EXPECT_EQ(tkl_file_read(dir / "f", read), 3);
    EXPECT_EQ(text_of(read), "ab3");
    EXPECT_EQ(tkl_file_read(dir.path(), read), -1);
}

class Shadow : public testing::Test {
protected:
    void SetUp() override {
        for (int i = 0; i < 150; ++i)
            (i < 120 ? before_ : after_) += 'x' + user_ + std::to_string(i) + ":*:19000:0:9:7:::\n";
        before_ += user_ + ':';
        after_ = ":19000::::::\n" + after_;
        put_file(path_, old_text());
        fs::permissions(path_, fs::perms(0640));
    }
    std::string old_text() const { return before_ + "old" + after_; }
    // Empty when anything else has changed.
    std::string stored_hash() const {
        const std::string text = file_text(path_);
        if (!text.starts_with(before_) || !text.ends_with(after_)) return "";
        return text.substr(before_.size(), text.size() - before_.size() - after_.size());
    }
    static bool opens(const std::string& hash) { return hash == crypt("secret", hash.c_str()); }

    const TempDir dir_;
    const std::string path_ = dir_ / "shadow";
    const std::string user_ = getpwuid(getuid())->pw_name;
    std::string before_, after_;
};

TEST_F(Shadow, GetsANewHashAndKeepsAllElse) {
    const char* forms[] = {"[./0-9A-Za-z]{13}", R"(\$1\$[^$]{8}\$.*)", R"(\$5\$[^$]{16}\$.*)",
                           R"(\$6\$[^$]{16}\$.*)"};
    for (int type = 0; type < 4; ++type) {
        ASSERT_EQ(tkl_passwd_update_in(path_, type, user_, "secret"), 0);
        EXPECT_THAT(stored_hash(), MatchesRegex(forms[type]));
        EXPECT_TRUE(opens(stored_hash()));
    }
    EXPECT_EQ(fs::status(path_).permissions(), fs::perms(0640));

    const std::string hash = stored_hash();
    for (const std::string& nobody : {std::string("x"), user_ + ':' + hash, std::string()})
        EXPECT_EQ(tkl_passwd_update_in(path_, 3, nobody, "secret"), -1) << nobody;
    EXPECT_EQ(tkl_passwd_update_in(path_, 3, user_, std::string(600, 'x')), -1);  // crypt refuses
    EXPECT_EQ(stored_hash(), hash);
    ASSERT_EQ(tkl_passwd_update_in(path_, 3, user_, "secret"), 0);
    EXPECT_NE(stored_hash(), hash);  // another salt
}

TEST_F(Shadow, IsWholeAfterACutAtEveryWrite) {
    store_fault_set(0, STORE_FAULT_E::fail);
    ASSERT_EQ(tkl_passwd_update_in(path_, 1, user_, "secret"), 0);
    const int writes = store_fault_count();
    ASSERT_GE(writes, 4);
    for (int nth = 1; nth <= writes; ++nth) {
        put_file(path_, old_text());
        const auto cut = [&] {
            store_fault_set(nth, STORE_FAULT_E::exit);
            tkl_passwd_update_in(path_, 1, user_, "secret");
        };
        EXPECT_EXIT(cut(), testing::ExitedWithCode(STORE_FAULT_EXIT), "");
        EXPECT_TRUE(stored_hash() == "old" || opens(stored_hash())) << nth;
    }
}

TEST(PortLog, GoesWhereItWasOpenedFor) {
    const TempDir dir;
    testing::internal::CaptureStderr();
    tkl_log_backend_write(TKL_LOG_WARNING, "m", "dropped");
    tkl_log_backend_write(TKL_LOG_ERROR, "m", "shown %d", 1);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "shown 1");

    tkl_log_backend_close();
    EXPECT_EQ(tkl_log_backend_open(TKL_LOG_FILE, TKL_LOG_INFO), -1);
    ASSERT_EQ(tkl_log_backend_open(0x10100, TKL_LOG_INFO, dir / "log"), 0);
    EXPECT_EQ(tkl_log_backend_open(TKL_LOG_CONSOLE, TKL_LOG_DEBUG), 0);  // changes nothing
    WORDS told;
    tkl_log_backend_set_cb([&](int, std::string_view text) { told.emplace_back(text); });
    tkl_log_backend_write(TKL_LOG_INFO, "m", "%s", "kept");
    tkl_log_backend_write(TKL_LOG_DEBUG, "m", "dropped");
    EXPECT_THAT(told, ElementsAre("kept"));
    EXPECT_THAT(file_text(dir / "log"), MatchesRegex("[-0-9]{10} [:0-9]{8} m INFO: kept\n"));
}

TEST(Queue, HandsOverInOrderAndWaitsAsLongAsAsked) {
    clock_stop();
    TKL_QUEUE_HANDLE queue;
    EXPECT_EQ(tkl_queue_create_init(queue, 1, 0), -2);
    ASSERT_EQ(tkl_queue_create_init(queue, 1, 2), 0);
    std::array<uint8_t, 1> got;
    EXPECT_EQ(tkl_queue_fetch(queue, got, 0), OPRT_QUEUE_RECV_FAILED);

    std::jthread writer([&] {
        for (uint8_t i = 0; i < 102; ++i)
            EXPECT_EQ(tkl_queue_post(queue, {&i, 1}, TKL_QUEUE_WAIT_FOREVER), 0);
    });
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(tkl_queue_fetch(queue, got, 1000), 0);
        EXPECT_EQ(got[0], i);
    }
    writer.join();

    const uint64_t begin = tkl_system_get_millisecond();
    std::atomic<int> result = 1;
    writer = std::jthread([&] { result = tkl_queue_post(queue, got, 1500); });
    ASSERT_TRUE(clock_pass_until([&] { return result != 1; }, 100));
    EXPECT_EQ(result, OPRT_QUEUE_SEND_FAILED);
    EXPECT_GE(tkl_system_get_millisecond() - begin, 1500u);
}

TEST(Processors, AreFoundByNameAndCountBeyond32Bits) {
    const std::string before =
        "cpu  4294967200 0 0 9000000000 0 0 0 5\ncpu0 10 0 0 10 0 0 0\n"
        "cpu2 0 0 0 0 0 0 0\ncpu3 5 0 0 5 0 0 0\nintr 1\n";
    const std::string after =
        "cpu  4294967500 0 0 9000000700 0 0 0 9\ncpu0 10 0 0 110 0 0 0\n"
        "cpu2 10 10 10 25 15 15 15\ncpu3 5 0 0 5 0 0 0\nintr 1\n";
    std::vector<uint32_t> usage;
    ASSERT_EQ(cpu_usage_between(before, after, 4, usage), 0);
    EXPECT_THAT(usage, ElementsAre(0, 0, 75, 0, 30));
    EXPECT_EQ(cpu_usage_between(before, "cpu 1 2", 4, usage), -1);

    clock_set_rate(CLOCK_FAST);
    ASSERT_EQ(tkl_system_get_cpu_info(usage), 0);
    EXPECT_EQ(std::ssize(usage), sysconf(_SC_NPROCESSORS_CONF) + 1);
}

}  // namespace
