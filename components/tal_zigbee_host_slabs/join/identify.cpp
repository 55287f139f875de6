#include "tal_zigbee_host_slabs/join/identify.h"

#include <algorithm>
#include <optional>
#include <ranges>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/join/models.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint32_t STANDARD_DPS = 1U << 21;
constexpr uint32_t FACTORY_RESET = 1U << 22;
constexpr uint32_t MCU_UPDATE = 1U << 23;
constexpr uint32_t SLEEPY = 1U << 24;
constexpr uint32_t OTA_VERSION = 1U << 25;

// Devices whose own controller talks through a module of ours.
constexpr Z3_PRODUCT_S MODULE_MODELS[] = {
    {0x02000800, "TS0602"},
    {0x01000900, "TY0A01"},
    {0x01000903, "TY0A02"},
    {0x01000904, "TY0A03"},
};

constexpr Z3_PRODUCT_S RUDE_RUV_PRODUCTS[] = {
    {0x00000004, "RH3070", "JELAJzADrvGaHZmy"},
};

// Scene panels that go by their product key, whatever model they name.
constexpr Z3_PRODUCT_S PANELS[] = {
    {0x00000805, "", "CvX0ntfj"},
    {0x00000803, "", "brVA4294"},
    {0x00000803, "", "x2Jgm8Qk"},
};

// Under "RUDERUV-" and "_TYZB" these models are another variant than the tables say.
constexpr std::pair<uint32_t, uint32_t> VARIANTS[] = {
    {0x00000815, 0x00000805}, {0x01000A18, 0x01000A08}, {0x00000835, 0x00000825},
    {0x00000605, 0x00000685}, {0x0000060F, 0x0000068F}, {0x0000050B, 0x0000058B},
};

constexpr std::string_view NOT_STANDARD_PIDS[] = {"a476raq2", "9hajatac", "hjsgdkfl"};

using TABLE = std::span<const Z3_PRODUCT_S>;

// The model's last row in the first table that has one.
std::optional<uint32_t> find_model(std::string_view model, std::initializer_list<TABLE> tables) {
    for (const TABLE table : tables)
        for (const Z3_PRODUCT_S& row : table | std::views::reverse)
            if (row.model == model) return row.uddd;
    return std::nullopt;
}

uint32_t own_maker_bits(const TY_Z3_DEV_IF_S& dev) {
    return OTA_VERSION | (dev.attrFlags & Z3_ATTR_RESET_FACTORY ? FACTORY_RESET : 0);
}

// Of the names that are eight characters and then the product key.
bool take_pid_from_name(TY_Z3_DEV_IF_S& dev) {
    constexpr size_t HEAD = 8;
    if (dev.manuName.size() <= HEAD || dev.manuName.size() > HEAD + Z3_MAX_PID) {
        PR_ERR(" Manu name error: %s.", uni_printable(dev.manuName).c_str());
        return false;
    }
    dev.pid = dev.manuName.substr(HEAD);
    return true;
}

bool match_typ5(TY_Z3_DEV_IF_S& dev) {
    if (!rori_z3_typ5_manu_name_parse(dev.manuName, dev.pid, Z3_MAX_PID, dev.abilityBits)) {
        PR_ERR(" TYP5 Manu name error: %s.", uni_printable(dev.manuName).c_str());
        return false;
    }
    const auto& bits = dev.abilityBits;
    PR_DEBUG(" TYP5 Manu match:pid:%s ability:%02x%02x%02x%02x%02x%02x%02x%02x.",
             uni_printable(dev.pid).c_str(), bits[0], bits[1], bits[2], bits[3], bits[4], bits[5],
             bits[6], bits[7]);

    const auto uddd =
        find_model(dev.modeId, {rori_z3_rexense_table(), MODULE_MODELS, rori_z3_ts_model_table()});
    if (!uddd) return false;
    dev.uddd = *uddd | own_maker_bits(dev);
    rori_z3_typ5_abilities_apply(bits, dev.uddd, dev.uddd2, dev.isOem);
    return true;
}

