/*
 * Fakes the cluster, the client, the cloud and the scene rules for the LAN device service, and
 * gives the tests the means to drive them. While the service starts, the fakes keep the callbacks
 * it registers; the test later calls these to play events and messages. Calls the service makes
 * outwards become lines of text in one shared list, which take reads and empties. Because the
 * service works on its own threads, the helpers let its posted jobs finish before they look at the
 * notes or move the clock.
 */
#include "components/lan_device/lan_world.h"

#include <map>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_frame_types.h"
#include "lan_cluster/messages/pub_sub.h"
#include "lan_device/rori_lan_dev_base.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/rule_manager.h"
#include "storage/gw_kv_db.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_lan_pro_client/lpc_commands.h"
#include "test_clock.h"
#include "tests/eventually.h"

namespace {

using TEXT = std::string_view;

// Never destroyed: the service's threads outlive the test.
struct WORLD_S {
    // Atomic because the test writes it while threads of the service may read it through
    // lan_cluster_role, and neither side takes the mutex.
    std::atomic<LAN_CLS_ST_E> status = LAN_CLS_ST_NONE;

    // Set by the service's start.
    std::vector<LAN_CLUSTER_STATE_CB> on_status;
    std::map<std::string, LAN_SIMPLE_MQ_RECV_DESC_S> queues;
    // Keyed by the address of the service's own object, so that object must stay in place between
    // its registration and its sends.
    std::map<const void*, std::string> senders;
    // The transparent comparison lets find take a string view without building a string.
    std::map<std::string, LAN_PUB_SUB_SUB_PARAM_S, std::less<>> topics;
    RORI_LAN_PRO_EVENT_CB on_event;
    RORI_LAN_PRO_DP_CB on_report, on_answer;
    LPC_FRAME_CB on_frame;

    std::mutex mtx;  // guards everything below
    TEXTS notes;
    std::string log;
    std::optional<std::string> cloud;
}& world = *new WORLD_S;

// Joins the words with single spaces and leaves out empty ones: "query", "gw" and an empty cid
// become "query gw". It returns 0 so that a fake can record its call and report success in one
// statement.
int note(std::initializer_list<TEXT> words) {
    std::string line;
    for (const TEXT word : words)
        if (!word.empty()) line += (line.empty() ? "" : " ") + std::string(word);
    const std::lock_guard lock(world.mtx);
    world.notes.push_back(line);
    return 0;
}

// Twice, since a job may post another.
void settle() {
    for (int i = 0; i < 2; i++) wait_behind(rori_lan_dev_post);
}

void listen() {
    // The returned callback holds only the pointer to its label, which must therefore be a string
    // literal or something else that outlives the service.
    const auto keep = [](const char* what) {
        return [what](const std::string& id, const std::string& json) { note({what, id, json}); };
    };
    rori_lan_reg_dp_report_cb(keep("report"));
    rori_lan_reg_master_dp_report_cb(keep("all"));
    rori_lan_reg_dp_query_rsp_cb(keep("answer"));
    rori_lan_reg_com_data_recv_cb([](const std::string& json) { note({"data", json}); });
    rori_lan_reg_dev_online_cb([](TEXT id, bool online) {
        note({"online", id, online ? "1" : "0"});
    });
    rori_lan_reg_subdev_online_cb([](TEXT gw, const LAN_ID_SET& came, const LAN_ID_SET& went) {
        // The signs stay even when a set is empty, so the note always has both parts: only x going
        // offline behind gw reads "behind gw + -x".
        note({"behind", gw, '+' + rori_lan_dev_join(came), '-' + rori_lan_dev_join(went)});
    });
}

}  // namespace

