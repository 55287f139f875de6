#include "tal_zigbee_host_slabs/join/models.h"

#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr Z3_PRODUCT_S REXENSE_PRODUCTS[] = {
    {0x00000420, "HY0012", "i22KIu5XVFCLHojz"},
    {0x00000430, "HY0013", "V3LvvdO7VR9YBICm"},
    {0x0000050B, "", "Z7k9rrsauqrO7xM7"},
    {0x0000050B, "RH9011", "Z7k9rrsauqrO7xM7"},
    {0x01000003, "RH3022", "dosYD6a4mngzoTmn"},
    {0x01000003, "5d0e11", "IEIL0fTTah89etYI"},
    {0x00000004, "RH3060", "7lpwhSuwj3TLbndH"},
    {0x00000004, "RH3070", "JELAJzADrvGaHZmy"},
    {0x01000902, "YRD226/246 TSDB", "avdayhvk"},
    {0x00000005, "RH6020", "DZwokOgCFbGdOykI"},
    {0x01000005, "RH6020", "DZwokOgCFbGdOykI"},
    {0x00010100, "LCT010", "oe0cpnjg"},
    {0x00010210, "TRADFRI bulb E27 WS opal 980lm", "yocz7cdw"},
};

// The maker has not given us its model ids.
constexpr Z3_QANDOR_MODEL_S QANDOR_MODELS[] = {
    {0x0000061C}, {0x0000051C}, {0x0000061F}, {0x00000614}, {0x02000210}, {0x02000211},
    {0x02000212}, {0x02000213}, {0x000003A8}, {0x000003B8}, {0x02000830}, {0x02000831},
    {0x02000832}, {0x02000833}, {0x0000061C}, {0x0000051C}, {0x0000061F}, {0x00000614},
    {0x02000210}, {0x02000211}, {0x02000212}, {0x02000213}, {0x000003A8}, {0x000003B8},
    {0x02000830}, {0x02000831}, {0x02000832}, {0x02000833}, {0x00001010}, {0x00001011},
    {0x00000B90}, {0x00000B91}, {0x00000620}, {0x00000621}, {0x00000622}, {0x00000623},
    {0x00000624}, {0x00000625}, {0x00000626},
};

constexpr Z3_PRODUCT_S TS_MODELS[] = {
    {0x00000420, "TS0101"},  {0x00000430, "TS0103"},  {0x00000338, "TS0104"},
    {0x00000338, "TS010C"},  {0x00000328, "TS0102"},  {0x00000328, "TS010B"},
    {0x00000308, "TS0105"},  {0x00000318, "TS0106"},  {0x00200320, "TS0111"},
    {0x00200328, "TS0121"},  {0x00200321, "TS0112"},  {0x00000309, "TS0107"},
    {0x00000401, "TS0108"},  {0x00200422, "TS0113"},  {0x00200424, "TS0115"},
    {0x00200429, "TS011F"},  {0x00000200, "TS0001"},  {0x00000200, "TS0011"},
    {0x00000200, "TS002B"},  {0x00000281, "TS0901"},  {0x02600211, "TS0051"},
    {0x00000201, "TS0002"},  {0x00000201, "TS0012"},  {0x00000201, "TS002C"},
    {0x00000202, "TS0003"},  {0x00000202, "TS0013"},  {0x00000202, "TS002D"},
    {0x00000203, "TS0004"},  {0x00000203, "TS002E"},  {0x00000204, "TS0005"},
    {0x00000205, "TS0006"},  {0x02600212, "TS0052"},  {0x022008A3, "TS0033"},
    {0x02200862, "TS0035"},  {0x02200863, "TS0036"},  {0x02200864, "TS0037"},
    {0x02200861, "TS0034"},  {0x01000001, "TS0203"},  {0x01000000, "TS0202"},
    {0x01000000, "TS0202A"}, {0x01000101, "TS0201"},  {0x01000101, "TS0201A"},
    {0x01000120, "TS0226"},  {0x00000685, "TS0306"},  {0x00000685, "TS030A"},
    {0x0000068F, "TS0305"},  {0x0000068F, "TS0309"},  {0x0000058B, "TS0307"},
    {0x0000058B, "TS030B"},  {0x00000701, "TS0301"},  {0x00000700, "TS0302"},
    {0x02000703, "TS130F"},  {0x00200704, "TS030F"},  {0x01000003, "TS0207"},
    {0x01000002, "TS0205"},  {0x00000004, "TS0204"},  {0x01000006, "TS0210"},
    {0x01000900, "TS0401"},  {0x00000805, "TS0303"},  {0x00000805, "TS0026"},
    {0x00000800, "TS0021"},  {0x00000801, "TS0022"},  {0x00000802, "TS0023"},
    {0x00000803, "TS0024"},  {0x00000804, "TS0025"},  {0x01000A08, "TS002A"},
    {0x00000825, "TS0304"},  {0x02600886, "TS0716"},  {0x00000005, "TS0206"},
    {0x00000005, "TY4203"},  {0x00000005, "TH4203"},  {0x00000005, "TS0213"},
    {0x00000008, "TS0215B"}, {0x00200F07, "TS0219"},  {0x00000015, "TS0512"},
    {0x00000B00, "TS0501"},  {0x01200B02, "TS0214"},  {0x00000D00, "TS0041"},
    {0x00000D01, "TS0042"},  {0x00000D02, "TS0043"},  {0x00000D03, "TS0044"},
    {0x00000D04, "TS0045"},  {0x00000D05, "TS0046"},  {0x00201201, "TS004F"},
    {0x00200B05, "TS0501A"}, {0x00200B05, "TS0502A"}, {0x00200B05, "TS0503A"},
    {0x00200B05, "TS0504A"}, {0x00200B05, "TS0505A"}, {0x00200B06, "TS0500B"},
    {0x00200B06, "TS0501B"}, {0x00200B06, "TS0502B"}, {0x00200B06, "TS0503B"},
    {0x00200B06, "TS0504B"}, {0x00200B06, "TS0505B"}, {0x00200B07, "TS0501C"},
    {0x00200B07, "TS0502C"}, {0x00200B07, "TS0503C"}, {0x00200B07, "TS0504C"},
    {0x00200B07, "TS0505C"}, {0x00200B0B, "TS0511"},  {0x00200B0C, "TS0513"},
    {0x00200B80, "TS1101"},  {0x00200B81, "TS1102"},  {0x02600B71, "TS0053"},
    {0x01000A00, "TS0218"},  {0x00001101, "TS0221"},  {0x00201200, "TS1001"},
    {0x00201202, "TS1002"},
};

