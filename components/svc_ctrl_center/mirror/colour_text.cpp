#include "svc_ctrl_center/mirror/colour_text.h"

#include <algorithm>
#include <numeric>
#include <optional>
#include <span>
#include <vector>

#include "runtime/hex_text.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"

namespace {

using WIDTHS = std::vector<size_t>;  // in digits
using FIELDS = std::vector<int32_t>;

// A head, and behind it one or more units if the form has such.
struct FORM_S {
    WIDTHS head;
    WIDTHS unit = {};
    size_t units_max = 0;

    size_t width_of(size_t field) const {
        return field < head.size() ? head[field] : unit[(field - head.size()) % unit.size()];
    }
    bool has_size(size_t digits) const {
        const size_t of_head = std::reduce(head.begin(), head.end());
        const size_t of_unit = std::reduce(unit.begin(), unit.end());
        if (unit.empty()) return digits == of_head;
        return digits > of_head && (digits - of_head) % of_unit == 0 &&
               (digits - of_head) / of_unit <= units_max;
    }
};

struct FORMS_S {
    FORM_S colour_v1 = {{2, 2, 2, 4, 2, 2}};
    FORM_S colour_v2 = {{4, 4, 4}};
    FORM_S matter = {{2, 2}};
    FORM_S scene_v1 = {{2, 2, 2, 2}, {2, 2, 2}, 6};
    FORM_S scene_v2 = {{2}, {2, 2, 2, 4, 4, 4, 4, 4}, 8};
};

// Never destroyed: threads may still use it while the process exits.
const FORMS_S& forms() {
    static const auto* all = new FORMS_S;
    return *all;
}

std::optional<FIELDS> read(const FORM_S& form, std::string_view text) {
    PR_TRACE("str:%s len:%zu", uni_printable(text).c_str(), text.size());
    if (!form.has_size(text.size()) || !is_hex_text(text)) {
        // The empty text is what a lamp has until it has reported.
        if (!text.empty()) PR_ERR("strlen:%zu is wrong", text.size());
        return std::nullopt;
    }
    FIELDS fields;
    while (!text.empty()) {
        const size_t width = form.width_of(fields.size());
        int32_t field = 0;
        for (const char digit : text.substr(0, width))
            field = field << 4 | uni_hex_char_to_nibble(digit);
        fields.push_back(field);
        text.remove_prefix(width);
    }
    return fields;
}

int write(const FORM_S& form, const FIELDS& fields, std::string& out) {
    std::string text;
    for (size_t i = 0; i < fields.size(); ++i) {
        const size_t width = form.width_of(i);
        if (fields[i] < 0 || fields[i] >> (4 * width) != 0) {
            PR_ERR("value %d does not fit %zu digits", fields[i], width);
            return OPRT_INVALID_PARM;
        }
        for (size_t digit = width; digit-- > 0;)
            text += "0123456789abcdef"[fields[i] >> (4 * digit) & 0xF];
    }
    if (!form.has_size(text.size())) {
        PR_ERR("strlen:%zu is wrong", text.size());
        return OPRT_INVALID_PARM;
    }
    out = std::move(text);
    return OPRT_OK;
}

}  // namespace

int ty_dpcode_dj_v1_str_to_hsv(std::string_view str, TY_CTRL_COLOR_V1_S& pv1Hsv) {
    const std::optional<FIELDS> fields = read(forms().colour_v1, str);
    if (!fields) return OPRT_COM_ERROR;
    const FIELDS& f = *fields;
    pv1Hsv = {f[0], f[1], f[2], f[3], f[4], f[5]};
    PR_TRACE("R G B:0x%x 0x%x 0x%x, H S V:0x%x 0x%x 0x%x", f[0], f[1], f[2], f[3], f[4], f[5]);
    return OPRT_OK;
}

int ty_dpcode_dj_v1_hsv_to_str(const TY_CTRL_COLOR_V1_S& pv1Hsv, std::string& str) {
    const auto [r, g, b, h, s, v] = pv1Hsv;
    if (const int ret = write(forms().colour_v1, {r, g, b, h, s, v}, str)) return ret;
    PR_DEBUG("R G B:0x%x 0x%x 0x%x, H S V:0x%x 0x%x 0x%x to str:%s", r, g, b, h, s, v, str.c_str());
    return OPRT_OK;
}

