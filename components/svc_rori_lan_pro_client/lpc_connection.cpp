#include "svc_rori_lan_pro_client/lpc_connection.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "lan/lan_frame_types.h"
#include "lan/lan_keys.h"
#include "lan/rori_svc_lan.h"
#include "lan_cluster/deadline.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_lan_pro_client/lpc_loop.h"

namespace {

constexpr size_t FRAME_MAX_BYTES = 4095;
constexpr int64_t CONNECT_MS = 30'000;  // with the exchange
constexpr int64_t ATTEMPT_HOLDS_MS = 5'000;
constexpr int64_t PROVED_HOLDS_MS = 10'000;  // devices answer the heartbeats of each 5 s
constexpr size_t HMAC_SIZE = 32;

constexpr struct STATE_NAME_S {
    LPC_CON_ST_E state;
    const char* name;
} STATE_NAMES[] = {
    {LPC_ST_INIT, "init"},      {LPC_ST_CONNECTING, "connectting"},
    {LPC_ST_USABLE, "exching"}, {LPC_ST_RETRY_WAIT, "retry_wait"},
    {LPC_ST_ERROR, "error"},    {LPC_ST_KEY_EXCHANGE, "key exching"},
};

int failed(const char* call, int result) {
    PR_ERR("%s error:%d", call, tal_net_get_errno());
    return result;
}

// `fd` is the caller's to close, also after a failure.
int lpc_tcp_connect(uint32_t ip, int& fd) {
    fd = tal_net_socket_create(false);
    if (fd < 0) return failed("rori_hal_net_socket_create tcp", LPC_NO_SOCKET);
    if (tal_net_set_reuse(fd) != 0)
        return failed("rori_hal_net_set_reuse", LPC_SOCKET_OPTION_FAILED);
    if (tal_net_disable_nagle(fd) != 0)
        return failed("rori_hal_net_disable_nagle", LPC_SOCKET_OPTION_FAILED);
    if (tal_net_set_block(fd, false) != 0)
        return failed("rori_hal_net_set_block", LPC_SOCKET_OPTION_FAILED);

    PR_DEBUG("connect IP:%s Port:%d", tal_net_addr2str(ip).c_str(), LAN_TCP_PORT);
    if (tal_net_connect(fd, ip, LAN_TCP_PORT) == 0 || errno == EINPROGRESS) return OPRT_OK;
    return failed("rori_hal_net_connect", LPC_CONNECT_FAILED);
}

// A socket is writable also when its connect has failed.
int connect_result(int fd) {
    int error = 0;
    socklen_t size = sizeof error;
    if (::getsockopt(fd, SOL_SOCKET, SO_ERROR, &error, &size) == 0) errno = error;
    return errno == 0 ? OPRT_OK : failed("rori_hal_net_connect", LPC_CONNECT_FAILED);
}

}  // namespace

const char* lpc_con_state_name(LPC_CON_ST_E state) {
    const auto* found = std::ranges::find(STATE_NAMES, state, &STATE_NAME_S::state);
    return found == std::end(STATE_NAMES) ? "unknown st" : found->name;
}

LpcConnection::LpcConnection(LPC_CON_PEER_S peer)
    : peer_(std::move(peer)),
      protocol_(lpc_protocol_find(peer_.pv)),
      holds_until_ms_(plat_now_ms() + plat_peer_ms(ATTEMPT_HOLDS_MS)),
      key_(peer_.localkey),
      cutter_(protocol_ ? lan_form_head(protocol_->answer_form) : LAN_HEAD_55AA, FRAME_MAX_BYTES),
      seq_(peer_.first_seq) {}

LpcConnection::~LpcConnection() {
    if (fd_ >= 0) (void)tal_net_close(fd_);  // it is gone either way
}

void LpcConnection::end(int result) {
    int alive = 0;
    if (result_.compare_exchange_strong(alive, result)) lpc_con_wake();
}

