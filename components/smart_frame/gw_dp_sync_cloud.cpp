#include "smart_frame/gw_dp_sync_cloud.h"

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_value.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

constexpr uint32_t CLOUD_TRIES = 3;

constexpr int64_t DIRECT_MS = 20'000;   // devices are asked so long after the cloud
constexpr int64_t SETTLE_MS = 120'000;  // after the start they are left alone
constexpr uint32_t DIRECT_PAUSE_S = 2;  // between two of them

struct ENTRY_S {
    DP_SYNC_IDS dps;
    uint32_t queries = 0;   // to the cloud
    bool in_query = false;  // the last one
    bool asked = false;     // the device itself was
    bool fill = false;      // with all else that the cloud knows; asked for once
};

struct STATE_S {
    // Made by the init:
    std::optional<QueueTimer> cloud_trigger;
    std::optional<QueueTimer> direct_trigger;
    GW_THRD_TEMP_HDL direct_jobs;
    int64_t start_ms = 0;

    std::mutex mtx;  // guards everything below
    // By device id, the gateway itself under "".
    std::map<std::string, ENTRY_S, std::less<>> entries;
    bool cloud_waits = false;  // a request is in the queue or under way
    bool direct_busy = false;  // devices are being asked, one after the other
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- asking the devices themselves

bool is_to_ask(const std::pair<const std::string, ENTRY_S>& item) {
    return !item.second.asked && !item.second.dps.empty();
}

std::optional<SF_DP_QUERY_S> next_direct(STATE_S& st) {
    SF_DP_QUERY_S query;
    {
        const std::lock_guard lock(st.mtx);
        const auto next = std::ranges::find_if(st.entries, is_to_ask);
        if (next == st.entries.end()) {
            st.direct_busy = false;
            return std::nullopt;
        }
        next->second.asked = true;
        query.cid = next->first;
        query.dpid = next->second.dps;
    }
    if (query.cid.empty()) query.cid = get_gw_dev_id();
    return query;
}

void ask_devices() {
    STATE_S& st = state();
    const auto query = next_direct(st);
    if (!query) return;
    PR_DEBUG("query cid:%s", query->cid.c_str());
    if (const auto gw = get_gw_cntl(); gw->cbs.dp_query_cb) gw->cbs.dp_query_cb(*query);

    const int ret = gw_thread_pool_temp_add_delay(st.direct_jobs, ask_devices, DIRECT_PAUSE_S);
    if (ret == 0) return;
    PR_ERR("ret:%d", ret);
    const std::lock_guard lock(st.mtx);
    st.direct_busy = false;
}

void on_direct_trigger() {
    STATE_S& st = state();
    const int64_t settle_ms = st.start_ms + SETTLE_MS - plat_now_ms();
    if (settle_ms > 0) {
        const auto delay_s = static_cast<unsigned long>((settle_ms + 999) / 1000);
        PR_DEBUG("wait for init delay subdev_pro_sync, delay %lu s", delay_s);
        st.direct_trigger->within(int64_t(delay_s) * 1000 + 1000);
        return;
    }
    bool needed;
    {
        const std::lock_guard lock(st.mtx);
        needed = !st.direct_busy && std::ranges::any_of(st.entries, is_to_ask);
        if (needed) st.direct_busy = true;
    }
    if (!needed) {
        PR_DEBUG("NOT need subdev_pro_sync");
        return;
    }
    PR_DEBUG("need subdev_pro_sync");
    const int ret = gw_thread_pool_temp_add(st.direct_jobs, ask_devices);
    if (ret == 0) return;
    PR_ERR("ret:%d", ret);
    const std::lock_guard lock(st.mtx);
    st.direct_busy = false;
}

// --- asking the cloud

void drop_removed_devices(STATE_S& st) {
    std::vector<std::string> ids;
    {
        const std::lock_guard lock(st.mtx);
        for (const auto& [id, entry] : st.entries) ids.push_back(id);
    }
    std::erase_if(ids, [](const std::string& id) { return get_dev_cntl(id) != nullptr; });
    const std::lock_guard lock(st.mtx);
    for (const std::string& id : ids) st.entries.erase(id);
}

// The devices to ask for, as the cloud wants them: an empty text stands for all.
// None: nobody waits.
std::optional<std::string> pick_devices(STATE_S& st) {
    std::vector<std::pair<const std::string, ENTRY_S>*> picked;
    std::string ids;
    {
        const std::lock_guard lock(st.mtx);
        if (st.entries.empty()) return std::nullopt;
        for (auto& item : st.entries) picked.push_back(&item);
        if (!st.entries.contains("")) {
            // Whom the cloud doesn't know must not keep the others waiting.
            // Nor must whom a rule waits for stand behind all sleepers.
            std::ranges::stable_sort(picked, {}, [](auto* item) {
                return std::pair(item->second.queries, item->second.dps.empty());
            });
            picked.resize(std::min(picked.size(), DP_SYNC_DEVICES_MAX));
            for (const auto* item : picked) ids += (ids.empty() ? "" : ",") + item->first;
        }
        for (auto& [id, entry] : st.entries) entry.in_query = false;
        for (auto* item : picked) {
            ++item->second.queries;
            item->second.in_query = true;
        }
    }
    PR_DEBUG("atop_dp_query num %zu ", ids.empty() ? size_t{0} : picked.size());
    return ids;
}

// None when the gateway knows the value already, or has no use for it.
std::optional<OBJ_DP_S> read_unknown(const std::string& dev_id, uint8_t dpid, const cJSON* json) {
    const auto dp = get_dev_dp_cntl(dev_id, dpid);
    if (!dp || dp->dp_desc.type != T_OBJ || dp->pv_stat != PV_NONE) return std::nullopt;
    const DP_PROP_TP_E type = dp->dp_desc.prop_tp;
    if (type > PROP_BITMAP || !dp_json_fits(type, json)) {
        PR_ERR("dp prop_tp [%d] js_dp_vaue->type [%d] invalid", type, json ? json->type : 0);
        return std::nullopt;
    }
    OBJ_DP_S value;
    if (dp_value_from_json(*dp->schema, json, value) != 0) {
        PR_ERR("dp enum value[%s] invalid", cJSON_IsString(json) ? json->valuestring : "");
        return std::nullopt;
    }
    PR_DEBUG("dp query rpt dev %s dp %d", dev_id.c_str(), dpid);
    return value;
}

void report(const std::string& dev_id, const std::vector<OBJ_DP_S>& values, bool is_for_rules) {
    if (values.empty()) return;
    SF_DP_REPT_S report;
    report.dev_id = dev_id;
    report.dps = values.data();
    report.cnt = uint32_t(values.size());
    report.form = 1;
    // The device may report just now, and knows better than the cloud. Beside the rules nobody
    // is told: who opened a lock days ago would be news again.
    const int ret = ty_dp_report(
        report,
        {.force = true, .only_unknown = true, .is_repeat = !is_for_rules, .is_told = is_for_rules});
    if (ret != 0) PR_DEBUG("ret:%d", ret);  // the value is in the model all the same
}

void fill_unknown(const std::string& dev_id, const cJSON* properties) {
    constexpr std::string_view MOVEMENT = "pir";
    std::vector<OBJ_DP_S> values;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, properties) {
        const double dpid = json_number(item, "dpId");
        const cJSON* value = cJSON_GetObjectItem(item, "value");
        const bool is_over = cJSON_IsString(value) && value->valuestring == MOVEMENT;
        if (dpid < 1 || dpid > UINT8_MAX || !value || is_over) continue;
        if (auto known = read_unknown(dev_id, uint8_t(dpid), value))
            values.push_back(std::move(*known));
    }
    report(dev_id, values, false);
}

