#include "rori_z3/models/identify.h"

#include <algorithm>
#include <optional>

#include "rori_z3/clusters.h"
#include "rori_z3/models/describe.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/join/models.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

using PRODUCTS = std::span<const Z3_PRODUCT_S>;

constexpr Z3_PRODUCT_S BOSCH_PRODUCTS[] = {
    {0x01200011, "RFMS-ZBA-CHI", "psnbjkk3"},
    {0x41200013, "RFMS-ZBA-CHI", "zwjyckcw"},
    {0x41200010, "RFPR-ZBA-CHI", "vzuwzpma"},
};

constexpr Z3_PRODUCT_S RUDE_RUV_PRODUCTS[] = {
    {0x00000005, "TY4203", "DZwokOgCFbGdOykI"},
    {0x00000005, "TH4203", "DZwokOgCFbGdOykI"},
};

constexpr std::string_view REFUSED_PIDS[] = {"1sp3edxh", "dyzyfwga"};  // but for OEM devices

// --- product tables: the first row counts

template <class MATCHES>
const Z3_PRODUCT_S* first(PRODUCTS table, MATCHES matches) {
    const auto found = std::ranges::find_if(table, matches);
    return found == table.end() ? nullptr : &*found;
}

const Z3_PRODUCT_S* rori_z3_pid_by_uddd_model(PRODUCTS table, uint32_t uddd,
                                              std::string_view model) {
    const auto* row =
        first(table, [&](const auto& r) { return r.uddd == uddd && r.model == model; });
    if (row)
        PR_DEBUG("Success: Find PID by uddd: 0x%x, modeId: %s.", unsigned(uddd),
                 uni_printable(model).c_str());
    else
        PR_DEBUG("Waing: Don't find product key by uddd and modeId: uddd = 0x%x, modeId = %s.",
                 unsigned(uddd), uni_printable(model).c_str());
    return row;
}

const Z3_PRODUCT_S* rori_z3_pid_by_uddd(PRODUCTS table, uint32_t uddd) {
    const auto* row = first(table, [&](const auto& r) { return r.uddd == uddd; });
    if (!row) PR_DEBUG("Don't find product key by uddd: 0x%08x,", unsigned(uddd));
    return row;
}

// A row without a model is not the product of every device that names none.
const Z3_PRODUCT_S* rori_z3_pid_by_model(PRODUCTS table, std::string_view model) {
    const auto* row =
        first(table, [&](const auto& r) { return !model.empty() && r.model == model; });
    if (!row)
        PR_ERR("ERROR: Don't find product key by modeid: modeid = %s,",
               uni_printable(model).c_str());
    return row;
}

// Whatever the maker's name. Some devices tell the wrong source of power.
const Z3_PRODUCT_S* find_by_descriptor(PRODUCTS table, uint32_t uddd, std::string_view model) {
    if (const auto* row = rori_z3_pid_by_uddd_model(table, uddd, model)) return row;
    if (const auto* row = rori_z3_pid_by_uddd(table, uddd)) {
        PR_DEBUG("Success: Find PID by uddd: 0x%x.", unsigned(uddd));
        return row;
    }
    if (const auto* row = rori_z3_pid_by_uddd(rori_z3_rexense_table(), uddd ^ UDDD_SLEEPY)) {
        PR_DEBUG("Success: Find PID by uddd:0x%x, %s.", unsigned(row->uddd),
                 rori_z3_uddd_is_sleepy(uddd) ? "no sleep dev" : "with sleep dev");
        return row;
    }
    PR_DEBUG("Waring: Don't support dev, uddd: 0x%x, modeId: %s.", unsigned(uddd),
             uni_printable(model).c_str());
    return nullptr;
}

const Z3_PRODUCT_S* rori_z3_pid_find_bosch(uint32_t uddd, std::string_view model) {
    return find_by_descriptor(BOSCH_PRODUCTS, uddd, model);
}

const Z3_PRODUCT_S* rori_z3_pid_find_rexense(uint32_t uddd, std::string_view model) {
    return find_by_descriptor(rori_z3_rexense_table(), uddd, model);
}

