/*
 * Asks the image service for the scenes' icon files and notes the path of each file with its
 * scene. A sync goes through ImageSync, which is given __sync_img to collect the URLs and post_job
 * to queue work on scene_jobs(). The service answers through __img_service_cb, registered under
 * the same ID_NAME as the request; it stores the new paths, then publishes them.
 */
#include "panel_scenes/scene_images.h"

#include <map>

#include "panel_scenes/scene_actions.h"
#include "panel_scenes/scene_events.h"
#include "panel_scenes/scene_store.h"
#include "panel_services/image_sync.h"
#include "panel_services/img_service.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/ctrl_events.h"

namespace {

constexpr char ID_NAME[] = "scene_img";

int __sync_img() {
    std::vector<std::string> urls;
    const std::vector<RORI_SCENE_NODE_S> nodes = scene_store_all();
    // Without a scene the screen is told here already, and scene_images_follow relies on that when
    // it gets this result.
    if (nodes.empty()) {
        PR_DEBUG("not find scene");
        scene_lists_changed();
        return OPRT_NOT_FOUND;
    }
    for (const RORI_SCENE_NODE_S& node : nodes) {
        if (node.rule->icon.empty()) continue;
        PR_DEBUG("scene list[%d]:%s.", int(urls.size()), uni_printable(node.rule->icon).c_str());
        urls.push_back(node.rule->icon);
    }
    return urls.empty() ? OPRT_OK : rori_img_service_satrt(urls, ID_NAME);
}

int post_job(const std::function<void()>& job) {
    return scene_jobs().post([job](HOME_NO) { job(); });
}

// Never destroyed: threads may still use it while the process exits.
ImageSync& images() {
    static auto* sync = new ImageSync(scene_thread(), __sync_img, post_job);
    return *sync;
}

std::vector<TY_SCENE_ICON_EVENT_S> set_paths(std::span<const RORI_IMG_FILE_S> files) {
    // The views point into `files`, so the map must not outlive this call.
    std::map<std::string_view, std::string_view> paths;  // by URL
    for (const RORI_IMG_FILE_S& file : files) paths[file.url] = file.path;

    std::vector<TY_SCENE_ICON_EVENT_S> changed;
    for (RORI_SCENE_NODE_S& node : scene_store_all()) {
        const auto path = paths.find(node.rule->icon);
        // Scenes whose path is the same already cause no write and no event.
        if (path == paths.end() || node.icon_path == path->second) continue;
        node.icon_path = path->second;
        PR_DEBUG("scene id:%s, name:%s,icon_path:%s.", node.id().c_str(),
                 uni_printable(node.rule->info.name).c_str(), node.icon_path.c_str());
        scene_store_put(node);
        // changed.size() is the number of scenes changed before this one, 0 for the first. Where
        // the store doesn't allow it, the path is still put and told, but not written.
        if (scene_store_allows(uint32_t(changed.size()))) LOG_CALL(rori_scene_data_write(node));
        changed.push_back({node.id(), node.icon_path});
    }
    return changed;
}

void __img_service_cb(std::span<const RORI_IMG_FILE_S> files) {
    if (files.empty()) {
        PR_ERR("invalid param");
        return;
    }
    std::vector<TY_SCENE_ICON_EVENT_S> changed;
    // Events go out only after change() has returned, since subscribers may call back into the
    // scenes.
    scene_jobs().change([&] { changed = set_paths(files); });
    for (const TY_SCENE_ICON_EVENT_S& icon : changed) {
        PR_DEBUG("publish scene id:%s path:%s", icon.id.c_str(), icon.icon_path.c_str());
        rori_ctrl_publish(TY_EVENT_SCENE_ICON_PATH_UPDATE, &icon);
    }
    scene_lists_changed();
}

}  // namespace

int rori_iot_scene_img_sync_init() {
    return rori_img_service_register(ID_NAME, __img_service_cb);
}

int rori_scene_sync_img() {
    return images().start();
}

int rori_scene_img_sync_delay_set(uint32_t delay_ms) {
    images().set_pause(delay_ms);
    return OPRT_OK;
}

void scene_lists_changed() {
    PR_DEBUG("scene sync type: %d", TY_CTRL_INFO_SCENES);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_SCENES);
}

void scene_images_follow() {
    const int ret = rori_scene_sync_img();
    if (ret == OPRT_NOT_FOUND) return;  // the screen was told that there are none
    // The screen is told even so: the lists have changed, with or without images.
    if (ret != OPRT_OK) PR_ERR("call %s return %d", "rori_scene_sync_img()", ret);
    scene_lists_changed();
}
