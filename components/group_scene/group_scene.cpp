/*
 * Joins the table of groups and scenes to its users: the public calls check their texts, turn them
 * into 16-bit ids and hand a small function to group_scene_sto_change for edits or to
 * group_scene_sto_look for reads. Lookups bring their results out through captured variables.
 * Making a scene takes two calls, which share the notes that scene_tmp_add makes and
 * scene_tmp_take removes. The start runs the query thread, the DP commands and the cloud's
 * messages in that order.
 */
#include "group_scene/group_scene.h"

#include <mutex>
#include <optional>

#include "group_scene/group_scene_cmd.h"
#include "group_scene/group_scene_query.h"
#include "group_scene/group_scene_sto.h"
#include "runtime/event_bus.h"
#include "runtime/steps.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "subdev/needs.h"

namespace {

// Two mutexes, so that an event can reach the callback while another thread is still inside the
// start.
struct STATE_S {
    std::mutex start_mtx;  // held during the start, and guards the flag
    bool started = false;

    std::mutex mtx;  // guards the callback
    GROUP_DEV_ADD_CB on_dev_add;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int group_scene_core_init() {
    PR_DEBUG("start group scene serve");
    const int ret = group_scene_query_init();
    if (ret == 0) PR_DEBUG("end group scene serve");
    return ret;
}

bool is_missing(std::string_view argument) {
    if (argument.empty()) PR_ERR("Parma is null.");
    return argument.empty();
}

// The device is checked first, as a hexadecimal group is read with its help; a decimal one is read
// without it. No value means that one of the texts can't be used, which callers turn into
// OPRT_INVALID_PARM.
std::optional<uint16_t> group_of(std::string_view group_id, bool hex, std::string_view dev_id) {
    if (is_missing(dev_id)) return std::nullopt;
    return hex ? grp_sce_group_parse(group_id, dev_id) : grp_sce_id_parse(group_id);
}

// Without a group the device leaves all of them. The ids of emptied entries are collected during
// the change and published after it, so a subscriber can call back into the table.
int remove_member(std::optional<uint16_t> group, std::string_view dev_id) {
    std::vector<uint16_t> emptied;
    const int ret = group_scene_sto_change(
        [&](GRP_SCE_LIST& list) { return grp_sce_list_del_dev(list, group, dev_id, emptied); });
    for (const uint16_t id : emptied) {
        // The event holds a bare pointer, so the text has to live until the publish returns.
        const std::string text = std::to_string(id);
        GROUP_DEL_EVENT_S event = {text.c_str()};
        (void)ty_publish_event(EVENT_GROUP_DEL, &event);  // gone, whatever the subscribers say
    }
    return ret;
}

// The result of `find`, which runs under the table's lock, unless the table is empty.
int look_up(const std::function<int(const GRP_SCE_LIST&)>& find) {
    // This value stays when the table is empty, as `find` isn't called then. A `find` must not
    // return it for a reason of its own, or the log would blame an empty table.
    int ret = OPRT_INVALID_PARM;
    group_scene_sto_look([&](const GRP_SCE_LIST& list) {
        if (!list.empty()) ret = find(list);
    });
    if (ret == OPRT_INVALID_PARM) PR_DEBUG("Grp sce list is null.");
    if (ret == OPRT_NOT_FOUND) PR_DEBUG("not found group scene");
    return ret;
}

int tell_dev_add(void* data) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // Copied under the lock and called after it: the callback may then register another one
    // without a deadlock, and the copy stays valid if it is replaced meanwhile.
    const GROUP_DEV_ADD_CB tell = st.on_dev_add;
    lock.unlock();
    const auto* event = static_cast<const GROUP_DEV_ADD_EVENT_S*>(data);
    if (event && tell) tell(event->group_id, event->dev_id);
    return 0;
}

}  // namespace

// --- start and reset

int group_scene_serve_init(std::string_view storage_path) {
    STATE_S& st = state();
    // Held through all steps, so a second caller waits for the outcome instead of returning while
    // the parts are half started.
    const std::lock_guard lock(st.start_mtx);
    if (st.started) {
        PR_DEBUG("group scene serve have init.");
        return 0;
    }
    // The path goes in before the steps, because the first one starts a thread that works with the
    // table's storage.
    group_scene_set_sto_path(storage_path);
    const STEP_S steps[] = {
        {"group_scene_core_init ", group_scene_core_init},
        {"group_scene_cmd_init ", group_scene_cmd_init},
        {"group_scene_mq_init ", group_scene_mq_init},
    };
    // A failed step leaves the flag unset, so a later call runs the steps again.
    // group_scene_query_init allows for that: it returns 0 if its thread was started already.
    if (const int ret = run_steps(steps)) return ret;
    st.started = true;
    return 0;
}

