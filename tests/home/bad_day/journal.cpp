#include "tests/home/bad_day/journal.h"

#include "runtime/plat_clock.h"

namespace {

constexpr size_t MAX_LINES = 300;
constexpr int64_t SECOND_MS = 1000;

}  // namespace

void Journal::add(const std::string& line) {
    const int64_t now_ms = plat_now_ms();
    if (lines_.empty()) told_ms_ = now_ms;
    if (const int64_t passed_s = (now_ms - told_ms_) / SECOND_MS; passed_s > 0) {
        lines_.push_back("wait " + std::to_string(passed_s));
        told_ms_ += passed_s * SECOND_MS;
    }
    lines_.push_back(line);
    while (lines_.size() > MAX_LINES) lines_.pop_front();
}

std::string Journal::text() const {
    std::string text;
    for (const std::string& line : lines_) text += line + '\n';
    return text;
}
