// No phone over Bluetooth.
#include "smart_frame/needs.h"

int rori_ble_is_connected() {
    return 0;
}
