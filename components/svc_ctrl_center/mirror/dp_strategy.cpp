/*
 * Converts single DP values between a device's form and the standard one, with a converter picked
 * by strategy code. rori_strategy_code_convert_init fills the registry with the built-in
 * converters and must run before rori_strategy_code_convert can find them; the latter hands value,
 * types and direction to the first entry whose code matches. A converter checks the pair of types
 * first and writes `dst` only when all else has succeeded. The registry only grows, so lookups
 * need no lock while additions take a mutex. The two strategies for a Matter colour each read the
 * other's DP from the device record.
 */
#include "svc_ctrl_center/mirror/dp_strategy.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <optional>

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/colour_text.h"

namespace {

using PARAM = TY_STRATEGY_PARAM_S;
using VALUE = TY_CTRL_DP_VALUE;

int type_error(const PARAM& param) {
    PR_ERR("src: %d or dst: %d type error", param.src_tp, param.dst_tp);
    return OPRT_INVALID_PARM;
}

// The source, if the conversion is from the one type to the other; else null.
template <class T>
const T* source(const PARAM& param, const VALUE& src, TY_CTRL_PROP_TP from, TY_CTRL_PROP_TP to) {
    // std::get_if gives null when the variant holds another type than src_tp claims, so such a
    // mismatch ends in an error code as well. The pointer leads into `src`.
    return param.src_tp == from && param.dst_tp == to ? std::get_if<T>(&src) : nullptr;
}

// --- enums

std::optional<std::string> enum_key(const PARAM& param, const VALUE& src) {
    // Passing dst_tp as the wanted target makes that half of the test true for any target. A bool
    // or a number serves as a key only on the way to an enum.
    if (const auto* text = source<std::string>(param, src, PROP_ENUM, param.dst_tp)) return *text;
    if (const auto* on = source<bool>(param, src, PROP_BOOL, PROP_ENUM))
        return *on ? "true" : "false";
    if (const auto* number = source<int32_t>(param, src, PROP_VALUE, PROP_ENUM))
        return std::to_string(*number);
    if (param.dst_tp == PROP_ENUM) PR_ERR("src: %d not process", param.src_tp);
    return std::nullopt;
}

// The first member of the strategy's value is the text of the table.
JSON_PTR enum_table(std::string_view strategy_value) {
    // `text` points into `outer`, which must therefore live until the inner parse is done. From
    // {"x":"{\"2\":\"high\"}"} comes the table {"2":"high"}; the name of the outer member is not
    // looked at.
    const JSON_PTR outer = ctrl_parse(strategy_value);
    const char* text = cJSON_IsObject(outer.get()) ? cJSON_GetStringValue(outer->child) : nullptr;
    return text ? ctrl_parse(text) : nullptr;
}

// A null `item`, from a key that the table lacks, is accepted by these cJSON calls and comes out
// as no value.
std::optional<VALUE> enum_value(const cJSON* item, TY_CTRL_PROP_TP type) {
    if (const char* text = cJSON_GetStringValue(item)) {
        if (type == PROP_ENUM) return std::string(text);
        // Any text other than exactly true counts as false, not as an error.
        if (type == PROP_BOOL) return std::string_view(text) == "true";
        if (type == PROP_VALUE) return ctrl_integer(text);
    }
    // The comparison turns cJSON's int into a bool; a bare int would select the variant's number
    // instead.
    if (type == PROP_BOOL && cJSON_IsBool(item)) return cJSON_IsTrue(item) != 0;
    if (type == PROP_VALUE && cJSON_IsNumber(item)) return item->valueint;
    return std::nullopt;
}

// With the table {"2":"high"}, the number 2 bound for an enum becomes the key "2", and `dst` gets
// the text high.
int by_enum_table(const PARAM& param, const VALUE& src, VALUE& dst) {
    const std::optional<std::string> key = enum_key(param, src);
    if (!key) return type_error(param);
    const JSON_PTR table = enum_table(param.strategy_value);
    if (!cJSON_IsObject(table.get())) {
        PR_ERR("json parse error");
        return OPRT_BAD_JSON;
    }
    const cJSON* item = cJSON_GetObjectItemCaseSensitive(table.get(), key->c_str());
    if (std::optional<VALUE> value = enum_value(item, param.dst_tp)) {
        PR_TRACE("convert enum to: %s", json_text(item).c_str());
        dst = std::move(*value);
        return OPRT_OK;
    }
    if (item)
        PR_ERR("invaild value type: is %d", item->type);
    else
        PR_ERR("get enum error: %s", uni_printable(*key).c_str());
    PR_ERR("strategyValue is %s, src_tp:%d, dst_tp:%d", uni_printable(param.strategy_value).c_str(),
           param.src_tp, param.dst_tp);
    return OPRT_BAD_JSON;
}

// --- hexadecimal texts

template <class T>
struct TEXT_S {
    TY_CTRL_PROP_TP type;
    int (*read)(std::string_view, T&);
    int (*write)(const T&, std::string&);
    const T* unreadable = nullptr;  // what a text counts as that is none; null: a failure
};

constexpr TY_CTRL_COLOR_V1_S WHITE_V1 = {255, 255, 255, 0, 0, 100};
constexpr TY_CTRL_COLOR_V2_S WHITE_V2 = {0, 0, 1000};
constexpr TEXT_S<TY_CTRL_COLOR_V1_S> COLOUR_V1 = {TY_CTRL_PROP_COLOR_V1, ty_dpcode_dj_v1_str_to_hsv,
                                                  ty_dpcode_dj_v1_hsv_to_str, &WHITE_V1};
constexpr TEXT_S<TY_CTRL_COLOR_V2_S> COLOUR_V2 = {
    TY_CTRL_PROP_COLOR_V2, ty_dpcode_dj_v2_str_to_color, ty_dpcode_dj_v2_color_to_str, &WHITE_V2};
// Neither scene form has a fallback, so an unreadable scene text fails with the reader's own code,
// where an unreadable colour text becomes white.
constexpr TEXT_S<TY_CTRL_SCENE_V1_S> SCENE_V1 = {TY_CTRL_PROP_SCENE_V1, ctrl_scene_v1_read,
                                                 ctrl_scene_v1_write};
constexpr TEXT_S<TY_CTRL_SCENE_V2_S> SCENE_V2 = {TY_CTRL_PROP_SCENE_V2, ctrl_scene_v2_read,
                                                 ctrl_scene_v2_write};

// The types alone choose the direction here, param.direct is not consulted: a PROP_STR source is
// read into the struct, a struct is written as text.
template <class T>
int convert_text(const TEXT_S<T>& form, const PARAM& param, const VALUE& src, VALUE& dst) {
    if (const auto* text = source<std::string>(param, src, PROP_STR, form.type)) {
        T value;
        const int ret = form.read(*text, value);
        if (ret != OPRT_OK && !form.unreadable) return ret;
        dst = ret == OPRT_OK ? value : *form.unreadable;
        return OPRT_OK;
    }
    const T* value = source<T>(param, src, form.type, PROP_STR);
    if (!value) return type_error(param);
    std::string text;
    if (const int ret = form.write(*value, text)) return ret;
    dst = std::move(text);
    return OPRT_OK;
}

// Makes a function with the table's signature for each form. A reference as template argument
// needs an object of static storage, which the forms above have.
template <const auto& FORM>
int by_text(const PARAM& param, const VALUE& src, VALUE& dst) {
    return convert_text(FORM, param, src, dst);
}

// --- Matter lamps: levels of 1 to 254, mireds, and a colour that lies in two DPs

constexpr char MATTER_HS[] = "zm_matter_hs_color_set_alg";
constexpr char MATTER_HSV_BRIGHT[] = "zm_matter_hsv_bright_alg";
constexpr int32_t WARMEST_K = 2700;
constexpr int32_t SPAN_K = 3800;

// Callers add 0.5, so that dropping the fraction rounds to the nearest. Negative numbers become 0,
// and only the low 16 bits are kept.
int32_t whole(double number) {
    return number < 0 ? 0 : int32_t(int64_t(number) & 0xFFFF);
}

// Maps 1..254 to 10..1000: level 128 gives 990 * 127 / 253 + 10.5 = 507.46, so 507. The 1.0 keeps
// the division from being an integer one.
int32_t bright_to_std(int32_t level) {
    return whole(990 * (level - 1.0) / 253 + 10 + 0.5);
}

// The way back: 507 gives 253 * 497 / 990 + 1.5 = 128.51, so 128. A bright of 8 or less gives 0.
int32_t bright_to_dev(int32_t bright) {
    return whole(253 * (bright - 10.0) / 990 + 1 + 0.5);
}

// Mireds are a million divided by kelvins: 250 is 4000 K, and 1000 * 1300 / 3800 gives 342. The
// early return keeps 0 out of the division, and the clamp holds what lies outside 2700 to 6500 K
// at the ends.
int32_t temp_to_std(int32_t mireds) {
    if (mireds <= 0) return 0;
    return std::clamp(1000 * (1000000 / mireds - WARMEST_K) / SPAN_K, 0, 1000);
}

// 342 gives 1299 + 2700 = 3999 K and so 250 mireds again. The clamp keeps the divisor within 2700
// to 6500, hence the result within 153 to 370.
int32_t temp_to_dev(int32_t temp) {
    return 1000000 / (SPAN_K * std::clamp(temp, 0, 1000) / 1000 + WARMEST_K);
}

// Both sides are PROP_VALUE, so the types can't tell the way; param.direct has to be set
// correctly.
template <int32_t (*TO_STD)(int32_t), int32_t (*TO_DEV)(int32_t)>
int by_scale(const PARAM& param, const VALUE& src, VALUE& dst) {
    const auto* number = source<int32_t>(param, src, PROP_VALUE, PROP_VALUE);
    if (!number) return type_error(param);
    dst = param.direct == TY_STRATEGY_TO_STD ? TO_STD(*number) : TO_DEV(*number);
    return OPRT_OK;
}

// Scales the text's two numbers from 254 to 360 and to 1000: 127 and 127 become 180 and 500.
int join_colour(const std::string& text, int32_t level, VALUE& dst) {
    TY_MATTER_HS_S hs;
    if (const int ret = ctrl_matter_hs_read(text, hs)) return ret;
    dst = TY_CTRL_COLOR_V2_S{whole(hs.h * 360.0 / 254 + 0.5), whole(hs.s * 1000.0 / 254 + 0.5),
                             bright_to_std(level)};
    return OPRT_OK;
}

bool has_records(const PARAM& param) {
    if (!param.p_prod) PR_ERR("param->p_prod is NULL");
    if (!param.p_dev_data) PR_ERR("param->p_dev_data is NULL");
    return param.p_prod && param.p_dev_data;
}

// The value of the device's DP that carries the other half of the colour, or null.
template <class T>
const T* companion(const PARAM& param, std::string_view strategy_code, TY_CTRL_PROP_TP type) {
    // The other DP is found by its strategy code, so its id may differ from product to product.
    // The result points into the device's record and must not outlive it.
    const auto& entries = param.p_prod->entries;
    const auto entry =
        std::ranges::find(entries, strategy_code, &RORI_CTRL_STD_DP_CFG_S::strategy_code);
    if (entry == entries.end()) return nullptr;
    const TY_CTRL_DEV_DP_S* dp = param.p_dev_data->find_dp(entry->dp_id);
    if (dp && dp->type == type) return std::get_if<T>(&dp->value);
    PR_ERR(dp ? "dp:%d type is not value" : "not find dev dp: %d", entry->dp_id);
    return nullptr;
}

// Towards the device the colour is split: this strategy gives the text, by_matter_hsv_bright the
// level. Only the way to the standard form needs the records, so commands can do without a device
// record.
int by_matter_hs(const PARAM& param, const VALUE& src, VALUE& dst) {
    if (const auto* text = source<std::string>(param, src, PROP_STR, TY_CTRL_PROP_COLOR_V2)) {
        if (!has_records(param)) return OPRT_INVALID_PARM;
        if (const auto* level = companion<int32_t>(param, MATTER_HSV_BRIGHT, PROP_VALUE))
            return join_colour(*text, *level, dst);
        PR_ERR("not find matter bright value");
        return OPRT_NOT_FOUND;
    }
    const auto* colour = source<TY_CTRL_COLOR_V2_S>(param, src, TY_CTRL_PROP_COLOR_V2, PROP_STR);
    if (!colour) return type_error(param);
    const TY_MATTER_HS_S hs = {whole(colour->h * 254.0 / 360 + 0.5),
                               whole(colour->s * 254.0 / 1000 + 0.5)};
    std::string text;
    if (const int ret = ctrl_matter_hs_write(hs, text)) return ret;
    dst = std::move(text);
    return OPRT_OK;
}

// The counterpart of by_matter_hs: the level is the source and the text comes from the record, so
// either DP yields a complete colour.
int by_matter_hsv_bright(const PARAM& param, const VALUE& src, VALUE& dst) {
    if (const auto* level = source<int32_t>(param, src, PROP_VALUE, TY_CTRL_PROP_COLOR_V2)) {
        if (!has_records(param)) return OPRT_INVALID_PARM;
        if (const auto* text = companion<std::string>(param, MATTER_HS, PROP_STR))
            return join_colour(*text, *level, dst);
        PR_ERR("not find matter hs value");
        return OPRT_NOT_FOUND;
    }
    const auto* colour = source<TY_CTRL_COLOR_V2_S>(param, src, TY_CTRL_PROP_COLOR_V2, PROP_VALUE);
    if (!colour) return type_error(param);
    dst = bright_to_dev(colour->v);
    return OPRT_OK;
}

// --- the registry

constexpr struct {
    const char* code;
    int (*convert)(const PARAM&, const VALUE&, VALUE&);
} BUILT_IN[] = {
    {"enum", by_enum_table},
    {"dj_v1_hsv_alg", by_text<COLOUR_V1>},
    {"dj_v2_color_alg", by_text<COLOUR_V2>},
    {"dj_v1_scene_alg", by_text<SCENE_V1>},
    {"dj_v2_scene_alg", by_text<SCENE_V2>},
    {"zm_matter_temp_control_alg", by_scale<temp_to_std, temp_to_dev>},
    {"zm_matter_bright_control_alg", by_scale<bright_to_std, bright_to_dev>},
    {MATTER_HSV_BRIGHT, by_matter_hsv_bright},
    {MATTER_HS, by_matter_hs},
};

struct STRATEGY_S {
    std::string code;
    TY_STRATEGY_CB convert;
};

struct STATE_S {
    std::atomic<bool> inited = false;
    std::mutex mtx;  // for who adds; the first `count` never change, and are read without it
    // A fixed array never moves its elements, so a reader can walk the first ones while another is
    // added.
    std::array<STRATEGY_S, 10> strategies;
    std::atomic<size_t> count = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

}  // namespace

int rori_strategy_code_convert_init() {
    // The exchange lets one call through: the nine rows would not fit twice into ten places.
    if (state().inited.exchange(true)) return OPRT_OK;
    for (const auto& row : BUILT_IN)
        if (const int ret = rori_strategy_code_register(row.code, row.convert)) return ret;
    return OPRT_OK;
}

int rori_strategy_code_register(std::string_view code, TY_STRATEGY_CB handler) {
    if (code.empty() || !handler) {
        PR_ERR("%s null", code.empty() ? "code" : "handler");
        return OPRT_INVALID_PARM;
    }
    // Duplicates are not refused, but the lookup takes the first match, so the earlier entry keeps
    // the code and the later one only fills a place.
    const std::string name(code.substr(0, TY_CTRL_CODE_LEN));
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const size_t count = st.count;
    if (count == st.strategies.size()) {
        lock.unlock();
        PR_ERR("cannot register code:%s cbs. reach max %d", name.c_str(), int(count));
        return OPRT_INVALID_PARM;
    }
    // The slot must be filled before the count rises: a reader without the lock trusts each entry
    // below the count.
    st.strategies[count] = {name, std::move(handler)};
    ++st.count;
    lock.unlock();
    PR_DEBUG("register code: %s cnt:%d", name.c_str(), int(count + 1));
    return OPRT_OK;
}

int rori_strategy_code_convert(std::string_view strategy_code, const TY_STRATEGY_PARAM_S& param,
                               const TY_CTRL_DP_VALUE& src, TY_CTRL_DP_VALUE& dst) {
    const STATE_S& st = state();
    // The count is loaded once, so entries added during the search are not seen. The converter
    // runs without the mutex and could itself register a strategy.
    for (const STRATEGY_S& strategy : std::span(st.strategies).first(st.count))
        if (strategy.code == strategy_code) return strategy.convert(param, src, dst);
    return OPRT_NOT_FOUND;
}
