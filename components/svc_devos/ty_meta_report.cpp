#include "svc_devos/ty_meta_report.h"

#include <cmath>
#include <cstring>
#include <mutex>
#include <string>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/cloud_requests.h"

namespace {

constexpr uint64_t REPORT_MS = 5000;

struct STATE_S {
    std::mutex mtx;  // guards `set`; held while the stored set is read
    JSON_PTR set;    // {"metas":{name:value}}; null: as stored
    DELAYED_WORK_HANDLE report;
};

void report_metas();

void forget(GW_RESET_TYPE_E) {
    PR_DEBUG("reset meta in kv");
    if (const int ret = wd_common_delete(META_REPORT_KEY); ret != 0) PR_ERR("ret:%d", ret);
}

STATE_S* create_state() {
    auto* st = new STATE_S;
    int ret = tal_workq_init_delayed(WORKQ_SYSTEM, report_metas, st->report);
    if (ret == 0) ret = reset_listen("meta", forget);
    if (ret != 0) PR_ERR("ret:%d", ret);
    return st;
}

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static STATE_S* st = create_state();
    return *st;
}

cJSON* metas_of(const JSON_PTR& set) {
    return cJSON_GetObjectItemCaseSensitive(set.get(), "metas");
}

JSON_PTR load() {
    std::string text;
    const int ret = wd_common_read(META_REPORT_KEY, text);
    if (ret != 0 && ret != OPRT_NOT_FOUND) PR_ERR("read %s err:%d", META_REPORT_KEY, ret);
    JSON_PTR set(cJSON_ParseWithLength(text.data(), text.size()));
    if (cJSON_IsObject(metas_of(set))) return set;
    set.reset(cJSON_CreateObject());
    cJSON_AddObjectToObject(set.get(), "metas");
    return set;
}

int start_report() {
    return tal_workq_start_delayed(state().report, REPORT_MS, TIMER_ONCE);
}

// Numbers count by their integer part. Two lists or two objects count as the
// same: nobody compares them.
bool is_same(const cJSON* a, const cJSON* b) {
    if (cJSON_IsNumber(a) && cJSON_IsNumber(b))
        return std::trunc(a->valuedouble) == std::trunc(b->valuedouble);
    if (cJSON_IsString(a) && cJSON_IsString(b)) return strcmp(a->valuestring, b->valuestring) == 0;
    return (a->type & 0xFF) == (b->type & 0xFF);  // true and false are two types
}

bool merge(cJSON* metas, const cJSON* meta) {
    cJSON* known = cJSON_GetObjectItemCaseSensitive(metas, meta->string);
    if (!known) {
        cJSON_AddItemToObject(metas, meta->string, cJSON_Duplicate(meta, true));
        return true;
    }
    if (is_same(known, meta)) return false;
    cJSON_ReplaceItemInObjectCaseSensitive(metas, meta->string, cJSON_Duplicate(meta, true));
    return true;
}

// Without the lock, since updates mustn't wait for the cloud. An update in the
// meantime keeps the set and has started the next report.
void report_metas() {
    if (get_gw_active_stat() != GW_STAT_ACTIVE) return (void)start_report();
    STATE_S& st = state();
    JSON_PTR sent;
    {
        const std::lock_guard lock(st.mtx);
        sent.reset(cJSON_Duplicate(st.set.get(), true));
    }
    if (!sent) return;

    PR_DEBUG("report meta to cloud");
    const std::string text = json_text(sent);
    if (http_meta_save(sent.get()) != 0) return (void)start_report();
    if (const int ret = wd_common_write(META_REPORT_KEY, text); ret != 0) {
        PR_ERR("write %s err:%d", META_REPORT_KEY, ret);
        return;
    }
    const std::lock_guard lock(st.mtx);
    if (json_text(st.set) == text) st.set.reset();
}

}  // namespace

int ty_meta_report_init() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.set = load();
    const std::string text = json_text(st.set);
    lock.unlock();
    PR_DEBUG("meta in kv %s", text.c_str());
    return 0;
}

int ty_meta_report_update(const cJSON* metas, int mode) {
    if (!cJSON_IsObject(metas)) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    bool need_report = mode == META_REPORT_ALWAYS;
    {
        const std::lock_guard lock(st.mtx);
        if (!st.set) st.set = load();
        const cJSON* meta = nullptr;
        cJSON_ArrayForEach(meta, metas) need_report |= merge(metas_of(st.set), meta);
    }
    PR_DEBUG("need_report %d mode %d", need_report, mode);
    return need_report ? start_report() : 0;
}
