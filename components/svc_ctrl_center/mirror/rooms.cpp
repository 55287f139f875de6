/*
 * Keeps the rooms in the shared table, in the order of their last change. An item is parsed into a
 * new record without the lock; put() then compares it with the one before and replaces that in one
 * locked step, and tells the caller whether the room was added, updated or the same. Readers get
 * shared records or a copy of the list, so they need no lock afterwards.
 */
#include "svc_ctrl_center/mirror/rooms.h"

#include <algorithm>

#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/manager.h"

namespace {

// The prefix counts towards DEV_ID_LEN, so a group's own id must be shorter by that much. Ids that
// don't fit are dropped without a word.
void add_ids(const cJSON* array, std::string_view prefix, std::vector<std::string>& ids) {
    for (const std::string& id : json_strings(array))
        if (ctrl_is_id(id, DEV_ID_LEN - prefix.size())) ids.push_back(std::string(prefix) + id);
}

// Takes copies so that it can sort them. Order doesn't matter but repeats do: {a, b} equals {b,
// a}, not {a, a, b}.
bool same_members(std::vector<std::string> a, std::vector<std::string> b) {
    std::ranges::sort(a);
    std::ranges::sort(b);
    return a == b;
}

// A room that has changed moves to the end of the list.
TY_CTRL_ROOM_CHANGE_S put(TY_CTRL_ROOM_S room, std::optional<int32_t> seq) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    // Held from the lookup to the put, so no other thread can change the room in between.
    const std::lock_guard lock(mgr.mutex);
    const TY_CTRL_ROOM_PTR before = mgr.rooms.find(room.room_id);
    TY_CTRL_ROOM_CHANGE_S change = {TY_CTRL_ROOM_ADD, room.room_id,
                                    uint16_t(before ? before->dev_ids.size() : 0),
                                    uint16_t(room.dev_ids.size())};
    if (before && before->name == room.name && same_members(before->dev_ids, room.dev_ids)) {
        change.type = TY_CTRL_ROOM_SAME;
        // Keeps the old name and member order. The record is still replaced below, because "seq"
        // may be new even when the change is told as TY_CTRL_ROOM_SAME.
        room = *before;
    } else if (before) {
        change.type = TY_CTRL_ROOM_UPDATE;
        // Without this, CtrlTable::put would reuse the old place and the room wouldn't move to the
        // end.
        mgr.rooms.take(room.room_id);
    }
    // Without a "seq", an unchanged room keeps its old one, and a new or updated room has 0.
    room.seq = seq.value_or(room.seq);
    mgr.rooms.put(change.room_id, std::make_shared<const TY_CTRL_ROOM_S>(std::move(room)));
    return change;
}

}  // namespace

TY_CTRL_ROOM_PTR rori_ctrl_get_room_unlock(int32_t room_id) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    return mgr.rooms.find(room_id);
}

TY_CTRL_ROOM_PTR rori_ctrl_get_room_by_dev_unlock(std::string_view dev_id) {
    // Goes through a copy of the list, so the mutex isn't held during the search. If two rooms
    // have the device, the one that changed longer ago wins.
    for (const TY_CTRL_ROOM_PTR& room : rori_ctrl_get_rooms())
        if (std::ranges::find(room->dev_ids, dev_id) != room->dev_ids.end()) return room;
    return nullptr;
}

std::vector<TY_CTRL_ROOM_PTR> rori_ctrl_get_rooms() {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    return mgr.rooms.all();
}

int __rori_ctrl_parse_room(const cJSON* item, TY_CTRL_ROOM_CHANGE_S& change) {
    const std::optional<int32_t> id = ctrl_integer(cJSON_GetObjectItem(item, "id"));
    const char* name = json_find_text(item, "name");
    if (!id || !name) {
        PR_ERR("not find room info");
        return OPRT_INVALID_PARM;
    }
    TY_CTRL_ROOM_S room = {*id, ctrl_name(name)};
    add_ids(json_find_array(item, "devIds"), "", room.dev_ids);
    // Taken between the two calls, so that the log can tell devices from groups. Missing arrays
    // just give a room without members.
    const size_t dev_num = room.dev_ids.size();
    add_ids(json_find_array(item, "groupIds"), TY_CTRL_GROUP_PREFIX, room.dev_ids);
    const std::optional<int32_t> seq = ctrl_integer(cJSON_GetObjectItem(item, "seq"));
    change = put(room, seq);

    const std::string shown = uni_printable(room.name);
    if (change.type == TY_CTRL_ROOM_SAME) {
        PR_DEBUG("room: %s data not change", shown.c_str());
        return OPRT_OK;
    }
    if (change.type == TY_CTRL_ROOM_UPDATE) PR_DEBUG("room: %s data change", shown.c_str());
    PR_DEBUG("add room id: %d seq:%u name: %s dev_num: %zu group_num: %zu", *id, seq.value_or(0),
             shown.c_str(), dev_num, room.dev_ids.size() - dev_num);
    return OPRT_OK;
}

int rori_ctrl_del_room(int32_t room_id) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    std::unique_lock lock(mgr.mutex);
    const TY_CTRL_ROOM_PTR room = mgr.rooms.take(room_id);
    // Deleting from the store needs no table lock; `room` keeps the record alive for the log.
    lock.unlock();
    if (!room) return OPRT_NOT_FOUND;
    PR_DEBUG("delete room: %s", uni_printable(room->name).c_str());
    (void)ctrl_store_delete(TY_CTRL_ROOM_FILE_NAME, std::to_string(room_id));  // logs
    return OPRT_OK;
}
