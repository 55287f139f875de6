// The panel has no Bluetooth.
#include "runtime/types.h"
#include "smart_frame/needs.h"
#include "subdev/needs.h"
#include "svc_bt/ble_link.h"

int rori_bt_link_init() {
    return OPRT_OK;
}

int rori_ble_is_connected() {
    return 0;
}

int rori_ble_mid_req_2004(const MESH_HOST_REQ_S&) {
    return MESH_HOST_NOT_READY;
}

int rori_ble_mid_req_2005(const MESH_HOST_REQ_S&) {
    return MESH_HOST_NOT_READY;
}

int rori_ble_mid_req_2008(uint8_t, uint8_t) {
    return OPRT_OK;
}

int rori_ble_mid_not_supported() {
    return OPRT_NOT_SUPPORTED;
}
