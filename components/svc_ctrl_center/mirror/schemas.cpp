/*
 * Parses the DPs that a product's devices have, and keeps them as one record for each pid. Going
 * from the array to each DP and then to its property, a failure costs only the detail it concerns:
 * a DP with a valid id is kept with whatever was filled. A record is built without the lock, then
 * compared and put under it. ctrl_devs_fit follows each change once the lock is released.
 */
#include "svc_ctrl_center/mirror/schemas.h"

#include <algorithm>

#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/manager.h"

namespace {

// Lets each row of PROPERTIES have a reader, so parse_property calls it without a null check.
int read_nothing(const cJSON*, TY_CTRL_PROP_S&) {
    return OPRT_OK;
}

// All three must be real numbers; texts aren't accepted here, unlike in a product's standard
// ranges. They are checked before `prop.range` is set, so a failure leaves it alone.
int read_range(const cJSON* property, TY_CTRL_PROP_S& prop) {
    for (const char* member : {"max", "min", "scale"}) {
        if (cJSON_IsNumber(cJSON_GetObjectItem(property, member))) continue;
        PR_ERR("json_value get sub item failed");
        return OPRT_CTRL_BAD_FORM;
    }
    prop.range = {.min = json_int(property, "min"),
                  .max = json_int(property, "max"),
                  .scale = int16_t(json_int(property, "scale"))};
    return OPRT_OK;
}

int read_maxlen(const cJSON* property, TY_CTRL_PROP_S& prop) {
    // A missing "maxlen" is no error; the DP is still read as a text.
    if (!cJSON_IsNumber(cJSON_GetObjectItem(property, "maxlen")))
        PR_DEBUG("json parse maxlen fails: json_property %s.", json_text(property).c_str());
    prop.maxlen = json_int(property, "maxlen");
    PR_TRACE("json parse maxlen: %d.", prop.maxlen);
    return OPRT_OK;
}

// A missing list and one without names give different codes, but parse_dp's caller only logs them.
int read_names(const cJSON* property, TY_CTRL_PROP_S& prop) {
    const cJSON* range = json_find_array(property, "range");
    if (!range) return OPRT_INVALID_PARM;
    prop.pp_enum = json_strings(range);
    if (!prop.pp_enum.empty()) return OPRT_OK;
    PR_ERR("get array size 0");
    return OPRT_COM_ERROR;
}

constexpr struct {
    std::string_view name;
    TY_CTRL_PROP_TP prop_tp;
    int (*read)(const cJSON* property, TY_CTRL_PROP_S& prop);
} PROPERTIES[] = {
    {"bool", PROP_BOOL, read_nothing},
    {"value", PROP_VALUE, read_range},
    {"string", PROP_STR, read_maxlen},
    {"enum", PROP_ENUM, read_names},
};

int parse_property(const cJSON* property, TY_CTRL_SCHEMA_DP_S& dp) {
    const char* type = json_find_text(property, "type");
    if (!type) return OPRT_INVALID_PARM;
    for (const auto& row : PROPERTIES) {
        if (row.name != type) continue;
        // Set before the reader runs, so a DP with a bad range still has its type.
        dp.prop_tp = row.prop_tp;
        return row.read(property, dp.prop);
    }
    // An unknown type isn't a failure: the DP stays, with the `prop_tp` it started with.
    PR_DEBUG("__parse_dp_property, dp_id:%d, json type:%s is not support", dp.dp_id,
             uni_printable(type).c_str());
    return OPRT_OK;
}

// A failure keeps what was filled; without an id that is nothing.
int parse_dp(const cJSON* item, TY_CTRL_SCHEMA_DP_S& dp) {
    const uint8_t id = ctrl_dp_id(cJSON_GetObjectItem(item, "id"));
    const char* mode_text = json_find_text(item, "mode");
    const char* type_text = json_find_text(item, "type");
    // An id of 0 counts as missing. Nothing has been filled at this point, so the caller sees
    // `dp_id` 0 and drops the DP.
    if (!id || !mode_text || !type_text) {
        PR_ERR("__parse_dp_desc json parse is NULL");
        return OPRT_NOT_FOUND;
    }
    const std::string_view mode = mode_text;
    const std::string_view type = type_text;
    dp.dp_id = id;
    // Neither this line nor the next rejects a text: a mode other than "rw" and "ro" becomes
    // write-only, and a type other than "obj" and "raw" becomes T_FILE.
    dp.mode = mode == "rw" ? TY_CTRL_MODE_RW : mode == "ro" ? TY_CTRL_MODE_RO : TY_CTRL_MODE_WO;
    dp.type = type == "obj" ? T_OBJ : type == "raw" ? T_RAW : T_FILE;
    dp.trigger = json_string(item, "trigger") == "direct";
    if (dp.type != T_OBJ) return OPRT_OK;
    const cJSON* property = json_find_object(item, "property");
    // Without a "property" the item itself is searched. Its "type" is "obj" at this point, which
    // no row of PROPERTIES has, so the DP is kept without a property type.
    return parse_property(property ? property : item, dp);
}

}  // namespace

