#include "rori_z3/encoders/zll_light.h"

#include <map>
#include <mutex>

#include "rori_z3/basic_commands.h"
#include "rori_z3/encoders/light_families.h"
#include "rori_z3/encoders/light_texts.h"
#include "rori_z3/models/endpoints.h"
#include "rori_z3/z3_work.h"
#include "runtime/plat_clock.h"

using namespace encoder;

namespace {

constexpr uint8_t MOVE_TO_HUE = 0x00, MOVE_TO_SATURATION = 0x03;
constexpr uint8_t DP_SWITCH = 1, DP_MODE = 2, DP_BRIGHTNESS = 3, DP_TEMPERATURE = 4, DP_COLOUR = 5;
constexpr int32_t MODE_SCENE = 2;

// The lamp knows no modes, so the gateway answers for it. A scene of a mode alone
// stores what the lamp shows.
int mode(ENCODING_S& enc) {
    (void)enc.report_back();  // it logs, and the DPs that come with a mode matter more
    if (enc.number() == MODE_SCENE) return enc.command(COLOUR, MOVE_TO_SATURATION, {254, 2, 0});
    if (uint8_t endpoint = 0; rori_z3_get_ep_by_dp(enc.dev_id(), DP_MODE, endpoint) == 0)
        enc.reached.push_back(endpoint);
    return 0;
}

// A step of a running scene: two characters, then a colour, of which the hue counts.
int scene_step(ENCODING_S& enc) {
    constexpr uint8_t LONGEST_WAY = 1;
    const std::string_view step = enc.dp.value.dp_str;
    const auto colour = colour_read(step.substr(std::min<size_t>(2, step.size()), 12));
    if (!colour) return OPRT_COM_ERROR;
    return enc.command(COLOUR, MOVE_TO_HUE, {zcl_hue_of(colour->hue), LONGEST_WAY, 3, 0});
}

constexpr NEED_S A_TEMPERATURE = {A_NUMBER.types, WRONG_TYPE, 0, DP_FULL_SCALE,
                                  "dp value temperature[%d] is invalid."};
constexpr ROW_S LIGHT_ROWS[] = {
    on_off(DP_SWITCH, {.convert = is_one}),
    own(DP_MODE, mode),
    move(DP_BRIGHTNESS, LEVEL, MOVE_TO_LEVEL, UINT8,
         {.convert = scaled<zcl_level_of>, .transition = 1}),
    move(DP_TEMPERATURE, COLOUR, MOVE_TO_TEMPERATURE, UINT16,
         {.convert = scaled<zcl_mireds_of>, .need = &A_TEMPERATURE, .transition = 1}),
    own(DP_COLOUR, colour_in_two_moves, {.need = &A_LIGHT_STRING, .transition = 1}),
    own(8, scene_step, {.need = &A_LIGHT_STRING}),
};
constexpr TABLE_S LIGHT = {
    .rows = LIGHT_ROWS,
    .label = "Zll Light set",
    .unknown = {"Don't support dpid:%d.", OPRT_COM_ERROR},
};

constexpr ROW_S GANG_ROWS[] = {on_off({1, 3})};
constexpr TABLE_S GANGS = {
    .rows = GANG_ROWS,
    .label = "Zll On/off Light set",
    .unknown = {"Dont support this dp :%d", OPRT_COM_ERROR},
};

ZLL_READ_BACK_S changed_by(std::span<const OBJ_DP_S> dps) {
    // A mode alone is how the app asks what the lamp shows in it.
    if (dps.size() == 1 && dps[0].dpid == DP_MODE && dp_number(dps[0]) != MODE_SCENE) return {};
    ZLL_READ_BACK_S changed = {.on_off = false, .light = false};
    for (const OBJ_DP_S& dp : dps) {
        changed.on_off |= dp.dpid == DP_SWITCH;
        changed.light |= dp.dpid >= DP_BRIGHTNESS && dp.dpid <= DP_COLOUR;
    }
    return changed;
}

// --- the second look: the first one may have met the lamp in the middle of its fade

constexpr int64_t FADE_MS = 3000;

struct FADING_S {
    TY_APS_FRAME_S lamp;
    int64_t until_ms;
};

void read_faded();

struct STATE_S {
    std::mutex mtx;  // guards the next
    std::map<EUI64, FADING_S> fading;
    Z3Timer timer{read_faded};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void read_faded() {
    STATE_S& st = state();
    std::vector<TY_APS_FRAME_S> faded;
    std::unique_lock lock(st.mtx);
    std::erase_if(st.fading, [&](const auto& entry) {
        const FADING_S& one = entry.second;
        if (one.until_ms > plat_now_ms()) return st.timer.by(one.until_ms), false;
        return faded.push_back(one.lamp), true;
    });
    lock.unlock();
    for (const TY_APS_FRAME_S& lamp : faded) rori_z3_light_state_read(lamp, {.on_off = false});
}

void read_after_fade(const TY_APS_FRAME_S& lamp) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.fading.insert_or_assign(lamp.eui64, FADING_S{lamp, plat_now_ms() + FADE_MS});
    st.timer.within(FADE_MS);
}

}  // namespace

int DevDataDown_ZllOnOffLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (const int ret = encode(GANGS, uddd, cmd, frame)) return ret;
    if (frame.sendMode == Z3_SEND_UNICAST)
        rori_z3_light_state_read(frame, {.on_off = true, .light = false});
    return 0;
}

int DevDataDown_ZllLight(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    const std::vector<std::string> flags = rori_z3_light_families_of(cmd, frame);
    return flags.empty() ? rori_z3_ctrl_data_down(uddd, cmd, frame)
                         : rori_z3_light_family_send(uddd, cmd, frame, flags);
}

int rori_z3_ctrl_data_down(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (const int ret = encode(LIGHT, uddd, cmd, frame)) return ret;
    if (frame.sendMode != Z3_SEND_UNICAST) return 0;
    const ZLL_READ_BACK_S changed = changed_by(cmd.obj->dps);
    rori_z3_light_state_read(frame, changed);
    if (changed.light) read_after_fade(frame);
    return 0;
}

void rori_z3_light_state_read(const TY_APS_FRAME_S& to, ZLL_READ_BACK_S what) {
    const auto read = [&](uint16_t cluster, std::vector<uint16_t> attrs) {
        (void)rori_z3_read_attrs(cluster, Z3_ENDPOINT_ALL, std::move(attrs), to);  // logs
    };
    if (what.on_off) read(Z3_CLUSTER_ON_OFF, {0x0000});
    if (!what.light) return;
    read(Z3_CLUSTER_LEVEL, {0x0000});
    read(Z3_CLUSTER_COLOUR, {0x0000, 0x0001});
    read(Z3_CLUSTER_COLOUR, {0x0007});
}
