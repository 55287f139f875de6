/*
 * Sends a Zigbee frame to the decoder that fits its device. The kind and the category taken from
 * `uddd` lead to an ENTRY_S, and the frame's cmdType then picks one of that entry's function
 * pointers. Group and scene frames go to DevDataReport_GrpSce before an entry is looked up, except
 * those of HA scene panels and illuminance devices. On the HA path a frame that goes to an entry
 * is first marked with who asked for it, if one of its records tells. The tables are constant, and
 * nothing is remembered between frames.
 */
#include "rori_z3/decoders/dispatch.h"

#include <algorithm>

#include "rori_z3/command/device_commands.h"
#include "rori_z3/decoders/binding_results.h"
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
#include "rori_z3/report/dp_report.h"

namespace {

using DECODER = void (*)(const Z3_INPUT_S&);

// The decoders of one device type, as enter() uses them: `attributes` for Z3_CMD_GLOBAL,
// `commands` for Z3_CMD_CLUSTER and `raw` for Z3_CMD_ZDO. enter() calls `attributes` without a
// null test, so an entry must set it; the other members may stay null.
struct ENTRY_S {
    DECODER attributes;
    DECODER commands = nullptr;
    DECODER raw = nullptr;
    const char* refusal = nullptr;  // of a command, when it has no decoder for them
    // Serves as the format string itself, so it must take exactly one integer, whereas `refusal`
    // is printed through "%s".
    const char* log = nullptr;      // gets the kind of each frame
};

constexpr char NO_LIGHT_COMMANDS[] = "Waring: don't susport private up cmd in ha onof light.\n";

// clang-format off
constexpr ENTRY_S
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

constexpr struct {
    uint8_t category;
    // A reference, so that two categories can share an entry and ha_entry() can recognise the lamp
    // entry by its address.
    const ENTRY_S& entry;
} HA_CATEGORIES[] = {
    {Z3_CAT_IAS_ZONE, DevDataReport_HaSensorEntry},
    {Z3_CAT_TEMPERATURE, DevDataReport_HaTempSensorEntry},
    {Z3_CAT_ON_OFF_LIGHT, DevDataReport_HaOnOffLightEntry},
    {Z3_CAT_SMART_PLUG, DevDataReport_SmartPlugEntry},
    {Z3_CAT_OUTLET, DevDataReport_SmartPlugEntry},
    {Z3_CAT_HEAT_COOL, DevDataReport_HaHeatCoolEntry},
    {Z3_CAT_THERMOSTAT, DevDataReport_HaThermostatEntry},
    {Z3_CAT_COVERING, DevDataReport_HaWindowCoveringEntry},
    {Z3_CAT_SCENE_PANEL, DevDataReport_ScenePanelEntry},
    {Z3_CAT_LOCK, DevDataReport_DoorLockEntry},
    {Z3_CAT_ILLUMINANCE, DevDataReport_HaIlluminanceEntry},
    {Z3_CAT_DIMMABLE_LIGHT, DevDataReport_HaLightEntry},
    {Z3_CAT_COLOUR_LIGHT, DevDataReport_HaLightEntry},
    {Z3_CAT_SWITCH, DevDataReport_HaOnOffSwitchEntry},
    {Z3_CAT_SIREN, DevDataReport_HaIasWdEntry},
    {Z3_CAT_SHADE, DevDataReport_HaShadeEntry},
    {Z3_CAT_SIMPLE_SENSOR, DevDataReport_AirQualityEntry},
    {Z3_CAT_REMOTE, DevDataReport_HaRemoteEntry},
    {Z3_CAT_LIGHT_SENSOR, DevDataReport_AirQualityEntry},
    {Z3_CAT_INFRARED, DevDataReport_HaIrRemoteEntry},
};

// Null for a category without a row, which enter() logs. The first matching row wins, so a second
// row for the same category would never be reached.
const ENTRY_S* ha_entry(uint32_t uddd) {
    for (const auto& row : HA_CATEGORIES) {
        if (row.category != rori_z3_uddd_category(uddd)) continue;
        // A dimmable switch can come under either lamp category, so here the category doesn't
        // settle it. Without this test its attributes would be read with the lamp tables.
        if (&row.entry == &DevDataReport_HaLightEntry && rori_z3_uddd_is_dimmable_switch(uddd))
            return &DevDataReport_HaDimmableSwitchEntry;
        return &row.entry;
    }
    return nullptr;
}

// Depends on the numeric order of the Z3_ZLL_ constants: up to Z3_ZLL_DIMMABLE is a lamp, above
// that and up to Z3_ZLL_PLUG is on/off, and anything higher has no entry.
const ENTRY_S* zll_entry(uint8_t category) {
    if (category <= Z3_ZLL_DIMMABLE) return &DevDataReport_ZllColorLightEntry;
    return category <= Z3_ZLL_PLUG ? &DevDataReport_ZllOnOffEntry : nullptr;
}

void enter(const ENTRY_S* entry, const Z3_INPUT_S& in) {
    if (!entry) {
        PR_DEBUG("Don't susport ty usTyDevId :0x%x.\n", rori_z3_uddd_category(in.uddd));
        return;
    }
    const uint8_t kind = in.frame.cmdType;
    // Comes before the choice, so that a kind which is turned down below is logged too.
    if (entry->log) PR_DEBUG(entry->log, kind);
    if (kind == Z3_CMD_GLOBAL) return entry->attributes(in);
    if (kind == Z3_CMD_CLUSTER && entry->commands) return entry->commands(in);
    if (kind == Z3_CMD_ZDO && entry->raw) return entry->raw(in);
    // Reached when the entry has no decoder for this kind. A ZDO frame without `raw` is logged
    // like an unknown kind. A cluster command is logged if the entry has a refusal; a shade's
    // entry has neither `commands` nor `refusal`, so there it is dropped silently.
    if (kind != Z3_CMD_CLUSTER)
        PR_ERR("Waring: don't susport ty comdType :0x%x.\n", kind);
    else if (entry->refusal)
        PR_ERR("%s", entry->refusal);
}

bool is_group_or_scene(const TY_APS_FRAME_S& frame) {
    return frame.clusterId == Z3_CLUSTER_GROUPS || frame.clusterId == Z3_CLUSTER_SCENES;
}

}  // namespace

