#include "rori_z3/encoders/light_texts.h"

#include "rori_z3/encoders/light_scenes.h"
#include "runtime/uni_text.h"

namespace encoder {
namespace {

constexpr uint8_t MOVE_TO_HUE_AND_SATURATION = 0x06;
constexpr size_t CONTROL_DATA_SIZE = 21;

ByteWriter hue_and_saturation(const DP_HSV_S& colour, uint8_t transition) {
    return ByteWriter()
        .u8(zcl_hue_of(colour.hue))
        .u8(zcl_saturation_of(colour.saturation))
        .le16(transition);
}

int send_scene(ENCODING_S& enc, uint8_t cmd_id,
               int (*pack)(std::string_view text, std::vector<uint8_t>& record)) {
    std::vector<uint8_t> record;
    if (pack(enc.dp.value.dp_str, record) != 0)
        return enc.refuse({"__zip_DimmableLight_SceneStr error.", OPRT_COM_ERROR});
    return enc.command(COLOUR, cmd_id, std::move(record));
}

}  // namespace

int refuse_length(std::string_view text) {
    PR_ERR("control_data  len error.len:%zu. ", text.size());
    return OPRT_COM_ERROR;
}

std::optional<DP_HSV_S> colour_read(std::string_view text) {
    const std::optional<DP_HSV_S> colour = dp_hsv_parse(text);
    if (!colour) {
        refuse_length(text);
        return std::nullopt;
    }
    const auto [h, s, v] = *colour;
    PR_DEBUG("HEX:str:%s H:%x S:%x V:%x ", std::string(text).c_str(), h, s, v);
    PR_DEBUG("DEC:str:%s H:%d S:%d V:%d ", std::string(text).c_str(), h, s, v);
    return colour;
}

int colour_unscaled(ENCODING_S& enc) {
    const std::optional<DP_HSV_S> colour = colour_read(enc.dp.value.dp_str);
    if (!colour) return OPRT_COM_ERROR;
    return enc.command(
        COLOUR, 0xE1,
        ByteWriter().le16(colour->hue).le16(colour->saturation).le16(colour->value).take());
}

// These lamps take the level as a fifth byte.
int colour_in_one_move(ENCODING_S& enc) {
    const std::optional<DP_HSV_S> colour = colour_read(enc.dp.value.dp_str);
    if (!colour) return OPRT_COM_ERROR;
    return enc.command(COLOUR, MOVE_TO_HUE_AND_SATURATION,
                       hue_and_saturation(*colour, 0).u8(zcl_level_of(colour->value)).take());
}

int colour_in_two_moves(ENCODING_S& enc) {
    const std::optional<DP_HSV_S> colour = colour_read(enc.dp.value.dp_str);
    if (!colour) return OPRT_COM_ERROR;
    const uint8_t transition = enc.row.options.transition;
    enc.command(LEVEL, MOVE_TO_LEVEL, {zcl_level_of(colour->value), transition, 0});
    return enc.command(COLOUR, MOVE_TO_HUE_AND_SATURATION,
                       hue_and_saturation(*colour, transition).take());
}

int control_data(ENCODING_S& enc) {
    const std::string& data = enc.dp.value.dp_str;
    if (data.size() != CONTROL_DATA_SIZE) return refuse_length(data);
    PR_DEBUG("control_data:str: %s.", uni_printable(data).c_str());
    return enc.command(COLOUR, 0xF2, {data.begin(), data.end()});
}

int dimmable_scene(ENCODING_S& enc) {
    return send_scene(enc, 0xF1, __zip_DimmableLight_SceneStr);
}

int single_colour_scene(ENCODING_S& enc) {
    return send_scene(enc, 0xF3, SingleColorSceneStr);
}

}  // namespace encoder