constexpr std::string_view RORI_PREFIXES[] = {"_TYST", "RUDERUV-", "RUDE-RUV", "_TYZB", "_TZ"};

struct ABILITY_S {
    unsigned ability;
    uint32_t uddd;
    uint32_t uddd2 = 0;
};

constexpr unsigned ABILITY_PRIVATE_PROTOCOL = 2;
constexpr unsigned ABILITY_OEM = 6;

constexpr ABILITY_S ABILITIES[] = {
    {0, 1U << 21},  // standard DP set
    {ABILITY_PRIVATE_PROTOCOL, 1U << 20},
    {3, 1U << 23},      // has an MCU to update
    {4, 1U << 26},      // encrypts
    {5, 1U << 27},      // acknowledged commands
    {8, 1U << 30},      // reliable
    {9, 1U << 31},      // takes an auth key
    {10, 0, 1U << 29},  // its groups are deleted by broadcast
    {11, 0, 1U << 28},  // block transfer
    {13, 0, 1U << 27},  // scenes by DP 39
    {14, 0, 1U << 26},  // answers the MCU data query
    {15, 0, 1U << 25},  // these two are only stored
    {16, 0, 1U << 24},
};

}  // namespace

std::span<const Z3_PRODUCT_S> rori_z3_rexense_table() {
    return REXENSE_PRODUCTS;
}

std::span<const Z3_QANDOR_MODEL_S> rori_z3_qandor_table() {
    return QANDOR_MODELS;
}

std::span<const Z3_PRODUCT_S> rori_z3_ts_model_table() {
    return TS_MODELS;
}

std::string_view rori_z3_rori_manu_prefix(std::string_view name) {
    for (const std::string_view prefix : RORI_PREFIXES)
        if (name.starts_with(prefix)) return prefix;
    return {};
}

bool rori_z3_is_rori_manu_name(std::string_view name) {
    if (name.empty()) PR_DEBUG("manu name len is 0.");
    if (rori_z3_rori_manu_prefix(name).empty()) return false;
    PR_DEBUG("Dev is rori.");
    return true;
}

bool rori_z3_is_rexense_manu_name(std::string_view name) {
    return name == "REXENSE" || name == "REXENS" || name == "SEC";
}

std::string_view rori_z3_rexense_short_model(std::string_view model) {
    constexpr size_t SHORT = 6;
    if (model.empty()) return model;
    for (const Z3_QANDOR_MODEL_S& row : QANDOR_MODELS)
        if (model == row.long_model || model == row.short_model) return row.short_model;
    if (model.size() <= SHORT) return model;
    return model.substr(model[0] == '0' ? model.size() - SHORT : 0, SHORT);
}

void rori_z3_typ5_abilities_apply(const std::array<uint8_t, 8>& abilities, uint32_t& uddd,
                                  uint32_t& uddd2, bool& is_oem) {
    for (const ABILITY_S& row : ABILITIES) {
        if (!rori_z3_typ5_ability_bit(abilities, row.ability)) continue;
        uddd |= row.uddd;
        uddd2 |= row.uddd2;
    }
    if (rori_z3_typ5_ability_bit(abilities, ABILITY_OEM)) is_oem = true;
    if (rori_z3_typ5_ability_bit(abilities, ABILITY_PRIVATE_PROTOCOL)) is_oem = false;
}

uint32_t rori_z3_tyst_bits(std::string_view name) {
    const uint32_t reliable_version = rori_z3_hex_digit(name[5]) & 7U;
    const uint32_t encrypted = ~rori_z3_hex_digit(name[6]) & 1U;
    return reliable_version << 27 | encrypted << 26 | 1U << 20;
}
