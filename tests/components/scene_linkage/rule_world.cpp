/*
 * Builds the surroundings in which the rules run under test, and turns what they send out into
 * notes. boot() opens the stores if needed, creates the devices, hooks up take_command() and
 * starts the data points and then the rules. report(), put() and pass() feed in events, and
 * settle() waits until the queues have worked them off. The functions at the end take the calls
 * meant for devices, cluster and cloud; their answers depend on `world`, on test_cloud() and on
 * fixed ids such as "gw1".
 */
#include "components/scene_linkage/rule_world.h"

#include "group_scene/group_scene_cmd.h"
#include "gw_cntl/gw_cntl.h"
#include "home_security/security_turn.h"
#include "lan_cluster/cluster_node.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/dp_report_sync.h"
#include "lan_cluster/node/heard_nodes.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "scene_linkage/cloud/rule_sync.h"
#include "scene_linkage/cloud/sync_passes.h"
#include "scene_linkage/rule/rule_parse.h"
#include "scene_linkage/run/rule_manager.h"
#include "scene_linkage/run/rule_set.h"
#include "scene_linkage/scene_linkage.h"
#include "scene_linkage/scene_linkage_base.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_value.h"
#include "smart_frame/gw_dp_sync.h"
#include "smart_frame/sf_init.h"
#include "storage/gw_kv_db.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_worker.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/mqc_app.h"
#include "test_clock.h"
#include "test_handlers.h"
#include "tests/eventually.h"

RULE_WORLD_S world;

namespace {

constexpr char SCHEMA[] =
    "[{'id':1,'mode':'rw','property':{'type':'bool'}},"
    "{'id':2,'mode':'rw','property':{'type':'bool'}},"
    "{'id':3,'mode':'rw','property':{'type':'value','min':-1000,'max':1000,'scale':0}},"
    "{'id':4,'mode':'rw','property':{'type':'enum','range':['none','pir','far','alarm']}},"
    "{'id':5,'mode':'rw','property':{'type':'string','maxlen':99}},"
    "{'id':6,'mode':'rw','property':{'type':'bitmap','maxlen':8}},"
    "{'id':7,'mode':'ro','property':{'type':'bool'}},"
    "{'id':8,'mode':'ro','property':{'type':'enum','range':['sos']}},"
    "{'id':9,'mode':'ro','property':{'type':'enum','range':['single_click','hold']}},"
    "{'id':10,'mode':'rw','property':{'type':'enum','range':['click','hold']}},"
    "{'id':11,'mode':'ro','property':{'type':'enum','range':['normal','alarm']}}]";

// boot() fills this and nothing adds to it later, so lookups need no lock. std::less<> lets them
// take a string_view.
std::map<std::string, std::shared_ptr<DEV_CNTL_S>, std::less<>> devices;

// Text that doesn't parse is recorded as a failure, but the caller still goes on, with null.
JSON_PTR tree(const std::string& text) {
    JSON_PTR parsed(cJSON_Parse(json(text).c_str()));
    EXPECT_TRUE(parsed) << text;
    return parsed;
}

// Merging, instead of joining the texts, keeps a key from appearing twice: rule() gives
// 'matchType':2, and a 'matchType' in `more` replaces it. The result has real quotes, so it can be
// nested in another text that goes through json().
std::string object(const std::string& members, const std::string& more) {
    const JSON_PTR root = tree('{' + members + '}');
    json_merge(root.get(), tree('{' + more + '}'));
    return json_text(root);
}

// Accepts each command and notes its device and DPs, then " to " and the group if there is an
// "mbid". LIT and DARK match this text after "cmd ", so a change of its form breaks them.
int take_command(DP_CMD_TYPE_E from, JSON_PTR cmd) {
    EXPECT_EQ(from, world.command_source);
    const std::string group = json_string(cmd.get(), "mbid");
    note("cmd " + json_string(cmd.get(), "cid") + ' ' +
         json_text(cJSON_GetObjectItem(cmd.get(), "dps")) + (group.empty() ? "" : " to " + group));
    return 0;
}

ANSWER_S usual_answer(const std::string& api, const cJSON* body) {
    if (api != "rule.list" && api != "rule.detail") return {"true"};
    const TEXTS asked = json_strings(cJSON_GetObjectItem(body, "ruleIds"));
    TEXTS entries;
    // linkageType counts from 1 and world.rules from 0, so type 1 reads rules[0]. "rule.list" gets
    // the id and time of each rule, "rule.detail" only the rules asked for; an unknown id is left
    // out without an error.
    for (const auto& [id, text] : world.rules[json_int(body, "linkageType") - 1]) {
        const int64_t time = rule_modify_time(tree(text).get());
        if (api == "rule.list")
            entries.push_back("{'ruleId':'" + id + "','gmtModified':" + std::to_string(time) + '}');
        else if (std::ranges::count(asked, id) > 0)
            entries.push_back(text);
    }
    return {'[' + uni_join(entries, ',') + ']'};
}

ANSWER_S answer_request(const std::string& name, const std::string& body) {
    constexpr std::string_view FAMILY = "rori.device.linkage.";
    if (!name.starts_with(FAMILY)) return {.ret = OPRT_COM_ERROR};
    const std::string api = name.substr(FAMILY.size());
    note(api + ' ' + body);
    // Worked out even when world.answers has a replacement, which gets it as its argument. So a
    // list or detail request needs a valid linkageType in either case.
    ANSWER_S answer = usual_answer(api, tree(body).get());
    if (world.answers.contains(api)) answer = world.answers.at(api)(answer);
    return {json(answer.result), answer.ret};
}

}  // namespace

