/*
 * Filters device reports, so that only those with a data point that is watched go on to the rules.
 * The watched points are kept in one map per linkage type and guarded by a mutex.
 * scene_linkage_dp_rept_post_cb takes the reports of this gateway's own devices,
 * scene_linkage_dp_detect_match takes reports as JSON text; both look the device up and pass a
 * report on at most once. scene_linkage_dp_detect_init has to come first, since until then adding,
 * deleting and matching are refused.
 */
#include "scene_linkage/run/dp_detect.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <string>
#include <unordered_map>

#include "lan_cluster/messages/dp_report_sync.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/exe_log.h"
#include "scene_linkage/run/openings.h"
#include "scene_linkage/run/rule_manager.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_value.h"
#include "svc_gw_base/needs.h"

namespace {

struct STATE_S {
    std::atomic<bool> inited = false;
    std::mutex mtx;  // guards the maps
    std::unordered_map<std::string, DP_SET> watched[LINKAGE_RULE_NUM];
};

STATE_S& state() {
    // Never destroyed, so that a thread which still runs at program exit finds the mutex and the
    // maps alive.
    static auto* st = new STATE_S;
    return *st;
}

// The same report, as the filter sees it from either side.
struct REPORT_S {
    std::string_view dev_id;
    std::string_view dps;
    std::string_view node_name;
    int linkage_type;
    bool is_query;
};

// In a cluster the same device id may occur behind two gateways, so the gateway is part of the
// key: "d1" behind "gw2" becomes "d1", a zero byte, "gw2". For other types the key is just "d1".
std::string key_of(std::string_view node_name, std::string_view dev_id, int linkage_type) {
    std::string key(dev_id);
    if (linkage_type == LINKAGE_CLUSTER) key.append(1, '\0').append(node_name);
    return key;
}

bool is_ready(int linkage_type) {
    // The type is checked here because the callers use it as an index into `watched`.
    return state().inited && linkage_type_is_valid(linkage_type);
}

int invalid() {
    PR_ERR("param is invalid.");
    return OPRT_INVALID_PARM;
}

DP_SET watched_dps(const REPORT_S& report) {
    PR_DEBUG("rev id:%s cmd:%s type:%d", uni_printable(report.dev_id).c_str(),
             dps_shown(report.dps).c_str(), report.linkage_type);
    const std::string key = key_of(report.node_name, report.dev_id, report.linkage_type);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto& watched = st.watched[report.linkage_type];
    // Returns a copy, so the lock is free again before the report is parsed and the rules run. The
    // mutex isn't recursive: a rule that added a watch under it would block itself.
    if (const auto found = watched.find(key); found != watched.end()) return found->second;
    lock.unlock();
    PR_DEBUG("no id match");
    scene_linkage_seq_log_cond_detect_print(report.dev_id, report.dps, report.linkage_type,
                                            LINKAGE_ERR_NO_DEVICE);
    return {};
}

// The rules get the whole report; `dpid` only says in the log which point let it through.
int pass_on(const REPORT_S& report, uint8_t dpid) {
    PR_DEBUG("dp %d match", dpid);
    const int ret = scene_linkage_rule_dp_detect(report.dev_id, report.dps, report.node_name,
                                                 report.linkage_type, report.is_query);
    if (ret != 0) PR_ERR("scene_linkage_dp_detect :%d", ret);
    return ret;
}

int drop(const REPORT_S& report) {
    PR_DEBUG("no dp  match");
    scene_linkage_seq_log_cond_detect_print(report.dev_id, report.dps, report.linkage_type,
                                            LINKAGE_ERR_NO_DP);
    // A report that no rule cares about is normal and no error for the caller.
    return 0;
}

}  // namespace

int scene_linkage_dp_detect_init() {
    // The exchange lets just one caller register the callbacks, even if two arrive at once.
    if (state().inited.exchange(true)) {
        PR_DEBUG("already init");
        return 0;
    }
    // Without `want_data` a report that goes to nobody would have no text.
    LOG_CALL(sf_regist_dp_rept_cb({.dp_recv_filter_cb = openings_see_command,
                                   .dp_rept_post_cb = scene_linkage_dp_rept_post_cb,
                                   .want_data = true}));
    return 0;
}

