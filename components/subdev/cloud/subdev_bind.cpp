#include "subdev/cloud/subdev_bind.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"
#include "smart_frame/dp_renew.h"
#include "storage/rcd_db.h"
#include "subdev/cloud/subdev_answer.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/cloud/subdev_list.h"
#include "subdev/cloud/subdev_topo.h"
#include "subdev/cloud/subdev_versions.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/needs.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_events.h"
#include "subdev/subdev_ext_api.h"
#include "subdev/subdev_sto.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr uint8_t TRIES_MAX = 3;
constexpr int64_t FIRST_PASS_MS = 2000;
constexpr int64_t QUICK_MS = 100;
constexpr int64_t SLOW_MS = 500;
constexpr int64_t NO_ANSWER_MS = 10'000, NO_ANSWER_MAX_MS = 600'000;
constexpr uint32_t QUICK_FROM_DEVICES = 10;

// For the log sequence.
constexpr int CODE_NOT_INIT = -30464;
constexpr int CODE_NO_TIMER = -30465;
constexpr int CODE_NO_NODE = -30467;
constexpr int CODE_GIVEN_UP = -30468;

// Kinds of the application's reset hook.
constexpr int RESET_BY_CLOUD = 0;
constexpr int RESET_AT_BIND = 1;

CLOUD_DELAY wait_for_list();
CLOUD_DELAY run_pass();

// A bound device that was reset and paired again. It works on with its old record until the
// cloud has answered.
struct REBIND_S {
    SUBDEV_NODE_PTR node;
    DEV_IF_S dev;
};
using REBIND_PTR = std::shared_ptr<const REBIND_S>;

struct STATE_S {
    std::atomic<bool> inited = false;
    SubdevWorker worker{wait_for_list, run_pass};
    std::atomic<int64_t> no_answer_ms = NO_ANSWER_MS;  // until the next try

    std::mutex mtx;  // guards everything below
    std::optional<SUBDEV_BIND_ENGR_CBS_S> engr;
    std::map<std::string, REBIND_PTR, std::less<>> rebinds;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void tell_reset(std::string_view id, int kind) {
    if (const auto gw = get_gw_cntl(); gw->cbs.dev_reset_cb) gw->cbs.dev_reset_cb(id, kind);
}

// --- the request

DEV_IF_S record_of(const SUBDEV_BIND_REQ_S& request) {
    DEV_IF_S dev;
    dev.id = request.id;
    dev.tp = request.tp;
    dev.sub_tp = request.sub_tp;
    dev.sw_ver = request.ver;
    dev.pk = request.pk;
    dev.fk = request.fk;
    dev.oem = request.oem;
    dev.uuid = request.uuid;
    dev.uddd = request.uddd;
    dev.uddd2 = request.uddd2;
    dev.dev_attr = request.attr_flag == 1 ? SUBDEV_ATTR_FLAG : 0;
    dev.ota_chn_tp = request.ota_chn_tp;
    dev.ble = request.ble_ext;
    dev.attr_num = uint8_t(std::min(request.attrs.size(), SUBDEV_ATTR_MAX));
    for (size_t i = 0; i < dev.attr_num; ++i)
        dev.attr[i] = {request.attrs[i].tp, request.attrs[i].ver, {}};
    if (gw_subdev_sigmesh_is_enable() && !request.mesh_mac.empty()) {
        dev.sm_mac = request.mesh_mac;
        dev.sm_dev_key = request.mesh_key;
    }
    return dev;
}

int renew(const DEV_IF_S& dev) {
    subdev_event_publish(SUBDEV_EVT_REBIND, dev.id);
    return subdev_core_renew_node(dev, [](SUBDEV_NODE_S& node) { node.bind.is_back = true; });
}

int create_or_renew(const DEV_IF_S& dev) {
    const int ret = subdev_core_create_node(dev);
    if (ret != OPRT_SUBDEV_EXISTS) return ret;
    PR_NOTICE("dev  %s is alread in . so rebind", dev.id.c_str());
    SUBDEV_NODE_PTR node = subdev_core_find_node(dev.id);
    if (!node || node->state() != SUBDEV_BOUND || node->dev_if()->pk != dev.pk ||
        subdev_bind_get_engr_cb())
        return renew(dev);
    const auto rebind = std::make_shared<const REBIND_S>(std::move(node), dev);
    const std::lock_guard lock(state().mtx);
    state().rebinds.insert_or_assign(dev.id, rebind);
    return 0;
}

std::vector<REBIND_PTR> rebinds() {
    const std::lock_guard lock(state().mtx);
    std::vector<REBIND_PTR> all;
    for (const auto& [id, rebind] : state().rebinds) all.push_back(rebind);
    return all;
}

void forget_rebind(const REBIND_PTR& rebind) {
    const std::lock_guard lock(state().mtx);
    std::erase_if(state().rebinds, [&](const auto& entry) { return entry.second == rebind; });
}

// --- the worker

// The list would delete what is bound while its request is under way.
CLOUD_DELAY wait_for_list() {
    if (subdev_bind_get_engr_cb()) return {};
    return subdev_list_is_synced() ? cloud_wait() : 1000;
}

int take_answer(const SUBDEV_NODE_PTR& node, const cJSON* answer) {
    const char* schema = json_find_text(answer, "schema");
    if (!schema || json_string(answer, "schemaId").empty()) {
        PR_ERR("data null");
        return OPRT_INVALID_PARM;
    }
    // The request has told the cloud that it is online.
    const bool is_online = !subdev_answer_starts_offline(answer);
    subdev_hb_ol_set_online(*node, is_online);
    subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_DONE);
    const int ret = gw_bind_device_with_schema(
        node, schema, [&](DEV_IF_S& dev) { subdev_answer_read_bind(answer, dev); });
    if (ret != 0) {
        PR_ERR("__gw_bind_device_with_schema error:%d", ret);
        return ret;
    }
    if (const cJSON* reset = cJSON_GetObjectItem(answer, "resetFactory")) {
        PR_NOTICE("cloud_reset:%d sub-devID:%s", cJSON_IsTrue(reset), node->id.c_str());
        if (cJSON_IsTrue(reset)) tell_reset(node->id, RESET_AT_BIND);
    }
    subdev_bind_tell_result(*node, answer, 0);
    // "Offline" went to the cloud on another road, and may be read last.
    if (node->bind.is_back) LOG_CALL(gw_subdev_online_stat_update(node->id, is_online, true));
    return 0;
}

