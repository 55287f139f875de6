/*
 * Keeps one device info in memory and in a store, and refreshes it from the cloud. load() opens
 * the store and reads the stored JSON, fetch() asks the cloud on a pool thread, and both hand
 * their result to take(). That drops an unchanged info, and otherwise replaces the one in memory,
 * stores what came from the cloud and publishes an event, through which on_new_info() reaches the
 * registered callback. A reset closes all this until the next load().
 */
#include "panel_services/base_info.h"

#include <mutex>
#include <optional>

#include "gw_cntl/gw_cntl.h"
#include "panel_services/async_event.h"
#include "panel_services/rcd_encap.h"
#include "panel_svc/gw_thread_pool_encap.h"
#include "panel_svc/rori_base_event.h"
#include "panel_svc/utf8_tail.h"
#include "runtime/callback.h"
#include "runtime/json_find.h"
#include "runtime/listeners.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr char NAME[] = "dev_info";  // of the store, its key, the task and the subscriber
constexpr char API[] = "rori.device.screen.config.info.get";

// Ties a JSON member to the text it fills and to the limit for cutting it. A text without a row in
// FIELDS would stay empty.
struct FIELD_S {
    const char* member;
    std::string RORI_DEV_BASE_INFO_S::*text;
    size_t size_max;
};
constexpr FIELD_S FIELDS[] = {
    {"name", &RORI_DEV_BASE_INFO_S::name, 63},
    {"model", &RORI_DEV_BASE_INFO_S::model, 31},
    {"cmiitId", &RORI_DEV_BASE_INFO_S::cmiitId, 31},
};

struct STATE_S {
    GW_THRD_TEMP_HDL fetches;
    Listener<RORI_DEV_INFO_NOTIFY_CB> notify_cb;

    // Guards everything below. It is held over the record's changes too, so that no answer
    // is stored behind a reset.
    std::mutex mtx;
    // True from the opening of the store until a reset. take() refuses data while it is false.
    bool is_inited = false;
    // Empty until a valid info has been taken, and again after a reset.
    std::optional<RORI_DEV_BASE_INFO_S> info;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Each field is required: a single missing one rejects the whole result, so a half-filled info
// can't replace a good one.
std::optional<RORI_DEV_BASE_INFO_S> parse(const cJSON* result) {
    RORI_DEV_BASE_INFO_S info;
    for (const FIELD_S& field : FIELDS) {
        const char* text = json_find_text(result, field.member);
        if (!text) {
            PR_ERR("parse item FAILED: invalid data.");
            PR_ERR("__parse_data FAILED: rt %d, result %s.", OPRT_INVALID_PARM,
                   json_text(result).c_str());
            return std::nullopt;
        }
        info.*field.text = rori_ctrl_utils_cut_utf8(text, field.size_max);
    }
    PR_NOTICE("__parse_data SUCCESSFULLY: => name %s, model %s, cmiitId %s.",
              uni_printable(info.name).c_str(), uni_printable(info.model).c_str(),
              uni_printable(info.cmiitId).c_str());
    return info;
}

// Tells take() whether to write: what comes from the store is there already.
enum class FROM { store, cloud };

// The caller holds st.mtx, which isn't recursive, so nothing in here may lock it again.
int take(STATE_S& st, const cJSON* result, FROM from) {
    const std::optional<RORI_DEV_BASE_INFO_S> info = parse(result);
    if (!info) return OPRT_INVALID_PARM;
    if (!st.is_inited) {
        PR_NOTICE("not inited, CANCEL data sync.");
        return OPRT_DEV_INFO_NOT_INITED;
    }
    // Compares just the texts of the struct, after cutting, so a result that differs elsewhere is
    // neither stored nor published. An empty st.info equals no info, so the first one passes.
    if (info == st.info) {
        PR_DEBUG("no need to update due to same info.");
        return OPRT_OK;
    }
    st.info = info;
    PR_DEBUG("MEM finish sync.");

    // A failed write is logged and no more: the new info is in memory by then, and its event still
    // goes out.
    if (from == FROM::store)
        PR_DEBUG("NO rcd sync.");
    else if (const int ret = rcd_encap_add_obj(NAME, NAME, json_text(result)))
        PR_ERR("rcd_encap_add_obj FAILED: rt %d.", ret);
    else
        PR_DEBUG("RCD finish sync.");

    // The event gets its own copy, as st.info may change before the subscribers run. It must be
    // asynchronous: on_new_info() locks the mutex that is held here.
    const int ret = rori_async_publish_event(RORI_DEV_INFO_EVENT,
                                             std::make_shared<RORI_DEV_BASE_INFO_S>(*info));
    if (ret != OPRT_OK) PR_ERR("rori_async_publish_event FAILED: rt %d.", ret);
    return ret;
}

int load() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // A repeated call does nothing, so the store is read once after a start or a reset.
    if (st.is_inited) return OPRT_OK;
    if (const int ret = rcd_encap_create(NAME)) {
        PR_ERR("__init FAILED: rt %d.", ret);
        return ret;
    }
    // Has to be set before the walk, or take() would refuse the stored info.
    st.is_inited = true;
    return rcd_encap_traversal_all_obj(NAME, [&](const std::string& key, const std::string& text) {
        if (key != NAME) return;
        const JSON_PTR stored(cJSON_Parse(text.c_str()));
        if (!stored)
            PR_ERR("ty_cJSON_Parse FAILED: p_val %s.", uni_printable(text).c_str());
        else if (take(st, stored.get(), FROM::store) == OPRT_OK)
            PR_DEBUG("RCD LOADED.");
    });
}

