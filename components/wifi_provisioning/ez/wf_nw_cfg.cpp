#include "wifi_provisioning/ez/wf_nw_cfg.h"

#include <algorithm>
#include <memory>
#include <set>
#include <utility>

#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/queue_timer.h"
#include "runtime/tal_log.h"
#include "wifi_provisioning/ez/ez_mc.h"
#include "wifi_provisioning/ez/tlink_bc.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/modes/air_frame.h"
#include "wifi_provisioning/modes/frame_sniffer.h"
#include "wifi_provisioning/modes/frame_transporter.h"

namespace {

constexpr int64_t TIMEOUT_MS = 30'000;
constexpr size_t LEARNT_MAX = 64;
constexpr size_t HOPS_BETWEEN_FILTERS = 35;  // about 4 s
constexpr uint8_t MIMO_SUMMARY = 0xFF;       // in place of a frame's first byte
constexpr size_t BEACON_FIXED_BYTES = 12;
constexpr uint8_t TO_DS = 1;
constexpr uint8_t FROM_DS = 2;

struct ROUTER_S {
    WIFI_MAC bssid{};
    uint8_t channel = 0;
    size_t visits = 0;  // of its channel
};

struct LOCK_S {
    uint8_t channel = 0;
    std::optional<EZ_SENDER_S> sender;
    std::array<std::optional<uint16_t>, 2> last_sequence;  // by direction
};

void post_finish(const WIFI_CREDENTIALS_S& credentials);

class Ez final {
public:
    Ez(NETCFG_FINISH_CB on_finish, uint32_t id) : finish(std::move(on_finish)), type(id) {
        std::set<uint8_t> channels;
        for (const WIFI_AP_S& ap : transporter_.get_ap_list()) {
            scanned_.push_back({ap.bssid, ap.channel});
            if (wifi_is_channel(ap.channel)) channels.insert(ap.channel);
        }
        if (!channels.empty()) visits_between_filters_ = HOPS_BETWEEN_FILTERS / channels.size();
        // Neither fails: there is one of these at a time.
        (void)transporter_.reg(type, {{}, [this](uint8_t channel) { return on_hop(channel); }, {}});
        (void)sniffer_.reg(type, {[this](const WIFI_SNIFFED_S& frame) { on_frame(frame); }});
    }

    ~Ez() {
        sniffer_.stop();
        sniffer_.unreg(type);
        (void)transporter_.stop();  // it may have been stopped before
        (void)transporter_.unreg(type);
    }

    int start_from_nothing() {
        lock_.reset();
        learnt_.clear();
        const auto lock = [this](auto... arguments) { on_lock(arguments...); };
        broadcast_.emplace(EZ_DECODER_CBS_S{lock, post_finish, type});
        multicast_.emplace(EZ_DECODER_CBS_S{lock, post_finish, type},
                           wifi_setting("mc_key", "k2v8m4q7w1x5z9r3"));
        if (tal_wifi_get_mac(WIFI_IF_STATION, filter_source_) != OPRT_OK) return OPRT_COM_ERROR;
        for (const size_t i : {4, 5}) filter_source_[i] += 8;
        sniffer_.start(type);
        (void)transporter_.start(type);  // refused once a phone has come to the access point
        return OPRT_OK;
    }

    const NETCFG_FINISH_CB finish;
    const uint32_t type;

private:
    // --- frames

