#include "tests/components/engineering/site_world.h"

#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "engineering/engr_site.h"
#include "engineering/hand_over.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "scene_linkage/store/rule_storage.h"
#include "storage/gw_records.h"
#include "storage/live_file.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "storage/store_file.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_sto.h"

namespace {

constexpr char GROUP_FILE[] = "grp_sce_save_file";

}  // namespace

int SiteWorld::in_the_mode(const std::function<int()>& work) const {
    return run(true, work);
}

int SiteWorld::in_normal_mode(const std::function<int()>& work) const {
    return run(false, work);
}

int SiteWorld::run(bool is_site, const std::function<int()>& work) const {
    const pid_t child = fork();
    if (child == 0) {
        (void)tal_log_create_manage_and_init(LOG_LEVEL_ERR, 1024, [](std::string_view) {});
        const JSON_PTR config(
            cJSON_Parse((R"({"storage_path":)" + json_quoted(folder_) + '}').c_str()));
        if (rori_set_config(config.get()) != 0) _exit(2);
        const std::string path = is_site ? engr_folder() : folder_;
        std::filesystem::create_directories(path);
        util_engr_set_config_path(path);
        (void)subdev_limit_set_max(1024);
        if (ws_db_init(path) != 0 || rcd_db_init(path) != 0) _exit(2);
        _exit(work() == 0 ? 0 : 1);
    }
    int status = 0;
    return waitpid(child, &status, 0) == child && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

int fill_stores(const std::string& name, int devices) {
    GW_DI di;
    di.id = di.pk = name;
    GW_AI ai;
    ai.lckey = name;
    GW_WSM wsm;
    wsm.stat = GW_STAT_ACTIVE;
    int ret = wd_gw_desc_if_write(di) | wd_gw_actv_if_write(ai) | wd_gw_wsm_write(wsm);
    for (int i = 0; i <= devices; i++) {
        DEV_IF_S dev;
        dev.id = name + std::to_string(i);
        dev.pk = "homelight0000001";
        dev.sw_ver = "1.0.0";
        dev.bind = i < devices;
        ret |= subdev_sto_if_write(dev);
    }
    ret |= scene_linkage_storage_init();
    ret |= scene_linkage_storage_write(0, name, R"({"id":)" + json_quoted(name) + '}');
    ret |= replace_file(wd_common_get_path() + GROUP_FILE, bytes_of(name));
    ret |= engr_config_write(ENGR_CLOUD_CONFIG, "{}");
    return ret | rcd_db_save_all();
}

std::string stores_shown() {
    GW_DI di;
    GW_AI ai;
    GW_WSM wsm;
    std::string groups;
    if ((wd_gw_desc_if_read(di) | wd_gw_actv_if_read(ai) | wd_gw_wsm_read(wsm) |
         rori_iot_read_file(wd_common_get_path() + GROUP_FILE, groups) |
         scene_linkage_storage_init()) != 0)
        return "unreadable";
    std::string text = "product " + di.pk + ", key '" + ai.lckey + "', state " +
                       std::to_string(wsm.stat) + ", groups " + groups;
    (void)scene_linkage_storage_read_all(0, [&](const std::string& id, const std::string&) {
        text += ", rule " + id;
        return 0;
    });
    (void)subdev_sto_if_read_all([&](const DEV_IF_S& dev) {
        text += ", " + dev.id + (dev.bind ? " bound" : "");
        return 0;
    });
    return text;
}

int convert_site() {
    return gw_engineer_normal_sync("normal", 1);
}