// The pointer leads into this record, so the caller must hold the schema for as long as it uses
// it.
const TY_CTRL_SCHEMA_DP_S* TY_CTRL_SCHEMA_S::find_dp(uint32_t dp_id) const {
    const auto it = std::ranges::find(dp, dp_id, &TY_CTRL_SCHEMA_DP_S::dp_id);
    return it == dp.end() ? nullptr : &*it;
}

TY_CTRL_SCHEMA_PTR rori_ctrl_get_schema_unlock(std::string_view pid) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    return mgr.schemas.find(pid);
}

std::vector<std::string> rori_ctrl_get_schema_pids() {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    return mgr.schemas.keys();
}

int __parse_single_schema(std::string_view pid, const cJSON* array) {
    if (!ctrl_is_id(pid, TY_CTRL_PID_LEN) || !cJSON_IsArray(array)) return OPRT_INVALID_PARM;
    const std::string key(pid);
    // An empty array is valid and is put as a schema without DPs.
    if (!array->child) PR_DEBUG("pid[%s] parse_single_schema schema_dp_cnt is 0", key.c_str());

    auto schema = std::make_shared<TY_CTRL_SCHEMA_S>();
    // Must be asked before the lock below is taken, as the lookup locks the same mutex. The answer
    // goes into every DP and is as of now.
    const bool is_configured = rori_ctrl_get_prod_unlock(pid) != nullptr;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, array) {
        TY_CTRL_SCHEMA_DP_S dp = {.b_custom = is_configured};
        if (const int ret = parse_dp(item, dp))
            PR_ERR("pid[%s] __parse_dp_desc_unlock failed, rt:%d, dpid:%d", key.c_str(), ret,
                   dp.dp_id);
        // Of several DPs with one id the first is kept.
        if (dp.dp_id != 0 && !schema->find_dp(dp.dp_id)) schema->dp.push_back(std::move(dp));
    }

    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    std::unique_lock lock(mgr.mutex);
    const TY_CTRL_SCHEMA_PTR before = mgr.schemas.find(pid);
    // Here the order of the DPs counts, so the same DPs in another order are put as a change. An
    // equal schema leaves the table and the devices alone.
    if (before && before->dp == schema->dp) return OPRT_OK;
    mgr.schemas.put(key, std::move(schema));
    lock.unlock();
    PR_DEBUG("put pid[%s] to schema map success", key.c_str());
    ctrl_devs_fit(pid);
    return OPRT_OK;
}

int rori_schema_delete(std::string_view pid) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    std::unique_lock lock(mgr.mutex);
    if (!mgr.schemas.take(pid)) return OPRT_NOT_FOUND;
    lock.unlock();
    PR_DEBUG("remove pid[%s] from schema map success", std::string(pid).c_str());
    ctrl_devs_fit(pid);
    // The result is that of the store alone: by now the schema is gone from the table, even if
    // this fails.
    return ctrl_store_delete(TY_CTRL_SCHMEA_NAME, pid);
}