// For the makers of that table the model alone will do, and its row then knows the
// descriptor better.
bool rori_z3_pid_find_by_manu(std::string_view maker, Z3_IDENTITY_S& id) {
    if (!rori_z3_is_rexense_manu_name(maker) && maker != "Philips" && maker != "IKEA of Sweden")
        return false;
    const Z3_PRODUCT_S* row = rori_z3_pid_by_model(rori_z3_rexense_table(), id.model);
    if (!row) {
        PR_WARN("Waring: Don't support dev, manuName:%s, uddd: 0x%x, modeId: %s.",
                std::string(maker).c_str(), unsigned(id.uddd), uni_printable(id.model).c_str());
        PR_ERR("Dev match error.");
        return false;
    }
    PR_DEBUG("Success: Find PID by manuName:%s, modeId: %s.", std::string(maker).c_str(),
             id.model.c_str());
    PR_DEBUG("dev uddd:0x%04x change to newuddd:0x%04x.", unsigned(id.uddd), unsigned(row->uddd));
    id.uddd = row->uddd | (id.uddd & UDDD_OTA_VERSION);
    id.pid = row->pid;
    return true;
}

bool match_tables(std::string_view maker, Z3_IDENTITY_S& id) {
    PR_DEBUG("Not match Ty standard manufacturer string: %s.", uni_printable(maker).c_str());
    const uint32_t uddd = id.uddd & ~UDDD_OTA_VERSION;
    const Z3_PRODUCT_S* bosch = rori_z3_pid_find_bosch(uddd, id.model);
    const Z3_PRODUCT_S* row = bosch ? bosch : rori_z3_pid_find_rexense(uddd, id.model);
    if (!row) return rori_z3_pid_find_by_manu(maker, id);
    PR_DEBUG("Match %s dev.", bosch ? "Bosch" : "REXENSE");
    id.pid = row->pid;
    return true;
}

// --- our own makers' names

// Eight characters of kind and flags, then the product key.
bool take_key(std::string_view name, std::string_view prefix, Z3_IDENTITY_S& id) {
    constexpr size_t HEAD = 8;
    if (name.size() < HEAD + 8 || !name.starts_with(prefix)) return false;
    if (name.size() > HEAD + Z3_MAX_PID) {
        PR_ERR("manu name error: %s.", uni_printable(name).c_str());
        return false;
    }
    id.pid = name.substr(HEAD);
    return true;
}

bool rori_z3_manu_tyst_parse(std::string_view name, Z3_IDENTITY_S& id) {
    if (!take_key(name, "_TYST", id)) return false;
    id.uddd |= rori_z3_tyst_bits(name);
    return true;
}

bool rori_z3_manu_ruderuv_parse(std::string_view name, Z3_IDENTITY_S& id) {
    return take_key(name, "RUDERUV-", id);
}

bool rori_z3_manu_rori_tec_match(std::string_view name, Z3_IDENTITY_S& id) {
    if (name != "RUDE-RUV") return false;
    const Z3_PRODUCT_S* row = rori_z3_pid_by_uddd_model(RUDE_RUV_PRODUCTS, id.uddd, id.model);
    if (row) id.pid = row->pid;
    return row;
}

bool rori_z3_manu_tyzb_parse(std::string_view name, Z3_IDENTITY_S& id) {
    if (name.size() > 15 && name.starts_with("_TYZB02_")) id.is_oem = true;
    if (!take_key(name, "_TYZB", id)) return false;
    id.uddd |= UDDD_STD_DP;
    return true;
}

bool rori_z3_manu_typ5_build(std::string_view name, Z3_IDENTITY_S& id) {
    TYP5_ABILITIES abilities{};
    if (!rori_z3_typ5_manu_name_parse(name, id.pid, Z3_MAX_PID, abilities)) return false;
    rori_z3_typ5_abilities_apply(abilities, id.uddd, id.uddd2, id.is_oem);
    id.uddd2 &= ~UDDD2_ABILITY_15;  // only a fast join has it
    return true;
}