void note_failure(SUBDEV_NODE_S& node, const cJSON* answer, int result, bool is_final) {
    if (node.is_gone()) return;  // the result would be taken for its successor's
    subdev_hb_ol_set_rept_stat(node, SUBDEV_REPT_CHANGED);
    if (is_final) node.bind.try_cnt = TRIES_MAX - 1;
    if (++node.bind.try_cnt < TRIES_MAX) return;
    subdev_log_seq_record_err(node.id, CODE_GIVEN_UP);
    subdev_bind_tell_result(node, answer, result);
}

enum class TRY_E {
    bound,
    again,  // worth another pass
    later,  // refused by nobody: the cloud doesn't answer, or the disk is full
    over,
};

int ask_cloud(const DEV_IF_S& dev, JSON_PTR& answer) {
    // On disk first: after a power cut the cloud must not have a device that is lost here.
    if (const int ret = rcd_db_save_all(); ret != 0) return ret;
    return dev.tp == DEV_TYPE_BT ? http_ble_mesh_join_v20(dev, answer)
                                 : http_device_bind_v46(dev, answer);
}

TRY_E take_result(const SUBDEV_NODE_PTR& node, const DEV_IF_S& dev, int ret,
                  const JSON_PTR& answer) {
    if (ret == OPRT_API_SUB_NODE) {
        PR_NOTICE("Subdev in election,del dev:%s.", dev.id.c_str());
        (void)gw_subdev_unbind(node);  // logged there
        return TRY_E::again;
    }
    if (ret == OPRT_COM_ERROR) {
        PR_ERR("dev bind err:%d", ret);
        subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_CHANGED);
        return TRY_E::later;
    }
    if (ret == 0 && !answer) ret = OPRT_COM_ERROR;
    if (ret != 0) {
        PR_ERR("dev bind err:%d", ret);
        note_failure(*node, nullptr, ret, false);
        return TRY_E::again;
    }
    ret = take_answer(node, answer.get());
    if (ret == 0) return TRY_E::bound;
    if (ret == OPRT_RCD_WRITE_FAILED) {
        subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_CHANGED);
        return TRY_E::later;
    }
    note_failure(*node, answer.get(), ret, true);
    return TRY_E::over;
}

TRY_E try_bind(const SUBDEV_NODE_PTR& node, const DEV_IF_S& dev) {
    subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_SENT);
    JSON_PTR answer;
    const int ret = ask_cloud(dev, answer);
    return take_result(node, dev, ret, answer);
}

