#include "infrared/ir_control_dp.h"

#include <algorithm>
#include <charconv>
#include <mutex>
#include <utility>

#include "infrared/ir_send_forms.h"
#include "infrared/rf_control.h"
#include "runtime/bytes.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_report.h"

namespace {

constexpr int ANY_VERSION = -1;

struct CALLBACKS_S {
    IR_CONTROL_CBS_S control;
    IR_TIMECODE_CBS_S timecode;
};

struct STATE_S {
    std::mutex hook_mtx;  // held while the hook is installed; guards the flag
    bool is_hooked = false;

    std::mutex mtx;  // guards the callbacks
    CALLBACKS_S cbs;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

CALLBACKS_S callbacks() {
    const std::lock_guard lock(state().mtx);
    return state().cbs;
}

int invalid() {
    PR_ERR("invalid parm");
    return OPRT_INVALID_PARM;
}

template <class CALLBACK, class... ARGS>
int tell(const CALLBACK& callback, const ARGS&... args) {
    if (callback) callback(args...);
    return OPRT_OK;
}

// --- what "control" can say

template <IR_STUDY_E MODE>
int study_by_blaster(const cJSON* command) {
    PR_DEBUG("study_ctl_cb mode:%d", MODE);
    return tell(callbacks().control.study_ctl_cb, MODE,
                IR_DEV_PAIR_S{json_string(command, "devid"), json_string(command, "vir_devid")});
}

template <IR_STUDY_E MODE>
int study_here(const cJSON*) {
    return tell(callbacks().timecode.study_state_cb, MODE);
}

int send_by_blaster(const cJSON* command) {
    std::vector<TY_IR_SEND_KEY_S> keys;
    if (const int ret = ir_send_read_codes(command, keys)) return ret;
    return tell(callbacks().control.send_cb, keys,
                IR_DEV_PAIR_S{json_string(command, "devid"), json_string(command, "v_devid")});
}

int send_texts(const cJSON* command) {
    std::vector<TY_IR_TIMECODE_S> keys;
    if (const int ret = ir_send_read_texts(command, keys)) return ret;
    return tell(callbacks().timecode.send_cb, keys);
}

int send_by_rule(const cJSON* command) {
    std::vector<TY_IR_TIMECODE_S> keys;
    if (const int ret = ir_send_read_rule(command, keys)) return ret;
    return tell(callbacks().timecode.send_rule_cb, keys, json_text(command));
}

int download_library(const cJSON* command) {
    const CALLBACKS_S cbs = callbacks();
    const IR_LIB_DOWNLOAD_CB& first = cbs.control.lib_download_cb;
    return tell(first ? first : cbs.timecode.lib_download_cb, json_text(command));
}

constexpr struct CONTROL_S {
    int version;
    std::string_view control;
    int (*run)(const cJSON* command);
} CONTROLS[] = {
    {0, "study", study_here<IR_STUDY_START>},
    {0, "study_exit", study_here<IR_STUDY_EXIT>},
    {0, "send_ir", send_texts},
    {3, "study", study_by_blaster<IR_STUDY_START>},
    {3, "study_exit", study_by_blaster<IR_STUDY_EXIT>},
    {3, "send_ir", send_by_blaster},
    {4, "send_ir", send_by_rule},
    {ANY_VERSION, "irlib_download", download_library},
};

int version_of(const cJSON* command) {
    const std::string text = json_string(command, "ver");
    int version = 0;
    std::from_chars(text.data(), text.data() + text.size(), version);
    PR_DEBUG("ir data ver is %s", uni_printable(text).c_str());
    if (version != 0 && version != 3 && version != 4) PR_ERR("Illegal ir version:%d!", version);
    return version;
}

int process(const cJSON* value) {
    if (!cJSON_IsString(value)) return invalid();
    const JSON_PTR command(cJSON_Parse(value->valuestring));
    if (!cJSON_IsObject(command.get())) {
        PR_ERR("json parse fails %s", uni_printable(value->valuestring).c_str());
        return OPRT_BAD_JSON;
    }
    if (cJSON_HasObjectItem(command.get(), "rf_type")) return rf_control_process(command.get());

    const std::string control = json_string(command.get(), "control");
    if (control.empty()) {
        PR_ERR("not found control");
        return OPRT_BAD_JSON;
    }
    const int version = version_of(command.get());
    PR_DEBUG("control_obj:%s", uni_printable(control).c_str());
    for (const CONTROL_S& row : CONTROLS)
        if (row.control == control && (row.version == version || row.version == ANY_VERSION))
            return row.run(command.get());
    return OPRT_OK;
}

void on_bad_length(std::string_view dev_id) {
    PR_DEBUG("study exit");
    tell(callbacks().control.study_ctl_cb, IR_STUDY_EXIT, IR_DEV_PAIR_S{std::string(dev_id)});
}

template <class CBS>
int take_callbacks(CBS CALLBACKS_S::*kind, CBS cbs, const char* done) {
    std::unique_lock lock(state().mtx);
    std::swap(state().cbs.*kind, cbs);
    lock.unlock();
    const int ret = ir_control_dp_listen();
    if (ret == OPRT_OK) PR_DEBUG("%s", done);
    return ret;
}

}  // namespace

int rori_ir_control_sever_init(IR_CONTROL_CBS_S cbs) {
    if (!cbs.study_ctl_cb && !cbs.send_cb && !cbs.lib_download_cb) return invalid();
    rori_ir_study_reg_bad_length_cb(on_bad_length);
    return take_callbacks(&CALLBACKS_S::control, std::move(cbs), "rori_ir_control_sever_init ok");
}

int rori_ir_timecode_sever_init(IR_TIMECODE_CBS_S cbs) {
    if (!cbs.study_state_cb && !cbs.send_cb && !cbs.lib_download_cb && !cbs.send_rule_cb)
        return invalid();
    return take_callbacks(&CALLBACKS_S::timecode, std::move(cbs), "ir control ok");
}

int ir_control_dp_listen() {
    STATE_S& st = state();
    const std::lock_guard lock(st.hook_mtx);
    const int ret = st.is_hooked ? OPRT_OK : sf_special_dp_register_cb(rori_ir_control_dp_hook);
    if (ret != OPRT_OK) PR_ERR("ir special dp register cb error:%d", ret);
    st.is_hooked = ret == OPRT_OK;
    return ret;
}

int rori_ir_control_dp_hook(uint8_t dpid, const cJSON* value) {
    if (dpid != IR_CONTROL_DP) return OPRT_OK;
    PR_DEBUG("start process ir ctl dp...");
    if (const int ret = process(value)) PR_ERR("ir control process error:%d", ret);
    return DP_SPECIAL_DONE;
}

int ir_control_dp_report(std::string_view control) {
    const OBJ_DP_S dp = {
        IR_CONTROL_DP, PROP_STR, {.dp_str = R"({"control":)" + json_quoted(control) + '}'}};
    return dev_report_dp_json_async("", {&dp, 1});
}

int rori_ir_study_state_report(bool exit) {
    return ir_control_dp_report(exit ? "study_exit" : "study");
}

int rori_ir_study_timings_report(std::span<const uint16_t> timings) {
    if (timings.empty() || timings.size() >= IR_TIMINGS_MAX) {
        PR_ERR("study code len error:%d", int(timings.size()));
        tell(callbacks().timecode.study_state_cb, IR_STUDY_EXIT);
        (void)rori_ir_study_error_report();  // logs its failure
        return OPRT_COM_ERROR;
    }
    ByteWriter bytes;
    for (const uint16_t timing : timings) bytes.le16(std::min(timing, IR_PULSE_MAX_US));
    return rori_ir_study_dp_report("", text_of(bytes.view()));
}