// The order matters: the clock stops before anything can set a timer, and the stores and the id
// "me" are there before the service starts. A failed ASSERT here leaves only this function, not
// the test that called it.
void boot(const std::string& folder) {
    clock_stop();
    tal_log_create_manage_and_init(LOG_LEVEL_TRACE, 1024, [](TEXT line) {
        const std::lock_guard lock(world.mtx);
        world.log += line;
    });
    ASSERT_EQ(ws_db_init(folder), 0);
    ASSERT_EQ(rcd_db_init(folder), 0);
    ASSERT_EQ(gw_kv_db_init(), 0);
    gw_cntl_update([](GW_CNTL_S& gw) { return gw.gw_if.id = "me", 0; });
    // Before its start the service must turn calls down with an error.
    EXPECT_EQ(rori_lan_dev_list_find("me"), OPRT_NOT_SUPPORTED);
    ASSERT_EQ(rori_lan_dev_init(), 0);
    listen();
    settle();
}

void take_role(LAN_CLS_ST_E status) {
    // Stored before the callbacks run, so a listener that asks for the role already sees the new
    // one.
    world.status = status;
    for (const auto& tell : world.on_status) tell(status, {});
    settle();
}

void pass(int64_t ms) {
    constexpr int64_t STEP_MS = 500;
    // Jobs already posted run first, so the timers they set count from the present time. Then
    // 1,200 ms pass as 500, 500 and 200, with a rest after each step, and 450 ms pass as a single
    // step.
    for (settle(); ms > 0; ms -= STEP_MS) {
        clock_pass(std::min(ms, STEP_MS));
        settle();
    }
}

bool pass_until_noted(const std::string& prefix) {
    // The settling must come before the lock: jobs write notes under the same mutex and could not
    // finish while it is held.
    const auto is_noted = [&] {
        settle();
        const std::lock_guard lock(world.mtx);
        return std::ranges::any_of(world.notes, [&](TEXT it) { return it.starts_with(prefix); });
    };
    // The note stays in the list for a later take. The last settling lets the work that follows
    // the note finish too.
    return clock_pass_until(is_noted, 100) && (settle(), true);
}

TEXTS take(const std::string& prefix) {
    settle();
    TEXTS found;
    const std::lock_guard lock(world.mtx);
    // The condition also collects: a matching line is copied to the result and then erased, and
    // the others wait for a later take. An empty prefix matches each line and so clears the list.
    std::erase_if(world.notes, [&](const std::string& line) {
        return line.starts_with(prefix) && (found.push_back(line), true);
    });
    return found;
}

std::string whole_log() {
    const std::lock_guard lock(world.mtx);
    return world.log;
}

void cloud_answers(std::optional<std::string> result) {
    const std::lock_guard lock(world.mtx);
    world.cloud = std::move(result);
}

int cluster_brings(const std::string& name, const std::string& text, const std::string& sender) {
    // A name is looked up among the topics first, then among the queues, and at throws if neither
    // has it. The sender matters for queues only. The result is what the service's handler
    // returned.
    return world.topics.contains(name) ? world.topics.at(name).handler(text)
                                       : world.queues.at(name).callback(sender, text);
}

void client_tells(RORI_LAN_PRO_EVENT_E event, const std::string& id) {
    world.on_event(event, id);
    settle();
}

void client_reports(const std::string& id, const std::string& json) {
    world.on_report(id, json);
}

void client_answers(const std::string& id, const std::string& json) {
    world.on_answer(id, json);
}

void client_brings_request(const std::string& id, const std::string& json) {
    world.on_frame({.type = LAN_TYPE_EXTENSION, .data = json, .id = id});
}

bool would_push(const std::string& report) {
    const LAN_PUB_SUB_SUB_PARAM_S& topic = world.topics.at("LAN_DP_UP");
    // The filter answers 0 for a report that should be delivered. It is given the parameter that
    // the service set last.
    return topic.filter(report, topic.param) == 0;
}

// --- the cluster

LAN_CLUSTER_ROLE_S lan_cluster_role() {
    return {world.status, {}};
}

int lan_cluster_state_cb_reg(LAN_CLUSTER_STATE_CB tell) {
    // Listeners to the cluster's state add up, while the client's callbacks further down hold one
    // listener each and a new one replaces the old.
    return world.on_status.push_back(tell), 0;
}

int lan_cluster_node_is_member(TEXT id) {
    // "gone" is the one id that is not a member, for tests of a panel that has left.
    return id == "gone" ? OPRT_COM_ERROR : OPRT_OK;
}

