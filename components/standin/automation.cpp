// No rules.
#include "home_security/needs.h"
#include "runtime/types.h"
#include "svc_gw_base/needs.h"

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

int secne_linkage_parse_alarm(std::string_view, std::vector<std::string>&) {
    return OPRT_OK;
}