// Null when the cloud has no value.
const cJSON* find_value(const cJSON* properties, uint8_t dpid) {
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, properties) {
        const cJSON* id = cJSON_GetObjectItem(item, "dpId");
        if (!cJSON_IsNumber(id)) {
            PR_ERR("ty_cJSON_Parse field dpId error");
            return nullptr;
        }
        if (id->valuedouble == dpid) return cJSON_GetObjectItem(item, "value");
    }
    return nullptr;
}

ENTRY_S wanted_of(STATE_S& st, const std::string& dev_id) {
    const std::lock_guard lock(st.mtx);
    const auto it = st.entries.find(dev_id);
    return it == st.entries.end() ? ENTRY_S() : it->second;
}

// What was asked for meanwhile stays.
bool remove_answered(STATE_S& st, const std::string& dev_id, const DP_SYNC_IDS& answered) {
    const std::lock_guard lock(st.mtx);
    const auto it = st.entries.find(dev_id);
    if (it == st.entries.end()) return false;
    std::erase_if(it->second.dps, [&](uint8_t dpid) {
        return std::ranges::find(answered, dpid) != answered.end();
    });
    if (it->second.dps.empty())
        st.entries.erase(it);
    else
        it->second = {.dps = std::move(it->second.dps), .asked = it->second.asked};
    return true;
}

