// Knows no device.
#include "svc_gw_base/needs.h"

std::shared_ptr<const DEV_IF_S> rori_iot_get_dev_if(std::string_view) {
    return nullptr;
}
