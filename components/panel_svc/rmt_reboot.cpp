#include "panel_svc/rmt_reboot.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "lan/lan_handlers.h"
#include "network_link/events.h"
#include "panel_svc/reboot_timer.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/uni_random.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_devos/rori_svc_devos.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char REQUEST[] = "dev_reboot";
constexpr char TIMERS_KEY[] = "kv_dev_reboot";
constexpr char META_KEY[] = "rmtReboot.meta.syn";
constexpr char META_TOLD[] = "metas";  // stored with its NUL

constexpr uint32_t CHECK_MS = 60'000;
constexpr uint32_t NO_TIME_MS = 30'000;
constexpr uint32_t REPLY_LEAVES_MS = 2000;
constexpr uint32_t META_MS = 5000;
constexpr uint32_t NOT_ACTIVE_MS = 1000;

// In the log sequence "netcfg".
constexpr uint8_t CAUSE_REQUEST = 30;
constexpr uint8_t CAUSE_TIMER = 31;

struct STATE_S {
    // These three are set once, before anything can use them.
    TIMER_ID check = 0;
    DELAYED_WORK_HANDLE meta_report;
    DELAYED_WORK_HANDLE reboot;
    std::mutex mtx;  // guards everything below
    REBOOT_TIMERS timers;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

REBOOT_TIMERS timers_now() {
    const std::lock_guard lock(state().mtx);
    return state().timers;
}

void check_in(uint32_t ms) {
    LOG_CALL(sys_start_timer(state().check, ms, TIMER_ONCE));
}

// Changes a copy, which counts once it is stored. The result of either step.
int change_timers(const std::function<int(REBOOT_TIMERS&)>& change) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    REBOOT_TIMERS timers = st.timers;
    if (const int ret = change(timers)) return ret;
    if (const int ret = wd_common_write(TIMERS_KEY, reboot_timers_encode(timers))) return ret;
    st.timers = std::move(timers);
    if (!sys_timer_is_running(st.check)) check_in(CHECK_MS);
    return OPRT_OK;
}

// --- rebooting

void note_cause(uint8_t cause) {
    LOG_CALL(log_seq_add_num_flush("netcfg", cause, LOG_SEQ_TIME, uni_time_get_posix()));
}

void reboot() {
    (void)EVENT_REBOOT.tell();  // its subscribers answer for themselves
    tal_system_reset();
}

void reboot_by(const REBOOT_TIMER_S& due) {
    if (due.weekdays != 0) {
        PR_NOTICE("cycle timer match, reboot");
    } else {
        const auto use_up = [&](REBOOT_TIMERS& timers) {
            for (REBOOT_TIMER_S& timer : timers) timer.valid &= timer.id != due.id;
            return OPRT_OK;
        };
        LOG_CALL(change_timers(use_up));
        PR_NOTICE("single timer match, reboot");
    }
    note_cause(CAUSE_TIMER);
    reboot();
}

void check_timers() {
    UNI_TM_S now;
    if (uni_time_check_time_sync() != 0 || uni_local_time_get(now) != 0)
        return check_in(NO_TIME_MS);
    const REBOOT_TIMERS timers = timers_now();
    for (const REBOOT_TIMER_S& timer : timers) {
        if (!reboot_timer_is_due(timer, now)) continue;
        LOG_CALL(tal_workq_schedule_instant(WORKQ_SYSTEM, [timer] { reboot_by(timer); }));
        return;
    }
    if (std::ranges::any_of(timers, &REBOOT_TIMER_S::valid)) check_in(CHECK_MS);
}

// --- the types of requests; `members` gets what their reply has before "retCode"

int missing(const char* what) {
    PR_ERR("%s null", what);
    return OPRT_BAD_JSON;
}

int on_immediate(const cJSON*, std::string&) {
    note_cause(CAUSE_REQUEST);
    PR_NOTICE("remote immediate reboot");
    return tal_workq_start_delayed(state().reboot, REPLY_LEAVES_MS, TIMER_ONCE);
}

