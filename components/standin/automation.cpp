// No groups, scenes or rules.
#include "runtime/types.h"
#include "subdev/needs.h"
#include "svc_gw_base/needs.h"

int group_scene_serve_init(std::string_view) {
    return OPRT_OK;
}

int group_scene_query_delay_start() {
    return OPRT_OK;
}

int group_scene_relation_query_start() {
    return OPRT_OK;
}

int group_scene_data_clear() {
    return OPRT_OK;
}

int group_scene_del_store_by_dev(std::string_view) {
    return OPRT_OK;
}

void scene_linkage_set_init_sync_cloud(int) {}

int scene_linkage_init() {
    return OPRT_OK;
}

int scene_linkage_update_from_server(int, uint32_t) {
    return OPRT_OK;
}

int scene_linkage_rule_storage_clear_all() {
    return OPRT_OK;
}

int scene_linkage_set_app_inited(int inited) {
    return inited;
}

int lan_scene_linkage_init(std::string_view) {
    return OPRT_OK;
}

int lan_scene_linkage_master_stat_cb(int) {
    return OPRT_OK;
}
