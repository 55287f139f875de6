#include "engineering/hand_over.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <optional>
#include <vector>

#include "engineering/engr_callbacks.h"
#include "engineering/engr_site.h"
#include "group_scene/group_scene_sto.h"
#include "gw_cntl/cloud_worker.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "storage/live_file.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "subdev/subdev_sto.h"
#include "svc_gw_base/rori_iot_api.h"
#include "wifi_provisioning/link/wifi_state.h"

namespace fs = std::filesystem;

namespace {

enum ENGR_STAT_E : int { STAT_COPIED = 1, STAT_CONVERTED = 2, STAT_UPLOADED = 3 };

constexpr char KV_STORE[] = "rori_user.db";
constexpr int UPLOADS_MAX = 3;
constexpr int64_t UPLOAD_AGAIN_MS = 30'000;

int read_stat(int& stat) {
    std::string text;
    const int ret = wd_common_read(ENGR_STAT_KEY, text);
    if (ret == 0) stat = std::atoi(text.c_str());
    if (ret != 0 && ret != OPRT_NOT_FOUND) PR_ERR("wd_common_read err:%d", ret);
    return ret;
}

int write_stat(ENGR_STAT_E stat) {
    const int ret = wd_common_write(ENGR_STAT_KEY, with_nul(std::to_string(stat)));
    if (ret != 0) PR_ERR("wd_common_write ret:%d", ret);
    return ret;
}

// --- the copy

using NAMES = std::vector<std::string>;

// The files at any depth, by their names under the folder. A folder that isn't there has none.
std::optional<NAMES> files_in(const fs::path& folder) {
    NAMES names;
    std::error_code error;
    if (!fs::exists(folder, error) && !error) return names;
    for (fs::recursive_directory_iterator at(folder, error), end; !error && at != end;
         at.increment(error)) {
        std::error_code gone;  // a temporary file of a store
        if (!at->is_directory(gone)) names.push_back(at->path().lexically_relative(folder));
    }
    if (!error) return names;
    PR_ERR("%s: %s", folder.c_str(), error.message().c_str());
    return std::nullopt;
}

// The key-value store first: without it, what is left is nobody's.
int remove_home(const fs::path& folder) {
    const std::optional<NAMES> names = files_in(folder);
    if (!names) return OPRT_COM_ERROR;
    for (const char* begin : {KV_STORE, "rori_enckey.db", "rcdDb/", "grp_sce_"})
        for (const std::string& name : *names)
            if (name.starts_with(begin) && remove_file(folder / name) != 0) return OPRT_COM_ERROR;
    return 0;
}

bool stays_behind(const std::string& name) {
    return name.ends_with("_bak_new") || std::ranges::count(ENGR_CONFIG_FILES, name) > 0;
}

int copy_one(const fs::path& from, const fs::path& to, const fs::path& name) {
    fs::path folder = to;
    for (const fs::path& part : name.parent_path())
        if (const int ret = make_folder(folder /= part); ret != 0) return ret;
    std::string bytes;
    const int ret = rori_iot_read_file(from / name, bytes);
    return ret == 0 ? replace_file(to / name, bytes_of(bytes)) : ret;
}

// --- the conversion

int rewrite_devices(int (*rewrite)(DEV_IF_S dev)) {
    return subdev_sto_if_safe_run([rewrite] {
        PR_DEBUG("Begin Load Devices");
        std::vector<DEV_IF_S> devices;
        int ret = subdev_sto_if_read_all([&](const DEV_IF_S& dev) {
            devices.push_back(dev);
            return 0;
        });
        for (auto dev = devices.begin(); ret == 0 && dev != devices.end(); ++dev)
            ret = rewrite(*dev);
        return ret == 0 ? rcd_db_save_all() : ret;
    });
}

int delete_if_unbound(DEV_IF_S dev) {
    const int ret = dev.bind ? 0 : subdev_sto_if_delete(dev.id);
    if (ret != 0) PR_ERR("dev del err:%d, id:%s", ret, dev.id.c_str());
    return ret;
}

int set_unbound(DEV_IF_S dev) {
    dev.bind = false;
    const int ret = subdev_sto_if_write(dev);
    if (ret != 0) PR_ERR("dev write err:%d", ret);
    return ret;
}

// Once "gw_wsm" is written, an unbound device may be one that the conversion has unbound.
int drop_strays() {
    GW_WSM wsm;
    if (const int ret = wd_gw_wsm_read(wsm); ret != 0) return ret;
    return wsm.stat == GW_STAT_UNACTIVE ? 0 : rewrite_devices(delete_if_unbound);
}

int __update_normal_pid_after_engineer_finish(std::string_view pid, uint8_t abi) {
    GW_DI di;
    if (const int ret = wd_gw_desc_if_read(di); ret != 0) {
        PR_ERR("desc read err:%d", ret);
        return ret;
    }
    PR_DEBUG("__update_normal_pid_after_engineer_finish:%s, %s, %d, %d", di.pk.c_str(),
             std::string(pid).c_str(), di.dtp, abi);
    di.pk = pid;
    di.abi = abi;
    return wd_gw_desc_if_write(di);
}

int write_fresh_wsm() {
    constexpr uint8_t BY_SNIFFING = 1, BY_ACCESS_POINT = 2, START_MODE_LAST = 3;
    const auto& [method, start_mode] = rori_wifi_get_nc_cfg();
    GW_WSM wsm;
    wsm.stat = GW_STAT_UNACTIVE;
    if ((method == 0 || method == 3) && start_mode <= START_MODE_LAST)
        wsm.nc_tp = start_mode % 2 == 1 ? BY_SNIFFING : BY_ACCESS_POINT;
    return wd_gw_wsm_write(wsm);
}

// --- the upload

CLOUD_DELAY wait_for_cloud();
CLOUD_DELAY complete();

struct STATE_S {
    CloudWorker worker{wait_for_cloud, complete, cloud_place("engr_done")};

