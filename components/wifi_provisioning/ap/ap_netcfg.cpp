#include "wifi_provisioning/ap/ap_netcfg.h"

#include <memory>
#include <utility>

#include "lan/lan_broadcast.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "wifi_provisioning/ap/ap_beacon.h"
#include "wifi_provisioning/ap/ap_server.h"
#include "wifi_provisioning/link/softap.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/modes/air_frame.h"
#include "wifi_provisioning/modes/frame_sniffer.h"
#include "wifi_provisioning/modes/frame_transporter.h"

namespace {

constexpr int64_t ANNOUNCE_MS = 1000;
constexpr uint32_t EVERYBODY = 0xFFFFFFFF;

void post_finish(const WIFI_CREDENTIALS_S& credentials);

std::string announcement(const std::string& ip) {
    const auto gw = get_gw_cntl();
    const std::string& id = gw->gw_if.id.empty() ? gw->gw_bi.uuid : gw->gw_if.id;
    return R"({"ip":)" + json_quoted(ip) + R"(,"gwId":)" + json_quoted(id) + R"(,"active":)" +
           (gw->gw_wsm.stat > GW_STAT_UNACTIVE ? "2" : "0") +
           R"(,"ablilty":0,"encrypt":true,"productKey":)" + json_quoted(gw->gw_if.pk) +
           R"(,"version":"3.5","token":true,"wf_cfg":true,"apConfigType":3})";
}

class Ap final {
public:
    Ap(NETCFG_FINISH_CB on_finish, std::string ip)
        : finish(std::move(on_finish)), ip_(std::move(ip)) {}
    ~Ap() {
        (void)tal_net_close(announce_fd_);  // nothing for none
        if (!is_beside_ez_) return;
        wifi_netcfg_frame_sniffer_get()->unreg(NETCFG_AP_BESIDE_EZ);
        LOG_CALL(wifi_netcfg_frame_transporter_get()->unreg(NETCFG_AP_BESIDE_EZ));
    }

    int start() {
        PR_DEBUG("ap netcfg server ip:%s", ip_.c_str());
        const uint32_t address = tal_net_str2addr(ip_.c_str());
        const int fd = announce_fd_ = tal_net_socket_create(true);
        if (fd < 0 || tal_net_set_broadcast(fd) != 0 || tal_net_set_reuse(fd) != 0 ||
            tal_net_set_block(fd, false) != 0 || tal_net_bind(fd, address, LAN_BROADCAST_PORT)) {
            PR_ERR("net_socket_create fail:%d", tal_net_get_errno());
            return OPRT_COM_ERROR;
        }
        announce_timer_.repeat(ANNOUNCE_MS);
        return server_.start(address, post_finish);
    }

    int share_radio() {
        auto* sniffer = wifi_netcfg_frame_sniffer_get();
        auto* transporter = wifi_netcfg_frame_transporter_get();
        if (!sniffer || !transporter || rori_wifi_softap_name(name_) != OPRT_OK ||
            tal_wifi_get_mac(WIFI_IF_AP, mac_) != OPRT_OK)
            return OPRT_COM_ERROR;
        is_beside_ez_ = true;
        constexpr uint32_t TYPE = NETCFG_AP_BESIDE_EZ;
        LOG_CALL(sniffer->reg(TYPE, {[this](const WIFI_SNIFFED_S& frame) { on_frame(frame); }}));
        LOG_CALL(transporter->reg(TYPE, {{}, {}, [this] { return send_beacon(); }}));
        sniffer->start(TYPE);
        LOG_CALL(transporter->start(TYPE));
        return OPRT_OK;
    }

    const NETCFG_FINISH_CB finish;

private:
    void announce() const {
        const std::string frame = ap_server_frame(AP_TYPE_ANNOUNCE, 0, announcement(ip_));
        const int ret =
            tal_net_send_to(announce_fd_, bytes_of(frame), EVERYBODY, LAN_BROADCAST_PORT);
        if (ret < 0)
            PR_ERR("sendto Failed,len:%d ret:%d,errno:%d port:%d", int(frame.size()), ret,
                   tal_net_get_errno(), LAN_BROADCAST_PORT);
    }

