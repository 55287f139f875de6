/*
 * Turns the JSON text of a rule's mapping into a typed record. expand_parse picks a reader by
 * type, and the reader fills that type's members and gives back a complaint, empty on success. The
 * complaint is stored in the record beside the text, so whoever applies the mapping must look at
 * the error first.
 */
#include "dp_engine/file/expand_data.h"

#include "dp_engine/file/members.h"
#include "gw_cntl/dp_types.h"
#include "runtime/uni_codec.h"

namespace {

// Each reader gives its complaint, or nothing.
using COMPLAINT = std::string;

// A null key means that nothing was missing, so a reader can pass the result of missing() straight
// in.
COMPLAINT lacks(const char* key, const char* how = " fail") {
    return key ? COMPLAINT("ty cJson get ").append(key).append(how) : "";
}

COMPLAINT each_of(const cJSON* data, const char* key, auto read) {
    const cJSON* list = nullptr;
    if (Members(data).array(key, list).missing()) return lacks(key);
    for (const cJSON* item = list->child; item; item = item->next) {
        if (!cJSON_IsObject(item)) return lacks(key, " array fail");
        if (COMPLAINT complaint = read(item); !complaint.empty()) return complaint;
    }
    return {};
}

COMPLAINT read_pairs(const cJSON* data, EXPAND_S& exp) {
    return each_of(data, exp.EType == EXPAND_MAP ? "map" : "subMap", [&](const cJSON* item) {
        EXPAND_PAIR_S& pair = exp.pairs.emplace_back();
        return lacks(Members(item).number("dpV", pair.dpV).number("mtV", pair.mtV).missing());
    });
}

COMPLAINT read_bit(const cJSON* data, EXPAND_S& exp) {
    return lacks(Members(data).number("byte", exp.byte).number("bit", exp.bit).missing());
}

// Of the entries that are not refused, those typed above PROP_BITMAP are passed over, and the last
// of the rest gives the value.
COMPLAINT read_default(const cJSON* data, EXPAND_S& exp) {
    return each_of(data, "dp", [&](const cJSON* item) -> COMPLAINT {
        uint32_t type = 0;
        int32_t value = 0;
        if (const char* key = Members(item).number("t", type).number("v", value).missing())
            return lacks(key);
        if (type == PROP_STR) return "dp_engine change mt_dp by expand not support default string";
        if (type <= PROP_BITMAP) exp.value = value;
        return {};
    });
}

// Either formula may be absent, so this never complains; the absent one stays without a value.
COMPLAINT read_math(const cJSON* data, EXPAND_S& exp) {
    if (std::string text; !Members(data).text("1", text).missing()) exp.math_up = text;
    if (std::string text; !Members(data).text("2", text).missing()) exp.math_down = text;
    return {};
}

COMPLAINT read_hex(const cJSON* data, EXPAND_S& exp) {
    const cJSON* hex = cJSON_GetObjectItem(data, "HEX");
    if (!cJSON_IsObject(hex)) return lacks("HEX");
    std::string out;
    if (const char* key = Members(hex).text("in", exp.hex_in).text("out", out).missing())
        return lacks(key);
    // Two digits make one byte: "A1B2" passes, while "A1B" would leave half a byte.
    if (out.size() % 2 != 0) return "Invalid hex string length.";
    exp.hex_out = uni_ascs_to_hex(out);
    return {};
}

// By EXPAND_TYPE_E.
constexpr COMPLAINT (*READERS[])(const cJSON*, EXPAND_S&) = {
    nullptr, read_pairs, read_bit, read_default, read_math, read_pairs, read_hex};

}  // namespace

// The type must be 1 to 6: it indexes READERS unchecked, and the entry for 0 is null.
EXPAND_S expand_parse(EXPAND_TYPE_E type, std::string data) {
    const JSON_PTR tree(cJSON_Parse(data.c_str()));
    // The text can be moved away here because the parsed tree holds its own copies.
    EXPAND_S exp = {type, std::move(data)};
    exp.error = tree ? READERS[type](tree.get(), exp) : "ty_cJson_Parse fail";
    return exp;
}
