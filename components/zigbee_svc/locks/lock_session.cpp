#include "zigbee_svc/locks/lock_session.h"

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/network_state.h"
#include "rori_z3/own_cluster/send.h"
#include "rori_z3/z3_work.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_gw_base/rori_iot_api.h"
#include "zigbee_svc/locks/rori_encrypt.h"

namespace {

// --- sending

std::optional<LOCK_KEY> key_of(ENCRYPT_CNTL_S& st, std::string_view dev_id, LOCK_STATE_E state) {
    const ENCRYPT_DEV_S* dev = st.find(dev_id);
    if (!dev) return std::nullopt;
    if (state == LOCK_STATE_BASE_KEY) return st.dialect.id_key(dev_id);
    return state == LOCK_STATE_RANDOM ? dev->base_key : dev->session_key;
}

// Gives up `lock` before it sends. An encrypted command always has its key: it is
// refused without one, and goes with its record.
int encrypt_send_cmd(ENCRYPT_CNTL_S& st, std::unique_lock<std::mutex>& lock,
                     const LOCK_CMD_NODE_S& node) {
    const LOCK_CMD_S& cmd = node.desc;
    std::optional<LOCK_KEY> key;
    if (cmd.encrypt == LOCK_ENCRYPTED) key = key_of(st, cmd.dev_id, node.state).value();
    const LOCK_FRAME_S frame = st.dialect.build(node, key);
    lock.unlock();

    PR_DEBUG("seq:%d type:%d stat:%d", node.seq(), cmd.dpid, node.state);
    const int ret = rori_z3_DevDataDown_Send(cmd.dev_id, frame.payload, frame.cluster, frame.cmd_id,
                                             frame.cmd_type, node.keep_ms);
    if (ret != 0) PR_ERR("encrypt_send_cmd err:%d", ret);
    return ret;
}

// One frame at a time, since an answer may come during the pause behind it.
void send_due(ENCRYPT_CNTL_S& st) {
    for (;;) {
        std::unique_lock lock(st.mtx);
        const auto node = st.queue.take_due(plat_now_ms());
        if (!node) return;
        (void)encrypt_send_cmd(st, lock, *node);  // it is repeated
    }
}

int refused_as_full() {
    PR_ERR("cmd num[%d] too many", int(CommandQueue::MAX_WAITING));
    PR_ERR("gw_lock_add_cmd err:%d", OPRT_COM_ERROR);
    return OPRT_COM_ERROR;
}

// --- results for the cloud

int gw_lock_pwd_ack(const LOCK_DIALECT_S& dialect, const LOCK_CMD_NODE_S& node) {
    if (const int stat = get_gw_nw_stat(); stat != NET_CLOUD) {
        PR_ERR("nw_stat error:%d", stat);
        return OPRT_COM_ERROR;
    }
    const auto value = dialect.value_of(node.result);
    if (!value) {
        PR_ERR("result_len:%d error", int(node.result.size()));
        return OPRT_INVALID_PARM;
    }
    return rori_lock_pwd_ack_req(node.desc.dev_id, node.desc.dpid, *value);
}

void result_told(ENCRYPT_CNTL_S& st, uint64_t ticket, int ret) {
    if (ret != 0) PR_ERR("gw_lock_pwd_ack error:%d", ret);
    const std::lock_guard lock(st.mtx);
    st.queue.result_told(ticket, ret == 0, plat_now_ms());
}

void tell_results(ENCRYPT_CNTL_S& st) {
    for (;;) {
        std::unique_lock lock(st.mtx);
        const auto node = st.queue.take_result(plat_now_ms());
        lock.unlock();
        if (!node) return;
        const int ret = z3_cloud_post(
            [&st, node] { result_told(st, node->ticket, gw_lock_pwd_ack(st.dialect, *node)); });
        if (ret != 0) result_told(st, node->ticket, ret);
    }
}

// --- the key exchange

void add_step(ENCRYPT_CTX_E ctx, std::string_view dev_id, LOCK_STATE_E step,
              std::span<const uint8_t> value) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    const bool is_first = step == LOCK_STATE_BASE_KEY;
    LOCK_CMD_S cmd = lock_raw_command(ctx, dev_id, is_first ? DP_BASE_KEY : DP_RANDOM, value);
    cmd.cmd = is_first ? RELIABLE_BASE_KEY : RELIABLE_RANDOM;
    cmd.priority = true;
    cmd.max_send = st.dialect.step_sends;
    cmd.ack_type = ACK_KEY_STEP;
    st.queue.add_step(cmd, step, plat_now_ms());
}

