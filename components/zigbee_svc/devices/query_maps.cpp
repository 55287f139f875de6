#include "zigbee_svc/devices/query_maps.h"

#include <algorithm>

#include "rori_z3/clusters.h"
#include "rori_z3/models/describe.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

using READS = std::vector<Z3_QUERY_READ_S>;
using DPIDS = std::span<const uint8_t>;

constexpr uint16_t ON_OFF = Z3_CLUSTER_ON_OFF, LEVEL = Z3_CLUSTER_LEVEL, COLOUR = Z3_CLUSTER_COLOUR;
constexpr uint16_t OCCUPANCY = 0x0406, TIMED_LIGHT = 0xE003;
constexpr uint16_t VOLTAGE = 0x0505, CURRENT = 0x0508, POWER = 0x050B;

constexpr uint8_t BY_DP = 0;
constexpr uint8_t COUNTED = 0xFE;  // the place of the DP in its row, from 1
constexpr int ANY = -1;

// The first row that has the DP and the subtype counts. Without attributes it reads nothing.
struct ROW_S {
    std::initializer_list<uint8_t> dpids;
    uint16_t cluster = 0;
    std::initializer_list<uint16_t> attrs = {};
    uint8_t endpoint = BY_DP;
    int subtype = ANY;
};

constexpr ROW_S ON_OFF_LIGHT[] = {
    {{1, 2, 3, 4, 5, 6}, ON_OFF, {0x0000}},
    {{7, 8, 9, 10, 11, 12}, ON_OFF, {0x4001, 0x4002}, COUNTED},
    {{15}, ON_OFF, {0x8001}},
    {{16}, ON_OFF, {0x5000}},
    {{21, 22, 23}},  // the meter is read once, at the end
};

constexpr ROW_S QANDOR_LIGHT[] = {
    {{1, 2, 3, 4}, ON_OFF, {0x0000}},
    {{7, 8, 9, 10}, ON_OFF, {0x4001, 0x4002}, COUNTED},
    {{101}, ON_OFF, {0x8001}},
};

constexpr ROW_S SPECIAL_LIGHT[] = {
    {{1, 104}, ON_OFF, {0x0000}}, {{101}, ON_OFF, {0x0000}, BY_DP, 0x81},
    {{101}, ON_OFF, {0x5001}},    {{102}, LEVEL, {0x0000}},
    {{103}, ON_OFF, {0x5003}},
};

constexpr ROW_S PLUG[] = {
    {{1, 2, 3, 4, 5, 6, 7, 8}, ON_OFF, {0x0000}},
    {{9, 10, 11, 12, 13, 14, 15, 16}, ON_OFF, {0x4001, 0x4002}, COUNTED},
};

constexpr ROW_S QANDOR_PLUG[] = {
    {{1}, ON_OFF, {0x0000}},
    {{11}, ON_OFF, {0x4001, 0x4002}, 1},
};

constexpr ROW_S DIMMER_SWITCH[] = {
    {{1, 7, 104}, ON_OFF, {0x0000}},
    {{2, 8, 105}, LEVEL, {0x0000}},
    {{3, 9, 106}, LEVEL, {0xFC00}},
    {{4, 10}, LEVEL, {0xFC02}},
    {{6, 12, 103, 108}, ON_OFF, {0x4001, 0x4002, 0x4003}},
    {{102}, ON_OFF, {0x8001}},
    {{5, 11, 13, 101, 107}},
};

constexpr ROW_S LIGHT[] = {
    {{1, 7, 8, 9}},  // on and off is read at the end in any case
    {{2}, COLOUR, {0xF000}, BY_DP, 5},
    {{2}, COLOUR, {0xF000}, BY_DP, 6},
    {{3}, LEVEL, {0xF000}, BY_DP, 6},
    {{2, 3}, LEVEL, {0x0000}},
    {{4}, COLOUR, {0xE000}, BY_DP, 6},
    {{4}, COLOUR, {0x0007}},
    {{5}, COLOUR, {0xE100}, BY_DP, 6},
    {{5}, COLOUR, {0x0000, 0x0001, 0xF001}},
    {{6}, COLOUR, {0xF003}, BY_DP, 6},
    {{6}, COLOUR, {0xF002}},
    {{89, 90, 91, 92}, COLOUR, {0xF102}, BY_DP, 6},
    {{102}, OCCUPANCY, {0x0010}},
    {{103}, COLOUR, {0xF004}},
};

constexpr uint8_t SUBTYPE_ENDPOINT_64 = 16;
constexpr ROW_S LIGHT_ON_ENDPOINT_64[] = {
    {{1}},
    {{3, 4}, LEVEL, {0x0000}, 64},
    {{5}, COLOUR, {0x0000, 0x0001, 0xF001}},
};

// False: the map has no such DP.
bool add_read(std::span<const ROW_S> map, uint8_t subtype, uint8_t dpid, READS& reads) {
    for (const ROW_S& row : map) {
        const auto place = std::ranges::find(row.dpids, dpid);
        if (place == row.dpids.end() || (row.subtype != ANY && row.subtype != subtype)) continue;
        const auto counted = uint8_t(place - row.dpids.begin() + 1);
        if (row.attrs.size() > 0)
            reads.push_back(
                {row.cluster, row.attrs, row.endpoint == COUNTED ? counted : row.endpoint, dpid});
        return true;
    }
    return false;
}

void add_reads(std::span<const ROW_S> map, uint32_t uddd, DPIDS dpids, READS& reads) {
    for (const uint8_t dpid : dpids)
        if (!add_read(map, rori_z3_uddd_subtype(uddd), dpid, reads))
            PR_WARN("Waring: dpid[%d] don't susport query", dpid);
}

