#include "tools/cloud/cloud_lines.h"

#include <sys/time.h>

#include <array>
#include <cstdio>
#include <ctime>

std::string cloud_line(const char* word, const std::string& text) {
    timeval now = {};
    gettimeofday(&now, nullptr);
    tm local = {};
    localtime_r(&now.tv_sec, &local);
    std::array<char, 64> head;
    snprintf(head.data(), head.size(), "%02d:%02d:%02d.%03d  %-8s ", local.tm_hour, local.tm_min,
             local.tm_sec, static_cast<int>(now.tv_usec / 1000), word);
    return head.data() + text;
}

std::string cloud_short_name(const CLOUD_HOME_S& home, const std::string& id) {
    for (const char* name : {"gw", "panel"})
        if (const auto* gw = cloud_find_named(home, name);
            gw && (id == gw->dev_id || id == gw->uuid))
            return name;
    return id;
}

std::string cloud_dps_text(const cJSON* dps) {
    if (!cJSON_IsObject(dps)) return json_text(dps);
    std::string text;
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, dps) {
        text += (text.empty() ? "" : ", ") + std::string(dp->string) + " = " + json_text(dp);
    }
    return text;
}