void open_stores(const std::string& folder) {
    clock_stop();
    test_cloud().usual_answer = answer_request;
    const auto only_errors = [](std::string_view line) {
        if (line.find(" E][") != line.npos) tkl_log_output(line);
    };
    ASSERT_EQ(tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 1024, only_errors), 0);
    ASSERT_EQ(ws_db_init(folder), 0);
    ASSERT_EQ(rcd_db_init(folder), 0);
    ASSERT_EQ(gw_kv_db_init(), 0);
}

void boot(const std::string& folder, bool first_sync) {
    // A test may call open_stores() itself first, for instance to fill the stores before the rules
    // start; then it isn't repeated here.
    if (wd_common_get_path().empty()) open_stores(folder);
    ASSERT_EQ(log_seq_init(folder), 0);
    // Comes before the update below, whose devices.at("gw1") throws if the entry is missing.
    for (const char* id : {"gw1", "a", "b", "c"})
        ASSERT_EQ(gw_create_dev_cntl(id, json(SCHEMA), devices[id]), 0);
    (void)gw_cntl_update([](GW_CNTL_S& gw) {
        gw.is_init = true;
        gw.ext_stat = GW_EXT_NORMAL;
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        gw.gw_if.id = "gw1";
        gw.dev_cntl = devices.at("gw1");
        return 0;
    });
    (void)gw_cntl_set_subdev_adapter_cb([](std::string_view id) {
        return devices.contains(id) ? devices.find(id)->second : nullptr;
    });
    ASSERT_EQ(subdev_base_reg_sf_cbs({take_command, sf_reg_subdev_ops}), 0);
    ASSERT_EQ(sf_init(), 0);
    scene_linkage_set_init_sync_cloud(first_sync);
    ASSERT_EQ(scene_linkage_init(), 0);
    settle();
}

void report_only(const std::string& dev_id, const std::string& dps, uint8_t form) {
    const JSON_PTR root = tree(dps);
    std::vector<OBJ_DP_S> values;
    for (const cJSON* dp = root->child; dp; dp = dp->next) {
        // The keys are DP ids, as in {'4':'pir'}. They must be in SCHEMA, since the result of
        // find() is dereferenced at once.
        const DP_SCHEMA_S& schema = *devices.at(dev_id)->find(dp_id_parse(dp->string))->schema;
        ASSERT_EQ(dp_value_from_json(schema, dp, values.emplace_back()), 0);
    }
    // An empty id stands for the gateway itself. `what` only points to dev_id and values, so both
    // have to outlive the call.
    const SF_DP_REPT_S what = {.dev_id = dev_id == "gw1" ? std::string_view() : dev_id,
                               .dps = values.data(),
                               .cnt = uint32_t(values.size()),
                               .form = form};
    (void)ty_dp_report(what);  // nobody listens
}

void report(const std::string& dev_id, const std::string& dps, uint8_t form) {
    report_only(dev_id, dps, form);
    wait_behind(scene_linkage_post);
}

void put(const std::string& text, int linkage_type) {
    PARSED_RULE_S parsed;
    ASSERT_EQ(scene_linkage_parse_rule(text, linkage_type, false, RULE_FROM_E::store, parsed), 0)
        << text;
    ASSERT_EQ(scene_linkage_rule_update_single(parsed.rule, linkage_type), 0);
    settle();
}

void run(const std::string& rule_id) {
    ASSERT_EQ(scene_linkage_rule_scene_execute(rule_id), 0);
    settle();
}

// Each wait_behind() puts a callback at the end of one queue and returns when it has run. The
// rules' worker comes last, so that work which the pool, home security or a sync pass hands to it
// is waited for too. A call from one of these threads would wait for itself.
void settle() {
    const CLOUD_PLACE_S& place = rule_sync_place();
    wait_behind(subdev_base_post);  // the one pool thread
    wait_behind(security_post);
    wait_behind([&](auto done) { return gw_thread_pool_temp_add(place.passes, done); });
    wait_behind(scene_linkage_post);
}

// Settles after each step, so a timer that is set while one step is handled can fire in a later
// one. The last step is cut short: 299 s in steps of 100 s go as 100, 100 and 99. step_ms must be
// above zero, or the loop wouldn't end.
void pass(int64_t ms, int64_t step_ms) {
    for (; ms > 0; ms -= step_ms) {
        clock_pass(std::min(ms, step_ms));
        settle();
    }
}

int deliver(uint32_t protocol, const std::string& data) {
    // at() throws if no handler is registered for the protocol. The tree lives only until the
    // handler returns.
    return test_handlers().protocols.at(protocol)(tree("{'data':" + data + '}').get());
}

