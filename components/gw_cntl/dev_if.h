// The record of a sub-device: what it is, and what the cloud knows it as.
//
// The registry (subdev/subdev_core.h) owns the records and hands them out as
// copies that never change. Numbers beside texts are their longest lengths; the
// registry cuts what is longer, except the id.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "storage/gw_records.h"

// One firmware part of a device, such as its MCU.
using SUBDEV_ATTR_S = GW_ATTACH_ATTR_S;
constexpr size_t SUBDEV_ATTR_MAX = 10;

constexpr uint32_t SUBDEV_ATTR_FLAG = 0x800;  // of `dev_attr`: the caller's "attr_flag" was 1

// `sub_tp` of Bluetooth devices.
enum SUBDEV_BT_TYPE_E : uint8_t {
    SUBDEV_BT_MESH = 0,
    SUBDEV_BT_BLE = 1,
    SUBDEV_BT_BEACON = 2,
    SUBDEV_BT_BEACON_2 = 3,
    SUBDEV_BT_SILENT = 4,  // its state is not reported at the start
};

// What only Bluetooth devices have.
struct SUBDEV_BLE_EXT_S {
    std::string srand = {};       // 20, a beacon's random value
    std::string kind = {};        // 10, as the next two: a beacon's options
    std::string flag = {};        //
    std::string pv = {};          //
    std::string beacon_ext = {};  // 9
    int32_t pre_actived = 0;
    uint16_t pub_addr = 0;  // mesh publish address
    bool operator==(const SUBDEV_BLE_EXT_S&) const = default;
};

struct DEV_IF_S {
    // --- stored
    std::string id = {};      // 25
    uint8_t tp = 0;           // protocol family, see protocol_mgr.h
    uint8_t sub_tp = 0;       // kind within the family
    std::string sw_ver = {};  // 10, of the main firmware
    std::string s_id = {};    // 16, schema id
    std::string pk = {};      // 16, product key
    std::string fk = {};      // 16, firmware key
    bool oem = false;
    std::string v_id = {};  // 25, virtual id: the cloud's own id for the device
    std::string uuid = {};  // 25
    uint32_t uddd = 0;      // descriptor words of its protocol: category, capabilities
    uint32_t uddd2 = 0;
    int32_t abi = 0;    // the cloud's "ability"
    bool bind = false;  // bound with the cloud; only the registry sets it
    bool sync = false;  // the cloud has yet to learn the versions
    uint32_t hb_tout = 0;
    uint32_t act_time = 0;
    uint32_t dev_attr = 0;
    uint8_t ota_chn_tp = 0;

    std::string sm_dev_key = {};  // 32, as the next two: Bluetooth mesh; a secret
    std::string sm_mac = {};      //
    std::string sm_sec_key = {};  // a secret
    bool sigmesh_sync = false;    // its details have yet to come from the cloud
    uint16_t bc_addr = 0;

    // Type and version of the first four are stored; the others are empty after a restart.
    uint8_t attr_num = 0;
    std::array<SUBDEV_ATTR_S, SUBDEV_ATTR_MAX> attr = {};

    // --- in memory only
    std::string sign = {};        // 8, of the bind answer
    bool list_chk_skip = false;   // the next check against the cloud's list keeps the device
    bool schema_chk = false;      // the present schema check has seen it
    bool schema_sync = false;     // the cloud has yet to learn its schema version
    std::string schema_ver = {};  // 16
    SUBDEV_BLE_EXT_S ble = {};

    std::span<const SUBDEV_ATTR_S> parts() const {  // those in use
        return std::span(attr).first(std::min<size_t>(attr_num, attr.size()));
    }
    bool operator==(const DEV_IF_S&) const = default;
};
using DEV_IF_PTR = std::shared_ptr<const DEV_IF_S>;

// A part that a restart has forgotten.
inline bool subdev_attr_is_lost(const SUBDEV_ATTR_S& part) {
    return part.tp == 0 && part.ver.empty();
}
