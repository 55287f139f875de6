/*
 * Checks and logs what the protocol layers pass in, then hands it to the registry, heartbeat, bind
 * or cloud code. Calls for single members share find(): get() copies a value out, and store()
 * changes the record through the registry. While gw_mgr_get_engr_mode() holds, the installer's
 * callbacks hear of versions and may take over upgrades. The flag dp_cache_pend ties two calls
 * together: a heartbeat has the manager wake a device that has it set, and a successful publish
 * clears it.
 */
#include "subdev/subdev_api.h"

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_reliable.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/cloud/subdev_upgrade_schema.h"
#include "subdev/cloud/subdev_versions.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_bind_engr.h"
#include "subdev/subdev_ext_api.h"

namespace {

constexpr uint32_t WAKEUP_S = 10;

bool is_missing(std::string_view id) {
    if (id.empty()) PR_ERR("id is null");
    return id.empty();
}

// Logs the reason for a refusal. No parts at all are fine, and so are exactly SUBDEV_ATTR_MAX.
bool are_sound(std::string_view ver, std::span<const SUBDEV_ATTR_S> attrs) {
    if (attrs.size() > SUBDEV_ATTR_MAX) {
        PR_ERR("attr_num is invalid %d", int(attrs.size()));
        return false;
    }
    if (uni_is_valid_version(ver)) return true;
    PR_ERR("ver is invalid");
    return false;
}

void log_parts(std::span<const SUBDEV_ATTR_S> attrs) {
    for (const SUBDEV_ATTR_S& part : attrs)
        PR_DEBUG("attr:%d version:%s", part.tp, uni_printable(part.ver).c_str());
}

// Outside that mode the callbacks are empty, so callers test the one they need before using it.
ENGR_SUBDEV_CBS_S installer() {
    return gw_mgr_get_engr_mode() ? subdev_bind_engr_get_cbs() : ENGR_SUBDEV_CBS_S{};
}

// Null unless the cloud holds commands for the device, and its manager can wake it.
SUBDEV_NODE_PTR with_cached_dps(std::string_view id) {
    if (!gw_subdev_get_mgr_cbs().dev_wakeup) return nullptr;
    SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    return node && node->dp_cache_pend ? node : nullptr;
}

// The caller may use the node only if the result is 0; an empty id is refused without a lookup.
int find(std::string_view id, SUBDEV_NODE_PTR& node) {
    if (!id.empty()) return subdev_core_find_node(id, node);
    PR_ERR("Param null");
    return OPRT_INVALID_PARM;
}

// Writes the output on failure too, as T{}: for an unknown id a bool becomes false, a number 0 and
// a pointer null. The caller's old value therefore doesn't survive, and the member function runs
// only on a node that was found.
template <class T, class Get>
int get(std::string_view id, T& out, Get member) {
    SUBDEV_NODE_PTR node;
    const int ret = find(id, node);
    out = ret == 0 ? T(member(*node)) : T{};
    return ret;
}

// Gives the error of the lookup, or else the result of the update. The callers' lambdas capture
// their arguments by reference, so the change has to run before this returns.
int store(std::string_view id, const SUBDEV_CHANGE_CB& change) {
    SUBDEV_NODE_PTR node;
    const int ret = find(id, node);
    if (ret != 0) PR_ERR("dev %.*s not find", int(id.size()), id.data());
    return ret == 0 ? subdev_core_sto_if_update(node, change) : ret;
}

}  // namespace

// --- membership

int rori_iot_gw_bind_dev_ex(uint8_t tp, uint32_t uddd, uint32_t uddd2, std::string_view id,
                            std::string_view pk, std::string_view ver,
                            std::span<const SUBDEV_ATTR_S> attrs, bool oem, std::string_view fk,
                            int attr_flag) {
    if (id.empty() || pk.empty()) {
        PR_ERR("%s is null!", id.empty() ? "id" : "pk");
        return OPRT_INVALID_PARM;
    }
    // Logged ahead of are_sound(), so that a call with both a bad type and a bad version shows
    // both in the log. One error is then recorded under the id, which is why an empty id had to be
    // refused earlier.
    if (tp > DEV_TYPE_MAX) PR_ERR("tp is invalid %d", tp);
    if (!are_sound(ver, attrs) || tp > DEV_TYPE_MAX) {
        subdev_log_seq_record_err(id, OPRT_INVALID_PARM);
        return OPRT_INVALID_PARM;
    }
    // The version is printed as it is, since are_sound() has accepted it; the two ids have only
    // been tested for being empty and go through uni_printable.
    PR_NOTICE("bind device type:%d uddd:0x%08x uddd2:0x%08x pid:%s. devid:%s ver:%.*s", tp, uddd,
              uddd2, uni_printable(pk).c_str(), uni_printable(id).c_str(), int(ver.size()),
              ver.data());
    log_parts(attrs);
    return gw_subdev_bind_dev({.tp = tp,
                               .uddd = uddd,
                               .uddd2 = uddd2,
                               .id = id,
                               .pk = pk,
                               .fk = fk,
                               .ver = ver,
                               .attrs = attrs,
                               .oem = oem,
                               .attr_flag = attr_flag});
}