TRY_E try_rebind(const REBIND_PTR& rebind) {
    JSON_PTR answer;
    const int ret = rebind->node->is_gone() ? OPRT_NOT_FOUND : ask_cloud(rebind->dev, answer);
    if (ret == OPRT_COM_ERROR) return TRY_E::later;
    const bool is_gone = rebind->node->is_gone();  // deleted, or paired as another product
    const int renewed = is_gone ? OPRT_NOT_FOUND : renew(rebind->dev);
    if (renewed == OPRT_RCD_WRITE_FAILED) return TRY_E::later;  // it works on as it was
    forget_rebind(rebind);
    const SUBDEV_NODE_PTR node = renewed == 0 ? subdev_core_find_node(rebind->dev.id) : nullptr;
    return node ? take_result(node, rebind->dev, ret, answer) : TRY_E::over;
}

TRY_E visit(const SUBDEV_NODE_PTR& node) {
    const DEV_IF_PTR dev = node->dev_if();
    const bool bluetooth = dev->tp == DEV_TYPE_BT;
    if (node->is_gone() || subdev_com_topo_owns(*node) || dev->pk.empty()) {
        PR_DEBUG("dev: %s not need bind", dev->id.c_str());
    } else if (node->bind.try_cnt >= TRIES_MAX) {
        if (!bluetooth) return TRY_E::over;
        PR_NOTICE("ble dev id:%s,type:%d,try 3 times,delete.", dev->id.c_str(), dev->tp);
        (void)gw_subdev_unbind(node);  // logged there
    } else if (bluetooth && dev->sub_tp > SUBDEV_BT_BEACON_2) {
        PR_ERR("dev: %s sub type :%d invalid", dev->id.c_str(), dev->sub_tp);
    } else {
        return try_bind(node, *dev);
    }
    return TRY_E::over;
}

CLOUD_DELAY run_pass() {
    if (const auto engr = subdev_bind_get_engr_cb()) return engr->bind_work();
    PR_DEBUG("sub device bind start");
    bool did_work = false, waits = false;
    const auto has_bound = [&](TRY_E outcome) {
        did_work = did_work || outcome == TRY_E::bound || outcome == TRY_E::again;
        waits = waits || outcome == TRY_E::later;
        return outcome == TRY_E::bound;
    };
    const std::vector<REBIND_PTR> again = rebinds();
    bool is_over = std::ranges::any_of(
        again, [&](const REBIND_PTR& rebind) { return has_bound(try_rebind(rebind)); });
    for (SUBDEV_ITER_S iter; !is_over;) {
        const SUBDEV_NODE_PTR node = subdev_core_unbind_node_iter(iter);
        is_over = !node || has_bound(visit(node));
    }
    if (!did_work && waits) {
        const int64_t pause_ms = state().no_answer_ms;
        state().no_answer_ms = std::min(2 * pause_ms, NO_ANSWER_MAX_MS);
        return pause_ms;
    }
    state().no_answer_ms = NO_ANSWER_MS;
    uint32_t bound = 0, waiting = 0;
    if (!did_work || subdev_core_get_num(bound, waiting) != 0) return {};
    PR_DEBUG("unbind subdev num %d", int(waiting));
    return waiting < QUICK_FROM_DEVICES ? SLOW_MS : QUICK_MS;
}

// --- loading

int cntl_from_store(const DEV_IF_S& dev, std::shared_ptr<DEV_CNTL_S>& cntl) {
    std::string schema;
    if (const int ret = subdev_sto_schema_read(dev.s_id, schema); ret != 0) {
        PR_ERR("dev %s read schema fail", dev.s_id.c_str());
        return ret;
    }
    const int ret = gw_create_dev_cntl(dev.id, schema, cntl);
    if (ret != 0) PR_ERR("gw_create_dev_cntl %s fail %d", dev.id.c_str(), ret);
    return ret;
}

// A device of each schema id, in lower case: the others share its parsed schema.
using PRODUCTS = std::map<std::string, std::shared_ptr<DEV_CNTL_S>>;

// Null without a usable schema: the worker binds the device again, and gets it.
std::shared_ptr<DEV_CNTL_S> load_cntl(const DEV_IF_S& dev, PRODUCTS& products) {
    std::string key = dev.s_id;
    std::ranges::transform(key, key.begin(), uni_tolower);
    std::shared_ptr<DEV_CNTL_S>& first = products[key];
    std::shared_ptr<DEV_CNTL_S> cntl;
    if (const int ret = first ? gw_dup_dev_cntl(first, cntl) : cntl_from_store(dev, cntl);
        ret != 0) {
        PR_ERR("__subdev_create_and_bind %s fail %d", dev.id.c_str(), ret);
        return nullptr;
    }
    cntl->id = dev.id;
    if (!first) first = cntl;
    return cntl;
}

// --- going

