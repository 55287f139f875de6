#include "rori_z3/encoders/locks.h"

#include <map>
#include <mutex>

#include "rori_z3/encoders/encoder.h"
#include "rori_z3/needs/locks.h"
#include "runtime/plat_clock.h"
#include "smart_frame/dp_model.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "tal_zigbee_host_slabs/host_message.h"

using namespace encoder;

namespace {

constexpr uint8_t PLAIN_SUBTYPE = 2;
constexpr uint8_t LOCK_DOOR = 0x00, UNLOCK_DOOR = 0x01;

// The radio keeps the frame for a sleeper until the engine's repetition is due, and that one
// until 16 s after the wish.
constexpr uint16_t KEEP_MS = 7500, KEEP_REPEATED_MS = 6000;

struct STATE_S {
    std::mutex mtx;                                 // guards the times
    std::map<std::string, int64_t> unlock_sent_ms;  // to sleepers, by their ids
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int64_t last_answer_ms(const std::string& dev_id, uint8_t dpid) {
    const auto dev = rori_iot_ext_get_dev_cntl(dev_id);
    const DP_CNTL_S* dp = dev ? dev->find(dpid) : nullptr;
    if (!dp) return 0;
    const std::lock_guard lock(dev->mtx);
    return dp->update_ms;
}

// Whoever taps again because nothing happens wants one opening.
bool lies_at_the_radio(const std::string& dev_id, uint8_t dpid) {
    const int64_t answered_ms = last_answer_ms(dev_id, dpid);
    const int64_t now_ms = plat_now_ms();
    const std::lock_guard lock(state().mtx);
    auto& sent_ms = state().unlock_sent_ms;
    const auto sent = sent_ms.find(dev_id);
    if (sent != sent_ms.end() && now_ms - sent->second < KEEP_MS && answered_ms < sent->second)
        return true;
    sent_ms[dev_id] = now_ms;
    return false;
}

// The engine would repeat it for most of a minute: long after somebody has given up, or
// the door has locked itself behind him.
int lock_or_unlock_soon(ENCODING_S& enc) {
    if (enc.number() != UNLOCK_DOOR) return run_choice(enc);
    const bool is_repeated = enc.cmd.obj->cmd_tp == DP_CMD_RELIABLE;
    if (is_repeated)
        (void)rori_iot_ext_dp_cntl_clear_flag(enc.dev_id(), enc.dp.dpid);  // or it is gone
    if (rori_z3_uddd_is_sleepy(enc.uddd)) {
        if (lies_at_the_radio(enc.dev_id(), enc.dp.dpid)) return 0;
        enc.to.keepMs = is_repeated ? KEEP_REPEATED_MS : KEEP_MS;
    }
    return run_choice(enc);
}

constexpr ROW_S PLAIN_ROWS[] = {
    choice(101, Z3_CLUSTER_DOOR_LOCK, {.convert = one_of<LOCK_DOOR, UNLOCK_DOOR, LOCK_DOOR>})
        .through(lock_or_unlock_soon),
};
constexpr TABLE_S PLAIN = {
    .rows = PLAIN_ROWS,
    .way = WAY_E::direct,
    .scene = SCENE_E::endpoint_1,
    .trace = "the dp id = %d",
    .unknown = {INVALID_DP_TEXT, OPRT_COM_ERROR},
};

int hand_to_lock_service(const Z3_CMD_S& cmd) {
    constexpr uint8_t URGENT_DP = 121;
    constexpr size_t ID_DIGITS = 16;
    if (!cmd.raw || cmd.raw->data.size() > PAYLOAD_MAX) return OPRT_INVALID_PARM;
    const bool is_urgent = cmd.raw->dpid == URGENT_DP;
    const REX_LOCK_CMD_S record = {
        .dev_id = cmd.cid().substr(0, ID_DIGITS),
        .data = cmd.raw->data,
        .dpid = cmd.raw->dpid,
        .encrypt = REX_LOCK_WITH_SESSION_KEY,
        .max_send = uint8_t(is_urgent ? 2 : 3),
        .ack_type = is_urgent ? 0U : 1U,
        .priority = is_urgent,
    };
    const int ret = rex_encrypt_process_cmd(rex_encrypt_get_ctx(), record);
    if (ret != 0) PR_ERR("rex_encrypt_process_cmd err:%d", ret);
    return ret;
}

}  // namespace

int DevDataDown_HaDoorLock(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    const bool is_plain = rori_z3_uddd_subtype(uddd) == PLAIN_SUBTYPE;
    if (cmd.is_scene()) return is_plain ? book_endpoint_1(cmd) : 0;
    if (rex_lock_is_encrypt_dev(uddd)) return hand_to_lock_service(cmd);
    return is_plain ? encode(PLAIN, uddd, cmd, frame) : 0;
}
