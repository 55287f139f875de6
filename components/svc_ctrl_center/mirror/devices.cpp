#include "svc_ctrl_center/mirror/devices.h"

#include <algorithm>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "panel_services/broadcast_proxy.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/mirror/device_record.h"
#include "svc_ctrl_center/mirror/manager.h"

namespace {

// Other panels and IR blasters hear this panel's broadcasts.
constexpr std::string_view BROADCAST_CATEGORIES[] = {"dgnzk", "wnykq"};

auto route_of(const RORI_DEV_DATA_S& dev) {
    return std::tie(dev.communicate, dev.dev_if.node_id, dev.dev_if.id);
}

// `before` is the record that it replaces, or null.
RORI_DEV_PTR show(TY_CTRL_MGR_S& mgr, const RORI_DEV_PTR& before, RORI_DEV_DATA_S dev) {
    const auto now = std::make_shared<const RORI_DEV_DATA_S>(std::move(dev));
    if (!before || route_of(*before) != route_of(*now)) {
        if (before) mgr.routes.erase(route_of(*before));
        mgr.routes.insert(route_of(*now));
    }
    mgr.devs.put(now->dev_if.id, now);
    return now;
}

// Gives the record the entries of its product's schema; while that is missing, those that the
// product's configuration names. Value and name stay where id and type do.
void fit(const TY_CTRL_MGR_S& mgr, RORI_DEV_DATA_S& dev) {
    RORI_DEV_DATA_S before;
    before.dp.swap(dev.dp);
    const auto add = [&](uint8_t dp_id, TY_CTRL_PROP_TP type) {
        TY_CTRL_DEV_DP_S* kept = before.find_dp(dp_id);
        if (kept && kept->type == type)
            dev.dp.push_back(std::move(*kept));
        else
            dev.dp.push_back({dp_id, type, rori_ctrl_dp_value_zero(type)});
    };
    if (const auto schema = mgr.schemas.find(dev.pid)) {
        for (const TY_CTRL_SCHEMA_DP_S& dp : schema->dp) add(dp.dp_id, dp.prop_tp);
    } else if (const auto prod = mgr.prods.find(dev.pid)) {
        for (const RORI_CTRL_STD_DP_CFG_S& entry : prod->entries)
            if (!dev.find_dp(entry.dp_id)) add(entry.dp_id, entry.dp_tp);
    }
}

void store_newest(std::string_view id) {
    const std::lock_guard lock(rori_ctrl_get_mgr().store_mutex);
    if (const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id))
        (void)rori_ctrl_dev_write(*dev);  // logs; the mirror goes on without
}

void join_broadcasts(const RORI_DEV_DATA_S& dev) {
    const RORI_CTRL_PROD_PTR prod = rori_ctrl_get_prod_unlock(dev.pid);
    if (!prod)
        PR_DEBUG("dev_id:%s pid:%s not found", dev.dev_if.id.c_str(), dev.pid.c_str());
    else if (std::ranges::count(BROADCAST_CATEGORIES, prod->category))
        LOG_CALL(rori_cc_brcst_add_dev(dev.dev_if.id));
}

}  // namespace

const TY_CTRL_DEV_DP_S* RORI_DEV_DATA_S::find_dp(uint32_t dp_id) const {
    const auto it = std::ranges::find(dp, dp_id, &TY_CTRL_DEV_DP_S::dp_id);
    return it == dp.end() ? nullptr : &*it;
}

TY_CTRL_DEV_DP_S* RORI_DEV_DATA_S::find_dp(uint32_t dp_id) {
    return const_cast<TY_CTRL_DEV_DP_S*>(std::as_const(*this).find_dp(dp_id));
}

RORI_DEV_PTR rori_ctrl_get_dev_unlock(std::string_view id, std::string_view node_id) {
    if (id.empty()) {
        PR_DEBUG("invalid param");
        return nullptr;
    }
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    if (node_id.empty()) return mgr.devs.find(id);
    const auto it = mgr.routes.lower_bound({std::string(id), std::string(node_id), {}});
    if (it == mgr.routes.end()) return nullptr;
    const auto& [communicate, node, dev_id] = *it;
    return communicate == id && node == node_id ? mgr.devs.find(dev_id) : nullptr;
}

std::vector<RORI_DEV_PTR> rori_ctrl_get_devs() {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    return mgr.devs.all();
}

