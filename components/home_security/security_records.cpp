/*
 * Keeps the mode, the list of ignored devices and the running time to leave under three keys of a
 * key-value store. Small tables that point at the fields serve both reading and writing. A change
 * of mode goes through security_records_write, which stops at the first step that fails, since the
 * order of its steps decides what a reader finds after an interruption.
 */
#include "home_security/security_records.h"

#include <array>

#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr char RECORD_KEY[] = "home_secu";
constexpr char IGNORED_KEY[] = "ignore_list";
constexpr char ARMING_KEY[] = "secu_arming";

// The entries point into the record, so it must outlive the table. Reading fills it through the
// same pointers, hence no const.
std::array<TY_DB_RW_S, 3> fields_of(SECURITY_RECORD_S& record) {
    return {{
        {"secu_mode", &record.mode, 33},
        {"en_def_time", &record.default_delay_s},
        {"secu_sid_str", &record.sid, 33},
    }};
}

std::array<TY_DB_RW_S, 1> arming_field(int32_t& delay_s) {
    return {{{"arm_delay", &delay_s}}};
}

int write_arm_delay(int32_t delay_s) {
    return wd_fields_write(ARMING_KEY, arming_field(delay_s));  // logs
}

int write_ignored(const std::vector<std::string>& dev_ids) {
    const int ret = wd_common_write(IGNORED_KEY, with_nul(json_text(json_array_of(dev_ids))));
    if (ret != 0) PR_ERR("__save_ignore_device_list error.");
    return ret;
}

}  // namespace

int wd_gw_home_security_if_read(SECURITY_RECORD_S& record) {
    SECURITY_RECORD_S stored;
    bool exists = false;
    int ret = wd_common_exist(RECORD_KEY, exists);
    // A missing key becomes OPRT_NOT_FOUND, which is worth a warning only; other failures are
    // errors.
    if (ret == 0) ret = exists ? wd_fields_read(RECORD_KEY, fields_of(stored)) : OPRT_NOT_FOUND;
    if (ret == OPRT_NOT_FOUND) {
        PR_WARN("home_secu read null.");
    } else if (ret != 0) {
        PR_ERR("home_secu read fails %d", ret);
    } else {
        PR_DEBUG("home_secu read success");
        // Read into a local first, so a failure leaves the caller's record alone. On success all
        // of it is replaced, and arm_delay_s becomes 0.
        record = std::move(stored);
    }
    return ret;
}

// By value, because fields_of needs a record that it may point into without const.
int wd_gw_home_security_if_write(SECURITY_RECORD_S record) {
    const int ret = wd_fields_write(RECORD_KEY, fields_of(record));
    if (ret == 0)
        PR_DEBUG("home_secu write success");
    else
        PR_ERR("home_secu write fails %d", ret);
    return ret;
}

int32_t security_arm_delay_read() {
    int32_t delay_s = 0;
    const int ret = wd_fields_read(ARMING_KEY, arming_field(delay_s));  // logs
    return ret == 0 ? delay_s : 0;
}

std::vector<std::string> security_ignored_read() {
    std::string text;
    // Whatever the failure, nobody counts as ignored then.
    if (const int ret = wd_common_read(IGNORED_KEY, text); ret != 0) {
        PR_DEBUG("read %s err. %d", IGNORED_KEY, ret);
        return {};
    }
    const JSON_PTR list(cJSON_Parse(text.c_str()));
    if (list)
        PR_DEBUG("ignore id list:%s.", json_text(list).c_str());
    else
        PR_ERR("home security ignore device list parse error.");
    return json_strings(list.get());
}

int security_records_write(const SECURITY_RECORD_S& record,
                           const std::optional<std::vector<std::string>>& ignored) {
    // No power cut may leave a list beside a mode that it isn't for, or a mode without its list.
    SECURITY_RECORD_S stored;
    // A record that can't be read counts as another mode, so an old list isn't kept on its word.
    const bool is_same_mode =
        wd_gw_home_security_if_read(stored) == 0 && stored.mode == record.mode;
    // From mode 1 to 2 the old list goes before the record is written. In the same mode a list
    // that isn't empty just overwrites the old one at the end. Without a list given, the stored
    // one stays.
    const bool is_over = ignored && (!is_same_mode || ignored->empty());
    if (const int ret = is_over ? security_key_delete(IGNORED_KEY) : 0; ret != 0) {
        PR_ERR("__clear_ignore_device_list error.");
        return ret;
    }
    if (const int ret = wd_gw_home_security_if_write(record); ret != 0) {
        PR_ERR("wd_gw_home_security_if_write error,ret:%d.", ret);
        return ret;
    }
    // Only when the list is there is the time to leave over.
    int ret = record.arm_delay_s != 0 ? write_arm_delay(record.arm_delay_s) : 0;
    if (ret == 0 && ignored && !ignored->empty()) ret = write_ignored(*ignored);
    // With a delay of 30 the key was written before the list; with 0 it is deleted only here,
    // after the list is stored.
    if (ret == 0 && record.arm_delay_s == 0) ret = security_key_delete(ARMING_KEY);
    return ret;
}

int security_key_delete(const char* key) {
    const int ret = wd_common_delete(key);
    if (ret != 0) PR_ERR("del %s err. %d", key, ret);
    return ret;
}