    int send_beacon() const {
        const int ret = tal_wifi_set_channel(WIFI_SOFTAP_CHANNEL);
        return ret != OPRT_OK ? ret
                              : tal_wifi_mgnt_send_beacon(name_.ssid, WIFI_SOFTAP_CHANNEL, mac_);
    }

    void on_frame(const WIFI_SNIFFED_S& frame) const {
        ByteReader in(frame.bytes);
        const AIR_HEAD_S head = air_read_head(in);
        if (!in.ok()) return;
        if (head.type == AIR_PROBE_REQUEST && air_read_ssid(in) == name_.ssid)
            return keep_radio("111");
        if (head.type != AIR_AUTHENTICATION || head.address1 != mac_) return;
        if (air_is_own_kind(head.address2))
            PR_DEBUG("aaa");
        else if (air_is_filter_frame(frame.bytes))
            PR_DEBUG("ignore ez auth packet");
        else
            keep_radio("222");
    }

    static void keep_radio(const char* mark) {
        PR_NOTICE("%s ap netcfg starting", mark);
        LOG_CALL(wifi_netcfg_frame_transporter_get()->stop());
        LOG_CALL(tal_wifi_set_channel(WIFI_SOFTAP_CHANNEL));
        wifi_netcfg_frame_sniffer_get()->stop();
    }

    const std::string ip_;
    int announce_fd_ = -1;
    QueueTimer announce_timer_{wifi_queue().handle(), [this] { announce(); }};
    ApServer server_;

    bool is_beside_ez_ = false;
    WIFI_NETWORK_S name_;
    WIFI_MAC mac_{};
};

// Never destroyed: the queue may still use it while the process exits.
std::unique_ptr<Ap>& running() {
    static auto* ap = new std::unique_ptr<Ap>;
    return *ap;
}

// On the server's thread, which the finish waits for.
void post_finish(const WIFI_CREDENTIALS_S& credentials) {
    wifi_queue().post_unless_flooded([credentials] {
        if (!running()) return;
        const NETCFG_FINISH_CB finish = running()->finish;
        const int ret = finish(credentials, NETCFG_AP);  // also beside EZ
        if (ret != OPRT_OK) PR_ERR("Send Parsed rslt err:%d", ret);
        if (ret == OPRT_OK) PR_DEBUG("Send Parsed Result Success");
    });
}

int lan_ap_nw_cfg_start(NETCFG_FINISH_CB finish, uint32_t type) {
    if (!finish) {
        PR_ERR("finish_cb NULL");
        return OPRT_MALLOC_FAILED;
    }
    if (running()) return OPRT_OK;
    // Without it, UDP 6669 would take tokens from the cable, under a key that is no secret.
    TKL_WIRED_IP_S ip;
    if (const int ret = tal_wifi_get_ip(WIFI_IF_AP, ip); ret != OPRT_OK || ip.ip.empty()) {
        PR_NOTICE("get ip fail:%d", ret);
        return OPRT_NOT_FOUND;
    }
    auto ap = std::make_unique<Ap>(std::move(finish), ip.ip);
    int ret = ap->start();
    if (ret == OPRT_OK && type == NETCFG_AP_BESIDE_EZ) ret = ap->share_radio();
    if (ret == OPRT_OK) running() = std::move(ap);
    return ret;
}

}  // namespace

int ap_netcfg_register(uint8_t wifi_start_mode) {
    const uint32_t type = wifi_start_mode == WIFI_START_BOTH ? NETCFG_AP_BESIDE_EZ : NETCFG_AP;
    return netcfg_module_register(type, ap_netcfg_start, ap_netcfg_stop);
}

int ap_netcfg_start(NETCFG_FINISH_CB finish, uint32_t type) {
    PR_DEBUG("ap cfg start:%d", int(type));
    const int ret = lan_ap_nw_cfg_start(std::move(finish), type);
    if (ret != OPRT_OK) PR_NOTICE("lan_ap_nw_cfg_start err:%d", ret);
    return ret;
}

int ap_netcfg_stop(uint32_t type) {
    PR_DEBUG("ap cfg stop:%d", int(type));
    if (!running()) return OPRT_OK;
    running().reset();
    const int ret = tal_wifi_ap_stop();
    PR_DEBUG("wf_ap_stop:%d", ret);
    return OPRT_OK;
}