int rori_iot_gw_unbind_dev(std::string_view id) {
    if (is_missing(id)) return OPRT_INVALID_PARM;
    const SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    // An unknown device and one that is known but not bound yet give the same result.
    if (!node || node->state() != SUBDEV_BOUND) {
        PR_ERR("dev %.*s not exit or bind", int(id.size()), id.data());
        return OPRT_SUBDEV_NOT_BOUND;
    }
    const int ret = gw_subdev_unbind_sync(id);
    // The pointer taken before the unbind keeps the node readable, so is_gone() can be asked even
    // if the registry has let go of it.
    if (ret == 0 || node->is_gone()) return ret;
    // Reached when the unbind failed and the node remains. An error of this step is just logged,
    // as the caller is to get the one of the unbind.
    if (const int offline = gw_subdev_online_stat_update(id, false, false); offline != 0)
        PR_ERR("gw_subdev_online_stat_update err:%d", offline);
    return ret;
}

// An empty id counts as an absent device and gives 0, not an error code, because callers read the
// result as yes or no.
int rori_iot_subdev_exist(std::string_view id) {
    if (is_missing(id)) return 0;
    if (subdev_core_find_node(id)) return 1;
    PR_DEBUG("dev %.*s not exit", int(id.size()), id.data());
    return 0;
}

int rori_iot_get_subdev_num() {
    return subdev_limit_get_cur();
}

int rori_iot_get_subdev_sto_num() {
    return subdev_sto_if_num();
}

// --- versions and firmware

int rori_iot_gw_subdev_update_versions_ex(std::string_view id, std::string_view ver,
                                          std::span<const SUBDEV_ATTR_S> attrs, bool force,
                                          int attr_flag) {
    if (!are_sound(ver, attrs) || is_missing(id)) return OPRT_INVALID_PARM;
    PR_DEBUG("update device versions. devid:%.*s ver:%.*s", int(id.size()), id.data(),
             int(ver.size()), ver.data());
    log_parts(attrs);
    // The installer is told in addition to the update below, not in its place.
    if (const auto tell = installer().engr_ver_notify_cb) tell(id, ver, attrs, force);
    return gw_subdev_update_versions({id, ver, attrs, force, attr_flag});
}

void rori_iot_gw_subdev_update_local(std::string_view id) {
    gw_subdev_update_local(id);
}

int rori_iot_gw_subdev_upgrade_start(std::string_view id, const FW_UG_S& info, GET_FILE_CB get_file,
                                     UPGRADE_NOTIFY_CB notify, bool report_progress,
                                     uint32_t max_block) {
    // Here the installer's function replaces the usual one. It gets the same arguments, and the
    // two callbacks are moved into whichever is chosen.
    auto start = installer().engr_upgrade_cb;
    if (!start) start = rori_svc_upgrade_start;
    return start(id, info, std::move(get_file), std::move(notify), report_progress, max_block);
}

int rori_iot_reg_subdev_schema_cb(std::function<void(std::string_view id)> tell) {
    return subdev_schema_reg_cb(std::move(tell));
}

// --- signs of life

int rori_iot_fresh_dev_hb(std::string_view id) {
    // A heartbeat that is refused ends here: it neither counts as an answer for the repeated
    // commands nor wakes the device.
    if (const int ret = subdev_hb_ol_fresh_dev_hb(id); ret != 0) return ret;
    dp_reliable_heard(id);
    // The flag stays set, so the next heartbeat asks again until the commands have been fetched.
    if (with_cached_dps(id))
        (void)gw_subdev_get_mgr_cbs().dev_wakeup(id, WAKEUP_S);  // or next time
    return 0;
}

int rori_iot_dev_online_stat_update(std::string_view id, int online, bool force) {
    // Other numbers, such as 2 or -1, are refused and not taken for online.
    if (id.empty() || (online != 0 && online != 1)) return OPRT_INVALID_PARM;
    return subdev_hb_ol_tell_stat(id, online, force);
}

