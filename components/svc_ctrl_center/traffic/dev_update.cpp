/*
 * Brings a message about a device into the mirror. The message is queued for the frame thread,
 * where icon, name and DP name are examined in turn, and a part that the message lacks is passed
 * over. A new icon only starts a job that fetches the device again, whereas names are stored at
 * once, with the frame count beside them. Events are published after the mirror has taken the new
 * name.
 */
#include "svc_ctrl_center/traffic/dev_update.h"

#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_value.h"
#include "svc_ctrl_center/cloud/fetch.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/icons.h"
#include "svc_ctrl_center/mirror/products.h"

namespace {

// The cloud serves one picture from several hosts.
std::string_view path_of(std::string_view url) {
    constexpr std::string_view AFTER_SCHEME = "://";
    const size_t scheme_end = url.find(AFTER_SCHEME);
    if (scheme_end == url.npos) return url;
    const size_t slash = url.find('/', scheme_end + AFTER_SCHEME.size());
    return slash == url.npos ? url : url.substr(slash + 1);
}

void __frame_sync_dev_img(const std::string& id) {
    int ret = rori_ctrl_http_get_dev(id);
    // The pictures are synced only if the device was fetched, and the first error is the one
    // passed on.
    if (ret == OPRT_OK) ret = rori_ctrl_sync_img();
    ctrl_sync_after("__frame_sync_dev_img(id)", ret);
}

void take_icon(const RORI_DEV_DATA_S& dev, const cJSON* data) {
    const std::string url = json_string(data, "iconUrl");
    // A device without an icon takes any URL. Otherwise the paths must differ, so a mere change of
    // host fetches nothing.
    if (url.empty() || (!dev.icon_url.empty() && path_of(url) == path_of(dev.icon_url))) return;
    const std::string& id = dev.dev_if.id;
    PR_DEBUG("update dev: %s img", id.c_str());
    // The job gets its own copy of the id, as it may run after `dev` is gone.
    if (const int ret = ctrl_job_post([id] { __frame_sync_dev_img(id); }))
        PR_ERR("dev:%s add tmp thead err:%d", id.c_str(), ret);
}

void take_name(const std::string& id, const cJSON* data) {
    const char* name = json_find_text(data, "customName");
    if (!name) return;
    // The event holds the name as ctrl_name() gives it, and the update copies it from there, so
    // listeners and mirror get the same text.
    const TY_CTRL_DEV_NAME_EVENT_S event = {id, ctrl_name(name)};
    const auto rename = [&](RORI_DEV_DATA_S& dev) {
        dev.name = event.name;
        dev.name_at = ctrl_frame_count();
    };
    // If the device can't be updated, neither the event nor the notice goes out.
    if (rori_ctrl_dev_update(id, rename) != OPRT_OK) return;
    rori_ctrl_publish(TY_EVENT_DEV_NAME_UPDATE, &event);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
}

void publish_dp_name(const RORI_DEV_DATA_S& dev, uint8_t dp_id, const std::string& name) {
    const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_prod_unlock(dev.pid);
    const auto indexes =
        prod ? rori_ctrl_get_std_idxs_by_dp_id(dp_id, *prod) : std::vector<size_t>();
    if (indexes.empty()) {
        PR_DEBUG("pid:%s not found dp:%d", dev.pid.c_str(), dp_id);
        return;
    }
    // Several entries may share one DP number; the event then carries the code of the first.
    const TY_CTRL_DP_NAME_EVENT_S event = {dev.dev_if.id, prod->entries[indexes[0]].std_code, name};
    rori_ctrl_publish(TY_EVENT_DEV_DP_NAME_UPDATE, &event);
}

void take_dp_name(const RORI_DEV_DATA_S& before, const cJSON* data) {
    const std::string& id = before.dev_if.id;
    const cJSON* number = cJSON_GetObjectItem(data, "dpId");
    // The event type is required for a device but not for a group, whose id is known by its
    // prefix.
    if (!number || (json_string(data, "eventType") != "DP_NAME_UPDATE" &&
                    !id.starts_with(TY_CTRL_GROUP_PREFIX)))
        return;
    if (!json_find_text(data, "name")) {
        PR_ERR("dp name update invalid param");
        return;
    }
    // The number may come as text or as a JSON number.
    const uint8_t dp_id =
        cJSON_IsString(number) ? dp_id_parse(number->valuestring) : ctrl_dp_id(number);
    const std::string name = ctrl_name(json_find_text(data, "name"));
    // Set inside the update and read after it, so the event is published only for a DP that the
    // device has, and not from within the update.
    bool has_dp = false;
    (void)rori_ctrl_dev_update(id, [&](RORI_DEV_DATA_S& dev) {  // or it is gone
        TY_CTRL_DEV_DP_S* dp = dev.find_dp(dp_id);
        if (!dp) return;
        has_dp = true;
        dp->name = name;
        dp->name_at = ctrl_frame_count();
    });
    if (has_dp)
        publish_dp_name(before, dp_id, name);
    else
        PR_ERR("not find dev dp: %d", dp_id);
}

void __frame_handle_dev_update(const std::string& id, const cJSON* data) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev) return;
    take_icon(*dev, data);
    take_name(id, data);
    take_dp_name(*dev, data);
}

}  // namespace

int rori_ctrl_recv_dev_update(std::string_view dev_id, JSON_PTR data) {
    if (dev_id.empty() || !data) return OPRT_INVALID_PARM;
    // The lambda shares the tree, so it can be copied, and the tree is freed with the last copy.
    // The id becomes a string because the caller's view may not last until the frame thread runs
    // it.
    const std::shared_ptr<const cJSON> queued = std::move(data);
    return ctrl_frame_post(
        [id = std::string(dev_id), queued] { __frame_handle_dev_update(id, queued.get()); });
}
