#include "rori_z3/encoders/locks.h"

#include "rori_z3/encoders/encoder.h"
#include "rori_z3/needs.h"
#include "subdev/subdev_api.h"

using namespace encoder;

namespace {

constexpr uint8_t PLAIN_SUBTYPE = 2;
constexpr uint8_t LOCK_DOOR = 0x00, UNLOCK_DOOR = 0x01;

// The engine would repeat it for most of a minute: long after somebody has given up, or
// the door has locked itself behind him.
int lock_or_unlock_soon(ENCODING_S& enc) {
    if (enc.number() == UNLOCK_DOOR && enc.cmd.obj->cmd_tp == DP_CMD_RELIABLE)
        (void)rori_iot_ext_dp_cntl_clear_flag(enc.dev_id(), enc.dp.dpid);  // or it is gone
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
