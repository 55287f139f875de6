#include "gateway_replacement/device/dev_replace.h"

#include <algorithm>

#include "gateway_replacement/archive/transfer.h"
#include "gateway_replacement/device/job_steps.h"
#include "gateway_replacement/lane.h"
#include "gw_cntl/gw_event.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "subdev/mesh/subdev_sigmesh.h"
#include "subdev/subdev_events.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

constexpr char JOB_ID_KEY[] = "mqtt_jobid";
constexpr uint64_t TIMEOUT_MS = 240'000;
constexpr int REPORT_TRIES = 5;
constexpr uint32_t REPORT_RETRY_MS = 10'000;
constexpr uint32_t RESTART_PAUSE_MS = 1000;

constexpr const char* REQUEST_TYPES[] = {"zigbee_same_gateway", "zigbee_diff_gateway",
                                         "zigbee_diff_gateway_pre", "mesh_same_gateway",
                                         "mesh_diff_gateway"};

// These three are reported later than their steps end.
constexpr char SAVE_GW_CONFIG[] = "d_zigbee_diff_gateway_save_gw_config";
constexpr char GIVE_AWAY[] = "d_zigbee_diff_gateway_save_local_data";
constexpr char BIND[] = "d_zigbee_diff_gateway_sub_device_bind";

constexpr bool ZIGBEE = true, MESH = false;

struct EVENT_S {
    std::string_view event;
    bool is_zigbee;
    DEV_RPL_OUTCOME_S (*handler)(const DEV_RPL_JOB_S&);
};

constexpr EVENT_S EVENTS[] = {
    {"d_zigbee_same_gateway_save_local_data", ZIGBEE, job_same_save_local_data},
    {"d_zigbee_same_gateway_save_jupiter_data", ZIGBEE, job_acknowledge},
    {"d_zigbee_same_gateway_transfer_success", ZIGBEE, job_same_success},
    {"d_zigbee_same_gateway_transfer_fail", ZIGBEE, job_failure},
    {SAVE_GW_CONFIG, ZIGBEE, job_save_gw_config},
    {"d_zigbee_diff_gateway_report_sub_device_config", ZIGBEE, job_report_sub_device_config},
    {GIVE_AWAY, ZIGBEE, job_give_away},
    {BIND, ZIGBEE, job_sub_device_bind},
    {"d_zigbee_diff_gateway_save_jupiter_data", ZIGBEE, job_acknowledge},
    {"d_zigbee_diff_gateway_transfer_success", ZIGBEE, job_diff_success},
    {"d_zigbee_diff_gateway_transfer_fail", ZIGBEE, job_failure},
    {"d_mesh_same_gateway_save_local_data", MESH, job_same_save_local_data},
    {"d_mesh_same_gateway_save_jupiter_data", MESH, job_acknowledge},
    {"d_mesh_same_gateway_transfer_success", MESH, job_same_success},
    {"d_mesh_same_gateway_transfer_fail", MESH, job_failure},
    {"d_mesh_diff_gateway_save_local_data", MESH, job_mesh_give_away},
    {"d_mesh_diff_gateway_jupiter_data_update_success", MESH, job_acknowledge},
    {"d_mesh_diff_gateway_transfer_success", MESH, job_diff_success},
    {"d_mesh_diff_gateway_transfer_fail", MESH, job_failure},
};

// Set by the init, before anything runs.
struct DEV_RPL_INF_S {
    GW_DEV_RPL_CBS_S cbs;
    Lane lane;
    TIMER_ID timeout_timer = 0;
};

// Never destroyed: threads may still use it while the process exits.
DEV_RPL_INF_S& inf() {
    static auto* s_dev_replace_inf = new DEV_RPL_INF_S;
    return *s_dev_replace_inf;
}

int stat() {
    return dev_rpl_stat().get();
}

std::optional<int32_t> stored_job_id() {
    std::string bytes;
    if (wd_common_read(JOB_ID_KEY, bytes) == 0 && bytes.size() == sizeof(int32_t))
        return int32_t(ByteReader(bytes).le32());
    PR_ERR("jobid get error.");
    return std::nullopt;
}

