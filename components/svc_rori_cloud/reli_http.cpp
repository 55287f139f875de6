#include "svc_rori_cloud/reli_http.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr int64_t FIRST_DELAY_MS = 100;
constexpr int64_t GATHER_MS = 3000;
constexpr int64_t OFFLINE_PAUSE_MS = 3000;
constexpr int64_t NEXT_PAUSE_MS = 1000;
constexpr int64_t RETRY_PAUSE_MS = 10'000;
constexpr int64_t LATE_RETRY_PAUSE_MS = 60'000;
constexpr uint32_t LATE_RETRY_FROM = 4;  // failures
constexpr uint32_t META_ATTEMPTS = 5;
constexpr size_t JOB_BYTES = 512;  // a job with a few ids in its callback
constexpr size_t WAITING_BYTES_MAX = 1 << 20;
constexpr uint32_t STACK_SIZE = 64 << 10;

constexpr std::string_view CAPABILITY = "gwCapability";

struct JOB_S {
    RELI_HTTP_SEND_CB send;
    uint32_t max_attempts = 1;
    int64_t ready_ms = 0;
    bool is_meta = false;  // sends `metas`; at most one waits
    uint32_t attempts = 0;
    size_t size_bytes = JOB_BYTES;
};

struct META_S {
    std::string name;
    std::string members;
};

struct STATE_S {
    std::atomic<uint32_t> capability = 0;
    std::atomic<bool> capability_told = false;

    std::mutex mtx;  // guards everything below
    std::condition_variable changed;
    bool started = false;
    std::deque<JOB_S> jobs;
    int64_t pause_until_ms = 0;
    std::vector<META_S> metas;  // the cloud has yet to get them; newest last
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int add_job(JOB_S&& job) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!st.started) return OPRT_INVALID_PARM;
    size_t bytes = job.size_bytes;
    for (const JOB_S& waiting : st.jobs) bytes += waiting.size_bytes;
    if (bytes > WAITING_BYTES_MAX) return OPRT_QUEUE_FULL;
    st.jobs.push_back(std::move(job));
    return OPRT_OK;
}

// --- meta items

std::string capability_members() {
    return "\"" + std::string(CAPABILITY) + "\":" + std::to_string(state().capability);
}

// Callers write `{"a":1}`, `{\"a\":1}` or `"a":1`; all become the last form.
std::string bare_members(std::string_view json) {
    std::string text;
    for (size_t i = 0; i < json.size(); i++)
        if (json[i] != '\\' || json.substr(i + 1, 1) != "\"") text += json[i];
    const size_t begin = text.find_first_not_of(" \t\r\n");
    const size_t end = text.find_last_not_of(" \t\r\n");
    if (begin == std::string::npos) return {};
    text = text.substr(begin, end - begin + 1);
    const bool has_braces = text.front() == '{' && text.back() == '}';
    return has_braces ? text.substr(1, text.size() - 2) : text;
}

void merge(cJSON* into, const META_S& meta) {
    // The bits of the capability are set after its report was asked for.
    const std::string members = meta.name == CAPABILITY ? capability_members() : meta.members;
    json_merge(into, JSON_PTR(cJSON_Parse(("{" + members + "}").c_str())));
}

bool has_meta(const STATE_S& st, std::string_view name) {
    return std::ranges::find(st.metas, name, &META_S::name) != st.metas.end();
}

int send_metas(uint32_t attempt) {
    STATE_S& st = state();
    std::vector<META_S> metas;
    {
        const std::lock_guard lock(st.mtx);
        metas.swap(st.metas);
    }
    const JSON_PTR body(cJSON_CreateObject());
    cJSON* all = cJSON_AddObjectToObject(body.get(), "metas");
    for (const META_S& meta : metas) merge(all, meta);
    const int ret = http_meta_save(body.get());
    if (ret == OPRT_OK || attempt >= META_ATTEMPTS) return ret;

    // Back for the next try, unless a newer text came meanwhile.
    const std::lock_guard lock(st.mtx);
    std::erase_if(metas, [&](const META_S& meta) { return has_meta(st, meta.name); });
    st.metas.insert(st.metas.begin(), metas.begin(), metas.end());
    return ret;
}

JOB_S* waiting_meta_job(STATE_S& st) {
    const auto it = std::ranges::find(st.jobs, true, &JOB_S::is_meta);
    return it == st.jobs.end() ? nullptr : &*it;
}

