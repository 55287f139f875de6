#include "svc_ctrl_center/cloud/fetch_rooms.h"

#include <set>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/rooms.h"
#include "svc_ctrl_center/mirror/store.h"

namespace {

// A place that the cloud gives stands first, and so it is the one that is read.
void add_seq(cJSON* item, int position) {
    if (!cJSON_IsObject(item)) return;
    if (!ctrl_integer(cJSON_GetObjectItem(item, "seq"))) cJSON_DeleteItemFromObject(item, "seq");
    cJSON_AddNumberToObject(item, "seq", position);
}

void delete_others(const std::set<int32_t>& listed) {
    for (const TY_CTRL_ROOM_PTR& room : rori_ctrl_get_rooms()) {
        if (listed.contains(room->room_id)) continue;
        PR_DEBUG("delete room cache: %s", uni_printable(room->name).c_str());
        (void)rori_ctrl_del_room(room->room_id);  // or it is gone already
    }
}

int take_rooms(cJSON* answer, std::vector<TY_CTRL_ROOM_CHANGE_S>* changes) {
    if (!cJSON_IsArray(answer)) return OPRT_CTRL_BAD_FORM;
    PR_DEBUG("get room_cnt: %d", cJSON_GetArraySize(answer));
    const uint32_t limit = ctrl_store_limit().room;
    uint32_t written = 0;
    int position = 0;
    std::set<int32_t> listed;
    cJSON* item = nullptr;
    cJSON_ArrayForEach(item, answer) {
        if (const auto id = ctrl_integer(cJSON_GetObjectItem(item, "id"))) listed.insert(*id);
        add_seq(item, position++);
        TY_CTRL_ROOM_CHANGE_S change;
        if (const int ret = __rori_ctrl_parse_room(item, change)) {
            PR_ERR("parse prod std error: %d", ret);
            continue;
        }
        if (changes && change.type != TY_CTRL_ROOM_SAME) changes->push_back(change);
        if (ctrl_store_allows(limit, written++))  // a failure is logged
            (void)ctrl_store_write_json(TY_CTRL_ROOM_FILE_NAME, std::to_string(change.room_id),
                                        item);
    }
    delete_others(listed);
    return OPRT_OK;
}

}  // namespace

int rori_ctrl_http_get_room_list(std::vector<TY_CTRL_ROOM_CHANGE_S>* changes) {
    return ctrl_fetch({"rori.device.screen.room.device.all", "1.0"},
                      [&](cJSON* answer) { return take_rooms(answer, changes); });
}
