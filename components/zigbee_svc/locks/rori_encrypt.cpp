#include "zigbee_svc/locks/rori_encrypt.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/clusters.h"
#include "rori_z3/dp_record.h"
#include "rori_z3/ids.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/needs/mcu.h"
#include "rori_z3/own_cluster/send.h"
#include "rori_z3/z3_work.h"
#include "runtime/log_call.h"
#include "runtime/uni_time.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/locks/lock_session.h"
#include "zigbee_svc/locks/lock_timers.h"
#include "zigbee_svc/reliable/rori_reliable.h"

namespace {

constexpr uint8_t KEY_SENDS = 5;
constexpr uint32_t SYNC_AFTER_KEY_S = 30;

// --- the dialect

std::atomic<uint32_t> suffixes = 0;

std::string salt() {
    const LOCK_SALTS_S salts = lock_salts();
    return salts.dynamic.empty() ? "" : salts.lock;
}

LOCK_KEY id_key(std::string_view dev_id) {
    return lock_key_of(bytes_of(dev_id));
}

std::vector<uint8_t> raw_data(uint8_t dpid, std::span<const uint8_t> value) {
    return ByteWriter().be16(0).u8(dpid).u8(0).be16(uint16_t(value.size())).bytes(value).take();
}

LOCK_FRAME_S encrypt_get_request(const LOCK_CMD_NODE_S& node, const std::optional<LOCK_KEY>& key) {
    const LOCK_CMD_S& cmd = node.desc;
    ByteReader in(cmd.data);
    const uint16_t given = in.be16();
    const bool fills = cmd.need_seq && !cmd.keep_seq && given == 0;
    ByteWriter out;
    out.be16(fills ? node.seq() : given).bytes(in.rest());
    if (key) out.be32(uni_time_get_posix()).be16(uint16_t(suffixes++ % RELIABLE_SEQ_MAX + 1));
    return {Z3_CLUSTER_PRIVATE, cmd.cmd, Z3_CMD_CLUSTER,
            key ? lock_encrypt(out.view(), *key) : out.take()};
}

std::optional<std::span<const uint8_t>> value_of(std::span<const uint8_t> result) {
    ByteReader in(result);
    const Z3_DP_RECORD_S record = rori_z3_dp_record_read(in);
    return in.ok() ? std::optional(record.value) : std::nullopt;
}

void hand_over_dynamic_key(const std::string& dev_id) {
    if (const int ret = gw_lock_send_dynamic_key(dev_id))
        PR_ERR("gw_lock_send_dynamic_key error:%d", ret);
}

// None without a salt in the configuration.
std::optional<LOCK_KEY> dynamic_key_of(std::string_view dev_id) {
    const std::vector<uint8_t> salt = lock_salts().dynamic;
    if (salt.empty()) return std::nullopt;
    const auto gw = get_gw_cntl();
    return gw_lock_gen_dynamic_key(dev_id, gw->gw_ai.key, gw->gw_ai.lckey, salt);
}

// Changes the record of a device that has a session key.
template <class CHANGE>
void with_keyed(std::string_view dev_id, CHANGE change) {
    ENCRYPT_CNTL_S& st = lock_session(ENCRYPT_CTX_RORI);
    const std::lock_guard lock(st.mtx);
    ENCRYPT_DEV_S* dev = st.find(dev_id);
    if (dev && dev->session_key) change(*dev);
}

// An activation changes the gateway's keys, and the cloud then makes passwords that fit no
// older dynamic key.
void renew_dynamic_keys() {
    (void)subdev_core_dev_if_traversal([](const DEV_IF_S& lock) {  // it ends with 0
        const std::optional<LOCK_KEY> key = dynamic_key_of(lock.id);
        if (!key || !rori_z3_uddd_is_encrypt_lock(lock.uddd)) return 0;
        bool lacks_it = false;
        with_keyed(lock.id, [&](const ENCRYPT_DEV_S& dev) {
            lacks_it = !dev.has_dynamic_key || dev.dynamic_key != *key;
        });
        if (lacks_it) (void)z3_work_post([id = lock.id] { hand_over_dynamic_key(id); });  // logged
        return 0;
    });
}

void cloud_came() {
    renew_dynamic_keys();
    rori_reliable_net_stat_notify_all();
    rori_z3_encrypt_sync_timer_restart(LOCK_SYNC_AFTER_CLOUD_S);
}

// --- what a lock sends

int walk_now(ENCRYPT_CTX_E ctx) {
    (void)z3_work_post([ctx] { gw_lock_cmd_timer_cb(ctx); });  // else the timer's walk does it
    return 0;
}

int encrypt_base_key_rept(ENCRYPT_CTX_E ctx, const DEV_IF_S& dev, ByteReader in) {
    const size_t size = in.left();
    const uint16_t seq = in.be16();
    if (!in.ok()) {
        PR_ERR("encrypt response error, length:%d", int(size));
        return OPRT_COM_ERROR;
    }
    const int ret = lock_exchange_base_key_taken(ctx, dev.id, seq);
    return ret != 0 ? ret : walk_now(ctx);
}

int encrypt_gen_key(ENCRYPT_CTX_E ctx, const DEV_IF_S& dev, ByteReader in) {
    const uint16_t seq = in.be16();
    const uint8_t dpid = in.u8();
    in.skip(1);
    const uint16_t size = in.be16();
    const LOCK_RANDOM random_b = in.array<4>();
    if (!in.ok()) return OPRT_INVALID_PARM;
    if (dpid != DP_RANDOM || size != random_b.size()) return OPRT_COM_ERROR;
    if (const int ret = lock_exchange_end(ctx, dev.id, seq, random_b)) return ret;
    return z3_work_post([ctx, id = dev.id] {
        lock_keys_save(ctx);
        hand_over_dynamic_key(id);
    });
}

int encrypt_get_cmd_result(ENCRYPT_CTX_E ctx, const DEV_IF_S& dev, uint8_t cmd, ByteReader in) {
    const uint16_t seq = in.be16();
    if (!in.ok()) return OPRT_INVALID_PARM;
    LOCK_ACK_E ack_type = ACK_DROP;
    const bool was_encrypted = rori_z3_uddd_is_encrypt(dev.uddd);
    if (const int ret = lock_take_result(ctx, dev.id, seq, was_encrypted, in.rest(), ack_type)) {
        PR_ERR("encrypt_get_cmd_result op_ret:%d", ret);
        return ret;
    }
    if (ack_type == ACK_HAND_BACK) return OPRT_RELIABLE_PASS;
    if (cmd != RELIABLE_DYNAMIC_KEY) return 0;
    with_keyed(dev.id, [](ENCRYPT_DEV_S& lock) { lock.has_dynamic_key = true; });
    return z3_work_post([dev] { rori_encrypt_mcu_sync(dev); });
}

int logged(const DEV_IF_S& dev, const char* step, int ret) {
    if (ret != 0) PR_ERR("address:%s %s ret:%d", dev.id.c_str(), step, ret);
    return ret;
}

}  // namespace

