#include "subdev/mirror/mirror_run.h"

#include <mutex>
#include <optional>

#include "runtime/json_ptr.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_value.h"
#include "subdev/mirror/mirror_rule.h"
#include "subdev/mirror/mirror_table.h"
#include "subdev/needs.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_worker.h"

namespace {

constexpr int64_t ECHO_MS = 10'000;
// Short, since a member that had the value already sends no echo.
constexpr int64_t MEMBER_ECHO_MS = 1000;

void follow_rested();

struct STATE_S {
    std::mutex mtx;  // guards every MirrorEcho of the table, and:
    uint64_t changes = 0;
    SubdevTimer rest{follow_rested};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- values

// None: the schema refuses it, or it is of a kind that isn't mirrored.
std::optional<MIRROR_VALUE_S> value_of(const DP_CNTL_S& dp, const OBJ_DP_S& value) {
    if (dp.dp_desc.type != T_OBJ || dp.dp_desc.prop_tp != value.type || value.type > PROP_BITMAP ||
        dp_value_check(*dp.schema, value) != 0)
        return std::nullopt;
    if (value.type == PROP_STR) return MIRROR_VALUE_S{PROP_STR, 0, value.value.dp_str};
    if (value.type != PROP_ENUM) return MIRROR_VALUE_S{value.type, dp_number(value)};
    return MIRROR_VALUE_S{PROP_ENUM, 0, dp.schema->names[value.value.dp_enum]};
}

std::optional<MIRROR_VALUE_S> value_of(const DP_CNTL_S& dp, const cJSON* json) {
    if (dp.dp_desc.type == T_RAW) {
        std::vector<uint8_t> raw;
        if (!cJSON_IsString(json) || uni_base64_decode(json->valuestring, raw) != 0 || raw.empty())
            return std::nullopt;
        return MIRROR_VALUE_S{MIRROR_RAW, 0, std::string(text_of(raw))};
    }
    OBJ_DP_S value;
    if (dp.dp_desc.type != T_OBJ || dp_value_from_json(*dp.schema, json, value) != 0)
        return std::nullopt;
    return value_of(dp, value);
}

cJSON* json_of(const MIRROR_VALUE_S& value) {
    switch (value.kind) {
        case PROP_BOOL:
            return cJSON_CreateBool(value.number);
        case PROP_VALUE:
        case PROP_BITMAP:
            return cJSON_CreateNumber(value.number);
        case MIRROR_RAW:
            return cJSON_CreateString(uni_base64_encode(bytes_of(value.text)).c_str());
        default:
            return cJSON_CreateString(value.text.c_str());
    }
}

std::shared_ptr<DP_CNTL_S> find_dp(std::string_view dev_id, uint8_t dpid) {
    auto dp = get_dev_dp_cntl(dev_id, dpid);
    if (!dp) PR_ERR("dp cntl is null, cid:%s, dp_id:%d.", uni_printable(dev_id).c_str(), dpid);
    return dp;
}

// --- what each follower would get

struct ORDER_S {
    const MIRROR_LINK_S* to;
    std::string cid;
    std::vector<MIRROR_VALUE_S> values = {};  // more than one only out of a raw value
};

// Empty: a group without members.
std::string receiver_of(const MIRROR_LINK_S& link) {
    return link.group == 0 ? link.id : rori_iot_group_receiver(link.group);
}

std::optional<MIRROR_VALUE_S> convert(const MIRROR_ENTRY_S& entry, bool from_raw,
                                      const DP_DESC_S& to) {
    const bool is_raw = to.type == T_RAW;
    if (!is_raw && (to.type != T_OBJ || to.prop_tp > PROP_BITMAP)) {
        PR_ERR("unsupport dp_tp:%d.", to.prop_tp);
        return std::nullopt;
    }
    const uint8_t kind = is_raw ? MIRROR_RAW : uint8_t(to.prop_tp);
    if (entry.value.kind != kind && (from_raw || !is_raw)) {
        PR_ERR(from_raw ? "raw data dpid type:%d,relation type:%d."
                        : "obj data dpid type:%d,relation type:%d.",
               entry.value.kind, kind);
        return std::nullopt;
    }
    if (!is_raw) return entry.value;
    MIRROR_VALUE_S packed = {MIRROR_RAW, 0, mirror_raw_build(entry)};
    return packed.text.empty() ? std::nullopt : std::optional(std::move(packed));
}

// Of a raw value, a follower gets the entries that have its DP id.
std::vector<ORDER_S> orders_for(const MIRROR_POINT_S& point, const MIRROR_ENTRY_S& source) {
    const bool from_raw = source.value.kind == MIRROR_RAW;
    const auto entries = from_raw ? mirror_raw_entries(source.value.text) : std::vector{source};
    std::vector<ORDER_S> orders;
    for (const MIRROR_LINK_S& link : point.followers) {
        ORDER_S order = {&link, receiver_of(link)};
        const auto dp = order.cid.empty() ? nullptr : find_dp(order.cid, link.dpid);
        for (const MIRROR_ENTRY_S& entry : entries) {
            if (!dp || (from_raw && entry.dpid != link.dpid)) continue;
            if (auto value = convert(entry, from_raw, dp->dp_desc))
                order.values.push_back(std::move(*value));
        }
        if (!order.values.empty()) orders.push_back(std::move(order));
    }
    return orders;
}

// --- under the lock

JSON_PTR command_of(const ORDER_S& order, const MIRROR_VALUE_S& value) {
    JSON_PTR cmd(cJSON_CreateObject());
    cJSON_AddStringToObject(cmd.get(), "cid", order.cid.c_str());
    cJSON_AddItemToObject(cJSON_AddObjectToObject(cmd.get(), "dps"),
                          std::to_string(order.to->dpid).c_str(), json_of(value));
    if (order.to->group == 0) return cmd;
    cJSON_AddNumberToObject(cmd.get(), "ctype", DTT_SCT_MNC);
    cJSON_AddStringToObject(cmd.get(), "mbid", std::to_string(order.to->group).c_str());
    return cmd;
}

// The engine knows nothing of the commands that are still in its queue.
bool has_value(const MIRROR_LINK_S& to, const MIRROR_VALUE_S& value, const cJSON* cmd,
               int64_t now_ms) {
    if (to.group != 0 || value.kind == MIRROR_RAW) return false;
    const MIRROR_VALUE_S* sent = to.echo->last_sent(now_ms);
    return sent ? *sent == value : sf_dp_cmd_is_current(cmd) == 1;
}

// For the log, which has to wait for the end of the lock.
struct OUTCOME_S {
    const ORDER_S* order;
    const MIRROR_VALUE_S* value;
    std::optional<int> result;  // none: not needed
};

std::vector<OUTCOME_S> hand_over(const std::vector<ORDER_S>& orders, uint64_t number,
                                 int64_t now_ms) {
    const auto& send = subdev_base_get_sf_cbs().send_dev_cmd;
    std::vector<OUTCOME_S> outcomes;
    for (const ORDER_S& order : orders) {
        if (!send || !order.to->echo->give(number)) continue;
        for (const MIRROR_VALUE_S& value : order.values) {
            JSON_PTR cmd = command_of(order, value);
            std::optional<int> result;
            if (!has_value(*order.to, value, cmd.get(), now_ms))
                result = send(DP_CMD_AUTOMATION, std::move(cmd));
            if (result == 0) order.to->echo->note_sent(value, number, now_ms, ECHO_MS);
            outcomes.push_back({&order, &value, result});
        }
    }
    return outcomes;
}

// Raw values are left out of the log: those of locks hold passwords.
void log(const std::vector<OUTCOME_S>& outcomes) {
    const MIRROR_VALUE_S hidden = {PROP_STR, 0, "***"};
    for (const auto& [order, value, result] : outcomes) {
        PR_DEBUG("match:%s,dp:%d.", order->to->id.c_str(), order->to->dpid);
        if (!result)
            PR_DEBUG("dp check equl,don't set");
        else if (*result != 0)
            PR_ERR("transfer handler failed:%d.", *result);
        else
            PR_DEBUG(
                "dp_subscribe<%d> start dp cmd:%s.", int(value - order->values.data()),
                json_text(command_of(*order, value->kind == MIRROR_RAW ? hidden : *value)).c_str());
    }
}

// --- the one way in

struct SEEN_S {
    const MIRROR_POINT_S* point;  // null: a group that is coupled only through its members
    MIRROR_ENTRY_S entry;
    MIRROR_NEWS_E news;
    bool rounds;
    std::vector<const MIRROR_POINT_S*> members = {};  // the same DP of a group's members
};

void follow(const SEEN_S& seen) {
    const MIRROR_VALUE_S& value = seen.entry.value;
    const auto orders = seen.point ? orders_for(*seen.point, seen.entry) : std::vector<ORDER_S>();

    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const int64_t now_ms = plat_now_ms();
    const std::optional<uint64_t> number =
        seen.point ? seen.point->echo->see(value, seen.news, seen.rounds, now_ms, st.changes)
                   : ++st.changes;
    if (!number) {
        if (const auto rests_ms = seen.point->echo->rests_at_ms()) st.rest.by(*rests_ms);
        return;
    }
    for (const MIRROR_POINT_S* member : seen.members) {
        (void)member->echo->give(*number);  // it hears the frame whatever its number
        member->echo->note_sent(value, *number, now_ms, MEMBER_ECHO_MS);
    }
    const std::vector<OUTCOME_S> outcomes = hand_over(orders, *number, now_ms);
    lock.unlock();
    log(outcomes);
}

void follow_rested() {
    STATE_S& st = state();
    const auto table = mirror_table_get();
    for (const auto& [id, points] : *table) {
        for (const auto& [dpid, point] : points) {
            std::unique_lock lock(st.mtx);
            const auto rest = point.echo->take_rest(plat_now_ms());
            if (const auto rests_ms = point.echo->rests_at_ms()) st.rest.by(*rests_ms);
            lock.unlock();
            if (!rest) continue;
            const auto orders = orders_for(point, {dpid, rest->value});
            lock.lock();
            const auto outcomes = hand_over(orders, rest->number, plat_now_ms());
            lock.unlock();
            log(outcomes);
        }
    }
}

// --- the hooks

// After a start the cloud's old values come as answers too, and the engine leaves
// out those that the device has overtaken.
bool was_taken(std::string_view dev_id, const OBJ_DP_S& value) {
    OBJ_DP_S held;
    return get_dev_dp_value(dev_id, value.dpid, held) == 0 &&
           (value.type == PROP_STR ? held.value.dp_str == value.value.dp_str
                                   : dp_number(held) == dp_number(value));
}

void on_object(const MIRROR_POINT_S& point, const SF_DP_REPT_S& report, const OBJ_DP_S& reported) {
    const auto dp = find_dp(report.dev_id, reported.dpid);
    if (!dp || dp->dp_desc.mode == DP_MODE_WR) return;
    std::optional<MIRROR_VALUE_S> value = value_of(*dp, reported);
    const bool is_answer = report.form != 0;
    if (!value || (is_answer && !was_taken(report.dev_id, reported))) return;

    MIRROR_NEWS_E news = MIRROR_NEWS_E::differs;
    if (!is_answer)
        news = dp->dp_desc.trigger == DP_TRIG_DIRECT ? MIRROR_NEWS_E::each : MIRROR_NEWS_E::first;
    follow({&point, {reported.dpid, std::move(*value)}, news, true});
}

void on_raw(const MIRROR_POINT_S& point, const SF_DP_REPT_S& report) {
    const auto dp = find_dp(report.dev_id, report.raw_dpid);
    if (!dp || dp->dp_desc.type != T_RAW || dp->dp_desc.mode == DP_MODE_WR ||
        report.raw_data.empty() || report.raw_data[0] == 0)
        return;
    follow({&point,
            {report.raw_dpid, {MIRROR_RAW, 0, std::string(report.raw_data)}},
            report.form == 0 ? MIRROR_NEWS_E::each : MIRROR_NEWS_E::differs,
            false});
}

// The result says only whether cloud or phones have heard of it.
int __dp_sync_rept_post_cb(int /*result*/, const SF_DP_REPT_S& report) {
    const auto table = mirror_table_get();
    if (report.type == T_RAW_REPT)
        if (const auto* point = mirror_table_find(*table, report.dev_id, report.raw_dpid))
            on_raw(*point, report);
    if (report.type == T_OBJ_REPT)
        for (const OBJ_DP_S& dp : std::span(report.dps, report.cnt))
            if (const auto* point = mirror_table_find(*table, report.dev_id, dp.dpid))
                on_object(*point, report, dp);
    return 0;
}

std::vector<const MIRROR_POINT_S*> members_of(const MIRROR_TABLE& table, uint16_t group,
                                              uint8_t dpid) {
    std::vector<const MIRROR_POINT_S*> members;
    std::string id;
    for (size_t index = 0; rori_iot_get_one_dev_by_group_scene(group, 0, index, id) == 0; ++index)
        if (const MIRROR_POINT_S* point = mirror_table_find(table, id, dpid))
            members.push_back(point);
    return members;
}

int __gw_dp_sync_group_oper_cb(std::string_view group_id, uint16_t /*scene_id*/,
                               std::string_view dev_id, uint8_t dpid, const cJSON* cmd) {
    const uint16_t group = mirror_group_parse(group_id);
    const auto table = mirror_table_get();
    if (group == 0 || table->empty()) return 0;
    PR_DEBUG("grp_id:%d,dpid:%d,cid:%s", group, dpid, uni_printable(dev_id).c_str());
    const MIRROR_POINT_S* point = mirror_table_find(*table, mirror_group_id(group), dpid);
    auto members = members_of(*table, group, dpid);
    if (!point && members.empty()) return 0;

    const cJSON* json =
        cJSON_GetObjectItem(cJSON_GetObjectItem(cmd, "dps"), std::to_string(dpid).c_str());
    const auto dp = json ? find_dp(dev_id, dpid) : nullptr;
    if (std::optional<MIRROR_VALUE_S> value = dp ? value_of(*dp, json) : std::nullopt)
        follow({point, {dpid, std::move(*value)}, MIRROR_NEWS_E::each, false, std::move(members)});
    else
        PR_ERR("%s", json ? "get dp data from json error." : "get dp json error.");
    return 0;
}

}  // namespace

int mirror_run_init() {
    SF_DP_REPT_CBS_S hooks;
    hooks.dp_rept_post_cb = __dp_sync_rept_post_cb;
    const int ret = group_scene_reg_dp_sync_cb(__gw_dp_sync_group_oper_cb);
    return ret != 0 ? ret : sf_regist_dp_rept_cb(hooks);
}

int gw_dp_sync_transfer_target_get(std::string_view dev_id, uint8_t dpid,
                                   std::vector<DP_SYNC_DEST_S>& list) {
    if (dev_id.empty()) {
        PR_ERR("%s is null!", "dev_id");
        return OPRT_INVALID_PARM;
    }
    const auto table = mirror_table_get();
    const MIRROR_POINT_S* point = mirror_table_find(*table, dev_id, dpid);
    if (!point || point->followers.empty()) return OPRT_COM_ERROR;

    list.clear();
    std::string_view last;
    for (const MIRROR_LINK_S& link : point->followers) {
        if (link.id != last) list.push_back({link.group, {}, receiver_of(link)});
        list.back().dpids.push_back(link.dpid);
        last = link.id;
    }
    return 0;
}
