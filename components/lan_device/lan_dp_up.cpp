#include "lan_device/lan_dp_up.h"

#include <atomic>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/pub_sub.h"
#include "lan_device/rori_lan_dev_base.h"
#include "runtime/json_shown.h"
#include "runtime/listeners.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_report.h"
#include "svc_rori_lan_pro_client/lpc_commands.h"

namespace {

constexpr char TOPIC[] = "LAN_DP_UP";

using LISTENERS = Listeners<LAN_DEV_DP_CB, 4>;

struct REPORT_S {
    std::string dev_id;
    std::string dp_json;
};

struct STATE_S {
    LAN_PUB_SUB_TOPIC_S<REPORT_S> topic;
    LISTENERS listeners;
    LISTENERS master_listeners;
    std::atomic<bool> watches_myself = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the topic

int print(const REPORT_S& report, std::string& content) {
    content = R"({"dev":)" + json_quoted(report.dev_id) + R"(, "data":)" + report.dp_json + '}';
    return OPRT_OK;
}

int parse(const std::string& content, REPORT_S& report) {
    const JSON_PTR root(cJSON_Parse(content.c_str()));
    if (!root) {
        PR_ERR("ty_cJSON_Parse error:%s", json_shown(content).c_str());
        return OPRT_BAD_JSON;
    }
    const std::string dev_id = json_string(root.get(), "dev");
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    if (dev_id.empty() || !cJSON_IsObject(data)) {
        PR_ERR("data format error:%s", json_shown(content).c_str());
        return LAN_CLS_BAD_FORMAT;
    }
    report = {dev_id, json_text(data)};
    return OPRT_OK;
}

// The watched ids are ",a,b,".
int filter(const std::string& content, const std::optional<std::string>& watched) {
    if (!watched || watched->empty()) return OPRT_INVALID_PARM;
    REPORT_S report;
    if (const int ret = parse(content, report)) return ret;
    return watched->find(',' + report.dev_id + ',') == std::string::npos ? OPRT_NOT_FOUND : OPRT_OK;
}

int __lan_topic_dp_up(const REPORT_S& report) {
    PR_DEBUG("__lan_topic_dp_up %s %s", uni_printable(report.dev_id).c_str(),
             json_shown(report.dp_json).c_str());
    state().listeners.tell(report.dev_id, report.dp_json);
    return OPRT_OK;
}

void pass_on_as_master(const REPORT_S& report) {
    STATE_S& st = state();
    st.master_listeners.tell(report.dev_id, report.dp_json);
    (void)lan_pub_sub_mq_topic_publish(st.topic, report);  // logs its failure
}

// --- where reports come from

void __lan_pro_dp_up(const std::string& dev_id, const std::string& dp_json) {
    const LAN_CLS_ST_E status = lan_cluster_role().status;
    PR_DEBUG("__lan_pro_dp_up %s %s state[%d]", dev_id.c_str(), json_shown(dp_json).c_str(),
             status);
    if (status == LAN_CLS_ST_MASTER) pass_on_as_master({dev_id, dp_json});
}

void pass_on_own(const REPORT_S& report) {
    STATE_S& st = state();
    PR_DEBUG("local dp rpt :%s", json_shown(report.dp_json).c_str());
    if (st.watches_myself) st.listeners.tell(report.dev_id, report.dp_json);
    if (rori_lan_dev_is_master()) pass_on_as_master(report);
}

int on_own_report(int /*result*/, const SF_DP_REPT_S& what) {
    STATE_S& st = state();
    REPORT_S report = {rori_lan_dev_get_vid()};
    const bool is_wanted = rori_lan_dev_is_master() || (st.watches_myself && !st.listeners.empty());
    if (!is_wanted || what.data.empty() || what.type > T_OBJ_SYNC_REPT || report.dev_id.empty())
        return OPRT_OK;
    report.dp_json = R"({"dps":)" + std::string(what.data);
    if (!gw_is_self_dev_id(what.dev_id)) report.dp_json += R"(, "cid":)" + json_quoted(what.dev_id);
    report.dp_json += '}';
    return rori_lan_dev_post([report] { pass_on_own(report); });
}

int add_listener(LISTENERS& listeners, LAN_DEV_DP_CB tell) {
    if (!tell) {
        PR_ERR("Invalid Param");
        return OPRT_INVALID_PARM;
    }
    if (listeners.add(std::move(tell))) return OPRT_OK;
    PR_ERR("cb num is max");
    return OPRT_QUEUE_FULL;
}

}  // namespace

int rori_lan_dpup_mod_init() {
    const LAN_PUB_SUB_SVC_PARAM_S<REPORT_S> param = {.name = TOPIC,
                                                     .func_from_remote = __lan_topic_dp_up,
                                                     .func_serail = print,
                                                     .func_unserail = parse,
                                                     .filter = filter};
    const SF_DP_REPT_CBS_S hooks = {.dp_rept_post_cb = on_own_report, .want_data = true};
    const STEP_S steps[] = {
        {"lan_pub_sub_mq_svc_add:", [&] { return lan_pub_sub_mq_svc_add(param, state().topic); }},
        {"rori_lan_pro_reg_dev_dpup_cb ",
         [] { return rori_lan_pro_reg_dev_dpup_cb(__lan_pro_dp_up); }},
        {"sf_regist_dp_rept_cb ", [&] { return sf_regist_dp_rept_cb(hooks); }},
    };
    return run_steps(steps);
}

int lan_dp_up_watch(const LAN_ID_SET& dev_ids) {
    const std::string own_id = rori_lan_dev_get_vid();
    if (own_id.empty()) {
        PR_ERR("vid is NULL");
        return OPRT_INVALID_PARM;
    }
    LAN_ID_SET others = dev_ids;
    const bool myself = others.erase(own_id) > 0;
    state().watches_myself = myself;
    if (myself) PR_DEBUG("watch myself");

    std::optional<std::string> watched;
    if (others.empty()) {
        PR_DEBUG("watch no dev");
    } else {
        watched = ',' + rori_lan_dev_join(others) + ',';
        PR_DEBUG("watch dev:%s", uni_printable(*watched).c_str());
    }
    return lan_pub_sub_mq_sub_param_set(TOPIC, std::move(watched));
}

int lan_dp_up_listen(LAN_DEV_DP_CB tell) {
    return add_listener(state().listeners, std::move(tell));
}

int lan_dp_up_listen_as_master(LAN_DEV_DP_CB tell) {
    return add_listener(state().master_listeners, std::move(tell));
}
