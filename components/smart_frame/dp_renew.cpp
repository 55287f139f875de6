/*
 * Moves what is known of a device from its old record into one built on a new schema. The old
 * record is held against sending while each DP found in both is copied, values and commands going
 * through their JSON text. Then the caller's exchange runs, and the sync starts if that succeeded.
 */
#include "smart_frame/dp_renew.h"

#include "runtime/json_ptr.h"
#include "smart_frame/dp_sync.h"
#include "smart_frame/dp_value.h"

namespace {

// By its text, for the new schema may order the names of an enum otherwise.
bool convert(const DP_SCHEMA_S& from, const DP_PROP_S& value, const DP_SCHEMA_S& to,
             DP_PROP_S& out) {
    std::string dps = "{";
    if (dp_print_member(from, value, DP_PRINT_SYNC, dps) != 0) return false;
    dps += '}';
    const JSON_PTR json(cJSON_Parse(dps.c_str()));
    OBJ_DP_S read;
    // The text holds a single member, so the child is the whole value. On failure `out` keeps what
    // it had.
    if (!json || dp_value_from_json(to, json->child, read) != 0 || dp_value_check(to, read) != 0)
        return false;
    dp_value_store(read, out);
    return true;
}

void take_over(const DP_CNTL_S& old, DP_CNTL_S& dp) {
    const DP_DESC_S &was = old.dp_desc, &is = dp.dp_desc;
    if (was.type != is.type || was.prop_tp != is.prop_tp) return;
    dp.short_rule = old.short_rule;
    dp.long_rule = old.long_rule;
    dp.update_ms = old.update_ms;
    if (is.type != T_OBJ) return;
    if (old.pv_stat != PV_NONE && convert(*old.schema, old.prop, *dp.schema, dp.prop))
        dp.pv_stat = old.pv_stat == PV_CONFIRMED ? PV_CONFIRMED : PV_LOCAL;
    DP_PROP_S set_prop;
    if (old.state == LAST_CMD_E::none || !convert(*old.schema, old.set_prop, *dp.schema, set_prop))
        return;
    // The converted value is written after this copy, so it stands whatever the copy brought
    // along.
    static_cast<DP_LAST_CMD_S&>(dp) = old;
    dp.set_prop = set_prop;
}

}  // namespace

int dp_renew(std::string_view dev_id, DEV_CNTL_S& renewed, const std::function<int()>& exchange) {
    std::shared_ptr<DEV_CNTL_S> old;
    std::unique_lock held = dev_cntl_hold(dev_id, old);
    if (old) {
        const std::lock_guard lock(old->mtx);  // nobody else sees the new one yet
        for (DP_CNTL_S& dp : renewed.dps)
            if (const DP_CNTL_S* known = old->find(dp.dp_desc.id)) take_over(*known, dp);
        renewed.reliable_pending = old->reliable_pending.load();
        renewed.orders = old->orders.load();
        renewed.announced_ms = old->announced_ms;
        renewed.powered_ms = old->powered_ms;
        renewed.appliance = old->appliance;
    }
    const int ret = exchange();
    // Without an old record nothing may be locked, and unlocking an empty lock would throw.
    if (held) held.unlock();
    if (ret == 0) (void)sf_start_dp_sync();  // logs
    return ret;
}
