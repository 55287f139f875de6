#include "smart_frame/dp_send.h"

#include "runtime/json_shown.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_rate.h"
#include "smart_frame/dp_sync.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t SPARE_MS = 2000;  // for an end that comes a little late

std::atomic<SF_LOCAL_CHANNEL_CB> local_channel = nullptr;

// The device may have been removed, or have got a new record, meanwhile.
void finish(const DP_SEND_S& out, int result) {
    const auto dev = get_dev_cntl(out.dev_id);
    if (dev) dp_send_settle(*dev, out, result);
}

void on_end(DP_SEND_S& out, int result) {
    if (result == 0)
        PR_DEBUG("msg_data:%s, mqtt async dp cb:%d", json_shown(out.msg.text).c_str(), result);
    else
        PR_WARN("mqtt async dp cb %d", result);
    finish(out, result);
    if (!out.done) return;
    out.result = result;
    (void)rori_hal_semaphore_post(out.done);  // fails only without a semaphore
}

}  // namespace

void sf_set_local_channel(SF_LOCAL_CHANNEL_CB take) {
    local_channel = take;
}

SF_LOCAL_CHANNEL_CB sf_get_local_channel() {
    return local_channel;
}

void dp_send_mark(DEV_CNTL_S& dev, const DP_SET& dps, uint32_t serial) {
    for (DP_CNTL_S& dp : dev.dps) {
        if (!dps[dp.dp_desc.id]) continue;
        dp.pv_stat = PV_SENT;
        dp.sync_skip = 0;
        dp.rept_serial = serial;
    }
}

int dp_send_publish(DEV_CNTL_S& dev, const std::shared_ptr<DP_SEND_S>& out) {
    const int ret = mqc_dp_report_async(out->msg.serial, out->msg.text, out->timeout_s,
                                        [out](int result) { on_end(*out, result); });
    if (ret == 0) return 0;
    PR_ERR("mqtt async send err:%d", ret);
    dp_send_settle(dev, *out, ret);
    return ret;
}

void dp_send_settle(DEV_CNTL_S& dev, const DP_SEND_S& out, int result) {
    const uint32_t posix = uni_time_get_posix();
    const DP_PV_STAT_E next = result == 0 ? PV_CONFIRMED : out.retransmit ? PV_LOCAL : PV_NONE;
    {
        const std::lock_guard lock(dev.mtx);
        for (DP_CNTL_S& dp : dev.dps) {
            if (!out.dps[dp.dp_desc.id]) continue;
            if (result == 0) dp_rate_count(dp, posix);
            if (dp.pv_stat != PV_SENT || dp.rept_serial != out.msg.serial) continue;
            dp.pv_stat = next;
            dp.sync_skip = 0;
        }
    }
    if (result == 0) dp_rate_count_all(uint32_t(out.dps.count()), posix);
    if (result != 0 && !out.is_raw) (void)sf_start_dp_sync();  // logs; the next connect syncs too
}

int dp_send_wait(const DP_SEND_S& out) {
    const auto timeout_ms = uint32_t(plat_peer_ms(int64_t{out.timeout_s} * 1000) + SPARE_MS);
    const int ret = rori_hal_semaphore_wait(out.done, timeout_ms);
    if (ret == 0) return out.result;
    finish(out, ret);
    return ret;
}
