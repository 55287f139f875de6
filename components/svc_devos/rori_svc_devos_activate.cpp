#include "svc_devos/rori_svc_devos_activate.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "runtime/event_bus.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_answer.h"
#include "svc_devos/rori_devos_records.h"
#include "svc_devos/rori_svc_devos.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/cloud_requests.h"

namespace {

constexpr uint32_t DEFAULT_ATTEMPTS = 10;
constexpr uint32_t RETRY_MS = 1000;
// A gateway that belongs to a home tries for ever: nobody else starts it again.
constexpr uint32_t NEXT_ROUND_MS = 60 * 1000;

// Region and token; the environment behind them may be missing.
constexpr size_t REGION_LEN = 2;
constexpr size_t TOKEN_LEN = 8;
constexpr size_t ENV_LEN = 4;

// In this order. A result tells the number of the step that ran out of attempts.
enum STEP_E : uint8_t {
    STEP_BEGIN = 0,
    STEP_LINK = 255,
    STEP_URLS = LINK_ACTIVATE_URL_TIMEOUT,
    STEP_REQUEST = LINK_ACTIVATE_REQUEST_TIMEOUT,
};

// One activation. All its steps run on "wq_system", so that no two run at once.
struct RUN_S {
    uint32_t generation = 0;  // of the start; the steps of older ones are void
    LINK_ACTIVATE_S request;
    STEP_E step = STEP_BEGIN;
    uint32_t attempts = 0;  // left for this step
    TIMER_ID retry = 0;     // 0: nothing runs

