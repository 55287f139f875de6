// master: the gateway program.
#include <unistd.h>

#include <cstdio>
#include <thread>

#include "master/src/gateway.h"
#include "master/src/own_data_points.h"
#include "ravlo_cxx/stTask.h"
#include "ravlo_cxx/system_clock.h"
#include "runtime/heap.h"
#include "storage/rcd_db.h"
#include "tal_zigbee_host_slabs/host_child.h"

int main(int argc, char** argv) {
    heap_share();
    if (host_child_is_this(argc, argv)) host_child_main();

    stTask_init();
    std::thread(tickLoop).detach();

    OwnDataPoints data_points;
    Gateway gateway("/appconfigs/config_nbx.json", data_points);
    set_clock_if_lost();
    if (const int ret = gateway.start(); ret != 0) {
        std::fprintf(stderr, "the gateway did not start: %d\n", ret);
        (void)rcd_db_save_all();  // it may have changed something before
        _exit(1);                 // not exit(): parts of it run already
    }
    for (;;) pause();
}
