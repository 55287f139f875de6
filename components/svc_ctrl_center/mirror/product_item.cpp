/*
 * Builds a product's entries from two JSON lists of one cloud item. ctrl_prod_parse checks the ids
 * and that both lists are there, then hands them to parse_list, the functions first, because
 * join_status looks for a status's DP among the entries already made. For each item entry_of fills
 * the side of the device's DP, and read_std_type then fills the standard type and its ranges, with
 * the strategy code that entry_of has set. An incomplete item is skipped, but an unreadable range
 * of a number, text or enum ends the whole product. Constant tables choose the types, readers and
 * default ranges.
 */
#include "svc_ctrl_center/mirror/product_item.h"

#include <algorithm>
#include <span>

#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"

namespace {

using ENTRY = RORI_CTRL_STD_DP_CFG_S;

// --- ranges

// Its numbers may be texts.
int parse_range(const cJSON* object, TY_CTRL_VALUE_RANGE_S& range) {
    // All four members must be there, each as a number or as a text that ctrl_integer can read, so
    // "max": 100 and "max": "100" give the same.
    constexpr const char* MEMBERS[] = {"min", "max", "step", "scale"};
    int32_t numbers[std::size(MEMBERS)];
    for (size_t i = 0; i < std::size(MEMBERS); ++i) {
        const cJSON* item = cJSON_GetObjectItem(object, MEMBERS[i]);
        std::optional<int32_t> number;
        if (cJSON_IsNumber(item)) number = item->valueint;
        if (cJSON_IsString(item)) number = ctrl_integer(item->valuestring);
        // A missing member and an unreadable one fail alike; only the log tells them apart.
        if (!number) {
            PR_ERR(item ? "parse range %s fails" : "%s json parse range fails", MEMBERS[i]);
            return OPRT_BAD_JSON;
        }
        numbers[i] = *number;
    }
    // Written only once all four are read, so a failure leaves `range` as it was. read_slots needs
    // this to fall back to its defaults.
    range = {numbers[0], numbers[1], int16_t(numbers[2]), int16_t(numbers[3])};
    return OPRT_OK;
}

// One range of a colour or a scene.
struct SLOT_S {
    const char* key;  // null: it is always the default
    TY_CTRL_VALUE_RANGE_S TY_CTRL_PROP_S::*range;
    TY_CTRL_VALUE_RANGE_S otherwise;
};

// The numbers are min, max and step. Red, green and blue have no key, so the cloud can't set them:
// they are 1 to 255 in steps of 1.
constexpr SLOT_S COLOR_V1[] = {
    {nullptr, &TY_CTRL_PROP_S::r, {1, 255, 1}}, {nullptr, &TY_CTRL_PROP_S::g, {1, 255, 1}},
    {nullptr, &TY_CTRL_PROP_S::b, {1, 255, 1}}, {"h", &TY_CTRL_PROP_S::h, {1, 360, 1}},
    {"s", &TY_CTRL_PROP_S::s, {1, 255, 1}},     {"v", &TY_CTRL_PROP_S::v, {1, 255, 1}},
};
// Here saturation and value go from 0 to 1000, where COLOR_V1 has 1 to 255.
constexpr SLOT_S COLOR_V2[] = {
    {"h", &TY_CTRL_PROP_S::h, {0, 360, 1}},
    {"s", &TY_CTRL_PROP_S::s, {0, 1000, 1}},
    {"v", &TY_CTRL_PROP_S::v, {0, 1000, 1}},
};
constexpr SLOT_S SCENE_NUM[] = {{"scene_num", &TY_CTRL_PROP_S::scene_num, {1, 8, 1}}};
// These keys lie inside "scene_units", while "scene_num" lies beside it; so the two tables are
// read from different objects.
constexpr SLOT_S SCENE_UNITS[] = {
    {"unit_switch_duration", &TY_CTRL_PROP_S::unit_switch_duration, {0, 100, 1}},
    {"unit_gradient_duration", &TY_CTRL_PROP_S::unit_gradient_duration, {0, 100, 1}},
    {nullptr, &TY_CTRL_PROP_S::mode, {0, 2, 1}},
    {"h", &TY_CTRL_PROP_S::h, {0, 360, 1}},
    {"s", &TY_CTRL_PROP_S::s, {0, 100, 1}},
    {"v", &TY_CTRL_PROP_S::v, {0, 100, 1}},
    {"bright", &TY_CTRL_PROP_S::bright, {0, 100, 1}},
    {"temperature", &TY_CTRL_PROP_S::temperature, {0, 100, 1}},
};

// Fills one range of `prop` for each slot and never fails: what is missing or unreadable is logged
// and gets the slot's default.
void read_slots(const cJSON* object, std::span<const SLOT_S> slots, TY_CTRL_PROP_S& prop) {
    for (const SLOT_S& slot : slots) {
        TY_CTRL_VALUE_RANGE_S& range = prop.*slot.range;
        if (const cJSON* given = slot.key ? json_find_object(object, slot.key) : nullptr) {
            if (parse_range(given, range)) PR_ERR("__parse_prod_value_range %s err", slot.key);
        } else if (slot.key) {
            PR_DEBUG("no %s range give and range not set, use default", slot.key);
        }
        // A range with both max and step 0 counts as not set, even when the cloud sent those
        // zeros. One with max 0 and step 1 stays as it came.
        if (range.max == 0 && range.step == 0) range = slot.otherwise;
    }
}

// --- standard types; `range` is null when "valueRange" is no JSON

int read_integer(const cJSON* range, TY_CTRL_PROP_S& prop) {
    // There is no default for a number: without a full range the product can't be read.
    return range ? parse_range(range, prop.range) : OPRT_BAD_JSON;
}

// A missing "maxlen" only warns; the text fails just when there is no range object at all.
int read_string(const cJSON* range, TY_CTRL_PROP_S& prop) {
    if (!range) return OPRT_BAD_JSON;
    if (!cJSON_IsNumber(cJSON_GetObjectItem(range, "maxlen")))
        PR_WARN("json parse maxlen fails: valueRange %s.", json_text(range).c_str());
    prop.maxlen = json_int(range, "maxlen");
    return OPRT_OK;
}

// An enum must have at least one name, as no default could stand in for its values.
int read_enum(const cJSON* range, TY_CTRL_PROP_S& prop) {
    prop.pp_enum = json_strings(json_find_array(range, "range"));
    if (!prop.pp_enum.empty()) return OPRT_OK;
    PR_ERR("json parse enum_range fails %s", json_text(range).c_str());
    return OPRT_BAD_JSON;
}

// The table is a template argument, so that each one gives a plain function that fits the `read`
// pointer of STD_TYPE_S.
template <const auto& SLOTS>
int read_color(const cJSON* range, TY_CTRL_PROP_S& prop) {
    read_slots(range, SLOTS, prop);
    return OPRT_OK;
}

int read_scene(const cJSON* range, TY_CTRL_PROP_S& prop) {
    // Tells only the log; read_slots below copes with either member missing.
    for (const char* member : {"scene_num", "scene_units"})
        if (!json_find_object(range, member))
            PR_NOTICE("%s json parse range fails %s", member, json_text(range).c_str());
    read_slots(range, SCENE_NUM, prop);
    read_slots(json_find_object(range, "scene_units"), SCENE_UNITS, prop);
    return OPRT_OK;
}

struct STD_TYPE_S {
    std::string_view name;
    std::string_view strategy;  // empty: any
    TY_CTRL_PROP_TP prop_tp;
    int (*read)(const cJSON* range, TY_CTRL_PROP_S& prop);  // null: it has no range
};

// The first row that fits wins, so the "Json" row with the empty strategy must stay behind the
// other "Json" rows, or it would take them all. "Raw" has no row.
constexpr STD_TYPE_S STD_TYPES[] = {
    {"Boolean", "", PROP_BOOL, nullptr},
    {"Integer", "", PROP_VALUE, read_integer},
    {"String", "", PROP_STR, read_string},
    {"Enum", "", PROP_ENUM, read_enum},
    {"Json", "dj_v1_hsv_alg", TY_CTRL_PROP_COLOR_V1, read_color<COLOR_V1>},
    {"Json", "dj_v2_color_alg", TY_CTRL_PROP_COLOR_V2, read_color<COLOR_V2>},
    {"Json", "zm_matter_hsv_bright_alg", TY_CTRL_PROP_COLOR_V2, read_color<COLOR_V2>},
    {"Json", "zm_matter_hs_color_set_alg", TY_CTRL_PROP_COLOR_V2, read_color<COLOR_V2>},
    {"Json", "dj_v1_scene_alg", TY_CTRL_PROP_SCENE_V1, nullptr},
    {"Json", "dj_v2_scene_alg", TY_CTRL_PROP_SCENE_V2, read_scene},
    {"Json", "", PROP_STR, nullptr},
};

// Needs `strategy_code` of the entry, so entry_of must have run before.
int read_std_type(const cJSON* item, ENTRY& entry) {
    const std::string name = json_string(item, "standardType");
    entry.type = name == "Raw" ? T_RAW : T_OBJ;
    const auto* type = std::ranges::find_if(STD_TYPES, [&](const STD_TYPE_S& row) {
        return row.name == name && (row.strategy.empty() || row.strategy == entry.strategy_code);
    });
    // "Raw" and names that the table lacks end here: they are no error, and `prop_tp` stays
    // TY_CTRL_PROP_OTHER.
    if (type == std::end(STD_TYPES)) return OPRT_OK;
    entry.prop_tp = type->prop_tp;
    // True only for the last "Json" row, when the item names a strategy that the table doesn't
    // have. Such an entry is handled as a text; one without a strategy gets there silently.
    if (name == "Json" && type->strategy != entry.strategy_code)
        PR_DEBUG("std_code: %s dp_id: %d type: %d strategy_code:%s unspport use type str",
                 uni_printable(entry.std_code).c_str(), entry.dp_id, entry.type,
                 uni_printable(entry.strategy_code).c_str());
    // "valueRange" isn't parsed for these types, so a bad text in it can't fail the product.
    if (!type->read) return OPRT_OK;

    const std::string text = json_string(item, "valueRange");
    const JSON_PTR range = ctrl_parse(text);
    // Not yet an error: the reader gets the null and decides. Numbers, texts and enums refuse it,
    // colours and scenes still return OPRT_OK.
    if (!range) PR_NOTICE("json parse range fails %s", uni_printable(text).c_str());
    return type->read(range.get(), entry.prop);
}

// --- the two lists

struct LIST_S {
    const char* name;
    const char* word;  // for the log
    const char* dp_code;
    const char* dp_type;
    TY_CTRL_DP_MODE_E mode;
    // Which of the entry's two strategies the item's "strategyValue" goes to.
    std::optional<std::string> ENTRY::*strategy;
};

// The functions must come first: join_status can only join a status to an entry that is already
// there. The place in this table is also the "schema_type" in the log of is_complete.
constexpr LIST_S LISTS[] = {
    {"functionSchemaList", "function", "mainDpCode", "mainDpType", TY_CTRL_MODE_WO,
     &ENTRY::fun_strategy},
    {"statusSchemaList", "status", "dpCode", "dpType", TY_CTRL_MODE_RO, &ENTRY::stat_strategy},
};

// The types of the device's own DP, not of the standard one. An item with any other type is passed
// over.
constexpr std::pair<std::string_view, TY_CTRL_PROP_TP> DP_TYPES[] = {
    {"Boolean", PROP_BOOL}, {"Integer", PROP_VALUE}, {"String", PROP_STR},
    {"Enum", PROP_ENUM},    {"Bitmap", PROP_BITMAP}, {"Raw", TY_CTRL_PROP_OTHER},
};

bool is_complete(const cJSON* item, const LIST_S& list, int index) {
    const auto lacks = [&](const char* member) { return !json_find_text(item, member); };
    // A strategy may be a JSON null but not absent: "strategyCode": null is complete, while no
    // "strategyCode", or a number there, is not.
    const auto lacks_strategy = [&](const char* member) {
        return lacks(member) && !cJSON_IsNull(cJSON_GetObjectItem(item, member));  // null: none
    };
    if (lacks("standardCode"))
        PR_ERR("get code fail, i:%d", index);
    else if (lacks(list.dp_code))
        PR_ERR("get dp_code fail, i:%d", index);
    else if (lacks(list.dp_type))
        PR_ERR("schema_type: %d, get dp type error", int(&list - LISTS));
    else if (lacks("standardType") || lacks("valueRange") || lacks_strategy("strategyCode") ||
             lacks_strategy("strategyValue"))
        PR_ERR("invalid data, i:%d", index);
    else
        return true;
    return false;
}

// All but its standard type; none for an item that is passed over.
std::optional<ENTRY> entry_of(const cJSON* item, const LIST_S& list, int index) {
    if (!is_complete(item, list, index)) return {};
    const std::string dp_type = json_string(item, list.dp_type);
    const auto* type =
        std::ranges::find_if(DP_TYPES, [&](const auto& row) { return row.first == dp_type; });
    if (type == std::end(DP_TYPES)) {
        PR_ERR("not process type: %s", uni_printable(dp_type).c_str());
        return {};
    }
    // The two codes are cut to their greatest length. `dp_code` is not, since it must match a key
    // of "relationDpIdMaps" below in full.
    ENTRY entry = {.std_code = json_string(item, "standardCode").substr(0, TY_CTRL_CODE_LEN),
                   .mode = list.mode,
                   .strategy_code = json_string(item, "strategyCode").substr(0, TY_CTRL_CODE_LEN),
                   .dp_code = json_string(item, list.dp_code),
                   .dp_tp = type->second};
    entry.*list.strategy = json_optional_text(item, "strategyValue");

    const cJSON* ids = json_find_object(item, "relationDpIdMaps");
    const cJSON* member = nullptr;
    // The map goes from DP code to id. With the `dp_code` "switch_led", {"switch_led": 20,
    // "bright": 22} gives `dp_id` 20 and `relate_dp` {22}. A missing map runs no round and leaves
    // `dp_id` 0.
    cJSON_ArrayForEach(member, ids) {
        const uint8_t id = ctrl_dp_id(member);
        if (member->string == entry.dp_code)
            entry.dp_id = id;
        else if (id != 0)
            entry.relate_dp.push_back(id);
    }
    // Id 0 means none, so an item whose own DP is not in the map, or has no usable id there, is
    // passed over.
    if (entry.dp_id != 0) return entry;
    PR_ERR("get dp_id fail, i:%d", index);
    return {};
}

// False when no entry has its DP.
bool join_status(const ENTRY& status, std::vector<ENTRY>& entries) {
    bool has_dp = false;
    ENTRY* taken = nullptr;
    for (ENTRY& entry : entries) {
        if (entry.dp_id != status.dp_id) continue;
        has_dp = true;
        // The same code on the same DP is the best match and ends the search, even if a write-only
        // entry was noted before.
        if (entry.std_code == status.std_code) {
            taken = &entry;
            break;
        }
        // Otherwise the first entry of the DP that no status has joined yet, whatever its code.
        if (!taken && entry.mode == TY_CTRL_MODE_WO) taken = &entry;
    }
    // With the DP known but no entry free, the status is dropped. Say function A has DP 1: status
    // B joins A, which becomes read-write and keeps its code; a further status C finds no
    // write-only entry, and true is returned without a change.
    if (!taken) return has_dp;
    // An entry that came from a status stays read-only when a second status has its code; just the
    // strategy is replaced.
    if (taken->mode == TY_CTRL_MODE_WO) taken->mode = TY_CTRL_MODE_RW;
    taken->stat_strategy = status.stat_strategy;
    PR_TRACE("get std_code: %s dp_id: %d", uni_printable(taken->std_code).c_str(), taken->dp_id);
    return true;
}

int parse_list(const cJSON* items, const LIST_S& list, std::vector<ENTRY>& entries) {
    int index = 0;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, items) {
        std::optional<ENTRY> entry = entry_of(item, list, index++);
        // Joining comes before read_std_type, so a joined status never has its range read: the
        // entry keeps the function's type and range.
        if (!entry || (list.mode == TY_CTRL_MODE_RO && join_status(*entry, entries))) continue;
        // Unlike an incomplete item, a range that can't be read gives up the whole list, and with
        // it the product.
        if (const int ret = read_std_type(item, *entry)) return ret;
        PR_TRACE("std_code: %s dp_id: %d type: %d mode: %d prop_tp: %d",
                 uni_printable(entry->std_code).c_str(), entry->dp_id, entry->type, entry->mode,
                 entry->prop_tp);
        entries.push_back(std::move(*entry));
    }
    return OPRT_OK;
}

}  // namespace

