#include "lan_cluster/messages/dp_query.h"

#include <algorithm>
#include <atomic>
#include <optional>
#include <vector>

#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"

namespace {

struct STATE_S {
    std::atomic<bool> started = false;
    LAN_SIMPLE_MQ_SVC_S request;
    LAN_SIMPLE_MQ_SVC_S response;
    Listener<GW_DP_SYNC_ANSWER_CB> answers;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int send(const LAN_SIMPLE_MQ_SVC_S& service, std::string_view gw_id, std::string text) {
    const int ret = lan_simple_mq_send(service, gw_id, std::move(text));
    if (ret != OPRT_OK) PR_ERR("lan_simple_mq_send %d", ret);
    return ret;
}

std::optional<std::vector<uint8_t>> read_dpids(const cJSON* array) {
    if (!cJSON_IsArray(array)) return std::nullopt;
    std::vector<uint8_t> dpids;
    const cJSON* item = nullptr;
    cJSON_ArrayForEach(item, array) {
        if (!cJSON_IsNumber(item) || item->valueint < 1 || item->valueint > UINT8_MAX)
            return std::nullopt;
        dpids.push_back(uint8_t(item->valueint));
    }
    return dpids;
}

// Whether one of them has a value. The others are fetched, for the master's next try.
bool look_up(DEV_CNTL_S& dev, const std::string& cid, std::span<const uint8_t> dpids) {
    bool has_values = false;
    for (const uint8_t dpid : dpids) {
        const DP_CNTL_S* dp = dev.find(dpid);
        if (!dp || dp->dp_desc.type != T_OBJ) continue;
        if (dp->pv_stat != PV_NONE) {
            has_values = true;
            continue;
        }
        PR_DEBUG("dp :%d is cache miss", dpid);
        LOG_CALL(gw_dp_sync_add("", cid, dpid));
    }
    return has_values;
}

// With the "cid" as it was asked for, which the gateway's own values would lack.
std::string answer(const std::string& cid, std::span<const uint8_t> dpids) {
    const std::shared_ptr<DEV_CNTL_S> dev = get_dev_cntl(cid);
    const std::string packed = dev && look_up(*dev, cid, dpids) ? lan_dp_report_fwd(*dev) : "";
    const JSON_PTR values(cJSON_Parse(packed.c_str()));
    const std::string dps = json_text(cJSON_GetObjectItem(values.get(), "dps"));
    return R"({"dps":)" + (dps.empty() ? "{}" : dps) + R"(,"cid":)" + json_quoted(cid) + '}';
}

int on_request(const std::string&, const std::string& text) {
    PR_DEBUG("lan dev dp rpt req recv :%s", uni_printable(text).c_str());
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    const cJSON* cid = cJSON_GetObjectItem(root.get(), "cid");
    const auto dpids = read_dpids(cJSON_GetObjectItem(root.get(), "dps"));
    if (!cJSON_IsString(cid) || !dpids) {
        PR_ERR("ty_cJSON_Parse field error");
        return LAN_CLS_BAD_FORMAT;
    }
    (void)send(state().response, "", answer(cid->valuestring, *dpids));  // the master asks again
    return OPRT_OK;
}

int on_response(const std::string& gw_id, const std::string& text) {
    PR_DEBUG("lan dev dp rpt rsp recv :%s", json_shown(text).c_str());
    state().answers.tell(gw_id, text);
    return OPRT_OK;
}

}  // namespace

int lan_dev_dp_report_mod_init() {
    STATE_S& st = state();
    constexpr char REQUEST[] = "LAN_DP_REPORT_REQ";
    constexpr char RESPONSE[] = "LAN_DP_REPORT_RSP";
    constexpr char FAILED[] = "call __init_lan_msg() return ";
    const STEP_S steps[] = {
        {FAILED,
         [&] {
             return lan_simple_mq_add_send_service({REQUEST, LAN_MQ_NODE}, st.request);
         }},
        {FAILED, [&] { return lan_simple_mq_add_send_service({RESPONSE}, st.response); }},
        {FAILED,
         [&] {
             return lan_simple_mq_add_recv_service({REQUEST, LAN_MQ_NODE, on_request});
         }},
        {FAILED,
         [&] {
             return lan_simple_mq_add_recv_service({RESPONSE, LAN_MQ_MASTER, on_response});
         }},
    };
    const int ret = run_steps(steps);
    st.started = ret == OPRT_OK;
    return ret;
}

int lan_dev_dp_query(std::string_view gw_id, std::string_view dev_id,
                     std::span<const uint8_t> dpids) {
    PR_DEBUG("lan_dev_dp_query, %s %s dp_num try cnt %d", uni_printable(gw_id).c_str(),
             uni_printable(dev_id).c_str(), int(dpids.size()));
    if (!state().started || lan_cluster_role().status != LAN_CLS_ST_MASTER) return OPRT_OK;
    if (dpids.empty() || std::ranges::count(dpids, 0) > 0) return OPRT_INVALID_PARM;
    std::string text = R"({"cid":)" + json_quoted(dev_id) + R"(, "dps":[)";
    for (const uint8_t dpid : dpids) text += std::to_string(dpid) + ',';
    text.back() = ']';
    return send(state().request, gw_id, text + '}');
}

void lan_dp_report_set_rsp_cb(GW_DP_SYNC_ANSWER_CB tell) {
    state().answers.set(std::move(tell));
}
