// The gateway's own records in the key-value store: who it is (GW_BI), how it
// is connected and activated (GW_WSM), what it is (GW_DI) and what the cloud
// answered to its activation (GW_AI).
//
// The records are plain values; the control record GW_CNTL_S gathers the ones
// in use. Every text has a longest length, its width less one in the tables of
// gw_records.cpp. A write with a longer one fails and stores nothing. A read
// that fails leaves the caller's record as it was; members that an older
// system did not store come back empty or 0.
//
// Call from any thread, after ws_db_init. Results are those of rori_ws_db.h:
// OPRT_NOT_FOUND when a record was never written.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/types.h"

// Base information: identity and production data.
struct GW_BI {
    std::string uuid;          // 25 characters
    std::string psk_key;       // 64
    std::string auth_key;      // 32
    std::string ap_ssid;       // 32, the gateway's own access point
    std::string ap_passwd;     // 64
    std::string country_code;  // 7
    bool prod_test = false;
    std::string bt_mac;   // 12
    std::string bt_hid;   // 19
    std::string fac_pin;  // 20
    bool operator==(const GW_BI&) const = default;
};

// Work state: network and activation.
struct GW_WSM {
    uint8_t nc_tp = 0;  // network configuration type
    uint8_t md = 0;
    std::string ssid;    // 32 bytes, any
    std::string passwd;  // 64
    int32_t dns_prio = 0;
    uint8_t stat = 0;     // activation state, below 2: not activated
    std::string token;    // 8
    std::string region;   // 2
    std::string reg_key;  // 4, the environment code
    bool is_auto_recover = false;
    bool is_auto_connect = false;
    bool operator==(const GW_WSM&) const = default;
};

// One attach module of the gateway, such as its radio.
struct GW_ATTACH_ATTR_S {
    uint8_t tp = 0;   // the module's OTA channel
    std::string ver;  // 10
    std::string md5;  // 32
    bool operator==(const GW_ATTACH_ATTR_S&) const = default;
};
constexpr size_t GW_ATTACH_MAX = 10;

// Device information.
struct GW_DI {
    uint8_t abi = 0;
    std::string id;   // 25, the device id that the cloud gave
    std::string swv;  // 10, as all versions: software
    std::string bv;   // base
    std::string pv;   // protocol
    std::string lpv;  // LAN protocol
    std::string cadv;
    std::string cdv;
    std::string pk;       // 16, product key
    std::string firmk;    // 16, firmware key
    std::string dev_swv;  // device software
    std::string s_id;     // 16, schema id
    uint8_t dtp = 0;
    uint8_t attr_num = 0;  // how many of `attach` are in use
    std::array<GW_ATTACH_ATTR_S, GW_ATTACH_MAX> attach;
    uint8_t sync = 0;  // 1: the cloud has yet to learn the versions
    bool operator==(const GW_DI&) const = default;
};

// Activation information. URLs and addresses: 128 characters each.
struct GW_AI {
    std::string key;        // 16
    std::string lckey;      // 16, the local key
    std::string psk21_key;  // 44
    std::string h_url, h_ip;
    std::string hs_url, hs_ip;
    std::string hs_psk, hs_psk_ip;
    std::string mq_psk, mq_psk_ip;
    std::string mqs_url, mqs_ip;
    std::string mq_url, mq_ip;
    std::string ai_sp, ai_sp_ip;
    std::string lp_url, lp_ip;
    std::string time_z;     // 10
    std::string s_time_z;   // 256, summer time periods as JSON
    std::string wx_app_id;  // 32
    std::string wx_uuid;    // 32
    int32_t cloud_cap = 0;
    uint8_t dy_tls_m = 0;
    bool operator==(const GW_AI&) const = default;
};

int wd_gw_base_if_write(const GW_BI& bi);
int wd_gw_base_if_read(GW_BI& bi);
int wd_gw_wsm_write(const GW_WSM& wsm);
int wd_gw_wsm_read(GW_WSM& wsm);
int wd_gw_desc_if_write(const GW_DI& di);
int wd_gw_desc_if_read(GW_DI& di);
int wd_gw_actv_if_write(const GW_AI& ai);
int wd_gw_actv_if_read(GW_AI& ai);

// DP schemas: JSON text and version of each schema id. Failures are
// GW_SCHEMA_FAILED, except that wd_gw_schema_write and wd_gw_schema_read_ver
// return the store's own code.
constexpr int GW_SCHEMA_FAILED = -17;
int wd_gw_schema_write(std::string_view schema_id, std::string_view schema);
int wd_gw_schema_read(std::string_view schema_id, std::string& schema);
int wd_gw_schema_delete(std::string_view schema_id);  // with its version
int wd_gw_schema_write_ver(std::string_view schema_id, std::string_view version);
int wd_gw_schema_read_ver(std::string_view schema_id, std::string& version);

// Notes a reset for the next activation: {"region":"AY","type":0}. `region` is
// that of GW_WSM before the reset. A noted type 0 (local factory reset) stays
// until the record is deleted.
constexpr std::string_view GW_LAST_RESET_KEY = "last_reset_info_new";
void wd_last_reset_info_write(int type, std::string_view region);

// Sets the identity that the application was configured with; uuid and
// auth_key are needed, other texts left empty keep their stored value, and so
// does prod_test. Another identity than the stored one ends the activation
// (GW_WSM is cleared) and publishes "prod.chg".
//
// Sub-devices, rules and groups of the old identity must go too. The event
// comes before the modules listen, so the key GW_PROD_CHG_KEY stays in the
// store until the gateway manager has cleared them.
constexpr std::string_view GW_PROD_CHG_KEY = "prod.chg";
int rori_iot_set_gw_prod_info(const GW_BI& info);
