#include "lan_cluster/decisions/node_report.h"

#include <vector>

#include "lan_cluster/decisions/cluster_state.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

constexpr int RETRIES = 3;
constexpr int RETRY_S = 10;

bool has_to_report(const CLUSTER_S& c) {
    return c.role.status == LAN_CLS_ST_MASTER || c.report.after_suspend;
}

// It refuses nobody.
void __try_load_lan_cluster_local_key(CLUSTER_S& c) {
    if (c.members.list.empty()) PR_DEBUG("no node doing");
    std::vector<LAN_CLUSTER_NODE_KEY_S> acks;
    for (const std::string& id : c.members.list)
        if (std::string key = c.world.stored_key(id); !key.empty())
            acks.push_back({id, std::move(key), true});
    __on_node_ack(c, acks);
}

void __node_report_retry(CLUSTER_S& c, int error) {
    if (c.report.retries == RETRIES) {
        PR_WARN("report or ack error %d. not try", error);
        return __try_load_lan_cluster_local_key(c);
    }
    PR_INFO("report or ack error %d. try again", error);
    c.report.retries++;
    c.report.send.set_by(c.in_s(RETRY_S));
}

void __tmm_proc_report(CLUSTER_S& c) {
    if (!has_to_report(c)) {
        PR_DEBUG("s_report_mag.cur_state %d.", c.role.status);
        return;
    }
    if (!c.cloud_up) {
        PR_DEBUG("mqtt is not conn.");
        return __node_report_retry(c, LAN_CLS_SOCKET_ERROR);
    }
    std::vector<std::string> ids = c.members.list;
    ids.push_back(c.own.id);
    PR_INFO("node report node_num %d.", int(ids.size()));
    c.report.under_way = true;
    c.world.report_nodes(ids);
}

}  // namespace

int64_t node_report_run(CLUSTER_S& c) {
    NODE_REPORT_S& report = c.report;
    if (!report.under_way && report.send.take(c.now_ms)) __tmm_proc_report(c);
    return report.under_way ? DEADLINE_NEVER : report.send.at_ms();
}

void __on_node_list_change(CLUSTER_S& c) {
    PR_DEBUG("lan_node_change list num %d", int(c.members.list.size()));
    c.report.retries = 0;
    c.report.send.set_by(c.in_s(10, 10));
}

void __on_cluster_suspend(CLUSTER_S& c, bool is_suspended) {
    PR_DEBUG("lan cls suspend %d  my st %d", is_suspended, c.role.status);
    c.report.after_suspend = is_suspended && c.role.status == LAN_CLS_ST_MASTER;
    if (c.report.after_suspend) __on_node_list_change(c);
}

void lan_master_node_report_on_mqtt_online(CLUSTER_S& c) {
    if (has_to_report(c)) c.report.send.set_by(c.in_s(20, 20));
}

void node_report_ended(CLUSTER_S& c, int result, std::span<const LAN_CLUSTER_NODE_KEY_S> acks) {
    NODE_REPORT_S& report = c.report;
    report.under_way = false;
    if (result != OPRT_OK) return __node_report_retry(c, result);
    report.retries = 0;
    if (report.send.at_ms() == DEADLINE_NEVER) report.after_suspend = false;  // else it was older
    __on_node_ack(c, acks);
}