// The record of the device that has answered this step, which is done with that.
ENCRYPT_DEV_S* finish_step(ENCRYPT_CNTL_S& st, std::string_view dev_id, uint16_t seq,
                           LOCK_STATE_E step) {
    const LOCK_CMD_NODE_S* node = st.queue.find(dev_id, seq);
    if (!node || node->state != step) return nullptr;
    st.queue.answer(node->ticket, {}, plat_now_ms());
    return st.find(dev_id);
}

int not_sent(std::unique_lock<std::mutex>& lock, uint16_t seq) {
    lock.unlock();
    PR_ERR("ENCRYPT_OP_GET seq:%hu ret:%d", seq, OPRT_NOT_FOUND);
    return OPRT_NOT_FOUND;
}

// --- records; both with `disk_mtx` held

int delete_device(ENCRYPT_CNTL_S& st, std::string_view dev_id) {
    std::unique_lock lock(st.mtx);
    st.queue.forget(dev_id);
    st.devices.erase(std::string(dev_id));
    lock.unlock();
    const int ret = subdev_sto_encrypt_delete(dev_id);
    if (ret != 0) PR_ERR("wd_encrypt_if_delete:%d", ret);
    return ret;
}

void load_device(ENCRYPT_CNTL_S& st, std::string_view dev_id) {
    LOCK_KEY key{};
    if (subdev_sto_encrypt_read(dev_id, key) != 0) return;  // it must be paired again
    std::unique_lock lock(st.mtx);
    if (st.find(dev_id)) return;  // bound since the start
    st.add(dev_id).session_key = key;
    lock.unlock();
    PR_DEBUG("add encrypt dev addr:%s", std::string(dev_id).c_str());
}

// Nobody tells the device layer of a device that the cloud just doesn't know.
int on_sub_opt(const GW_SUB_OPT_S& event) {
    if (event.operation != GW_SUB_DELETED_BY_SYNC) return 0;
    for (const ENCRYPT_CTX_E ctx : {ENCRYPT_CTX_RORI, ENCRYPT_CTX_REX})
        (void)gw_encrypt_dev_del(ctx, event.dev_id);  // logged
    return 0;
}

}  // namespace

// An answer from before a restart must not fit a new command.
ENCRYPT_CNTL_S::ENCRYPT_CNTL_S(const LOCK_DIALECT_S& speaks)
    : dialect(speaks),
      queue(uint16_t(1 + uni_random_range(RELIABLE_SEQ_MAX)), speaks.renumbers,
            plat_peer_ms(CommandQueue::REPEAT_MS)) {}

ENCRYPT_DEV_S* ENCRYPT_CNTL_S::find(std::string_view dev_id) {
    const auto found = devices.find(dev_id);
    return found == devices.end() ? nullptr : &found->second;
}

ENCRYPT_DEV_S* ENCRYPT_CNTL_S::find(std::string_view dev_id, uint64_t serial) {
    ENCRYPT_DEV_S* dev = find(dev_id);
    return dev && dev->serial == serial ? dev : nullptr;
}

ENCRYPT_DEV_S& ENCRYPT_CNTL_S::add(std::string_view dev_id) {
    queue.forget(dev_id);
    ENCRYPT_DEV_S& dev = devices[std::string(dev_id)];
    return dev = {.serial = ++serials, .session_key = dev.session_key, .unsaved = dev.unsaved};
}

// Never destroyed: threads may still use them while the process exits.
ENCRYPT_CNTL_S& lock_session(ENCRYPT_CTX_E ctx) {
    static auto* rori = new ENCRYPT_CNTL_S(RORI_DIALECT);
    static auto* rex = new ENCRYPT_CNTL_S(REX_DIALECT);
    return ctx == ENCRYPT_CTX_REX ? *rex : *rori;
}

// --- records

void rori_encrypt_subscribe() {
    LOG_CALL(gw_event_subscribe(GW_EVT_SUB_OPT_STAT, "lock_keys", on_sub_opt));
}

void rori_encrypt_cloud_came() {
    for (const LOCK_DIALECT_S* dialect : {&RORI_DIALECT, &REX_DIALECT}) dialect->cloud_came();
}

int gw_encrypt_init(ENCRYPT_CTX_E ctx) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    (void)subdev_core_dev_if_traversal([&](const DEV_IF_S& dev) {  // it ends with 0
        if (dev.tp != DEV_TYPE_ZIGBEE || !st.dialect.is_one(dev.uddd)) return 0;
        const std::lock_guard disk(st.disk_mtx);
        load_device(st, dev.id);
        return 0;
    });
    // The cloud is often there before the radio, and then no lock had a key to hear of it.
    if (get_gw_nw_stat() == NET_CLOUD && gw_encrypt_has_devices(ctx)) st.dialect.cloud_came();
    return 0;
}