int deliver_request(const std::string& request) {
    const JSON_PTR root = tree(request);
    return test_handlers().cloud_requests.at(json_string(root.get(), "reqType"))(root.get());
}

int deliver_lan(uint32_t frame_type, const std::string& text, std::string& error) {
    return test_handlers().lan_frames.at(frame_type)(json(text), error);
}

TEXTS stored_ids(int linkage_type) {
    RULE_TIMES times;
    EXPECT_EQ(scene_linkage_rule_times_get(linkage_type, times), 0);
    TEXTS ids;
    for (const auto& [id, time] : times) ids.push_back(id);
    return ids;
}

// --- writing rules

std::string json(std::string text) {
    // Replaces every apostrophe, so no value in a test's JSON can contain one.
    std::ranges::replace(text, '\'', '"');
    return text;
}

std::string when(const std::string& dev_id, const std::string& expr, const std::string& more) {
    return object(
        "'condType':1,'entityType':1,'trigger':0,'nodeId':'" + dev_id + "','expr':[[" + expr + "]]",
        more);
}

std::string act(const std::string& executor, const std::string& dev_id, const std::string& property,
                const std::string& more) {
    return object("'actionExecutor':'" + executor + "','nodeId':'" + dev_id +
                      "','executorProperty':" + property,
                  more);
}

// The modification time is the same for every rule; a test that needs a newer one gives its own
// 'gmtModified' in `more`.
std::string rule(const std::string& id, const TEXTS& conditions, const TEXTS& actions,
                 const std::string& more) {
    return object("'id':'" + id + "','gmtModified':1750000000000,'matchType':2,'conditions':[" +
                      uni_join(conditions, ',') + "],'actions':[" + uni_join(actions, ',') + ']',
                  more);
}

// --- the runtime

// One for all, so that `settle` can wait for it.
int gw_thread_pool_get(THREAD_POOL_TYPE_E, std::string_view, GW_THRD_POOL_HDL& out) {
    // Made on the first call and shared by all pool types asked for. The initialization of a local
    // static is thread-safe.
    static const GW_THRD_POOL_HDL thread = [] {
        GW_THRD_POOL_HDL made = nullptr;
        (void)gw_thread_pool_get_self({.stack_size = 4096, .priority = 3, .name = "pool"}, made);
        return made;
    }();
    out = thread;
    return 0;
}

// The worker's pauses take no time.
void tal_system_sleep(uint32_t ms) {
    // Only the worker's sleep becomes a note; any other thread waits in plat_poll(), even with the
    // test clock stopped.
    if (scene_linkage_is_worker()) return note("pause " + std::to_string(ms));
    (void)plat_poll({}, ms);
}

// --- the devices

DEV_IF_PTR rori_iot_get_dev_if(std::string_view dev_id) {
    const std::string id(dev_id.empty() ? "gw1" : dev_id);
    // Each call makes a fresh object with nothing but the id set, so what a caller changes in it
    // isn't kept.
    return devices.contains(id) ? std::make_shared<DEV_IF_S>(DEV_IF_S{.id = id}) : nullptr;
}

int subdev_hb_ol_get_online(std::string_view id, bool& online) {
    online = id != world.offline_device;
    return 0;
}

int gw_dp_sync_add(std::string_view gw_id, std::string_view dev_id, uint8_t dpid) {
    note("asked " + std::string(gw_id) + '/' + std::string(dev_id) + ' ' + std::to_string(dpid));
    return 0;
}

int group_scene_exec_local_scene(std::string_view group_id, std::string_view scene_id) {
    // Noted before group "0" is refused, so a failed call shows up too.
    note("scene " + std::string(group_id) + ' ' + std::string(scene_id));
    return group_id == "0" ? OPRT_INVALID_PARM : 0;
}

// --- the cluster

int lan_cluster_node_is_member(std::string_view id) {
    return id == "gw1" || id == "gw2" || id == "gw3" ? 0 : OPRT_COM_ERROR;
}

int lan_dev_base_topo_is_udp_node(std::string_view id) {
    return id == "gw4" ? 0 : OPRT_NOT_FOUND;
}

int lan_dev_base_topo_get_node_ability(std::string_view id, uint32_t& ability) {
    // Any id but "gw2", even an unknown one, gets LAN_ABILITY_HOME.
    ability = id == "gw2" ? LAN_ABILITY_OWN : LAN_ABILITY_HOME;
    return 0;
}

int lan_dp_report_add_subdev(std::string_view gw_id, std::string_view dev_id) {
    note("forward " + std::string(gw_id) + '/' + std::string(dev_id));
    return 0;
}

// --- the cloud

int mqc_dp_report_async(uint32_t, std::string_view, uint32_t, MQC_DONE_CB) {
    // Offline even while test_cloud() is connected, and the callback is never called.
    return OPRT_MQTT_OFFLINE;
}

int mqc_app_ext_proto_report(std::string_view text, int) {
    if (!test_cloud().connected) return OPRT_MQTT_OFFLINE;
    note("mq 65 " + std::string(text));
    return 0;
}