int on_off_light(uint32_t uddd, DPIDS dpids, READS& reads) {
    const bool is_qandor = rori_z3_is_qandor_dev(uddd), is_special = uddd & UDDD_SUBTYPE_BIT7;
    if ((is_qandor || is_special) && !rori_z3_uddd_is_std_dp(uddd)) {
        if (is_qandor) add_reads(QANDOR_LIGHT, uddd, dpids, reads);
        if (is_special) add_reads(SPECIAL_LIGHT, uddd, dpids, reads);
        return 0;
    }
    add_reads(ON_OFF_LIGHT, uddd, dpids, reads);
    constexpr uint8_t FIRST_METER_DP = 21;
    constexpr uint16_t METER[] = {CURRENT, POWER, VOLTAGE};
    std::vector<uint16_t> attrs;
    for (const uint8_t dpid : dpids)
        if (const auto at = size_t(dpid - FIRST_METER_DP);
            at < std::size(METER) && !std::ranges::count(attrs, METER[at]))
            attrs.push_back(METER[at]);
    if (attrs.empty()) return 0;
    PR_DEBUG("onoff measure smart plug query");
    reads.push_back({Z3_CLUSTER_ELECTRICAL, attrs, 1});
    return 0;
}

int plug(uint32_t uddd, DPIDS dpids, READS& reads) {
    constexpr uint32_t SUBTYPE_METER = 1U << 3;
    add_reads(rori_z3_is_qandor_dev(uddd) ? std::span<const ROW_S>(QANDOR_PLUG) : PLUG, uddd, dpids,
              reads);
    if (!(uddd & SUBTYPE_METER)) return 0;
    PR_DEBUG("measure smart plug query");
    reads.push_back({Z3_CLUSTER_ELECTRICAL, {VOLTAGE, CURRENT, POWER}, 1});
    return 0;
}

int dimmer_switch(uint32_t uddd, DPIDS dpids, READS& reads) {
    PR_DEBUG("DimmableSwitch.");
    for (const uint8_t dpid : dpids) {
        if (add_read(DIMMER_SWITCH, rori_z3_uddd_subtype(uddd), dpid, reads)) continue;
        PR_ERR("Don't support dpid:%d.", dpid);
        return OPRT_COM_ERROR;
    }
    reads.push_back({COLOUR, {0xF002}, 1});
    return 0;
}

int light(uint32_t uddd, DPIDS dpids, READS& reads) {
    constexpr uint8_t SUBTYPE_TIMED = 12, DP_TIME = 38;
    const uint8_t subtype = rori_z3_uddd_subtype(uddd);
    if (subtype == SUBTYPE_ENDPOINT_64) {
        add_reads(LIGHT_ON_ENDPOINT_64, uddd, dpids, reads);
        reads.push_back({ON_OFF, {0x0000}, 64});
        return 0;
    }
    add_reads(LIGHT, uddd, dpids, reads);
    if (subtype == SUBTYPE_TIMED && !dpids.empty() && dpids[0] == DP_TIME)
        reads.push_back({TIMED_LIGHT, {0xF013}, 1});
    else if (subtype == SUBTYPE_TIMED)
        reads.push_back({TIMED_LIGHT, {0xF000, 0xF001, 0xF002, 0xF003}, 1});
    reads.push_back({COLOUR, {uint16_t(subtype == 6 ? 0xF102 : 0xF002)}, 1});
    reads.push_back({ON_OFF, {0x0000}, 1});
    return 0;
}

}  // namespace

int zigbee_ha_dp_query(uint32_t uddd, std::span<const uint8_t> dpids, READS& reads) {
    constexpr uint8_t NEVER_ASKED[] = {Z3_CAT_IAS_ZONE, Z3_CAT_HEAT_COOL,   Z3_CAT_THERMOSTAT,
                                       Z3_CAT_COVERING, Z3_CAT_SCENE_PANEL, Z3_CAT_ILLUMINANCE};
    const uint8_t category = rori_z3_uddd_category(uddd);
    if (category == Z3_CAT_ON_OFF_LIGHT) return on_off_light(uddd, dpids, reads);
    if (category == Z3_CAT_SMART_PLUG || category == Z3_CAT_OUTLET) return plug(uddd, dpids, reads);
    if (category == Z3_CAT_DIMMABLE_LIGHT || category == Z3_CAT_COLOUR_LIGHT)
        return (rori_z3_uddd_is_dimmable_switch(uddd) ? dimmer_switch : light)(uddd, dpids, reads);
    if (!std::ranges::count(NEVER_ASKED, category))
        PR_WARN("Waring: don't susport ty usTyDevId :0x%x.", category);
    return OPRT_NOT_SUPPORTED;
}

int zigbee_zll_dp_query(uint32_t uddd, READS& reads) {
    const uint8_t category = rori_z3_uddd_category(uddd);
    if (category > Z3_ZLL_PLUG) return OPRT_NOT_SUPPORTED;
    const bool is_on_11 = category == Z3_ZLL_EXTENDED_COLOUR && rori_z3_uddd_subtype(uddd) == 0;
    const uint8_t endpoint = is_on_11 ? 11 : Z3_ENDPOINT_ALL;
    if (category <= Z3_ZLL_DIMMABLE) {
        reads.push_back({LEVEL, {0x0000}, endpoint});
        reads.push_back({COLOUR, {0x0000, 0x0001, 0x0007}, endpoint});
    }
    reads.push_back({ON_OFF, {0x0000}, endpoint});
    return 0;
}
