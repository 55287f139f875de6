#include "rori_z3/hooks/user_devices.h"

#include <algorithm>
#include <mutex>

#include "runtime/json_ptr.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr char KEY[] = "uz3-devices";

using IDS = std::vector<std::string>;
using CBS = TY_Z3_CUSTOM_DEV_CBS_S;

struct STATE_S {
    std::mutex disk_mtx;  // keeps the writes in the order of the changes; taken before `mtx`
    std::mutex mtx;       // guards everything below
    std::optional<IDS> ids;
    bool takes_all = false;
    std::vector<Z3_USER_MODEL_S> models;
    CBS cbs;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int invalid() {
    PR_ERR("invalid param");
    return OPRT_INVALID_PARM;
}

int tell(auto slot, const auto&... arguments) {
    std::unique_lock lock(state().mtx);
    const auto callback = state().cbs.*slot;
    lock.unlock();
    if (callback) callback(arguments...);
    return 0;
}

// --- the list

int read_ids(IDS& ids) {
    std::string text;
    if (const int ret = wd_common_read(KEY, text)) return ret;
    const JSON_PTR array(cJSON_Parse(text.c_str()));
    if (!cJSON_IsArray(array.get())) {
        PR_ERR("parse json failed, data: %s", uni_printable(text).c_str());
        return OPRT_BAD_JSON;
    }
    ids = json_strings(array.get());
    return 0;
}

int __z3_user_wd_write(const IDS& ids) {
    const int ret = wd_common_write(KEY, with_nul(json_text(json_array_of(ids))));
    if (ret != 0) PR_ERR("wd_common_write error, key: %s, ret: %d", KEY, ret);
    return ret;
}

int set_listed(std::string_view dev_id, bool is_listed) {
    if (dev_id.empty()) return invalid();
    const std::string id(dev_id);
    STATE_S& st = state();
    const std::lock_guard disk(st.disk_mtx);
    std::unique_lock lock(st.mtx);
    if (!st.ids) {
        lock.unlock();
        PR_ERR("z3_dev_db is null");
        return OPRT_COM_ERROR;
    }
    const bool was_listed = std::ranges::count(*st.ids, id) != 0;
    if (is_listed && !was_listed) st.ids->push_back(id);
    if (!is_listed) std::erase(*st.ids, id);
    const IDS ids = *st.ids;
    lock.unlock();

    if (is_listed && was_listed) PR_WARN("z3 user device existed, dev_id: %s", id.c_str());
    return is_listed == was_listed ? 0 : __z3_user_wd_write(ids);
}

// --- a join

uint8_t limited(size_t count, const char* what) {
    if (count > Z3_USER_MAX)
        PR_WARN("%s count is out of limit, %d -> %d", what, int(count), int(Z3_USER_MAX));
    return uint8_t(std::min(count, Z3_USER_MAX));
}

size_t longest_cluster_list(const TY_Z3_DEV_IF_S& dev, size_t endpoints) {
    size_t longest = endpoints > 0;  // Basic has the number of an unused place
    for (size_t ep = 0; ep < endpoints; ++ep)
        for (size_t place = longest; place < Z3_MAX_CLUSTERS; ++place)
            if (dev.clusters[ep][place] != 0) longest = place + 1;
    return longest;
}

TY_Z3_USER_DEV_INFO_S info_of(const TY_Z3_DEV_IF_S& dev) {
    TY_Z3_USER_DEV_INFO_S info = {.dev_id = dev.nodeEuiStr,
                                  .ep_num = limited(dev.ucEndNum, "endpoint"),
                                  .node_id = dev.nodeId,
                                  .manu_name = dev.manuName,
                                  .model_id = dev.modeId,
                                  .rejoin_flag = dev.cRejoinFlag,
                                  .power_source = dev.power_source,
                                  .app_ver = dev.appVer};
    info.cluster_num = limited(longest_cluster_list(dev, info.ep_num), "cluster");
    for (size_t ep = 0; ep < info.ep_num; ++ep) {
        info.profile_id[ep] = dev.profileId[ep];
        info.device_id[ep] = dev.devid[ep];
        info.ep[ep] = dev.ucEnd[ep];
        std::copy_n(dev.clusters[ep].begin(), info.cluster_num, info.cluster_id[ep].begin());
    }
    return info;
}

}  // namespace

