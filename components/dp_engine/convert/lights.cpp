#include "dp_engine/convert/lights.h"

#include <algorithm>
#include <charconv>

#include "dp_engine/failure.h"
#include "rori_z3/encoders/light_scenes.h"
#include "runtime/bytes.h"
#include "runtime/uni_text.h"

namespace {

constexpr double BYTE_TOP = 254;

struct COMPONENT_S {
    uint8_t index;     // in the text
    uint8_t place;     // in the payload
    uint8_t size = 0;  // bytes; 0: the row has no more components
    uint16_t top = 0;  // not 0: this in the text is 254 in the payload
};

struct ROW_S {
    const LIGHT_TEXT_S& form;
    uint8_t payload_size;
    COMPONENT_S components[3];
    uint32_t otherwise = 0;   // for a component that nobody gives
    bool upper_rest = false;  // how a text that it joins is written

    bool is_single() const { return components[1].size == 0; }
};

constexpr uint16_t HUE = 360, PER_MILLE = 1000;
constexpr uint32_t NO_XY = 0xFEF0, NO_HS = 0xFE;

// By LIGHT_E.
constexpr ROW_S ROWS[] = {
    {HSV_TEXT, 6, {{0, 0, 2}, {1, 2, 2}, {2, 4, 2}}},
    {HSV_TEXT, 5, {{0, 0, 1, HUE}, {1, 1, 1, PER_MILLE}, {2, 4, 1, PER_MILLE}}},
    {HSV_TEXT, 4, {{0, 0, 1, HUE}, {1, 1, 1, PER_MILLE}}},
    {HSV_TEXT, 1, {{0, 0, 1, HUE}}},
    {HSV_TEXT, 1, {{1, 0, 1, PER_MILLE}}},
    {HSV_TEXT, 1, {{2, 0, 1, PER_MILLE}}},
    {HSV_TEXT, 3, {{2, 0, 1, PER_MILLE}}},
    {XY_TEXT, 8, {{0, 0, 2}, {1, 2, 2}}},
    {XY_TEXT, 2, {{0, 0, 2}}, NO_XY, true},
    {XY_TEXT, 2, {{1, 0, 2}}, NO_XY},
    {SHORT_HS_TEXT, 6, {{0, 0, 1}, {1, 1, 1}}},
    {SHORT_HS_TEXT, 1, {{0, 0, 1}}, NO_HS, true},
    {SHORT_HS_TEXT, 1, {{1, 0, 1}}, NO_HS},
};
static_assert(std::size(ROWS) == LIGHT_NEW_S + 1);

int check(const DP_DATA_T& dp) {
    return dp.is_text() ? 0 : DP_ENG_FAIL("Error: dp->mt_obj_dp->type:%d.", dp.mt_obj_dp.type);
}

}  // namespace

int light_to_frame(LIGHT_E kind, const DP_DATA_T& dp, MT_DATA_T& mt) {
    if (check(dp) != 0) return OPRT_COM_ERROR;
    const ROW_S& row = ROWS[kind];
    const LIGHT_COLOUR colour = light_text_read(row.form, dp.mt_obj_dp.value.dp_str, row.otherwise);
    ByteWriter out;
    for (const COMPONENT_S& part : row.components) {
        if (part.size == 0) break;
        uint32_t value = colour[part.index];
        if (part.top)
            value = uint32_t(std::min<double>(value, part.top) / part.top * BYTE_TOP + 0.5);
        out.fill(part.place - out.size()).le(value, part.size);
    }
    mt.payload = out.fill(row.payload_size - out.size()).take();
    return 0;
}

int light_to_dp(LIGHT_E kind, const MT_DATA_T& mt, DP_DATA_T& dp) {
    if (check(dp) != 0) return OPRT_COM_ERROR;
    const ROW_S& row = ROWS[kind];
    std::string& text = dp.mt_obj_dp.value.dp_str;
    const bool joins = row.is_single() && text.size() == row.form.components * row.form.digits;
    LIGHT_COLOUR colour = light_text_read(row.form, joins ? text : "", row.otherwise);
    for (const COMPONENT_S& part : row.components) {
        if (part.size == 0) break;
        ByteReader in(mt.payload);
        in.skip(part.place);
        const auto value = uint32_t(in.le(part.size));
        if (!in.ok()) return DP_ENG_FAIL("dp_engine %zu bytes are no colour", mt.payload.size());
        colour[part.index] = part.top ? uint32_t(value / BYTE_TOP * part.top + 0.5) : value;
    }
    text = light_text_write(row.form, colour, joins && row.upper_rest);
    return 0;
}

int light_scene_to_frame(const DP_DATA_T& dp, MT_DATA_T& mt) {
    if (check(dp) != 0) return OPRT_COM_ERROR;
    if (__zip_DimmableLight_SceneStr(dp.mt_obj_dp.value.dp_str, mt.payload) == 0) return 0;
    return DP_ENG_FAIL("zip_DimmableLight_SceneStr error.");
}

int light_scene_to_dp(const MT_DATA_T& mt, DP_DATA_T& dp) {
    if (check(dp) != 0) return OPRT_COM_ERROR;
    if (rori_z3_light_unit_decode(mt.payload, dp.mt_obj_dp.value.dp_str) == 0) return 0;
    return DP_ENG_FAIL("Light Scene unzip error. payload_len = %zu", mt.payload.size());
}

LIGHT_COLOUR light_text_read(const LIGHT_TEXT_S& form, std::string_view text, uint32_t otherwise) {
    LIGHT_COLOUR colour = {otherwise, otherwise, otherwise};
    if (!text.empty()) PR_DEBUG("%s:str:%s", form.word, uni_printable(text).c_str());
    for (size_t i = 0; i < form.components; ++i) {
        const std::string_view digits = text.substr(0, form.digits);
        const auto read = std::from_chars(digits.begin(), digits.end(), colour[i], 16);
        if (read.ec != std::errc()) break;
        text.remove_prefix(size_t(read.ptr - digits.begin()));
    }
    return colour;
}

std::string light_text_write(const LIGHT_TEXT_S& form, const LIGHT_COLOUR& colour,
                             bool upper_rest) {
    std::string text;
    for (size_t i = 0; i < form.components; ++i)
        text += uni_format(upper_rest && i > 0 ? "%0*X" : "%0*x", int(form.digits), colour[i]);
    PR_DEBUG("%s:str:%s", form.word, text.c_str());
    return text;
}
