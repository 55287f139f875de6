// Arming the home, and its alarm.
#include "tools/cloud/cloud_commands.h"
#include "tools/cloud/cloud_lines.h"

namespace {

constexpr int DELAY_MAX_S = 3600;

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
        cJSON_DeleteItemFromObject(data, "devId");
        const std::string text = json_text(data);
        out << cloud_line("answer", text) << std::endl;
        if (text.find(last) != text.npos) return;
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
        "Home security",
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