int rori_z3_user_dev_register(const Z3_USER_POLICY& policy, const TY_Z3_CUSTOM_DEV_CBS_S& cbs) {
    if (policy && policy->empty()) return invalid();
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_second_list = policy && !st.models.empty();
    if (!is_second_list) {
        st.takes_all |= !policy;
        st.models = policy.value_or(st.models);
        st.cbs = cbs;
    }
    lock.unlock();

    if (is_second_list) {
        PR_WARN("z3 user dev mgr had been registered");
    } else if (!policy) {
        PR_DEBUG("z3 dev mgr policy is all");
    } else {
        PR_DEBUG("z3 user dev num: %d", int(policy->size()));
        for (int index = 0; const Z3_USER_MODEL_S& model : *policy)
            PR_DEBUG("index[%d], manufacture name: %s, model id: %s", ++index,
                     model.manu_name.c_str(), model.model_id.c_str());
    }
    return 0;
}

int rori_z3_user_dev_match(std::string_view manu_name, std::string_view model) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool matches = st.takes_all || std::ranges::any_of(st.models, [&](const auto& row) {
                             return row.manu_name == manu_name && row.model_id == model;
                         });
    lock.unlock();
    if (matches) PR_DEBUG("z3 user device matched");
    return matches;
}

// --- the list

int rori_z3_user_dev_load() {
    PR_DEBUG("z3 user dev loading...");
    STATE_S& st = state();
    const std::lock_guard disk(st.disk_mtx);
    IDS ids;
    // A list that can't be read today may be readable tomorrow.
    if (read_ids(ids) == OPRT_NOT_FOUND) (void)__z3_user_wd_write(ids);  // missing is empty too
    PR_DEBUG("z3_dev_db: %s", json_text(json_array_of(ids)).c_str());
    const std::lock_guard lock(st.mtx);
    st.ids = ids;
    return 0;
}

int rori_z3_user_dev_db_is_empty() {
    IDS ids;
    const int ret = read_ids(ids);
    return ret == OPRT_NOT_FOUND || (ret == 0 && ids.empty());
}

int rori_z3_user_dev_db_clear() {
    STATE_S& st = state();
    const std::lock_guard disk(st.disk_mtx);
    std::unique_lock lock(st.mtx);
    if (st.ids) st.ids->clear();
    lock.unlock();
    const int ret = wd_common_delete(KEY);
    if (ret != 0) PR_ERR("__z3_user_wd_del err: %d", ret);
    return ret;
}

int rori_z3_user_dev_find(std::string_view dev_id) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.ids || std::ranges::count(*st.ids, dev_id) == 0) return 0;
    lock.unlock();
    PR_DEBUG("z3 user device found, dev_id: %s", std::string(dev_id).c_str());
    return 1;
}

int rori_z3_user_dev_add(std::string_view dev_id) {
    return set_listed(dev_id, true);
}

int rori_z3_user_dev_del(std::string_view dev_id) {
    return set_listed(dev_id, false);
}

// --- events

int rori_z3_user_dev_join(const TY_Z3_DEV_IF_S& dev) {
    PR_DEBUG("z3 user dev join");
    const int ret = rori_z3_user_dev_add(dev.nodeEuiStr);
    if (ret != 0) PR_ERR("rori_z3_user_dev_add err: %d", ret);
    return ret != 0 ? ret : tell(&CBS::user_dev_join_cb, info_of(dev));
}

int rori_z3_user_dev_leave(std::string_view dev_id) {
    PR_DEBUG("z3 user dev leave");
    const int ret = rori_z3_user_dev_del(dev_id);
    if (ret != 0) PR_ERR("rori_z3_user_dev_del err: %d", ret);
    return ret != 0 ? ret : tell(&CBS::user_dev_leave_cb, dev_id);
}

int rori_z3_user_dev_report(const TY_APS_FRAME_S& frame) {
    PR_DEBUG("z3 user dev report");
    return tell(&CBS::user_dev_report_cb,
                TY_ZIGBEE_ZCL_FRAME_S{.dev_id = zb_eui64_text(frame.eui64),
                                      .node_id = frame.nodeId,
                                      .profile_id = frame.profileId,
                                      .cluster_id = frame.clusterId,
                                      .src_ep = frame.srcEp,
                                      .dst_ep = frame.dstEp,
                                      .group_id = frame.groupId,
                                      .cmd_type = uint8_t(frame.cmdType - 1),
                                      .command = frame.cmdId,
                                      .frame_type = frame.sendMode,
                                      .manu_code = frame.mfrCode,
                                      .disable_ack = frame.noApsRetry,
                                      .msg = frame.data});
}

int rori_z3_user_dev_notify() {
    return tell(&CBS::user_dev_notify_cb);
}

int rori_z3_user_dev_upgrade_end(std::string_view dev_id, int status, uint8_t version) {
    return tell(&CBS::user_dev_upgrade_end_cb, dev_id, status, version);
}