bool match_name(std::string_view name, Z3_IDENTITY_S& id) {
    int type = 0;
    for (const auto matches :
         {rori_z3_manu_tyst_parse, rori_z3_manu_ruderuv_parse, rori_z3_manu_rori_tec_match,
          rori_z3_manu_tyzb_parse, rori_z3_manu_typ5_build}) {
        ++type;
        if (!matches(name, id)) continue;
        PR_DEBUG("Ty standard type%d dev. uddd:0x%x", type, unsigned(id.uddd));
        return true;
    }
    return false;
}

// --- plain lamps and plugs

std::optional<Z3_PRODUCT_S> standard_product(const TY_Z3_DEV_IF_S& dev) {
    constexpr Z3_PRODUCT_S ON_OFF[] = {
        {0x00010480, {}, "dkkymuf0"}, {0x00010481, {}, "rurhiazg"}, {0x00010482, {}, "smgplfik"}};
    constexpr Z3_PRODUCT_S DIMMABLE = {0x00010380, {}, "1jlpstyg"};

    unsigned gangs = 0;
    for (size_t i = 0; i < dev.ucEndNum; ++i) gangs += dev.ucEnd[i] == i + 1;
    const unsigned more = gangs == 2 || gangs == 3 ? gangs - 1 : 0;
    const bool is_zll = dev.profileId[0] == Z3_PROFILE_ZLL;

    switch (dev.devid[0]) {
        case 0x0000:
            PR_DEBUG("DEVID_LL_OnOff_LIGHT ep num = %u", gangs);
            return ON_OFF[more];
        case 0x0009:
        case 0x0010:
        case 0x0051:
        case 0x010A:
            PR_DEBUG("DEVID_LL_OnOff_Plugin ep num = %u", gangs);
            return Z3_PRODUCT_S{0x00010580 + more, {}, "y4jnobxh"};
        case 0x0100:
            return is_zll ? DIMMABLE : ON_OFF[0];
        case 0x0101:
            return DIMMABLE;
        case 0x010C:
        case 0x0220:
            return Z3_PRODUCT_S{0x00010280, {}, "zfbj19qm"};
        case 0x010D:
        case 0x0210:
            return Z3_PRODUCT_S{0x00010180, {}, "oe0cpnjg"};
        case 0x0200:  // to Home Automation, a shade
            if (!is_zll && !z3_dev_if_find_cluster(dev, Z3_CLUSTER_COLOUR)) return std::nullopt;
            return Z3_PRODUCT_S{0x0001008F, {}, "jiofbkmh"};
        default:
            return std::nullopt;
    }
}

}  // namespace

int rori_z3_dev_identify(const TY_Z3_DEV_IF_S& dev, Z3_IDENTITY_S& out) {
    Z3_IDENTITY_S id = {.model = dev.modeId};
    if (rori_uddd_build(dev, id.uddd) != 0) {
        if (!rori_z3_is_rori_manu_name(dev.manuName)) return StandardDeviceJoin(dev, out);
        PR_WARN("rori_uddd_build error, will continue to try to match manuName");
    }
    if (rori_z3_is_rexense_manu_name(dev.manuName))
        id.model = rori_z3_rexense_short_model(dev.modeId);
    if (!match_name(dev.manuName, id) && !match_tables(dev.manuName, id))
        return StandardDeviceJoin(dev, out);
    if (!id.is_oem && std::ranges::count(REFUSED_PIDS, id.pid)) {
        PR_ERR("dev[%s] not support", dev.nodeEuiStr.c_str());
        return OPRT_NOT_SUPPORTED;
    }
    if (dev.attrFlags & Z3_ATTR_RESET_FACTORY) id.uddd |= UDDD_RESET_CMD;
    out = std::move(id);
    return 0;
}