uint32_t LpcConnection::hang_up() {
    const std::lock_guard lock(mtx_);
    end(OPRT_COM_ERROR);
    return seq_;
}

void LpcConnection::change_state(LPC_CON_ST_E state) {
    if (state == LPC_ST_USABLE) hold();
    const LPC_CON_ST_E before = state_.exchange(state);
    PR_DEBUG("id:%s change state from %d to %d", id().c_str(), before, state);
}

// Without a session anybody may be at the other end.
void LpcConnection::hold() {
    holds_until_ms_ = protocol_->has_session ? plat_now_ms() + plat_peer_ms(PROVED_HOLDS_MS) : 0;
}

// --- sending

int LpcConnection::send(uint32_t type, std::string_view text, const LPC_NUMBERED_CB& numbered) {
    if (!is_usable()) return LPC_SEND_FAILED;
    std::string payload;
    if (const int ret = lpc_pack_payload(*protocol_, type, text, peer_.localkey, payload)) {
        PR_ERR("dev_virt_id:%s rori_pack_protocol_data err:%d", id().c_str(), ret);
        return ret;
    }
    const int ret = lpc_pack_send(type, payload, numbered);
    if (ret != OPRT_OK) PR_ERR("dev_virt_id:%s lpc_pack_send err:%d", id().c_str(), ret);
    return ret;
}

int LpcConnection::lpc_pack_send(uint32_t type, std::string_view payload,
                                 const LPC_NUMBERED_CB& numbered) {
    std::string bytes;
    std::unique_lock lock(mtx_);
    if (result_ != 0) return LPC_SEND_FAILED;
    const uint32_t seq = state_ == LPC_ST_USABLE ? seq_++ : exchange_seq_++;
    if (const int ret = lpc_pack_frame(*protocol_, seq, type, payload, key_, bytes)) {
        lock.unlock();
        PR_ERR("gw_ty_lan_frame_pack Fails %d", ret);
        return OPRT_COM_ERROR;
    }
    if (numbered) numbered(seq);
    const LanOutbox::RESULT_E written = outbox_.send(fd_, bytes);
    const int error = errno;
    const int code = tal_net_get_errno();
    if (written == LanOutbox::FAILED) end(LPC_SEND_FAILED);
    lock.unlock();

    if (written == LanOutbox::STARTS_TO_WAIT) lpc_con_wake();
    if (written != LanOutbox::FAILED) return OPRT_OK;
    PR_ERR("ret:%d send_len:%zu errno:%d, errno:%d", LPC_SEND_FAILED, bytes.size(), code, error);
    return LPC_SEND_FAILED;
}

void LpcConnection::flush() {
    const std::lock_guard lock(mtx_);
    if (!outbox_.flush(fd_)) end(LPC_SEND_FAILED);
}

// --- becoming usable

void LpcConnection::open() {
    deadline_ms_ = plat_now_ms() + plat_peer_ms(CONNECT_MS);
    if (!protocol_) {
        PR_ERR("pv:%s not support", uni_printable(peer_.pv).c_str());
        return end(OPRT_NOT_SUPPORTED);
    }
    if (key_.size() != LAN_KEY_SIZE) {
        PR_ERR("%s null", "init_key");
        return end(OPRT_INVALID_PARM);
    }
    if (const int ret = lpc_tcp_connect(peer_.ip, fd_)) {
        PR_ERR("lpc_tcp_connect err:%x", unsigned(ret));
        return end(ret);
    }
    change_state(LPC_ST_CONNECTING);
    PR_DEBUG("key_exch_connecting :%s", id().c_str());
}

void LpcConnection::on_connected() {
    if (const int ret = connect_result(fd_)) return end(ret);
    if (!protocol_->has_session) return change_state(LPC_ST_USABLE);

    change_state(LPC_ST_KEY_EXCHANGE);
    rand_a_ = uni_random_string(LAN_RAND_SIZE);
    if (const int ret = lpc_pack_send(LAN_TYPE_KEY_START, rand_a_, {})) {
        PR_ERR("lpc_pack_send:%d", ret);
        return end(ret);
    }
    PR_DEBUG("send_randA_msg");
}

