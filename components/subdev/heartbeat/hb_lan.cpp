// The online state for phones on the LAN.
//
// A phone asks for up to ten devices and is answered at once, or for all, which
// come in passes. From the first such question on they are repeated whenever the
// cloud is out of reach, since the phones hear of changes only from there.
#include "gw_cntl/gw_cntl.h"
#include "lan/lan_handlers.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "subdev/heartbeat/hb_state.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_worker.h"

namespace {

constexpr int QUERY_IDS_MAX = 10;
constexpr int64_t REPEAT_AFTER_MS = 15'000;
constexpr int64_t KICK_MS = 500;
constexpr int64_t NEXT_PASS_MS = 250;
constexpr int64_t FIRST_PERIOD_MS = 40'000;
constexpr int64_t PERIOD_MS = 30'000;
constexpr int64_t WITH_CLOUD_MS = 60'000;

void on_kick();
void on_period();

struct TIMERS_S {
    SubdevTimer kick{on_kick};
    SubdevTimer period{on_period};
};

// Never destroyed: threads may still use it while the process exits. A timer
// that can't start logs that itself.
TIMERS_S& timers() {
    static auto* st = new TIMERS_S;
    return *st;
}

void send(const SUBDEV_ONLINE_S& ids) {
    const JSON_PTR message(cJSON_CreateObject());
    cJSON_AddStringToObject(message.get(), "reqType", "subdev_online_stat_report");
    cJSON_AddItemToObject(message.get(), "data", hb_lists_json(ids).release());
    const std::string text = json_text(message);
    PR_DEBUG("lan query report:%s", text.c_str());
    (void)lan_pro_cntl_ext_report(text);  // the phones may have gone
}

// Whether it sent something.
bool run_pass() {
    const int64_t now_ms = plat_now_ms();
    SUBDEV_ONLINE_S ids;
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND)) {
        if (ids.online.size() == HB_REPORT_MAX || ids.offline.size() == HB_REPORT_MAX) break;
        std::unique_lock lock(hb_state().mtx);
        SUBDEV_HB_S& hb = node->hb;
        if (hb.lan_rept_time && now_ms - *hb.lan_rept_time <= REPEAT_AFTER_MS) continue;
        hb.lan_rept_time = now_ms;
        const bool went = hb_give_up(hb, now_ms);
        (hb.online ? ids.online : ids.offline).push_back(node->id);
        lock.unlock();
        if (!went) continue;
        PR_DEBUG("dev_id:%s ol stat change to OFFLINE", node->id.c_str());
        hb_collect_soon();
    }
    if (ids.online.empty() && ids.offline.empty()) {
        PR_DEBUG("lan report end");
        return false;
    }
    send(ids);
    return true;
}

void on_kick() {
    timers().period.within(FIRST_PERIOD_MS);
    if (run_pass()) timers().kick.within(NEXT_PASS_MS);
}

void on_period() {
    int64_t next_ms = WITH_CLOUD_MS;
    if (get_gw_nw_stat() == NET_LINK_UP) next_ms = run_pass() ? NEXT_PASS_MS : PERIOD_MS;
    timers().period.within(next_ms);
}

int on_query(const cJSON* request) {
    PR_DEBUG("Rev DEV_OL_LAN_QUERY CMD");
    if (!request) {
        PR_ERR("Json err");
        return OPRT_BAD_JSON;
    }
    const cJSON* cids = cJSON_GetObjectItem(request, "cids");
    const int count = cJSON_IsArray(cids) ? cJSON_GetArraySize(cids) : 0;
    if (count == 0 || count > QUERY_IDS_MAX) {
        timers().kick.within(KICK_MS);
        return timers().kick.result();
    }

    const std::vector<std::string> asked = json_strings(cids);
    if (int(asked.size()) != count) {
        PR_ERR("reqType error");
        return OPRT_BAD_JSON;
    }
    SUBDEV_ONLINE_S ids;
    for (const std::string& id : asked) {
        if (bool online = false; gw_subdev_is_online(id, online) == 0)
            (online ? ids.online : ids.offline).push_back(id);
        else
            PR_WARN("query dev:%s failed", id.c_str());
    }
    send(ids);
    return 0;
}

}  // namespace

int subdev_hb_ol_lansrv_enable() {
    const int ret = gw_base_lan_cmd_reg("subdev_online_stat_query", on_query);
    if (ret != 0) PR_ERR("__lan_cmd_handler_dev_ol_lan_query init fail:%d", ret);
    return ret;
}