int store_job_id(int32_t id) {
    return wd_common_write(JOB_ID_KEY, text_of(ByteWriter().le32(uint32_t(id)).view()));
}

int report_of_stored_job(const char* event, int result) {
    return dev_replace_report_event(stored_job_id().value_or(0), event, result);
}

void restart() {
    PR_NOTICE("enter reboot.");
    replacement_restart(RESTART_PAUSE_MS);
}

// --- the time-out

void arm_timeout() {
    const int ret = sys_start_timer(inf().timeout_timer, TIMEOUT_MS, TIMER_ONCE);
    if (ret != 0) PR_ERR("sys_start_timer error:%d", ret);
}

// An end that has failed is tried again this way.
void keep_timeout_armed() {
    if (stat() != DEV_RPL_STAT_NORMAL && !sys_timer_is_running(inf().timeout_timer)) arm_timeout();
}

void dev_replace_timeout_handle() {
    // A message may have come while this waited for its turn.
    if (stat() == DEV_RPL_STAT_NORMAL || sys_timer_is_running(inf().timeout_timer)) return;
    if (stat() == DEV_RPL_STAT_WAIT_B) {
        PR_NOTICE("gw B wait device join.");
        return;
    }
    PR_WARN("device replace timeout.");
    if (dev_replace_final_handle(inf().cbs, false).restart) restart();
    keep_timeout_armed();
}

// --- steps

// None: the step may run.
std::optional<DEV_RPL_OUTCOME_S> check_job_id(int32_t id) {
    if (stat() != DEV_RPL_STAT_NORMAL) {
        const std::optional<int32_t> running = stored_job_id();
        if (!running) return {{DEV_RPL_FAILED}};
        PR_DEBUG("cur_jobid:%d.", int(*running));
        if (id == *running) return std::nullopt;
        if (id < *running) {
            PR_WARN("a task with a larger number exists.");
            return {{DEV_RPL_OLDER_JOB}};
        }
        PR_NOTICE("new jobid start.");
        const DEV_RPL_OUTCOME_S ended = dev_replace_final_handle(inf().cbs, false);
        if (ended.result != DEV_RPL_OK) PR_ERR("devices replace failed handle fail.");
        if (ended.result != DEV_RPL_OK || ended.restart)
            return {{.result = DEV_RPL_FAILED, .restart = ended.restart}};
    }
    if (store_job_id(id) != 0) return {{DEV_RPL_FAILED}};
    return std::nullopt;
}

DEV_RPL_OUTCOME_S run_step(const DEV_RPL_JSON_S& msg) {
    if (const auto refusal = check_job_id(msg.jobId)) return *refusal;
    const EVENT_S* row = std::ranges::find(EVENTS, msg.event, &EVENT_S::event);
    if (row != std::end(EVENTS)) return row->handler({msg, inf().cbs, row->is_zigbee});
    PR_ERR("event value get fail.");
    return {DEV_RPL_MALFORMED};
}

void dev_replace_job_handle(const DEV_RPL_JSON_S& msg) {
    const DEV_RPL_OUTCOME_S outcome = run_step(msg);
    if (outcome.report) (void)dev_replace_report_event(msg.jobId, msg.event, outcome.result);
    if (outcome.restart) restart();
    keep_timeout_armed();
    --dev_replace_steps();
}

// False: a required member is missing.
bool __dev_replace_json_load(const cJSON* data, DEV_RPL_JSON_S& msg) {
    msg = {.event = json_string(data, "event"),
           .jobId = json_int(data, "jobId"),
           .newSubDevMac = json_string(data, "newSubDevMac"),
           .newSubDevId = json_string(data, "newSubDevDevId"),
           .gw_A_id = json_string(data, "existFaultSubDevGwId"),
           .gw_B_id = json_string(data, "gwId"),
           .message = JSON_PTR(cJSON_Duplicate(cJSON_GetObjectItem(data, "message"), true))};
    return !msg.event.empty() && cJSON_IsNumber(cJSON_GetObjectItem(data, "jobId")) &&
           !json_string(data, "reqType").empty();
}