int group_scene_data_clear() {
    // The keys first: without its files the table would come back from one of them.
    const int groups = wd_common_fuzzy_delete("grp");
    PR_DEBUG("fuzzy del finish:%d", groups);
    const int scenes = wd_common_fuzzy_delete("scene");
    PR_DEBUG("scene fuzzy del finish:%d", scenes);

    // Otherwise the query thread would still ask the members of groups that are gone.
    group_scene_query_clear();
    PR_DEBUG("Clear all scene tmp table.");
    scene_tmp_clear();
    (void)group_scene_sto_clear();  // a failure is repeated
    return 0;
}

// --- members

int group_add_store(std::string_view group_id, bool hex, std::string_view dev_id) {
    const std::optional<uint16_t> group = group_of(group_id, hex, dev_id);
    if (!group) return OPRT_INVALID_PARM;
    // Scene 0 is the group itself. The DP is 0 because a group's members are asked for the DP of
    // the command, not for a stored one.
    return group_scene_sto_change(
        [&](GRP_SCE_LIST& list) { return grp_sce_list_add(list, *group, 0, dev_id, 0); });
}

int group_scene_del_store(std::string_view group_id, bool hex, std::string_view dev_id) {
    const std::optional<uint16_t> group = group_of(group_id, hex, dev_id);
    return group ? remove_member(group, dev_id) : OPRT_INVALID_PARM;
}

int group_scene_del_store_by_dev(std::string_view dev_id) {
    if (is_missing(dev_id)) return OPRT_INVALID_PARM;
    PR_DEBUG("Will del dev:%s group scene.", uni_printable(dev_id).c_str());
    // The notes are taken and thrown away, so that a half-made scene can't be stored later with
    // DPs from before the removal.
    scene_tmp_take(dev_id);
    return remove_member(std::nullopt, dev_id);
}

int rori_iot_group_del(uint16_t group_id) {
    PR_DEBUG("Will del grp:%d group scene.", group_id);
    return group_scene_sto_change(
        [&](GRP_SCE_LIST& list) { return grp_sce_list_del_grp(list, group_id); });
}

int group_scene_query_list_reset(std::string_view dev_id, uint8_t dpid) {
    if (is_missing(dev_id)) return OPRT_INVALID_PARM;
    PR_DEBUG("dev_id:%s, dpid:%d.", uni_printable(dev_id).c_str(), dpid);
    scene_tmp_add(dev_id, dpid);
    return 0;
}

int scene_add_store(std::string_view group_id, std::string_view scene_id, std::string_view dev_id) {
    const std::optional<uint16_t> group = group_of(group_id, false, dev_id);
    const std::optional<uint16_t> scene = grp_sce_id_parse(scene_id);
    if (!group || !scene) return OPRT_INVALID_PARM;
    // Taking the notes also removes them, hence both ids are checked first: a call with a bad id
    // leaves the notes for another try.
    const std::vector<uint8_t> dpids = scene_tmp_take(dev_id);
    if (dpids.empty()) {
        PR_ERR("Scene dev list is null.");
        return OPRT_COM_ERROR;
    }
    // All DPs go in within one change, so no lookup sees the scene with only a part of them.
    return group_scene_sto_change([&](GRP_SCE_LIST& list) {
        // Gathered with `|=`, since `||` would stop adding after the first success. If DP 1 is
        // stored already and DP 20 is new, false and true give true.
        bool changed = false;
        for (const uint8_t dpid : dpids)
            changed |= grp_sce_list_add(list, *group, *scene, dev_id, dpid);
        return changed;
    });
}

// --- lookups

int rori_iot_group_scene_exist(uint16_t group_id, uint16_t scene_id) {
    return look_up([&](const GRP_SCE_LIST& list) {
        return grp_sce_list_find(list, group_id, scene_id) ? 0 : OPRT_NOT_FOUND;
    });
}