int StandardDeviceJoin(const TY_Z3_DEV_IF_S& dev, Z3_IDENTITY_S& out) {
    PR_DEBUG("StandardDeviceJoin handerdevice id = %04x", dev.devid[0]);
    if (dev.manuName.empty()) {
        PR_ERR("error StandardDeviceJoin join, manuName is null.");
        return OPRT_INVALID_PARM;
    }
    const std::optional<Z3_PRODUCT_S> product = dev.ucEndNum ? standard_product(dev) : std::nullopt;
    if (!product) {
        PR_ERR("Don`t support this devid.");
        return OPRT_COM_ERROR;
    }
    out = {.uddd = product->uddd,
           .pid = std::string(product->pid),
           .is_standard = true,
           .model = dev.modeId};
    PR_DEBUG("StandardComDevice Match, uddd = %08x, pid:%s", unsigned(out.uddd), out.pid.c_str());
    return 0;
}

bool rori_z3_is_green_power_join(const TY_Z3_DEV_IF_S& dev) {
    return dev.profileId[0] == Z3_PROFILE_GREEN_POWER &&
           dev.clusters[0][0] == Z3_CLUSTER_GREEN_POWER;
}

Z3_IDENTITY_S rori_z3_green_power_identify(const TY_Z3_DEV_IF_S& dev) {
    const uint8_t subtype = dev.modeId == "VOZI01"   ? Z3_GP_VOZI01
                            : dev.modeId == "RERE01" ? Z3_GP_RERE01
                                                     : Z3_GP_OTHER;
    if (subtype == Z3_GP_OTHER) PR_WARN("no fixed modeid.ucType = 0");
    const uint32_t uddd = rori_z3_uddd_make(Z3_KIND_GREEN_POWER, uint8_t(dev.devid[0]), subtype) |
                          UDDD_SLEEPY | UDDD_STD_DP;
    PR_DEBUG("GP uddd = 0x%08x.", unsigned(uddd));
    return {.uddd = uddd, .pid = dev.manuName, .model = dev.modeId};
}

uint32_t rori_z3_typ5_uddd2_update(const TY_Z3_DEV_IF_S& dev, uint32_t uddd2) {
    constexpr std::pair<unsigned, uint32_t> FLAGS[] = {
        {8, UDDD2_FAST_JOINED}, {10, UDDD2_BCAST_GRP_DEL}, {11, UDDD2_BIG_DATA},
        {13, UDDD2_STD_DP39},   {14, UDDD2_MCU_QUERY},     {16, UDDD2_ABILITY_16},
    };
    PR_DEBUG("old uddd2:%0x.", unsigned(uddd2));
    std::string pid;
    TYP5_ABILITIES abilities{};
    if (!rori_z3_typ5_manu_name_parse(dev.manuName, pid, Z3_MAX_PID, abilities)) {
        PR_DEBUG(" TYP5 Manu name error: %s.", uni_printable(dev.manuName).c_str());
        return uddd2;
    }
    PR_DEBUG(" TYP5 Manu match:pid:%s ability:%s.", uni_printable(pid).c_str(),
             uni_hex_to_ascs(abilities).c_str());
    for (const auto& [ability, flag] : FLAGS)
        uddd2 = rori_z3_typ5_ability_bit(abilities, ability) ? uddd2 | flag : uddd2 & ~flag;
    if (dev.isFastJoin) {
        uddd2 |= UDDD2_FAST_JOINED;
        PR_DEBUG("dev fast joining uddd2:0x%08x", unsigned(uddd2));
    }
    PR_DEBUG("new uddd2:%0x.", unsigned(uddd2));
    return uddd2;
}

std::string rori_z3_ver_text(uint8_t version) {
    return std::to_string(version >> 6) + '.' + std::to_string(version >> 4 & 3) + '.' +
           std::to_string(version & 0x0F);
}

std::string rori_z3_dev_ver_str(uint32_t uddd, uint8_t app_version, std::string_view manu_name) {
    const bool is_version = rori_z3_uddd_bit25(uddd) || rori_z3_is_rori_manu_name(manu_name);
    return is_version ? rori_z3_ver_text(app_version) : "1.0.0";
}