    void on_frame(const WIFI_SNIFFED_S& frame) {
        ByteReader in(frame.bytes);
        if (ByteReader(in).u8() == MIMO_SUMMARY) return on_summary(in);
        const AIR_HEAD_S head = air_read_head(in);
        if (!in.ok()) return;
        if (head.type == AIR_BEACON) return on_beacon(head.address3, in);
        const int way = head.flags & (TO_DS | FROM_DS);
        if (!(head.type & AIR_DATA_BIT) || (way != TO_DS && way != FROM_DS)) return;

        const bool from_ds = way == FROM_DS;
        const WIFI_MAC& to = from_ds ? head.address1 : head.address3;
        const EZ_SENDER_S sender = from_ds ? EZ_SENDER_S{head.address3, head.address2}
                                           : EZ_SENDER_S{head.address2, head.address1};
        if (lock_ && lock_->sender && lock_->sender->source != sender.source) return;
        const uint8_t channel = lock_ ? lock_->channel : frame.channel;
        if (to[0] == 0x01 && to[1] == 0x00 && to[2] == 0x5E)
            (void)multicast_->ez_mc_parse(to, sender, channel);  // its progress doesn't count
        else if (to == AIR_EVERYBODY && is_new(from_ds, head.sequence))
            note(broadcast_->tlk_bc_parse(sender, uint16_t(frame.bytes.size()), channel, from_ds));
    }

    // A radio repeats a frame that was not acknowledged, under the same number.
    bool is_new(bool from_ds, uint16_t sequence) {
        if (!lock_) return true;
        std::optional<uint16_t>& last = lock_->last_sequence[from_ds];
        if (last && !((*last - sequence) & 0x800)) return false;
        last = sequence;
        return true;
    }

    void on_summary(ByteReader& in) {
        MIMO_SUMMARY_S summary;
        in.skip(1);
        summary.rssi = in.i8();
        in.skip(7);
        summary.length = in.le16();
        summary.channel = in.u8();
        summary.type = in.u8();
        if (!in.ok()) return;
        if (lock_ && lock_->channel != summary.channel) {
            PR_DEBUG("Channel is not match %d %d!!!", summary.channel, lock_->channel);
            return;
        }
        note(broadcast_->mimo_tlk_bc_parse(summary));
    }

    void on_beacon(const WIFI_MAC& bssid, ByteReader& in) {
        if (lock_) return;
        in.skip(BEACON_FIXED_BYTES);
        (void)air_read_ssid(in);
        (void)air_read_element(in, AIR_RATES);
        const uint8_t channel = ByteReader(air_read_element(in, AIR_CHANNEL)).u8();
        if (!in.ok()) return;
        if (!wifi_is_channel(channel))
            PR_DEBUG("channel err:%d", channel);
        else if (ROUTER_S* known = find_router(bssid))
            known->channel = channel;
        else if (learnt_.size() < LEARNT_MAX)
            learnt_.push_back({bssid, channel});
    }

    ROUTER_S* find_router(const WIFI_MAC& bssid) {
        for (auto* routers : {&scanned_, &learnt_}) {
            const auto found = std::ranges::find(*routers, bssid, &ROUTER_S::bssid);
            if (found != routers->end()) return &*found;
        }
        return nullptr;
    }

    // --- the lock

    void on_lock(EZ_ENCODING_E encoding, const std::optional<EZ_SENDER_S>& sender,
                 uint8_t channel) {
        PR_DEBUG("lock channel cb %d channel:%d", encoding, channel);
        note(OPRT_EZ_IN_PROGRESS);              // first: also a lock that fails must end
        (void)transporter_.lock_channel(true);  // refused when it doesn't hop anyway
        lock_ = {sender ? channel_of(sender->bssid, channel) : channel, sender, {}};
        if (tal_wifi_set_channel(lock_->channel) != OPRT_OK) PR_ERR("set_cur_channel err");
    }

    // A frame is heard beside its channel too; the router's own word counts.
    uint8_t channel_of(const WIFI_MAC& bssid, uint8_t heard_on) {
        PR_DEBUG("lock BSSID %02X-%02X-%02X-%02X-%02X-%02X", bssid[0], bssid[1], bssid[2], bssid[3],
                 bssid[4], bssid[5]);
        const ROUTER_S* router = find_router(bssid);
        if (!router || !wifi_is_channel(router->channel)) return heard_on;
        if (router->channel != heard_on)
            PR_DEBUG("BSSID In Param Reset channel:%d", router->channel);
        PR_DEBUG("current channel:%d", router->channel);
        return router->channel;
    }

