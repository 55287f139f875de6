// kembr: the wall panel's program.
#include <unistd.h>

#include <thread>

#include "kembr/src/cloud/kembr/kembr.h"
#include "panel_svc/rori_base_event.h"
#include "ravlo_cxx/stTask.h"
#include "ravlo_cxx/system_clock.h"
#include "runtime/heap.h"
#include "tal_zigbee_host_slabs/host_child.h"

int main(int argc, char** argv) {
    heap_share();
    if (host_child_is_this(argc, argv)) host_child_main();

    ty_event_set_name_max(RORI_EVENT_NAME_MAX);
    set_clock_if_lost();
    stTask_init();
    std::thread(tickLoop).detach();

    app::Kembr::getInstance();
    for (;;) pause();
}
