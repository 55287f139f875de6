// No Bluetooth mesh, no Matter, no mirrored data points, no upgrades of groups.
#include "runtime/types.h"
#include "subdev/cloud/subdev_group_upgrade.h"
#include "subdev/cloud/subdev_matter.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "subdev/mirror/mirror.h"

int subdev_sigmesh_init() {
    return OPRT_OK;
}

int subdev_sigmesh_active() {
    return OPRT_OK;
}

int subdev_sigmesh_need_sync() {
    return OPRT_OK;
}

int subdev_sigmesh_cfg_clear() {
    return OPRT_OK;
}

int subdev_sigmesh_get_key(GW_SIGMESH_IF_S&) {
    return OPRT_COM_ERROR;
}

int subdev_matter_init() {
    return OPRT_OK;
}

int subdev_dp_subscribe_ext_reg() {
    return OPRT_OK;
}

int gw_subdev_dp_subscribe_get(std::string_view, uint8_t, std::vector<DP_SUBSCRIBER_S>&) {
    return OPRT_COM_ERROR;
}

int gw_subdev_dp_sync_transfer_init() {
    return OPRT_OK;
}

int subdev_group_upgrade_active() {
    return OPRT_OK;
}
