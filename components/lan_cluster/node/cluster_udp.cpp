#include "lan_cluster/node/cluster_udp.h"

#include <array>

#include "gw_cntl/gw_cntl.h"
#include "lan/gw_ty_lan_frame.h"
#include "lan/lan_broadcast.h"
#include "lan/lan_net_svr.h"
#include "lan/rare_log.h"
#include "lan_cluster/node/cluster_loop.h"
#include "lan_cluster/shared_socket.h"
#include "network_link/events.h"
#include "runtime/bytes.h"
#include "runtime/listeners.h"
#include "runtime/tal_log.h"

namespace {

constexpr size_t DATAGRAM_MAX = 512;
constexpr uint32_t SEARCH_ANSWER_TYPE = 19;

struct STATE_S {
    SharedSocket confirms;
    SharedSocket broadcasts;
    SharedSocket answers;  // only while it searches
    SharedSocket sender;
    Listener<LAN_BCAST_CB> raw;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- receiving

struct DATAGRAM_S {
    uint32_t ip = 0;
    uint16_t port = 0;
    std::string bytes;
};

bool receive(const SharedSocket& from, DATAGRAM_S& out) {
    const SOCKET_PTR socket = from.get();
    if (!socket) return false;
    std::array<uint8_t, DATAGRAM_MAX> buffer;
    const int size = tal_net_recvfrom(*socket, buffer, out.ip, out.port);
    if (size < 0 && !tal_net_would_block(*socket))
        PR_ERR("rori_hal_net_recv udp search, errno:%d errno:%d", size, tal_net_get_errno());
    if (size > 0) out.bytes = text_of(std::span(buffer).first(size_t(size)));
    return size > 0;
}

void hand_on(LAN_CLUSTER_NODE_S node, uint32_t ip,
             void (*event)(CLUSTER_S&, const LAN_CLUSTER_NODE_S&)) {
    node.ip = ip;
    cluster_post_or_drop([node = std::move(node), event](CLUSTER_S& c) { event(c, node); });
}

// The codec logs what doesn't open, now and then.
void read_confirm(int) {
    static RareLog unread;
    DATAGRAM_S got;
    std::string text;
    LAN_CLUSTER_NODE_S node;
    if (!receive(state().confirms, got) || lan_decrpt_frame_key2(got.bytes, text) != OPRT_OK)
        return;
    PR_TRACE("master_confirm_recv ip[%x] port[%d]", got.ip, got.port);
    if (lan_cluster_master_confirm_msg_json2st(text, node) == OPRT_OK)
        hand_on(std::move(node), got.ip, __on_master_confirm_msg);
    else if (unread.count())
        PR_DEBUG("parse master confirm mag error");
}

void __udp_search_recv(int fd) {
    STATE_S& st = state();
    const bool is_answer = fd == st.answers.fd();
    DATAGRAM_S got;
    if (!receive(is_answer ? st.answers : st.broadcasts, got)) return;
    uint32_t type = 0;
    if (is_answer && (gw_ty_lan_frame_get_type(got.bytes, type) || type != SEARCH_ANSWER_TYPE))
        return;
    st.raw.tell(got.ip, got.bytes);

    std::string text;
    LAN_CLUSTER_NODE_S node;
    if (gw_ty_lan_frame_unpack(got.bytes, text) == OPRT_OK &&
        lan_cluster_udp_search_json2st(text, node) == OPRT_OK)
        hand_on(std::move(node), got.ip, __on_udp_node_heard);
}

void open_server(SharedSocket& server, uint16_t port, int (*open)(uint16_t, int&)) {
    if (server.get()) return;
    int fd = -1;
    if (const int ret = open(port, fd); ret != OPRT_OK) {
        PR_ERR("__setup_udp_server_socket %d error %u", port, unsigned(ret));
        return;
    }
    server.set(socket_own(fd));
    lan_net_svr_wake();
}

// The next tick, or the next search, opens it again.
void on_socket_error(int fd) {
    STATE_S& st = state();
    if (fd == st.confirms.fd()) PR_ERR("master confirm server fd error");
    for (SharedSocket* server : {&st.confirms, &st.broadcasts, &st.answers})
        if (fd == server->fd()) server->close();
}

// --- sending

SOCKET_PTR open_sender() {
    SharedSocket& sender = state().sender;
    if (SOCKET_PTR socket = sender.get()) return socket;
    int fd = -1;
    const SOCKET_PTR socket = lan_net_svr_udp_link_socket(fd) == OPRT_OK ? socket_own(fd) : nullptr;
    if (!socket || tal_net_set_broadcast(fd) != 0) {
        PR_ERR("create socket err");
        return nullptr;
    }
    PR_DEBUG("Create UDP Socket To Broadcast master confirm");
    sender.set(socket);
    return socket;
}

int send(const std::string& frame, uint32_t ip, uint16_t port) {
    if (get_gw_nw_stat() == NET_OFFLINE) return OPRT_INVALID_PARM;
    if (!lan_net_svr_is_enabled()) return OPRT_OK;
    const SOCKET_PTR socket = open_sender();
    if (!socket) return LAN_CLS_SOCKET_ERROR;
    const int sent = tal_net_send_to(*socket, bytes_of(frame), ip, port);
    if (sent >= 0) return OPRT_OK;
    const int error = tal_net_get_errno();
    PR_ERR("sendto Failed,len:%d ret:%d,errno:%d port:%d", int(frame.size()), sent, error, port);
    state().sender.close();
    return LAN_CLS_SOCKET_ERROR;
}

int send_text(int (*pack)(std::string_view, std::string&), const std::string& text, uint32_t ip,
              uint16_t port) {
    std::string frame;
    const int ret = pack(text + '\0', frame);
    if (ret == OPRT_OK) return send(frame, ip, port);
    PR_ERR("lan_encrpt_frame_key2 error %u", unsigned(ret));
    return ret;
}

// Both are bound to the link's address.
int __ka_link_change_cb() {
    state().sender.close();
    lan_cluster_udp_search_close();
    return OPRT_OK;
}

}  // namespace

void lan_node_search_reg_bcast_cb(LAN_BCAST_CB tell) {
    state().raw.set(std::move(tell));
}

int lan_cluster_udp_init() {
    STATE_S& st = state();
    const auto confirm_fds = [&st] { return std::vector{st.confirms.fd()}; };
    const auto search_fds = [&st] { return std::vector{st.broadcasts.fd(), st.answers.fd()}; };
    int ret = lan_listen_server_rsg({confirm_fds, read_confirm, on_socket_error, {}, {}});
    if (ret == OPRT_OK)
        ret = lan_listen_server_rsg({search_fds, __udp_search_recv, on_socket_error, {}, {}});
    if (ret != OPRT_OK) {
        PR_ERR("lan_listen_server_rsg error %u", unsigned(ret));
        return ret;
    }
    for (const auto& event : {EVENT_LINK_SWITCH, EVENT_LAN_LINKAGE})
        (void)event.listen("cluster.ka", __ka_link_change_cb);  // can't fail
    return OPRT_OK;
}

void lan_cluster_udp_open() {
    open_server(state().confirms, LAN_CONFIRM_PORT, __setup_udp_server_socket);
    open_server(state().broadcasts, LAN_BROADCAST_PORT, __setup_udp_server_socket);
}

int lan_cluster_master_confirm_send(const std::string& text, uint32_t ip) {
    return send_text(lan_encrpt_frame_key2, text, ip, LAN_CONFIRM_PORT);
}

int lan_cluster_ka_send(const std::string& text, uint32_t ip) {
    const int ret = send_text(gw_ty_lan_frame_pack_ka, text, ip, LAN_BROADCAST_PORT);
    if (ret != OPRT_OK) PR_DEBUG("__send_msg:%d", ret);
    return ret;
}

int lan_cluster_udp_search_send() {
    std::string ip;
    if (const int ret = lan_cluster_get_my_lan_ip(ip); ret != OPRT_OK) {
        PR_DEBUG("__get_my_lan_ip err %d", ret);
        return ret;
    }
    open_server(state().answers, LAN_SEARCH_PORT, lan_net_svr_udp_bind_lan_ip);
    std::string frame;
    const int ret = gw_pack_pv35_search_msg(R"({"ip":")" + ip + R"(", "from":"app"})", frame);
    if (ret == OPRT_OK) return send(frame, LAN_EVERYBODY, LAN_SEARCH_PORT);
    PR_ERR("gw_pack_pv35_search_msg err %d", ret);
    return LAN_CLS_SOCKET_ERROR;
}

void lan_cluster_udp_search_close() {
    if (!state().answers.get()) return;
    PR_DEBUG("close serv_pv35_fd");
    state().answers.close();
    lan_net_svr_wake();
}
