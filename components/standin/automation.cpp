// No rule spans several gateways.
#include "runtime/types.h"
#include "svc_gw_base/needs.h"

int lan_scene_linkage_init(std::string_view) {
    return OPRT_OK;
}

int lan_scene_linkage_master_stat_cb(int) {
    return OPRT_OK;
}
