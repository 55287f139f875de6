#include "rori_z3/command/categories.h"

#include <algorithm>
#include <span>

#include "rori_z3/decoders/climate.h"
#include "rori_z3/decoders/coverings.h"
#include "rori_z3/decoders/light_link.h"
#include "rori_z3/decoders/lights.h"
#include "rori_z3/decoders/locks.h"
#include "rori_z3/decoders/on_off.h"
#include "rori_z3/decoders/plugs.h"
#include "rori_z3/decoders/remotes.h"
#include "rori_z3/decoders/scene_panels.h"
#include "rori_z3/decoders/sensors.h"
#include "rori_z3/decoders/zones.h"
#include "rori_z3/encoders/climate.h"
#include "rori_z3/encoders/coverings.h"
#include "rori_z3/encoders/lights.h"
#include "rori_z3/encoders/locks.h"
#include "rori_z3/encoders/on_off.h"
#include "rori_z3/encoders/remotes.h"
#include "rori_z3/encoders/scene_panels.h"
#include "rori_z3/encoders/sensors.h"
#include "rori_z3/encoders/sirens.h"
#include "rori_z3/encoders/zll_light.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr char NO_LIGHT_COMMANDS[] = "Waring: don't susport private up cmd in ha onof light.\n";

// clang-format off
constexpr Z3_DECODERS_S
    DevDataReport_HaSensorEntry = {DevDataReport_HaSensor, DevDataReport_HaIasZone},
    DevDataReport_HaTempSensorEntry = {DevDataReport_HaTempSensor, DevDataReport_HaTempSensorCmd},
    DevDataReport_HaOnOffLightEntry = {DevDataReport_HaOnOffLight, DevDataReport_HaOnOffLightCmd},
    DevDataReport_SmartPlugEntry = {DevDataReport_SmartPlug, DevDataReport_SmartPlugMetering},
    DevDataReport_HaHeatCoolEntry = {
        .attributes = DevDataReport_HaHeatingCooling,
        .refusal = "Waring: don't susport private up cmd in ha HeatCool.\n"},
    DevDataReport_HaThermostatEntry = {
        .attributes = DevDataReport_HaThermostat, .raw = DevDataReport_HaThermostatCmd,
        .refusal = NO_LIGHT_COMMANDS},
    DevDataReport_HaWindowCoveringEntry = {
        .attributes = DevDataReport_HaWindowCovering,
        .refusal = "Waring: don't susport private up cmd in ha window covering.\n"},
    DevDataReport_ScenePanelEntry = {DevDataReport_ScenePanel, DevDataReport_ScenePanelGrpSce},
    DevDataReport_DoorLockEntry = {
        .attributes = DevDataReport_HaDoorLock, .commands = DevDataReport_HaDoorLockCmd,
        .raw = DevDataReport_RexLock, .log = "sTyApsFrameTmp->sHeader.comdType :0x%x.\n"},
    DevDataReport_HaIlluminanceEntry = {
        DevDataReport_HaIlluminance, DevDataReport_HaIlluminanceCmd},
    DevDataReport_HaLightEntry = {DevDataReport_HaColorLight, HADimmableLight},
    DevDataReport_HaDimmableSwitchEntry = {
        .attributes = DevDataReport_HaDimmableSwitch, .refusal = NO_LIGHT_COMMANDS},
    DevDataReport_HaOnOffSwitchEntry = {
        DevDataReport_HaOnOffSwitch, DevDataReport_HaOnOffSwitchCmd},
    DevDataReport_HaIasWdEntry = {DevDataReport_HaIasWd, DevDataReport_HaIasWdCmd},
    DevDataReport_HaShadeEntry = {DevDataReport_HaShadeXm},
    DevDataReport_AirQualityEntry = {DevDataReport_AirQuality, DevDataReport_AirQualityZone},
    DevDataReport_HaRemoteEntry = {
        .attributes = DevDataReport_HaRemoteDimmableSwitch, .commands = DevDataReport_HaRemoteCmd,
        .log = "cmdType=%d"},
    DevDataReport_HaIrRemoteEntry = {
        .attributes = DevDataReport_HaIrRemote, .commands = DevDataReport_HaIrRemoteCmd,
        .log = "cmdType=%d"},
    DevDataReport_ZllColorLightEntry = {DevDataReport_ZllColorLight},
    DevDataReport_ZllOnOffEntry = {DevDataReport_ZllOnOff};
// clang-format on

