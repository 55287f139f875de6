/*
 * Carries JSON-RPC between this gateway and its cluster peers over one UDP socket. An arriving
 * datagram goes from receive_loop through the peer lookup and rpc_base_recv to on_request, which
 * decrypts it, runs the method and sends the encrypted reply back under the same number. An own
 * call is encrypted, given to rpc_base, and told its outcome either by that same thread or by
 * lan_rpc_call_timeouts. The socket, the methods and the pending calls live in one shared state.
 * lan_rpc_init starts the thread, which has nothing to read until lan_rpc_open has bound a socket.
 */
#include "lan_cluster/rpc/lan_rpc.h"

#include <array>
#include <atomic>
#include <mutex>
#include <set>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_frame.h"
#include "lan/lan_wake.h"
#include "lan/rare_log.h"
#include "lan/rori_svc_lan.h"
#include "lan_cluster/node/cluster_loop.h"
#include "lan_cluster/shared_socket.h"
#include "network_link/events.h"
#include "runtime/bytes.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"

namespace {

constexpr size_t SUBSCRIBER_ID_MAX = 24;

int send_frame(const RPC_PEER_S& to, std::string_view frame);
int on_request(const RPC_PEER_S& from, const RPC_FRAME_S& frame);
int on_notify(const RPC_PEER_S& from, const RPC_FRAME_S& frame);

struct STATE_S {
    RPC_BASE_S base = {send_frame, on_request, on_notify};
    const LanWake wake;
    SharedSocket socket;
    uint32_t bound_ip = 0;  // of "lan_dev" alone
    std::atomic<uint32_t> last_ip = 0;
    // Of "lan_rpc" alone: who has subscribed to which method. None of them notifies yet.
    std::set<std::pair<std::string, std::string>> subscribers;

