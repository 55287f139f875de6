// wifi_gateway METHOD START_MODE: `master` on a board with simulated radios.
#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "master/src/gateway.h"
#include "ravlo_cxx/stTask.h"
#include "tal_zigbee_host_slabs/host_child.h"
#include "tests/home/air/sim_radios.h"

// Runs one gateway on simulated Wi-Fi and Bluetooth until the process is killed; the two arguments
// become its last parameter.
int main(int argc, char** argv) {
    if (host_child_is_this(argc, argv)) host_child_main();
    if (argc != 3 || !sim_wifi_start()) return 1;
    stTask_init();
    std::thread(tickLoop).detach();

    OwnDataPoints data_points;
    Gateway gateway("/appconfigs/config_nbx.json", data_points,
                    {uint8_t(std::atoi(argv[1])), uint8_t(std::atoi(argv[2]))});
    // Leaves with _exit, because returning would destroy the gateway while the detached tick
    // thread still runs.
    if (gateway.start() != 0 || !sim_ble_host_start()) _exit(1);
    for (;;) pause();
}