std::vector<RORI_DEV_PTR> rori_ctrl_get_devs_behind(std::string_view communicate) {
    std::vector<RORI_DEV_PTR> devs;
    if (communicate.empty()) return devs;
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    const std::lock_guard lock(mgr.mutex);
    for (auto it = mgr.routes.lower_bound({std::string(communicate), {}, {}});
         it != mgr.routes.end() && std::get<0>(*it) == communicate; ++it)
        devs.push_back(mgr.devs.find(std::get<2>(*it)));
    return devs;
}

std::vector<RORI_DEV_PTR> __get_internal_dev_list_sorted_by_seq() {
    std::vector<RORI_DEV_PTR> devs = rori_ctrl_get_devs();
    std::ranges::stable_sort(devs, {}, [](const RORI_DEV_PTR& dev) { return dev->info.seq; });
    return devs;
}

std::vector<std::string> __get_dev_set_by_pid(std::string_view pid) {
    std::vector<std::string> ids;
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs())
        if (dev->pid == pid) ids.push_back(dev->dev_if.id);
    return ids;
}

int rori_ctrl_traversal_dev(const std::function<int(const RORI_DEV_DATA_S&)>& visit) {
    if (!visit) return OPRT_INVALID_PARM;
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs()) {
        const int ret = visit(*dev);
        if (ret == OPRT_OK) continue;
        PR_ERR("call cb(p_node, user_param) return %d", ret);
        return ret;
    }
    return OPRT_OK;
}

int rori_ctrl_get_dev_online_stat(std::string_view id, std::string_view node_id) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id, node_id);
    if (!dev) PR_ERR("p_dev_data is null!");
    return dev && dev->online;
}

int rori_ctrl_get_dev_id_by_node_id(std::string_view communicate, std::string_view node_id,
                                    std::string& id) {
    if (communicate.empty() || node_id.empty()) return OPRT_INVALID_PARM;
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(communicate, node_id);
    if (!dev) {
        PR_DEBUG("communicate_id:%s, cid:%s, get dev_id err", uni_printable(communicate).c_str(),
                 uni_printable(node_id).c_str());
        return OPRT_COM_ERROR;
    }
    id = dev->dev_if.id;
    return OPRT_OK;
}

int rori_get_dev_dp(uint32_t dp_id, const RORI_DEV_DATA_S& dev, size_t& index) {
    const TY_CTRL_DEV_DP_S* dp = dev.find_dp(dp_id);
    if (!dp) return OPRT_NOT_FOUND;
    index = dp - dev.dp.data();
    return OPRT_OK;
}

int rori_ctrl_get_key(std::string_view id, std::string& local_key, std::string& pv) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev) return id.empty() ? OPRT_INVALID_PARM : OPRT_NOT_FOUND;
    local_key = dev->local_key;
    pv = dev->pv;
    return OPRT_OK;
}

int rori_ctrl_get_key_and_cardver(std::string_view id, std::string& local_key,
                                  std::string& cad_ver) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev) return id.empty() ? OPRT_INVALID_PARM : OPRT_NOT_FOUND;
    local_key = dev->local_key;
    cad_ver = dev->cad_ver;
    return OPRT_OK;
}

bool rori_ctrl_is_local_gw(std::string_view id) {
    return !id.empty() && id == get_gw_dev_id();
}

int rori_ctrl_dev_update(std::string_view id, const TY_CTRL_DEV_CHANGE_CB& change, bool store) {
    if (id.empty()) return OPRT_INVALID_PARM;
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    std::unique_lock lock(mgr.mutex);
    const RORI_DEV_PTR before = mgr.devs.find(id);
    if (!before) return OPRT_NOT_FOUND;
    RORI_DEV_DATA_S dev = *before;
    change(dev);
    if (dev.pid != before->pid) fit(mgr, dev);
    const RORI_DEV_PTR now = show(mgr, before, std::move(dev));
    lock.unlock();

    if (store && !ctrl_dev_same_stored(*before, *now)) store_newest(id);
    return OPRT_OK;
}

int rori_ctrl_hide_dev(std::string_view id) {
    return rori_ctrl_dev_update(id,
                                [](RORI_DEV_DATA_S& dev) { dev.show_stat = TY_CTRL_SHOW_HIDDEN; });
}

int rori_ctrl_update_dev_pid(std::string_view id, std::string_view pid) {
    if (pid.empty() || pid.size() > TY_CTRL_PID_LEN) return OPRT_INVALID_PARM;
    return rori_ctrl_dev_update(id, [&](RORI_DEV_DATA_S& dev) { dev.pid = pid; });
}

