/*
 * Turns DP values into log text, in two forms that each visit the value's variant. `TEXT_OF_S`
 * gives a short text for use within a line, and `PRINT_S` logs a DP over several lines with its
 * range or enum names, borrowing the short text for some of the structures. Both carry the DP
 * type, because one C++ type can stand for several DP types. Strings that are not enums never show
 * their text in either form.
 */
#include "home_control/dp_print.h"

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

// Visits a value.
struct TEXT_OF_S {
    // Tells apart what the variant cannot: a bitmap and a plain number are both `int32_t`, and an
    // enum and other text are both `std::string`.
    TY_CTRL_PROP_TP type;

    // This visitor has no catch-all, so a new alternative in TY_CTRL_DP_VALUE fails to compile
    // until it gets a text here.
    std::string operator()(std::monostate) const { return "none"; }
    std::string operator()(bool on) const { return on ? "1" : "0"; }
    std::string operator()(int32_t number) const {
        // The value 12 reads "0xc" as a bitmap and "12" as a number.
        return type == PROP_BITMAP ? uni_format("%#x", number) : std::to_string(number);
    }
    std::string operator()(const std::string& text) const {
        // Only the length of other text is given: "abc" becomes "(3 bytes)". Keep it so, since old
        // and new values of each report go through here.
        return type == PROP_ENUM ? uni_printable(text) : uni_format("(%zu bytes)", text.size());
    }
    std::string operator()(const TY_CTRL_COLOR_V1_S& c) const {
        return uni_format("r:%d g:%d b:%d h:%d s:%d v:%d", c.r, c.g, c.b, c.h, c.s, c.v);
    }
    std::string operator()(const TY_CTRL_COLOR_V2_S& c) const {
        return uni_format("h:%d s:%d v:%d", c.h, c.s, c.v);
    }
    std::string operator()(const TY_CTRL_SCENE_V1_S& scene) const {
        return uni_format("brightness:%d temp:%d freq:%d num:%d", scene.brightness, scene.temp,
                          scene.freq, int(scene.color.size()));
    }
    std::string operator()(const TY_CTRL_SCENE_V2_S& scene) const {
        return uni_format("id:%d num:%d", scene.id, int(scene.units.size()));
    }
};

// Visits a value.
struct PRINT_S {
    TY_CTRL_PROP_TP type;
    // A reference into the DP being printed, so the visitor must not outlive that DP. Both callers
    // use it as a temporary.
    const TY_CTRL_PROP_S& prop;

    void operator()(bool on) const { PR_DEBUG("    bool:%d", on); }
    void operator()(int32_t number) const {
        const auto [min, max, step, scale] = prop.range;
        if (type == PROP_BITMAP)
            PR_DEBUG("    bitmap max_len:%d, value:%#x", prop.maxlen, number);
        else
            PR_DEBUG("    int min:%d, max:%d, step:%d, scale:%d, value:%d", min, max, step, scale,
                     number);
    }
    void operator()(const std::string& text) const {
        if (type != PROP_ENUM) {
            PR_DEBUG("    str:%s", "***");  // may be a password
            return;
        }
        PR_DEBUG("    enum:%s, support total %d enums:", uni_printable(text).c_str(),
                 int(prop.pp_enum.size()));
        for (const std::string& name : prop.pp_enum)
            PR_DEBUG("        %s", uni_printable(name).c_str());
    }
    void operator()(const TY_CTRL_COLOR_V1_S& c) const {
        PR_DEBUG("    color_v1 r:%#x g:%#x b:%#x h:%d s:%d v:%d", c.r, c.g, c.b, c.h, c.s, c.v);
    }
    void operator()(const TY_CTRL_COLOR_V2_S& c) const {
        // Uses the short text, so that the two forms cannot drift apart.
        PR_DEBUG("    color_v2 %s", TEXT_OF_S{type}(c).c_str());
    }
    void operator()(const TY_CTRL_SCENE_V1_S& scene) const {
        PR_DEBUG("    scene_v1 %s", TEXT_OF_S{type}(scene).c_str());
        for (size_t i = 0; i < scene.color.size(); ++i) {
            const TY_CTRL_RGB_S& c = scene.color[i];
            PR_DEBUG("idx:%d -> R G B:0x%x 0x%x 0x%x", int(i), c.r, c.g, c.b);
        }
    }
    void operator()(const TY_CTRL_SCENE_V2_S& scene) const {
        PR_DEBUG("    scene_v2 %s", TEXT_OF_S{type}(scene).c_str());
        for (size_t i = 0; i < scene.units.size(); ++i) {
            const TY_CTRL_SCENE_UNIT_S& u = scene.units[i];
            PR_DEBUG(
                "idx:%d -> switch_duration:%d gradient_duration:%d mode:%d H S V:%d %d %d "
                "bright:%d temp:%d",
                int(i), u.switch_duration, u.gradient_duration, u.mode, u.h, u.s, u.v, u.bright,
                u.temp);
        }
    }
    void operator()(const RORI_HOME_CTRL_COLOUR_S& c) const {
        PR_DEBUG("    color:h:%d,s:%d,v:%d", c.h, c.s, c.v);
    }
    void operator()(const RORI_HOME_CTRL_SCENE_S& scene) const {
        PR_DEBUG("    scene:%d", scene.id);
    }
    // Taken only when no overload above fits, since a plain function wins over a template for an
    // equal match. An empty value ends here, and so would a new alternative, showing its type but
    // not its content.
    void operator()(const auto&) const { PR_DEBUG("do not support show value, dp_type:%d", type); }
};

}  // namespace

void rori_home_ctrl_dev_print_dp(const RORI_HOME_CTRL_DP_S& dp) {
    PR_DEBUG("DP: dp_code %s, mode %d, type %d: ", uni_printable(dp.dp_code).c_str(), dp.mode,
             dp.dp_type);
    std::visit(PRINT_S{dp.dp_type, dp.prop}, dp.value);
}

void rori_home_ctrl_dev_print_custom_dp(const RORI_HOME_CTRL_CUSTOM_DP_S& dp) {
    PR_DEBUG("CUSTOM DP: dp_id %d, mode %d, type %d: ", int(dp.dp_id), dp.mode, dp.prop_tp);
    std::visit(PRINT_S{dp.prop_tp, dp.prop}, dp.value);
}

std::string home_ctrl_value_text(TY_CTRL_PROP_TP type, const TY_CTRL_DP_VALUE& value) {
    return std::visit(TEXT_OF_S{type}, value);
}
