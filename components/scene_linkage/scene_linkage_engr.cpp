#include "scene_linkage/scene_linkage_engr.h"

#include "runtime/tal_log.h"
#include "scene_linkage/cloud/takeover.h"
#include "scene_linkage/run/dp_detect.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/store/rule_storage.h"

namespace {

bool is_type(int linkage_type) {
    if (linkage_type_is_valid(linkage_type)) return true;
    PR_ERR("linkage_type:%d LINKAGE_RULE_NUM:%d", linkage_type, LINKAGE_RULE_NUM);
    return false;
}

}  // namespace

int scene_linkage_engr_modify_time_cmp(int linkage_type, int64_t modify_time) {
    if (!is_type(linkage_type)) return 0;
    LINKAGE_STO_META_S meta;
    if (const int ret = scene_linkage_storage_get_meta(linkage_type, meta); ret != 0) {
        PR_DEBUG("read rule_type:%d, sl_modify_time err. %d maybe not exist", linkage_type, ret);
        return 1;
    }
    PR_DEBUG("modify_time storage:%d, cloud:%d, rule_type:%d", int(meta.last_time),
             int(modify_time), linkage_type);
    return meta.last_time != uint32_t(modify_time);
}

void scene_linkage_engr_rule_clear(int linkage_type) {
    if (is_type(linkage_type)) (void)scene_linkage_rule_type_clear(linkage_type);  // logs
}

int scene_linkage_engr_update(int linkage_type, uint32_t total_count, int64_t modify_time,
                              const cJSON* message) {
    if (!is_type(linkage_type)) return OPRT_INVALID_PARM;
    return scene_linkage_update_from_engr(linkage_type, total_count, modify_time, message);
}

void scene_linkage_engr_rule_reload(int linkage_type) {
    if (is_type(linkage_type)) scene_linkage_rule_local_parse(linkage_type, RULE_UPLOAD_E::yes);
}

int scene_linkage_dp_detect_cmd(std::string_view dev_id, std::string_view dps,
                                std::string_view node_name, int linkage_type) {
    return scene_linkage_dp_detect_match(dev_id, dps, node_name, linkage_type, false);
}