int add_meta(std::string_view name, std::string_view json, int64_t delay_ms) {
    std::string members = bare_members(json);
    if (name.empty() || members.empty()) return OPRT_INVALID_PARM;
    if (!JSON_PTR(cJSON_Parse(("{" + members + "}").c_str()))) {
        PR_ERR("meta %.*s is no json", static_cast<int>(name.size()), name.data());
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (!st.started) return OPRT_INVALID_PARM;
        std::erase_if(st.metas, [&](const META_S& meta) { return meta.name == name; });
        st.metas.push_back({std::string(name), std::move(members)});
        const int64_t ready_ms = plat_now_ms() + delay_ms;
        if (JOB_S* job = waiting_meta_job(st))
            job->ready_ms = std::min(job->ready_ms, ready_ms);
        else
            st.jobs.push_back({send_metas, META_ATTEMPTS, ready_ms, true});
    }
    st.changed.notify_all();
    return OPRT_OK;
}

// --- the thread

void wait_for_job() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    while (true) {
        if (st.jobs.empty()) {
            st.changed.wait(lock);
            continue;
        }
        const int64_t first_ms = std::ranges::min(st.jobs, {}, &JOB_S::ready_ms).ready_ms;
        const int64_t wait_ms = std::max(first_ms, st.pause_until_ms) - plat_now_ms();
        if (wait_ms <= 0) return;
        st.changed.wait_for(lock, std::chrono::milliseconds(plat_real_ms(wait_ms)));
    }
}

void pause(int64_t ms) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.pause_until_ms = plat_now_ms() + ms;
}

void send_next() {
    STATE_S& st = state();
    JOB_S job;  // outlives the locks below: what its callback holds is freed without them
    {
        const std::lock_guard lock(st.mtx);
        const int64_t now_ms = plat_now_ms();
        const auto it =
            std::ranges::find_if(st.jobs, [&](const JOB_S& j) { return j.ready_ms <= now_ms; });
        if (it == st.jobs.end()) return;
        job = std::move(*it);
        st.jobs.erase(it);
    }
    job.attempts++;
    if (job.send(job.attempts) == OPRT_OK) {
        pause(NEXT_PAUSE_MS);
        return;
    }
    pause(job.attempts < LATE_RETRY_FROM ? RETRY_PAUSE_MS : LATE_RETRY_PAUSE_MS);
    if (job.attempts >= job.max_attempts) {
        PR_ERR("reliable report dropped after %u tries", job.attempts);
        return;
    }
    const std::lock_guard lock(st.mtx);
    if (!job.is_meta || !waiting_meta_job(st)) st.jobs.push_back(std::move(job));
}

void run() {
    while (true) {
        wait_for_job();
        if (get_mqc_conn_stat())
            send_next();
        else
            pause(OFFLINE_PAUSE_MS);
    }
}

}  // namespace

int gw_reli_http_report_init() {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        if (st.started) return OPRT_OK;
        st.started = true;
    }
    return tal_thread_start({STACK_SIZE, 1, "reli_http"}, run);
}

int gw_reli_http_report_data(RELI_HTTP_SEND_CB send, uint32_t max_attempts, size_t data_bytes) {
    if (!send) {
        PR_ERR("param is invalid.");
        return OPRT_INVALID_PARM;
    }
    const int ret = add_job({.send = std::move(send),
                             .max_attempts = max_attempts,
                             .ready_ms = plat_now_ms() + FIRST_DELAY_MS,
                             .size_bytes = JOB_BYTES + data_bytes});
    if (ret == OPRT_INVALID_PARM) PR_ERR("mod is not init.");
    if (ret == OPRT_QUEUE_FULL) PR_ERR("reliable report dropped, too many wait");
    if (ret != OPRT_OK) return ret;
    state().changed.notify_all();
    return OPRT_OK;
}

int gw_http_report_meta(std::string_view name, std::string_view json) {
    return add_meta(name, json, FIRST_DELAY_MS);
}

int gw_http_report_meta_delay(std::string_view name, std::string_view json) {
    return add_meta(name, json, GATHER_MS);
}

void gw_meta_cap_set(uint32_t bits) {
    STATE_S& st = state();
    const uint32_t all = st.capability |= bits;
    PR_DEBUG("current gw_cap_full_attr: 0x%08x", all);
    // An activation to come sends the last text of a name.
    if (st.capability_told) rori_devos_add_active_attr(capability_members());
}

int gw_meta_cap_report() {
    if (state().capability_told.exchange(true)) return OPRT_OK;
    rori_devos_add_active_attr(capability_members());
    return gw_http_report_meta_delay(CAPABILITY, capability_members());
}