int _gw_cc_update_dev_version(std::string_view id, std::string_view pv, std::string_view cad) {
    if (pv.size() > TY_CTRL_VERSION_LEN || cad.size() > TY_CTRL_VERSION_LEN)
        return OPRT_INVALID_PARM;
    return rori_ctrl_dev_update(id, [&](RORI_DEV_DATA_S& dev) {
        if (!pv.empty()) dev.pv = pv;
        if (!cad.empty()) dev.cad_ver = cad;
    });
}

bool ctrl_dev_put(std::string_view id, std::string_view pid, const TY_CTRL_DEV_CHANGE_CB& change) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    std::unique_lock lock(mgr.mutex);
    const RORI_DEV_PTR before = mgr.devs.find(id);
    RORI_DEV_DATA_S dev = before ? *before : RORI_DEV_DATA_S{};
    dev.dev_if.id = id;
    dev.pid = pid;
    fit(mgr, dev);
    change(dev);
    const RORI_DEV_PTR now = show(mgr, before, std::move(dev));
    const size_t dev_num = mgr.devs.size();
    lock.unlock();

    PR_DEBUG(
        "%s devId: %s name: %s pid: %s type:%d comm: %s pv: %s sub: %d node: %s dev_num: %zu SEQ "
        "%u.",
        before ? "update" : "add", now->dev_if.id.c_str(), uni_printable(now->name).c_str(),
        now->pid.c_str(), now->type, now->communicate.c_str(), now->pv.c_str(), now->is_sub,
        now->dev_if.node_id.c_str(), dev_num, now->info.seq);
    join_broadcasts(*now);
    if (!before || !ctrl_dev_same_stored(*before, *now)) store_newest(id);
    return !before;
}

int ctrl_dev_erase(std::string_view id) {
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    std::unique_lock store_lock(mgr.store_mutex);
    std::unique_lock lock(mgr.mutex);
    const RORI_DEV_PTR dev = mgr.devs.take(id);
    if (!dev) return OPRT_NOT_FOUND;
    mgr.routes.erase(route_of(*dev));
    lock.unlock();
    (void)ctrl_store_delete(TY_CTRL_DEV_FILE_NAME, id);  // logs; the next sync would drop it again
    store_lock.unlock();

    PR_DEBUG("Del dev: id %s, name %s, SEQ %u.", dev->dev_if.id.c_str(),
             uni_printable(dev->name).c_str(), dev->info.seq);
    LOG_CALL(rori_cc_bsct_del_dev(id));
    return OPRT_OK;
}

void ctrl_devs_fit(std::string_view pid) {
    const TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    for (const std::string& id : __get_dev_set_by_pid(pid))
        (void)rori_ctrl_dev_update(id, [&](RORI_DEV_DATA_S& dev) { fit(mgr, dev); });  // or gone
}

int __load_dev_cb(const RORI_DEV_DATA_S& stored) {
    RORI_DEV_DATA_S dev = stored;
    dev.dp.clear();
    TY_CTRL_MGR_S& mgr = rori_ctrl_get_mgr();
    std::unique_lock lock(mgr.mutex);
    fit(mgr, dev);
    for (TY_CTRL_DEV_DP_S& dp : dev.dp)
        if (const TY_CTRL_DEV_DP_S* named = stored.find_dp(dp.dp_id)) dp.name = named->name;
    const RORI_DEV_PTR now = show(mgr, mgr.devs.find(stored.dev_if.id), std::move(dev));
    const bool has_schema = mgr.schemas.find(stored.pid) != nullptr;
    const size_t dev_num = mgr.devs.size();
    lock.unlock();

    if (!has_schema) PR_DEBUG("dev trvesal p_schema is null, use p_prod");
    for (const TY_CTRL_DEV_DP_S& dp : now->dp)
        if (!dp.name.empty())
            PR_DEBUG("init dev dp name info, dp_id : %d, dp_name : %s", dp.dp_id,
                     uni_printable(dp.name).c_str());
    PR_DEBUG(
        "add devId: %s name: %s pid: %s comm: %s pv: %s sub: %d node: %s icon_path: %s dev_num: "
        "%zu SEQ: %u.",
        now->dev_if.id.c_str(), uni_printable(now->name).c_str(), now->pid.c_str(),
        now->communicate.c_str(), now->pv.c_str(), now->is_sub, now->dev_if.node_id.c_str(),
        now->icon_path.c_str(), dev_num, now->info.seq);
    join_broadcasts(*now);
    return OPRT_OK;
}
