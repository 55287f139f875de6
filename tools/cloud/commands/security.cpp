// Arming the home, and its alarm.
#include <algorithm>
#include <type_traits>

#include "tools/cloud/cloud_commands.h"
#include "tools/cloud/cloud_lines.h"

namespace {

constexpr int DELAY_MAX_S = 3600;

std::string mode_words(const cJSON* data) {
    if (json_int(data, "countdown") > 0) return "";  // its countdown says so
    return json_string(data, "state") == "0" ? "disarmed" : "armed";
}

std::string countdown_words(const cJSON* data, const char* until) {
    const int left_s = json_int(data, "value");
    return left_s > 0 ? std::to_string(left_s) + " s until the home is " + until : "";
}

std::string query_words(const cJSON* data) {
    const int to_leave_s = json_int(data, "enableCountdown");
    const int to_alarm_s = json_int(data, "alarmCountdown");
    return mode_words(data) +
           (to_leave_s > 0 ? ", " + std::to_string(to_leave_s) + " s to leave" : "") +
           (to_alarm_s > 0 ? ", alarm in " + std::to_string(to_alarm_s) + " s" : "");
}

std::string cause_words(const cJSON* data) {
    const cJSON* by = cJSON_GetArrayItem(cJSON_GetObjectItem(data, "alarmInfo"), 0);
    return "alarm" + (cJSON_IsString(by) ? std::string(", by ") + by->valuestring : "");
}

// What a person wants to know of each report; empty: nothing.
constexpr struct {
    std::string_view type;
    std::string (*words)(const cJSON* data);
} REPORTS[] = {
    {"STATE_REPORT", mode_words},
    {"STATE_QUERY", query_words},
    {"ENABLE_COUNTDOWN", [](const cJSON* data) { return countdown_words(data, "armed"); }},
    {"ALARM_COUNTDOWN", [](const cJSON* data) { return countdown_words(data, "in alarm"); }},
    {"ALARM_CAUSE", cause_words},
    {"ALARM_STATE",
     [](const cJSON* data) {
         return std::string(json_string(data, "state") == "0" ? "the alarm is off" : "alarm");
     }},
};

std::string words_of(const cJSON* data) {
    const std::string type = json_string(data, "type");
    const auto* row =
        std::ranges::find(REPORTS, type, &std::remove_cvref_t<decltype(*REPORTS)>::type);
    return row == std::end(REPORTS) ? json_text(data) : row->words(data);
}

// Sends a command, and shows what follows its acknowledgement, up to a report with that text.
void exchange(StandInCloud& cloud, std::ostream& out, std::string_view last, int delay_s,
              const std::function<std::string(std::string* line)>& send) {
    command_device(cloud.home(), "gw");
    command_needs_cloud(cloud);
    std::string line;
    const std::string tid = send(&line);
    if (tid.empty()) command_fail("not sent");
    out << line << std::endl;

    const int wait_ms = CLOUD_WAIT_MS + delay_s * 1000;
    bool acknowledged = false;
    while (const JSON_PTR message = cloud.wait_message("gw", CLOUD_SECURITY_REPORT, wait_ms)) {
        cJSON* data = cJSON_GetObjectItem(message.get(), "data");
        if (!acknowledged) {
            acknowledged = json_string(data, "tid") == tid;
            continue;
        }
        if (const std::string words = words_of(data); !words.empty())
            out << cloud_line("answer", words) << std::endl;
        if (json_text(data).find(last) != std::string::npos) return;
    }
    command_fail("no answer");
}

constexpr char MODE_DONE[] = R"("stage":"done")";

void do_arm(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const int delay_s = int(command_number(args[0], "SECONDS", 0, DELAY_MAX_S));
    exchange(cloud, out, MODE_DONE, delay_s, [&](auto* line) { return cloud.arm(delay_s, line); });
}

void do_disarm(StandInCloud& cloud, const WORDS&, std::ostream& out) {
    exchange(cloud, out, MODE_DONE, 0, [&](auto* line) { return cloud.disarm(line); });
}

void do_query(StandInCloud& cloud, const WORDS&, std::ostream& out) {
    exchange(cloud, out, "STATE_QUERY", 0,
             [&](auto* line) { return cloud.security("STATE_QUERY", "", line); });
}

void do_alarm(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const int delay_s = int(command_number(args[0], "SECONDS", 0, DELAY_MAX_S));
    exchange(cloud, out, "ALARM_CAUSE", delay_s,
             [&](auto* line) { return cloud.alarm(delay_s, line); });
}

void do_alarm_off(StandInCloud& cloud, const WORDS&, std::ostream& out) {
    exchange(cloud, out, "ALARM_STATE", 0, [&](auto* line) { return cloud.alarm_off(line); });
}

}  // namespace

TOPIC_S cloud_security_commands(StandInCloud& cloud) {
    return {
        "security: arming, and the alarm",
        {
            {"arm", "SECONDS", "arm the home, with this time to leave it", "arm 3",
             command_on(cloud, do_arm)},
            {"disarm", "", "disarm it, which also ends an alarm", "disarm",
             command_on(cloud, do_disarm)},
            {"security", "", "ask for the mode and the countdowns", "security",
             command_on(cloud, do_query)},
            {"alarm", "SECONDS", "raise the alarm after a countdown", "alarm 3",
             command_on(cloud, do_alarm)},
            {"alarm off", "", "end the alarm and stay armed", "alarm off",
             command_on(cloud, do_alarm_off)},
        },
    };
}
