#include "rori_z3/decoders/battery.h"

#include "rori_z3/decoders/decode.h"
#include "rori_z3/decoders/locks.h"

using namespace z3_decode;

namespace {

constexpr int NOT_READ_YET = 105;
constexpr int LOCK_LOW_PERCENT = 30;
constexpr int ALERT_LOW_BATTERY = 11;

// The first row that fits counts.
struct BATTERY_S {
    uint8_t category;
    uint8_t dpid;
    uint8_t first = 0x00, last = 0xFF;  // of the subtypes
    const char* log = nullptr;
};

constexpr BATTERY_S STD_BATTERIES[] = {
    {Z3_CAT_IAS_ZONE, 2, 1, 1},
    {Z3_CAT_IAS_ZONE, 2, 0x11, 0x11},
    {Z3_CAT_IAS_ZONE, 15, 2, 2},
    {Z3_CAT_IAS_ZONE, 15, 4, 4},
    {Z3_CAT_IAS_ZONE, 3, 5, 5},
    {Z3_CAT_IAS_ZONE, 3, 8, 8},
    {Z3_CAT_IAS_ZONE, 5, 9, 9},
    {Z3_CAT_IAS_ZONE, 4},
    {Z3_CAT_TEMPERATURE, 3, 3, 4},
    {Z3_CAT_TEMPERATURE, 4},
    {Z3_CAT_COVERING, 13, 4, 4},
    {Z3_CAT_LOCK, 101},
    {Z3_CAT_ILLUMINANCE, 27, 0x66, 0x66},
    {Z3_CAT_ILLUMINANCE, 3},
    {Z3_CAT_DIMMABLE_LIGHT, 103},
    {Z3_CAT_COLOUR_LIGHT, 103},
    {Z3_CAT_SWITCH, 7, 0x21, 0x21, "WaterSwitch onoff."},
    {Z3_CAT_SWITCH, 101, 0x10, 0x1F, "match typeA onoff switch"},
    {Z3_CAT_SWITCH, 10},
    {Z3_CAT_SIREN, 15, 0x91, 0x91},
    {Z3_CAT_SIREN, 14},
    {Z3_CAT_REMOTE, 10, 1, 1},
    {Z3_CAT_REMOTE, 1},
    {Z3_CAT_LIGHT_SENSOR, 4},
    {Z3_CAT_INFRARED, 4},
};

constexpr BATTERY_S OTHER_BATTERIES[] = {
    {Z3_CAT_IAS_ZONE, 102, 2, 2},
    {Z3_CAT_IAS_ZONE, 102, 5, 5},
    {Z3_CAT_IAS_ZONE, 103},
    {Z3_CAT_TEMPERATURE, 102},
    {Z3_CAT_ON_OFF_LIGHT, 15, 0x82, 0x82},
    {Z3_CAT_LOCK, 10, 2, 2},
    {Z3_CAT_LOCK, 101},
    {Z3_CAT_ILLUMINANCE, 3},
};

void battery(DECODING_S& d, BYTES half_percents) {
    uint8_t dpid = 0;
    if (rori_z3_power_cfg_dpid(dpid, d.uddd) != 0) return;
    const int percent = half_percents[0] / 2;
    PR_DEBUG("Battery percent:%d", percent);
    d.add(dpid, PROP_VALUE, percent);
    if (rori_z3_uddd_category(d.uddd) != Z3_CAT_LOCK || percent > LOCK_LOW_PERCENT) return;
    PR_ERR("lock battery[%d] too low, low threshold:%d", percent, LOCK_LOW_PERCENT);
    rori_z3_lock_alert(d, ALERT_LOW_BATTERY);
}

constexpr ROW_S POWER[] = {own(Z3_CLUSTER_POWER_CONFIG, 0x0021, battery)};

}  // namespace

void DevDataReport_PowerConfig(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd) {
    if (frame.cmdType == Z3_CMD_GLOBAL) decode({POWER}, {frame, dev_id, uddd});
}

void rori_z3_battery_dp_init_report(std::string_view dev_id, uint32_t uddd) {
    uint8_t dpid = 0;
    if (rori_z3_power_cfg_dpid(dpid, uddd) != 0) return;
    TY_APS_FRAME_S unasked;
    DECODING_S d = {{unasked, dev_id, uddd}};
    d.add(dpid, PROP_VALUE, NOT_READ_YET);
    d.report();
}

int rori_z3_power_cfg_dpid(uint8_t& dpid, uint32_t uddd) {
    using ROWS = std::span<const BATTERY_S>;
    const bool is_std = rori_z3_uddd_is_std_dp(uddd);
    const uint8_t category = rori_z3_uddd_category(uddd);
    const uint8_t type = rori_z3_uddd_subtype(uddd);
    for (const BATTERY_S& row : is_std ? ROWS(STD_BATTERIES) : ROWS(OTHER_BATTERIES)) {
        if (row.category != category || type < row.first || type > row.last) continue;
        if (row.log) PR_DEBUG("%s", row.log);
        dpid = row.dpid;
        return 0;
    }
    if (is_std && category == Z3_CAT_COVERING)
        PR_ERR("power config don't susport window covering ucTyType:0x%x.\n", type);
    else
        PR_ERR(" power config don't susport ty usTyDevId:0x%x.\n", category);
    return OPRT_NOT_SUPPORTED;
}