int lan_simple_mq_add_send_service(LAN_SIMPLE_MQ_SEND_DESC_S desc, LAN_SIMPLE_MQ_SVC_S& out) {
    return world.senders[&out] = desc.name, 0;
}

int lan_simple_mq_add_recv_service(LAN_SIMPLE_MQ_RECV_DESC_S desc) {
    return world.queues[desc.name] = desc, 0;
}

int lan_simple_mq_send(const LAN_SIMPLE_MQ_SVC_S& service, TEXT peer, std::string text, std::any) {
    return note({world.senders.at(&service) + '>' + std::string(peer), text});
}

int lan_pub_sub_mq_add_subscribe_service(LAN_PUB_SUB_SUB_PARAM_S param) {
    return world.topics[param.name] = param, 0;
}

int lan_pub_sub_mq_add_publish_service(TEXT name, LAN_PUB_SUB_PUB_SVC_S& out) {
    return out.topic = name, 0;
}

int lan_pub_sub_mq_sub_param_set(TEXT topic, std::optional<std::string> param) {
    return world.topics.find(topic)->second.param = param, 0;
}

int lan_pub_sub_mq_publish(const LAN_PUB_SUB_PUB_SVC_S& service, const std::string& content) {
    return note({service.topic, content});
}

// --- the client

int rori_lan_pro_client_init() {
    return 0;
}

int rori_lan_pro_reg_dev_st_change_cb(RORI_LAN_PRO_EVENT_CB tell) {
    return world.on_event = tell, 0;
}

int rori_lan_pro_reg_dev_dpup_cb(RORI_LAN_PRO_DP_CB tell) {
    return world.on_report = tell, 0;
}

int rori_lan_pro_reg_dev_dp_query_cb(RORI_LAN_PRO_DP_CB tell) {
    return world.on_answer = tell, 0;
}

int lpc_cmd_async_reg_rpt_cb(LPC_FRAME_CB tell) {
    return world.on_frame = tell, 0;
}

int rori_lan_pro_dev_attr_set(TEXT id, const RORI_LAN_PRO_DEV_ATTR_S& attr) {
    // Both pointers are followed unchecked, so the service has to set both. An empty version
    // simply drops out of the note.
    return note({"key", id, *attr.localkey, *attr.cad_version});
}

int rori_lan_pro_need_connect_set(TEXT id, bool need_connect) {
    return note({need_connect ? "connect" : "disconnect", id});
}

int rori_lan_pro_disconnect_all() {
    return note({"disconnect all"});
}

int rori_lan_pro_dp_send(TEXT id, TEXT json) {
    return note({"tcp dp", id, json});
}

int rori_lan_pro_dp_query(TEXT id, TEXT cid) {
    return note({"query", id, cid});
}

int rori_lan_pro_scene_exec(TEXT id, TEXT group, TEXT scene) {
    return note({"tcp scene", id, group, scene});
}

int rori_lan_pro_rule_exec(TEXT id, TEXT rule) {
    return note({"tcp rule", id, rule});
}

int lpc_cmd_send_async(const LPC_CMD_S& cmd) {
    // The 64 is fixed text and is not read from the command.
    return note({"tcp 64", cmd.dev_id, cmd.data});
}

// --- the rest

int get_mqc_conn_stat() {
    const std::lock_guard lock(world.mtx);
    // One value plays both connection and answer: unset means offline, while an empty text means
    // connected with requests that fail.
    return world.cloud.has_value();
}

int rori_iot_httpc_gw_common_post(TEXT, TEXT, TEXT json, TEXT, JSON_PTR* result) {
    {
        // The inner block frees the mutex before note takes it again, since a second lock by the
        // same thread would hang. Text that does not parse leaves a null result, which the return
        // below turns into an error.
        const std::lock_guard lock(world.mtx);
        result->reset(cJSON_Parse(world.cloud.value_or("").c_str()));
    }
    note({"cloud", json});
    return *result ? 0 : OPRT_COM_ERROR;
}

int scene_linkage_rule_scene_execute(TEXT rule_id) {
    return rule_id == "night" ? note({"here rule"}) : OPRT_NOT_FOUND;
}
