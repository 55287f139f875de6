#include "zigbee_svc/reliable/reports.h"

#include <deque>
#include <map>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "home_security/home_security.h"
#include "rori_z3/dp_record.h"
#include "rori_z3/frames/own_cluster.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/z3_work.h"
#include "runtime/event_bus.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/log_call.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_value.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_events.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/locks/rori_encrypt.h"

namespace {

constexpr size_t HEADER_BYTES = 7;
constexpr uint8_t FLAG_OWN_TIME = 1;
constexpr size_t REMEMBERED = 10;
constexpr size_t TRIED_MAX = 100;  // a door's events of some days without the cloud
constexpr uint32_t TIMEOUT_S = 3;
constexpr uint8_t DP_PASSWORD_RESULT = 39;
constexpr char KEY_PREFIX[] = "heard_";  // and the device's id

struct NAME_S {
    uint16_t seq = 0;
    uint32_t time = 0;  // 0 unless it is the device's own
    bool operator==(const NAME_S&) const = default;
};

// A report that has yet to arrive. Its parts are the raw DPs, then all others.
struct TRIED_S {
    NAME_S name;
    bool in_flight = false;
    std::vector<bool> arrived = {};
};

struct DEVICE_S {
    std::deque<NAME_S> recorded;  // oldest first, as the next two
    std::deque<TRIED_S> tried;
    std::deque<NAME_S> heard;  // rules have heard these, but the cloud has not; also on disk
};
using DEVICE_PTR = std::shared_ptr<DEVICE_S>;

struct STATE_S {
    STATE_S() { LOG_CALL(gw_thread_pool_temp_get(jobs)); }