int on_add(const cJSON* request, std::string& members) {
    const cJSON* items = cJSON_GetObjectItem(request, "timers");
    if (!cJSON_IsArray(items)) return missing("arry");
    const int count = cJSON_GetArraySize(items);
    if (count < 1 || count > int(std::tuple_size_v<REBOOT_TIMERS>)) {
        PR_ERR("times array invaild %d", count);
        return OPRT_BAD_JSON;
    }
    std::vector<REBOOT_TIMER_S> added;
    std::vector<std::string> ids;
    for (const cJSON* item = items->child; item; item = item->next) {
        auto timer = reboot_timer_parse(item);
        if (!timer) {
            PR_ERR("loops or time or status was null");
            return OPRT_BAD_JSON;
        }
        timer->id = ids.emplace_back(uni_random_string(REBOOT_TIMER_ID_LEN));
        added.push_back(*timer);
    }
    const int ret = change_timers([&](REBOOT_TIMERS& timers) {
        std::ranges::copy(added, timers.begin());
        return OPRT_OK;
    });
    if (ret == OPRT_OK) members = R"(,"timers":)" + json_text(json_array_of(ids));
    return ret;
}

int on_update(const cJSON* request, std::string&) {
    const std::string id = json_string(request, "tid");
    if (id.empty()) return missing("tid");
    for (const char* member : {"loops", "time", "status"})
        if (!cJSON_HasObjectItem(request, member)) return missing(member);
    auto updated = reboot_timer_parse(request);
    if (!updated) return OPRT_BAD_JSON;
    return change_timers([&](REBOOT_TIMERS& timers) {
        int ret = OPRT_BAD_JSON;
        for (REBOOT_TIMER_S& timer : timers) {
            if (!timer.id.starts_with(id)) continue;
            updated->id = timer.id;
            timer = *updated;
            ret = OPRT_OK;
        }
        return ret;
    });
}

int on_delete(const cJSON* request, std::string&) {
    const cJSON* items = cJSON_GetObjectItem(request, "tid");
    if (!cJSON_IsArray(items)) return missing("arry");
    if (!items->child) {
        PR_ERR("tid array was 0");
        return OPRT_BAD_JSON;
    }
    const std::vector<std::string> ids = json_strings(items);
    if (std::ssize(ids) != cJSON_GetArraySize(items) || std::ranges::count(ids, "") != 0)
        return missing("tid");
    return change_timers([&](REBOOT_TIMERS& timers) {
        for (REBOOT_TIMER_S& timer : timers)
            for (const std::string& id : ids)
                if (timer.id.starts_with(id)) timer = {};
        return OPRT_OK;
    });
}

int on_count(const cJSON*, std::string& members) {
    const auto count = std::ranges::count(timers_now(), true, &REBOOT_TIMER_S::valid);
    members = R"(,"count":")" + std::to_string(count) + '"';
    return OPRT_OK;
}

int on_query(const cJSON*, std::string& members) {
    std::string list;
    for (const REBOOT_TIMER_S& timer : timers_now())
        if (timer.valid) list += (list.empty() ? "" : ",") + reboot_timer_json(timer);
    members = R"(,"timers":[)" + list + ']';
    return OPRT_OK;
}

struct TYPE_S {
    std::string_view name;
    int (*run)(const cJSON* request, std::string& members);
};

constexpr TYPE_S TYPES[] = {
    {"immediate", on_immediate}, {"add", on_add},     {"update", on_update},
    {"delete", on_delete},       {"count", on_count}, {"query", on_query},
};

// --- the two ways of a request

// 0 when it was answered, whatever the answer says.
int serve(const cJSON* request, const std::function<int(std::string_view reply)>& send) {
    if (!request) return missing("root");
    const char* name = json_find_text(request, "rebootType");
    const char* request_id = json_find_text(request, "rId");
    if (!name) return missing("reboot_type");
    if (!request_id) return missing("rId");
    PR_DEBUG("rmt reboot json %s", json_text(request).c_str());
    const auto* type = std::ranges::find(TYPES, name, &TYPE_S::name);
    if (type == std::end(TYPES)) {
        PR_ERR("type invaild");
        return OPRT_BAD_JSON;
    }

    std::string members;
    const int code = type->run(request, members);
    const std::string reply = R"({"reqType":)" + json_quoted(REQUEST) +
                              R"(,"data":{"rebootType":)" + json_quoted(name) + R"(,"rId":)" +
                              json_quoted(request_id) + members + R"(,"retCode":)" +
                              std::to_string(code) + "}}";
    PR_DEBUG("resp info:%d,%s", int(reply.size()), reply.c_str());
    return send(reply);
}

