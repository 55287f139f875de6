#include "dp_engine/store/device_file.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>

#include "dp_engine/failure.h"
#include "dp_engine/store/dp_eng_pid_table.h"
#include "dp_engine/store/gw_matter_trans_file_download.h"
#include "dp_engine/store/gw_zigbee_bridge_engine.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_core.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

constexpr size_t BRIDGES_MAX = 5, FAILED_KEYS_MAX = 20;
constexpr int HOLD_OFF_S = 300;

struct STATE_S {
    std::atomic<bool> ready = false;

    std::mutex mtx;  // guards everything below
    std::vector<GW_BRIDGE_DEV_TYPE_CBS_S> bridges;
    std::map<std::string, int64_t> failed_ms;  // by file key
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- keys

bool has_type_file(const DEV_IF_S& dev, int pro_type) {
    return dev.tp == DEV_TYPE_ZIGBEE && pro_type == PRO_TYPE_BRIDGE;
}

std::string type_key(int32_t code) {
    return trans_file_key(std::to_string(code), "tyZbTp", PRO_TYPE_BRIDGE);
}

std::string type_key_of(const DEV_IF_S& dev, int) {
    int32_t code = 0;
    (void)gw_matter_engine_get_dev_type(dev.id, dev.tp, code);  // no file has the code 0
    return type_key(code);
}

// --- the hold-off

int age_s(int64_t since_ms) {
    return int((plat_now_ms() - since_ms) / 1000);
}

void _set_failKey(const std::string& file_key) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    std::erase_if(st.failed_ms,
                  [](const auto& entry) { return age_s(entry.second) >= HOLD_OFF_S; });
    if (st.failed_ms.size() < FAILED_KEYS_MAX) st.failed_ms[file_key] = plat_now_ms();
}

bool _check_if_failKey_exist(const std::string& file_key) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto entry = st.failed_ms.find(file_key);
    const int age = entry == st.failed_ms.end() ? HOLD_OFF_S : age_s(entry->second);
    lock.unlock();
    if (age >= HOLD_OFF_S) return false;
    PR_DEBUG("dp_engine not request %s %d < %d", file_key.c_str(), age, HOLD_OFF_S);
    return true;
}

// --- removing

using KEY_OF = std::string (*)(const DEV_IF_S&, int pro_type);

bool is_shared(const DEV_IF_S& dev, int pro_type, KEY_OF key_of) {
    const std::string key = key_of(dev, pro_type);
    return gw_subdev_dev_traversal_all([&](const DEV_IF_S& other) {
        return other.tp == dev.tp && other.id != dev.id && key_of(other, pro_type) == key;
    });
}

// Also a damaged one.
bool has_file(const std::string& file_key) {
    std::string version;
    return transition_eng_file_check_exist(file_key) ||
           gw_matter_trans_file_version_get(file_key, version) == 0;
}

void forget_product_id(const std::string& file_key) {
    std::shared_ptr<const MT_DES_T> des;
    std::string pid_key;
    if (transition_eng_get_z3_des(file_key, des) != 0 ||
        __get_pid_key_from_basic(*des, pid_key) != 0)
        return;
    LOG_CALL(dp_eng_pid_table_remove(pid_key));
    PR_DEBUG("dp_engine remove pid: %s", uni_printable(pid_key).c_str());
}

void remove_file_of(const std::string& file_key) {
    LOG_CALL(gw_matter_trans_file_remove(file_key));
    PR_DEBUG("dp_engine remove file: %s", file_key.c_str());
}

}  // namespace

void gw_matter_engine_set_ready() {
    state().ready = true;
    PR_DEBUG("do_engine set init status %d", 1);
}

bool gw_matter_engine_is_ready() {
    return state().ready;
}

int gw_matter_engine_clean() {
    LOG_CALL(gw_matter_trans_file_reset());
    return transition_eng_file_clear();
}

DEV_IF_PTR gw_matter_engine_dev(std::string_view dev_id) {
    DEV_IF_PTR dev = dev_id.empty() ? nullptr : rori_iot_get_dev_if(dev_id);
    if (!dev) PR_ERR("rori_iot_get_dev_if fail, %s", uni_printable(dev_id).c_str());
    return dev;
}

DEV_IF_PTR gw_matter_engine_bound_dev(std::string_view dev_id) {
    DEV_IF_PTR dev = gw_matter_engine_dev(dev_id);
    if (!dev || dev->bind) return dev;
    PR_ERR("dp_engine dev %s is not bound", dev->id.c_str());
    return nullptr;
}

