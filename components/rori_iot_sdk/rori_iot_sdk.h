// The door into the gateway core, in the order in which an application comes in:
//
//   rori_load_config(file)             gw_cntl/rori_iot_config.h
//   rori_iot_init(storage path)        stores, cloud connection, data points
//   rori_iot_set_gw_prod_info(...)     storage/gw_records.h: who this gateway is
//   rori_iot_reg_gw_app_cb(cbs)        rori_iot_sdk/sdk_handlers.h
//   rori_iot_sdk_gw_enable(1)          the gateway's own services
//   (services register: Zigbee, the application's data points)
//   rori_iot_sdk_init(pid, version)    links and device OS; the life of the
//                                      gateway goes on in other threads from here
//   rori_iot_sdk_start()               sub-devices, requests of the cloud
//
// All from one thread. Results are 0 or the code of the step that failed; then
// end the process, nothing is undone. What was started lives as long as it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "storage/gw_records.h"

struct RORI_INIT_PARAM_S {
    uint32_t storage_mode = 1;  // 1: open the stores
    std::string environment;    // of the online log
    std::string log_seq_path;   // folder of the log sequences
};
// `storage_path` ends with "/". Without `param` all is under the storage path.
int rori_iot_init(const std::string& storage_path,
                  const std::optional<RORI_INIT_PARAM_S>& param = {});

int rori_iot_sdk_gw_enable(int enable);

// The mode is not used; method and start mode choose when and how a phone can hand
// over the Wi-Fi's name and password (wifi_provisioning/control/wifi_reset.h).
int rori_iot_sdk_init(uint8_t mode, uint8_t mthd, uint8_t wifi_start_mode,
                      const std::string& product_id, const std::string& version,
                      std::span<const GW_ATTACH_ATTR_S> attrs);
inline int rori_iot_sdk_init(const std::string& product_id, const std::string& version) {
    return rori_iot_sdk_init(2, 0, 0, product_id, version, {});
}
// The same for a gateway in the hands of an installer, which stays offline.
int rori_iot_sdk_engr_init(uint8_t net_mode, const std::string& product_id,
                           const std::string& version, std::span<const GW_ATTACH_ATTR_S> attrs);

int rori_iot_sdk_start();  // once; a failed step is logged and the next one runs
