#include "svc_ctrl_center/api/lists.h"

#include <algorithm>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/api/sensor_log.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_ctrl_center/mirror/rooms.h"
#include "svc_ctrl_center/needs.h"

namespace {

constexpr uint32_t SYNC_DELAY_MS = 5;

// Those of them that the mirror has.
std::vector<RORI_DEV_PTR> devs_of(std::span<const std::string> ids) {
    std::vector<RORI_DEV_PTR> devs;
    for (const std::string& id : ids)
        if (RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id)) devs.push_back(std::move(dev));
    return devs;
}

std::vector<std::string> ids_in_state(const std::vector<RORI_DEV_PTR>& devs, int32_t show_stat) {
    std::vector<std::string> ids;
    for (const RORI_DEV_PTR& dev : devs)
        if (dev->show_stat == show_stat) ids.push_back(dev->dev_if.id);
    return ids;
}

std::optional<RORI_DEV_BRIEF_INFO_S> __fill_dev_brief_info(const RORI_DEV_DATA_S& dev) {
    const bool is_ir = dev.ir_ctrl.is_ir;
    const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_prod_unlock(dev.pid);
    if (!prod && !is_ir) {
        PR_ERR("rori_ctrl_get_prod_unlock FAILED: dev %s, pid %s.", dev.dev_if.id.c_str(),
               dev.pid.c_str());
        return {};
    }
    RORI_DEV_BRIEF_INFO_S info = {dev.dev_if.id, dev.name,
                                  is_ir ? dev.ir_ctrl.category : prod->category, dev.icon_path,
                                  dev.online};
    const std::pair<RORI_DEV_FLAG_E, bool> flags[] = {
        {RORI_DEV_FLAG_SENSOR, rori_cc_sensor_category_check(info.category) == 1},
        {RORI_DEV_FLAG_P2P, dev.p2p_type > 0},
        {RORI_DEV_FLAG_GROUP, dev.type == TY_CTRL_DEV_TYPE_GROUP},
        {RORI_DEV_FLAG_IR, is_ir},
        {RORI_DEV_FLAG_LOCAL, rori_ctrl_is_local_gw(dev.communicate)},
        {RORI_DEV_FLAG_STD_DPS, is_ir || !prod->entries.empty()},
        {RORI_DEV_FLAG_NO_REPORT,
         (dev.comm_modes & TY_CTRL_COMM_NO_REPORT) || (is_ir && !dev.is_ir_air())},
    };
    for (const auto& [flag, is_set] : flags)
        if (is_set) info.flags |= flag;
    return info;
}

RORI_ROOM_INFO_S info_of(const TY_CTRL_ROOM_S& room) {
    return {room.room_id, room.name, room.seq,
            ids_in_state(devs_of(room.dev_ids), TY_CTRL_SHOW_SHOWN)};
}

int __get_dev_display_list(const std::vector<RORI_DEV_PTR>& devs, std::vector<std::string>& display,
                           std::vector<std::string>& hide) {
    display = ids_in_state(devs, TY_CTRL_SHOW_SHOWN);
    hide = ids_in_state(devs, TY_CTRL_SHOW_HIDDEN);
    PR_DEBUG("__get_dev_display_list success, display cnt %zu, hide cnt %zu", display.size(),
             hide.size());
    return OPRT_OK;
}

// Of those that are in the state `from`, or in one that this program doesn't know.
int post_display(std::span<const std::string> ids, int32_t from, const char* api) {
    if (ids.empty()) return OPRT_OK;
    std::vector<std::string> devices;
    std::vector<std::string> groups;
    for (const RORI_DEV_PTR& dev : devs_of(ids)) {
        const std::string& id = dev->dev_if.id;
        if (dev->show_stat != from && dev->show_stat <= TY_CTRL_SHOW_HIDDEN)
            PR_DEBUG("dev[%s] show stat[%d] not modify", id.c_str(), dev->show_stat);
        else if (id.starts_with(TY_CTRL_GROUP_PREFIX))
            groups.push_back(id.substr(TY_CTRL_GROUP_PREFIX.size()));
        else
            devices.push_back(id);
    }
    int ret = OPRT_COM_ERROR;
    if (!devices.empty()) {
        ret = rori_ctrl_sync_post_resource(devices, TY_CTRL_RESOURCE_DEVICE, api);
        if (ret != OPRT_OK) return ret;
    }
    return groups.empty() ? ret : rori_ctrl_sync_post_resource(groups, TY_CTRL_RESOURCE_GROUP, api);
}

}  // namespace