int on_cloud_request(cJSON* message) {
    const cJSON* request = cJSON_GetObjectItem(message, "data");
    if (!request) return missing("data_json");
    return serve(request, [](std::string_view reply) { return mqc_app_cmd_proto_report(reply); });
}

int on_lan_request(const cJSON* request) {
    LAN_EXT_CMD_PARAM_S asker;
    if (const int ret = lan_pro_cntl_get_ext_cmd_param(asker)) return ret;
    const int ret = serve(request, [&](std::string_view reply) {
        return lan_pro_cntl_send_to_socket(asker.socket, asker.sequence, asker.frame_type, 0,
                                           reply);
    });
    return ret == OPRT_OK ? OPRT_LAN_NO_REPLY : ret;
}

// --- the panel's life

void report_meta_in(uint32_t ms) {
    LOG_CALL(tal_workq_start_delayed(state().meta_report, ms, TIMER_ONCE));
}

void report_meta() {
    if (rori_svc_devos_get_state() < DEVOS_STATE_ACTIVATING) return report_meta_in(NOT_ACTIVE_MS);
    const int ret = iot_httpc_common_post_simple(
        "rori.device.meta.save", "1.0", R"({"metas":{"supportDevReboot":true}})", {}, nullptr);
    if (ret != OPRT_OK) return report_meta_in(META_MS);
    LOG_CALL(wd_common_write(META_KEY, {META_TOLD, sizeof META_TOLD}));
    PR_DEBUG("rmt reboot meta report done");
}

void load_timers() {
    std::string stored;
    const int ret = wd_common_read(TIMERS_KEY, stored);
    if (ret == OPRT_NOT_FOUND) return;
    const auto timers = reboot_timers_decode(stored);
    if (!timers) {
        PR_ERR("rmt reboot kv rt:%d", ret != OPRT_OK ? ret : OPRT_COM_ERROR);
        return;
    }
    PR_DEBUG("rmt reboot kv read");
    {
        const std::lock_guard lock(state().mtx);
        state().timers = *timers;
    }
    check_in(CHECK_MS);
}

int on_init() {
    if (std::string told; wd_common_read(META_KEY, told) != OPRT_OK || told.empty()) {
        PR_DEBUG("rmt reboot need meta report");
        report_meta_in(META_MS);
    }
    load_timers();
    return OPRT_OK;
}

int on_activated(const cJSON&) {
    PR_DEBUG("rmt reboot active");
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.timers = {};
    return wd_common_delete(TIMERS_KEY);
}

void on_reset(GW_RESET_TYPE_E) {
    PR_DEBUG("rmt reboot reset");
    LOG_CALL(wd_common_delete(META_KEY));
}

// These two come again and again; the first registration stays.
int on_cloud() {
    (void)mqc_app_reg_cmd_proto(REQUEST, on_cloud_request);
    return OPRT_OK;
}

int on_lan() {
    (void)lan_pro_cntl_ext_pro_register(REQUEST, on_lan_request);
    return OPRT_OK;
}

}  // namespace

void rori_devos_rmt_reboot_register() {
    rori_devos_rmt_reboot_hook_set(rori_devos_rmt_reboot_init);
}

int rori_devos_rmt_reboot_init() {
    STATE_S& st = state();
    if (st.check != 0) return OPRT_OK;
    LOG_CALL(sys_add_timer(check_timers, st.check));
    LOG_CALL(tal_workq_init_delayed(WORKQ_SYSTEM, report_meta, st.meta_report));
    LOG_CALL(tal_workq_init_delayed(WORKQ_SYSTEM, reboot, st.reboot));

    LOG_CALL(EVENT_MQTT_CON.listen("devos", on_cloud));
    LOG_CALL(EVENT_LAN_ENABLE.listen("devos", on_lan));
    LOG_CALL(EVENT_ACTIVATE_POST.listen("devos", on_activated));
    LOG_CALL(EVENT_INIT.listen("devos", on_init));
    LOG_CALL(reset_listen("devos", on_reset));
    return OPRT_OK;
}
