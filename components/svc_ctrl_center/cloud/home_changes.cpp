#include "svc_ctrl_center/cloud/home_changes.h"

#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/cloud/display.h"
#include "svc_ctrl_center/cloud/fetch.h"
#include "svc_ctrl_center/cloud/fetch_rooms.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/mirror/icons.h"
#include "svc_ctrl_center/mirror/rooms.h"
#include "svc_ctrl_center/mirror/views.h"
#include "svc_ctrl_center/traffic/local.h"
#include "svc_ctrl_center/traffic/online.h"

namespace {

int fetch_dev(const std::string& id, const std::string& pid, bool is_restored,
              std::vector<TY_CTRL_DEV_CHANGE_S>& changes) {
    bool is_updated = false;
    if (const int ret = rori_ctrl_add_dev(id, pid, &is_updated)) return ret;
    changes.push_back({is_restored  ? TY_CTRL_DEV_RESTORE
                       : is_updated ? TY_CTRL_DEV_UPDATE
                                    : TY_CTRL_DEV_ADD,
                       id});
    return OPRT_OK;
}

int bring_dev(const CTRL_DEV_NOTICE_S& notice, bool is_restored) {
    std::vector<TY_CTRL_DEV_CHANGE_S> changes;
    int ret = OPRT_OK;
    if (!notice.gw_id.empty()) ret = fetch_dev(notice.gw_id, notice.gw_pid, is_restored, changes);
    if (ret == OPRT_OK) ret = fetch_dev(notice.id, notice.pid, is_restored, changes);
    if (ret == OPRT_OK) ret = rori_ctrl_http_get_show_dev_id_list(notice.id, false);
    if (ret != OPRT_OK) return ret;

    for (const TY_CTRL_DEV_CHANGE_S& change : changes)
        rori_ctrl_publish(TY_EVENT_CC_DEV_CHANGE, &change);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
    ret = rori_ctrl_sync_img();
    if (ret == OPRT_OK && rori_ctrl_is_local_gw(notice.gw_id))
        rori_ctrl_publish(TY_EVENT_SUB_DEV_ADD_SYNC, &notice.id);
    return ret;
}

int refresh_rooms() {
    std::vector<TY_CTRL_ROOM_CHANGE_S> changes;
    if (const int ret = rori_ctrl_http_get_room_list(&changes)) return ret;
    for (const TY_CTRL_ROOM_CHANGE_S& change : changes)
        rori_ctrl_publish(TY_EVENT_CC_ROOM_CHANGE, &change);
    return OPRT_OK;
}

bool is_behind_panel(const std::string& id) {
    std::string communicate;
    std::string cid;
    return rori_ctrl_center_get_dev_communicate_and_cid(id, communicate, cid) == OPRT_OK &&
           rori_ctrl_is_local_gw(communicate);
}

int move_dev(const std::string& id) {
    const RORI_DEV_PTR before = rori_ctrl_get_dev_unlock(id);
    if (!before) {
        PR_NOTICE("dev %s not exist, do nothing.", uni_printable(id).c_str());
        return OPRT_NOT_FOUND;
    }
    if (const int ret = rori_ctrl_http_get_dev(id)) return ret;
    if (const int ret = rori_ctrl_http_get_show_dev_id_list(id, false)) return ret;
    if (rori_ctrl_is_local_gw(before->communicate) && !is_behind_panel(id))
        LOG_CALL(rori_ctrl_recv_dev_lan_online(
            {CTRL_CHANNEL_LOCAL, id, CTRL_ONLINE_UNKNOWN, CTRL_ONLINE_LEFT_LOCAL_GW}));
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_UPDATE, id);
    return OPRT_OK;
}

}  // namespace

int ctrl_on_dev_added(const CTRL_DEV_NOTICE_S& notice) {
    return bring_dev(notice, false);
}

int ctrl_on_dev_restored(const CTRL_DEV_NOTICE_S& notice) {
    return bring_dev(notice, true);
}

int ctrl_on_dev_deleted(const CTRL_DEV_NOTICE_S& notice) {
    const int ret = rori_ctrl_del_dev(notice.id);
    if (ret == OPRT_NOT_FOUND) return OPRT_OK;  // the panel never had it
    if (rori_ctrl_get_room_by_dev_unlock(notice.id))
        ctrl_sync_after("refresh_rooms()", refresh_rooms());
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_DEL, notice.id);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
    return ret;
}

int ctrl_on_dev_hidden(const CTRL_DEV_NOTICE_S& notice) {
    if (const int ret = rori_ctrl_hide_dev(notice.id)) return ret;
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_HIDE, notice.id);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
    return OPRT_OK;
}

int ctrl_on_devs_moved(std::span<const std::string> ids) {
    if (ids.empty()) return OPRT_OK;
    for (const std::string& id : ids)
        if (const int ret = move_dev(id)) return ret;
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
    return rori_ctrl_sync_img();
}

int ctrl_on_rooms_changed() {
    if (const int ret = refresh_rooms()) return ret;
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_ROOMS);
    return OPRT_OK;
}

int ctrl_on_room_deleted(int32_t room_id) {
    if (rori_ctrl_del_room(room_id) == OPRT_NOT_FOUND) return OPRT_OK;
    const TY_CTRL_ROOM_CHANGE_S change = {TY_CTRL_ROOM_DEL, room_id};
    rori_ctrl_publish(TY_EVENT_CC_ROOM_CHANGE, &change);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_ROOMS);
    return OPRT_OK;
}