int dev_replace_mqtt_cb(const cJSON* data) {
    PR_DEBUG("receive mqtt data.");
    DEV_RPL_JSON_S msg;
    const auto refuse = [&](int result, int ret) {
        inf().lane.post(std::bind_front(dev_replace_report_event, msg.jobId, msg.event, result));
        return ret;
    };
    if (!__dev_replace_json_load(data, msg)) {
        PR_ERR("__dev_replace_json_load call fail.");
        return refuse(DEV_RPL_MALFORMED, OPRT_BAD_JSON);
    }
    if (get_gw_ext_stat() == GW_EXT_RESTORE || fault_replace_is_restoring())
        return refuse(DEV_RPL_FAILED, OPRT_COM_ERROR);

    arm_timeout();
    ++dev_replace_steps();
    inf().lane.post([msg] { dev_replace_job_handle(msg); });
    return 0;
}

// After a failure the time-out ends the job.
void dev_replace_clone_stage2() {
    if (stat() != DEV_RPL_STAT_B_PRE) return;
    PR_NOTICE("start clone stage 2.");
    const int ret = inf().cbs.gw_dev_rpl_restore_stage2_cb();
    if (ret != 0) PR_ERR("clone stage 2 error.");
    const int told = report_of_stored_job(SAVE_GW_CONFIG, ret == 0 ? DEV_RPL_OK : DEV_RPL_FAILED);
    if (ret != 0 || told != 0) return;
    const auto to_waiting = [](int now) {
        return now == DEV_RPL_STAT_B_PRE ? DEV_RPL_STAT_WAIT_B : now;
    };
    if (dev_rpl_stat().change(to_waiting) == 0) restart();
}

// --- events

// It is looked at behind the running step, which may yet fail.
template <DEV_RPL_STAT_E STATE, const char* EVENT>
int on_device(void* data) {
    if (!data || stat() != STATE) return 0;
    inf().lane.post([id = static_cast<const SUBDEV_EVENT_S*>(data)->id] {
        if (stat() == STATE && uni_same_text(id, dev_replace_new_dev_get()))
            (void)report_of_stored_job(EVENT, DEV_RPL_OK);  // logs by itself
        else
            PR_DEBUG("compare no correct.");
    });
    return 0;
}

// A mesh device's new gateway hears of the job only this way.
void begin_mesh_job(int32_t id) {
    if (dev_replace_is_lending(stat()) || get_gw_ext_stat() == GW_EXT_RESTORE) return;
    if (store_job_id(id) == 0 && dev_rpl_stat().set(DEV_RPL_STAT_MESH_A) == 0) arm_timeout();
}

int on_topology(void* data) {
    if (!data) return 0;
    const std::string& text = static_cast<const TOPO_UPDATE_DATA_S*>(data)->biz_ext;
    PR_DEBUG("extern buf:%s.", uni_printable(text).c_str());
    const JSON_PTR notice(cJSON_Parse(text.c_str()));
    if (!notice) PR_DEBUG("json is null.");
    if (cJSON_IsNumber(cJSON_GetObjectItem(notice.get(), "jobId")) &&
        json_string(notice.get(), "type") == "meshSubDevTransfer")
        inf().lane.post(std::bind_front(begin_mesh_job, json_int(notice.get(), "jobId")));
    return 0;
}

int dev_replace_ability_report_cb() {
    PR_DEBUG("Enter device replace ability report callback.");
    return gw_http_report_meta("gwSpSubTr", R"({\"gwSpSubTr\":true})");  // repeats by itself
}

// --- the start

