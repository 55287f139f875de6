// The panel reaches no Wi-Fi device on the LAN.
#include "lan_device/rori_lan_dev.h"

#include "runtime/types.h"

int rori_lan_dev_init() {
    return OPRT_OK;
}
