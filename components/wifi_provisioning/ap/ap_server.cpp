#include "wifi_provisioning/ap/ap_server.h"

#include <mbedtls/pkcs5.h>

#include <array>
#include <memory>
#include <optional>
#include <utility>

#include "lan/lan_frame.h"
#include "lan/lan_keys.h"
#include "runtime/event_bus.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "svc_rori_cloud/cloud_log.h"
#include "wifi_provisioning/ap/tls_ap.h"

namespace {

constexpr uint16_t FIXED_KEY_PORT = 6668;
constexpr uint16_t DERIVED_KEY_PORT = 7001;
constexpr uint16_t UDP_PORT = 6669;
constexpr int BACKLOG = 5;
constexpr int PATIENCE_S = 10;
constexpr int64_t RETRY_MS = 1500;
constexpr size_t FRAME_MAX = 256;  // without its tail
constexpr size_t TAIL_BYTES = 4;
constexpr size_t HEAD_BYTES = 18;

class Socket final {
public:
    explicit Socket(int fd = -1) : fd_(fd) {}
    Socket(Socket&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
    Socket& operator=(Socket&& other) noexcept {
        std::swap(fd_, other.fd_);
        return *this;
    }
    ~Socket() { (void)tal_net_close(fd_); }  // nothing for none

    int fd() const { return fd_; }
    explicit operator bool() const { return fd_ >= 0; }
    pollfd to_poll() const { return {fd_, POLLIN, 0}; }

private:
    int fd_;
};

Socket open_port(bool udp, uint32_t ip, uint16_t port) {
    Socket socket(tal_net_socket_create(udp));
    const int fd = socket.fd();
    if (!socket || tal_net_set_block(fd, false) != 0)
        PR_ERR("Socket create fail:%d, Port:%d", tal_net_get_errno(), port);
    else if (tal_net_set_reuse(fd) != 0)
        PR_ERR("reuse socket fail:%d, port:%d", tal_net_get_errno(), port);
    else if (tal_net_bind(fd, ip, port) != 0)
        PR_ERR("bind socket fail:%d, port:%d", tal_net_get_errno(), port);
    else if (!udp && tal_net_listen(fd, BACKLOG) != 0)
        PR_ERR("listen fail:%d, port:%d", tal_net_get_errno(), port);
    else
        return socket;
    return Socket();
}

// --- frames

// Nothing for a frame that came without TLS.
void ap_cfg_send_REQ(TLS_AP_S* tls, AP_FRAME_TYPE_E type, uint32_t code, std::string_view text) {
    if (!tls) return;
    const std::string frame = ap_server_frame(type, code, text);
    const int written = rori_tls_write_ap(*tls, frame);
    if (written < 0)
        PR_ERR("rori_tls_write_ap fail! write:%d, olen:%d", written, int(frame.size()));
    PR_DEBUG("tls write :%d", written);
}

int take_network(const std::string& text, const ApServer::DELIVER_CB& deliver) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("json parse err:%s", WIFI_HIDDEN);
        return OPRT_WIFI_BAD_MEMBER;
    }
    const WIFI_CREDENTIALS_S given = {wifi_network_of(root.get(), "passwd"),
                                      json_string(root.get(), "token")};
    if (given.network.ssid.empty() || given.token.empty() || !given.fits()) {
        PR_ERR("data format err:%s", WIFI_HIDDEN);
        (void)log_seq_add_num_flush(WIFI_LOG_SEQUENCE, WIFI_LOG_ERROR, LOG_SEQ_DECIMAL, 1);
        return OPRT_WIFI_BAD_MEMBER;
    }
    PR_DEBUG("Parse ssid:%s token:%s", uni_printable(given.network.ssid).c_str(), WIFI_HIDDEN);
    if (!given.network.passwd.empty()) PR_DEBUG("Parse passwd:%s", WIFI_HIDDEN);
    deliver(given);
    return OPRT_OK;
}

int ap_netcfg_token_proc(const std::string& text) {
    PR_DEBUG("data:%s", WIFI_HIDDEN);
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (json_string(root.get(), "token").empty()) {
        PR_ERR("no token info");
        return OPRT_INVALID_PARM;
    }
    (void)ty_publish_event("ap_cfg_4g", root.get());  // its subscribers answer for themselves
    return OPRT_OK;
}