constinit const LOCK_DIALECT_S RORI_DIALECT = {.is_one = rori_z3_uddd_is_encrypt,
                                               .salt = salt,
                                               .id_key = id_key,
                                               .raw_data = raw_data,
                                               .build = encrypt_get_request,
                                               .value_of = value_of,
                                               .cloud_came = cloud_came,
                                               .data_max_bytes = 122,
                                               .step_sends = KEY_SENDS,
                                               .renumbers = false};

int gw_encrypt_dev_add(ENCRYPT_CTX_E ctx, const DEV_IF_S& dev) {
    const int ret = lock_exchange_begin(ctx, dev.id);
    return ret != 0 ? ret : walk_now(ctx);
}

int gw_encrypt_decode_data(ENCRYPT_CTX_E ctx, std::string_view dev_id, TY_APS_FRAME_S& frame) {
    LOCK_STATE_E state = LOCK_STATE_COMMAND;
    if (frame.cmdId == RELIABLE_BASE_KEY) state = LOCK_STATE_BASE_KEY;
    if (frame.cmdId == RELIABLE_RANDOM) state = LOCK_STATE_RANDOM;
    return lock_open_frame(ctx, dev_id, state, frame.data, frame.data);
}

int rori_encrypt_recv(const DEV_IF_S& dev, uint8_t cmd, std::span<const uint8_t> payload,
                      ENCRYPT_CTX_E ctx) {
    const ByteReader in(payload);
    if (cmd == RELIABLE_BASE_KEY)
        return logged(dev, "encrypt_base_key_rept", encrypt_base_key_rept(ctx, dev, in));
    if (cmd == RELIABLE_RANDOM)
        return logged(dev, "encrypt_gen_key", encrypt_gen_key(ctx, dev, in));
    const bool needs_key = cmd == RELIABLE_DYNAMIC_KEY || cmd == RELIABLE_DYNAMIC_KEY_REQ;
    if (needs_key && !gw_encrypt_is_keyed(ctx, dev.id)) {
        PR_ERR("address:%s not found", dev.id.c_str());
        return OPRT_NOT_FOUND;
    }
    if (cmd != RELIABLE_DYNAMIC_KEY_REQ) return encrypt_get_cmd_result(ctx, dev, cmd, in);
    return z3_work_post([id = dev.id] { hand_over_dynamic_key(id); });
}

int gw_lock_send_dynamic_key(std::string_view dev_id) {
    const std::optional<LOCK_KEY> key = dynamic_key_of(dev_id);
    if (!key) {
        PR_ERR("no dynamic key: the configuration lacks its salt");
        return OPRT_COM_ERROR;
    }
    with_keyed(dev_id, [&](ENCRYPT_DEV_S& dev) {
        dev.dynamic_key = *key;
        dev.has_dynamic_key = false;
    });
    LOCK_CMD_S cmd = lock_raw_command(ENCRYPT_CTX_RORI, dev_id, DP_DYNAMIC_KEY, *key);
    cmd.cmd = RELIABLE_DYNAMIC_KEY;
    cmd.priority = true;
    cmd.max_send = KEY_SENDS;
    return gw_process_cmd(cmd);
}

void rori_encrypt_mcu_sync(const DEV_IF_S& dev) {
    rori_z3_encrypt_sync_timer_restart(SYNC_AFTER_KEY_S);
    if (!rori_z3_uddd_is_encrypt_lock(dev.uddd)) return;
    if (const int ret = rori_reliable_sync_time(dev)) PR_ERR("rori_reliable_sync_time ret:%d", ret);
    if (const int ret = rori_send_reliable_net_stat(dev))
        PR_ERR("rori_send_reliable_net_stat ret:%d", ret);
    if (rori_z3_uddd_need_mcu_update(dev.uddd)) {
        PR_DEBUG("dev need update mcu version uddd: 0x%x", unsigned(dev.uddd));
        LOG_CALL(rori_reliable_mcu_ver_query(dev.id));
    }
    if (const auto eui64 = rori_z3_eui64_of(dev.id))
        LOG_CALL(rori_z3_com_pro_query({.eui64 = *eui64}));
}