// Whether it answered for any device.
bool take_answer(STATE_S& st, const cJSON* answer) {
    if (!cJSON_IsArray(answer)) {
        PR_ERR("atop_dp_query js type error");
        return false;
    }
    bool any = false;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, answer) {
        const cJSON* properties = cJSON_GetObjectItem(item, "property");
        if (!cJSON_IsArray(properties)) {
            PR_ERR("ty_cJSON_Parse field error");
            break;
        }
        std::string dev_id = json_string(item, "nodeId");
        if (gw_is_self_dev_id(dev_id)) dev_id.clear();
        const ENTRY_S wanted = wanted_of(st, dev_id);
        for (const uint8_t dpid : wanted.dps) {
            const cJSON* value = find_value(properties, dpid);
            const auto known = value ? read_unknown(dev_id, dpid, value) : std::nullopt;
            // A device's answer "alarm" runs rules. Here the smoke may have gone since.
            if (known) report(dev_id, {*known}, json_text(value) != R"("alarm")");
        }
        if (wanted.fill) fill_unknown(dev_id, properties);
        any |= remove_answered(st, dev_id, wanted.dps);
    }
    return any;
}

// Also of devices that the cloud has said nothing about. Those of a query that failed wait on.
void end_fills(STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    for (auto& [id, entry] : st.entries)
        if (entry.in_query) entry.fill = false;
    std::erase_if(st.entries,
                  [](const auto& item) { return !item.second.fill && item.second.dps.empty(); });
}

bool has_new_entries(STATE_S& st) {
    const std::lock_guard lock(st.mtx);
    return std::ranges::any_of(st.entries,
                               [](const auto& item) { return item.second.queries == 0; });
}

void end_request(STATE_S& st, int64_t next_ms) {
    {
        const std::lock_guard lock(st.mtx);
        st.cloud_waits = false;
        if (st.entries.empty()) return;
    }
    st.cloud_trigger->within(next_ms);
}

int ask_cloud(uint32_t attempt) {
    STATE_S& st = state();
    st.direct_trigger->within(DIRECT_MS);
    drop_removed_devices(st);
    const auto ids = pick_devices(st);
    if (!ids) {
        end_request(st, DP_SYNC_SOON_MS);
        return OPRT_OK;
    }
    const JSON_PTR body(cJSON_CreateObject());
    cJSON_AddStringToObject(body.get(), "nodeIds", ids->c_str());
    JSON_PTR answer;
    const int ret = iot_httpc_common_post_simple("thing.shadow.properties.get", "1.0",
                                                 json_text(body), {}, &answer);
    if (ret != 0) {
        PR_ERR("__http_linkage_dp_sync %d", ret);
        if (attempt >= CLOUD_TRIES) end_request(st, DP_SYNC_LATER_MS);
        return ret;
    }
    const bool useful = take_answer(st, answer.get());
    end_fills(st);
    end_request(st, useful || has_new_entries(st) ? DP_SYNC_SOON_MS : DP_SYNC_LATER_MS);
    return OPRT_OK;
}

void on_cloud_trigger() {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (std::exchange(st.cloud_waits, true)) return;  // its end looks for more
    }
    st.direct_trigger->within(DIRECT_MS);
    const int ret = gw_reli_http_report_data(ask_cloud, CLOUD_TRIES);
    if (ret == 0) return;
    PR_ERR("ret:%d", ret);
    end_request(st, DP_SYNC_LATER_MS);
}

}  // namespace

int gw_dp_sync_cloud_init(GW_THRD_POOL_HDL pool) {
    STATE_S& st = state();
    st.start_ms = plat_now_ms();
    st.cloud_trigger.emplace(pool, on_cloud_trigger);
    st.direct_trigger.emplace(pool, on_direct_trigger);
    return gw_thread_pool_temp_get(st.direct_jobs);
}

int gw_dp_sync_cloud_add(std::string_view dev_id, uint8_t dpid) {
    STATE_S& st = state();
    const std::string key(gw_is_self_dev_id(dev_id) ? "" : dev_id);
    bool added;
    {
        const std::lock_guard lock(st.mtx);
        ENTRY_S& entry = st.entries[key];
        const size_t before = entry.dps.size();
        added = dp_sync_ids_add(entry.dps, dpid);
        if (entry.dps.size() != before)  // asked anew
            entry = {.dps = std::move(entry.dps), .fill = entry.fill};
    }
    if (!added) PR_WARN("dev_id %.*s dp is too many", int(dev_id.size()), dev_id.data());
    st.cloud_trigger->within(DP_SYNC_SOON_MS);
    st.direct_trigger->within(DIRECT_MS);
    return added ? OPRT_OK : OPRT_COM_ERROR;
}

void gw_dp_sync_cloud_fill(std::string_view dev_id) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        st.entries[std::string(dev_id)].fill = true;
    }
    st.cloud_trigger->within(DP_SYNC_SOON_MS);
}