int fetch() {
    const std::string id = get_gw_dev_id();
    if (id.empty()) {
        PR_ERR("%s null", "p_gw_dev");
        return OPRT_COM_ERROR;
    }
    const std::string body = R"({"screenId":)" + json_quoted(id) + "}";
    PR_DEBUG("START to request %s: %s.", API, body.c_str());
    JSON_PTR result;
    if (const int ret = iot_httpc_common_post(API, "1.0", {}, id, body, {}, &result)) {
        PR_ERR("FAILED to request ATOP of %s: rt %d, request %s.", API, ret, body.c_str());
        return ret;
    }
    // Locked after the request, so that nobody waits for the cloud on this mutex. If a reset came
    // in between, is_inited is false and take() drops the answer, unless a new load() has opened
    // the store again.
    const std::lock_guard lock(state().mtx);
    const int ret = take(state(), result.get(), FROM::cloud);
    if (ret != OPRT_OK) PR_ERR("__sync_data_with_lock FAILED: rt %d.", ret);
    return ret;
}

// The return value tells whether the task was queued. How the fetch itself ends is just logged.
int start_fetch() {
    PR_DEBUG("START TO SYNC.");
    const auto task = [] {
        if (fetch() == OPRT_OK)
            PR_DEBUG("FINISH SYNC.");
        else
            PR_ERR("SYNC FAILED.");
    };
    const int ret = gw_tp_encap_start_temp(&state().fetches, {NAME, task});
    if (ret != OPRT_OK) PR_ERR("gw_tp_encap_start FAILED: rt %d.", ret);
    return ret;
}

int on_new_info(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    // The bus carries an untyped pointer. The cast holds because take() publishes this very type,
    // and whoever else publishes the event must do the same.
    const auto& info = *static_cast<const RORI_DEV_BASE_INFO_S*>(data);
    PR_DEBUG("__event_sync_cb CALLED: name %s, model %s, cmiitId %s.",
             uni_printable(info.name).c_str(), uni_printable(info.model).c_str(),
             uni_printable(info.cmiitId).c_str());
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_inited = st.is_inited;
    // Released before the callback runs, so that it may call rori_dev_info_get(), which takes the
    // same mutex.
    lock.unlock();

    const RORI_DEV_INFO_NOTIFY_CB notify_cb = st.notify_cb.get();
    if (!is_inited || !notify_cb) {
        PR_DEBUG("NO user notification: is_inited %d, notify_cb %p.", is_inited,
                 callback_address(notify_cb));
        return OPRT_OK;
    }
    notify_cb(info);
    PR_DEBUG("notify_cb SUCCESSFULLY.");
    return OPRT_OK;
}

void on_reset(GW_RESET_TYPE_E) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // Cleared under the same lock as the deletion: an answer is either stored before and deleted
    // here, or comes later and is refused.
    st.is_inited = false;
    st.info.reset();
    // Only an open store can be deleted, and no sync may have opened it since the start.
    if (rcd_encap_create(NAME) == OPRT_OK) (void)rcd_encap_delete(NAME);  // always 0
    PR_DEBUG("__uninit SUCCESSFULLY.");
}

}  // namespace

int rori_dev_base_info_init() {
    int ret = reset_listen(NAME, on_reset);
    if (ret == OPRT_OK) ret = rori_base_event_subscribe(RORI_DEV_INFO_EVENT, NAME, on_new_info);
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return ret;
}

int rori_dev_info_async() {
    if (const int ret = load()) return ret;
    if (const int ret = start_fetch()) return ret;
    PR_DEBUG("rori_dev_info_async SUCCESSFULLY.");
    return OPRT_OK;
}

int rori_dev_info_init() {
    if (const int ret = load()) return ret;
    std::unique_lock lock(state().mtx);
    // A stored info is enough here, however old it is; the cloud is asked when load() has found
    // none.
    const bool is_known = state().info.has_value();
    lock.unlock();
    if (const int ret = is_known ? OPRT_OK : start_fetch()) return ret;
    PR_DEBUG("rori_dev_info_init SUCCESSFULLY.");
    return OPRT_OK;
}

int rori_dev_info_reg_notify(RORI_DEV_INFO_NOTIFY_CB notify_cb) {
    // Set before the load, which may publish the stored info; the other way round, the callback
    // could miss it.
    state().notify_cb.set(std::move(notify_cb));
    (void)load();  // the next sync tries again
    return OPRT_OK;
}

int rori_dev_info_get(RORI_DEV_BASE_INFO_S& info) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (st.info) {
        info = *st.info;
        return OPRT_OK;
    }
    const bool is_inited = st.is_inited;
    lock.unlock();

    PR_NOTICE("dev_info is not ready.");
    if (!is_inited) {
        PR_ERR("NOT inited.");
        return OPRT_DEV_INFO_NOT_INITED;
    }
    // Even a fetch that starts well gives OPRT_NOT_FOUND, as `info` hasn't been filled. The caller
    // asks again later or waits for the event.
    const int ret = start_fetch();
    return ret == OPRT_OK ? OPRT_NOT_FOUND : ret;
}
