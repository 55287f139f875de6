// The gateway control record: who this gateway is, whether it is activated, and
// whom the core calls with commands.
//
// Readers get a snapshot that never changes, from any thread:
//
//     if (get_gw_cntl()->gw_wsm.stat < 2) return -1;
//
// Keep the pointer in a variable while you use a reference into it. All changes
// go through gw_cntl_update, one after the other, so the stored records are
// never older than the memory and never half written.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "gw_cntl/dp_types.h"
#include "gw_cntl/needs.h"
#include "network_link/network_link.h"
#include "storage/gw_records.h"

struct DEV_CNTL_S;  // a device's data points, see smart_frame/dp_model.h

// Extended states, seen in `ext_stat`.
enum GW_EXT_STAT_E : uint8_t {
    GW_EXT_INVALID = 0,  // no usable identity
    GW_EXT_NORMAL = 2,
    GW_EXT_UPGRADE = 3,      // cloud messages are dropped meanwhile
    GW_EXT_DEV_UPGRADE = 4,  // of a sub-device
    GW_EXT_ACTIVE_ERR = 6,   // the cloud refused the activation
    GW_EXT_BACKUP = 8,       // gateway replacement
    GW_EXT_RESTORE = 9,
};

// Activation states, stored in `gw_wsm.stat`.
enum GW_ACTIVE_STAT_E : uint8_t {
    GW_STAT_FACTORY = 0,
    GW_STAT_UNACTIVE = 1,
    GW_STAT_ACTIVE = 2,
    GW_STAT_META = 4,  // activation data stored, activation not finished
};

struct GW_CNTL_S {
    std::string serial_no;
    uint32_t dev_attribute = 0;  // sent to the cloud at activation
    uint8_t ext_stat = GW_EXT_INVALID;
    bool is_init = false;       // the device OS has loaded the record
    bool is_stride = false;     // waits to be activated anew with other keys
    bool is_data_lost = false;  // activated, but the records must come back from the cloud
    GW_BI gw_bi;
    GW_WSM gw_wsm;
    GW_DI gw_if;  // stored as "gw_di"
    GW_AI gw_ai;
    std::shared_ptr<DEV_CNTL_S> dev_cntl;  // the gateway's own data points, may be none
    GW_IOT_CBS_S cbs;
};

constexpr int GW_NOT_READY = -23;  // the device OS has not loaded the record yet

std::shared_ptr<const GW_CNTL_S> get_gw_cntl();  // never null

// Which records an update writes, in this order; `gw_wsm` comes last because it
// decides at the next start whether the others count.
enum GW_CNTL_STORE_E : uint32_t {
    GW_STORE_AI = 1,
    GW_STORE_DI = 2,
    GW_STORE_BI = 4,
    GW_STORE_WSM = 8,
};

// Runs `change` on a copy, writes the records named in `store` and only then
// shows the copy to the readers. A failure of either returns its code and
// changes nothing in memory.
//
// `change` may use the key-value store itself, for instance to write a schema
// first. It runs with the lock of all updates held, so it must not call any
// function that changes the record, publish an event or wait for anyone.
int gw_cntl_update(const std::function<int(GW_CNTL_S&)>& change, uint32_t store = 0);

// Both are null until the record is loaded, and in the factory state.
std::shared_ptr<DEV_CNTL_S> get_gw_dev_cntl();
std::shared_ptr<const GW_DI> get_gw_dev_if();
std::string get_gw_dev_id();
std::string get_gw_ssid();
std::string get_gw_bt_login_info();  // the local key: a secret

void set_gw_ext_stat(uint8_t stat);
uint8_t get_gw_ext_stat();
uint8_t get_gw_active_stat();
void set_gw_active_stat(uint8_t stat);  // in memory; tells the application of 2 and 4
void set_gw_dev_attribute(uint32_t attribute);
uint32_t get_gw_dev_attribute();
void set_gw_iot_cbs(const GW_IOT_CBS_S& cbs);

// When a command or a query last went to a device, by plat_now_ms. Everybody
// who sends to devices reads and writes it, to keep the radio messages apart.
int64_t get_gw_last_cmd_ms();
void set_gw_last_cmd_ms(int64_t now_ms);

int get_gw_nw_stat();  // NET_STAT_E
// Of the active link.
int rori_devos_get_ip(std::string& ip);
int rori_devos_get_mac(std::array<uint8_t, 6>& mac);
int rori_devos_get_rssi(int8_t& rssi);
std::string rori_devos_get_serial_no();  // the MAC as 12 digits; empty without one

// Stores what came with the binding token; an empty text keeps the old value.
int rori_devos_set_token_region(std::string_view token, std::string_view region,
                                std::string_view env);
// Starts an activation with the token that a phone delivered.
int rori_devos_user_bind_token(std::string_view token);
// Summer time: a JSON array of at most 6 pairs [start, end] in POSIX seconds.
int rori_devos_set_dst_tbl(std::string_view json_text);

// JSON members that the activation request sends along, joined by commas.
void rori_devos_add_active_attr(std::string_view members);
std::string rori_devos_get_active_attr();
void rori_devos_free_active_attr();

// Fits a stored description to a newer layout: from 1.0.2 or older to 1.0.3 or
// newer it takes over device type and attach modules, else it does nothing.
int ver_update(GW_DI& di, std::string_view old_ver, std::string_view new_ver, uint8_t dtp,
               std::span<const GW_ATTACH_ATTR_S> attach);
int ver_102_to_103(GW_DI& di, uint8_t dtp, std::span<const GW_ATTACH_ATTR_S> attach);

// Activation options that these gateways don't have.
inline std::string get_active_udf() {
    return {};
}
inline int get_support_election() {
    return 0;
}
inline std::string get_active_ext_info() {
    return {};
}

// Whether the product is another maker's under a firmware key: "isFK" of the activation.
void rori_iot_oem_flag_set(bool is_oem);
int rori_devos_get_is_fk();
inline int rori_devos_daemon_enabled() {
    return 1;
}

// True for an empty id and for the gateway's own one, in any case of its letters.
bool gw_is_self_dev_id(std::string_view dev_id);
int gw_base_get_dev_id(std::string& dev_id);  // -6: none yet

// Mode words of the gateway. Attribute 0, the only one: the services that work
// with the cloud are on (1 at start, 0 in engineering mode).
int gw_base_attr_set(int type, uint32_t value);
uint32_t gw_base_attr_get(int type);
// Engineering mode is entered before the SDK starts, by gw_mgr_set_engr_mode,
// and never left.
void gw_base_engr_mode_enter();
int gw_mgr_get_engr_mode();
// When the gateway started, in POSIX seconds: the first call of `take` counts.
void gw_base_start_time_take();
uint32_t gw_base_get_start_time();

int gw_base_lan_cmd_reg(std::string_view name, LAN_EXT_PRO_CB handler);