void reset(const std::string& id) {
    PR_NOTICE("begin to reset sub device:%s", id.c_str());
    const SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    if (!node) {
        PR_ERR("not found.");
        return;
    }
    tell_reset(id, RESET_BY_CLOUD);
    if (const int ret = group_scene_del_store_by_dev(id); ret != 0)
        PR_ERR("group_scene_del_store_by_dev err:%d", ret);
    (void)subdev_core_del_node(node);  // or its manager just did
}

int find(std::string_view id, SUBDEV_NODE_PTR& node) {
    if (id.empty()) {
        PR_ERR("param is null");
        return OPRT_INVALID_PARM;
    }
    const int ret = subdev_core_find_node(id, node);
    if (ret != 0) PR_ERR("node %.*s not found", int(id.size()), id.data());
    return ret;
}

template <class Which>
int unbind(const Which& which, std::string_view id) {
    PR_NOTICE("gw_subdev_unbind sub device:%.*s", int(id.size()), id.data());
    const int ret = subdev_core_del_node(which);
    if (ret != 0) PR_ERR("subdev_core_del_node  %.*s err %d", int(id.size()), id.data(), ret);
    return ret;
}

}  // namespace

int subdev_bind_init() {
    const int ret = gw_subdev_base_init();
    state().inited = ret == 0;
    return ret;
}

int subdev_bind_load_devices() {
    PR_DEBUG("Begin Load Devices");
    PRODUCTS products;
    const int ret = subdev_sto_if_read_all([&](const DEV_IF_S& dev) {
        const int loaded =
            subdev_core_load_node(dev, dev.bind ? load_cntl(dev, products) : nullptr);
        if (loaded == 0) return subdev_hb_ol_set_hb_time(dev.id, plat_now_ms());
        PR_ERR("__load_subdev_from_db err:%d", loaded);
        return 0;
    });
    if (ret != 0) PR_ERR("__load_subdev_from_db err:%d", ret);
    PR_DEBUG("Load Devices Finish");
    return 0;
}

int subdev_bind_active() {
    int ret = subdev_list_active();
    if (ret == 0) ret = state().worker.start(FIRST_PASS_MS);
    return ret == 0 ? subdev_versions_active() : ret;
}

// --- coming

int gw_subdev_bind_dev(const SUBDEV_BIND_REQ_S& request) {
    const auto fail = [&](int code, int ret) {
        subdev_log_seq_record_err(request.id, code);
        return ret;
    };
    if (request.id.empty()) {
        PR_ERR("param is null");
        return OPRT_INVALID_PARM;
    }
    if (!state().inited) {
        PR_ERR("module is not init");
        return fail(CODE_NOT_INIT, OPRT_INVALID_PARM);
    }
    if (request.ver.empty()) return fail(OPRT_INVALID_PARM, OPRT_INVALID_PARM);

    const DEV_IF_S dev = record_of(request);
    int ret = create_or_renew(dev);
    if (ret == OPRT_SUBDEV_FULL) {
        PR_ERR("sub-devive cnt over max, cur:%d", subdev_limit_get_cur());
        return fail(OPRT_SUBDEV_FULL, OPRT_COM_ERROR);
    }
    if (ret != 0) {
        PR_ERR("subdev_core_create_node  %s err %d", dev.id.c_str(), ret);
        return fail(CODE_NO_NODE, ret);
    }
    state().no_answer_ms = NO_ANSWER_MS;  // somebody waits for this one
    ret = state().worker.start(QUICK_MS);
    return ret == 0 ? 0 : fail(CODE_NO_TIMER, ret);
}

bool subdev_bind_is_asked_again(std::string_view id) {
    const std::lock_guard lock(state().mtx);
    return state().rebinds.contains(id);
}

void subdev_bind_tell_result(const SUBDEV_NODE_S& node, const cJSON* answer, int result) {
    const GW_SUBDEV_MGR_CBS_S& cbs = gw_subdev_get_mgr_cbs();
    if (cbs.dev_bind_ifm) (void)cbs.dev_bind_ifm(node.id, result);
    if (cbs.dev_bind_virtual)
        (void)cbs.dev_bind_virtual(node.id, json_string(answer, "devId").substr(0, DEV_ID_LEN),
                                   result);
}

int gw_bind_device_with_schema(const SUBDEV_NODE_PTR& node, std::string_view schema,
                               const SUBDEV_CHANGE_CB& fill) {
    if (!node) return OPRT_INVALID_PARM;
    std::shared_ptr<DEV_CNTL_S> cntl;
    if (const int ret = gw_create_dev_cntl(node->id, schema, cntl); ret != 0) {
        PR_ERR("gw_create_dev_cntl  %s fail:%d", node->id.c_str(), ret);
        return ret;
    }
    // Before the sweep can see it: a device that was never heard times out at once.
    if (!node->is_gone()) (void)subdev_hb_ol_set_hb_time(node->id, plat_now_ms());
    const int ret = subdev_core_bind_node(node, std::move(cntl), schema, fill);
    if (ret != 0) PR_ERR("subdev_core_bind_node  %s fail:%d", node->id.c_str(), ret);
    return ret;
}