int rori_get_dev_brief_info_list(std::vector<RORI_DEV_BRIEF_INFO_S>& list) {
    std::vector<RORI_DEV_BRIEF_INFO_S> shown;
    for (const RORI_DEV_PTR& dev : __get_internal_dev_list_sorted_by_seq()) {
        if (dev->show_stat != TY_CTRL_SHOW_SHOWN) continue;
        std::optional<RORI_DEV_BRIEF_INFO_S> info = __fill_dev_brief_info(*dev);
        if (!info) continue;
        PR_TRACE("> get brief [%zu] dev_id %s name %s, SEQ %u.", shown.size(), info->dev_id.c_str(),
                 uni_printable(info->name).c_str(), dev->info.seq);
        shown.push_back(std::move(*info));
    }
    if (shown.empty()) {
        PR_DEBUG("dev not found.");
        return OPRT_NOT_FOUND;
    }
    PR_DEBUG("rori_get_dev_brief_info_list SUCCESSFULLY: dev cnt %zu.", shown.size());
    list = std::move(shown);
    return OPRT_OK;
}

std::optional<RORI_DEV_BRIEF_INFO_S> rori_get_dev_brief_info(std::string_view id) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    return dev ? __fill_dev_brief_info(*dev) : std::nullopt;
}

int rori_get_shortcut_switch_list(std::vector<RORI_SHORTCUT_INFO_S>& list) {
    std::vector<RORI_SHORTCUT_INFO_S> shown;
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs()) {
        RORI_SHORTCUT_INFO_S info;
        if (dev->show_stat == TY_CTRL_SHOW_SHOWN && ctrl_shortcut_of(*dev, info) == OPRT_OK)
            shown.push_back(std::move(info));
    }
    if (shown.empty()) {
        PR_DEBUG("not find shortcut switch dev");
        return OPRT_NOT_FOUND;
    }
    PR_DEBUG("rori_get_shortcut_switch_list success, cnt is %zu", shown.size());
    list = std::move(shown);
    return OPRT_OK;
}

int rori_get_room_info_list(std::vector<RORI_ROOM_INFO_S>& list) {
    std::vector<RORI_ROOM_INFO_S> rooms;
    for (const TY_CTRL_ROOM_PTR& room : rori_ctrl_get_rooms()) rooms.push_back(info_of(*room));
    if (rooms.empty()) {
        PR_DEBUG("not find room");
        return OPRT_NOT_FOUND;
    }
    std::ranges::stable_sort(rooms, {}, &RORI_ROOM_INFO_S::seq);
    PR_DEBUG("rori_get_room_info_list success, cnt is %zu", rooms.size());
    list = std::move(rooms);
    return OPRT_OK;
}

std::optional<RORI_ROOM_INFO_S> rori_get_room_info(int32_t room_id) {
    const TY_CTRL_ROOM_PTR room = rori_ctrl_get_room_unlock(room_id);
    if (!room) return {};
    return info_of(*room);
}

size_t rori_get_room_dev_num(int32_t room_id) {
    const TY_CTRL_ROOM_PTR room = rori_ctrl_get_room_unlock(room_id);
    return room ? room->dev_ids.size() : 0;
}

int rori_get_dev_display_list(std::vector<std::string>& display, std::vector<std::string>& hide) {
    return __get_dev_display_list(rori_ctrl_get_devs(), display, hide);
}

int rori_get_room_dev_display_list(int32_t room_id, std::vector<std::string>& display,
                                   std::vector<std::string>& hide) {
    if (const TY_CTRL_ROOM_PTR room = rori_ctrl_get_room_unlock(room_id))
        return __get_dev_display_list(devs_of(room->dev_ids), display, hide);
    PR_DEBUG("not find room");
    return OPRT_NOT_FOUND;
}

int rori_set_dev_display(std::span<const std::string> restore, std::span<const std::string> hide) {
    const int restore_ret = post_display(restore, TY_CTRL_SHOW_HIDDEN, TY_HTTP_RESTORE_RESOURCE);
    const int hide_ret = post_display(hide, TY_CTRL_SHOW_SHOWN, TY_HTTP_HIDE_RESOURCE);
    return restore_ret != OPRT_OK ? restore_ret : hide_ret;
}

int rori_ctrl_center_force_sync() {
    return rori_ctrl_force_sync_all_info(SYNC_DELAY_MS, 0);
}

int rori_ctrl_center_sync_room() {
    return rori_ctrl_sync_room(SYNC_DELAY_MS);
}