int rori_iot_get_dev_online_status(std::string_view id, bool& online) {
    if (id.empty()) return OPRT_INVALID_PARM;
    // Whatever the lookup fails with becomes -1, so that it differs from the -2 of an empty id.
    if (gw_subdev_is_online(id, online) == 0) return 0;
    PR_ERR("device %.*s is not found", int(id.size()), id.data());
    return OPRT_COM_ERROR;
}

int rori_iot_set_dev_hb_cfg(std::string_view id, uint32_t timeout_s, uint32_t query_max,
                            bool low_power) {
    return subdev_hb_ol_set_dev_hb_cfg(id, timeout_s, query_max, low_power);
}

int rori_iot_subdev_hb_init(SUBDEV_HB_QUERY_CB query, uint32_t min_interval_ms) {
    return gw_subdev_sys_mag_hb_init(std::move(query), min_interval_ms);
}

int rori_iot_subdev_set_hb_stat(bool pause) {
    return subdev_hb_ol_set_hb_stat(pause);
}

int rori_iot_subdev_cache_dp_publish(std::string_view id) {
    const SUBDEV_NODE_PTR node = with_cached_dps(id);
    // Cleared only after the cloud has accepted the request; after a failure the flag stays for
    // another try, although the result is 0 then too.
    if (node && http_subdev_cache_dp_publish(id) == 0) node->dp_cache_pend = false;
    return 0;
}

int rori_iot_subdev_sigmesh_get_key(GW_SIGMESH_IF_S& out) {
    return subdev_sigmesh_get_key(out);
}

// --- single members

int gw_subdev_get_num(uint32_t& bound, uint32_t& not_bound) {
    return subdev_core_get_num(bound, not_bound);
}

int gw_subdev_exist(std::string_view id, bool& exists) {
    // The lambda runs just for a node that was found, and get() supplies the false. Unlike
    // rori_iot_subdev_exist, an unknown device also gives an error as the result.
    return get(id, exists, [](const SUBDEV_NODE_S&) { return true; });
}

int gw_subdev_get_if(std::string_view id, DEV_IF_PTR& out) {
    return get(id, out, [](const SUBDEV_NODE_S& node) { return node.dev_if(); });
}

int gw_subdev_get_bind_stat(std::string_view id, bool& bound) {
    return get(id, bound, [](const SUBDEV_NODE_S& node) { return node.dev_if()->bind; });
}

int gw_subdev_get_dev_type(std::string_view id, uint8_t& tp) {
    return get(id, tp, [](const SUBDEV_NODE_S& node) { return node.dev_if()->tp; });
}

int gw_subdev_get_cache_pend(std::string_view id, bool& pending) {
    // The load gives the lambda a plain value to return, as an atomic can't be copied.
    return get(id, pending, [](const SUBDEV_NODE_S& node) { return node.dp_cache_pend.load(); });
}

int gw_subdev_set_cache_pend(std::string_view id, bool pending) {
    SUBDEV_NODE_PTR node;
    const int ret = find(id, node);
    // Set directly in the node and not through store(), so the stored record isn't updated for it.
    if (ret == 0) node->dp_cache_pend = pending;
    return ret;
}

int gw_subdev_set_uddd(std::string_view id, uint32_t uddd) {
    PR_DEBUG("set dev %.*s uddd 0x%08x", int(id.size()), id.data(), uddd);
    return store(id, [&](DEV_IF_S& dev) { dev.uddd = uddd; });
}

int gw_subdev_set_uddd_uddd2(std::string_view id, uint32_t uddd, uint32_t uddd2) {
    PR_DEBUG("set dev %.*s uddd 0x%08x uddd2 0x%08x", int(id.size()), id.data(), uddd, uddd2);
    // Both values go into one change, so the record is updated once, with the pair together.
    return store(id, [&](DEV_IF_S& dev) {
        dev.uddd = uddd;
        dev.uddd2 = uddd2;
    });
}

int rori_iot_ext_dp_cntl_clear_flag(std::string_view id, uint8_t dpid) {
    const auto dev = get_dev_cntl(id);
    DP_CNTL_S* dp = dev ? dev->find(dpid) : nullptr;
    // An unknown device and a DP that it doesn't have give the same result.
    if (!dp) return OPRT_NOT_FOUND;
    // Declared after dev, so the mutex is released before this reference to its owner is dropped.
    const std::lock_guard lock(dev->mtx);
    dp->state = LAST_CMD_E::over;  // whoever has taken it over answers for it
    return 0;
}
