// A gateway or a device takes another one's place. cloud_replacement.cpp leads the way.
#include "tools/cloud/cloud_answers.h"

namespace {

CLOUD_ANSWER_S source_of(const CLOUD_HOME_S& home, const std::string& owner,
                         const CLOUD_CALL_S& call) {
    const std::string source = cloud_archive_source(home, owner, call.url);
    return source.empty() ? cloud_failure("PARAM_INVALID") : CLOUD_ANSWER_S{'{' + source + '}', ""};
}

CLOUD_ANSWER_S on_backup_path(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const auto former = home.replaces.find(gw.dev_id);
    return source_of(home, former == home.replaces.end() ? gw.dev_id : former->second, call);
}

CLOUD_ANSWER_S on_archive_path(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S& call) {
    return source_of(home, json_string(call.body, "devId"), call);
}

// Groups belong to their devices, and move with them.
CLOUD_ANSWER_S on_inited(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const auto former = home.replaces.find(gw.dev_id);
    if (former != home.replaces.end() && cloud_transfer_status(call.body) == CLOUD_INSTALLED) {
        for (auto& [id, device] : home.devices)
            if (device.gw == former->second && id != former->second) device.gw = gw.dev_id;
        for (auto& [id, rule] : home.rules) {
            if (rule.gw != former->second) continue;
            rule.gw = gw.dev_id;
            rule.code.clear();
        }
    }
    return cloud_says_true(home, gw, call);
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.transfer.gw.filepath.get", on_backup_path},
    {"rori.device.transfer.gw.inited", on_inited},
    {"rori.device.recover.status.report", cloud_says_true},
    {"rori.device.transfer.replace.mac.result.report", cloud_says_true},
    {"rori.device.transfer.sub.dev.filepath.get", on_archive_path},
    {"rori.device.transfer.sub.device.report", cloud_says_true},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_REPLACEMENT = {.apis = APIS};

std::string cloud_archive_source(const CLOUD_HOME_S& home, const std::string& owner,
                                 const std::string& url) {
    const auto archive = home.archives.find(owner);
    if (archive == home.archives.end()) return "";
    return R"("url":)" + json_quoted(url + "/files/" + archive->second.file) +
           R"(,"encryption":{"key":)" + json_quoted(archive->second.key) + '}';
}

int cloud_transfer_status(const cJSON* report) {
    const JSON_PTR message = json_parse_whole(json_string(report, "message"));
    const bool is_good = cJSON_IsTrue(cJSON_GetObjectItem(message.get(), "success"));
    return is_good ? json_int(report, "transferStatus") : 0;
}