const char* lacking_callback(const GW_DEV_RPL_CBS_S& cbs) {
    if (!cbs.gw_dev_rpl_back_cb) return "gw_dev_rpl_back_cb";
    if (!cbs.gw_dev_rpl_local_info_handle_cb) return "gw_dev_rpl_local_info_handle_cb";
    if (!cbs.gw_dev_rpl_pull_start_cb) return "gw_dev_rpl_pull_start_cb";
    if (!cbs.gw_dev_rpl_subdev_info_report_pre_cb) return "gw_dev_rpl_subdev_info_report_pre_cb";
    if (!cbs.gw_dev_rpl_subdev_info_report_done_cb) return "gw_dev_rpl_subdev_info_report_done_cb";
    if (!cbs.gw_dev_rpl_pull_dev_start_cb) return "gw_dev_rpl_pull_dev_start_cb";
    if (!cbs.gw_dev_rpl_restore_stage2_cb) return "gw_dev_rpl_restore_stage2_cb";
    return nullptr;
}

int listen() {
    for (const char* type : REQUEST_TYPES)
        if (const int ret = mqc_app_reg_cmd_proto(type, dev_replace_mqtt_cb); ret != 0) return ret;
    int ret = ty_subscribe_event(TOPO_UPDATE_NOTIFY, "topo.update", on_topology,
                                 SUBSCRIBE_TYPE_EMERGENCY);
    if (ret == 0)
        ret = ty_subscribe_event(SUBDEV_EVT_BIND, "dev_bind", on_device<DEV_RPL_STAT_A, BIND>);
    if (ret == 0)
        ret = ty_subscribe_event(SUBDEV_EVT_UNBIND, "dev_unbind",
                                 on_device<DEV_RPL_STAT_B, GIVE_AWAY>);
    if (ret == 0) ret = GW_EVT_GW_BASE_RUN.listen("dev_replace", dev_replace_ability_report_cb);
    return ret;
}

void resume() {
    constexpr const char* TEXTS[] = {"gw is normal.",          "gw is A.",
                                     "gw is temp status.",     "gw is B_PRE.",
                                     "gw is wait transfer B.", "gw is B."};
    const int now = stat();
    PR_DEBUG("dev replace stat:%d.", now);
    PR_DEBUG("%s", TEXTS[size_t(now) < std::size(TEXTS) ? now : 0]);
    if (now == DEV_RPL_STAT_NORMAL) return;
    if (now == DEV_RPL_STAT_B_PRE) inf().lane.post_when_online(dev_replace_clone_stage2, 1);
    PR_NOTICE("start timeout check:reboot");
    arm_timeout();
}

}  // namespace

int dev_replace_init(const GW_DEV_RPL_CBS_S& gw_dev_rpl_cbs) {
    if (const char* lacking = lacking_callback(gw_dev_rpl_cbs)) {
        PR_ERR("gw_dev_rpl_cbs->%s null", lacking);
        return OPRT_INVALID_PARM;
    }
    if (inf().timeout_timer != 0) {
        PR_DEBUG("Already inited.");
        return 0;
    }
    inf().cbs = gw_dev_rpl_cbs;
    int ret =
        sys_add_timer([] { inf().lane.post(dev_replace_timeout_handle); }, inf().timeout_timer);
    if (ret == 0) ret = listen();
    if (ret != 0) {
        PR_ERR("ret:%d", ret);
        return ret;
    }
    resume();
    return 0;
}

int dev_replace_report_event(int32_t job_id, std::string_view event, int result) {
    const std::string body = R"({"jobId":")" + std::to_string(job_id) + R"(","event":)" +
                             json_quoted(event) + R"(,"eventResult":")" +
                             std::to_string(result < 0 ? DEV_RPL_FAILED : result) + R"("})";
    for (int attempt = 1;; ++attempt) {
        const bool is_online = get_gw_nw_stat() == NET_CLOUD;
        if (!is_online) PR_WARN("network is invaild.try again.");
        const int ret = is_online ? dev_replace_http_done_notify(body) : OPRT_MQTT_OFFLINE;
        if (ret == 0 || attempt == REPORT_TRIES) return ret;
        tal_system_sleep(REPORT_RETRY_MS);
    }
}