int wifi_ap_rcv_parse(std::string_view bytes, TLS_AP_S* tls, const ApServer::DELIVER_CB& deliver) {
    PR_DEBUG("start AP rcv_parse");
    const auto head = lan_frame_peek(bytes);
    if (!head || head->head != LAN_HEAD_LPV35) {
        PR_ERR("wifi_ap_rcv_parse failed!");
        return OPRT_INVALID_PARM;
    }
    const uint64_t length = head->total_bytes - TAIL_BYTES;
    if (length > FRAME_MAX) {
        PR_ERR("Frame is Too Big:%d,%d", int(length), int(FRAME_MAX));
        return OPRT_BAD_JSON;
    }
    PR_DEBUG("recv_len:%d,frame_len:%d,head_len:%d", int(bytes.size()), int(length),
             int(HEAD_BYTES));
    bytes = bytes.substr(0, size_t(head->total_bytes));
    if (bytes.size() != head->total_bytes || !bytes.ends_with({"\0\0\x99\x66", TAIL_BYTES})) {
        PR_ERR("check tail fails");
        return OPRT_BAD_JSON;
    }
    const bool is_mobile = head->type == AP_TYPE_MOBILE;
    if (!is_mobile && head->type != AP_TYPE_NETWORK && head->type != AP_TYPE_NETWORK_NEW) {
        PR_ERR("Frame Type Cannot Parse:%d", int(head->type));
        return OPRT_COM_ERROR;
    }
    LAN_FRAME_S frame;
    if (const int ret = lan_frame_open(LAN_FORM_LPV35, bytes, lan_default_key(), frame)) {
        PR_ERR("lan parse data fail:%x.", unsigned(ret));
        if (is_mobile) ap_cfg_send_REQ(tls, AP_TYPE_MOBILE, 1, "decrypted failed");
        return ret;
    }
    return is_mobile ? ap_netcfg_token_proc(frame.payload) : take_network(frame.payload, deliver);
}

// --- "TCP_ap_v4"

class Task final {
public:
    Task(uint32_t ip, ApServer::DELIVER_CB deliver, pollfd stop)
        : ip_(ip), deliver_(std::move(deliver)), stop_(stop) {}

    void run() {
        PR_DEBUG("start TCP ap thread");
        while (!open_ports())
            if (!pause()) return;
        PR_DEBUG("Waiting for a remote connection");
        while (serve()) continue;
        PR_NOTICE("exit ap_net_cfg task");
    }

private:
    struct CLIENT_S {
        Socket socket;
        TLS_AP_PTR tls = {};
        LanFrameCutter cutter{LAN_HEAD_LPV35, FRAME_MAX + TAIL_BYTES};
        int64_t until_ms = 0;

        void be_patient() { until_ms = plat_now_ms() + plat_peer_ms(PATIENCE_S * 1000); }
    };

    // False, here and below: the thread is to end.
    bool pause() {
        pollfd fds[] = {stop_};
        return plat_poll(fds, RETRY_MS) <= 0;
    }

    bool open_ports() {
        if (!fixed_) fixed_ = open_port(false, ip_, FIXED_KEY_PORT);
        if (!udp_) udp_ = open_port(true, 0, UDP_PORT);
        if (!derived_) derived_ = open_port(false, ip_, DERIVED_KEY_PORT);  // may be missing
        if (!fixed_ || !udp_) PR_ERR("create server socket err");
        return fixed_ && udp_;
    }

    bool serve() {
        constexpr pollfd NONE = {-1, 0, 0};
        pollfd fds[] = {stop_, udp_.to_poll(), client_ ? client_->socket.to_poll() : NONE,
                        client_ ? NONE : derived_.to_poll(), client_ ? NONE : fixed_.to_poll()};
        const auto& [stop, udp, client, derived, fixed] = fds;
        const int64_t wait_ms = client_ ? client_->until_ms - plat_now_ms() : PATIENCE_S * 1000;
        const int ready = plat_poll(fds, std::max<int64_t>(wait_ms, 0));
        if (ready < 0) {
            PR_ERR("Select failed:errno:%d", tal_net_get_errno());
            return pause();
        }
        if (stop.revents) return false;
        if (ready == 0) PR_TRACE("lan listen select timeout");
        if (ready > 0) PR_TRACE("active socket num:%d", ready);
        if (udp.revents) read_datagram();
        if (client.revents) read_client();
        if (client_ && plat_now_ms() >= client_->until_ms) client_.reset();
        return derived.revents || fixed.revents ? accept(derived.revents != 0) : true;
    }

    void read_datagram() {
        PR_DEBUG("recv udp packets,gcm mode");
        uint32_t ip = 0;
        uint16_t port = 0;
        const int size = tal_net_recvfrom(udp_.fd(), buffer_, ip, port);
        if (size < 0) {
            PR_ERR("udp_ap_v3 recvfrom error:%d, ap_cfg_finished:%d", tal_net_get_errno(), 0);
            return;
        }
        PR_DEBUG("recv_data_len %d", size);
        parse(text_of(buffer_).substr(0, size_t(size)), nullptr);
    }