    std::mutex mtx;  // guards the methods
    std::map<std::string, RPC_METHOD_CB> methods;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- who is talked with

RPC_PEER_S master_of(const LAN_CLUSTER_ROLE_S& role) {
    const auto view = cluster_view();
    if (view->session_key.empty())
        return {role.master.id, role.master.ip, LAN_RPC_PORT, get_gw_cntl()->gw_ai.lckey};
    // A session key without its address gives a peer with an empty key. has_key then refuses it,
    // so nothing is sent to or taken from the master meanwhile.
    if (view->session_ip == 0) return {};
    return {role.master.id, view->session_ip, LAN_RPC_PORT, view->session_key};
}

// Without a key for one that isn't.
RPC_PEER_S find_peer(const std::function<const NODE_RECORD_S*(const NODE_TABLE_S&)>& find) {
    // A node gets its master here and `find` isn't called, so the result need not be what was
    // looked for; receive compares the address itself for that reason. A master searches its
    // table. In any other role the peer is empty.
    const LAN_CLUSTER_ROLE_S role = lan_cluster_role();
    if (role.status == LAN_CLS_ST_NODE) return master_of(role);
    const auto view = cluster_view();
    const NODE_RECORD_S* node = role.status == LAN_CLS_ST_MASTER ? find(view->nodes) : nullptr;
    return node ? RPC_PEER_S{node->id, node->peer_ip(), LAN_RPC_PORT, node->key} : RPC_PEER_S{};
}

// Tests the exact size, so the empty key of an unknown peer and one of a wrong length are refused
// alike, before any cipher sees them.
bool has_key(const RPC_PEER_S& peer) {
    return peer.key.size() == LAN_KEY_SIZE;
}

// --- requests

int send_frame(const RPC_PEER_S& to, std::string_view frame) {
    // Held until the datagram is out: lan_rpc_open may replace the socket meanwhile, and the last
    // holder closes the old one.
    const SOCKET_PTR socket = state().socket.get();
    const bool is_sent = socket && tal_net_send_to(*socket, bytes_of(frame), to.ip, to.port) > 0;
    return is_sent ? OPRT_OK : OPRT_COM_ERROR;
}

// Turns the decrypted text into the reply. Text that can't be parsed and unknown methods give
// error objects, which on_request encrypts and sends like any result.
JSON_RPC_S answer(const std::string& text, const RPC_PEER_S& from) {
    JSON_RPC_S request;
    if (const int ret = jrpc_parse(request, text); ret != OPRT_OK)
        return ret == JRPC_PARSE_ERROR ? jrpc_error_parse() : jrpc_error_invalid_request();
    std::string name;
    if (jrpc_read_method(request, name) != OPRT_OK) return jrpc_error_method_not_found();

    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto method = st.methods.find(name);  // it stays
    const bool is_known = method != st.methods.end();
    // The method runs unlocked, so it may take long or register another. The iterator stays good
    // because std::map keeps it on insertion and nothing here erases; only the comparison with
    // end() needs the lock.
    lock.unlock();
    if (!is_known) return jrpc_error_method_not_found();
    PR_TRACE("rpc call %s", name.c_str());
    // Set before the method runs, so that lan_rpc_get_last_ip gives it the sender of its own
    // request. Methods run one after another on this thread, so no other request overwrites it
    // meanwhile.
    st.last_ip = from.ip;
    return method->second(request, from);
}

int on_request(const RPC_PEER_S& from, const RPC_FRAME_S& frame) {
    std::string text;
    // What can't be decrypted gets no reply at all, not even an error.
    if (const int ret = lan_ecb_decrypt(from.key, frame.payload, text); ret != OPRT_OK) return ret;
    const JSON_RPC_S reply = answer(text, from);
    if (!reply.tree) return OPRT_OK;
    std::string payload;
    int ret = lan_ecb_encrypt(from.key, jrpc_print(reply), payload);
    // The reply bears the number of the request, which is all that ties the two together at the
    // other end.
    if (ret == OPRT_OK) ret = rpc_base_reply(state().base, from, frame.sequence, payload);
    if (ret != OPRT_OK) PR_ERR("rpc base reply failed %d", ret);
    return ret;
}

// No module listens to any.
int on_notify(const RPC_PEER_S& from, const RPC_FRAME_S& frame) {
    // Opened only to name the method in the log; the result is the same whether or not that works.
    std::string text;
    std::string name;
    JSON_RPC_S notification;
    if (lan_ecb_decrypt(from.key, frame.payload, text) == OPRT_OK &&
        jrpc_parse(notification, text) == OPRT_OK &&
        jrpc_read_method(notification, name) == OPRT_OK)
        PR_DEBUG("%s not found -> %s", uni_printable(name).c_str(),
                 tal_net_addr2str(from.ip).c_str());
    return OPRT_NOT_FOUND;
}

// "cmd" 0 adds and 1 removes. Removing what isn't there succeeds, while adding a pair twice is
// refused. The id is cut to 24 bytes in both cases, so a long id finds its own entry again. No
// lock is taken, since the set belongs to the receiving thread.
int change_subscription(const JSON_RPC_S& request) {
    std::string id;
    std::string method;
    int command = 0;
    if (jrpc_read_string(request, JRPC_PARAMS, "id", id) != OPRT_OK ||
        jrpc_read_string(request, JRPC_PARAMS, "func", method) != OPRT_OK ||
        jrpc_read_int(request, JRPC_PARAMS, "cmd", command) != OPRT_OK || command < 0 ||
        command > 1)
        return OPRT_INVALID_PARM;
    const std::pair subscriber(id.substr(0, SUBSCRIBER_ID_MAX), method);
    if (command == 1) {
        state().subscribers.erase(subscriber);
    } else if (!state().subscribers.insert(subscriber).second) {
        PR_DEBUG("node %s already existed, do nothing", uni_printable(id).c_str());
        return OPRT_INVALID_PARM;
    }
    return OPRT_OK;
}

// A refused change is still an ordinary response: its code stands in the result, not in a JSON-RPC
// error.
JSON_RPC_S rori_rpc_subscribe_handler(const JSON_RPC_S& request, const RPC_PEER_S&) {
    JSON_RPC_S reply = jrpc_create_response(1);
    (void)jrpc_write_int(reply, JRPC_RESULT, "code", change_subscription(request));  // it is one
    return reply;
}

// --- responses

bool open_response(const std::string& key, const std::string& payload, JSON_RPC_S& response) {
    std::string text;
    if (lan_ecb_decrypt(key, payload, text) != OPRT_OK || jrpc_parse(response, text) != OPRT_OK)
        return false;
    // An error response is only logged here; the type then decides, so the caller gets false for
    // it as for a payload that doesn't open.
    int code = 0;
    if (std::string message; jrpc_read_error(response, code, message) == OPRT_OK)
        PR_ERR("rpc recv system error -> code %d, message %s", code,
               uni_printable(message).c_str());
    return response.type == JRPC_RESPONSE;
}

// --- the socket

void receive(STATE_S& st, int fd) {
    std::array<uint8_t, LAN_RPC_DATAGRAM_MAX> buffer;
    uint32_t ip = 0;
    uint16_t port = 0;
    const int size = tal_net_recvfrom(fd, buffer, ip, port);
    if (size <= 0) {
        const int error = tal_net_get_errno();
        PR_DEBUG("rori_hal_net_recvfrom ret=%d fd %d errno:%d", size, fd, error);
        return;
    }
    PR_TRACE("lan_rpc_recv result %d, ip -> %x, port %d", size, ip, port);
    RPC_PEER_S from = find_peer([ip](const NODE_TABLE_S& nodes) { return nodes.find_by_ip(ip); });
    // For a node `from` is its master, whoever sent the datagram. Without the comparison a
    // stranger's datagram would be handled as the master's.
    if (has_key(from) && from.ip == ip) {
        // The port that the datagram came from replaces LAN_RPC_PORT, so a request is answered to
        // where it was sent from, and a response is matched against the port that was called.
        from.port = port;
        // It logs what is wrong, and the sender tries again.
        (void)rpc_base_recv(st.base, from, text_of(std::span(buffer).first(size_t(size))));
        return;
    }
    static RareLog strangers;
    if (!strangers.count()) return;
    if (has_key(from))
        PR_DEBUG("rpc msg from not master. omit. ip:%x Master:%x", ip, from.ip);
    else
        PR_DEBUG("ip -> %x is not find", ip);
}

void receive_loop() {
    for (STATE_S& st = state();;) {
        // Fetched anew in each round, and held through poll and read so that the descriptor can't
        // be closed in between.
        const SOCKET_PTR socket = st.socket.get();
        // poll skips a negative descriptor, so before the first open the thread waits for the wake
        // alone.
        pollfd fds[] = {{socket ? *socket : -1, POLLIN, 0}, st.wake.to_poll()};
        if (plat_poll(fds, -1) <= 0) continue;
        // Cleared before the next round fetches the socket: a wake that comes later ends the next
        // poll at once, and no replacement goes unnoticed.
        if (fds[1].revents) st.wake.clear();
        if (fds[0].revents) receive(st, *socket);
    }
}

SOCKET_PTR bind_socket(uint32_t ip) {
    const SOCKET_PTR socket = socket_own(tal_net_socket_create(true));
    if (!socket) {
        PR_ERR("create socket errno:%d", tal_net_get_errno());
        return nullptr;
    }
    if (tal_net_set_reuse(*socket) != 0) PR_ERR("tal_net_set_reuse errno:%d", tal_net_get_errno());
    // Non-blocking, so that a read which finds nothing returns instead of holding up the thread
    // and its wake. The former socket may still be bound to this port now, as it is given up only
    // after this succeeds.
    if (tal_net_set_block(*socket, false) != 0 || tal_net_bind(*socket, ip, LAN_RPC_PORT) != 0) {
        const int error = tal_net_get_errno();
        PR_ERR("tal_net_bind at %s errno:%d", tal_net_addr2str(ip).c_str(), error);
        return nullptr;
    }
    PR_DEBUG("lan_rpc bind at %s fd %d", tal_net_addr2str(ip).c_str(), *socket);
    return socket;
}

// Posted, because lan_rpc_open reads and writes bound_ip without a lock and so must stay on the
// cluster's thread.
int lan_rpc_event_lan_link() {
    cluster_post([](CLUSTER_S&) { lan_rpc_open(); });
    return OPRT_OK;
}

}  // namespace

int lan_rpc_init() {
    if (!state().wake.ok()) return OPRT_COM_ERROR;
    // Two ends that count alike would use the same numbers; some begin with 1.
    state().base.sequence = uint16_t(1000 + uni_random_range(60'000));
    const int ret = tal_thread_start(
        {.stack_size = 4096, .priority = 4, .name = "lan_rpc", .is_shared = true}, receive_loop);
    if (ret != OPRT_OK) {
        PR_ERR("tal_thread_create_and_start error %d", ret);
        return ret;
    }
    for (const auto& event : {EVENT_LINK_SWITCH, EVENT_LAN_LINKAGE, EVENT_LINK_UP})
        (void)event.listen("lan.rpc", lan_rpc_event_lan_link);  // can't fail
    PR_DEBUG("rori rpc init ok");
    return rori_rpc_method_register("rori_rpc_subscribe", rori_rpc_subscribe_handler);
}

// Without an address it listens on all; a failure leaves the socket that it has.
void lan_rpc_open() {
    STATE_S& st = state();
    std::string text;
    const uint32_t ip = lan_svc_link_ip(text) == OPRT_OK ? tal_net_str2addr(text.c_str()) : 0;
    // Say it was bound to all addresses and the link now has one: it binds again, to that one. If
    // the link then loses its address, the socket is kept, and the same address coming back
    // changes nothing.
    if (st.socket.get() && (ip == 0 || ip == st.bound_ip)) return;
    SOCKET_PTR socket = bind_socket(ip);
    if (!socket) return;
    st.bound_ip = ip;
    st.socket.set(std::move(socket));
    // The receiving thread may sit in a poll without end on the old socket, which its pointer
    // keeps open. The wake makes it let go and take the new one, so it must follow the set.
    st.wake.wake();
}

int rori_rpc_method_register(const std::string& name, RPC_METHOD_CB method) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // A taken name keeps its first method; the new one is dropped.
    if (st.methods.emplace(name, std::move(method)).second) return OPRT_OK;
    lock.unlock();
    PR_ERR("rori rpc declare repeat -> %s", name.c_str());
    return OPRT_COM_ERROR;
}

uint32_t lan_rpc_get_last_ip() {
    return state().last_ip;
}

int lan_rpc_call_async(std::string_view id, const std::string& request, int64_t timeout_ms,
                       RPC_RESPONSE_CB tell) {
    const RPC_PEER_S to = find_peer([id](const NODE_TABLE_S& nodes) { return nodes.find(id); });
    std::string payload;
    if (!has_key(to) || lan_ecb_encrypt(to.key, request, payload) != OPRT_OK) return OPRT_COM_ERROR;
    // Keeps a copy of the key, so the reply opens with the key of its call even if the session key
    // changes meanwhile.
    const auto on_reply = [key = to.key, tell = std::move(tell)](const auto& reply) {
        JSON_RPC_S response;
        const bool is_answered = reply && open_response(key, *reply, response);
        PR_TRACE("%s", is_answered ? "call async" : "call async timeout");
        // The response lives on this stack: `tell` must copy what it wants to keep.
        tell(is_answered ? &response : nullptr);
    };
    // The timeout becomes a point in time: 3000 ms asked for at 10,000 is due at 13,000. It takes
    // effect when lan_rpc_call_timeouts next runs, and `tell` is then called on that thread.
    const int ret = rpc_base_call_async(state().base, {to, plat_now_ms() + timeout_ms, on_reply},
                                        std::move(payload));
    if (ret != OPRT_OK) PR_ERR("rpc call failed %d", ret);
    return ret;
}

int64_t lan_rpc_call_timeouts() {
    return rpc_base_async_timeout(state().base, plat_now_ms());
}