int gw_matter_engine_get_file_key(std::string_view dev_id, int pro_type, std::string& key) {
    const DEV_IF_PTR dev = gw_matter_engine_dev(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    key = gw_matter_engine_product_key(*dev, pro_type);
    if (!transition_eng_file_check_exist(key)) {
        if (!has_type_file(*dev, pro_type)) return OPRT_COM_ERROR;
        const std::string by_type = type_key_of(*dev, pro_type);
        if (!transition_eng_file_check_exist(by_type)) return OPRT_COM_ERROR;
        key = by_type;
    }
    PR_DEBUG("dp_engine get file_key: %s", key.c_str());
    return 0;
}

int gw_matter_engine_bind_trans_file(std::string_view dev_id, int pro_type) {
    const DEV_IF_PTR dev = gw_matter_engine_bound_dev(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    std::vector<std::string> keys = {gw_matter_engine_product_key(*dev, pro_type)};
    if (int32_t code = 0; has_type_file(*dev, pro_type)) {
        if (const int ret = gw_zigbee_bridge_dev_type_get(*dev, code); ret != 0) return ret;
        keys.push_back(type_key(code));
    }
    if (transition_eng_file_check_exist(keys[0])) {
        PR_DEBUG("dp_engine trans_file already exist.id:%s file_key:%s ", dev->id.c_str(),
                 keys[0].c_str());
        return 0;
    }
    if (std::ranges::any_of(keys, _check_if_failKey_exist)) return 0;

    std::string name;
    const int ret = gw_matter_trans_file_download(dev_id, {}, name, pro_type);
    if (ret < 0) {
        // Most products have none.
        PR_AT_LEVEL(ret == OPRT_TRANS_FILE_NOT_IN_CLOUD ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR,
                    "dp_engine device join bind success, but get trans_file fail.");
        std::ranges::for_each(keys, _set_failKey);
        return ret;
    }
    if (ret > 0) PR_DEBUG("dp_engine need not download again.");
    TRANS_FILE_NAME_S parts;
    return _trans_file_name_parse(name, pro_type, parts);
}

int transition_eng_del_device(std::string_view dev_id, int pro_type) {
    const DEV_IF_PTR dev = dev_id.empty() ? nullptr : rori_iot_get_dev_if(dev_id);
    if (!dev) return DP_ENG_FAIL("transition_eng_del_device rori_iot_get_dev_if fail");
    if (const std::string key = gw_matter_engine_product_key(*dev, pro_type); has_file(key)) {
        if (is_shared(*dev, pro_type, gw_matter_engine_product_key)) return 0;
        if (pro_type == PRO_TYPE_ZIGBEE) forget_product_id(key);
        remove_file_of(key);
    }
    if (!has_type_file(*dev, pro_type)) return 0;
    const std::string key = type_key_of(*dev, pro_type);
    if (has_file(key) && !is_shared(*dev, pro_type, type_key_of)) remove_file_of(key);
    return 0;
}

int gw_matter_engine_bridge_cbs_register(const GW_BRIDGE_DEV_TYPE_CBS_S& cbs) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const size_t before = st.bridges.size();
    if (before < BRIDGES_MAX) st.bridges.push_back(cbs);
    lock.unlock();
    if (before == BRIDGES_MAX) {
        PR_ERR("cannot register cbs. reach max %zu", before);
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("matter bridge type: %u count: %zu", cbs.tp, before + 1);
    return 0;
}

std::optional<GW_BRIDGE_DEV_TYPE_CBS_S> gw_matter_engine_bridge_cbs_find(uint32_t tp) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto entry = std::ranges::find(st.bridges, tp, &GW_BRIDGE_DEV_TYPE_CBS_S::tp);
    if (entry != st.bridges.end()) return *entry;
    lock.unlock();
    PR_TRACE("not found bt type: %u info", tp);
    return std::nullopt;
}

int gw_matter_engine_get_dev_type(std::string_view dev_id, uint32_t tp, int32_t& code) {
    const std::optional<GW_BRIDGE_DEV_TYPE_CBS_S> cbs = gw_matter_engine_bridge_cbs_find(tp);
    if (!cbs || !cbs->get_dev_type) {
        PR_ERR("error: not found fun:get_dev_type");
        return OPRT_INVALID_PARM;
    }
    (void)cbs->get_dev_type(dev_id, code);  // logs by itself
    return 0;
}

int gw_matter_engine_set_dev_type(std::string_view dev_id, uint32_t tp, int32_t code) {
    const std::optional<GW_BRIDGE_DEV_TYPE_CBS_S> cbs = gw_matter_engine_bridge_cbs_find(tp);
    if (!cbs || !cbs->set_dev_type) {
        PR_ERR("error: not found fun:set_dev_type");
        return OPRT_INVALID_PARM;
    }
    (void)cbs->set_dev_type(dev_id, code);  // logs by itself
    return 0;
}