    bool by_token() const { return request.type == LINK_ACTIVATE_BY_TOKEN; }
    const char* method() const { return by_token() ? "token" : "meta"; }
};

struct STATE_S {
    std::mutex mtx;           // guards everything below
    uint32_t generation = 0;  // counts starts and stops
    RUN_S run;                // counts while its generation is that one
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the running activation

// Calls `use` with the run of that generation. False when another one has taken
// its place.
template <class Use>
bool with_run(uint32_t generation, Use use) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (generation != st.generation) return false;
    use(st.run);
    return true;
}

bool is_current(const RUN_S& run) {
    return with_run(run.generation, [](const RUN_S&) {});
}

void run_step(uint32_t generation);

void again_later(TIMER_ID retry, uint32_t ms) {
    (void)sys_start_timer(retry, ms, TIMER_ONCE);  // fails only when the run is over
}

// A full queue only delays the step: nobody else would start it again.
void queue_step(uint32_t generation) {
    if (tal_workq_schedule(WORKQ_SYSTEM, [generation] { run_step(generation); }) == 0) return;
    TIMER_ID retry = 0;
    if (with_run(generation, [&](const RUN_S& run) { retry = run.retry; }))
        again_later(retry, RETRY_MS);
}

void go_on(const RUN_S& run, STEP_E step) {
    const bool is_next = with_run(run.generation, [&](RUN_S& now) {
        now.step = step;
        now.attempts = now.request.timeout;
    });
    if (is_next) queue_step(run.generation);
}

// False as above.
bool end_run(const RUN_S& run) {
    const bool is_last = with_run(run.generation, [](RUN_S& now) {
        now = {};
        ++state().generation;
    });
    if (is_last) (void)sys_delete_timer(run.retry);  // it exists
    return is_last;
}

// To its beginning; false as above.
bool rewind(const RUN_S& run) {
    return with_run(run.generation, [](RUN_S& now) { now.step = STEP_BEGIN; });
}

uint32_t use_attempt(const RUN_S& run) {
    uint32_t left = 1;  // the next step of a run that is over ends it
    (void)with_run(run.generation,
                   [&](RUN_S& now) { left = now.attempts > 0 ? --now.attempts : 0; });
    return left;
}

// --- the end

void tell_result(const LINK_ACTIVATE_S& request, uint8_t stage) {
    LINK_ACTIVATE_S result;
    result.stage = stage;
    result.type = request.type == LINK_ACTIVATE_BY_TOKEN ? 0 : 1;
    result.linkage = request.linkage;
    (void)EVENT_LINK_ACTIVATE.tell(result);  // what subscribers answer is theirs
}

void succeed(const RUN_S& run) {
    const int ret = rori_svc_devos_set_state(DEVOS_STATE_ACTIVE);
    if (ret != 0) PR_ERR("ret:%d", ret);
    devos_activate_stop();  // also one that was started meanwhile
    tell_result(run.request, LINK_ACTIVATE_DONE);
}

void fail(const RUN_S& run, uint8_t stage) {
    const bool for_ever = get_gw_active_stat() == GW_STAT_ACTIVE;
    if (!(for_ever ? rewind(run) : end_run(run))) return;
    PR_ERR("activate fail");
    if (for_ever) again_later(run.retry, NEXT_ROUND_MS);
    tell_result(run.request, stage);
}

// The cloud answered, and won't have the new product keys: the gateway runs on
// under the old ones. The mark in the store makes the next start try again.
bool keep_old_keys(const RUN_S& run, int ret) {
    const auto gw = get_gw_cntl();
    if (!gw->is_stride || gw->is_data_lost || ret == OPRT_COM_ERROR) return false;
    PR_ERR("new product keys refused:%d", ret);
    (void)gw_cntl_update([](GW_CNTL_S& now) {  // can't fail
        now.is_stride = false;
        return 0;
    });
    rori_devos_stride_free_info();

    // It may have taken them at first, and the answer got lost. Then it knows
    // the gateway by other keys than the stored ones.
    JSON_PTR known;
    if (http_gw_active_info_get(known) == 0)
        (void)devos_answer_store(known.get(), GW_STAT_ACTIVE);  // else all stays as it was
    succeed(run);
    return true;
}

void step_failed(const RUN_S& run, int ret) {
    if (use_attempt(run) > 0) {
        PR_DEBUG("activate backoff");
        return again_later(run.retry, RETRY_MS);
    }
    PR_ERR("activate timeout");
    if (run.step == STEP_REQUEST && keep_old_keys(run, ret)) return;
    fail(run, run.step);
}

// --- the steps

int take_token(std::string_view text) {
    return gw_cntl_update([&](GW_CNTL_S& gw) {
        gw.gw_wsm.region = text.substr(0, REGION_LEN);
        gw.gw_wsm.token = text.substr(REGION_LEN, TOKEN_LEN);
        gw.gw_wsm.reg_key = text.substr(REGION_LEN + TOKEN_LEN, ENV_LEN);
        return 0;
    });
}

bool has_identity() {
    const auto gw = get_gw_cntl();
    return !gw->gw_if.id.empty() && !gw->gw_ai.key.empty() && !gw->gw_ai.lckey.empty();
}

// A gateway that only reconnects to its home.
int confirm() {
    const auto change = [](GW_CNTL_S& gw) {
        if (!gw.gw_wsm.is_auto_connect) return OPRT_INVALID_PARM;
        gw.gw_wsm.is_auto_connect = false;
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        devos_records_load_schema(gw);
        return 0;
    };
    const int ret = gw_cntl_update(change, GW_STORE_WSM);
    if (ret == 0) set_gw_active_stat(GW_STAT_ACTIVE);  // tells the application
    return ret;
}

int enable_online() {
    PR_DEBUG("meta activate wifi online");
    int ret = http_gw_dm_wifi_enable();
    if (ret != 0) return ret;
    const auto change = [](GW_CNTL_S& gw) {
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        return 0;
    };
    ret = gw_cntl_update(change, GW_STORE_WSM);
    if (ret == 0) set_gw_active_stat(GW_STAT_ACTIVE);  // tells the application
    return ret;
}

void take_meta(const RUN_S& run) {
    PR_DEBUG("meta activate parse meta");
    const JSON_PTR answer(cJSON_Parse(run.request.data->c_str()));
    if (devos_answer_store(answer.get(), GW_STAT_META) != 0) return fail(run, LINK_ACTIVATE_FAILED);
    (void)end_run(run);  // a request without data completes it
}

void begin(const RUN_S& run) {
    const std::string* data = run.request.data.get();
    PR_DEBUG("%s activate start %p", run.method(), static_cast<const void*>(data));
    if (get_gw_active_stat() == GW_STAT_ACTIVE) return go_on(run, STEP_LINK);

    if (!data && !has_identity()) return fail(run, LINK_ACTIVATE_FAILED);
    if (run.by_token() && !data) {
        if (confirm() != 0) return fail(run, LINK_ACTIVATE_FAILED);
        return get_gw_cntl()->is_data_lost ? go_on(run, STEP_LINK) : succeed(run);
    }
    if (!run.by_token() && data) return take_meta(run);
    if (data) (void)take_token(*data);  // can't fail
    go_on(run, STEP_LINK);
}

void wait_for_link(const RUN_S& run) {
    // The link that brought the token may have no network behind it.
    if (rori_svc_netmgr_linkage_is_up(run.request.linkage) ||
        rori_svc_netmgr_linkage_is_up(NETMGR_LINK_ACTIVE)) {
        PR_DEBUG("%s activate link up", run.method());
        return go_on(run, STEP_URLS);
    }
    PR_DEBUG("linkage not ready");
    again_later(run.retry, RETRY_MS);
}

void get_urls(const RUN_S& run) {
    PR_DEBUG("%s activate get cloud url", run.method());
    const int ret = http_iot_dns_get_cloud_url();
    if (ret == 0) return go_on(run, STEP_REQUEST);
    (void)rori_svc_netmgr_linkage_switch();
    step_failed(run, ret);
}

int ask_cloud(JSON_PTR& answer) {
    const int ret = devos_auth_info_get();
    if (ret != 0) return ret;
    const auto gw = get_gw_cntl();
    if (gw->is_data_lost && gw->gw_wsm.stat > GW_STAT_UNACTIVE) {
        PR_NOTICE("restore from cloud");
        return http_gw_active_info_get(answer);
    }
    PR_DEBUG("token activate get meta");
    return http_gw_active(answer);
}

void take_answer(const RUN_S& run, const cJSON* answer) {
    PR_DEBUG("token activate parse meta");
    // The request told the cloud of the last reset.
    if (const int ret = wd_common_delete(GW_LAST_RESET_KEY); ret != 0) PR_ERR("ret:%d", ret);

    const bool restored = get_gw_cntl()->is_data_lost;
    if (devos_answer_store(answer, GW_STAT_ACTIVE) != 0) return fail(run, LINK_ACTIVATE_FAILED);
    if (restored) {
        (void)ty_publish_event("dev.recover.db");
        (void)log_seq_add_num_flush("cloud_api", 100, LOG_SEQ_TIME, uni_time_get_posix());
    }
    succeed(run);
}

void send_request(const RUN_S& run) {
    JSON_PTR answer;
    const int ret = run.by_token() ? ask_cloud(answer) : enable_online();
    if (!is_current(run)) return;  // stopped or replaced while the cloud thought
    if (ret == 0) return run.by_token() ? take_answer(run, answer.get()) : succeed(run);

    PR_ERR("gw_active err:%d", ret);
    if (ret == OPRT_API_ALREADY_BIND && get_gw_active_stat() != GW_STAT_ACTIVE) {
        set_gw_ext_stat(GW_EXT_ACTIVE_ERR);
        return fail(run, LINK_ACTIVATE_FAILED);
    }
    (void)rori_svc_netmgr_linkage_switch();
    step_failed(run, ret);
}

void run_step(uint32_t generation) {
    RUN_S run;
    if (!with_run(generation, [&](const RUN_S& now) { run = now; })) return;
    // Started while the one before succeeded.
    if (rori_svc_devos_get_state() == DEVOS_STATE_ACTIVE) return (void)end_run(run);
    switch (run.step) {
        case STEP_BEGIN:
            return begin(run);
        case STEP_LINK:
            return wait_for_link(run);
        case STEP_URLS:
            return get_urls(run);
        case STEP_REQUEST:
            return send_request(run);
    }
}

int check(const LINK_ACTIVATE_S& request) {
    if (!request.data) return 0;
    if (request.type == LINK_ACTIVATE_BY_TOKEN)
        return request.data->size() < REGION_LEN + TOKEN_LEN ? OPRT_INVALID_PARM : 0;
    return JSON_PTR(cJSON_Parse(request.data->c_str())) ? 0 : OPRT_INVALID_PARM;
}

int start(LINK_ACTIVATE_S request) {
    if (request.timeout == 0) request.timeout = DEFAULT_ATTEMPTS;
    // A member of a home renews or restores its own activation. Whatever token
    // or data comes along must not take it into another home.
    if (get_gw_active_stat() == GW_STAT_ACTIVE) {
        request.type = LINK_ACTIVATE_BY_TOKEN;
        request.data = nullptr;
    }
    if (const int ret = check(request); ret != 0) return ret;
    if (get_gw_cntl()->ext_stat == GW_EXT_ACTIVE_ERR) set_gw_ext_stat(GW_EXT_NORMAL);

    STATE_S& st = state();
    RUN_S run;
    run.request = std::move(request);
    {
        const std::lock_guard lock(st.mtx);
        run.generation = ++st.generation;
    }
    const int ret =
        sys_add_timer([generation = run.generation] { queue_step(generation); }, run.retry);
    if (ret != 0) return ret;
    if (!with_run(run.generation, [&](RUN_S& now) { now = run; }))
        return sys_delete_timer(run.retry);  // stopped already
    go_on(run, STEP_BEGIN);
    return 0;
}

}  // namespace

