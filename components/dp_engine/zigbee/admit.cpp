#include "dp_engine/zigbee/admit.h"

#include "dp_engine/file/transition_engine_file_map.h"
#include "dp_engine/store/device_file.h"
#include "rori_z3/payload_log.h"

std::optional<ZG_SERVED_S> gw_zigbee_admit(std::string_view dev_id) {
    DEV_IF_PTR dev = gw_matter_engine_dev(dev_id);
    if (!dev) return std::nullopt;
    TRANS_FILE_PTR file =
        transition_file_map_find_by_file_key(gw_matter_engine_product_key(*dev, PRO_TYPE_ZIGBEE));
    if (!file) return std::nullopt;
    return ZG_SERVED_S{std::move(dev), std::move(file)};
}

SecretsGuard::SecretsGuard(const DEV_IF_S& dev) {
    if (rori_z3_has_secrets(dev.uddd)) silence_.emplace();
}