int ty_dpcode_dj_v2_str_to_color(std::string_view str, TY_CTRL_COLOR_V2_S& pv2color) {
    const std::optional<FIELDS> fields = read(forms().colour_v2, str);
    if (!fields) return OPRT_COM_ERROR;
    const FIELDS& f = *fields;
    pv2color = {f[0], f[1], f[2]};
    PR_TRACE("H S V:0x%x 0x%x 0x%x", f[0], f[1], f[2]);
    return OPRT_OK;
}

int ty_dpcode_dj_v2_color_to_str(const TY_CTRL_COLOR_V2_S& pv2color, std::string& str) {
    const auto [h, s, v] = pv2color;
    if (const int ret = write(forms().colour_v2, {h, s, v}, str)) return ret;
    PR_DEBUG("H S V:0x%x 0x%x 0x%x to str:%s", h, s, v, str.c_str());
    return OPRT_OK;
}

int ctrl_matter_hs_read(std::string_view str, TY_MATTER_HS_S& hs) {
    const std::optional<FIELDS> fields = read(forms().matter, str.substr(0, 4));
    if (!fields) {
        PR_DEBUG("matter hs value:%s err", uni_printable(str).c_str());
        return OPRT_COM_ERROR;
    }
    hs = {(*fields)[0], (*fields)[1]};
    return OPRT_OK;
}

int ctrl_matter_hs_write(const TY_MATTER_HS_S& hs, std::string& str) {
    if (const int ret = write(forms().matter, {hs.h, hs.s}, str)) return ret;
    PR_DEBUG("H S:0x%x 0x%x to str:%s", hs.h, hs.s, str.c_str());
    return OPRT_OK;
}

int ctrl_scene_v1_read(std::string_view str, TY_CTRL_SCENE_V1_S& scene) {
    const FORM_S& form = forms().scene_v1;
    const std::optional<FIELDS> fields = read(form, str);
    if (!fields) return OPRT_INVALID_PARM;
    const std::vector<uint8_t> f(fields->begin(), fields->end());
    const size_t end = form.head.size() + f[3] * form.unit.size();
    if (f[3] == 0 || end > f.size()) {
        PR_ERR("num :%d but strlen:%zu is wrong", f[3], str.size());
        return f[3] == 0 ? OPRT_MALLOC_FAILED : OPRT_INVALID_PARM;
    }
    PR_TRACE("brightness:%d temp:%d freq:%d num:%d", f[0], f[1], f[2], f[3]);
    scene = {f[0], f[1], f[2], {}};
    for (size_t i = form.head.size(); i < end; i += form.unit.size())
        scene.color.push_back({f[i], f[i + 1], f[i + 2]});
    return OPRT_OK;
}

int ctrl_scene_v1_write(const TY_CTRL_SCENE_V1_S& scene, std::string& str) {
    FIELDS fields = {scene.brightness, scene.temp, scene.freq, int32_t(scene.color.size())};
    for (const TY_CTRL_RGB_S& colour : scene.color)
        fields.insert(fields.end(), {colour.r, colour.g, colour.b});
    return write(forms().scene_v1, fields, str);
}

int ctrl_scene_v2_read(std::string_view str, TY_CTRL_SCENE_V2_S& scene) {
    const FORM_S& form = forms().scene_v2;
    const std::optional<FIELDS> fields = read(form, str);
    if (!fields) return OPRT_INVALID_PARM;
    scene = {fields->front(), {}};
    for (size_t i = form.head.size(); i < fields->size(); i += form.unit.size()) {
        const auto f = std::span(*fields).subspan(i);
        scene.units.push_back(
            {uint8_t(f[0]), uint8_t(f[1]), uint8_t(f[2]), f[3], f[4], f[5], f[6], f[7]});
    }
    PR_TRACE("id:%d num:%d", scene.id, int(scene.units.size()));
    return OPRT_OK;
}

int ctrl_scene_v2_write(const TY_CTRL_SCENE_V2_S& scene, std::string& str) {
    FIELDS fields = {scene.id};
    for (const TY_CTRL_SCENE_UNIT_S& unit : scene.units)
        fields.insert(fields.end(), {unit.switch_duration, unit.gradient_duration, unit.mode,
                                     unit.h, unit.s, unit.v, unit.bright, unit.temp});
    if (const int ret = write(forms().scene_v2, fields, str)) return ret;
    PR_DEBUG("id:%d num:%d to str:%s", scene.id, int(scene.units.size()), str.c_str());
    return OPRT_OK;
}