int rori_iot_get_group_scene_by_dev(uint16_t& group_id, uint16_t& scene_id, size_t index,
                                    std::string_view dev_id) {
    if (is_missing(dev_id)) return OPRT_INVALID_PARM;
    bool found = false;
    const int ret = look_up([&](const GRP_SCE_LIST& list) {
        for (const GRP_SCE_ENTRY_S& entry : list) {
            // The index counts down only at entries that have the device, as `||` skips the
            // decrement for the others. With index 1 and the device in the entries at 2, 5 and 7,
            // the one at 2 lowers it to 0 and the one at 5 is taken.
            if (!entry.has(dev_id) || index-- != 0) continue;
            group_id = entry.group;
            scene_id = entry.scene;
            found = true;
            break;
        }
        // Also 0 when no entry fits. The caller sees that only by outputs that haven't changed, so
        // it should preset them.
        return 0;
    });
    if (found)
        PR_DEBUG("Find grp_id:%u, sce_id:%u, dev:%s.", group_id, scene_id,
                 uni_printable(dev_id).c_str());
    return ret;
}

int rori_iot_get_one_dev_by_group_scene(uint16_t group_id, uint16_t scene_id, size_t index,
                                        std::string& dev_id) {
    // Kept outside the function, so that the message about a bad index can be written after the
    // table is released.
    size_t count = 0;
    const int ret = look_up([&](const GRP_SCE_LIST& list) {
        const GRP_SCE_ENTRY_S* entry = grp_sce_list_find(list, group_id, scene_id);
        if (!entry) return OPRT_NOT_FOUND;
        count = entry->members.size();
        if (index >= count) return OPRT_COM_ERROR;
        dev_id = entry->members[index].dev_id;
        return 0;
    });
    if (ret == OPRT_COM_ERROR) PR_DEBUG("Get dev index error, num:%zu, index:%zu.", count, index);
    return ret;
}

std::string rori_iot_group_receiver(uint16_t group_id) {
    // Asks for index 0 of scene 0, the group's first member. A failed lookup doesn't touch the
    // text, so it stays empty.
    std::string first;
    (void)rori_iot_get_one_dev_by_group_scene(group_id, 0, 0, first);
    return first;
}

int rori_iot_group_scene_cmd_exec(std::string_view group_id, uint16_t scene_id, uint8_t dpid) {
    // The empty device makes group_scene_cmd_exce take the entry's first member, which decides how
    // long the queries wait.
    return group_scene_cmd_exce(group_id, scene_id, "", dpid);
}

int rori_iot_group_dev_add(uint16_t group_id, std::string_view flag) {
    if (group_id == 0 || flag.empty()) {
        PR_ERR("Param is null.");
        return OPRT_INVALID_PARM;
    }
    bool has_group = false;
    bool is_new = false;
    const int ret = group_scene_sto_change([&](GRP_SCE_LIST& list) {
        // Noted apart from `is_new`, so the messages below can tell a missing group from a flag
        // that is there already.
        has_group = grp_sce_list_find(list, group_id) != nullptr;
        return is_new = grp_sce_list_add_flag(list, group_id, flag);
    });
    if (!has_group)
        PR_WARN("Not find this[%d] group", group_id);
    else if (!is_new)
        PR_DEBUG("same group flag add:%s", uni_printable(flag).c_str());
    // This is the result of the change alone; a missing group or a repeated flag shows in the log,
    // not in a code of its own.
    return ret;
}

std::vector<std::string> rori_iot_group_get_dev_list(uint16_t group_id) {
    std::vector<std::string> flags;
    if (group_id == 0) return flags;
    group_scene_sto_look([&](const GRP_SCE_LIST& list) {
        // The flags are copied while the table is held; the entry pointer must not be used after
        // this function.
        if (const GRP_SCE_ENTRY_S* entry = grp_sce_list_find(list, group_id)) flags = entry->flags;
    });
    if (flags.empty()) PR_DEBUG("not find flag");
    return flags;
}

// --- events

int zigbee_dev_grp_add_reg_cb(GROUP_DEV_ADD_CB tell) {
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        // After the swap the old callback sits in `tell` and is destroyed once the lock is
        // released, so its destructor can't run under the mutex.
        st.on_dev_add.swap(tell);
    }
    // The callback is in place before the subscription, so the first event finds it.
    return ty_subscribe_event(EVENT_GROUP_DEV_ADD, "zigbee_dev", tell_dev_add);
}