bool match_ruderuv(TY_Z3_DEV_IF_S& dev) {
    if (!take_pid_from_name(dev)) return false;
    const auto* panel = std::ranges::find(PANELS, dev.pid, &Z3_PRODUCT_S::pid);
    auto uddd = panel != std::end(PANELS)
                    ? panel->uddd
                    : find_model(dev.modeId, {rori_z3_rexense_table(), rori_z3_ts_model_table()});
    if (!uddd) return false;
    for (const auto& [listed, variant] : VARIANTS)
        if (*uddd == listed) uddd = variant;
    dev.uddd = *uddd | own_maker_bits(dev);
    return true;
}

bool match_tyzb(TY_Z3_DEV_IF_S& dev) {
    if (!match_ruderuv(dev)) return false;
    if (dev.manuName.starts_with("_TYZB02_")) {
        PR_DEBUG(" oem device[%s].", dev.nodeEuiStr.c_str());
        dev.isOem = true;
    }
    dev.uddd |= STANDARD_DPS;
    if (std::ranges::count(NOT_STANDARD_PIDS, dev.pid) > 0) {
        PR_DEBUG(" clear std flag [%s]", dev.pid.c_str());
        dev.uddd &= ~STANDARD_DPS;
    }
    return true;
}

bool match_tyst(TY_Z3_DEV_IF_S& dev) {
    if (!take_pid_from_name(dev)) return false;
    const auto uddd = dev.pid == dev.modeId ? 0 : find_model(dev.modeId, {MODULE_MODELS});
    if (!uddd) return false;
    dev.uddd = *uddd | OTA_VERSION | rori_z3_tyst_bits(dev.manuName);
    if (dev.modeId == "TY0A01") dev.uddd |= MCU_UPDATE;
    return true;
}

// For the makers whose name holds no product key.
bool match_product(TY_Z3_DEV_IF_S& dev, TABLE products, uint32_t more_bits) {
    const auto row = std::ranges::find(products, dev.modeId, &Z3_PRODUCT_S::model);
    if (row == products.end()) return false;
    dev.uddd = row->uddd | more_bits;
    dev.pid = row->pid;
    return true;
}

struct MAKER_S {
    std::string_view prefix;
    bool (*match)(TY_Z3_DEV_IF_S&);
};

constexpr MAKER_S MAKERS[] = {
    {"_TZ", match_typ5},
    {"RUDERUV-", match_ruderuv},
    {"_TYZB", match_tyzb},
    {"_TYST", match_tyst},
};

bool match(TY_Z3_DEV_IF_S& dev) {
    if (dev.manuName == "RUDE-RUV") return match_product(dev, RUDE_RUV_PRODUCTS, OTA_VERSION);
    if (rori_z3_is_rexense_manu_name(dev.manuName))
        return match_product(dev, rori_z3_rexense_table(), 0);
    for (const MAKER_S& maker : MAKERS)
        if (dev.manuName.starts_with(maker.prefix)) return maker.match(dev);
    return false;
}

}  // namespace

bool dev_z3_table_identify(TY_Z3_DEV_IF_S& dev) {
    if (rori_z3_is_rexense_manu_name(dev.manuName))
        dev.modeId = std::string(rori_z3_rexense_short_model(dev.modeId));
    if (fun_is_single_onoff_device(dev.modeId)) dev.power_source = Z3_POWER_MAINS;

    dev.isFastJoin = !dev.modeId.empty() && match(dev);
    if (!dev.isFastJoin) return false;
    dev.uddd &= ~SLEEPY;
    if (dev.power_source == Z3_POWER_BATTERY) dev.uddd |= SLEEPY;
    PR_NOTICE("%s is known by its names, its endpoints don't count: uddd = 0x%08x",
              uni_printable(dev.modeId).c_str(), unsigned(dev.uddd));
    return true;
}

bool fun_is_single_onoff_device(std::string_view model) {
    return model.size() == 6 && model >= "TS0011" && model <= "TS0017";
}
