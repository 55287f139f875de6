#include "engineering/engr_site.h"

#include <mutex>

#include "engineering/agent/commands.h"
#include "engineering/agent/request.h"
#include "engineering/engr_callbacks.h"
#include "group_scene/group_scene.h"
#include "gw_cntl/gw_cntl.h"
#include "lan_cluster/lan_dev_base.h"
#include "runtime/bytes.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "scene_linkage/cluster/lan_scene_linkage.h"
#include "scene_linkage/run/rule_manager.h"
#include "scene_linkage/scene_linkage_engr.h"
#include "scene_linkage/store/rule_storage.h"
#include "storage/live_file.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "subdev/cloud/subdev_bind.h"
#include "wifi_provisioning/link/wifi_state.h"

namespace {

constexpr int NO_MEMBER = -9;

struct STATE_S {
    std::mutex mtx;  // guards the path
    std::string config_path;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- rules

bool can_be_stored(const cJSON* rules) {
    if (!cJSON_IsArray(rules)) return false;
    for (const cJSON* rule = rules->child; rule; rule = rule->next)
        if (!scene_linkage_storage_id_fits(json_string(rule, "id"))) return false;
    return true;
}

int replace_rules(int linkage_type, uint32_t count, int64_t modify_time, const cJSON* message) {
    if (!scene_linkage_rule_exe_is_init()) return OPRT_COM_ERROR;  // before the tool's bind
    if (count == 0) {
        scene_linkage_engr_rule_clear(linkage_type);
        return scene_linkage_engr_check();
    }
    if (scene_linkage_engr_modify_time_cmp(linkage_type, modify_time) != 1) {
        PR_DEBUG("scene no changed.");
        return 0;
    }
    if (!can_be_stored(cJSON_GetObjectItem(message, "rules"))) return OPRT_COM_ERROR;
    PR_DEBUG("modify time not match. reset and download");
    scene_linkage_engr_rule_clear(linkage_type);
    const int ret = scene_linkage_engr_update(linkage_type, count, modify_time, message);
    if (ret == 0)
        scene_linkage_engr_rule_reload(linkage_type);
    else
        scene_linkage_engr_rule_clear(linkage_type);
    return ret;
}

// --- the activation

// The rules of this gateway run also when the cluster doesn't.
void __init_module_in_active() {
    PR_DEBUG("__init_module_in_active");
    LOG_CALL(scene_linkage_storage_set_mode(1));
    const std::string gw_id = get_gw_cntl()->gw_if.id;
    if (const int ret = lan_dev_base_module_init(gw_id); ret != 0) PR_ERR("init fail:%d", ret);
    if (const int ret = lan_scene_linkage_init(gw_id); ret != 0)
        PR_ERR("lan link init fail:%d", ret);
}

}  // namespace

// --- files

void util_engr_set_config_path(std::string path) {
    PR_DEBUG("config_path:%s", path.c_str());
    const std::lock_guard lock(state().mtx);
    state().config_path = std::move(path);
}

std::string util_engr_get_config_path() {
    const std::lock_guard lock(state().mtx);
    return state().config_path;
}

int engr_config_write(const char* name, std::string_view text) {
    const std::string path = util_engr_get_config_path() + name;
    PR_DEBUG("%s, len:%zu", path.c_str(), text.size());
    if (!text.empty() && replace_file(path, bytes_of(text)) == 0) return 0;
    PR_ERR("write data to %s error", path.c_str());
    return OPRT_COM_ERROR;
}

int util_engr_rm_config_files() {
    const std::string folder = util_engr_get_config_path();
    if (folder.empty()) return 0;  // before "dev.init"
    int ret = 0;
    for (const char* name : ENGR_CONFIG_FILES)
        if (remove_file(folder + name) != 0) ret = OPRT_COM_ERROR;
    return ret;
}

int util_engr_reset() {
    (void)engr_lan_report_gw_reset();  // no tool may be there
    const auto& reset_files = gw_engineer_cbs_get().infra.reset_files;
    return reset_files ? reset_files() : util_engr_rm_config_files();
}

// --- products

int engr_product_find(const cJSON* list, std::string_view pid, JSON_PTR& product) {
    const cJSON* products = cJSON_GetObjectItem(list, "products");
    if (!cJSON_IsArray(products)) return NO_MEMBER;
    for (const cJSON* entry = products->child; entry; entry = entry->next) {
        const char* its = json_find_text(entry, "pid");
        if (!its) return NO_MEMBER;
        if (!uni_same_text(its, pid)) continue;
        product.reset(cJSON_Duplicate(entry, true));
        return 0;
    }
    PR_ERR("pid: %s not found", uni_printable(pid).c_str());
    return OPRT_NOT_FOUND;
}

int engr_gw_get_schema(std::string_view pid, JSON_PTR& product) {
    std::string text;
    if (const int ret = rori_iot_read_file(util_engr_get_config_path() + ENGR_PRODUCTS, text))
        return ret;
    const JSON_PTR list(cJSON_Parse(text.c_str()));
    return list ? engr_product_find(list.get(), pid, product) : OPRT_BAD_JSON;
}

// --- the radio

int util_engr_set_channel(const cJSON* request) {
    constexpr int FIRST = 11, LAST = 26;
    const auto channel = engr_number(request, "channel", FIRST, LAST);
    if (!channel) {
        PR_ERR("data format error");
        return OPRT_INVALID_PARM;
    }
    const auto& set = gw_engineer_cbs_get().zigbee.channel_set;
    const int ret = set ? set(int(*channel)) : 0;
    if (ret != 0) PR_ERR("set channel error");
    return ret;
}

int util_engr_get_channel(int& channel) {
    const auto& get = gw_engineer_cbs_get().zigbee.channel_get;
    const int ret = get ? get(channel) : 0;
    if (ret != 0) PR_ERR("get channel error:%d", ret);
    return ret;
}

void util_engr_subdev_remove_all() {
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND))
        LOG_CALL(group_scene_del_store_by_dev(node->id));
    LOG_CALL(gw_subdev_clear_ext_data_all());
}