    GW_THRD_TEMP_HDL jobs;
    std::mutex disk_mtx;  // keeps the writes in the order of the changes; taken before `mtx`
    std::mutex mtx;       // guards the devices, and what they hold
    std::map<std::string, DEVICE_PTR, std::less<>> devices;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

NAME_S name_of(std::span<const uint8_t> payload) {
    ByteReader in(payload);
    const uint16_t seq = in.be16();
    return {seq, in.u8() == FLAG_OWN_TIME ? in.be32() : 0};
}

// Other devices tell by such a report what still holds, as smoke does.
bool is_overtaken(const DEV_IF_S& dev, const NAME_S& name) {
    return rori_z3_uddd_category(dev.uddd) == Z3_CAT_LOCK &&
           home_security_mode_is_newer(dev.id, name.time);
}

// --- on its way to the cloud

int report_raw(const DEV_IF_S& dev, const Z3_DP_RECORD_S& raw) {
    if (raw.dpid == DP_PASSWORD_RESULT && rori_z3_uddd_is_encrypt(dev.uddd))
        return rori_lock_pwd_ack_req(dev.id, raw.dpid, raw.value);
    (void)rori_zigbee_lc_dp_raw_report(dev.id, raw.dpid, raw.value);  // always 0
    return dev_report_dp_raw_sync(dev.id, raw.dpid, raw.value, TIMEOUT_S, false);
}

// A repeat may come hours later, when the cloud is back: no rule may disarm the home then.
int report_objects(const DEV_IF_S& dev, std::vector<OBJ_DP_S> dps, uint32_t time, bool is_repeat) {
    for (OBJ_DP_S& dp : dps) dp.time_stamp = time;
    (void)rori_zigbee_lc_dp_obj_report(dev.id, dps);  // always 0
    SF_DP_REPT_S report = {.type = T_OBJ_SYNC_REPT, .dev_id = dev.id};
    report.dps = dps.data();
    report.cnt = uint32_t(dps.size());
    return ty_dp_report(report,
                        {.retransmit = false, .is_repeat = is_repeat, .timeout_s = TIMEOUT_S});
}

// Whether a repeat would change nothing.
bool is_settled(const DEV_IF_S& dev, int ret) {
    if (ret != 0) PR_ERR("report error ret:%d retry:%d", ret, 0);
    return ret == 0 || ret == DP_TYPE_MISMATCH || ret == DP_ENUM_RANGE ||
           (ret == OPRT_NOT_FOUND && get_dev_cntl(dev.id));
}

void rori_reliable_dp_rept(const DEV_IF_S& dev, std::span<const uint8_t> payload, bool is_repeat,
                           std::vector<bool>& arrived) {
    Z3_DP_FRAME_S dps;
    (void)rori_z3_dp_frame_decode(payload.subspan(HEADER_BYTES), dps);  // checked on arrival
    arrived.resize(dps.raws.size() + 1);
    for (size_t i = 0; i < dps.raws.size(); ++i)
        if (!arrived[i]) arrived[i] = is_settled(dev, report_raw(dev, dps.raws[i]));
    if (arrived.back()) return;
    const uint32_t time = name_of(payload).time;
    arrived.back() =
        dps.objects.empty() || is_settled(dev, report_objects(dev, dps.objects, time, is_repeat));
}

// --- what is remembered

std::string key_of(std::string_view dev_id) {
    return std::string(KEY_PREFIX).append(dev_id);
}

DEVICE_PTR device_of(STATE_S& st, std::string_view dev_id) {
    DEVICE_PTR& device = st.devices[std::string(dev_id)];
    if (device) return device;
    device = std::make_shared<DEVICE_S>();
    std::string names;
    (void)wd_common_read(key_of(dev_id), names);  // mostly there is none
    for (ByteReader in(names); in.left() > 0;) {
        const uint16_t seq = in.be16();
        device->heard.push_back({seq, in.be32()});
    }
    return device;
}

// A restarted gateway gets the waiting reports again, and its rules must not act again.
void remember_heard(const std::string& dev_id, DEVICE_S& device, const NAME_S& name, bool waits) {
    STATE_S& st = state();
    const std::lock_guard disk(st.disk_mtx);
    std::unique_lock lock(st.mtx);
    if (!st.devices.contains(dev_id) || waits == (std::ranges::count(device.heard, name) > 0))
        return;
    if (waits)
        device.heard.push_back(name);
    else
        std::erase(device.heard, name);
    if (device.heard.size() > TRIED_MAX) device.heard.pop_front();
    ByteWriter names;
    for (const NAME_S& heard : device.heard) names.be16(heard.seq).be32(heard.time);
    lock.unlock();
    const std::string key = key_of(dev_id);
    LOG_CALL(names.view().empty() ? wd_common_delete(key)
                                  : wd_common_write(key, text_of(names.view())));
}

void record(DEVICE_S& device, const NAME_S& name) {
    device.recorded.push_back(name);
    if (device.recorded.size() > REMEMBERED) device.recorded.pop_front();
}

enum ARRIVAL_E { ATTEMPT, IGNORE, ACKNOWLEDGE };

ARRIVAL_E arrive(DEVICE_S& device, const NAME_S& name, bool has_cloud, std::vector<bool>& arrived) {
    if (std::ranges::count(device.recorded, name)) return ACKNOWLEDGE;
    const auto tried = std::ranges::find(device.tried, name, &TRIED_S::name);
    if (tried != device.tried.end()) {
        if (tried->in_flight || !has_cloud) return IGNORE;
        tried->in_flight = true;
        arrived = tried->arrived;
        return ATTEMPT;
    }
    if (device.tried.size() >= TRIED_MAX) {
        const auto resting = std::ranges::find(device.tried, false, &TRIED_S::in_flight);
        if (resting == device.tried.end()) return IGNORE;
        device.tried.erase(resting);
    }
    device.tried.push_back({name, true});
    return ATTEMPT;
}

// Whether all of it has arrived.
bool end_attempt(const std::string& dev_id, DEVICE_S& device, const NAME_S& name,
                 const std::vector<bool>& arrived) {
    if (!arrived.empty())
        remember_heard(dev_id, device, name, std::ranges::count(arrived, false) > 0);
    const std::lock_guard lock(state().mtx);
    const auto tried = std::ranges::find(device.tried, name, &TRIED_S::name);
    if (arrived.empty() || std::ranges::count(arrived, false)) {
        *tried = {name, false, arrived};
        return false;
    }
    device.tried.erase(tried);
    record(device, name);
    return true;
}

int on_unbind(const void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const std::string& id = static_cast<const SUBDEV_EVENT_S*>(data)->id;
    const std::lock_guard disk(state().disk_mtx);
    std::unique_lock lock(state().mtx);
    state().devices.erase(id);
    lock.unlock();
    return wd_common_delete(key_of(id));
}

}  // namespace

void rori_reliable_reports_subscribe() {
    LOG_CALL(
        ty_subscribe_event(SUBDEV_EVT_UNBIND, "lock_reports", on_unbind, SUBSCRIBE_TYPE_NORMAL));
}

int rori_reliable_dp_rept_process(const TY_APS_FRAME_S& frame, const DEV_IF_S& dev) {
    const std::vector<uint8_t>& payload = frame.data;
    if (payload.size() < HEADER_BYTES || !rori_com_pro_frame_check(frame)) return OPRT_INVALID_PARM;
    Z3_DP_FRAME_S dps;
    if (const int ret = rori_z3_dp_frame_decode(std::span(payload).subspan(HEADER_BYTES), dps))
        return ret;

    const NAME_S name = name_of(payload);
    const bool has_cloud = get_gw_nw_stat() == NET_CLOUD;
    std::vector<bool> arrived;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const DEVICE_PTR device = device_of(st, dev.id);
    const ARRIVAL_E arrival = arrive(*device, name, has_cloud, arrived);
    const bool was_heard = std::ranges::count(device->heard, name) > 0;
    lock.unlock();

    if (arrival == IGNORE) return 0;
    PR_DEBUG("%s", arrival == ACKNOWLEDGE ? "record repeat" : "record not found");
    if (arrival == ACKNOWLEDGE)
        return z3_work_post([dev, payload] { LOG_CALL(rori_reliable_dp_rept_ack(dev, payload)); });
    const bool is_repeat = was_heard || is_overtaken(dev, name);
    const int ret = gw_thread_pool_temp_add(st.jobs, [=]() mutable {
        rori_reliable_dp_rept(dev, payload, is_repeat, arrived);
        if (end_attempt(dev.id, *device, name, arrived))
            LOG_CALL(rori_reliable_dp_rept_ack(dev, payload));
    });
    if (ret != 0) (void)end_attempt(dev.id, *device, name, arrived);
    return ret;
}

int gw_encrypt_rept_check(std::string_view dev_id, uint16_t seq, uint32_t time, REPT_MODE_E mode) {
    const std::lock_guard lock(state().mtx);
    const DEVICE_PTR device = device_of(state(), dev_id);
    const NAME_S name = {seq, time};
    if (mode == REPT_CHECK) return std::ranges::count(device->recorded, name) ? OPRT_COM_ERROR : 0;
    record(*device, name);
    return 0;
}

int rori_reliable_dp_rept_ack(const DEV_IF_S& dev, std::span<const uint8_t> header) {
    if (header.size() < HEADER_BYTES) return OPRT_INVALID_PARM;
    return gw_process_cmd(
        {.dev_id = dev.id,
         .cmd = RELIABLE_REPORT,
         .data = {header.begin(), header.begin() + HEADER_BYTES},
         .encrypt = rori_z3_uddd_is_encrypt(dev.uddd) ? LOCK_ENCRYPTED : LOCK_PLAIN,
         .priority = true,
         .keep_seq = true});
}
