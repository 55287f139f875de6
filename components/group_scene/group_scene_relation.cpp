/*
 * Fetches the cloud's lists of group members and corrects the gateway's table by them, with one
 * KIND_S for Zigbee and one for mesh groups. schedule puts a fetch on the temporary pool, where
 * fetch asks the cloud and then queues take_over among the group operations. There the kind's sync
 * function edits the table, relying on ask to have checked the answer's form. The time of asking
 * travels with the answer: if an operation was answered since then, take_over drops the answer and
 * schedules a new fetch.
 */
#include "group_scene/group_scene_relation.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <vector>

#include "group_scene/group_scene.h"
#include "group_scene/group_scene_cmd.h"
#include "group_scene/group_scene_sto.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/sw_timer.h"
#include "runtime/uni_random.h"
#include "subdev/subdev_base.h"
#include "svc_gw_base/needs.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr char API[] = "rori.device.local.group.relation.get";
constexpr int TRIES = 3;
constexpr uint32_t RETRY_S = 1;
// An operation's answer goes by the broker, and a fetch right behind it would overtake it.
constexpr uint32_t SETTLE_S = 2;

using IDS = std::vector<std::string>;

struct CLOUD_GROUP_S {
    uint16_t id;
    IDS members;
};

// Without the groups that are malformed in any way: their members are not known.
std::vector<CLOUD_GROUP_S> groups_of(const cJSON* relation) {
    std::vector<CLOUD_GROUP_S> groups;
    for (const cJSON* item = relation->child; item; item = item->next) {
        // Fewer strings than elements means that some element was no string. Such a list is
        // refused whole, because a member missing from it would be deleted from the table as
        // unlisted.
        IDS members = json_strings(item);
        if (!cJSON_IsArray(item))
            PR_ERR("dev_array is not array.");
        else if (members.size() != size_t(cJSON_GetArraySize(item)))
            PR_ERR("type error!");
        else if (const std::optional<uint16_t> id = grp_sce_id_parse(item->string))
            groups.push_back({*id, std::move(members)});
    }
    return groups;
}

// None for a device that is not bound.
std::optional<uint8_t> type_of(const std::string& dev_id) {
    const DEV_IF_PTR dev = gw_is_self_dev_id(dev_id) ? nullptr : rori_iot_get_dev_if(dev_id);
    return dev && dev->bind ? std::optional(dev->tp) : std::nullopt;
}

IDS unlisted_of(const std::vector<GRP_SCE_MEMBER_S>& members, const CLOUD_GROUP_S& group) {
    IDS unlisted;
    for (const GRP_SCE_MEMBER_S& member : members)
        if (std::ranges::count(group.members, member.dev_id) == 0)
            unlisted.push_back(member.dev_id);
    return unlisted;
}

// --- Zigbee

void sync_zigbee_group(const CLOUD_GROUP_S& group) {
    const std::string group_id = std::to_string(group.id);
    const auto& gw_dev_grp_cb = gw_subdev_get_mgr_cbs().gw_dev_grp_cb;
    for (const std::string& dev_id : unlisted_of(group_scene_sto_members(group.id), group)) {
        const std::optional<uint8_t> type = type_of(dev_id);
        // A bound member of another type is left alone. One that is no longer bound has no type,
        // and goes from the table without a command to it.
        if (type && type != DEV_TYPE_ZIGBEE) continue;
        PR_INFO("sync group[%d] list, del dev:%s", group.id, dev_id.c_str());
        // Whatever it answers: remotes sleep.
        if (type && gw_dev_grp_cb) (void)gw_dev_grp_cb(GRP_SCE_REMOVE, dev_id, group_id);
        LOG_CALL(group_scene_del_store(group_id, false, dev_id));
    }
}

void sync_zigbee(const cJSON* relation) {
    if (!relation) {
        PR_INFO("zigbee group is null");
        return;
    }
    PR_INFO("dev group relation: %s", json_text(relation).c_str());
    // A group listed with no members is skipped and keeps what the table has: with {a, b} in the
    // table, the list [a] removes b, but [] removes nothing.
    for (const CLOUD_GROUP_S& group : groups_of(relation))
        if (!group.members.empty()) sync_zigbee_group(group);
}

// --- mesh

void sync_mesh_group(const CLOUD_GROUP_S& group) {
    const std::vector<GRP_SCE_MEMBER_S> members = group_scene_sto_members(group.id);
    const IDS unlisted = unlisted_of(members, group);
    // Nothing unlisted and equal counts mean equal sets, as long as the cloud names nobody twice.
    // Table {a, b} against list {a, b, c} has nothing unlisted, but 2 is not 3, so c is still
    // added if it is bound.
    if (unlisted.empty() && members.size() == group.members.size()) return;
    PR_DEBUG("gid %d is NOT same", group.id);

    const std::string group_id = std::to_string(group.id);
    for (const std::string& dev_id : unlisted) {
        PR_DEBUG("dev %s not match.", dev_id.c_str());
        if (type_of(dev_id).value_or(DEV_TYPE_BT) == DEV_TYPE_BT)
            LOG_CALL(group_scene_del_store(group_id, false, dev_id));
    }
    for (const std::string& dev_id : group.members)
        if (type_of(dev_id)) LOG_CALL(group_add_store(group_id, false, dev_id));
}

