/*
 * Sends JSON texts to the other panels and sorts those that arrive. On the way out,
 * rori_ctrl_ir_click_broadcast() builds a report and rori_cc_bcst_send() passes it to the targets
 * that the LAN device list knows. On the way in, __lan_bsct_recv_cb() parses a text and picks a
 * handler by its protocol number, and a report ends at the registered UI callback. The mutex
 * covers the targets and that callback, and is released before anything is sent or called.
 */
#include "panel_services/broadcast_proxy.h"

#include <atomic>
#include <mutex>
#include <set>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"

namespace {

// rori_ctrl_ir_click_broadcast() writes this number as a literal in its text. The two must agree,
// or the receiving panel won't take the message for a report.
constexpr int PROTOCOL_DP_REPORT = 4;
constexpr int PROTOCOL_SCREEN_NOTICE = 904;

struct STATE_S {
    std::atomic<bool> inited = false;
    std::mutex mtx;  // guards everything below
    std::set<std::string> dev_set;
    CC_IR_AIR_UI_CB ir_air_ui_cb;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Passes the condition through and logs the name when it fails, so that checks can be chained
// inside an if.
bool is_given(bool given, const char* name) {
    if (!given) PR_ERR("%s is null!", name);
    return given;
}

void take_dp_report(const cJSON* message) {
    const std::string gw_id = json_string(message, "gwId");
    if (!is_given(!gw_id.empty(), "gwId")) return;
    std::unique_lock lock(state().mtx);
    // Copied under the lock and called without it, so the callback may use the functions of this
    // module. While none is registered, reports are dropped.
    const CC_IR_AIR_UI_CB ir_air_ui_cb = state().ir_air_ui_cb;
    lock.unlock();
    if (ir_air_ui_cb) LOG_CALL(ir_air_ui_cb(gw_id, message));
}

// No panel acts on one yet.
void check_screen_notice(const cJSON* message) {
    const cJSON* data = cJSON_GetObjectItem(message, "data");
    if (is_given(data, "data") && is_given(cJSON_HasObjectItem(message, "type"), "type"))
        is_given(cJSON_HasObjectItem(data, "type"), "data_type");
}

void __lan_bsct_recv_cb(const std::string& text) {
    PR_DEBUG("recv lan broadcast data:%s", uni_printable(text).c_str());
    // The tree lives until this function returns. A callback that gets the message must copy what
    // it wants to keep.
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    // Catches a failed parse too, as cJSON_IsObject is false for null.
    if (!is_given(cJSON_IsObject(root.get()), "root_js")) return;
    const cJSON* protocol = cJSON_GetObjectItem(root.get(), "protocol");
    if (!is_given(cJSON_IsNumber(protocol), "protocol")) return;

    if (protocol->valueint == PROTOCOL_DP_REPORT)
        take_dp_report(root.get());
    else if (protocol->valueint == PROTOCOL_SCREEN_NOTICE)
        check_screen_notice(root.get());
    else
        PR_NOTICE("unkown type:%d", protocol->valueint);
}

}  // namespace

int rori_cc_bsct_init() {
    PR_DEBUG("init bsct");
    if (state().inited.exchange(true)) PR_DEBUG("_cc_bsct_db_init already inited.");
    return OPRT_OK;
}

int rori_cc_bsct_proxy_init() {
    PR_DEBUG("init bsct porxy");
    return GW_EVT_GW_BASE_RUN.listen("cc_bcst_proxy", [] {
        // A failed registration is logged, while the event still gets OPRT_OK.
        LOG_CALL(rori_cc_bsct_reg_recv_cb(__lan_bsct_recv_cb));
        return OPRT_OK;
    });
}

int rori_cc_brcst_add_dev(std::string_view dev_id) {
    if (!is_given(!dev_id.empty(), "dev_id")) return OPRT_INVALID_PARM;
    PR_DEBUG("add dev:%s", uni_printable(dev_id).c_str());
    const std::lock_guard lock(state().mtx);
    // It's a set: adding an id twice keeps one entry, and a single delete removes it.
    state().dev_set.emplace(dev_id);
    return OPRT_OK;
}

int rori_cc_bsct_del_dev(std::string_view dev_id) {
    if (!is_given(!dev_id.empty(), "dev_id")) return OPRT_INVALID_PARM;
    PR_DEBUG("del dev:%s", uni_printable(dev_id).c_str());
    const std::lock_guard lock(state().mtx);
    state().dev_set.erase(std::string(dev_id));
    return OPRT_OK;
}

int rori_cc_bcst_send(std::string_view data) {
    if (!is_given(!data.empty(), "data")) return OPRT_INVALID_PARM;
    PR_DEBUG("broadcast data:%s", uni_printable(data).c_str());
    std::unique_lock lock(state().mtx);
    // Works on a copy, so that slow sends don't block the lock. A target deleted meanwhile may
    // still get this message.
    std::set<std::string> targets = state().dev_set;
    lock.unlock();

    targets.erase(get_gw_dev_id());  // who has news knows it
    for (const std::string& key : targets) {
        if (rori_lan_dev_list_find(key) == OPRT_OK)
            LOG_CALL(rori_lan_com_data_send(key, data));
        else
            PR_TRACE("dev:%s is not lan online", key.c_str());
    }
    return OPRT_OK;
}

int rori_cc_bsct_reg_recv_cb(LAN_COM_DATA_CB cb) {
    if (!is_given(bool(cb), "cb")) return OPRT_INVALID_PARM;
    return rori_lan_reg_com_data_recv_cb(std::move(cb));
}

int rori_ctrl_ir_click_broadcast(std::string_view communicate, std::string_view dp_data) {
    if (!is_given(!communicate.empty(), "communicate") || !is_given(!dp_data.empty(), "dp_data"))
        return OPRT_INVALID_PARM;
    // `dp_data` goes in as it is and must be valid JSON, or the whole text can't be parsed;
    // `communicate` gets quoted. {"1":true} and abc give
    // {"protocol":4,"t":1700000000,"data":{"1":true},"gwId":"abc"} at that second.
    return rori_cc_bcst_send(R"({"protocol":4,"t":)" + std::to_string(uni_time_get_posix()) +
                             R"(,"data":)" + std::string(dp_data) + R"(,"gwId":)" +
                             json_quoted(communicate) + "}");
}

int rori_cc_bcst_reg_ir_air_ui_cb(CC_IR_AIR_UI_CB ir_air_ui_cb) {
    if (!is_given(bool(ir_air_ui_cb), "ir_air_ui_cb")) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // A later callback is dropped, and its caller gets OPRT_OK all the same.
    if (!st.ir_air_ui_cb) st.ir_air_ui_cb = std::move(ir_air_ui_cb);
    return OPRT_OK;
}
