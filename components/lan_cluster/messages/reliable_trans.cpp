#include "lan_cluster/messages/reliable_trans.h"

#include <algorithm>
#include <condition_variable>
#include <list>
#include <mutex>
#include <utility>
#include <vector>

#include "lan_cluster/rpc/lan_rpc.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_random.h"

namespace {

constexpr int64_t SILENT_MS = 3'900'000;
constexpr int64_t CHECK_S = 4500;
constexpr uint32_t CHECK_SPREAD_S = 1200;

using JOB = std::function<void(TransferQueues&)>;

struct RECEIVED_S {
    std::string key;
    int32_t seq = 0;  // the last under that key
};

// The queues are the thread's own. Their jobs are handed over under the same lock
// that changes the peers, so both see one order.
struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::condition_variable has_jobs;
    std::vector<JOB> jobs;
    std::map<std::string, int64_t> peers;        // when something last passed
    std::map<std::string, RECEIVED_S> received;  // by peer, which it outlives
    std::list<LAN_MSG_TYPE_S> types;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void hand_over(std::unique_lock<std::mutex>& lock, JOB job) {
    state().jobs.push_back(std::move(job));
    lock.unlock();
    state().has_jobs.notify_one();
}

void __send_async_cb(const std::string& peer_id, uint64_t attempt, bool is_delivered) {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    std::unique_lock lock(st.mtx);
    if (const auto it = st.peers.find(peer_id); it != st.peers.end() && is_delivered)
        it->second = now_ms;
    hand_over(lock, [=](TransferQueues& q) { q.on_answer(peer_id, attempt, is_delivered); });
}

void call(const LAN_MSG_ATTEMPT_S& attempt) {
    const auto tell = [id = attempt.peer_id, number = attempt.number](const JSON_RPC_S* response) {
        __send_async_cb(id, number, response != nullptr);
    };
    const int ret = lan_rpc_call_async(attempt.peer_id, attempt.request, attempt.timeout_ms, tell);
    if (ret != OPRT_OK)
        PR_DEBUG("lan_rpc_call_async. id[%s] error:%d. retry", attempt.peer_id.c_str(), ret);
}

int64_t next_check_ms() {
    return plat_now_ms() + (CHECK_S + uni_random_range(CHECK_SPREAD_S)) * 1000;
}

void check_contacts(STATE_S& st, const std::function<void(const std::string&)>& on_silent) {
    std::unique_lock lock(st.mtx);
    const auto peers = st.peers;
    lock.unlock();
    const int64_t now_ms = plat_now_ms();
    for (const auto& [id, contact_ms] : peers) {
        if (now_ms - contact_ms <= SILENT_MS) continue;
        PR_WARN("node %s com timeout. now %lu last_com_time %lu", id.c_str(),
                static_cast<unsigned long>(now_ms / 1000),
                static_cast<unsigned long>(contact_ms / 1000));
        on_silent(id);
    }
}

void send_loop(const std::function<void(const std::string&)>& on_silent) {
    STATE_S& st = state();
    TransferQueues queues(call);
    for (int64_t check_ms = next_check_ms();;) {
        int64_t next_ms = queues.run(plat_now_ms());
        next_ms = std::min({next_ms, lan_rpc_call_timeouts(), check_ms});

        std::unique_lock lock(st.mtx);
        plat_wait_for(st.has_jobs, lock, next_ms - plat_now_ms(), [&] { return !st.jobs.empty(); });
        const std::vector<JOB> jobs = std::exchange(st.jobs, {});
        lock.unlock();
        for (const JOB& job : jobs) job(queues);

        if (plat_now_ms() < check_ms) continue;
        check_ms = next_check_ms();
        check_contacts(st, on_silent);
    }
}

int no_peer(std::unique_lock<std::mutex>& lock, const std::string& peer_id) {
    lock.unlock();
    PR_DEBUG("id %s not exist", peer_id.c_str());
    return OPRT_COM_ERROR;
}

}  // namespace

int lan_msg_reli_trans_init(std::function<void(const std::string& peer_id)> on_silent) {
    const int ret = tal_thread_start({.stack_size = 4096, .priority = 4, .name = "lan_msg_send"},
                                     [on_silent = std::move(on_silent)] { send_loop(on_silent); });
    if (ret != OPRT_OK) PR_ERR("CreateAndStart error:%d", ret);
    return ret;
}

const LAN_MSG_TYPE_S* lan_msg_reli_trans_add_type(LAN_MSG_TYPE_S type) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return &st.types.emplace_back(std::move(type));
}

int lan_msg_reli_send(const LAN_MSG_TYPE_S& type, const std::string& peer_id, std::string text,
                      std::any arg) {
    if (text.empty() || !type.fits(text)) {
        PR_ERR("msg of %d bytes to id [%s] does not fit", int(text.size()), peer_id.c_str());
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_peer = st.peers.contains(peer_id);
    if (!is_peer && !type.other_way) return no_peer(lock, peer_id);
    LAN_MSG_NODE_S message = {&type, std::move(text), std::move(arg)};
    // Also without a peer: what waited for it until now goes the other way first.
    hand_over(lock, [=, message = std::move(message)](TransferQueues& q) mutable {
        if (is_peer)
            q.add(peer_id, std::move(message));
        else
            q.give_up(peer_id, std::move(message));
    });
    return OPRT_OK;
}

void lan_msg_add_peer_node(const std::string& peer_id) {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    std::unique_lock lock(st.mtx);
    const bool is_new = st.peers.emplace(peer_id, now_ms).second;
    lock.unlock();
    if (is_new) PR_INFO("lan_msg_add_peer_node id:%s ", peer_id.c_str());
}

void lan_msg_del_peer_node(const std::string& peer_id) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.peers.erase(peer_id) == 0) return;
    hand_over(lock, [=](TransferQueues& q) { q.give_up(peer_id); });
    PR_INFO("lan_msg_del_peer_node id:%s ", peer_id.c_str());
}

void lan_msg_peer_node_clear_com_stat(const std::string& peer_id) {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    std::unique_lock lock(st.mtx);
    const auto it = st.peers.find(peer_id);
    if (it == st.peers.end()) return;
    it->second = now_ms;
    hand_over(lock, [=](TransferQueues& q) { q.clear_failures(peer_id); });
    PR_DEBUG("lan_msg_peer_node_clear_com_stat id:%s", peer_id.c_str());
}

int lan_msg_set_recv_seq(const std::string& peer_id, const std::string& key, int32_t seq,
                         bool& is_new) {
    STATE_S& st = state();
    const int64_t now_ms = plat_now_ms();
    std::unique_lock lock(st.mtx);
    const auto it = st.peers.find(peer_id);
    if (it == st.peers.end()) return no_peer(lock, peer_id);
    RECEIVED_S& received = st.received[peer_id];
    if (received.key != key) received = {key};
    is_new = lan_msg_seq_is_new(seq, received.seq);
    if (!is_new) return seq == received.seq ? OPRT_OK : OPRT_NOT_FOUND;
    received.seq = seq;
    it->second = now_ms;
    return OPRT_OK;
}