constexpr Z3_CATEGORY_S HA_CATEGORIES[] = {
    {Z3_CAT_IAS_ZONE, DevDataDown_HaSensor, DevDataReport_HaSensorEntry},
    {Z3_CAT_TEMPERATURE, DevDataDown_HaTempSensor, DevDataReport_HaTempSensorEntry},
    {Z3_CAT_ON_OFF_LIGHT, DevDataDown_HaOnOffLight, DevDataReport_HaOnOffLightEntry},
    {Z3_CAT_SMART_PLUG, DevDataDown_SmartPlug, DevDataReport_SmartPlugEntry},
    {Z3_CAT_OUTLET, DevDataDown_SmartPlug, DevDataReport_SmartPlugEntry},
    {Z3_CAT_HEAT_COOL, DevDataDown_HaHeatingCooling, DevDataReport_HaHeatCoolEntry},
    {Z3_CAT_THERMOSTAT, DevDataDown_HaThermostat, DevDataReport_HaThermostatEntry},
    {Z3_CAT_COVERING, DevDataDown_HaWindowCovering, DevDataReport_HaWindowCoveringEntry},
    {Z3_CAT_SCENE_PANEL, DevDataDown_ScenePanel, DevDataReport_ScenePanelEntry},
    {Z3_CAT_LOCK, DevDataDown_HaDoorLock, DevDataReport_DoorLockEntry},
    {Z3_CAT_ILLUMINANCE, DevDataDown_HaIlluminance, DevDataReport_HaIlluminanceEntry},
    {Z3_CAT_DIMMABLE_LIGHT, DevDataDown_HaLight, DevDataReport_HaLightEntry},
    {Z3_CAT_COLOUR_LIGHT, DevDataDown_HaLight, DevDataReport_HaLightEntry},
    {Z3_CAT_SWITCH, DevDataDown_HaOnOffSwitch, DevDataReport_HaOnOffSwitchEntry},
    {Z3_CAT_SIREN, DevDataDown_HaIasWd, DevDataReport_HaIasWdEntry},
    {Z3_CAT_SHADE, DevDataDown_Shade, DevDataReport_HaShadeEntry},
    {Z3_CAT_SIMPLE_SENSOR, DevDataDown_Cat17, DevDataReport_AirQualityEntry},
    {Z3_CAT_REMOTE, DevDataDown_RemoteDimmableSwitch, DevDataReport_HaRemoteEntry},
    {Z3_CAT_LIGHT_SENSOR, DevDataDown_SimpleSensorLight, DevDataReport_AirQualityEntry},
    {Z3_CAT_INFRARED, nullptr, DevDataReport_HaIrRemoteEntry},
};

constexpr Z3_CATEGORY_S DIMMER_SWITCH = {Z3_CAT_DIMMABLE_LIGHT, DevDataDown_HaLight,
                                         DevDataReport_HaDimmableSwitchEntry};

constexpr Z3_CATEGORY_S ZLL_CATEGORIES[] = {
    {Z3_ZLL_COLOUR, DevDataDown_ZllLight, DevDataReport_ZllColorLightEntry},
    {Z3_ZLL_EXTENDED_COLOUR, DevDataDown_ZllLight, DevDataReport_ZllColorLightEntry},
    {Z3_ZLL_COLOUR_TEMPERATURE, DevDataDown_ZllLight, DevDataReport_ZllColorLightEntry},
    {Z3_ZLL_DIMMABLE, DevDataDown_ZllLight, DevDataReport_ZllColorLightEntry},
    {Z3_ZLL_ON_OFF, DevDataDown_ZllOnOffLight, DevDataReport_ZllOnOffEntry},
    {Z3_ZLL_PLUG, DevDataDown_ZllOnOffLight, DevDataReport_ZllOnOffEntry},
};

const Z3_CATEGORY_S* find(std::span<const Z3_CATEGORY_S> rows, uint32_t uddd) {
    const auto found =
        std::ranges::find(rows, rori_z3_uddd_category(uddd), &Z3_CATEGORY_S::category);
    return found == rows.end() ? nullptr : &*found;
}

}  // namespace

const Z3_CATEGORY_S* rori_z3_ha_category(uint32_t uddd) {
    const Z3_CATEGORY_S* row = find(HA_CATEGORIES, uddd);
    const bool is_light = row && &row->decoders == &DevDataReport_HaLightEntry;
    return is_light && rori_z3_uddd_is_dimmable_switch(uddd) ? &DIMMER_SWITCH : row;
}

const Z3_CATEGORY_S* rori_z3_zll_category(uint32_t uddd) {
    return find(ZLL_CATEGORIES, uddd);
}
