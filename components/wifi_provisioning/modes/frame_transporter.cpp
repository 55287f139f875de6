#include "wifi_provisioning/modes/frame_transporter.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "wifi_provisioning/link/tal_wifi.h"
#include "wifi_provisioning/link/wifi_state.h"

namespace {

using Transporter = WIFI_NETCFG_FRAME_TRANSPORTER_S;

constexpr int64_t HOP_MS = 110;
constexpr int64_t DWELL_MS = 60;

// Never destroyed: the queue may still use it while the process exits.
std::optional<Transporter>& transporter() {
    static auto* instance = new std::optional<Transporter>;
    return *instance;
}

bool is_valid(const WIFI_AP_S& ap, size_t index) {
    const WIFI_MAC& b = ap.bssid;
    if (!wifi_is_channel(ap.channel) || b == WIFI_MAC{}) {
        PR_DEBUG("index:%d invaild param, channel:%d, bssid:%02x-%02x-%02x-%02x-%02x-%02x",
                 int(index), ap.channel, b[0], b[1], b[2], b[3], b[4], b[5]);
        return false;
    }
    PR_DEBUG("channel:%02d bssid:%02x-%02x-%02x-%02x-%02x-%02x rssi:%3d ssid:%s", ap.channel, b[0],
             b[1], b[2], b[3], b[4], b[5], ap.rssi, uni_printable(ap.ssid).c_str());
    return true;
}

}  // namespace

Transporter::WIFI_NETCFG_FRAME_TRANSPORTER_S()
    : hop_timer_(wifi_queue().handle(), [this] { hop(); }),
      dwell_timer_(wifi_queue().handle(), [this] { dwell(); }) {
    choose_channels();
}

int Transporter::reg(uint32_t type, WIFI_NETCFG_TRANSPORTER_REG_S user) {
    PR_DEBUG("----netcfgType:0x%x", unsigned(type));
    if (std::ranges::find(nodes_, type, &NODE_S::type) != nodes_.end()) return OPRT_INVALID_PARM;
    nodes_.insert(nodes_.begin(), {type, std::move(user)});
    return OPRT_OK;
}

int Transporter::unreg(uint32_t type) {
    const auto is_it = [&](const NODE_S& node) { return node.type == type; };
    return std::erase_if(nodes_, is_it) ? OPRT_OK : OPRT_INVALID_PARM;
}

int Transporter::start(uint32_t type) {
    if (!is_hopping()) return OPRT_NOT_HOPPING;
    PR_DEBUG("----start netcfgType:0x%x", unsigned(type));
    const auto node = std::ranges::find(nodes_, type, &NODE_S::type);
    if (node == nodes_.end()) return OPRT_INVALID_PARM;
    node->is_started = true;
    return OPRT_OK;
}

int Transporter::lock_channel(bool is_locked) {
    PR_DEBUG("----lock channel");
    if (!is_hopping()) return OPRT_NOT_HOPPING;
    is_locked_ = is_locked;
    dwell_timer_.stop();
    return OPRT_OK;
}

int Transporter::stop() {
    if (!is_hopping()) return OPRT_NOT_HOPPING;
    PR_DEBUG("----stop netcfgType");
    for (NODE_S& node : nodes_) node.is_started = false;
    hop_timer_.stop();
    dwell_timer_.stop();
    return OPRT_OK;
}

bool Transporter::is_started(uint32_t type) const {
    const auto node = std::ranges::find(nodes_, type, &NODE_S::type);
    return node != nodes_.end() && node->is_started;
}

void Transporter::start_transporter() {
    PR_DEBUG("----start transporter");
    for (NODE_S& node : nodes_) node.is_started = true;
    hop_timer_.repeat(HOP_MS);
}

int Transporter::scan_and_hop() {
    if (const int ret = wf_wk_mode_set(WIFI_MODE_STATION); ret != OPRT_OK) return ret;
    if (tal_wifi_scan_all(scan_) != OPRT_OK) scan_.clear();
    PR_DEBUG("sta search all ap and num: %d", int(scan_.size()));
    choose_channels();
    index_ = 0;
    is_locked_ = false;
    hop_timer_.repeat(HOP_MS);
    return OPRT_OK;
}

bool Transporter::is_hopping() const {
    if (!hop_timer_.is_running()) PR_DEBUG("timer is not run,wait");
    return hop_timer_.is_running();
}

void Transporter::choose_channels() {
    channels_.clear();
    for (size_t i = 0; i < scan_.size(); i++)
        if (is_valid(scan_[i], i) && std::ranges::count(channels_, scan_[i].channel) == 0)
            channels_.push_back(scan_[i].channel);
    if (!channels_.empty()) return;
    for (uint8_t channel = 1; channel <= WIFI_CHANNEL_MAX; channel++) channels_.push_back(channel);
}

void Transporter::hop() {
    const auto waiting = std::ranges::find(nodes_, false, &NODE_S::is_started);
    if (waiting != nodes_.end()) PR_DEBUG("netcfg[0x%x] NOT started", unsigned(waiting->type));
    if (waiting != nodes_.end() || nodes_.empty()) return;

    uint8_t channel = 0;
    if (!is_locked_) {
        index_ = (index_ + 1) % channels_.size();
        channel = channels_[index_];
        if (const int ret = tal_wifi_set_channel(channel); ret != OPRT_OK) {
            PR_ERR("wf_set_chan[%d] err:%d", channel, ret);
            return;
        }
        dwell_timer_.start(DWELL_MS);
    }
    for (const NODE_S& node : nodes_) {
        if (node.user.chan_cb) LOG_CALL(node.user.chan_cb(channel));
        if (node.user.chan_cb2) LOG_CALL(node.user.chan_cb2(channel));
    }
}

void Transporter::dwell() const {
    for (const NODE_S& node : nodes_)
        if (node.is_started && node.user.dwell_cb) LOG_CALL(node.user.dwell_cb());
}

void wifi_netcfg_frame_transporter_init() {
    if (!transporter()) transporter().emplace();
}

void wifi_netcfg_frame_transporter_destroy() {
    PR_DEBUG("----destroy Transporter,session:%p",
             static_cast<void*>(wifi_netcfg_frame_transporter_get()));
    transporter().reset();
}

Transporter* wifi_netcfg_frame_transporter_get() {
    return transporter() ? &*transporter() : nullptr;
}

int wifi_netcfg_transporter_scan_start() {
    return transporter() ? transporter()->scan_and_hop() : OPRT_INVALID_PARM;
}
