/*
 * Runs and failures take two ways into the sequence. A run waits in a ring in memory and becomes
 * fields only when the timer expires; a failure's fields are added at once and need just the
 * flush. One mutex covers the ring, both counters and the adding of fields. Both ways end by
 * arming the same timer, whose callback empties the ring and flushes.
 */
#include "scene_linkage/run/exe_log.h"

#include <atomic>
#include <deque>
#include <mutex>
#include <utility>

#include "runtime/json_shown.h"
#include "runtime/log_call.h"
#include "runtime/queue_timer.h"
#include "runtime/uni_text.h"
#include "svc_rori_cloud/cloud_log.h"

namespace {

constexpr std::string_view SEQUENCE = "linkage_info";
constexpr size_t RING_SIZE = 64;
constexpr size_t ERROR_ID_LEN = 21;
constexpr int64_t GATHER_MS = 10'000;

enum FIELD_E : uint8_t {
    FIELD_RULE_ID = 0,
    FIELD_COND_ID = 1,
    FIELD_TIME = 2,
    FIELD_ATTR = 4,
    FIELD_DETAIL = 5,
    FIELD_RUN_NUMBER = 9,
    FIELD_ERROR_CODE = 36,
    FIELD_ERROR_KIND = 37,
    FIELD_ERROR_TEXT = 38,
    FIELD_ERROR_NUMBER = 39,
};

void write_out();

GW_THRD_POOL_HDL log_thread() {
    GW_THRD_POOL_HDL thread = nullptr;
    LOG_CALL(gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, "sce_lnk_log_upload", thread));
    return thread;
}

struct STATE_S {
    std::atomic<bool> inited = false;
    QueueTimer timer{log_thread(), write_out};
    // Guards everything below, and keeps the fields of a record together in the sequence.
    std::mutex mtx;
    std::deque<SCENE_LINKAGE_EXE_LOG_S> ring;
    uint32_t runs = 0;
    uint32_t errors = 0;
};

// Made on first use, which also fetches the timer's thread, and never destroyed, so a late call or
// timer at exit still finds it.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Only a bad name would fail.
void add(FIELD_E field, int64_t number, LOG_SEQ_KIND_E kind = LOG_SEQ_DECIMAL) {
    (void)log_seq_add_num(SEQUENCE, field, kind, number);
}

void add_text(FIELD_E field, std::string_view text) {
    if (!text.empty()) (void)log_seq_add_str(SEQUENCE, field, LOG_SEQ_TEXT, text);
}

// Call with the lock held, or the fields of two records mix. An empty rule id and a negative
// detail are left out, but a `cond_id` of -1 is written.
void add_run(const SCENE_LINKAGE_EXE_LOG_S& log, uint32_t number) {
    add(FIELD_TIME, log.exe_time, LOG_SEQ_TIME);
    add(FIELD_COND_ID, log.cond_id);
    add(FIELD_ATTR, log.attr, LOG_SEQ_HEX);
    add_text(FIELD_RULE_ID, log.rule_id);
    if (log.detail >= 0) add(FIELD_DETAIL, log.detail);
    add(FIELD_RUN_NUMBER, number);
}

void write_out() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto runs = std::exchange(st.ring, {});
    // Numbers are given here and not on append, so a run pushed out of the ring takes none: of the
    // first 70 runs within one wait, 6 are dropped and the rest become 1 to 64.
    for (const SCENE_LINKAGE_EXE_LOG_S& log : runs) add_run(log, ++st.runs);
    // `runs` is local by now, so the debug line and the flush need no lock, and callers that
    // append don't wait for them.
    lock.unlock();
    if (!runs.empty())
        PR_DEBUG("Ready Upload, logNum :%d, first ruleId:%s", int(runs.size()),
                 uni_printable(runs.front().rule_id).c_str());
    LOG_CALL(log_seq_flush(SEQUENCE));
}

}  // namespace

int scene_linkage_seq_log_init() {
    // Opens the way for runs only; failures don't look at this flag.
    state().inited = true;
    return 0;
}

void scene_linkage_seq_log_append(const SCENE_LINKAGE_EXE_LOG_S& log) {
    STATE_S& st = state();
    if (!st.inited) {
        PR_ERR("[%s] wrong, error !!!", "mag.init == TRUE");
        return;
    }
    PR_DEBUG("append log, ruleId: %s, condId: %d", uni_printable(log.rule_id).c_str(), log.cond_id);
    {
        const std::lock_guard lock(st.mtx);
        if (st.ring.size() == RING_SIZE) st.ring.pop_front();
        st.ring.push_back(log);
    }
    // Armed after the lock is released, since `write_out` takes the same mutex.
    st.timer.within(GATHER_MS);
}

void scene_linkage_seq_log_err(std::string_view rule_id, LINKAGE_ERR_KIND_E kind, int code,
                               std::string_view text) {
    STATE_S& st = state();
    {
        const std::lock_guard lock(st.mtx);
        // A longer id is cut to its first 21 bytes; a shorter one stays whole.
        add_text(FIELD_RULE_ID, rule_id.substr(0, ERROR_ID_LEN));
        add(FIELD_ERROR_CODE, code);
        add(FIELD_ERROR_KIND, kind);
        add_text(FIELD_ERROR_TEXT, text);
        // Failures have a count of their own, raised under the lock so that the numbers follow the
        // order in the sequence.
        add(FIELD_ERROR_NUMBER, ++st.errors);
    }
    st.timer.within(GATHER_MS);
}

void scene_linkage_exe_failure(std::string_view rule_id, int code, std::string_view text) {
    scene_linkage_seq_log_err(rule_id, LINKAGE_ERR_OF_RUN, code, text);
    scene_linkage_seq_log_exe_err_print(rule_id, code);
}

void scene_linkage_seq_log_cond_detect_print(std::string_view dev_id, std::string_view dps,
                                             int linkage_type, int code) {
    PR_DEBUG("LINKAGE | EXE_INFO | P:37 | cond detect | ERR:%d | [ devId:%s, dp_cmd:%s, type:%d ]",
             code, uni_printable(dev_id).c_str(), dps_shown(dps).c_str(), linkage_type);
}

void scene_linkage_seq_log_exe_err_print(std::string_view rule_id, int code) {
    PR_DEBUG("LINKAGE | EXE_INFO | P:36 | linkage exe error code | ERR:%d | [ ruleId:%s ]", code,
             uni_printable(rule_id).c_str());
}

void scene_linkage_seq_log_exe_info_print(const SCENE_LINKAGE_EXE_LOG_S& log) {
    PR_DEBUG("LINKAGE | EXE_INFO | P:8 | linkage exe info | ERR:0 | [ ruleId:%s ]",
             uni_printable(log.rule_id).c_str());
}