    std::mutex mtx;  // guards everything below
    std::string folder;
    ENGR_DONE_CB done;
    bool needs_cloud = true;
    int failed_uploads = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

CLOUD_DELAY wait_for_cloud() {
    std::unique_lock lock(state().mtx);
    const bool needs_cloud = state().needs_cloud;
    lock.unlock();
    return needs_cloud ? cloud_wait() : std::nullopt;
}

int give_up_without(const std::string& path) {
    std::error_code error;
    if (fs::exists(path, error) || error) return 0;
    PR_NOTICE("%s not exist, delete engineer stat", path.c_str());
    LOG_CALL(wd_common_delete(ENGR_STAT_KEY));
    return OPRT_ENGR_NO_FILE;
}

CLOUD_DELAY upload_again(STATE_S& st) {
    std::unique_lock lock(st.mtx);
    if (++st.failed_uploads < UPLOADS_MAX) return UPLOAD_AGAIN_MS;
    lock.unlock();
    PR_ERR("try count more than necessary");
    return {};
}

CLOUD_DELAY complete() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const std::string folder = st.folder;
    const ENGR_DONE_CB done = st.done;
    lock.unlock();

    int stat = 0;
    if (read_stat(stat) != 0) return {};
    if (stat == STAT_CONVERTED) {
        if (bool all_bound = false; gw_get_bind_status(all_bound) != 0 || !all_bound) {
            PR_DEBUG("sub device not fully bind");
            return {};
        }
        if (const int ret = gw_put_cloud_config(folder); ret != 0) {
            PR_ERR("gw_put_cloud_config ret:%d", ret);
            return ret == OPRT_ENGR_NO_FILE ? std::nullopt : upload_again(st);
        }
        PR_NOTICE("engineer upload cloud config success");
        if (write_stat(STAT_UPLOADED) != 0) return {};
    }
    if (done(folder) == 0) LOG_CALL(wd_common_delete(ENGR_STAT_KEY));
    return {};
}

}  // namespace

std::string engr_folder() {
    return fs::path(rori_get_config().storage_path) / "engineer/";
}

int engr_hand_over_begin() {
    if (const int ret = write_stat(STAT_COPIED); ret != 0) return ret;
    const auto& own_way = gw_engineer_cbs_get().infra.sync_config;
    if (!own_way) PR_DEBUG("user default way to sync config file");
    const STEP_S steps[] = {
        {"rcd_db_save_all ret:", rcd_db_save_all},
        {"group_scene_save_check ret:", group_scene_save_check},
        {"sync config ret:", own_way ? own_way : util_engr_sync_config_files},
    };
    return run_steps(steps);
}