int devos_activate_start(const LINK_ACTIVATE_S& request) {
    devos_activate_stop();
    const int ret = start(request);
    if (ret != 0) tell_result(request, LINK_ACTIVATE_FAILED);  // somebody may wait for it
    return ret;
}

void devos_activate_stop() {
    STATE_S& st = state();
    RUN_S old;
    {
        const std::lock_guard lock(st.mtx);
        ++st.generation;
        old = std::exchange(st.run, {});
    }
    if (old.retry == 0) return;
    PR_DEBUG("%s activate stop", old.method());
    (void)sys_delete_timer(old.retry);  // it exists
}

int devos_activate_in_progress() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.run.retry != 0;
}

int devos_auth_info_is_set() {
    return 0;
}

int devos_auth_info_get() {
    const auto gw = get_gw_cntl();
    if (!gw->gw_bi.uuid.empty()) return 0;
    JSON_PTR answer;
    const int ret = http_device_authorization_get(gw->gw_if.pk, {}, {}, answer);
    if (ret != 0) return ret;
    const std::string uuid = json_string(answer.get(), "uuid");
    const std::string key = json_string(answer.get(), "authKey");
    if (uuid.empty() || key.empty()) return OPRT_INVALID_PARM;
    const auto change = [&](GW_CNTL_S& now) {
        now.gw_bi.uuid = uuid;
        now.gw_bi.auth_key = key;
        return 0;
    };
    return gw_cntl_update(change, GW_STORE_BI);
}
