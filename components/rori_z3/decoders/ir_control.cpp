/*
 * Reports learned infrared codes as raw DPs and tells the cloud which code form a device wants.
 * Codes are wrapped in JSON and go out at once through ty_dp_report. Forms are put in a list under
 * a mutex, and a timer posts save_next, which sends one of them per run and starts the timer again
 * until the list is empty.
 */
#include "rori_z3/decoders/ir_control.h"

#include <atomic>
#include <list>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/z3_work.h"
#include "runtime/listeners.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "smart_frame/dp_report.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr uint8_t DP_STUDY = 202;
constexpr size_t CODE_MAX_BYTES = 2047;
constexpr uint32_t TIMEOUT_S = 3;
constexpr const char* ir_issue_type[] = {"rori_code", "rori_code", "rori_fastlz", "ku_code",
                                         "feature_code"};

// The pause after each attempt, whether it succeeded or not.
constexpr int64_t NEXT_MS = 500;
// How soon to look again while the cloud can't be asked or no report is due.
constexpr int64_t OFFLINE_MS = 1000;
constexpr int64_t REFUSED_MS = 60'000;

struct IR_ATTR_REPORT_S {
    std::string dev_id;  // empty: the gateway
    uint8_t type_index;
    uint8_t version;
    // On the clock of plat_now_ms(); 0 makes a new report due at once.
    int64_t not_before_ms = 0;
};

void save_next();

struct STATE_S {
    std::atomic<uint8_t> failures = 0;
    // The callback merely posts save_next, so the timer itself never waits for the HTTP request.
    Z3Timer next{[] { (void)z3_cloud_post(save_next); }};  // that logs
    Listener<std::function<void(std::string_view dev_id)>> bad_length;

    std::mutex mtx;                       // guards everything below
    std::list<IR_ATTR_REPORT_S> reports;  // only save_next takes one out
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Sends the first report that is due. With an empty list it returns without starting the timer,
// and the next rori_svc_ir_attribute_report() starts it again.
void save_next() {
    STATE_S& st = state();
    const std::string own_id = get_gw_dev_id();
    const bool can_ask = get_gw_nw_stat() == NET_CLOUD && !own_id.empty();
    const int64_t now_ms = plat_now_ms();
    std::unique_lock lock(st.mtx);
    if (st.reports.empty()) return;
    const auto report = std::ranges::find_if(
        st.reports, [&](const IR_ATTR_REPORT_S& each) { return each.not_before_ms <= now_ms; });
    if (!can_ask || report == st.reports.end()) return st.next.start(OFFLINE_MS);
    // The request may take long, so others may queue meanwhile. `report` stays valid, because
    // adding to a std::list moves no element. It also stays in the list, so the same form told
    // again during the request is still seen as a duplicate.
    lock.unlock();

    const int ret = rori_ir_attribute_save(report->type_index, report->version,
                                           report->dev_id.empty() ? own_id : report->dev_id);
    lock.lock();
    // Counted from the answer, not from the start of the request. A refused report goes to the
    // end, so another one that is due gets its turn after 500 ms; if the refused one is alone, the
    // list is looked at each second until its minute is over.
    report->not_before_ms = plat_now_ms() + REFUSED_MS;
    if (ret == 0)
        st.reports.erase(report);
    else
        st.reports.splice(st.reports.end(), st.reports, report);
    st.next.start(NEXT_MS);
}

}  // namespace

int rori_ir_study_dp_report(std::string_view dev_id, std::string_view data) {
    const int ret =
        ty_dp_report({.type = T_RAW_REPT, .dev_id = dev_id, .raw_dpid = DP_STUDY, .raw_data = data},
                     {.wait = false, .timeout_s = TIMEOUT_S});
    if (ret != 0) PR_ERR("report study ir error:%d", ret);
    return ret;
}

int gw_svc_ir_study_report(std::string_view dev_id, std::span<const uint8_t> code) {
    // Without an id nothing is reported and the result is still 0.
    return dev_id.empty() ? 0 : rori_ir_study_code_report(dev_id, code);
}

// The code goes into the JSON without escaping, which works because base64 has no quotes or
// backslashes.
int rori_ir_study_code_report(std::string_view dev_id, std::span<const uint8_t> code) {
    if (!code.empty() && code.size() <= CODE_MAX_BYTES)
        return rori_ir_study_dp_report(
            dev_id, R"({"ver":"3","ir_feq":38000,"data":")" + uni_base64_encode(code) + "\"}");
    PR_ERR("study code len error:%d", int(code.size()));
    state().bad_length.tell(dev_id);
    (void)rori_ir_study_fail_report();  // logged
    return OPRT_COM_ERROR;
}

void rori_ir_study_reg_bad_length_cb(std::function<void(std::string_view dev_id)> tell) {
    state().bad_length.set(std::move(tell));
}

int rori_ir_study_fail_report() {
    // The last byte is a counter that goes from 255 back to 0, so two failures in a row differ in
    // their data.
    return rori_ir_study_dp_report({}, text_of(ByteWriter().fill(8).u8(state().failures++).view()));
}

int rori_svc_ir_attribute_report(uint8_t type_index, uint8_t version, std::string_view dev_id) {
    if (type_index >= std::size(ir_issue_type)) {
        PR_ERR("param is invalid.");
        return OPRT_INVALID_PARM;
    }
    const auto is_same = [&](const IR_ATTR_REPORT_S& each) {
        return each.dev_id == dev_id && each.type_index == type_index && each.version == version;
    };
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (std::ranges::any_of(st.reports, is_same)) return 0;
    st.reports.push_back({std::string(dev_id), type_index, version});
    // A running timer is left alone, so a new report doesn't cut short the pause after an attempt.
    if (!st.next.is_running()) st.next.start(0);
    return 0;
}

int rori_ir_attribute_save(uint8_t type_index, uint8_t version, std::string_view dev_id,
                           std::string_view more) {
    if (dev_id.empty() || type_index >= std::size(ir_issue_type)) {
        PR_ERR("INVALID_PARM !");
        return OPRT_INVALID_PARM;
    }
    // `value` is a JSON object that travels as a string inside `body`, so it is quoted a second
    // time there. Its closing brace is added only then, after `more` has had its chance to append
    // members.
    std::string value = R"({"ir_device_issue_type":)" + json_quoted(ir_issue_type[type_index]) +
                        R"(,"ir_device_issue_version":)" + json_quoted(std::to_string(version));
    if (!more.empty()) value.append(",").append(more);
    const std::string body =
        R"({"devId":)" + json_quoted(dev_id) + R"(,"value":)" + json_quoted(value + '}') + '}';
    PR_DEBUG("post data:%s", body.c_str());
    const int ret = rori_iot_httpc_gw_common_post("rori.device.infrared.attribute.batch.save",
                                                  "1.0", body, {}, nullptr);
    if (ret != 0)
        PR_ERR("http post err:%d", ret);
    else
        PR_DEBUG("RORI_IR_ATTRIBUTE_REPORT SUCC!!!");
    return ret;
}
