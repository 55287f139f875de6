/*
 * Serves the panel's language from memory and keeps a copy in a record store, from which the next
 * start restores it. Init opens the store, registers for resets and loads last. A set changes
 * memory and record under one mutex and publishes after releasing it. A reset swaps the store for
 * an empty one and leaves the memory alone.
 */
#include "panel_services/language.h"

#include <mutex>

#include "panel_services/rcd_encap.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

constexpr char TY_GW_CC_LANG_FILE[] = "gw_cc_language";
constexpr char KEY[] = "data";

struct STATE_S {
    std::mutex mtx;  // guards the language, and is held over its record so that the two agree
    std::string lang = "zh";
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// A record that can't be read, or that is empty, leaves the language as it is, so a first start
// runs with "zh".
void load() {
    PR_DEBUG("start load gw cc language config");
    const std::lock_guard lock(state().mtx);
    std::string stored;
    const int ret = rcd_entry_kv_read(TY_GW_CC_LANG_FILE, KEY, stored);
    // rcd_encap_add_obj() stores each text with a NUL behind it, which has to go again before the
    // text is used.
    up_to_nul(stored);
    if (ret != OPRT_OK)
        PR_DEBUG("rcd_entry_kv_read fails %s %d", KEY, ret);
    else if (stored.empty())
        PR_ERR("__common_rcd_read :%s result is null", KEY);
    else
        state().lang = stored;
}

int store(const std::string& lang) {
    const std::lock_guard lock(state().mtx);
    // Memory changes first and isn't rolled back: after a failed write the new language holds
    // until the restart.
    state().lang = lang;
    const int ret = rcd_encap_add_obj(TY_GW_CC_LANG_FILE, KEY, lang);
    if (ret == OPRT_OK)
        PR_DEBUG("rcd: %s write %s success", TY_GW_CC_LANG_FILE, KEY);
    else
        PR_ERR("rcd_entry_kv_write %s fail %d.", KEY, ret);
    return ret;
}

void on_reset(GW_RESET_TYPE_E type) {
    PR_NOTICE("reset_type: %d", type);
    // Who sets the panel up for the next home may have chosen the language already.
    if (reset_kind(type).goes_on) return;
    PR_NOTICE("delete all db");
    // Held over both steps, so that no store() writes between the delete and the create.
    const std::lock_guard lock(state().mtx);
    (void)rcd_encap_delete(TY_GW_CC_LANG_FILE);  // always 0
    LOG_CALL(rcd_encap_create(TY_GW_CC_LANG_FILE));
}

}  // namespace

int gw_cc_lang_init() {
    int ret = rcd_encap_create(TY_GW_CC_LANG_FILE);
    if (ret == OPRT_OK) ret = reset_listen(TY_GW_CC_LANG_FILE, on_reset);
    if (ret != OPRT_OK) {
        PR_ERR("call %s return %d", "_gw_cc_lang_storage_init()", ret);
        return ret;
    }
    load();
    PR_NOTICE("gw cc language init success");
    return OPRT_OK;
}

int gw_cc_lang_set(std::string_view lang) {
    if (lang.empty()) {
        PR_ERR("%s is null!", "lang");
        return OPRT_INVALID_PARM;
    }
    const std::string shown = uni_printable(lang);
    PR_NOTICE("set language :%s", shown.c_str());
    // The event carries a std::string pointer, so the text is copied into one that outlives the
    // call.
    std::string text(lang);
    const int stored = store(text);
    PR_DEBUG("publish lang change to %s", shown.c_str());
    // The mutex is free again here, so a listener may call gw_cc_lang_get() in this thread without
    // a deadlock. A failed write doesn't stop the event, since the memory has changed.
    const int published = ty_publish_event(TY_EVENT_CC_LANG_CHANGE, &text);
    return stored != OPRT_OK ? stored : published;
}

int gw_cc_lang_get(std::string& lang) {
    const std::lock_guard lock(state().mtx);
    lang = state().lang;
    return OPRT_OK;
}