// --- going

int gw_subdev_unbind(std::string_view id) {
    if (!id.empty()) return unbind(id, id);
    PR_ERR("param is null");
    return OPRT_INVALID_PARM;
}

int gw_subdev_unbind(const SUBDEV_NODE_PTR& node) {
    const int ret = node ? unbind(node, node->id) : OPRT_INVALID_PARM;
    if (ret != 0) PR_ERR("gw_subdev_unbind err:%d", ret);
    return ret;
}

bool subdev_give_up(const SUBDEV_NODE_PTR& node, uint8_t failures) {
    if (failures < SUBDEV_FAILURES_MAX) return false;
    PR_NOTICE("dev_if.id:%s,try 3 times,return.", node->id.c_str());
    (void)gw_subdev_unbind(node);  // logged there
    return true;
}

int gw_subdev_unbind_sync(std::string_view id) {
    PR_NOTICE("gw_subdev_unbind_sync sub device:%.*s", int(id.size()), id.data());
    SUBDEV_NODE_PTR node;
    if (const int ret = find(id, node); ret != 0) return ret;
    if (const auto engr = subdev_bind_get_engr_cb()) return engr->unbind(id);

    if (const int ret = node->state() == SUBDEV_BOUND ? http_device_unbind_v41(id) : 0; ret != 0) {
        PR_ERR("http_device_unbind_v41 err:%d", ret);
        return ret;
    }
    LOG_CALL(group_scene_del_store_by_dev(id));
    // The cloud's own message about it may have been faster than its answer.
    const int ret = gw_subdev_unbind(node);
    return ret == OPRT_NOT_FOUND ? 0 : ret;
}

int gw_subdev_clear_ext_data_all() {
    const auto& dev_del = gw_subdev_get_mgr_cbs().dev_del;
    for (const auto state : {SUBDEV_BOUND, SUBDEV_NOT_BOUND}) {
        for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(state)) {
            if (dev_del) dev_del(node->id, SUBDEV_DEL_NOT_IN_CLOUD);
            (void)subdev_core_del_node(node);  // or its manager just did
        }
    }
    return 0;
}

int gw_subdev_reset_post(std::string_view id) {
    if (state().inited) return subdev_base_post([id = std::string(id)] { reset(id); });
    PR_ERR("subdev module is not init");
    return OPRT_INVALID_PARM;
}

// --- schemas

int subdev_update_schema_id(std::string_view id, std::string_view schema_id,
                            std::string_view schema_ver) {
    PR_DEBUG("subdev_update_schema_id sub device:%.*s id:%.*s ", int(id.size()), id.data(),
             int(schema_id.size()), schema_id.data());
    SUBDEV_NODE_PTR node;
    if (const int ret = schema_id.empty() ? OPRT_INVALID_PARM : find(id, node); ret != 0)
        return ret;
    return subdev_core_sto_if_update(node, [&](DEV_IF_S& dev) {
        dev.s_id = schema_id;
        dev.schema_ver = schema_ver;
    });
}

int gw_subdev_update_dev_cntl(std::string_view id) {
    if (id.empty() || !state().inited) return OPRT_INVALID_PARM;
    const SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    if (!node || node->state() != SUBDEV_BOUND) {
        PR_ERR("dev %.*s not exist or not bind, update schema failed", int(id.size()), id.data());
        return OPRT_COM_ERROR;
    }
    std::shared_ptr<DEV_CNTL_S> cntl;
    const int ret = cntl_from_store(*node->dev_if(), cntl);
    if (ret != 0) return ret;
    return dp_renew(node->id, *cntl, [&] { return subdev_core_set_dev_cntl(node, cntl); });
}

// --- the installer's mode

int subdev_bind_reg_engr_cb(SUBDEV_BIND_ENGR_CBS_S cbs) {
    if (!cbs.bind_work || !cbs.unbind || !cbs.upd_ver_work) return OPRT_INVALID_PARM;
    const std::lock_guard lock(state().mtx);
    state().engr = std::move(cbs);
    return 0;
}

std::optional<SUBDEV_BIND_ENGR_CBS_S> subdev_bind_get_engr_cb() {
    const std::lock_guard lock(state().mtx);
    return state().engr;
}
