#include "lan_cluster/rpc/key_exch_nodes.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_frame.h"
#include "lan/lan_net_svr.h"
#include "lan/lan_wake.h"
#include "lan/rare_log.h"
#include "lan_cluster/deadline.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/node/cluster_loop.h"
#include "lan_cluster/rpc/key_exch.h"
#include "lan_cluster/shared_socket.h"
#include "runtime/bytes.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"

namespace {

constexpr int64_t EXCHANGE_MS = 30'000;
constexpr size_t READ_SIZE = 128;
constexpr int BACKLOG = 5;

struct CONNECTION_S {
    SOCKET_PTR socket;
    uint32_t ip = 0;
    LAN_KEY_EXCH_SESSION_S session;
    std::string master_id = {};
    bool is_logged = true;
};

struct ATTEMPT_S {
    CONNECTION_S connection;
    LAN_KEY_EXCH_CB tell;
    int64_t deadline_ms;
};

struct STATE_S {
    // Node A.
    const LanWake wake;
    std::mutex mtx;  // guards these two; an attempt itself is of "lan_key_exch" alone
    bool has_thread = false;
    std::map<uint32_t, std::shared_ptr<ATTEMPT_S>> attempts;

    // Node B.
    SharedSocket listener;
    LAN_KEY_EXCH_CB tell;
    // Of "lan_nsvr" alone.
    std::optional<CONNECTION_S> served;
    RareLog unproven;  // connections since the last success
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// The socket's buffer takes these few bytes whole.
int __send_frame(const CONNECTION_S& c, const std::string& frame) {
    if (c.is_logged)
        PR_DEBUG("__send_frame,type:%d,ret_code:%d,data_len:%d ", frame[3], 0,
                 int(frame.size() - KEY_EXCH_FRAME_OVERHEAD));
    if (tal_net_send(*c.socket, bytes_of(frame)) == std::ssize(frame)) return OPRT_OK;
    PR_ERR("rori_hal_net_send,errno:%d ", tal_net_get_errno());
    return KEY_EXCH_SEND_FAILED;
}

// Reads and answers. Gives how it finished; none while it goes on.
std::optional<LAN_KEY_EXCH_RESULT_S> serve(CONNECTION_S& c) {
    std::array<uint8_t, READ_SIZE> buffer;
    const int size = tal_net_recv(*c.socket, buffer);
    if (size < 0 && tal_net_would_block(*c.socket)) return std::nullopt;
    LAN_KEY_EXCH_RESULT_S end = {KEY_EXCH_BAD_FRAME, "", c.ip, c.master_id};
    if (size < 0) {
        const int error = tal_net_get_errno();
        if (c.is_logged)
            PR_DEBUG("rori_hal_net_recv:%d, st:%d, errno:%d ", size, c.session.state, error);
        return end;
    }
    std::string reply;
    end.result =
        lan_key_exch_on_data_recv(c.session, text_of(std::span(buffer).first(size_t(size))), reply);
    const int sent = reply.empty() ? OPRT_OK : __send_frame(c, reply);
    if (end.result == OPRT_OK) end.result = sent;
    if (end.result != OPRT_OK || lan_key_exch_session_key_get(c.session, end.key) == OPRT_OK)
        return end;
    return std::nullopt;
}

// --- node A

SOCKET_PTR __lan_key_exch_connect(uint32_t ip) {
    const SOCKET_PTR socket = socket_own(tal_net_socket_create(false));
    if (socket && tal_net_set_reuse(*socket) == 0 && tal_net_disable_nagle(*socket) == 0 &&
        tal_net_set_block(*socket, false) == 0 &&
        (tal_net_connect(*socket, ip, LAN_KEY_EXCH_PORT) == 0 || errno == EINPROGRESS))
        return socket;
    PR_ERR("__lan_key_exch_connect err:%x", ip);
    return nullptr;
}

std::optional<LAN_KEY_EXCH_RESULT_S> advance(ATTEMPT_S& attempt, bool is_ready) {
    CONNECTION_S& c = attempt.connection;
    int ret = OPRT_OK;
    if (!is_ready)
        ret = plat_now_ms() >= attempt.deadline_ms ? LAN_CLS_TIMEOUT : OPRT_OK;
    else if (c.session.state == KEY_EXCH_A_NEW)  // a connect that has failed shows here
        ret = __send_frame(c, lan_key_exch_send_randA_msg(c.session));
    else
        return serve(c);
    if (ret == OPRT_OK) return std::nullopt;
    return LAN_KEY_EXCH_RESULT_S{ret, "", c.ip};
}

bool remove_attempt(STATE_S& st, uint32_t number) {
    const std::lock_guard lock(st.mtx);
    return st.attempts.erase(number) > 0;
}

void node_a_round(STATE_S& st) {
    std::unique_lock lock(st.mtx);
    const auto attempts = st.attempts;
    lock.unlock();

    std::vector<pollfd> fds;
    int64_t next_ms = DEADLINE_NEVER;
    for (const auto& [number, attempt] : attempts) {
        const CONNECTION_S& c = attempt->connection;
        fds.push_back({*c.socket, short(c.session.state == KEY_EXCH_A_NEW ? POLLOUT : POLLIN), 0});
        next_ms = std::min(next_ms, attempt->deadline_ms);
    }
    fds.push_back(st.wake.to_poll());
    const int64_t wait_ms = attempts.empty() ? -1 : std::max<int64_t>(next_ms - plat_now_ms(), 0);
    if (const int ret = plat_poll(fds, wait_ms); ret < 0 && errno != EINTR)
        PR_ERR("Select failed: %d,errno:%d", ret, tal_net_get_errno());
    if (fds.back().revents) st.wake.clear();

    const pollfd* fd = fds.data();
    for (const auto& [number, attempt] : attempts) {
        const auto end = advance(*attempt, fd++->revents != 0);
        if (end && remove_attempt(st, number)) attempt->tell(*end);
    }
}

// Only a master needs the thread.
int lan_key_exch_nodeA_init(STATE_S& st) {
    std::unique_lock lock(st.mtx);
    if (std::exchange(st.has_thread, true)) return OPRT_OK;
    lock.unlock();
    const auto loop = [&st] {
        for (;;) node_a_round(st);
    };
    const int ret = tal_thread_start(
        {.stack_size = 4096, .priority = 4, .name = "lan_key_exch", .is_shared = true}, loop);
    if (ret != OPRT_OK) PR_ERR("CreateAndStart error:%d", ret);
    lock.lock();
    st.has_thread = ret == OPRT_OK;
    return ret;
}

// --- node B

// Node A takes an orderly close for success, so any other end must be a reset: also
// the one that the system makes when this process dies.
void reset_at_close(int fd, bool on) {
    const linger how = {.l_onoff = on, .l_linger = 0};
    (void)setsockopt(fd, SOL_SOCKET, SO_LINGER, &how, sizeof how);  // can't fail on TCP
}

void accept_connection(STATE_S& st, int listener) {
    uint32_t ip = 0;
    uint16_t port = 0;
    const int fd = tal_net_accept(listener, ip, port);
    const SOCKET_PTR socket = socket_own(fd);
    if (!socket) {
        PR_ERR("net_accept client socket failed %d (errno: %d).", fd, tal_net_get_errno());
        return;
    }
    const bool is_logged = st.unproven.count().has_value();
    if (is_logged) PR_DEBUG("rori_hal_net_accept on new connect ip:%x", ip);
    reset_at_close(fd, true);
    const LAN_CLUSTER_ROLE_S role = lan_cluster_role();
    const std::string master_id = role.status == LAN_CLS_ST_NODE ? role.master.id : "";
    const std::vector<uint32_t> master_ips = cluster_view()->master_ips;
    std::string key = get_gw_cntl()->gw_ai.lckey;
    if ((!master_id.empty() && std::ranges::count(master_ips, ip) == 0) ||
        key.size() != LAN_KEY_SIZE || tal_net_set_block(fd, false) != 0 ||
        tal_net_set_keepalive(fd, true, 30, 5, 1) != 0)
        return;
    st.served = {socket, ip, lan_key_exch_session_alloc(KEY_EXCH_B_NEW, std::move(key)), master_id,
                 is_logged};
}

void serve_connection(STATE_S& st) {
    CONNECTION_S& c = *st.served;
    const auto end = serve(c);
    if (!end && c.is_logged) PR_DEBUG("session key doing");
    if (!end) return;
    if (end->result == OPRT_OK) {
        if (!c.is_logged) PR_DEBUG("rori_hal_net_accept on new connect ip:%x", c.ip);
        PR_DEBUG("session key success");
        st.unproven.forget();
        st.tell(*end);
    } else if (c.is_logged) {
        PR_DEBUG("session key err:%d", end->result);
    }
    reset_at_close(*c.socket, end->result != OPRT_OK);
    st.served.reset();
}

void node_b_read(int fd) {
    STATE_S& st = state();
    if (const SOCKET_PTR listener = st.listener.get(); listener && fd == *listener)
        accept_connection(st, fd);
    else if (st.served && fd == *st.served->socket)
        serve_connection(st);
}

void node_b_error(int fd) {
    STATE_S& st = state();
    if (fd != st.listener.fd()) return node_b_read(fd);  // the read tells why
    PR_ERR("svr fd is err");
    st.listener.close();  // the next tick opens it again
}

SOCKET_PTR __setup_tcp_serv_socket() {
    const SOCKET_PTR socket = socket_own(tal_net_socket_create(false));
    const int port = LAN_KEY_EXCH_PORT;
    if (!socket)
        PR_ERR("Socket creation failed: Port:%d errno:%d", port, tal_net_get_errno());
    else if (tal_net_set_reuse(*socket) != 0 || tal_net_set_block(*socket, false) != 0)
        PR_ERR("Failed to set reuse socket on port:%d errno:%d", port, tal_net_get_errno());
    else if (tal_net_bind(*socket, 0, LAN_KEY_EXCH_PORT) != 0)
        PR_ERR("Failed to bind socket on port:%d errno:%d", port, tal_net_get_errno());
    else if (tal_net_listen(*socket, BACKLOG) != 0)
        PR_ERR("Failed to listen on port:%d,errno:%d.", port, tal_net_get_errno());
    else
        return socket;
    return nullptr;
}

}  // namespace

void lan_key_exch_nodeA_start(uint32_t attempt, uint32_t ip, const std::string& local_key,
                              LAN_KEY_EXCH_CB tell) {
    STATE_S& st = state();
    const SOCKET_PTR socket =
        lan_key_exch_nodeA_init(st) == OPRT_OK ? __lan_key_exch_connect(ip) : nullptr;
    if (!socket) return tell({LAN_CLS_SOCKET_ERROR, "", ip});
    auto begun = std::make_shared<ATTEMPT_S>(
        ATTEMPT_S{{socket, ip, lan_key_exch_session_alloc(KEY_EXCH_A_NEW, local_key)},
                  std::move(tell),
                  plat_now_ms() + plat_peer_ms(EXCHANGE_MS)});
    std::unique_lock lock(st.mtx);
    st.attempts[attempt] = std::move(begun);
    lock.unlock();
    st.wake.wake();
}

void lan_key_exch_nodeA_cancel(uint32_t attempt) {
    if (remove_attempt(state(), attempt)) state().wake.wake();
}

int lan_key_exch_nodeB_init(LAN_KEY_EXCH_CB tell) {
    STATE_S& st = state();
    if (!st.wake.ok()) return OPRT_COM_ERROR;
    st.tell = std::move(tell);
    const auto fds = [&st] {
        return std::vector{st.listener.fd(), st.served ? *st.served->socket : -1};
    };
    const int ret = lan_listen_server_rsg({fds, node_b_read, node_b_error, {}, {}});
    if (ret != OPRT_OK) PR_ERR("lan_listen_server_rsg error %u", unsigned(ret));
    return ret;
}

void lan_key_exch_nodeB_open() {
    SharedSocket& listener = state().listener;
    if (listener.get()) return;
    listener.set(__setup_tcp_serv_socket());
    lan_net_svr_wake();
}