int gw_encrypt_dev_add_bare(ENCRYPT_CTX_E ctx, std::string_view dev_id) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    const std::lock_guard disk(st.disk_mtx);
    (void)delete_device(st, dev_id);  // the new key takes the old one's place
    const std::lock_guard lock(st.mtx);
    st.add(dev_id);
    return 0;
}

int gw_encrypt_dev_del(ENCRYPT_CTX_E ctx, std::string_view dev_id) {
    PR_DEBUG("delete start ...");
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    const std::lock_guard disk(st.disk_mtx);
    return delete_device(st, dev_id);
}

bool gw_encrypt_is_keyed(ENCRYPT_CTX_E ctx, std::string_view dev_id) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    const std::lock_guard lock(st.mtx);
    return key_of(st, dev_id, LOCK_STATE_COMMAND).has_value();
}

bool gw_encrypt_has_devices(ENCRYPT_CTX_E ctx) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    const std::lock_guard lock(st.mtx);
    return !st.devices.empty();
}

void lock_keys_save(ENCRYPT_CTX_E ctx) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    const std::lock_guard disk(st.disk_mtx);
    std::vector<std::pair<std::string, LOCK_KEY>> keys;
    std::unique_lock lock(st.mtx);
    for (const auto& [id, dev] : st.devices)
        if (dev.unsaved) keys.emplace_back(id, *dev.session_key);
    lock.unlock();

    for (const auto& [id, key] : keys) {
        if (const int ret = subdev_sto_encrypt_write(id, key)) {
            PR_ERR("the key of %s is not stored yet, ret:%d", id.c_str(), ret);
            continue;
        }
        const std::lock_guard again(st.mtx);
        st.find(id)->unsaved = false;  // records go only under `disk_mtx`
    }
}

// --- commands

uint16_t rori_encrypt_get_seq() {
    ENCRYPT_CNTL_S& st = lock_session(ENCRYPT_CTX_RORI);
    const std::lock_guard lock(st.mtx);
    return st.queue.next_seq();
}

LOCK_CMD_S lock_raw_command(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint8_t dpid,
                            std::span<const uint8_t> value) {
    return {.dev_id = std::string(dev_id),
            .data = lock_session(ctx).dialect.raw_data(dpid, value),
            .dpid = dpid,
            .encrypt = LOCK_ENCRYPTED};
}

int gw_process_cmd(const LOCK_CMD_S& cmd, ENCRYPT_CTX_E ctx) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    if (cmd.data.size() > st.dialect.data_max_bytes) {
        PR_ERR("encrypt_get_request err:%d", OPRT_INVALID_PARM);
        return OPRT_INVALID_PARM;
    }
    std::unique_lock lock(st.mtx);
    if (cmd.encrypt == LOCK_ENCRYPTED && !key_of(st, cmd.dev_id, LOCK_STATE_COMMAND)) {
        lock.unlock();
        PR_ERR("%s:%s don't have key", ctx == ENCRYPT_CTX_REX ? "cid" : "addr",
               uni_printable(cmd.dev_id).c_str());
        return OPRT_COM_ERROR;
    }
    std::optional<LOCK_CMD_NODE_S> send_now;
    const CommandQueue::ADDED_E added = st.queue.add(cmd, plat_now_ms(), send_now);
    if (send_now) {
        const int ret = encrypt_send_cmd(st, lock, *send_now);
        return cmd.max_send == 0 ? ret : 0;
    }
    lock.unlock();
    if (added == CommandQueue::FULL) return refused_as_full();
    if (added == CommandQueue::ADDED) return 0;
    PR_ERR("cmd:%d already exist", cmd.dpid);
    return OPRT_COM_ERROR;
}

void gw_lock_cmd_timer_cb(ENCRYPT_CTX_E ctx) {
    lock_keys_save(ctx);
    send_due(lock_session(ctx));
    tell_results(lock_session(ctx));
}

int lock_open_frame(ENCRYPT_CTX_E ctx, std::string_view dev_id, LOCK_STATE_E state,
                    std::span<const uint8_t> sent, std::vector<uint8_t>& plain) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    std::unique_lock lock(st.mtx);
    const bool is_awaited = state == LOCK_STATE_COMMAND || st.queue.has(dev_id, state);
    const auto key = is_awaited ? key_of(st, dev_id, state) : std::nullopt;
    lock.unlock();
    if (key) return lock_decrypt(sent, *key, plain);
    PR_ERR("address:%s not found", std::string(dev_id).c_str());
    return OPRT_NOT_FOUND;
}