int scene_linkage_dp_add(std::string_view node_name, std::string_view dev_id, uint8_t dpid,
                         int linkage_type) {
    if (!is_ready(linkage_type)) return invalid();
    PR_DEBUG("add id:%s dp:%d type:%d", uni_printable(dev_id).c_str(), dpid, linkage_type);
    const std::lock_guard lock(state().mtx);
    // Creates the entry at the first watch and adds to its set afterwards. Adding a point twice
    // changes nothing.
    state().watched[linkage_type][key_of(node_name, dev_id, linkage_type)].set(dpid);
    return 0;
}

int scene_linkage_dp_del_id(std::string_view node_name, std::string_view dev_id, int linkage_type) {
    if (!is_ready(linkage_type)) return invalid();
    const std::lock_guard lock(state().mtx);
    // Removes the device with all its points, whichever rule had asked for them. A rule that still
    // needs one has to add it again.
    state().watched[linkage_type].erase(key_of(node_name, dev_id, linkage_type));
    return 0;
}

void scene_linkage_dp_watch(std::string_view parent_id, std::string_view dev_id, uint8_t dpid,
                            int linkage_type) {
    const bool is_cluster = linkage_type == LINKAGE_CLUSTER;
    // Without the gateway there is neither a proper key nor anybody to ask for the reports.
    if (is_cluster && parent_id.empty()) return;
    if (const int ret = scene_linkage_dp_add(parent_id, dev_id, dpid, linkage_type); ret != 0)
        PR_ERR("scene_linkage_dp_add:%d", ret);
    if (const int ret = is_cluster ? lan_dp_report_add_subdev(parent_id, dev_id) : 0; ret != 0)
        PR_ERR("lan_dp_report_add_subdev:%d", ret);
}

bool scene_linkage_dp_is_watched(std::string_view dev_id) {
    const std::lock_guard lock(state().mtx);
    const auto names_it = [&](const auto& entry) {
        // Cuts the gateway off a cluster key. A key without a zero byte gives npos, and substr
        // then returns it whole.
        return dev_id == std::string_view(entry.first).substr(0, entry.first.find('\0'));
    };
    return std::ranges::any_of(state().watched, [&](const auto& devices) {
        return std::ranges::any_of(devices, names_it);
    });
}

int scene_linkage_dp_detect_match(std::string_view dev_id, std::string_view dps,
                                  std::string_view node_name, int linkage_type, bool is_query) {
    if (!is_ready(linkage_type)) return OPRT_INVALID_PARM;
    const REPORT_S report = {dev_id, dps, node_name, linkage_type, is_query};
    const DP_SET watched = watched_dps(report);
    // Spares the parsing for devices that no rule watches.
    if (watched.none()) return 0;

    // The text is a view that need not end with a zero, so its length has to be given.
    const JSON_PTR root(cJSON_ParseWithLength(dps.data(), dps.size()));
    if (!cJSON_IsObject(root.get())) {
        PR_ERR("ty_cJSON_Parse error id:%s dp_cmd:%s", uni_printable(dev_id).c_str(),
               dps_shown(dps).c_str());
        return OPRT_BAD_JSON;
    }
    // Stops at the first watched point, because the whole report goes on. With 4 and 5 both
    // watched and both reported, going on would show the rules the same report twice.
    for (const cJSON* dp = root->child; dp; dp = dp->next)
        if (const uint8_t dpid = dp_id_parse(dp->string); watched[dpid])
            return pass_on(report, dpid);
    return drop(report);
}

int scene_linkage_dp_rept_post_cb(int, const SF_DP_REPT_S& report) {
    if (report.type == T_RAW_REPT || report.data.empty()) return 0;
    // The gateway's own reports name no device, but its rules do.
    const DEV_IF_PTR dev = rori_iot_get_dev_if(report.dev_id);
    if (!dev) {
        PR_ERR("devid:%s dp desc is null", uni_printable(report.dev_id).c_str());
        return 0;
    }
    // Holds views into `dev` and `report`, so `dev` has to stay in scope until the rules are done.
    // The id comes from `dev` because the one in the report may be empty.
    const REPORT_S seen = {dev->id, report.data, {}, LINKAGE_OWN, report.form != 0};
    const DP_SET watched = watched_dps(seen);
    if (watched.none()) return 0;
    for (const OBJ_DP_S& dp : std::span(report.dps, report.cnt)) {
        if (!watched[dp.dpid]) continue;
        (void)pass_on(seen, dp.dpid);  // logged, and no failure of the report
        return 0;
    }
    return drop(seen);
}