int util_engr_sync_config_files() {
    const fs::path from = fs::path(util_engr_get_config_path()).parent_path();
    const fs::path to = from.parent_path();
    std::optional<NAMES> names = from.filename() == "engineer" ? files_in(from) : std::nullopt;
    if (!names || std::ranges::count(*names, KV_STORE) == 0) {
        PR_ERR("stat file error:%s", (from / KV_STORE).c_str());
        return OPRT_COM_ERROR;
    }
    std::erase_if(*names, stays_behind);
    std::ranges::stable_partition(*names, [](auto& name) { return !name.starts_with(KV_STORE); });
    if (remove_home(to) != 0) return OPRT_COM_ERROR;
    for (const std::string& name : *names)
        if (copy_one(from, to, name) != 0) return OPRT_COM_ERROR;
    return 0;
}

int gw_engineer_normal_sync(std::string_view pid, uint8_t abi) {
    if (pid.empty()) {
        PR_ERR("Invalid Param. gw init fails");
        return OPRT_INVALID_PARM;
    }
    int stat = 0;
    if (const int ret = read_stat(stat); ret != 0) return ret;
    PR_DEBUG("engr stat %d", stat);
    if (stat != STAT_COPIED) return 0;
    PR_NOTICE("Engineer need sync.\n");
    const STEP_S steps[] = {
        {"traversal del unbind err:", drop_strays},
        {"desc write err:", [&] { return __update_normal_pid_after_engineer_finish(pid, abi); }},
        {"actv write err:", [] { return wd_gw_actv_if_write({}); }},
        {"wsm write err:", write_fresh_wsm},
        {"traversal set unbind err:", [] { return rewrite_devices(set_unbound); }},
        {"engineer_sync_config ret:", [] { return write_stat(STAT_CONVERTED); }},
    };
    const int ret = run_steps(steps);
    if (ret == 0) PR_NOTICE("engineer sync success");
    return ret;
}

bool engr_hand_over_is_unconverted() {
    int stat = 0;
    return read_stat(stat) == 0 && stat == STAT_COPIED;
}

int gw_engineer_check(const std::string& folder, ENGR_DONE_CB done) {
    int stat = 0;
    if (const int ret = read_stat(stat); ret != 0) return ret;
    PR_DEBUG("gw_engr_to_normal g_engineer_path:%s", folder.c_str());
    PR_DEBUG("engr stat %d", stat);
    if (const int ret = give_up_without(folder); ret != 0) return ret;
    if (stat != STAT_CONVERTED && stat != STAT_UPLOADED) return 0;

    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.folder = folder;
    st.done.swap(done);
    st.needs_cloud = stat == STAT_CONVERTED;
    const bool is_retrying = st.needs_cloud && st.failed_uploads > 0;
    lock.unlock();
    if (!is_retrying) return st.worker.start(0);
    PR_DEBUG("upload config timer already started");
    return 0;
}

// File by file, so that none comes back after a power cut.
int engineer_dir_remove(const std::string& folder) {
    LOG_CALL(rori_iot_ext_engr_dev_flag_create(false));
    const std::optional<NAMES> names = files_in(folder);
    if (!names) return OPRT_COM_ERROR;
    for (const std::string& name : *names)
        if (const int ret = remove_file(fs::path(folder) / name); ret != 0) return ret;
    std::error_code error;
    fs::remove_all(folder, error);
    LOG_CALL(rori_iot_gw_log_persist_trigger());
    return error ? OPRT_COM_ERROR : 0;
}

int gw_get_bind_status(bool& all_bound) {
    uint32_t bound = 0, waiting = 0;
    const int ret = gw_subdev_get_num(bound, waiting);
    if (ret == 0)
        all_bound = waiting == 0;
    else
        PR_ERR("wd_dev_if_read err:%d", ret);
    return ret;
}

int gw_put_cloud_config(const std::string& folder) {
    const std::string path = fs::path(folder) / ENGR_CLOUD_CONFIG;
    if (const int ret = give_up_without(path); ret != 0) return ret;
    std::string text;
    if (const int ret = rori_iot_read_file(path, text); ret != 0) {
        PR_ERR("rori_iot_read_file:%s ret:%d", path.c_str(), ret);
        return ret;
    }
    const int ret = rori_iot_upload_construction_config(text);
    if (ret != 0) PR_ERR("rori_iot_put_cloud_config ret:%d", ret);
    return ret;
}
