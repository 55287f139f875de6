// The services that the device OS starts, for tests of the device OS alone.
#include "components/svc_devos/devos_world.h"
#include "svc_devos/rori_devos_health.h"
#include "svc_devos/rori_devos_mqc.h"
#include "svc_devos/rori_svc_devos_daemons.h"
#include "svc_devos/ty_meta_report.h"

int rori_devos_health_init(uint32_t, uint32_t) {
    return 0;
}
int rori_devos_health_add_node(uint32_t, uint32_t, std::function<bool()>, std::function<void()>) {
    return 0;
}
int rori_svc_devos_daemons_start() {
    note("daemons");
    return 0;
}
int rori_svc_devos_attach_update(std::span<const GW_ATTACH_ATTR_S>) {
    return 0;
}
void rori_svc_devos_enable_attach_update(int) {}
int rori_svc_devos_attach_update_enabled() {
    return 1;
}
int rori_devos_mqc_init() {
    return 0;
}
int ty_meta_report_init() {
    return 0;
}
int ty_meta_report_update(const cJSON*, int) {
    return 0;
}
