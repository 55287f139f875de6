#include "rori_z3/decoders/climate_modes.h"

namespace z3_decode {
namespace {

enum FAN_MODE_E : uint8_t { FAN_OFF = 0, FAN_LOW = 1, FAN_HIGH = 3, FAN_ON = 4, FAN_AUTO = 5 };
enum SYSTEM_MODE_E : uint8_t { OFF = 0, COOL = 3, HEAT = 4, FAN_ONLY = 7, DRY = 8, ON = 10 };

}  // namespace

void add_fan_mode(DECODING_S& d, uint8_t mode, int dpid, FAN_SPEEDS_E speeds) {
    if (mode == FAN_OFF || mode == FAN_ON) return d.add(1, PROP_BOOL, mode == FAN_ON);
    if (mode <= FAN_HIGH) return d.add(dpid, PROP_ENUM, mode - FAN_LOW);
    if (mode == FAN_AUTO && speeds == WITH_AUTO) return d.add(dpid, PROP_ENUM, 3);
    PR_ERR("dp_data value err.\n");
}

NUMBER working_mode(uint8_t mode, MODE_ORDER_E order) {
    if (mode == COOL || mode == HEAT) return mode - COOL;
    if (mode == DRY || mode == FAN_ONLY) return (mode == DRY) == (order == DRY_THEN_FAN) ? 2 : 3;
    return std::nullopt;
}

void add_system_mode(DECODING_S& d, uint8_t mode, MODE_ORDER_E order) {
    if (mode == OFF || mode == ON) return d.add(1, PROP_BOOL, mode == ON);
    const NUMBER working = working_mode(mode, order);
    if (!working) PR_ERR("don't support the value");
    d.add(4, PROP_ENUM, working);
}

}  // namespace z3_decode
