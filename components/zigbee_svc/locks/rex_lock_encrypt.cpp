#include "zigbee_svc/locks/rex_lock_encrypt.h"

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/encoders/temp_ctrl.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/z3_work.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_time.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/locks/lock_session.h"
#include "zigbee_svc/locks/password_sync.h"
#include "zigbee_svc/locks/rori_encrypt.h"

namespace {

constexpr ENCRYPT_CTX_E CTX = ENCRYPT_CTX_REX;

enum FRAME_TYPE_E : uint8_t {
    TYPE_RANDOM = 1,
    TYPE_RANDOM_ANSWER = 2,
    TYPE_COMMAND = 3,  // in both directions, as TYPE_BASE_KEY
    TYPE_RESULT = 4,
    TYPE_BASE_KEY = 5,
};
constexpr uint8_t BODY_MARK = 0x10;
constexpr size_t PAYLOAD_MAX_BYTES = 1200;
constexpr size_t RESULT_MAX_BYTES = 64;
constexpr uint8_t DP_PASSWORD_RESULT = 0x8B;

constexpr int64_t WALK_MS = 3000;
constexpr uint32_t SYNC_PERIOD_S = 3600;
constexpr uint32_t SYNC_AFTER_KEY_S = 10;
constexpr int64_t SYNC_RETRY_MS = 60'000;

// --- the dialect

bool is_one(uint32_t uddd) {
    return rex_lock_is_encrypt_dev(uddd) && !rori_z3_uddd_is_encrypt(uddd);
}

LOCK_KEY id_key(std::string_view dev_id) {  // in upper case
    return lock_key_of(bytes_of(uni_hex_to_ascs(uni_ascs_to_hex(dev_id))));
}

std::vector<uint8_t> raw_data(uint8_t, std::span<const uint8_t> value) {
    return {value.begin(), value.end()};
}

LOCK_FRAME_S rex_encrypt_get_request(const LOCK_CMD_NODE_S& node,
                                     const std::optional<LOCK_KEY>& key) {
    const LOCK_CMD_S& cmd = node.desc;
    ByteWriter plain;
    plain.u8(cmd.dpid).u8(cmd.dp_type).u8(uint8_t(cmd.data.size())).u8(BODY_MARK);
    plain.be16(node.seq()).be32(uni_time_get_posix()).bytes(cmd.data);
    const std::vector<uint8_t> body = key ? lock_encrypt(plain.view(), *key) : plain.take();

    FRAME_TYPE_E type = TYPE_COMMAND;
    if (node.state == LOCK_STATE_BASE_KEY) type = TYPE_BASE_KEY;
    if (node.state == LOCK_STATE_RANDOM) type = TYPE_RANDOM;
    ByteWriter out;
    out.u8(temp_ctrl_next_seq()).u8(cmd.encrypt).u8(type).u8(uint8_t(body.size())).bytes(body);
    return {Z3_CLUSTER_COMPACT, 0, Z3_CMD_ZDO, out.take()};
}

std::optional<std::span<const uint8_t>> value_of(std::span<const uint8_t> result) {
    return result;
}

void cloud_came() {
    rex_lock_encrypt_sync_timer_restart(LOCK_SYNC_AFTER_CLOUD_S);
}

// --- what a lock sends

struct BODY_HEAD_S {
    uint8_t dpid, dp_type, size;
    uint16_t seq;
};

BODY_HEAD_S read_head(ByteReader& in) {
    BODY_HEAD_S head = {in.u8(), in.u8(), in.u8(), 0};
    in.skip(1);
    head.seq = in.be16();
    in.skip(4);  // its time
    return head;
}

int rex_encrypt_base_key_rept(std::string_view dev_id, std::span<const uint8_t> sent) {
    std::vector<uint8_t> body;
    if (const int ret = lock_open_frame(CTX, dev_id, LOCK_STATE_BASE_KEY, sent, body)) return ret;
    ByteReader in(body);
    const BODY_HEAD_S head = read_head(in);
    if (in.ok()) return lock_exchange_base_key_taken(CTX, dev_id, head.seq);
    PR_ERR("encrypt response error, dec_len:%d", int(body.size()));
    return OPRT_COM_ERROR;
}

int rex_encrypt_gen_key(std::string_view dev_id, std::span<const uint8_t> sent) {
    std::vector<uint8_t> body;
    if (const int ret = lock_open_frame(CTX, dev_id, LOCK_STATE_RANDOM, sent, body)) return ret;
    ByteReader in(body);
    const BODY_HEAD_S head = read_head(in);
    const LOCK_RANDOM random_b = in.array<4>();
    if (!in.ok() || head.dpid != DP_RANDOM || head.size != random_b.size()) return OPRT_COM_ERROR;
    if (const int ret = lock_exchange_end(CTX, dev_id, head.seq, random_b)) return ret;
    (void)z3_work_post([] { lock_keys_save(CTX); });  // else the next walk does it
    rex_lock_encrypt_sync_timer_restart(SYNC_AFTER_KEY_S);
    return 0;
}

int rex_encrypt_get_cmd_result(std::string_view dev_id, uint8_t type, bool is_encrypted,
                               std::span<const uint8_t> sent, REX_LOCK_ANSWER_S& out) {
    std::vector<uint8_t> body(sent.begin(), sent.end());
    if (is_encrypted)
        if (const int ret = lock_open_frame(CTX, dev_id, LOCK_STATE_COMMAND, sent, body))
            return ret == OPRT_NOT_FOUND ? OPRT_INVALID_PARM : ret;
    ByteReader in(body);
    const BODY_HEAD_S head = read_head(in);
    const auto value = in.bytes(head.size);
    if (!in.ok() || value.size() > RESULT_MAX_BYTES) return OPRT_INVALID_PARM;

    LOCK_ACK_E ack_type = ACK_HAND_BACK;
    int ret = 0;
    if (type == TYPE_RESULT) {
        ret = lock_take_result(CTX, dev_id, head.seq, is_encrypted, value, ack_type);
    } else if (head.dpid == DP_PASSWORD_RESULT) {
        ack_type = ACK_TO_CLOUD;
        ret = lock_add_result(CTX, dev_id, head.dpid, value);
    }
    if (ret != 0) return ret;
    out.ack_type = ack_type;
    out.result_dpid = head.dpid;
    out.result_dp_type = head.dp_type;
    out.result.assign(value.begin(), value.end());
    return 0;
}

// --- timers

void rex_gw_lock_cmd_timer_cb();
void rex_gw_encrypt_sync_timer_cb();

struct STATE_S {
    Z3Timer walk{rex_gw_lock_cmd_timer_cb};
    Z3Timer sync{[] { (void)z3_cloud_post(rex_gw_encrypt_sync_timer_cb); }};  // that logs
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void rex_gw_lock_cmd_timer_cb() {
    gw_lock_cmd_timer_cb(CTX);
    state().walk.start(WALK_MS);
}

void plan_sync() {
    state().sync.start(int64_t(rex_gw_encrypt_adjust_sync_time(SYNC_PERIOD_S)) * 1000);
}

void rex_gw_encrypt_sync_timer_cb() {
    if (get_gw_nw_stat() != NET_CLOUD) {
        PR_DEBUG("get_gw_nw_status is not wan valid");
        return state().sync.start(SYNC_RETRY_MS);
    }
    const int ret = rex_gw_encrypt_sync_config();
    if (ret != 0) PR_ERR("rex_gw_encrypt_sync_config err:%d", ret);
    if (ret == OPRT_ENCRYPT_SYNC_CLOUD) return state().sync.start(SYNC_RETRY_MS);
    plan_sync();
}

}  // namespace

constinit const LOCK_DIALECT_S REX_DIALECT = {.is_one = is_one,
                                              .salt = [] { return lock_salts().rex_lock; },
                                              .id_key = id_key,
                                              .raw_data = raw_data,
                                              .build = rex_encrypt_get_request,
                                              .value_of = value_of,
                                              .cloud_came = cloud_came,
                                              .data_max_bytes = 128,
                                              .step_sends = 3,
                                              .renumbers = true};

int rex_lock_encrypt_init(ENCRYPT_CTX_E) {
    state().walk.start(WALK_MS);
    plan_sync();
    const int ret = rex_gw_encrypt_init();
    if (ret != 0) PR_ERR("rex_gw_encrypt_init err:%d", ret);
    return ret;
}

void rex_lock_encrypt_sync_timer_restart(uint32_t delay_s) {
    Z3Timer& sync = state().sync;
    if (sync.is_running()) sync.start(int64_t(delay_s) * 1000);
}

int rex_gw_encrypt_dev_add(ENCRYPT_CTX_E ctx, std::string_view dev_id) {
    return lock_exchange_begin(ctx, dev_id);
}

int rex_gw_encrypt_del_dev(ENCRYPT_CTX_E ctx, std::string_view dev_id) {
    return gw_encrypt_dev_del(ctx, dev_id);
}

int rex_encrypt_process_cmd(ENCRYPT_CTX_E ctx, const REX_LOCK_CMD_S& cmd) {
    return gw_process_cmd(
        {.dev_id = cmd.dev_id,
         .data = cmd.data,
         .dpid = cmd.dpid,
         .dp_type = cmd.dp_type,
         .encrypt = cmd.encrypt == REX_LOCK_WITH_SESSION_KEY ? LOCK_ENCRYPTED : LOCK_PLAIN,
         .priority = cmd.priority != 0,
         .max_send = cmd.max_send,
         .ack_type = LOCK_ACK_E(std::min<uint32_t>(cmd.ack_type, ACK_DROP))},
        ctx);
}

int rex_encrypt_process_rept(ENCRYPT_CTX_E, std::string_view dev_id,
                             std::span<const uint8_t> payload, REX_LOCK_ANSWER_S& out) {
    ByteReader in(payload);
    const bool is_encrypted = in.u8() == LOCK_ENCRYPTED;
    const uint8_t type = in.u8();
    const auto body = in.bytes(in.u8());
    if (!in.ok() || payload.size() > PAYLOAD_MAX_BYTES) {
        PR_ERR("length:%d error", int(payload.size()));
        return OPRT_INVALID_PARM;
    }
    if (type == TYPE_RESULT || type == TYPE_COMMAND) {
        const int ret = rex_encrypt_get_cmd_result(dev_id, type, is_encrypted, body, out);
        if (ret != 0) PR_ERR("rex_encrypt_get_cmd_result op_ret:%d", ret);
        return ret;
    }
    if (type != TYPE_BASE_KEY && type != TYPE_RANDOM_ANSWER) {
        PR_ERR("type:%d error", type);
        return OPRT_INVALID_PARM;
    }
    const bool is_first = type == TYPE_BASE_KEY;
    const int ret = (is_first ? rex_encrypt_base_key_rept : rex_encrypt_gen_key)(dev_id, body);
    if (ret == 0)
        out = {};
    else
        PR_ERR("address:%s %s ret:%d", std::string(dev_id).c_str(),
               is_first ? "rex_encrypt_base_key_rept" : "rex_encrypt_gen_key", ret);
    return ret;
}
