// What the user does with rules in the app.
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_state.h"

namespace {

constexpr int NOTICE_CHANGED = 0;
constexpr int NOTICE_DELETED = 1;

int notify(StandInCloud& cloud, int notice, const std::string& id, const CLOUD_RULE_S& rule) {
    return cloud.send(rule.gw, CLOUD_RULE_NOTICE,
                      R"({"noticeType":)" + std::to_string(notice) + R"(,"linkageType":)" +
                          std::to_string(rule.linkage_type) + R"(,"ruleId":)" + json_quoted(id) +
                          '}');
}

}  // namespace

int StandInCloud::put_rule(std::string_view json, const CLOUD_RULE_OPTIONS_S& options) {
    const JSON_PTR tree = json_parse_whole(json);
    const std::string id = json_string(tree.get(), "id");
    CLOUD_RULE_S rule = {device_id(options.gateway), options.linkage_type};
    if (id.empty() || rule.gw.empty()) return -2;
    CLOUD_STATE_S& st = *st_;
    {
        const std::lock_guard lock(st.mtx);
        cloud_rule_keep(st.home, tree.get(), rule, cloud_time(st));
    }
    const int ret = cloud_save(st);
    return ret != 0 || !options.tell ? ret : notify(*this, NOTICE_CHANGED, id, rule);
}

int StandInCloud::remove_rule(const std::string& id, bool tell) {
    std::unique_lock lock(st_->mtx);
    const auto removed = st_->home.rules.extract(id);
    lock.unlock();
    if (!removed) return -2;
    const int ret = cloud_save(*st_);
    return ret != 0 || !tell ? ret : notify(*this, NOTICE_DELETED, id, removed.mapped());
}

int StandInCloud::run_rule(const std::string& id) {
    const auto rules = home().rules;
    if (!rules.contains(id)) return -2;
    return send(rules.at(id).gw, CLOUD_RULE_RUN, R"({"sceneId":)" + json_quoted(id) + '}');
}

std::string StandInCloud::wait_takeover(const std::string& id, int timeout_ms) {
    std::string code;
    std::unique_lock lock(st_->mtx);
    st_->changed.wait_for(lock, std::chrono::milliseconds(timeout_ms), [&] {
        const auto found = st_->home.rules.find(id);
        if (found != st_->home.rules.end()) code = found->second.code;
        return !code.empty();
    });
    return code;
}
