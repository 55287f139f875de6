#include "rori_z3/frames/online.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>

#include "gw_cntl/dev_if.h"
#include "rori_z3/basic_commands.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/frames/entry.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/ids.h"
#include "rori_z3/join/join.h"
#include "rori_z3/join/rounds.h"
#include "rori_z3/models/identify.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/z3_work.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_reliable.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr int64_t PAUSE_MS = 1000;
constexpr int64_t RUSH_PAUSE_MS = 3000;
constexpr uint64_t RUSH_AFTER = 10;  // queries in all
constexpr uint64_t RUSH_ABOVE = 5;   // new ones since the last
constexpr int64_t HEARTBEAT_LOG_MS = 300'000;

void ask_next();

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::deque<std::string> waiting;
    bool is_busy = false;  // with a query or the pause behind it
    uint64_t queued = 0;
    uint64_t queued_at_last_query = 0;
    std::optional<int64_t> logged_ms;
    Z3Timer turn{ask_next};  // has its own lock
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the queries

std::optional<std::string> take_next() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.is_busy = !st.waiting.empty();
    if (!st.is_busy) return std::nullopt;
    std::string id = std::move(st.waiting.front());
    st.waiting.pop_front();
    return id;
}

bool is_rush() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const uint64_t fresh = st.queued - std::exchange(st.queued_at_last_query, st.queued);
    return st.queued > RUSH_AFTER && fresh > RUSH_ABOVE;
}

void ask_next() {
    while (const auto id = take_next()) {
        if (rori_z3_dev_power_on_query(*id) == OPRT_NOT_FOUND) continue;
        const bool rush = is_rush();
        if (rush) PR_DEBUG("Dev 3s power on query status.");
        state().turn.start(rush ? RUSH_PAUSE_MS : PAUSE_MS);
        return;
    }
}

// --- a sign of life

void store_version(const std::string& id, const std::string& version) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev || dev->sw_ver == version) return;
    PR_DEBUG("dev:%s, old ver: %s, new ver:%s.", id.c_str(), dev->sw_ver.c_str(), version.c_str());
    if (const int ret = rori_iot_gw_subdev_update_versions(id, version, dev->parts(), false))
        PR_ERR("dev:%s, ver update error: %d.", id.c_str(), ret);

    // The read's answer tells the version again: were it not stored, that would never end.
    const DEV_IF_PTR stored = rori_iot_get_dev_if(id);
    if (!stored || stored->sw_ver != version) return;
    if (const auto& hook = rori_reliable_trd_get_ops().version) hook(id, version);
    (void)rori_z3_basic_attr_read(id, stored->uddd);  // logged
}

void notice_version(const DEV_IF_S& dev, uint8_t app_version) {
    std::string version = rori_z3_dev_ver_str(dev.uddd, app_version, {});
    if (version == dev.sw_ver) return;
    (void)z3_work_post([id = dev.id, version] { store_version(id, version); });  // logged
}

// One line in five minutes, for all devices together.
bool is_time_to_log() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const int64_t now = plat_now_ms();
    if (st.logged_ms && now - *st.logged_ms <= HEARTBEAT_LOG_MS) return false;
    st.logged_ms = now;
    return true;
}

}  // namespace

void rori_z3_dev_online_fresh_handle(const TY_APS_FRAME_S& frame, bool need_sync) {
    const std::string id = zb_eui64_text(frame.eui64);
    const bool has_version = frame.cmdId == Z3_CMD_ID_VALUE;
    (void)rori_zigbee_lc_dev_online_notify(  // always 0
        id, has_version ? rori_z3_ver_text(frame.sendMode) : "");
    if (!rori_z3_dev_del_unknown(id, false, false)) {
        PR_WARN("Join permit status is FALSE or gw is initing, so don't handle.");
        return;
    }
    if (rori_z3_user_dev_find(id)) {
        PR_DEBUG("user device: %s, need_sync: %d", id.c_str(), need_sync);
        return;
    }
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) return;

    uint16_t parent = 0;
    (void)subdev_link_update(id, [&](SUBDEV_LINK_S& link) {  // it may be gone by now
        link.lqi = frame.lastHopLqi;
        parent = link.parent_node_id;
    });
    PR_TRACE("Online fresh lastHopLqi:%d,fNodeID:%d,needSync:%d", frame.lastHopLqi, parent,
             need_sync);
    if (has_version && rori_z3_uddd_bit25(dev->uddd)) notice_version(*dev, frame.sendMode);
    if (is_time_to_log()) PR_DEBUG("Dev:%s fresh heatbeat.", id.c_str());
    // One with a battery has only found the network again, and still wants its commands.
    if (!rori_z3_uddd_is_sleepy(dev->uddd)) {
        if (need_sync && frame.restarted) dp_reliable_restarted(id);
        if (frame.routeRefresh) dp_reliable_powered(id);  // the host asks for routes only then
    }
    rori_z3_dev_heard(id);
    const bool has_missed_query = rori_z3_query_found(id);
    if (has_missed_query || frame.routeRefresh || rori_z3_uddd_kind(dev->uddd) == Z3_KIND_ZLL)
        rori_z3_dev_heart_query_add(id);
}

void rori_z3_dev_heart_query_add(std::string_view dev_id) {
    const std::string id(dev_id);
    PR_DEBUG("Dev:%s will heart.", id.c_str());
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (std::ranges::count(st.waiting, id)) return;
    st.waiting.push_back(id);
    ++st.queued;
    const bool was_busy = std::exchange(st.is_busy, true);
    lock.unlock();
    if (!was_busy) st.turn.start(0);
}

int rori_z3_dev_power_on_query(std::string_view dev_id) {
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    if (!dev) return OPRT_NOT_FOUND;
    PR_DEBUG("Dev %s power on query status.", dev->id.c_str());
    return rori_z3_query_state(*dev);
}

int rori_z3_basic_attr_read(std::string_view dev_id, uint32_t uddd) {
    const std::optional<EUI64> eui64 = rori_z3_eui64_of(dev_id);
    if (!eui64) return OPRT_INVALID_PARM;
    return rori_z3_read_attrs(
        Z3_CLUSTER_BASIC, Z3_ENDPOINT_ALL, {0x0004, 0x0000, 0x0001, 0x0005, 0x0007, 0xFFFE},
        {.eui64 = *eui64, .profileId = Z3_PROFILE_HA, .noApsRetry = rori_z3_uddd_is_sleepy(uddd)});
}