// Works on a copy, because the table's lock is held during the callback and the deletions must
// come after it. Unbound members stay here, whereas sync_mesh_group counts them as mesh and
// removes them.
void drop_mesh_members() {
    GRP_SCE_LIST copy;
    group_scene_sto_look([&](const GRP_SCE_LIST& list) { copy = list; });
    for (const GRP_SCE_ENTRY_S& entry : copy)
        for (const GRP_SCE_MEMBER_S& member : entry.members)
            if (type_of(member.dev_id) == DEV_TYPE_BT)
                LOG_CALL(group_scene_del_store(std::to_string(entry.group), false, member.dev_id));
}

void sync_mesh(const cJSON* relation) {
    if (!relation) return drop_mesh_members();
    for (const CLOUD_GROUP_S& group : groups_of(relation)) sync_mesh_group(group);
}

// --- the fetch

struct KIND_S {
    const char* request;
    const char* member;                   // of the answer
    void (*sync)(const cJSON* relation);  // null: the answer has no such member
};
constexpr KIND_S ZIGBEE = {R"({"typeAttribute":0})", "2", sync_zigbee};
constexpr KIND_S MESH = {R"({"typeAttribute":8})", "3", sync_mesh};

// Must not be null, as is_ahead_of_cloud calls it unchecked. Until group_scene_relation_hold sets
// another function, this one answers no.
std::atomic<bool (*)()> table_is_ahead = +[] { return false; };

int schedule(const KIND_S& kind, uint32_t delay_s, int tries_left = TRIES);

// Whether the cloud may not know the table of `ms` yet.
bool is_ahead_of_cloud(int64_t ms) {
    const std::optional<int64_t> answered_ms = group_scene_cmd_answered_ms();
    return table_is_ahead.load()() || (answered_ms && *answered_ms >= ms);
}

// In turn with the operations.
void take_over(const KIND_S& kind, const cJSON* answer, int64_t asked_ms, int tries_left) {
    // An operation answered since the asking may be missing from this answer, and taking it over
    // could undo that operation. Nothing has failed, so tries_left stays the same.
    if (is_ahead_of_cloud(asked_ms)) {
        LOG_CALL(schedule(kind, SETTLE_S, tries_left));
        return;
    }
    const GrpSceGather gather;
    kind.sync(cJSON_GetObjectItem(answer, kind.member));
}

int ask(const KIND_S& kind, JSON_PTR& answer) {
    const int ret =
        rori_iot_httpc_common_post(API, "1.0", "", get_gw_dev_id(), kind.request, "", &answer);
    if (ret != 0) return ret;
    // cJSON accepts a null answer here and below, so that case ends as OPRT_BAD_JSON. A missing
    // member is sound, but one that is a JSON null is not.
    const cJSON* relation = cJSON_GetObjectItem(answer.get(), kind.member);
    const bool is_sound = cJSON_IsObject(answer.get()) && (!relation || cJSON_IsObject(relation));
    return is_sound ? 0 : OPRT_BAD_JSON;
}

void fetch(const KIND_S& kind, int tries_left) {
    const int64_t asked_ms = plat_now_ms();
    // Too early if an operation was answered less than SETTLE_S ago. With 2000 ms, asking at 10500
    // gives the bound 8501: an answer at 9000 is too fresh, one at 8500 is old enough.
    if (is_ahead_of_cloud(asked_ms - plat_peer_ms(SETTLE_S * 1000) + 1)) {
        LOG_CALL(schedule(kind, SETTLE_S, tries_left));
        return;
    }
    JSON_PTR answer;
    if (const int ret = ask(kind, answer); ret != 0) {
        PR_ERR("httpc_common_post TI_GET_LOCAL_GROUP_RELATION failed! op_ret:%d", ret);
        if (tries_left > 1) LOG_CALL(schedule(kind, RETRY_S, tries_left - 1));
        return;
    }
    // The shared_ptr keeps the closure copyable and frees the JSON with the last copy. The kind
    // can go by reference, since both kinds are constants with static lifetime.
    LOG_CALL(group_scene_cmd_queue(
        [&kind, lists = std::shared_ptr<cJSON>(std::move(answer)), asked_ms, tries_left] {
            take_over(kind, lists.get(), asked_ms, tries_left);
        }));
}

int schedule(const KIND_S& kind, uint32_t delay_s, int tries_left) {
    return group_scene_relation_queue([&kind, tries_left] { fetch(kind, tries_left); }, delay_s);
}

// Not all homes at once after an outage.
uint32_t first_delay_s() {
    return 10 + uni_random_range_get(5);
}

}  // namespace

void group_scene_relation_hold(bool (*is_ahead)()) {
    table_is_ahead = is_ahead;
}

// The timer is made once, and each call draws a new delay for it. Its callback only queues the
// fetch, so a slow request does not hold up other timers.
int group_scene_query_delay_start() {
    static const TIMER_ID timer = [] {
        TIMER_ID id = 0;
        const auto fetch_now = [] { LOG_CALL(schedule(MESH, 0)); };
        LOG_CALL(sys_add_timer(fetch_now, id));
        return id;
    }();
    return sys_start_timer(timer, uint64_t{first_delay_s()} * 1000, TIMER_ONCE);
}

int group_scene_relation_query_start() {
    return schedule(ZIGBEE, first_delay_s());
}

int group_scene_relation_queue(std::function<void()> work, uint32_t delay_s) {
    static const auto* fetches = [] {
        auto* made = new GW_THRD_TEMP_HDL;
        LOG_CALL(gw_thread_pool_temp_get(*made));
        return made;
    }();
    return gw_thread_pool_temp_add_delay(*fetches, std::move(work), delay_s);
}
