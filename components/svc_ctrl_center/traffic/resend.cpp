#include "svc_ctrl_center/traffic/resend.h"

#include <list>
#include <mutex>

#include "runtime/json_find.h"
#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"

namespace {

constexpr int64_t CONFIRM_MS = 1000;

struct CTRL_RESEND_NODE_S {
    std::string dev_id;
    JSON_PTR command;
    int64_t overtime_ms;
};
using NODES = std::list<CTRL_RESEND_NODE_S>;

struct STATE_S {
    CTRL_RESEND_CB overtime_cb;  // this and the next: set by the init
    TM_MSG_HANDLE tm_resend;     // may fire with nothing due

    std::mutex resend_mutex;  // guards the list
    NODES resend_data_list;   // the oldest first
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

cJSON* dps_of(const cJSON* message) {
    cJSON* dps = cJSON_GetObjectItem(message, "dps");
    return cJSON_IsObject(dps) ? dps : nullptr;
}

bool is_same_device(const CTRL_RESEND_NODE_S& node, std::string_view id, const cJSON* message) {
    if (node.dev_id != id || ctrl_cid(node.command.get(), id) != ctrl_cid(message, id))
        return false;
    const char* sent_to = json_find_text(node.command.get(), "devId");
    const char* named = json_find_text(message, "devId");
    return !sent_to || !named || std::string_view(sent_to) == named;
}

// A device reports to a text, which may be raw bytes, with one of its own.
bool is_met(const cJSON* sent, const cJSON* told, bool exactly) {
    if (cJSON_IsString(sent) && cJSON_IsString(told))
        return !exactly || std::string_view(sent->valuestring) == told->valuestring;
    if (cJSON_IsNumber(sent) && cJSON_IsNumber(told)) return sent->valueint == told->valueint;
    return cJSON_IsBool(sent) && cJSON_IsBool(told) && cJSON_IsTrue(sent) == cJSON_IsTrue(told);
}

bool confirms(const cJSON* report, bool is_answer, const CTRL_RESEND_NODE_S& node) {
    const cJSON* reported = dps_of(report);
    for (const cJSON* sent = dps_of(node.command.get())->child; sent; sent = sent->next)
        if (is_met(sent, cJSON_GetObjectItem(reported, sent->string), is_answer) != is_answer)
            return !is_answer;
    return is_answer;
}

void supersede(STATE_S& st, std::string_view id, const cJSON* command) {
    const cJSON* newer = dps_of(command);
    if (!newer) return;
    for (CTRL_RESEND_NODE_S& node : st.resend_data_list) {
        if (!is_same_device(node, id, command)) continue;
        for (const cJSON* dp = newer->child; dp; dp = dp->next)
            cJSON_DeleteItemFromObject(dps_of(node.command.get()), dp->string);
    }
    st.resend_data_list.remove_if(
        [](const auto& node) { return !dps_of(node.command.get())->child; });
}

int __rori_ctrl_resend_start(int64_t delay_ms) {
    return gw_thread_pool_start_tm_msg(ctrl_frame_thread(), state().tm_resend, delay_ms,
                                       TIMER_ONCE);
}

// One at a time, so that a command which comes meanwhile still replaces the later ones.
void __rori_ctrl_resend_check() {
    STATE_S& st = state();
    for (;;) {
        std::unique_lock lock(st.resend_mutex);
        if (st.resend_data_list.empty()) return;
        const int64_t now_ms = plat_now_ms();
        if (const int64_t left_ms = st.resend_data_list.front().overtime_ms - now_ms; left_ms > 0) {
            lock.unlock();
            LOG_CALL(__rori_ctrl_resend_start(left_ms));
            return;
        }
        const CTRL_RESEND_NODE_S node = std::move(st.resend_data_list.front());
        st.resend_data_list.pop_front();
        lock.unlock();

        PR_NOTICE("dev_id:%s, dps:%s, resend. overtime:%lu, cur_time:%lu", node.dev_id.c_str(),
                  json_shown(node.command.get()).c_str(),
                  static_cast<unsigned long>(node.overtime_ms / 1000),
                  static_cast<unsigned long>(now_ms / 1000));
        LOG_CALL(st.overtime_cb(node.dev_id, json_text(node.command)));
    }
}

}  // namespace

int rori_ctrl_resend_init(CTRL_RESEND_CB overtime_cb) {
    if (!overtime_cb) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    st.overtime_cb = std::move(overtime_cb);
    return gw_thread_pool_cr_tm_msg_hand(ctrl_frame_thread(), __rori_ctrl_resend_check,
                                         st.tm_resend);
}

int rori_ctrl_resend_add(std::string_view id, std::string_view command) {
    JSON_PTR parsed = ctrl_parse(command);
    if (id.empty() || !dps_of(parsed.get())) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    std::unique_lock lock(st.resend_mutex);
    supersede(st, id, parsed.get());
    const size_t num = st.resend_data_list.size();
    st.resend_data_list.push_back({std::string(id), std::move(parsed), plat_now_ms() + CONFIRM_MS});
    lock.unlock();

    PR_DEBUG("list num:%zu, add resend monitoring, communicate:%s, dp_value:%s", num,
             std::string(id).c_str(), json_shown(command).c_str());
    return num == 0 ? __rori_ctrl_resend_start(CONFIRM_MS) : OPRT_OK;
}

void ctrl_resend_supersede(std::string_view id, std::string_view command) {
    const JSON_PTR parsed = ctrl_parse(command);
    STATE_S& st = state();
    const std::lock_guard lock(st.resend_mutex);
    supersede(st, id, parsed.get());
}

void rori_ctrl_resend_del(std::string_view id, const cJSON* report, bool is_answer) {
    STATE_S& st = state();
    std::unique_lock lock(st.resend_mutex);
    const size_t confirmed = st.resend_data_list.remove_if([&](const auto& node) {
        return is_same_device(node, id, report) && confirms(report, is_answer, node);
    });
    lock.unlock();
    if (confirmed > 0)
        PR_DEBUG("del resend monitoring, communicate:%s, dp_value:%s", std::string(id).c_str(),
                 json_shown(report).c_str());
}