    void note(int decoder_result) {
        if (decoder_result == OPRT_EZ_IN_PROGRESS) timeout_.start(plat_peer_ms(TIMEOUT_MS));
    }

    void on_timeout() {
        PR_NOTICE("wifi network config timeout, try again");
        (void)transporter_.lock_channel(false);  // as above
        if (const int ret = start_from_nothing(); ret != OPRT_OK)
            PR_ERR("__wf_nw_cfg_init err:%d", ret);
    }

    // --- filter frames

    int on_hop(uint8_t channel) {
        if (lock_ && lock_->sender) send_filter_auth(lock_->sender->bssid);
        if (lock_ || visits_between_filters_ == 0) return OPRT_OK;
        for (ROUTER_S& router : scanned_)
            if (router.channel == channel && router.visits++ % visits_between_filters_ == 0)
                send_filter_auth(router.bssid);
        return OPRT_OK;
    }

    void send_filter_auth(const WIFI_MAC& bssid) const {
        if (air_is_own_kind(bssid)) return;
        if (tal_wifi_send_mgnt(air_filter_frame(bssid, filter_source_)) != OPRT_OK)
            PR_ERR("hwl_send_mgnt err");
    }

    WIFI_NETCFG_FRAME_SNIFFER_S& sniffer_ = *wifi_netcfg_frame_sniffer_get();
    WIFI_NETCFG_FRAME_TRANSPORTER_S& transporter_ = *wifi_netcfg_frame_transporter_get();
    std::vector<ROUTER_S> scanned_;
    std::vector<ROUTER_S> learnt_;  // from beacons
    size_t visits_between_filters_ = 0;
    WIFI_MAC filter_source_{};
    std::optional<LOCK_S> lock_;
    std::optional<TlinkBc> broadcast_;
    std::optional<EzMc> multicast_;
    QueueTimer timeout_{wifi_queue().handle(), [this] { on_timeout(); }};
};

// Never destroyed: the queue may still use it while the process exits.
std::unique_ptr<Ez>& running() {
    static auto* ez = new std::unique_ptr<Ez>;
    return *ez;
}

// Posted, for the finish destroys the decoder that calls. After a refusal the
// time-out makes room for the next phone.
void post_finish(const WIFI_CREDENTIALS_S& credentials) {
    (void)wifi_post([credentials] {
        if (!running()) return;
        const NETCFG_FINISH_CB finish = running()->finish;
        LOG_CALL(finish(credentials, running()->type));
    });
}

}  // namespace

int wf_nw_cfg_register(uint8_t wifi_start_mode) {
    const uint32_t type = wifi_start_mode == WIFI_START_BOTH ? NETCFG_EZ_BESIDE_AP : NETCFG_EZ;
    const int ret = netcfg_module_register(type, wf_nw_cfg_smart_start, wf_nw_cfg_smart_stop);
    if (ret != OPRT_OK) PR_ERR("netcfg module regist fail:%d", ret);
    return ret;
}

int wf_nw_cfg_smart_start(NETCFG_FINISH_CB finish, uint32_t type) {
    PR_DEBUG("smart cfg start type:%d", int(type));
    if (!finish || !wifi_netcfg_frame_sniffer_get()) return OPRT_INVALID_PARM;
    if (running()) return OPRT_OK;
    auto ez = std::make_unique<Ez>(std::move(finish), type);
    const int ret = ez->start_from_nothing();
    if (ret == OPRT_OK) running() = std::move(ez);
    return ret;
}

int wf_nw_cfg_smart_stop(uint32_t type) {
    PR_DEBUG("smart cfg stop type:%d", int(type));
    if (!running()) PR_DEBUG("wf_nw_cfg NULL");
    running().reset();
    return OPRT_OK;
}