    bool accept(bool has_derived_key) {
        PR_DEBUG("recv tcp packets,tls+gcm mode");
        uint32_t ip = 0;
        uint16_t port = 0;
        Socket socket(tal_net_accept((has_derived_key ? derived_ : fixed_).fd(), ip, port));
        const int fd = socket.fd();
        if (!socket || tal_net_set_block(fd, false) != 0) {
            PR_ERR("accept failed %d (errno: %d)", fd, tal_net_get_errno());
            return pause();
        }
        (void)tal_net_disable_nagle(fd);  // the acknowledgement must be out before the stop
        PR_DEBUG("new client connect. nums:%d cfd:%d ip:0x%x", 1, fd, unsigned(ip));
        TLS_AP_PTR tls;
        if (const int ret = shake_hands(tls, fd, has_derived_key); ret != OPRT_OK) {
            PR_ERR("tls connect Fail. 0x%x", unsigned(ret));
            return true;
        }
        client_.emplace(std::move(socket), std::move(tls));
        client_->be_patient();
        read_client();  // a frame may have come with the handshake's last bytes
        return true;
    }

    int shake_hands(TLS_AP_PTR& tls, int fd, bool has_derived_key) const {
        if (!has_derived_key)
            return rori_tls_connect_ap(tls, fd, PATIENCE_S, "psk_identity",
                                       wifi_setting("ap_psk", "roriap"), stop_);
        const auto gw = get_gw_cntl();
        const std::string key = ap_netcfg_tls_psk_derive(gw->gw_bi.uuid, gw->gw_bi.fac_pin);
        if (!key.empty())
            return rori_tls_connect_ap(tls, fd, PATIENCE_S, gw->gw_bi.uuid, key, stop_);
        PR_ERR("psk cacl error");
        return OPRT_COM_ERROR;
    }

    // Also a phone that never stops sending must not hold up the stop, or outlast its time.
    void read_client() {
        TLS_AP_S& tls = *client_->tls;
        int size = 0;
        while (!is_stopped() && plat_now_ms() < client_->until_ms &&
               (size = rori_tls_read_ap(tls, buffer_)) > 0) {
            PR_DEBUG("read %d byte", size);
            client_->cutter.add(text_of(buffer_).substr(0, size_t(size)));
            while (const auto frame = client_->cutter.next()) {
                client_->be_patient();
                ap_cfg_send_REQ(&tls, AP_TYPE_ACK, 0, {});
                parse(*frame, &tls);
            }
        }
        if (size >= 0) return;
        PR_DEBUG("tls read Fail. 0x%x", unsigned(size));
        client_.reset();
    }

    bool is_stopped() const { return tal_net_poll_readable(stop_.fd, 0) != 0; }

    void parse(std::string_view bytes, TLS_AP_S* tls) const {
        if (const int ret = wifi_ap_rcv_parse(bytes, tls, deliver_); ret != OPRT_OK)
            PR_ERR("wifi ap_rcv parse fail. ret:%x.", unsigned(ret));
    }

    const uint32_t ip_;
    const ApServer::DELIVER_CB deliver_;
    const pollfd stop_;
    Socket fixed_, derived_, udp_;
    std::optional<CLIENT_S> client_;
    std::array<uint8_t, FRAME_MAX + TAIL_BYTES> buffer_{};
};

}  // namespace

std::string ap_server_frame(AP_FRAME_TYPE_E type, uint32_t code, std::string_view text) {
    std::string bytes;
    const LAN_FRAME_S frame = {.type = type, .payload = lan_frame_with_word(code, text)};
    if (const int ret = lan_frame_wrap(LAN_FORM_LPV35, frame, lan_default_key(), bytes))
        PR_ERR("lpv35_frame_serialize fail:%d", ret);
    return bytes;
}

std::string ap_netcfg_tls_psk_derive(std::string_view uuid, std::string_view pin) {
    constexpr size_t PIN_CHARS = 9;
    constexpr unsigned ITERATIONS = 1024;
    pin = pin.substr(0, PIN_CHARS);
    std::array<uint8_t, 37> key{};
    mbedtls_md_context_t hmac;
    mbedtls_md_init(&hmac);
    const bool ok =
        !uuid.empty() &&
        mbedtls_md_setup(&hmac, mbedtls_md_info_from_type(MBEDTLS_MD_SHA256), 1) == 0 &&
        mbedtls_pkcs5_pbkdf2_hmac(&hmac, bytes_of(pin).data(), pin.size(), bytes_of(uuid).data(),
                                  uuid.size(), ITERATIONS, key.size(), key.data()) == 0;
    mbedtls_md_free(&hmac);
    return ok ? std::string(text_of(key)) : std::string();
}

int ApServer::start(uint32_t ip, DELIVER_CB deliver) {
    if (!stop_.ok()) return OPRT_COM_ERROR;
    const auto ended = std::make_shared<std::promise<void>>();
    std::future<void> future = ended->get_future();
    const auto body = [ip, deliver, ended, stop = stop_.to_poll()] {
        Task(ip, deliver, stop).run();
        ended->set_value();
    };
    const int ret =
        tal_thread_start({.stack_size = 3584, .priority = 5, .name = "TCP_ap_v4"}, body);
    if (ret != OPRT_OK) PR_ERR("start thread fails %d", ret);
    if (ret == OPRT_OK) ended_ = std::move(future);
    return ret;
}

ApServer::~ApServer() {
    if (!ended_.valid()) return;
    stop_.wake();
    ended_.wait();
}
