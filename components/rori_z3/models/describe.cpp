#include "rori_z3/models/describe.h"

#include <algorithm>
#include <optional>

#include "platform/zigbee/zigbee_types.h"
#include "rori_z3/clusters.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/join/models.h"

namespace {

using DEV = TY_Z3_DEV_IF_S;
using SUBTYPE = std::optional<uint8_t>;  // none: the device is not supported

constexpr uint16_t DEVID_THERMOSTAT = 0x0301;
constexpr std::string_view BRIDGE_MODEL = "TS0603";

// --- what the rules ask of a record

// The endpoints less one. Green Power's is on many devices, and no part of theirs.
uint8_t more_gangs(const DEV& dev) {
    const auto endpoints = std::span(dev.ucEnd).first(dev.ucEndNum);
    const auto count =
        std::ranges::count_if(endpoints, [](uint8_t ep) { return ep != ZB_GP_ENDPOINT; });
    return uint8_t(count > 0 ? count - 1 : 0);
}

uint8_t bit_if_listed(const DEV& dev, uint16_t cluster, unsigned bit) {
    return uint8_t(z3_dev_if_find_cluster(dev, cluster) ? 1U << bit : 0);
}

struct MODEL_S {
    std::string_view model;
    uint8_t subtype;
};

SUBTYPE by_model(const DEV& dev, std::initializer_list<MODEL_S> models) {
    const MODEL_S* found = std::ranges::find(models, dev.modeId, &MODEL_S::model);
    return found == models.end() ? std::nullopt : SUBTYPE(found->subtype);
}

SUBTYPE by_rexense_model(const DEV& dev, std::initializer_list<MODEL_S> models) {
    const SUBTYPE subtype = by_model(dev, models);
    if (!subtype)
        PR_ERR("Don't support scene dev: manu:%s, modeid:%s.", uni_printable(dev.manuName).c_str(),
               uni_printable(dev.modeId).c_str());
    return subtype;
}

// The subtype of the Qandor row that has this model, if it is one of `rows`.
SUBTYPE by_qandor_model(const DEV& dev, std::initializer_list<uint32_t> rows) {
    if (dev.modeId.empty()) return std::nullopt;
    for (const Z3_QANDOR_MODEL_S& row : rori_z3_qandor_table())
        if (std::ranges::count(rows, row.uddd) &&
            (dev.modeId == row.long_model || dev.modeId == row.short_model))
            return rori_z3_uddd_subtype(row.uddd);
    return std::nullopt;
}

bool has_type(const DEV& dev, uint16_t devid) {
    if (!dev.ucIsTypeVaild)
        PR_ERR("Error, don't support devid = 0x%04x, ucIsTypeVaild = %d.", devid, 0);
    return dev.ucIsTypeVaild;
}

// --- the subtype rules

SUBTYPE plain(const DEV&) {
    return 0;
}

SUBTYPE zone(const DEV& dev) {
    if (!has_type(dev, 0x0402)) return std::nullopt;
    return by_model(dev, {{"RH3070", 4}, {"RH3011", 2}}).value_or(dev.ucType);
}

SUBTYPE thermometer(const DEV& dev) {
    const bool has_humidity = std::ranges::count(dev.clusters[0], Z3_CLUSTER_HUMIDITY) != 0;
    return by_model(dev, {{"TS0217", 3}, {"TS0223", 4}}).value_or(has_humidity);
}

SUBTYPE on_off_light(const DEV& dev) {
    const SUBTYPE special = by_model(
        dev,
        {{"TS0801", 0x80}, {"TS0901", 0x81}, {"TS0220", 0x83}, {"TS0802", 0x82}, {"TS0803", 0x30}});
    if (special) return special;
    const uint8_t more = more_gangs(dev);
    if (more < 10) return more;
    PR_ERR("Error: don't support type = %d.", more);
    return std::nullopt;
}

SUBTYPE rori_z3_subtype_plug(const DEV& dev) {
    constexpr uint8_t AMPERE_16 = 1 << 4;
    uint8_t subtype = bit_if_listed(dev, Z3_CLUSTER_ELECTRICAL, 3) | (more_gangs(dev) & 7);
    if (dev.modeId != "TY0009" && dev.modeId != "TY0010")
        subtype |= bit_if_listed(dev, Z3_CLUSTER_ON_OFF, 5);
    if (dev.ucIsTypeVaild ? dev.ucType != 0 : dev.modeId == "HY0013")
        subtype |= AMPERE_16;
    else if (!dev.ucIsTypeVaild && dev.modeId != "HY0012")
        PR_WARN("Don't recognition modeid:%s. will be used as 10A",
                uni_printable(dev.modeId).c_str());
    PR_DEBUG("Dev socket ucType = 0x%04x.", subtype);
    return subtype;
}

uint8_t climate_maker_bit(const DEV& dev) {
    return dev.manuName.starts_with("RUDERUV-") ? UDDD_SUBTYPE_BIT7 : 0;
}

SUBTYPE heat_cool(const DEV& dev) {
    return bit_if_listed(dev, Z3_CLUSTER_TEMPERATURE, 0) |
           bit_if_listed(dev, Z3_CLUSTER_HUMIDITY, 1) |
           bit_if_listed(dev, Z3_CLUSTER_THERMOSTAT, 3) | climate_maker_bit(dev);
}

SUBTYPE thermostat(const DEV& dev) {
    if (dev.modeId == BRIDGE_MODEL) {
        PR_DEBUG("TY_RPT_485_CONTROLLER match.");
        return 0;
    }
    if (const SUBTYPE base = by_qandor_model(dev, {0x0620})) return base;
    if (const SUBTYPE other = by_qandor_model(dev, {0x0621, 0x0622}))
        return *other | climate_maker_bit(dev);
    return *heat_cool(dev) | bit_if_listed(dev, Z3_CLUSTER_FAN, 2);
}

SUBTYPE covering(const DEV& dev) {
    if (const uint8_t more = more_gangs(dev)) {
        PR_ERR("Don't suport endpoint num:%d.", more + 1);
        return std::nullopt;
    }
    if (!has_type(dev, 0x0202)) return std::nullopt;
    return by_model(dev, {{"DY0001", 2}, {"TS130F", 3}}).value_or(dev.ucType);
}

SUBTYPE scene_panel(const DEV& dev) {
    if (rori_z3_is_rexense_manu_name(dev.manuName))
        return by_rexense_model(
            dev, {{"HY0017", 0x15}, {"5f0c3b", 0x15}, {"TY0404", 3}, {"TY0018", 0x35}});
    return by_model(dev, {{"TS0726", 0x95}}).value_or(more_gangs(dev));
}

SUBTYPE lock(const DEV& dev) {
    return dev.manuName == "ASSA ABLOY iRevo" || dev.manuName == "Yale" ? 2 : 0;
}

SUBTYPE illuminance(const DEV& dev) {
    if (rori_z3_is_rexense_manu_name(dev.manuName))
        return by_rexense_model(dev, {{"HY0110", 0x18}, {"5f1367", 0x18}});
    return by_model(dev, {{"RC-EFR", 3}, {"TS0215A", 0x80}}).value_or(more_gangs(dev));
}

SUBTYPE dimmable_light(const DEV& dev) {
    if (dev.manuName == "Philips Lighting") return 0x10;
    if (dev.ucType != 0) return dev.ucType;
    return by_model(dev, {{"TS110F", 0x8F}, {"TS110E", 0x8E}, {"TS110D", 0x8D}})
        .value_or(by_qandor_model(dev, {0x0B90, 0x0B91}).value_or(0));
}

SUBTYPE wall_switch(const DEV& dev) {
    const std::string& model = dev.modeId;
    const uint8_t series = model.size() == 7 && model.back() == 'A' ? 0x10
                           : model.size() == 6                      ? 0x21
                                                                    : 0;
    return more_gangs(dev) + series;
}

SUBTYPE siren(const DEV& dev) {
    return by_model(dev, {{"TS0224", 0x91}}).value_or(7);
}

SUBTYPE infrared(const DEV& dev) {
    return by_model(dev, {{"TS1200", 0x11}, {"TS1201", 1}}).value_or(0);
}

struct DEVID_S {
    uint16_t devid;
    uint8_t category;
    SUBTYPE (*subtype)(const DEV&) = nullptr;
};

constexpr DEVID_S HA_DEVIDS[] = {
    {0x0402, Z3_CAT_IAS_ZONE, zone},
    {0x0302, Z3_CAT_TEMPERATURE, thermometer},
    {0x0100, Z3_CAT_ON_OFF_LIGHT, on_off_light},
    {0x0051, Z3_CAT_SMART_PLUG, rori_z3_subtype_plug},
    {0x0009, Z3_CAT_OUTLET, rori_z3_subtype_plug},
    {0x0300, Z3_CAT_HEAT_COOL, heat_cool},
    {DEVID_THERMOSTAT, Z3_CAT_THERMOSTAT, thermostat},
    {0x0202, Z3_CAT_COVERING, covering},
    {0x0004, Z3_CAT_SCENE_PANEL, scene_panel},
    {0x000A, Z3_CAT_LOCK, lock},
    {0x0401, Z3_CAT_ILLUMINANCE, illuminance},
    {0x0101, Z3_CAT_DIMMABLE_LIGHT, dimmable_light},
    {0x0102, Z3_CAT_COLOUR_LIGHT, plain},
    {0x0000, Z3_CAT_SWITCH, wall_switch},
    {0x0303, Z3_CAT_SWITCH, wall_switch},
    {0x0107, Z3_CAT_OCCUPANCY, plain},
    {0x0403, Z3_CAT_SIREN, siren},
    {0x0200, Z3_CAT_SHADE},
    {0x000C, Z3_CAT_SIMPLE_SENSOR, plain},
    {0x0104, Z3_CAT_REMOTE, plain},
    {0x0106, Z3_CAT_LIGHT_SENSOR, plain},
    {0xF000, Z3_CAT_INFRARED, infrared},
};

constexpr DEVID_S ZLL_DEVIDS[] = {
    {0x0200, Z3_ZLL_COLOUR},
    {0x0210, Z3_ZLL_EXTENDED_COLOUR},
    {0x0220, Z3_ZLL_COLOUR_TEMPERATURE},
    {0x0100, Z3_ZLL_DIMMABLE},
    {0x0000, Z3_ZLL_ON_OFF},
    {0x0010, Z3_ZLL_PLUG},
};

const DEVID_S* find(std::span<const DEVID_S> table, uint16_t devid) {
    const auto found = std::ranges::find(table, devid, &DEVID_S::devid);
    return found == table.end() ? nullptr : &*found;
}

// The first endpoint with a rule decides.
SUBTYPE rori_z3_subtype_build(const DEV& dev) {
    for (int i = 0; i < dev.ucEndNum; ++i) {
        const uint16_t profile = dev.profileId[size_t(i)];
        const uint16_t devid = dev.devid[size_t(i)];
        const DEVID_S* row = find(HA_DEVIDS, devid);
        if (profile == Z3_PROFILE_ZLL) return 0;
        if (profile != Z3_PROFILE_HA)
            PR_WARN("Waring, don't support profileId[%d] = 0x%04x.", i, profile);
        else if (!row || !row->subtype)
            PR_WARN("Waring, don't support devid[%d] = 0x%04x.", i, devid);
        else
            return row->subtype(dev);
    }
    PR_ERR("Don't match devid.");
    return std::nullopt;
}

int rori_z3_uddd_from_endpoints(const DEV& dev, uint32_t& uddd) {
    for (size_t i = 0; i < dev.ucEndNum; ++i) {
        const uint16_t profile = dev.profileId[i];
        uint8_t category = 0;
        if (profile != Z3_PROFILE_HA && profile != Z3_PROFILE_ZLL) continue;
        if (rori_z3_devid_category(profile, dev.devid[i], category) != 0) continue;

        uddd = rori_z3_uddd_make(Z3_KIND_HA, category, 0);
        const SUBTYPE subtype = rori_z3_subtype_build(dev);
        if (!subtype) return OPRT_COM_ERROR;
        uint8_t kind = profile == Z3_PROFILE_ZLL ? Z3_KIND_ZLL : Z3_KIND_HA;
        if (dev.devid[0] == DEVID_THERMOSTAT && dev.modeId == BRIDGE_MODEL) kind = Z3_KIND_BRIDGED;
        uddd = rori_z3_uddd_make(kind, category, *subtype);
        if (dev.power_source == Z3_POWER_BATTERY) uddd |= UDDD_SLEEPY;
        if (z3_dev_if_find_cluster(dev, Z3_CLUSTER_OTA)) uddd |= UDDD_OTA_VERSION;
        return 0;
    }
    PR_WARN("ERROR: Don't Find devid.");  // its maker's name or a script may still tell
    return OPRT_COM_ERROR;
}

void rori_z3_uddd_bosch_fix(const DEV& dev, uint32_t& uddd) {
    if (dev.manuName != "Bosch") {
        PR_DEBUG("uddd don't special treatment:%s", uni_printable(dev.manuName).c_str());
        return;
    }
    PR_DEBUG("Build special uddd for manuName:%s", dev.manuName.c_str());
    if (dev.modeId == "RFPR-ZBA-CHI") {
        uddd |= UDDD_RELIABLE | UDDD_STD_DP | 0x10;
    } else if (dev.modeId == "RFMS-ZBA-CHI") {
        uddd |= dev.ucType;
        if (dev.ucType == 1 || dev.ucType == 3)
            uddd |= UDDD_STD_DP | 0x10 | (dev.ucType == 3 ? UDDD_RELIABLE : 0);
        else
            PR_NOTICE("Notice: Bosch sensor not have type,will user default type");
    }
    PR_DEBUG("%s uddd = 0x%08x", dev.manuName.c_str(), unsigned(uddd));
}

}  // namespace

int rori_uddd_build(const TY_Z3_DEV_IF_S& dev, uint32_t& uddd) {
    uddd = 0;
    const int ret = rori_z3_uddd_from_endpoints(dev, uddd);
    rori_z3_uddd_bosch_fix(dev, uddd);
    return ret;
}

int rori_z3_devid_category(uint16_t profile, uint16_t devid, uint8_t& category) {
    const DEVID_S* row = find(HA_DEVIDS, devid);
    if (const DEVID_S* zll = find(ZLL_DEVIDS, devid); zll && (!row || profile == Z3_PROFILE_ZLL))
        row = zll;
    if (!row) {
        PR_WARN("Don't suspport devid: 0x%04x.", devid);
        return OPRT_COM_ERROR;
    }
    category = row->category;
    return 0;
}

bool rori_z3_is_qandor_dev(uint32_t uddd) {
    return std::ranges::any_of(rori_z3_qandor_table(), [&](const Z3_QANDOR_MODEL_S& row) {
        return ((row.uddd ^ uddd) & 0x000FFFFF) == 0;
    });
}