void rori_z3_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd) {
    const uint8_t kind = rori_z3_uddd_kind(uddd);
    if (kind == Z3_KIND_HA) return rori_z3_ha_dev_report_dispatch(frame, dev_id, uddd);
    if (kind == Z3_KIND_ZLL) return rori_z3_zll_dev_report_dispatch(frame, dev_id, uddd);
    PR_WARN("Don't susport ty profileid :0x%x.\n", kind);
}

void rori_z3_ha_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd) {
    const Z3_INPUT_S in = {frame, dev_id, uddd};
    const uint8_t category = rori_z3_uddd_category(uddd);
    // For these two, group and scene frames go through the table like others, so a scene panel's
    // cluster command reaches DevDataReport_ScenePanelGrpSce.
    const bool is_panel = category == Z3_CAT_SCENE_PANEL || category == Z3_CAT_ILLUMINANCE;
    if (is_group_or_scene(frame) && !is_panel) return DevDataReport_GrpSce(in);
    // Has to precede enter(), so that queryFlag is set by the time a decoder runs. The group and
    // scene frames that left above are not checked.
    rori_z3_query_origin_check(frame);
    enter(ha_entry(uddd), in);
}

void rori_z3_zll_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id,
                                     uint32_t uddd) {
    const Z3_INPUT_S in = {frame, dev_id, uddd};
    const uint8_t category = rori_z3_uddd_category(uddd);
    PR_DEBUG("usTyDevId = 0x%x.", category);
    PR_DEBUG("sourceEndpoint :0x%x.", frame.srcEp);
    // No category is excepted here, and what goes on to an entry keeps its queryFlag, since this
    // path makes no origin check.
    if (is_group_or_scene(frame)) return DevDataReport_GrpSce(in);
    enter(zll_entry(category), in);
}

// Looks for a marker record among the attributes. The first marker decides, and without one
// queryFlag keeps the value it came with.
void rori_z3_query_origin_check(TY_APS_FRAME_S& frame) {
    // The search for the byte 0xFE below relies on this: data without that byte can't hold either
    // marker's id. A 0xFE inside some value only costs a walk that finds nothing.
    static_assert(Z3_ATTR_GATEWAY_QUERY >> 8 == 0xFE && Z3_ATTR_CLOUD_QUERY >> 8 == 0xFE);
    const bool has_records =
        frame.cmdType == Z3_CMD_GLOBAL &&
        (frame.cmdId == ZCL_READ_ATTRIBUTES_RESPONSE || frame.cmdId == ZCL_REPORT_ATTRIBUTES);
    // Most frames are spared the walk.
    if (!has_records || std::ranges::count(frame.data, 0xFE) == 0) return;
    for (const ZCL_ATTR_S& record : zcl_attribute_records(frame.data, frame.cmdId).records) {
        const bool by_gateway = record.id == Z3_ATTR_GATEWAY_QUERY;
        if (!by_gateway && record.id != Z3_ATTR_CLOUD_QUERY) continue;
        frame.queryFlag = by_gateway ? GATEWAY_QUERY_TYPE : CLOUD_QUERY_TYPE;
        PR_DEBUG(by_gateway ? "query type is gateway." : "query type is cloud.");
        return;
    }
}
