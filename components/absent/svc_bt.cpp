// The panel has no Bluetooth.
#include "runtime/types.h"
#include "smart_frame/needs.h"
#include "svc_gw_base/needs.h"

int rori_bt_link_init() {
    return OPRT_OK;
}

int rori_ble_is_connected() {
    return 0;
}
