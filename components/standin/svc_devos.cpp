// A device OS that refuses nothing and knows nothing.
#include "runtime/types.h"
#include "svc_rori_cloud/needs.h"

int rori_devos_get_upgrade_cmd_allow() {
    return 0;
}

std::optional<STRIDE_INFO_S> rori_devos_stride_get_info() {
    return std::nullopt;
}

std::optional<DEVOS_ACTIVE_API_S> rori_devos_get_active_api() {
    return std::nullopt;
}

int get_last_reset_region(std::string&) {
    return OPRT_NOT_FOUND;
}
