// The Bluetooth host is never ready.
#include "runtime/types.h"
#include "subdev/needs.h"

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
