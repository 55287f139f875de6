// `kembr` has no translation engine: no device has a bridge type or a file.
#include "rori_z3/needs/translation.h"
#include "runtime/types.h"

void gw_zigbee_bridge_light_type_get(const TY_Z3_DEV_IF_S&, uint32_t&) {}
int gw_zigbee_bridge_set_uddd2_type_join(const TY_Z3_DEV_IF_S&, uint32_t, uint32_t&) {
    return OPRT_COM_ERROR;
}
int gw_zigbee_bridge_set_uddd2_type(const TY_Z3_DEV_IF_S&, uint32_t, uint32_t&) {
    return OPRT_COM_ERROR;
}
int gw_zigbee_bridge_bind_trans_file(std::string_view) {
    return OPRT_NOT_SUPPORTED;
}
