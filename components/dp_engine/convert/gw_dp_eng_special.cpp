#include "dp_engine/convert/gw_dp_eng_special.h"

#include <algorithm>

#include "dp_engine/convert/lights.h"
#include "dp_engine/convert/numbers.h"
#include "dp_engine/failure.h"
#include "runtime/bytes.h"
#include "smart_frame/dp_value.h"

namespace {

using DEV_ID = std::string_view;

// --- what the gateway knows of a DP; a value that it doesn't know is 0 or empty

struct KNOWN_S {
    OBJ_DP_S reported;
    OBJ_DP_S last_set;
    bool has_value = false;  // one of the two

    const std::string& reported_text() const { return reported.value.dp_str; }
};

std::optional<KNOWN_S> known(DEV_ID dev_id, uint8_t dpid) {
    PR_DEBUG("dp_engine get dp dev_id[%.*s] dpid[%d]", int(dev_id.size()), dev_id.data(), dpid);
    const std::shared_ptr<DEV_CNTL_S> dev = get_dev_cntl(dev_id);
    const DP_CNTL_S* dp = dev ? dev->find(dpid) : nullptr;
    if (!dp) {
        PR_ERR("dp engine get iot set dp fail");
        return std::nullopt;
    }
    KNOWN_S copy;
    const std::lock_guard lock(dev->mtx);
    const bool is_reported = dp->pv_stat != PV_NONE;
    const bool was_set = dp->state != LAST_CMD_E::none;
    if (is_reported) dp_value_load(*dp, dp->prop, copy.reported);
    if (was_set)
        dp_value_load(*dp, dp->set_prop, copy.last_set);
    else
        copy.last_set = copy.reported;
    copy.has_value = dp->dp_desc.type == T_OBJ && (is_reported || was_set);
    return copy;
}

int last_set_value(DEV_ID dev_id, const MT_DATA_T&, OBJ_DP_S& dp) {
    const std::optional<KNOWN_S> own = known(dev_id, dp.dpid);
    if (!own || !own->has_value || own->last_set.type > PROP_BITMAP) return OPRT_COM_ERROR;
    dp = own->last_set;
    return 0;
}

// --- lights

constexpr size_t HUE = 0, SATURATION = 1, VALUE = 2;

int hue_and_saturation(DEV_ID dev_id, const MT_DATA_T& mt, OBJ_DP_S& dp) {
    constexpr char BRIGHTEST[] = "016803E803E8";
    DP_DATA_T heard = {dp_make_text(dp.dpid, "")};
    if (light_to_dp(LIGHT_HS, mt, heard) != 0) return OPRT_COM_ERROR;
    const std::string last = known(dev_id, dp.dpid).value_or(KNOWN_S{}).reported_text();
    LIGHT_COLOUR colour = light_text_read(HSV_TEXT, heard.mt_obj_dp.value.dp_str);
    colour[VALUE] = light_text_read(HSV_TEXT, last.empty() ? BRIGHTEST : last)[VALUE];
    dp = dp_make_text(dp.dpid, light_text_write(HSV_TEXT, colour));
    return 0;
}

// The first byte, as 0 to 1000.
int read_level(const MT_DATA_T& mt, int32_t& level) {
    const MT_FORMAT_S one_byte = {.is_list = true, .fields = {{.T = 4, .L = 1, .F = true}}};
    DP_DATA_T heard;
    if (numbers_to_dp(ACC_254_TO_1000, mt, one_byte, heard) != 0)
        return DP_ENG_FAIL("special handing trans fail");
    level = heard.number();
    return 0;
}

int colour_value(DEV_ID dev_id, const MT_DATA_T& mt, OBJ_DP_S& dp) {
    const std::optional<KNOWN_S> own = known(dev_id, dp.dpid);
    int32_t level = 0;
    if (!own || read_level(mt, level) != 0) return OPRT_COM_ERROR;
    if (own->reported_text().empty()) {
        PR_DEBUG("dp_value_str == NULL");
        return OPRT_COM_ERROR;
    }
    LIGHT_COLOUR colour = light_text_read(HSV_TEXT, own->reported_text());
    colour[VALUE] = uint32_t(level);
    dp = dp_make_text(dp.dpid, light_text_write(HSV_TEXT, colour));
    return 0;
}

// The rule's DP is the lamp's mode, which says whose level it is.
int dimmer_level(DEV_ID dev_id, const MT_DATA_T& mt, OBJ_DP_S& dp) {
    constexpr uint8_t DP_SWITCH = 1, DP_BRIGHTNESS = 3, DP_COLOUR = 5;
    constexpr int32_t DARKEST = 10, MODE_WHITE = 0, MODE_COLOUR = 1;
    const std::optional<KNOWN_S> own = known(dev_id, dp.dpid);
    int32_t level = 0;
    if (!own || read_level(mt, level) != 0) return OPRT_COM_ERROR;
    const int32_t mode = dp_number(own->reported);
    PR_DEBUG("get last_rept dimmerLight mode:%d.", mode);
    PR_DEBUG("dimmer light set value:%d %x", level, unsigned(level));

    if (level < DARKEST) {
        PR_DEBUG("dp_engine dimmer light set value <10 send off");
        dp = dp_make(DP_SWITCH, PROP_BOOL, 0);
        return 0;
    }
    if (mode == MODE_COLOUR) {
        dp.dpid = DP_COLOUR;
        return colour_value(dev_id, mt, dp);
    }
    if (mode != MODE_WHITE || dp.type == PROP_STR) return OPRT_COM_ERROR;
    dp = dp_make(DP_BRIGHTNESS, dp.type, level);
    return 0;
}

// The other component comes from the same frame, or else from the last report.
template <size_t COMPONENT>
int short_hs_part(DEV_ID dev_id, const MT_DATA_T& mt, OBJ_DP_S& dp) {
    const std::optional<KNOWN_S> own = known(dev_id, dp.dpid);
    if (!own || mt.payload.empty()) return OPRT_COM_ERROR;
    if (own->reported_text().empty()) PR_DEBUG("dp_value_str == NULL set default value 0x0000");
    const bool joins = !dp.value.dp_str.empty();
    LIGHT_COLOUR colour =
        light_text_read(SHORT_HS_TEXT, joins ? dp.value.dp_str : own->reported_text());
    colour[COMPONENT] = mt.payload[0];
    dp = dp_make_text(dp.dpid, light_text_write(SHORT_HS_TEXT, colour, joins));
    return 0;
}

// --- fans

// Speed 0 is told by the switch that belongs to the mode.
int speed_to_step(const MT_DATA_T& mt, std::span<const uint8_t> step_tops, int32_t first_step,
                  OBJ_DP_S& dp) {
    if (mt.payload.size() != 1) return OPRT_COM_ERROR;
    const uint8_t speed = mt.payload[0];
    PR_DEBUG("dp_engine speed_to_mode speed[%d] mode dp[%d]", speed, dp.dpid);
    if (speed == 0) {
        dp = dp_make(dp.dpid == 103 ? 102 : dp.dpid == 26 ? 104 : 1, PROP_BOOL, 0);
        return 0;
    }
    const auto step = std::ranges::lower_bound(step_tops, speed);
    if (step == step_tops.end()) return OPRT_COM_ERROR;
    dp = dp_make(dp.dpid, PROP_ENUM, first_step + int32_t(step - step_tops.begin()));
    return 0;
}

int speed_to_three_steps(DEV_ID, const MT_DATA_T& mt, OBJ_DP_S& dp) {
    constexpr uint8_t TOPS[] = {33, 66, 100};
    const uint8_t mode_dp = dp.dpid;
    const int ret = speed_to_step(mt, TOPS, mode_dp == 26 || mode_dp == 137, dp);
    if (mode_dp == 137 && dp.dpid != mode_dp) dp.dpid = 102;
    return ret;
}

int speed_to_five_steps(DEV_ID, const MT_DATA_T& mt, OBJ_DP_S& dp) {
    constexpr uint8_t TOPS[] = {20, 40, 60, 80, 100};
    return speed_to_step(mt, TOPS, 0, dp);
}

int percentage_to_on_off(DEV_ID dev_id, const MT_DATA_T& mt, OBJ_DP_S& dp) {
    ByteReader in(mt.payload);
    const uint16_t percentage = in.le16();
    if (!in.ok()) return OPRT_COM_ERROR;
    PR_DEBUG("dp_engine special set onoff by percentage dev_id[%.*s] dpid[%d] percentage[%d]",
             int(dev_id.size()), dev_id.data(), dp.dpid, percentage);
    dp = dp_make(dp.dpid, PROP_ENUM, percentage ? 2 : 0);
    return 0;
}

// --- switches of devices that know no "on", only a mode or a speed

constexpr int OFF = 0, REFUSED = -1;

int send_code(int code, MT_DATA_T& mt) {
    if (code == REFUSED) return OPRT_COM_ERROR;
    mt.payload = {uint8_t(code)};
    return 0;
}

struct CODE_S {
    int32_t mode;
    int code;
};

struct PAIR_S {
    uint8_t switch_dp;
    uint8_t mode_dp;
    std::vector<CODE_S> codes;
    int otherwise;  // for the other modes
};

struct SWITCHES_S {
    const char* log;
    std::vector<PAIR_S> pairs;
    int other_on, other_off;  // for a DP that has no pair
};

int code_of(std::span<const CODE_S> codes, int32_t mode, int otherwise) {
    const auto row = std::ranges::find(codes, mode, &CODE_S::mode);
    return row == codes.end() ? otherwise : row->code;
}

int switch_to_code(const SWITCHES_S& table, DEV_ID dev_id, const OBJ_DP_S& dp, MT_DATA_T& mt) {
    const bool on = dp_number(dp) != 0;
    const auto pair = std::ranges::find(table.pairs, dp.dpid, &PAIR_S::switch_dp);
    if (pair == table.pairs.end()) {
        const int code = on ? table.other_on : table.other_off;
        return code == REFUSED ? DP_ENG_FAIL("error: invalid dpid: %d", dp.dpid)
                               : send_code(code, mt);
    }
    if (!on) return send_code(OFF, mt);
    const std::optional<KNOWN_S> mode = known(dev_id, pair->mode_dp);
    if (!mode) return OPRT_COM_ERROR;
    PR_DEBUG("dp_engine cur_set %d dp_cntl->prop.prop_enum.value %d.", dp_number(mode->last_set),
             dp_number(mode->reported));
    PR_DEBUG("%s mode[%d]", table.log, dp_number(mode->last_set));
    return send_code(code_of(pair->codes, dp_number(mode->last_set), pair->otherwise), mt);
}

// A thermostat's system mode: 3 cool, 4 heat, 7 fan only, 8 dry.
int switch_to_system_mode(DEV_ID dev_id, const OBJ_DP_S& dp, MT_DATA_T& mt) {
    const SWITCHES_S table = {"dp_engine get last_set",
                              {{101, 105, {{0, OFF}, {1, 3}, {2, 7}, {4, 8}, {8, 4}}, REFUSED},
                               {104, 107, {{0, 3}, {1, 4}}, REFUSED},
                               {1, 4, {{0, 4}, {1, 3}, {2, 7}}, REFUSED}},
                              REFUSED,
                              OFF};
    return switch_to_code(table, dev_id, dp, mt);
}

// In percent.
int switch_to_speed(DEV_ID dev_id, const OBJ_DP_S& dp, MT_DATA_T& mt) {
    const SWITCHES_S table = {"dp_engine mode_to_speed",
                              {{1, 4, {{255, OFF}, {0, 33}, {1, 66}, {2, 100}}, 1},
                               {102, 137, {{0, OFF}, {1, 33}, {2, 66}, {3, 100}}, 1},
                               {104, 26, {{0, OFF}, {1, 33}, {2, 66}, {3, 100}}, 1}},
                              33,
                              33};
    return switch_to_code(table, dev_id, dp, mt);
}

// A fan's mode, here and in the next: 1 low, 2 medium, 3 high.
int switch_to_fan_mode(DEV_ID dev_id, const OBJ_DP_S& dp, MT_DATA_T& mt) {
    const SWITCHES_S table = {"dp_engine onoff_to_mode",
                              {{1, 4, {{255, OFF}, {1, 2}, {2, 3}}, 1},
                               {102, 137, {{0, OFF}, {2, 2}, {3, 3}}, 1},
                               {104, 26, {{0, OFF}, {2, 2}, {3, 3}}, 1}},
                              REFUSED,
                              REFUSED};
    return switch_to_code(table, dev_id, dp, mt);
}

int switch_to_fan_mode_of_five(DEV_ID dev_id, const OBJ_DP_S& dp, MT_DATA_T& mt) {
    const SWITCHES_S table = {
        "dp_engine onoff_to_mode", {{1, 3, {{2, 2}, {3, 2}, {4, 3}}, 1}}, 1, OFF};
    return switch_to_code(table, dev_id, dp, mt);
}

int switch_to_reported_speed(DEV_ID dev_id, const OBJ_DP_S& dp, MT_DATA_T& mt) {
    constexpr uint8_t DP_SWITCH = 1, DP_SPEED = 4, NO_SPEED = 0xFF;
    if (dp.dpid != DP_SWITCH || dp_number(dp) == 0) return send_code(OFF, mt);
    const std::optional<KNOWN_S> last = known(dev_id, DP_SPEED);
    if (!last) return OPRT_COM_ERROR;
    const auto speed = uint8_t(dp_number(last->reported));
    PR_DEBUG("dp_engine onoff_to_speed speed[%d]", speed);
    return send_code(speed == NO_SPEED ? OFF : speed, mt);
}

// A mode would switch it on.
int __air_conditioner_set_on_by_mode(DEV_ID dev_id, const OBJ_DP_S& dp, MT_DATA_T& mt) {
    constexpr uint8_t DP_SWITCH = 101, DP_MODE = 105;
    constexpr CODE_S CODES[] = {{0, OFF}, {1, 3}, {8, 4}};
    if (dp.dpid != DP_MODE) {
        PR_DEBUG("dp_engine __air_conditioner_set_on_by_mode not support dpid[%d]", dp.dpid);
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("dp_engine ac get current on/off mode [%s] dpid[101]", std::string(dev_id).c_str());
    const std::optional<KNOWN_S> power = known(dev_id, DP_SWITCH);
    if (!power) return OPRT_COM_ERROR;
    const int32_t on = dp_number(power->last_set);
    PR_DEBUG("dp_engine ac current_onoff is %d", on);
    return send_code(on ? code_of(CODES, dp_number(dp), REFUSED) : REFUSED, mt);
}

constexpr auto CLOSED = [](DEV_ID, const auto&, auto&) {
    return DP_ENG_FAIL("dp_engine: doorlock bridge not open");
};

constexpr TRANS_USER_FUNC_S FUNCTIONS[] = {
    {.to_dp = last_set_value},
    {.to_dp = hue_and_saturation},
    {.to_dp = dimmer_level},
    {.to_dp = colour_value},
    {.to_dp = short_hs_part<SATURATION>},
    {.to_dp = short_hs_part<HUE>},
    {.to_frame = switch_to_system_mode},
    {.to_dp = speed_to_three_steps},
    {.to_frame = switch_to_speed},
    {.to_frame = switch_to_fan_mode},
    {.to_dp = percentage_to_on_off},
    {.to_dp = speed_to_five_steps},
    {.to_frame = switch_to_reported_speed},
    {.to_frame = switch_to_fan_mode_of_five},
    {.to_frame = __air_conditioner_set_on_by_mode},
    {CLOSED, CLOSED},
    {CLOSED, CLOSED},
};

}  // namespace

std::span<const TRANS_USER_FUNC_S> gw_dp_eng_special_funcs() {
    return FUNCTIONS;
}