int LpcConnection::lpc_key_exch_on_frame(const LPC_FRAME_S& frame) {
    if (frame.ret != 0) {
        PR_ERR("ret_code %u", unsigned(frame.ret));
        return LPC_EXCHANGE_FAILED;
    }
    // Only the proof tells the device from somebody who has recorded one of its answers.
    ByteReader in(frame.data);
    const std::string_view rand_b = in.text(LAN_RAND_SIZE);
    const std::string_view proof = in.text(HMAC_SIZE);
    if (!in.ok() || !cloud_equal(proof, cloud_hmac(key_, rand_a_))) {
        PR_ERR("id:%s verify hmac randA ERROR", id().c_str());
        return LPC_EXCHANGE_FAILED;
    }
    if (const int ret = lpc_pack_send(LAN_TYPE_KEY_FINISH, cloud_hmac(key_, rand_b), {})) {
        PR_ERR("lpc_pack_send err:%d", ret);
        return ret;
    }
    if (const int ret = lan_session_key(peer_.pv, peer_.localkey, rand_a_, rand_b, key_)) {
        PR_ERR("call %s return %d", "lpc_key_exch_get_session_key(peer->key_exch_hdl, session_key)",
               ret);
        return ret;
    }
    change_state(LPC_ST_USABLE);
    return OPRT_OK;
}

// --- receiving

pollfd LpcConnection::to_poll() const {
    if (state_ == LPC_ST_CONNECTING) return {fd_, POLLOUT, 0};
    const std::lock_guard lock(mtx_);
    return outbox_.to_poll(fd_);
}

int64_t LpcConnection::deadline_ms() const {
    return state_ == LPC_ST_USABLE ? DEADLINE_NEVER : deadline_ms_;
}

bool LpcConnection::take_heard() {
    return std::exchange(heard_, false);
}

void LpcConnection::serve(short events, std::span<uint8_t> buffer, const LPC_FRAME_CB& deliver) {
    if (result_ != 0) return;
    if (state_ == LPC_ST_CONNECTING) {
        if (events) on_connected();
    } else {
        if (events & POLLOUT) flush();
        if (events & ~POLLOUT) lpc_on_socket_recv(buffer, deliver);
    }
    if (state_ != LPC_ST_USABLE && plat_now_ms() >= deadline_ms_) end(LPC_CONNECT_TIMEOUT);
}

void LpcConnection::lpc_on_socket_recv(std::span<uint8_t> buffer, const LPC_FRAME_CB& deliver) {
    const int count = tal_net_recv(fd_, buffer);
    if (count < 0 && lan_may_try_again()) return;
    if (count <= 0) {
        const int error = count < 0 ? tal_net_get_errno() : 0;
        PR_ERR("id:%s recv socket,errno:%d errno:%d", id().c_str(), count, error);
        return end(LPC_RECV_FAILED);
    }
    cutter_.add(text_of(buffer.first(size_t(count))));
    while (result_ == 0) {
        const auto bytes = cutter_.next();
        if (!bytes) return;
        on_frame(*bytes, deliver);
    }
}

void LpcConnection::on_frame(const std::string& bytes, const LPC_FRAME_CB& deliver) {
    LPC_FRAME_S frame;
    if (const int ret = lpc_unpack_frame(*protocol_, bytes, key_, frame)) {
        PR_ERR("id:%s __parse_recv_frame err:%d", id().c_str(), ret);
        return;
    }
    if (state_ == LPC_ST_USABLE) {
        heard_ = true;
        hold();
        frame.id = id();
        deliver(frame);
    } else if (frame.type == LAN_TYPE_KEY_ANSWER) {
        PR_DEBUG("id %s KEY_EXCH read", id().c_str());
        if (const int ret = lpc_key_exch_on_frame(frame)) end(ret);
    }
}