int ctrl_prod_parse(const cJSON* item, RORI_CTRL_PROD_STD_S& prod) {
    // Filled apart from `prod`, so the caller's record is untouched on every failure.
    RORI_CTRL_PROD_STD_S read = {
        .pid = json_string(item, "productId"),
        .category = json_string(item, "category").substr(0, TY_CTRL_CATEGORY_LEN),
        .if_remap = cJSON_GetObjectItem(item, "newCategory") != nullptr};
    // Both lists must be there as arrays, but each may be empty.
    const auto has = [&](const LIST_S& list) {
        return json_find_array(item, list.name) != nullptr;
    };
    if (!ctrl_is_id(read.pid, TY_CTRL_PID_LEN) ||
        !ctrl_is_id(read.category, TY_CTRL_CATEGORY_LEN) || !std::ranges::all_of(LISTS, has)) {
        PR_ERR("not find pid info");
        return OPRT_INVALID_PARM;
    }
    for (const LIST_S& list : LISTS) {
        const int ret = parse_list(json_find_array(item, list.name), list, read.entries);
        if (ret == OPRT_OK) continue;
        PR_ERR("pid: %s parse %s error: %d", read.pid.c_str(), list.word, ret);
        return ret;
    }
    // A product without entries is still a valid one.
    if (read.entries.empty()) PR_WARN("pid: %s none dp", read.pid.c_str());
    // `switch_dp` is empty here, since this item doesn't carry it; rori_ctrl_prod_std_add takes it
    // over from the record before.
    prod = std::move(read);
    return OPRT_OK;
}
