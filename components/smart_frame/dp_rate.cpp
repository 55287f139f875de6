/*
 * Counts reports in windows of fixed length and tells whether a rule is used up. The two rules of
 * a DP lie in its device's record under that device's mutex; the one for all DPs lies here under a
 * mutex of its own. A configuration first resets everything and then applies its rules one by one.
 * For a report, dp_rate_held only looks, and the counting functions record it.
 */
#include "smart_frame/dp_rate.h"

#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_value.h"

namespace {

struct STATE_S {
    std::mutex mtx;
    DP_RATE_RULE_S all;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool holds(const DP_RATE_RULE_S& rule, uint32_t posix) {
    // With period 60, limit 200 and a window begun at 1000, the 200th report blocks until 1059,
    // and at 1060 the rule lets go. A clock set back makes the unsigned difference huge, so the
    // window counts as over instead of blocking for long.
    return rule.period != 0 && posix - rule.first_time < rule.period && rule.count >= rule.limit;
}

void count(DP_RATE_RULE_S& rule, uint32_t reports, uint32_t posix) {
    if (rule.period == 0) return;
    // A window begins with the first report after the last one ran out, not at fixed times.
    if (posix - rule.first_time >= rule.period) {
        rule.first_time = posix;
        rule.count = 0;
    }
    rule.count += reports;
}

uint32_t number(const cJSON* rule, const char* key) {
    const cJSON* item = cJSON_GetObjectItem(rule, key);
    // Anything but a positive number becomes 0, which as a period switches the rule off.
    return cJSON_IsNumber(item) && item->valueint > 0 ? uint32_t(item->valueint) : 0;
}

void apply(const cJSON* rule) {
    const DP_RATE_CFG_S cfg = {.btime = number(rule, "btime"),
                               .blimit = number(rule, "blimit"),
                               .time = number(rule, "time"),
                               .limit = number(rule, "limit")};
    const cJSON* dpids = cJSON_GetObjectItem(rule, "dpIds");
    if (!cJSON_IsArray(dpids)) return;
    // An empty list means the rule for all DPs together; a missing one, caught above, means that
    // the rule is ignored.
    if (!dpids->child) return set_all_dp_rate_rule(cfg);
    const cJSON* dpid = nullptr;
    cJSON_ArrayForEach(dpid, dpids) {
        if (const uint8_t id = cJSON_IsString(dpid) ? dp_id_parse(dpid->valuestring) : 0)
            (void)set_dp_rate_rule(id, cfg);  // logs a DP that isn't there; the others count
        else
            PR_ERR("get dpid failed:%s.", cJSON_IsString(dpid) ? dpid->valuestring : "");
    }
}

}  // namespace

// The reset comes first, or DPs that the new configuration leaves out would keep their old rules.
// Its failure doesn't stop the rest, as the rule for all DPs can still be set.
std::string rori_devos_set_rate_rule(const cJSON* config) {
    const cJSON* rate_rule = cJSON_GetObjectItem(config, "rateRule");
    if (!cJSON_IsObject(rate_rule)) return {};
    (void)reset_dp_rate_rule();  // fails when the gateway has no data points of its own
    const cJSON* rule = nullptr;
    cJSON_ArrayForEach(rule, cJSON_GetObjectItem(rate_rule, "rules")) apply(rule);
    return json_string(rate_rule, "ackId");
}

int reset_dp_rate_rule() {
    {
        // This block ends before the device is looked up and locked, so the two mutexes are never
        // held together.
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        st.all = {};
    }
    const auto dev = get_gw_dev_cntl();
    if (!dev) return OPRT_COM_ERROR;
    {
        const std::lock_guard lock(dev->mtx);
        for (DP_CNTL_S& dp : dev->dps) {
            dp.short_rule = DP_SHORT_RULE;
            dp.long_rule = {};
        }
    }
    PR_DEBUG("reset dp rate rule finish.");
    return 0;
}

int set_dp_rate_rule(uint8_t dpid, const DP_RATE_CFG_S& cfg) {
    const auto dev = get_gw_dev_cntl();
    if (!dev) {
        PR_ERR("dev_cntl null");
        return OPRT_INVALID_PARM;
    }
    DP_CNTL_S* dp = dev->find(dpid);
    if (!dp) {
        PR_ERR("no found dp id:%d", dpid);
        return 0;
    }
    {
        const std::lock_guard lock(dev->mtx);
        // Only period and limit change; the running window and its count stay. With 150 reports
        // counted, a new limit of 100 holds at once.
        dp->short_rule.period = cfg.btime;
        dp->short_rule.limit = cfg.blimit;
        dp->long_rule.period = cfg.time;
        dp->long_rule.limit = cfg.limit;
    }
    PR_DEBUG("<set_dp_rate_rule> dpId:%d, btime:%u, blimit:%u, time:%u, limit:%u", dpid,
             unsigned(cfg.btime), unsigned(cfg.blimit), unsigned(cfg.time), unsigned(cfg.limit));
    return 0;
}

void set_all_dp_rate_rule(const DP_RATE_CFG_S& cfg) {
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        st.all.period = cfg.time;
        st.all.limit = cfg.limit;
    }
    PR_DEBUG("<set_all_dp_rate_rule> time:%u, limit:%u", unsigned(cfg.time), unsigned(cfg.limit));
}

DP_RATE_RULE_S get_all_dp_rate_rule() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.all;
}

// Returns a copy of the rule, with its window, from which the remaining wait can be worked out.
// `all` is passed in, so the mutex of this module isn't taken while the device's is held.
DP_RATE_RULE_S dp_rate_held(const DP_CNTL_S& dp, const DP_RATE_RULE_S& all, uint32_t posix) {
    if (holds(dp.short_rule, posix)) return dp.short_rule;
    if (holds(dp.long_rule, posix)) return dp.long_rule;
    return holds(all, posix) ? all : DP_RATE_RULE_S{};
}

void dp_rate_count(DP_CNTL_S& dp, uint32_t posix) {
    count(dp.short_rule, 1, posix);
    count(dp.long_rule, 1, posix);
}

void dp_rate_count_all(uint32_t reports, uint32_t posix) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    count(st.all, reports, posix);
}
