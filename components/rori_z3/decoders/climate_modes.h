// The fan mode, the system mode and the setpoint, as most thermostats tell them.
#pragma once

#include "rori_z3/decoders/conversions.h"

namespace z3_decode {

// Off and on are DP 1. The speeds low to high are the enum `dpid`, with "auto" as
// a fourth where the device has it.
enum FAN_SPEEDS_E { THREE_SPEEDS, WITH_AUTO };
void add_fan_mode(DECODING_S& d, uint8_t mode, int dpid, FAN_SPEEDS_E speeds);

template <int DP, FAN_SPEEDS_E SPEEDS>
constexpr ROW_S FAN_MODE = own(
    FAN, 0x0000, [](DECODING_S& d, BYTES mode) { add_fan_mode(d, mode[0], DP, SPEEDS); },
    "ucFanMode = 0x%x.\n");

// Off and on are DP 1; DP 4 is cool, heat, and these two in either order.
enum MODE_ORDER_E { DRY_THEN_FAN, FAN_THEN_DRY };
NUMBER working_mode(uint8_t mode, MODE_ORDER_E order);  // the value of DP 4
void add_system_mode(DECODING_S& d, uint8_t mode, MODE_ORDER_E order);

template <MODE_ORDER_E ORDER>
constexpr ROW_S SYSTEM_MODE = own(
    THERMOSTAT, 0x001C, [](DECODING_S& d, BYTES mode) { add_system_mode(d, mode[0], ORDER); },
    "ucSysMode = 0x%x.\n");

// DP 2 in whole degrees: the one for heating, else the one for cooling.
constexpr ROW_S HEATING_SETPOINT = {THERMOSTAT,          0x0012,   S16, 2, PROP_VALUE,
                                    "sSetTemp1 = %d.\n", over<100>};
constexpr ROW_S COOLING_SETPOINT =
    only(lacks<0x0012>, {THERMOSTAT, 0x0011, S16, 2, PROP_VALUE, "sSetTemp1 = %d.\n", over<100>});

constexpr ROW_S POWER_STATE = {ON_OFF, 0x0000, U8, 1, PROP_BOOL, "ucOnOffVal = 0x%x.\n"};

}  // namespace z3_decode
