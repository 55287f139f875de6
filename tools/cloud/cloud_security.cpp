// What the user does with home security in the app.
#include <cstdio>

#include "tools/cloud/cloud_state.h"

namespace {

constexpr int SECURITY_COMMAND = 701;
constexpr char USER[] = R"("uid":"user1")";

// A gateway drops a command whose sid is not newer than the last one.
std::string user_and_sid(CLOUD_STATE_S& st) {
    char sid[32];
    std::snprintf(sid, sizeof sid, "c%u%04u", unsigned(cloud_time(st)),
                  unsigned(cloud_next_serial(st) % 10000));
    return USER + (R"(,"sid":)" + json_quoted(sid));
}

}  // namespace

std::string StandInCloud::security(const std::string& type, const std::string& members,
                                   std::string* line) {
    const std::string tid = 't' + std::to_string(cloud_next_serial(*st_));
    const std::string data = R"({"type":)" + json_quoted(type) + R"(,"tid":)" + json_quoted(tid) +
                             (members.empty() ? "" : ",") + members + '}';
    return send("gw", SECURITY_COMMAND, data, "", line) == 0 ? tid : "";
}

std::string StandInCloud::arm(int delay_s, std::string* line) {
    const std::string delays = R"({"1":{"enable":)" + std::to_string(delay_s) + "}}";
    {
        const std::lock_guard lock(st_->mtx);
        st_->home.delay_times = delays;
    }
    if (cloud_save(*st_) != 0 || security("DELAY_TIMES", R"("delayTimes":)" + delays).empty())
        return "";
    return security("MODE", R"("value":"1",)" + user_and_sid(*st_), line);
}

std::string StandInCloud::disarm(std::string* line) {
    return security("MODE", R"("value":"0",)" + user_and_sid(*st_), line);
}

std::string StandInCloud::alarm(int delay_s, std::string* line) {
    return security("ENTER_ALARM",
                    R"("isSync":"1","info":["app"],"enterTime":)" +
                        std::to_string(now_s() + delay_s) + ',' + user_and_sid(*st_),
                    line);
}

std::string StandInCloud::alarm_off(std::string* line) {
    return security("CANCEL_ALARM", USER, line);
}
