/*
 * Gets the devices' icons as local files and records their paths. A sync runs through one shared
 * ImageSync, which is given request_icons to ask the image service for the devices' URLs. on_files
 * takes the resulting files, sets the path in the devices with a matching URL and publishes an
 * event for each one changed. rori_ctrl_img_init must have registered it under the name that the
 * request uses.
 */
#include "svc_ctrl_center/mirror/icons.h"

#include <map>

#include "panel_services/async_event.h"
#include "panel_services/image_sync.h"
#include "panel_services/img_service.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/store.h"

namespace {

constexpr char ID_NAME[] = "ctrl_dev_img";

int request_icons() {
    const std::vector<RORI_DEV_PTR> devs = rori_ctrl_get_devs();
    if (devs.empty()) PR_DEBUG("not find dev");
    std::vector<std::string> urls;
    for (const RORI_DEV_PTR& dev : devs) {
        if (dev->icon_url.empty())
            PR_TRACE("dev: %s url is null", dev->dev_if.id.c_str());
        else
            urls.push_back(dev->icon_url);
    }
    return urls.empty() ? OPRT_OK : rori_img_service_satrt(urls, ID_NAME);
}

// Never destroyed: threads may still use it while the process exits.
ImageSync& icons() {
    static auto* sync = new ImageSync(ctrl_timer_thread(), request_icons, ctrl_job_post);
    return *sync;
}

void on_files(std::span<const RORI_IMG_FILE_S> files) {
    // The keys are views into `files`, which outlives the map. Empty URLs are kept out, so a
    // device without an icon URL matches nothing below.
    std::map<std::string_view, std::string> paths;
    for (const RORI_IMG_FILE_S& file : files) {
        PR_DEBUG("img cb url: %s path: %s", uni_printable(file.url).c_str(), file.path.c_str());
        if (!file.url.empty() && !file.path.empty() && file.path.size() <= TY_CTRL_ICON_PATH_LEN)
            paths[file.url] = file.path;
        else
            PR_ERR("img path %s can't be used", file.path.c_str());
    }

    const uint32_t limit = ctrl_store_limit().dev;
    uint32_t written = 0;
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs()) {
        const auto found = paths.find(dev->icon_url);
        if (found == paths.end() || found->second == dev->icon_path) continue;
        const auto icon = std::make_shared<TY_CTRL_ICON_EVENT_S>(dev->dev_if.id, found->second);
        const auto set_path = [&](RORI_DEV_DATA_S& now) { now.icon_path = icon->icon_path; };
        // When ctrl_store_allows says no, the path changes in memory only. A device that has gone
        // since the snapshot makes the update fail and gets no event.
        if (rori_ctrl_dev_update(icon->dev_id, set_path, ctrl_store_allows(limit, written++)))
            continue;
        PR_DEBUG("dev: %s set icon path: %s", icon->dev_id.c_str(), icon->icon_path.c_str());
        LOG_CALL(rori_async_publish_event(TY_EVENT_DEV_ICON_PATH_UPDATE, icon));
    }
}

}  // namespace

int rori_ctrl_img_init() {
    return rori_img_service_register(ID_NAME, on_files);
}

int rori_ctrl_sync_img() {
    return icons().start();
}

int rori_ctrl_set_img_delay(uint64_t delay_ms) {
    icons().set_pause(int64_t(delay_ms));
    return OPRT_OK;
}
