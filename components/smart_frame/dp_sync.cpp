#include "smart_frame/dp_sync.h"

#include <algorithm>
#include <optional>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_shown.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/workq.h"
#include "smart_frame/dp_send.h"
#include "smart_frame/dp_value.h"
#include "svc_rori_cloud/needs.h"

namespace {

constexpr int64_t DELAY_MS = 2000;
constexpr int64_t PATIENCE_MS = 10000;  // requests put a sync off no longer
constexpr size_t TEXT_MAX = 300;        // of the values in one message
constexpr uint32_t TIMEOUT_S = 10;
constexpr uint8_t SKIPS_MAX = 3;

struct STATE_S {
    std::mutex mtx;
    std::shared_ptr<const SF_SUBDEV_OPS_S> ops;
    DELAYED_WORK_HANDLE work;
    std::optional<int64_t> asked_ms;  // the first request since the last sync
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Statistics and values that can't be read are no part of a device's state.
bool is_status(const DP_CNTL_S& dp) {
    const DP_DESC_S& desc = dp.dp_desc;
    return desc.mode != DP_MODE_WR && desc.type == T_OBJ && desc.stat == 0 && dp.pv_stat != PV_NONE;
}

bool needs_sync(DP_CNTL_S& dp) {
    if (!is_status(dp) || dp.pv_stat == PV_CONFIRMED) return false;
    return dp.pv_stat == PV_LOCAL || dp.sync_skip++ >= SKIPS_MAX;
}

bool has_news(DEV_CNTL_S& dev) {
    const std::lock_guard lock(dev.mtx);
    return std::ranges::any_of(
        dev.dps, [](const DP_CNTL_S& dp) { return is_status(dp) && dp.pv_stat == PV_LOCAL; });
}

// The values that the cloud lacks, marked as sent. Not complete when there are
// more than a message holds.
struct PACK_S {
    std::string dps;
    DP_SET ids;
    uint32_t serial = 0;
    bool is_complete = true;
};

PACK_S pack_news(DEV_CNTL_S& dev) {
    PACK_S pack;
    const std::lock_guard lock(dev.mtx);
    for (DP_CNTL_S& dp : dev.dps) {
        if (!needs_sync(dp)) continue;
        if (pack.dps.size() >= TEXT_MAX) {
            pack.is_complete = false;
            break;
        }
        if (!dp_add_current(dp, pack.dps)) continue;
        dp.short_rule.count = 0;
        dp.long_rule.count = 0;
        pack.ids.set(dp.dp_desc.id);
    }
    if (pack.dps.empty()) return pack;
    pack.dps += '}';
    pack.serial = sf_get_serial_no();
    dp_send_mark(dev, pack.ids, pack.serial);
    return pack;
}

void sync_device(DEV_CNTL_S& dev, std::string_view cid) {
    bool is_complete = true;
    {
        const std::lock_guard order(dev.send_mtx);
        if (get_dev_cntl(cid).get() != &dev) return;  // a new schema, which starts a sync
        const PACK_S pack = pack_news(dev);
        if (pack.dps.empty()) return;
        is_complete = pack.is_complete;
        const auto out = std::make_shared<DP_SEND_S>();
        out->msg = {pack.serial, add_devid_time_to_dpstr(cid, pack.dps, {}, "sync")};
        out->dev_id = cid;
        out->dps = pack.ids;
        out->timeout_s = TIMEOUT_S;
        (void)dp_send_publish(dev, out);  // a failure starts the next sync by itself
    }
    if (is_complete) return;
    PR_DEBUG("DP Msg Too Long");
    (void)sf_start_dp_sync();  // logs
}

// A new device's first values wait until the cloud knows the device.
void sync_subdevs(const SF_SUBDEV_OPS_S& ops) {
    std::vector<std::shared_ptr<DEV_CNTL_S>> devices;
    ops.traverse([&](const auto& dev) { devices.push_back(dev); });
    bool waits = false;
    for (const auto& dev : devices) {
        if (ops.is_bind(dev->id))
            sync_device(*dev, dev->id);
        else
            waits = waits || has_news(*dev);
    }
    if (waits) (void)sf_start_dp_sync();  // logs
}

void sync_all() {
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        st.asked_ms.reset();
    }
    const int stat = get_gw_nw_stat();
    if (stat != NET_CLOUD) {
        PR_DEBUG("NetWork Unavailable:%d", stat);
        (void)sf_start_dp_sync();  // logs
        return;
    }
    if (const auto gateway = get_gw_dev_cntl()) sync_device(*gateway, {});
    if (const auto ops = sf_get_subdev_ops()) sync_subdevs(*ops);
    PR_DEBUG("Sync Finish");
}

}  // namespace

int sf_reg_subdev_ops(const SF_SUBDEV_OPS_S& ops) {
    if (!ops.traverse || !ops.is_online || !ops.retry_interval_ms || !ops.is_bind || !ops.appliance)
        return OPRT_INVALID_PARM;
    std::shared_ptr<const SF_SUBDEV_OPS_S> copy = std::make_shared<SF_SUBDEV_OPS_S>(ops);
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.ops.swap(copy);
    return 0;
}

std::shared_ptr<const SF_SUBDEV_OPS_S> sf_get_subdev_ops() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.ops;
}

int sf_start_dp_sync() {
    if (!get_mqc_conn_stat()) return 0;
    const int64_t now = plat_now_ms();
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const DELAYED_WORK_HANDLE work = st.work;
    if (!st.asked_ms) st.asked_ms = now;
    const int64_t left_ms = *st.asked_ms + PATIENCE_MS - now;
    lock.unlock();
    const int ret =
        tal_workq_start_delayed(work, std::clamp<int64_t>(left_ms, 1, DELAY_MS), TIMER_ONCE);
    if (ret != 0) PR_ERR("start dp sync err:%d", ret);
    return ret;
}

bool dp_add_current(const DP_CNTL_S& dp, std::string& dps) {
    dps += dps.empty() ? '{' : ',';
    if (dp_print_member(*dp.schema, dp.prop, DP_PRINT_SYNC, dps) == 0) return true;
    dps.pop_back();
    return false;
}

std::string sf_pack_local_obj_data(DEV_CNTL_S& dev) {
    std::string dps;
    {
        const std::lock_guard lock(dev.mtx);
        for (const DP_CNTL_S& dp : dev.dps)
            if (is_status(dp)) (void)dp_add_current(dp, dps);  // one without a text is left out
    }
    if (dps.empty()) {
        PR_DEBUG("Nothing To Pack");
        return {};
    }
    dps += '}';
    std::string text = add_devid_time_to_dpstr(dev.id, dps);
    PR_DEBUG("final pack:%s", json_shown(text).c_str());
    return text;
}

int dp_sync_init() {
    DELAYED_WORK_HANDLE work;
    const int ret = tal_workq_init_delayed(WORKQ_HIGHPRI, sync_all, work);
    if (ret != 0) return ret;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.work = std::move(work);
    return 0;
}
