// What the protocol layers call about their devices: bind and unbind, versions,
// signs of life, records.
//
//   rori_iot_gw_bind_dev_attr(DEV_TYPE_ZIGBEE, uddd, 0, id, pk, "1.0.3");
//   ... the manager's dev_bind_ifm(id, 0) ...
//   rori_iot_set_dev_hb_cfg(id, 120, 2, false);
//   rori_iot_fresh_dev_hb(id);   // with each message of the device
//
// Lookups also find devices that are not bound yet, so test `bind`; walks, the
// link data and the limit are in subdev_core.h. Call from any thread. Results: 0,
// -2 for a bad argument, -6 for an unknown device, or as noted.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_sto.h"
#include "svc_rori_cloud/fw_upgrade.h"

// --- membership

// 0: the bind has begun, and the manager's dev_bind_ifm tells how it ended. A
// device that is known is deleted first. -1: the registry is full.
int rori_iot_gw_bind_dev_ex(uint8_t tp, uint32_t uddd, uint32_t uddd2, std::string_view id,
                            std::string_view pk, std::string_view ver,
                            std::span<const SUBDEV_ATTR_S> attrs, bool oem, std::string_view fk,
                            int attr_flag);
inline int rori_iot_gw_bind_dev_attr(uint8_t tp, uint32_t uddd, uint32_t uddd2, std::string_view id,
                                     std::string_view pk, std::string_view ver,
                                     std::span<const SUBDEV_ATTR_S> attrs = {}, bool oem = false,
                                     std::string_view fk = {}) {
    return rori_iot_gw_bind_dev_ex(tp, uddd, uddd2, id, pk, ver, attrs, oem, fk, 1);
}

// Waits for the cloud: never on the MQTT thread or a shared one. When the cloud
// fails, the device stays, offline, and that failure is the result.
constexpr int OPRT_SUBDEV_NOT_BOUND = -910;
int rori_iot_gw_unbind_dev(std::string_view id);

int rori_iot_subdev_exist(std::string_view id);  // 1 or 0
int rori_iot_get_subdev_num();                   // bound or not
int rori_iot_get_subdev_sto_num();

// --- versions and firmware

// Stores what has changed and tells the cloud soon. -1: other parts than the
// device was bound with.
int rori_iot_gw_subdev_update_versions_ex(std::string_view id, std::string_view ver,
                                          std::span<const SUBDEV_ATTR_S> attrs, bool force,
                                          int attr_flag);
inline int rori_iot_gw_subdev_update_versions(std::string_view id, std::string_view ver,
                                              std::span<const SUBDEV_ATTR_S> attrs, bool force) {
    return rori_iot_gw_subdev_update_versions_ex(id, ver, attrs, force, 1);
}
void rori_iot_gw_subdev_update_local(std::string_view id);  // tries again what was given up

// As rori_svc_upgrade_start, or by the installer's tool.
int rori_iot_gw_subdev_upgrade_start(std::string_view id, const FW_UG_S& info, GET_FILE_CB get_file,
                                     UPGRADE_NOTIFY_CB notify, bool report_progress,
                                     uint32_t max_block);

// Told of a device whose schema the cloud has upgraded. The first one stays.
int rori_iot_reg_subdev_schema_cb(std::function<void(std::string_view id)> tell);

// --- signs of life, see heartbeat/subdev_hb.h

int rori_iot_fresh_dev_hb(std::string_view id);
int rori_iot_dev_online_stat_update(std::string_view id, int online, bool force);  // 0 or 1
int rori_iot_get_dev_online_status(std::string_view id, bool& online);             // -1: unknown
int rori_iot_set_dev_hb_cfg(std::string_view id, uint32_t timeout_s, uint32_t query_max,
                            bool low_power);
int rori_iot_subdev_hb_init(SUBDEV_HB_QUERY_CB query, uint32_t min_interval_ms);
int rori_iot_subdev_set_hb_stat(bool pause);

// Has the cloud send the commands that it kept for a device that slept, if there
// are any; waits for its answer then. Always 0.
int rori_iot_subdev_cache_dp_publish(std::string_view id);

int rori_iot_subdev_sigmesh_get_key(GW_SIGMESH_IF_S& out);

// --- single members; the outputs are 0 or null for an unknown device

int gw_subdev_get_num(uint32_t& bound, uint32_t& not_bound);
int gw_subdev_exist(std::string_view id, bool& exists);
int gw_subdev_get_if(std::string_view id, DEV_IF_PTR& out);
int gw_subdev_get_bind_stat(std::string_view id, bool& bound);
int gw_subdev_get_dev_type(std::string_view id, uint8_t& tp);
int gw_subdev_get_cache_pend(std::string_view id, bool& pending);
int gw_subdev_set_cache_pend(std::string_view id, bool pending);
int gw_subdev_set_uddd(std::string_view id, uint32_t uddd);  // stored, as the next
int gw_subdev_set_uddd_uddd2(std::string_view id, uint32_t uddd, uint32_t uddd2);

// The engine stops repeating the command to this DP.
int rori_iot_ext_dp_cntl_clear_flag(std::string_view id, uint8_t dpid);
