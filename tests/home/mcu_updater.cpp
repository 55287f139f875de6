// A gateway that updates a device's MCU when its standard input says "ID VERSION FILE".
#include <unistd.h>

#include <filesystem>
#include <iostream>

#include "master/src/gateway.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "zigbee_svc/reliable/rori_reliable_mcu.h"

int main() {
    OwnDataPoints data_points;
    Gateway gateway("/appconfigs/config_nbx.json", data_points);
    if (gateway.start() != 0) _exit(1);

    FW_UG_S fw;
    for (std::string id, path; std::cin >> id >> fw.sw_ver >> path;) {
        fw.file_size = uint32_t(std::filesystem::file_size(path));
        if (rori_reliable_mcu_ug_start(id, fw, path) != 0) _exit(2);
    }
    for (;;) pause();
}
