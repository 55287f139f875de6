// What the user says to a wall panel's voice assistant.
#include <ctime>

#include "tools/cloud/cloud_state.h"

namespace {

constexpr int VOICE_NOTICE = 501;
constexpr int MINUTE_S = 60;
constexpr size_t WEEKDAYS = 7;

// The next minute that is called so, in the zone of this machine; 0: none is.
time_t next_minute(const std::string& time, time_t now) {
    // Starting from the local time of now keeps today's date, because strptime overwrites only the
    // hour and the minute.
    tm local{};
    localtime_r(&now, &local);
    const char* end = strptime(time.c_str(), "%H:%M", &local);
    // The size check refuses "7:30", which strptime itself would take; leftover text such as
    // "07:30x" fails too.
    if (!end || *end || time.size() != 5) return 0;
    local.tm_sec = 0;
    // The running minute still counts as today: at 07:30:40 "07:30" gives 07:30:00 of today, at
    // 07:31:00 that of tomorrow. mktime carries a day past the end of the month into the next one.
    if (mktime(&local) + MINUTE_S <= now) local.tm_mday++;
    return mktime(&local);
}

std::string date_of(time_t time) {
    tm local{};
    char text[16];
    strftime(text, sizeof text, "%Y%m%d", localtime_r(&time, &local));
    return text;
}

}  // namespace

int StandInCloud::clock(const std::string& time, const std::string& loops) {
    const time_t due = next_minute(time, now_s());
    CLOUD_CLOCK_S entry = {device_id("panel"), time, loops, date_of(due)};
    if (entry.panel.empty() || due == 0) return -2;
    if (loops.size() != WEEKDAYS || loops.find_first_not_of("01") != loops.npos) return -2;
    // Without a "1" for a weekday the clock rings once, so it is over when its minute has passed.
    if (loops.find('1') == loops.npos) entry.over_s = due + MINUTE_S;

    std::unique_lock lock(st_->mtx);
    const int number = ++st_->home.clocks_changed;
    st_->home.clocks[number] = entry;
    lock.unlock();

    const std::string id = json_quoted(std::to_string(number));
    const std::string notice =
        R"({"type":"dataChangeRemind","data":{"operation":"add","target":"clock","idList":[)" + id +
        R"(],"detailList":[{"timerId":)" + id + R"(,"time":")" + time + R"(","date":")" +
        entry.date + R"(","loops":")" + loops + "\"}]}}";
    // The panel hears of the clock only after it was saved; an error at one step skips the steps
    // after it.
    int ret = cloud_save(*st_);
    if (ret == 0) ret = send(entry.panel, VOICE_NOTICE, notice);
    return ret == 0 ? send(entry.panel, CLOUD_TIMERS_CHANGED, "{}") : ret;
}
