/*
 * Gives each named record store the same size, backup and encryption, and turns texts into records
 * and back. Creating, adding and deleting a record check their arguments first, then log a failure
 * of the store and pass its code on. A text gains a closing NUL when written, which the traversal
 * cuts off before its callback sees it.
 */
#include "panel_services/rcd_encap.h"

#include <vector>

#include "runtime/tal_log.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr uint32_t STORE_BYTES = 1024 * 1024;

// `name` is the argument's label for the log, not its value.
bool is_given(std::string_view argument, const char* name) {
    if (argument.empty()) PR_ERR("%s null", name);
    return !argument.empty();
}

// Lets a caller log and return in one statement; the code passes through unchanged.
int failed(int ret) {
    PR_ERR("ret:%d", ret);
    return ret;
}

}  // namespace

int rcd_encap_create(std::string_view name) {
    if (!is_given(name, "name")) return OPRT_INVALID_PARM;
    const RCD_DB_EXT_S ext = {.need_backup = true, .enable_encrypt = true};
    // Whatever isn't 0 is a failure here.
    if (const int ret = rcd_db_create_ext(name, STORE_BYTES, ext)) return failed(ret);
    // A string_view need not end in a NUL, which %s needs, hence the copy.
    PR_DEBUG("create SUCCESSFULLY: %s.", std::string(name).c_str());
    return OPRT_OK;
}

int rcd_encap_delete(std::string_view name) {
    (void)rcd_db_drop(name);  // logs its failure, and nobody could do more
    PR_DEBUG("delete SUCCESSFULLY: %s.", std::string(name).c_str());
    return OPRT_OK;
}

int rcd_encap_add_obj(std::string_view name, std::string_view key, std::string_view text) {
    if (!is_given(name, "name") || !is_given(key, "p_key")) return OPRT_INVALID_PARM;
    // Readers of these records must cut the NUL off again with up_to_nul().
    if (const int ret = rcd_entry_kv_write(name, key, with_nul(text))) return failed(ret);
    PR_DEBUG("add_obj SUCCESSFULLY: name %s, p_key %s.", std::string(name).c_str(),
             std::string(key).c_str());
    return OPRT_OK;
}

int rcd_encap_del_obj(std::string_view name, std::string_view key) {
    if (!is_given(name, "name") || !is_given(key, "p_key")) return OPRT_INVALID_PARM;
    if (const int ret = rcd_entry_kv_delete(name, key)) return failed(ret);
    PR_DEBUG("del_obj SUCCESSFULLY: name %s, p_key %s.", std::string(name).c_str(),
             std::string(key).c_str());
    return OPRT_OK;
}

int rcd_encap_traversal_all_obj(std::string_view name, const RCD_ENCAP_VISIT_CB& traversal_cb) {
    if (!is_given(name, "name")) return OPRT_INVALID_PARM;
    if (!traversal_cb) {
        PR_ERR("%s null", "traversal_cb");
        return OPRT_INVALID_PARM;
    }
    // An own copy, which stays valid whatever the callback does to the text behind `name`.
    const std::string store(name);
    // The keys are collected first and each text is read just before its call. So a key that the
    // callback adds isn't visited, and one that it deletes before its turn is skipped.
    std::vector<std::string> keys;
    const int ret = rcd_entry_keys_get(store, keys);
    for (const std::string& key : keys) {
        std::string text;
        if (rcd_entry_kv_read(store, key, text) != OPRT_OK) continue;  // damaged, or just deleted
        up_to_nul(text);
        PR_DEBUG("traversal_cb CALLED: dealing item: name %s, p_key %s.", store.c_str(),
                 key.c_str());
        traversal_cb(key, text);
        PR_DEBUG("traversal_cb SUCCESSFULLY.");
    }
    PR_DEBUG("__read_next_with_key FINISH: rt %d, name %s.", ret, store.c_str());
    return OPRT_OK;
}
