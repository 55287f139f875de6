// How the host's layer over the radio kit reaches the rest of the host: two
// records of callbacks, and the flags that both sides share.
//
// All belongs to the host's loop but the congestion flag. A slot may be empty,
// so call it with zb_call: `zb_call(host_report_cbs().device_rejoin, eui64)`.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "platform/zigbee/device_table.h"
#include "platform/zigbee/framework.h"
#include "platform/zigbee/ias_zone.h"

// Of host_message.h.
struct TY_APS_FRAME_S;
struct Z3_GROUP_SCENE_S;

// An endpoint that has been entered in the device table.
struct TAL_ZG_NEW_DEVICE_S {
    EUI64 eui64{};
    uint16_t node_id = 0;
    uint8_t endpoint = 0;
    uint16_t profile_id = 0;
    uint16_t device_id = 0;
    ZB_CLUSTER_LIST clusters = ZB_NO_CLUSTERS;
};

// What has happened in the network.
struct RORI_HOST_REPORT_CBS_S {
    std::function<void(const TAL_ZG_NEW_DEVICE_S&)> new_device;
    std::function<void(const EUI64&, bool removed)> device_leave;  // else it left by itself
    std::function<void(const TY_APS_FRAME_S&, uint16_t cluster, ZB_BYTES records)> read_attr_rsp;
    std::function<void(const EUI64&, uint16_t node, ZB_BYTES endpoints)> active_ep_rsp;
    std::function<void(const TY_APS_FRAME_S&)> command_received;
    std::function<void(const EUI64&, bool version_update, uint8_t app_version, bool drop_history,
                       int kind, bool route_refresh, uint8_t lqi)>
        dev_online_fresh;
    std::function<void(uint8_t status)> stack_status;
    std::function<uint32_t()> get_utc_time;  // 0: not known yet
    std::function<void(const EUI64&, uint8_t status, uint32_t version)> ota_end;
    std::function<void(const EUI64&, uint32_t offset)> ota_progress;
    std::function<void(const EUI64&, uint8_t sequence, uint8_t status)> bind_rsp;
    std::function<void(const EUI64&)> device_rejoin;
    std::function<uint32_t()> get_local_time;
    std::function<void(const EUI64&, uint16_t node)> fast_dev_join;
    std::function<void(uint16_t node)> send_fail_power;
    // The EUI-64 may be null.
    std::function<void(const EUI64*, uint16_t node, int8_t rssi, uint8_t lqi, uint16_t parent)> lqi;
    std::function<void(uint16_t seconds)> identify;
    std::function<int(const EUI64&, uint16_t node)> dev_join_double;  // not 0: it took over
    std::function<void(const EUI64&, uint16_t node)> addr_rsp;
    std::function<void(const Z3_GROUP_SCENE_S&)> grp_scene_report;
    std::function<void(const ZB_GPD_ADDRESS_S&, uint8_t device_id, const ZB_GP_RECORD&)> gpd_join;
    std::function<void(const ZB_GPD_ADDRESS_S&)> gpd_leave;
    std::function<bool(const EUI64&)> whitelist_check;
    std::function<void(uint16_t pan_id, uint8_t channel, int8_t rssi, uint8_t lqi)> network_scan;
    std::function<void(uint8_t status)> network_scan_status;
    std::function<bool(const ZB_COMMAND_S&)> special_cluster;  // whether it was handled
    std::function<void(const EUI64&, uint16_t node)> node_id_change;
    std::function<void(const EUI64&, uint16_t node, uint8_t flags)> leave_req;
    std::function<uint16_t(uint16_t node)> send_fail_node;  // the node for `send_fail_power`
};

// What makes a network the same network, on this co-processor or on another.
struct TAL_ZG_NWK_DATA_S {
    uint16_t node_id = 0;
    uint16_t pan_id = 0;
    int8_t radio_power = 0;  // dBm
    uint8_t radio_channel = 0;
    EUI64 extended_pan_id{};
    EUI64 eui64{};
    ZB_KEY global_key{};  // the trust centre's link key
    uint32_t global_fc = 0;
    ZB_KEY network_key{};
    uint32_t network_fc = 0;
    uint8_t network_key_seq = 0;

    bool operator==(const TAL_ZG_NWK_DATA_S&) const = default;
};

// A Green Power switch as it was paired.
struct GP_SWITCH_S {
    std::vector<uint8_t> pairing;  // the payload of the command
    uint32_t counter = 0;          // of its last frame

    bool operator==(const GP_SWITCH_S&) const = default;
};

// In the network, but not in the home.
struct UNSETTLED_S {
    EUI64 eui64{};
    bool removed = false;  // else it has joined

    bool operator==(const UNSETTLED_S&) const = default;
};

// What the layer asks for: the host's files, and a few actions. Results are 0 or a negative code.
struct RORI_HOST_OPERATE_CBS_S {
    std::function<void()> reboot;
    std::function<void()> ncp_hard_reset;
    std::function<void(bool enter)> enter_bootloader;
    std::function<void(uint8_t flag)> ncp_reset_init_flag;  // 1: a start has come to its end
    std::function<int(int zg_errno)> send_errno;
    std::function<int(const TAL_ZG_NWK_DATA_S&)> nwk_info_save;
    std::function<int(TAL_ZG_NWK_DATA_S&)> nwk_info_restore;
    std::function<void()> nwk_info_free;  // the restored record has been taken over
    std::function<int(const TAL_ZG_NWK_DATA_S& coming, const TAL_ZG_NWK_DATA_S& present)>
        nwk_recovery_info_store;
    std::function<int()> nwk_recovery_info_print;
    std::function<int()> nwk_key_history_print;
    std::function<int(std::span<const TAL_ZG_DEVICE_TABLE_S>)> device_table_save;
    std::function<int()> device_table_delete;
    std::function<std::vector<TAL_ZG_DEVICE_TABLE_S>()> device_table_load;
    std::function<int(std::span<const TAL_ZG_IAS_TABLE_S>)> iaszone_table_save;
    std::function<int()> iaszone_table_clear;
    std::function<std::vector<TAL_ZG_IAS_TABLE_S>()> iaszone_table_load;
    std::function<int(std::span<const GP_SWITCH_S>)> gp_switches_save;
    std::function<std::vector<GP_SWITCH_S>()> gp_switches_load;
    std::function<int(std::span<const UNSETTLED_S>)> unsettled_save;
    std::function<std::vector<UNSETTLED_S>()> unsettled_load;
};

// Assign to register.
RORI_HOST_REPORT_CBS_S& host_report_cbs();
RORI_HOST_OPERATE_CBS_S& host_operate_cbs();

// The co-processor is started and configured; no longer after an error of the link.
bool host_ncp_ready();
void host_ncp_ready_set(bool ready);

// 1: devices join with the gateway's own key, and are sent away by a private command.
void z3_slabs_SetSubdevSafemode(int mode);
int z3_slabs_GetSubdevSafemode();
inline int rori_host_subdev_safemode_get() {
    return z3_slabs_GetSubdevSafemode();
}

// The device table outlives the next "network down": the network is being handed over.
void host_keep_table_set(bool keep);
bool host_keep_table();

// The serial line has hardly a pause. Any thread.
void z3_slabs_NcpBusySet(bool busy);
bool z3_slabs_NcpBusyGet();
