#include "subdev/mirror/mirror_cloud.h"

#include <mutex>

#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/cloud/subdev_http.h"
#include "subdev/mirror/mirror_table.h"
#include "subdev/subdev_events.h"
#include "subdev/subdev_worker.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char MQTT_SYNC_TRANSFER_TYPE[] = "device_dp_bind";
constexpr char MQTT_NG_DP_SYNC_CMD_TYPE[] = "ng_dp_sync_cmd";
constexpr char GW_EVT_DESC_DP_SYNC[] = "gw_dp_sync";
constexpr char STAT_KEY[] = "dp_sync_stat";

constexpr int NO_MEMBER = -9;
constexpr int64_t ON_COMMAND_MS = 1000;
constexpr int64_t MINUTE_MS = 60'000;

enum DP_SYNC_STAT_E { E_STAT_DP_NORMAL = 0, E_STAT_DP_SYNC = 1 };

CLOUD_DELAY wait() {
    if (!cloud_wait()) return {};
    PR_DEBUG("network is invaild or unactivated.");
    return MINUTE_MS;
}

CLOUD_DELAY resync();

struct STATE_S {
    SubdevWorker worker{wait, resync, SubdevWorker::Handle::own};  // a request for each rule

    std::mutex mtx;  // guards the next; held over the write of the stored state
    bool asked_again = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- whether a fetch is due

int __gw_subdev_dp_sync_status_set(DP_SYNC_STAT_E stat) {
    constexpr size_t STORED_BYTES = 8;
    PR_DEBUG("set dp sync stat:%d.", stat);
    std::string value = std::to_string(stat);
    value.resize(STORED_BYTES);
    const int ret = wd_common_write(STAT_KEY, value);
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

void resume() {
    std::string value;
    const int ret = wd_common_read(STAT_KEY, value);
    if (ret == OPRT_NOT_FOUND) {
        PR_DEBUG("stat not found ,set dp sync normal.");
        LOG_CALL(__gw_subdev_dp_sync_status_set(E_STAT_DP_NORMAL));
    }
    if (ret != 0) return;
    const int stat = std::atoi(value.c_str());
    PR_DEBUG("get dp sync stat:%d.", stat);
    if (stat == E_STAT_DP_SYNC) (void)state().worker.start(MINUTE_MS);  // logged there
}

int fetch_in_a_minute() {
    STATE_S& st = state();
    (void)st.worker.start(MINUTE_MS);  // logged there, and the next start knows
    const std::lock_guard lock(st.mtx);
    st.asked_again = true;
    return __gw_subdev_dp_sync_status_set(E_STAT_DP_SYNC);
}

// --- fetching

// Null: the answer holds no rule of this source.
const cJSON* rule_in(const cJSON* answer, const std::string& source) {
    const cJSON* configs = cJSON_GetObjectItem(answer, "configs");
    if (!cJSON_IsArray(configs))
        PR_ERR("rule parse error");
    else if (cJSON_GetArraySize(configs) != 1)
        PR_ERR("config_cnts is not equal one.");
    else if (json_string(configs->child, "fromDevId") != source)
        PR_ERR("fatal error, id is wrong");
    else
        return configs->child;
    return nullptr;
}

// Here and below, false: to be tried again.
bool fetch_rule(const std::string& source) {
    constexpr int ONE_RULE = 1, UNREADABLE = 6, REFUSED = 7;
    const std::string shown = uni_printable(source);
    PR_DEBUG("%s start updata dp_sync.", shown.c_str());
    JSON_PTR answer;
    if (http_dp_trans_mapping_list_get(source, ONE_RULE, answer) != 0 || !answer) {
        PR_ERR("%s get dp sync info error.", shown.c_str());
        return false;
    }
    const cJSON* rule = rule_in(answer.get(), source);
    MIRROR_ACK_E result = MIRROR_ACK_OK;
    const bool settled = mirror_table_replace(source, rule, result);
    if (!rule || result != MIRROR_ACK_OK)
        PR_ERR("%s dp all sync error:%d.", shown.c_str(), rule ? REFUSED : UNREADABLE);
    return settled;
}

bool fetch_all() {
    constexpr int SOURCES = 0;
    mirror_table_fetch_begin();
    JSON_PTR answer;
    if (http_dp_trans_mapping_list_get({}, SOURCES, answer) != 0 || !answer) {
        PR_ERR("http get rule_key info error.");
        return false;
    }
    const cJSON* listed = cJSON_GetObjectItem(answer.get(), "devIds");
    const std::vector<std::string> sources = json_strings(listed);
    if (!cJSON_IsArray(listed) || int(sources.size()) != cJSON_GetArraySize(listed)) {
        PR_ERR("%s", cJSON_IsArray(listed) ? "get item error." : "devIds get error");
        return false;
    }
    PR_DEBUG("updata dp_sync nums:%d.", int(sources.size()));
    bool settled = mirror_table_keep_only(sources);
    for (const std::string& source : sources) settled &= fetch_rule(source);
    return rcd_db_save_all() == 0 && settled;
}

CLOUD_DELAY resync() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.asked_again = false;
    lock.unlock();
    if (!fetch_all()) {
        (void)fetch_in_a_minute();  // logged there
        return {};
    }
    lock.lock();
    if (!st.asked_again) LOG_CALL(__gw_subdev_dp_sync_status_set(E_STAT_DP_NORMAL));
    return {};
}

// --- messages

MIRROR_ACK_E change_rules(const cJSON* message) {
    constexpr int DELETE = 0, ADD = 1;
    const int operate = json_int(message, "operate", -1);
    if (operate != DELETE && operate != ADD) {
        PR_ERR("operate error:%d.", operate);
        return MIRROR_ACK_BAD_MESSAGE;
    }
    const cJSON* sources = cJSON_GetObjectItem(message, "fromDevId");
    if (!cJSON_IsArray(sources) || !sources->child ||
        !cJSON_IsArray(cJSON_GetObjectItem(message, "toResId"))) {
        PR_ERR("rule array error");
        return MIRROR_ACK_BAD_MESSAGE;
    }
    const auto change =
        operate == ADD ? gw_dp_sync_transfer_rule_add : gw_dp_sync_transfer_rule_del;
    MIRROR_ACK_E ack = MIRROR_ACK_OK;
    for (const cJSON* source = sources->child; source; source = source->next) {
        if (!cJSON_IsString(source)) {
            PR_ERR("from_item is null");
            ack = MIRROR_ACK_BAD_MESSAGE;
            break;
        }
        // Of several devices to be uncoupled, only some may be sources.
        const MIRROR_ACK_E result = change(source->valuestring, message);
        if (result != MIRROR_ACK_OK && (result != MIRROR_ACK_NO_RULE || !source->next))
            ack = result;
    }
    return rcd_db_save_all() == 0 ? ack : MIRROR_ACK_NOT_STORED;
}

int __mqtt_sync_transfer_handler_cb(cJSON* message) {
    const std::string req_type = json_string(message, "reqType");
    const cJSON* ack_no = cJSON_GetObjectItem(message, "ackNo");
    if (req_type.empty()) {
        PR_ERR("not have req_type");
        return NO_MEMBER;
    }
    if (!cJSON_IsNumber(ack_no)) {
        PR_ERR("not have ack_no");
        return OPRT_COM_ERROR;
    }
    const JSON_PTR ack(cJSON_CreateObject());
    cJSON_AddStringToObject(ack.get(), "reqType", req_type.c_str());
    cJSON_AddNumberToObject(ack.get(), "ack_no", ack_no->valuedouble);
    cJSON_AddNumberToObject(ack.get(), "ack", change_rules(message));
    LOG_CALL(mqc_app_ext_proto_report(json_text(ack)));
    return 0;
}

int __mqtt_ng_dp_sync_cmd_handler_cb(cJSON* message) {
    const cJSON* data = cJSON_GetObjectItem(message, "data");
    const cJSON* cmd = cJSON_GetObjectItem(data, "cmd");
    if (!cJSON_IsNumber(cmd)) {
        PR_ERR("%s", data ? "cmd_json is null." : "data_json is null.");
        return NO_MEMBER;
    }
    if (cmd->valueint != 1) {
        PR_ERR("not support cmd:%d.", cmd->valueint);
        return OPRT_COM_ERROR;
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.asked_again = true;
    lock.unlock();
    return st.worker.start(ON_COMMAND_MS);
}

// --- events

// "dev.unbind" follows and takes the device out of its rules.
int __gw_subdev_rebind_dp_sync_cb(void* data) {
    if (!data) return OPRT_INVALID_PARM;
    const std::string& id = static_cast<const SUBDEV_EVENT_S*>(data)->id;
    if (!mirror_table_get()->contains(id)) return 0;
    PR_NOTICE("rebind dev %s exist dp rule", id.c_str());
    (void)fetch_in_a_minute();  // logged there
    return 0;
}

int __gw_subdev_fault_rpl_dp_sync_cb(void*) {
    PR_NOTICE("fault replace to start dp sync");
    return fetch_in_a_minute();
}

}  // namespace

int mirror_cloud_init() {
    int ret = mqc_app_reg_ext_proto(MQTT_SYNC_TRANSFER_TYPE, __mqtt_sync_transfer_handler_cb);
    if (ret == 0)
        ret = mqc_ng_reg_ext_proto(MQTT_NG_DP_SYNC_CMD_TYPE, __mqtt_ng_dp_sync_cmd_handler_cb);
    if (ret != 0) return ret;
    LOG_CALL(
        ty_subscribe_event(SUBDEV_EVT_REBIND, GW_EVT_DESC_DP_SYNC, __gw_subdev_rebind_dp_sync_cb));
    LOG_CALL(
        ty_subscribe_event("fault.rpl", GW_EVT_DESC_DP_SYNC, __gw_subdev_fault_rpl_dp_sync_cb));
    resume();
    return 0;
}