// --- rules

int util_engr_linkage_update(int linkage_type, const cJSON* message, std::string& error) {
    constexpr int64_t EXACT_MAX = int64_t{1} << 53;  // in a JSON number
    const auto count = engr_number(message, "totalCount", 0, UINT32_MAX);
    if (!count) {
        error = "do not have totalCount";
        PR_ERR("do not have totalCount, can not happen");
        return NO_MEMBER;
    }
    PR_DEBUG("get linkage totalcnt:%u", unsigned(*count));
    const auto modify_time = engr_number(message, "gmtModified", 0, EXACT_MAX);
    if (count != 0 && !modify_time) {
        error = "do not have lastGmtModified";
        PR_ERR("resp do not have lastGmtModified, can not happen");
        return NO_MEMBER;
    }
    if (replace_rules(linkage_type, uint32_t(*count), modify_time.value_or(0), message) == 0 &&
        rcd_db_save_all() == 0)
        return 0;
    error = "update scene error";
    return OPRT_COM_ERROR;
}

// --- the activation

int util_engr_set_active(uint8_t stat) {
    if (stat != GW_STAT_ACTIVE) return OPRT_INVALID_PARM;
    __init_module_in_active();
    const uint8_t method = rori_wifi_get_nc_cfg().mthd;
    const auto change = [&](GW_CNTL_S& gw) {
        gw.gw_wsm.stat = stat;
        if (method == 2 || method == 4 || method == 5) gw.gw_wsm.md = 0;
        return 0;
    };
    if (const int ret = gw_cntl_update(change, GW_STORE_WSM); ret != 0) {
        PR_ERR("write wsm err:%d", ret);
        return ret;
    }
    if (const auto tell = get_gw_cntl()->cbs.active_stat_cb) tell(GW_STATUS_ACTIVATED);
    return 0;
}
