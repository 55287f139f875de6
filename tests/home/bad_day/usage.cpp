#include "tests/home/bad_day/usage.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <sstream>
#include <thread>
#include <utility>

#include "tests/eventually.h"

namespace fs = std::filesystem;

namespace {

// What comes and goes in a program at rest.
constexpr long SPARE_THREADS = 4, SPARE_DESCRIPTORS = 4, SPARE_KB = 4096;

// Some files come only with the first trouble, or while something is owed to a device.
constexpr size_t SPARE_FILES = 12;

// Several times what a round without a trouble brings.
constexpr size_t LOGGED_MOST = 100'000;

// The panel's messages to its screen go the same way, and are no log.
size_t count_logged(const std::string& log, size_t from) {
    size_t bytes = 0;
    for (size_t begin = from, end; begin < log.size(); begin = end + 1) {
        end = std::min(log.find('\n', begin), log.size());
        const std::string_view line(log.data() + begin, end - begin);
        if (line.find(" RORI ") != line.npos) bytes += line.size();
    }
    return bytes;
}

// A gateway that takes another's place ends itself, and is started again. No crash is so.
bool has_crashed(const std::string& log) {
    constexpr std::string_view ENDED = "it ended with ";
    constexpr int SIGNAL_STATUS = 128;
    for (size_t at = 0; (at = log.find(ENDED, at)) != log.npos;)
        if (std::atoi(&log[at += ENDED.size()]) >= SIGNAL_STATUS) return true;
    return false;
}

std::set<std::string> list_files(const std::string& root) {
    std::set<std::string> files;
    for (const char* folder : {"/appconfigs", "/customer", "/rori"}) {
        std::error_code error;  // a file may go meanwhile
        for (fs::recursive_directory_iterator it(root + folder, error), end; it != end && !error;
             it.increment(error))
            files.insert(it->path().string().substr(root.size()));
    }
    return files;
}

}  // namespace

bool is_overloaded(double share) {
    double load = 0;
    return getloadavg(&load, 1) != 1 || load > share * std::thread::hardware_concurrency();
}

void Usage::watch(const std::string& name, const Program& program, const std::string& root) {
    watched_.push_back({name, program, root});
}

void Usage::remember() {
    for (WATCHED_S& one : watched_) {
        one.first = held_by(one);
        one.log_bytes = one.program.log().size();
    }
}

void Usage::expect_same() {
    for (WATCHED_S& one : watched_) {
        HELD_S now;
        EXPECT_TRUE(eventually([&] { return is_back(one, now = held_by(one)); }))
            << text_of(one, now);
        one.most_kb = std::max(one.most_kb, now.resident_kb);

        const std::string log = one.program.log();
        EXPECT_FALSE(has_crashed(log)) << one.name;
        const size_t logged = count_logged(log, std::exchange(one.log_bytes, log.size()));
        one.most_logged = std::max(one.most_logged, logged);
        // Where all is slow, they warn of that again and again.
        const bool is_slow = is_sanitized_ || is_overloaded();
        EXPECT_TRUE(is_slow || logged <= LOGGED_MOST)
            << one.name << " writes without end: " << logged << " bytes";
    }
}

void Usage::expect_no_errors() const {
    // The colour lamps are another maker's: the cloud has no product for them, and the
    // gateway no use for all that they report.
    const auto is_of_a_stranger =
        testing::ContainsRegex("PRODUCT_NOT_EXIST|Http get pid fail|support cluster id: 0x8");
    // On a busy machine a new device reports before the cloud has bound it, and a job
    // outlasts its time on the fast clock.
    const auto is_of_slowness = testing::ContainsRegex(
        "dev_cntl null|json_cycle op_ret:-6|run too long|thread_dump.cpp.* no init");
    // A panel asks for values before it is connected, and for those of a device that has none yet.
    const auto is_of_the_start = testing::ContainsRegex(
        "no net_info_flag file|__lpc_pro_send err:-14|type:64 err -14|try cnt is over|"
        "dev.*Not [fF]ind|"
        "NOT FOUND dp_code|dev_open FAILED: rt -6|rori_hal_net_send,errno|smart/mb/in/.* not find "
        "dev|-v-1 is not found");
    // The smoke sensor tells of its test button too, which its product lacks. The valve sleeps,
    // and can't be asked how it stands.
    const auto is_of_a_sleeper =
        testing::ContainsRegex("dparr.0.:11 not find|usTyDevId :0xd|DevStatusPro_process err:-4");
    const testing::Matcher<std::string> is_normal =
        testing::AnyOf(is_of_a_stranger, is_of_slowness, is_of_the_start, is_of_a_sleeper);
    const bool may_be_late = is_overloaded(0.5);
    for (const WATCHED_S& one : watched_) {
        std::istringstream log(one.program.log());
        for (std::string line; std::getline(log, line);) {
            if (line.find("RORI E]") == line.npos || is_normal.Matches(line)) continue;
            if (may_be_late)
                std::cout << "on a busy machine, " << one.name << ": " << line << '\n';
            else
                ADD_FAILURE() << one.name << ": " << line;
        }
    }
}

std::string Usage::summary() const {
    std::string text;
    for (const WATCHED_S& one : watched_) text += text_of(one, held_by(one)) + '\n';
    return text;
}

Usage::HELD_S Usage::held_by(const WATCHED_S& one) {
    return {usage_of(one.program), list_files(one.root)};
}

std::string Usage::text_of(const WATCHED_S& one, const HELD_S& now) {
    std::ostringstream text;
    text << one.name << ", at first and now: " << one.first.threads << " and " << now.threads
         << " threads, " << one.first.descriptors << " and " << now.descriptors << " descriptors, "
         << one.first.files.size() << " and " << now.files.size() << " files, "
         << one.first.resident_kb << " and " << now.resident_kb << " kB (at most " << one.most_kb
         << "); it has logged " << one.most_logged << " bytes in a round at most";
    for (const std::string& file : now.files)
        if (!one.first.files.contains(file)) text << "\n  new: " << file;
    return text.str();
}

bool Usage::is_back(const WATCHED_S& one, const HELD_S& now) const {
    return now.threads <= one.first.threads + SPARE_THREADS &&
           now.descriptors <= one.first.descriptors + SPARE_DESCRIPTORS &&
           now.files.size() <= one.first.files.size() + SPARE_FILES &&
           (is_sanitized_ || now.resident_kb <= one.first.resident_kb + SPARE_KB);
}