// --- the key exchange

int lock_exchange_begin(ENCRYPT_CTX_E ctx, std::string_view dev_id) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    if (st.dialect.salt().empty()) {
        PR_ERR("lock %s gets no key: the configuration lacks its salt",
               std::string(dev_id).c_str());
        return OPRT_COM_ERROR;
    }
    const TAL_ZG_NWK_INFO_S net = rori_z3_get_globals().net;
    const LOCK_KEY base_key = encrypt_gen_base_key(dev_id, net.panId, net.nwk_key);

    const std::lock_guard disk(st.disk_mtx);
    load_device(st, dev_id);  // at the start it may not have been the home's yet
    const std::lock_guard lock(st.mtx);
    st.add(dev_id).base_key = base_key;
    add_step(ctx, dev_id, LOCK_STATE_BASE_KEY, base_key);
    return 0;
}

int lock_exchange_base_key_taken(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint16_t seq) {
    LOCK_RANDOM random_a;
    uni_random_bytes(random_a);
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    std::unique_lock lock(st.mtx);
    ENCRYPT_DEV_S* dev = finish_step(st, dev_id, seq, LOCK_STATE_BASE_KEY);
    if (!dev) return not_sent(lock, seq);
    dev->random_a = random_a;
    add_step(ctx, dev_id, LOCK_STATE_RANDOM, random_a);
    return 0;
}

int lock_exchange_end(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint16_t seq,
                      const LOCK_RANDOM& random_b) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    const std::string salt = st.dialect.salt();
    std::unique_lock lock(st.mtx);
    ENCRYPT_DEV_S* dev = finish_step(st, dev_id, seq, LOCK_STATE_RANDOM);
    if (!dev) return not_sent(lock, seq);
    // The lock has switched already, so the key counts whether it is stored or not.
    dev->session_key = lock_session_key(dev->random_a, random_b, salt);
    dev->unsaved = true;
    return 0;
}

// --- results

int lock_take_result(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint16_t seq, bool was_encrypted,
                     std::span<const uint8_t> result, LOCK_ACK_E& ack_type) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    std::unique_lock lock(st.mtx);
    const LOCK_CMD_NODE_S* node = st.queue.find(dev_id, seq);
    if (!node || node->state < LOCK_STATE_COMMAND) return not_sent(lock, seq);
    const bool has_result = node->state == LOCK_STATE_RESULT;
    if (has_result || (node->desc.encrypt == LOCK_ENCRYPTED && !was_encrypted)) {
        lock.unlock();
        PR_ERR("seq:%hu %s", seq, has_result ? "already get result" : "wants an encrypted result");
        return OPRT_INVALID_PARM;
    }
    ack_type = node->desc.ack_type;
    st.queue.answer(node->ticket, result, plat_now_ms());
    lock.unlock();
    tell_results(st);
    return 0;
}

int lock_add_result(ENCRYPT_CTX_E ctx, std::string_view dev_id, uint8_t dpid,
                    std::span<const uint8_t> result) {
    ENCRYPT_CNTL_S& st = lock_session(ctx);
    const LOCK_CMD_S cmd = {.dev_id = std::string(dev_id), .dpid = dpid, .ack_type = ACK_TO_CLOUD};
    std::unique_lock lock(st.mtx);
    const CommandQueue::ADDED_E added = st.queue.add_result(cmd, result, plat_now_ms());
    lock.unlock();
    if (added != CommandQueue::ADDED) return refused_as_full();
    tell_results(st);
    return 0;
}

// --- the cloud

int lock_cloud_request(std::string_view api, std::string_view json, JSON_PTR* result) {
    return rori_iot_httpc_common_post(api, "1.0", {}, get_gw_dev_id(), json, {}, result);
}

int rori_lock_pwd_ack_req(std::string_view dev_id, uint8_t dpid, std::span<const uint8_t> value) {
    const std::string body = R"({"mac":)" + json_quoted(dev_id) + R"(,"dpId":)" +
                             std::to_string(dpid) + R"(,"result":")" + uni_base64_encode(value) +
                             R"("})";
    const int ret = lock_cloud_request("rori.device.zigbee.lock.temppwd.ack", body, nullptr);
    if (ret != 0) PR_ERR("rori_lock_pwd_ack_req ret:%d", ret);
    return ret;
}
