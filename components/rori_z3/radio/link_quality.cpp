/*
 * Answers queries for link quality along two paths that share one state. For named devices a job
 * asks the host for each one's route, and a later job uploads the route as a log sequence, with
 * retries. For all devices the host's node list arrives in packages, becomes a round, and the
 * round's queue is worked off one node per job, each published on its own. Each new query raises
 * the generation number, and a round that carries an older one ends at its next step.
 * rori_z3_lqi_init has to run first, as it fetches the thread handle that every job is added to.
 */
#include "rori_z3/radio/link_quality.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>
#include <utility>

#include "gw_cntl/gw_event.h"
#include "rori_z3/radio/radio.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/log_call.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "subdev/subdev_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr char SEQUENCE[] = "z3_lqi";
constexpr int OPRT_NO_ID = -9;

// One instance serves both kinds of query. `nodes` holds a value only while `seq` does: both are
// set and dropped under the mutex, and rori_z3_lqi_route_pkg_recv relies on that when it takes
// both out.
struct STATE_S {
    std::mutex mtx;  // guards everything below
    GW_THRD_TEMP_HDL jobs;
    uint64_t generation = 0;  // of the last query
    Z3_LQI_STATUS_E status = Z3_LQI_PREPARE;
    std::optional<std::string> seq;           // of a query that waits for its node list
    std::optional<std::vector<EUI64>> nodes;  // of the packages so far
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// The handle is copied under the mutex and used after it is released, so the state isn't locked
// during the call into the pool.
void later(uint32_t delay_s, THREAD_POOL_RUN_CB run) {
    std::unique_lock lock(state().mtx);
    const GW_THRD_TEMP_HDL jobs = state().jobs;
    lock.unlock();
    LOG_CALL(gw_thread_pool_temp_add_delay(jobs, std::move(run), delay_s));
}

// False, and no change, when another query has come since.
bool set_status(uint64_t generation, Z3_LQI_STATUS_E status) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // Comparison and change happen under one lock, so a newer query can't slip in between and have
    // its status overwritten by an older round.
    if (st.generation != generation) return false;
    const int before = std::exchange(st.status, status);
    lock.unlock();
    if (before != status)
        PR_DEBUG("Change allsubdev lqi query status: [ %d ---> %d]", before, status);
    return true;
}

// Raising the generation ends a running round, whose next set_status fails. Dropping `nodes`
// throws away a half received list: its remaining packages are refused until one with index 0
// comes.
void begin_query(std::optional<std::string> seq) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const uint64_t generation = ++st.generation;
    st.seq = std::move(seq);
    st.nodes.reset();
    lock.unlock();
    // Goes by the number drawn above, so if yet another query has begun by now, its status stays
    // as it is.
    set_status(generation, Z3_LQI_IDLE);
}

// A status that can't be read counts as not offline, so such a device is still asked.
bool is_offline(const std::string& id) {
    bool online = true;
    return rori_iot_get_dev_online_status(id, online) == 0 && !online;
}

// So that an old value can't pass for the answer. A sleeper gives none, and keeps its own.
bool forget_link_unless_sleepy(const DEV_IF_S& dev) {
    if (rori_z3_uddd_is_sleepy(dev.uddd)) return false;
    (void)subdev_link_update(dev.id, [](SUBDEV_LINK_S& link) {  // it may be gone
        // The assignment puts the other fields back to their defaults; only reset_flag is carried
        // over.
        link = {.reset_flag = link.reset_flag};
    });
    return true;
}

// A link quality of 0 stands for no answer yet. The callers treat both errors alike and try again
// later.
int known_link(const std::string& id, SUBDEV_LINK_S& link) {
    if (subdev_link_get(id, link) != 0) {
        PR_ERR("!!ERROR!!:Failed to find dev:%s", id.c_str());
        return OPRT_SUBDEV_NO_BOUND_NODE;
    }
    if (link.lqi != 0) return 0;
    PR_DEBUG("can not get lqi, dev:%s", id.c_str());
    return OPRT_NOT_FOUND;
}

// --- named devices

constexpr int UPLOAD_RETRIES = 4;
constexpr size_t PATH_MAX_NODES = Z3_ROUTE_HOPS_MAX - 1;

// Walks from the device up through its parents, with two records for each. For a device behind one
// router: 0 is the time, 1 the device, 2 its link quality, 3 the router, 4 its link quality, 5
// "z3_gw". `id` is a copy because it moves along the route.
int upload_path(std::string id) {
    PR_DEBUG("==================Z3_LQI:starting upload single data===============");
    SUBDEV_LINK_S link;
    // Stands before the first record is written, so a failed try leaves nothing in the sequence
    // and the retry can start afresh.
    if (const int ret = known_link(id, link); ret != 0) return ret;
    LOG_CALL(rori_z3_lqi_state_set(uni_time_get_posix(), 0));
    std::vector<std::string> path;
    const auto next_record = [&] { return uint8_t(1 + 2 * path.size()); };
    // Parent links may be out of date and form a ring. With A below B and B below A, the walk
    // stops when A comes up again; the length limit bounds the rest.
    while (path.size() < PATH_MAX_NODES && std::ranges::count(path, id) == 0) {
        LOG_CALL(rori_z3_lqi_query_set(id, link.lqi, next_record()));
        // The parent has to be taken out of `link` here, before the lookup below fills it with the
        // next device's data. No parent means the route is complete.
        path.push_back(std::exchange(id, link.parent_id));
        if (id.empty()) break;
        // A parent that isn't found ends the walk, but the part gathered so far is still closed
        // and written.
        if (subdev_link_get(id, link) == 0) continue;
        PR_ERR("!!ERROR!!:Failed to find dev:%s", id.c_str());
        break;
    }
    PR_DEBUG("zigbee_LQI_rpt_end");
    LOG_CALL(rori_z3_lqi_eui_get("z3_gw", next_record()));
    return 0;
}

// `retries` runs from 0 to 4, so there are up to five tries, each at least a second after the one
// before, and the thread is free in between. The generation isn't looked at: a newer query doesn't
// end these uploads. The job keeps its own copy of `id`, as the caller's string may be gone when
// it runs.
void upload_soon(const std::string& id, int retries) {
    later(1, [id, retries] {
        if (upload_path(id) == 0) return;
        if (retries == UPLOAD_RETRIES) {
            PR_ERR("Out of retry cnt:4.");
            return;
        }
        PR_DEBUG("Retry lqi.");
        upload_soon(id, retries + 1);
    });
}

void query_devices(const std::vector<std::string>& ids) {
    for (const std::string& id : ids) {
        if (is_offline(id)) {
            PR_DEBUG("dev:%s,is offline,do not query.", id.c_str());
            continue;
        }
        const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
        if (!dev) {
            PR_ERR("Failed to find dev:%s", uni_printable(id).c_str());
            continue;
        }
        // The old value has to go before the route is requested. The other way round, a quick
        // answer could be wiped out.
        if (forget_link_unless_sleepy(*dev)) PR_DEBUG("not sleepy dev, clear lqi cache.");
        // A refusal ends the whole list: the ids behind this one are dropped, while uploads
        // already scheduled still run. A closed gate, such as devices joining, would refuse the
        // others as well.
        if (rori_z3_GetZ3RouteTable(id, Z3_ROUTE_ONE) != 0) {
            PR_ERR("seq log is null");
            return;
        }
        upload_soon(id, 0);
    }
}

int handle_list(const cJSON* list) {
    // Comes before the checks, so even a malformed list ends a running query of all devices.
    begin_query(std::nullopt);
    if (!cJSON_IsArray(list)) {
        PR_ERR("no z3_lqi params.");
        return OPRT_BAD_JSON;
    }
    std::vector<std::string> ids;
    for (const cJSON* item = list->child; item; item = item->next) {
        ids.push_back(json_string(item, "id"));
        // One element without an id refuses the whole list, before any device has been asked.
        if (!ids.back().empty()) continue;
        PR_ERR("ty_cJSON_GetObjectItem id failed");
        return OPRT_NO_ID;
    }
    later(0, [ids] { query_devices(ids); });
    return 0;
}

// --- all devices

constexpr int PASSES = 8;
constexpr int ASK_ALONE_FROM = 4;  // failures
constexpr uint32_t PUBLISH_GAP_MS = 600, ANSWER_MS = 1000;

struct NODE_S {
    std::string id;
    size_t position;  // in the host's list, from 1
    int failures = 0;
};

// Handed from job to job. Each job schedules the next as its last step, so no two of them touch
// the round at once and it needs no lock.
struct ROUND_S {
    uint64_t generation;
    std::string seq;
    std::deque<NODE_S> left{};  // one that fails goes to the end
};
using ROUND = std::shared_ptr<ROUND_S>;

// Also called for a round that has been overtaken; then set_status changes nothing and the newer
// query keeps its status.
void end_round(const ROUND_S& round) {
    set_status(round.generation, Z3_LQI_IDLE);
    PR_DEBUG("ALL subdev lqi end of query.");
}

// False if there is no link quality yet or if the message wasn't accepted; finish_node counts both
// as a failure.
bool publish(const std::string& id, const std::string& seq) {
    PR_DEBUG("=====Z3_LQI:starting upload MQ single data=====");
    SUBDEV_LINK_S link;
    if (known_link(id, link) != 0) return false;
    const JSON_PTR root(cJSON_CreateObject());
    cJSON* device = cJSON_CreateObject();
    // From here on the device object belongs to the tree under `root` and is freed with it.
    cJSON_AddItemToArray(cJSON_AddArrayToObject(root.get(), "z3_lqi"), device);
    cJSON_AddStringToObject(device, "nodeid", id.c_str());
    cJSON_AddNumberToObject(device, "lqi", link.lqi);
    cJSON_AddStringToObject(root.get(), "seq", seq.c_str());
    cJSON_AddStringToObject(root.get(), "reqType", "qryLQI");
    return mqc_app_ext_proto_report(json_text(root)) == 0;
}

// False: it is to be tried again in the next pass.
bool finish_node(NODE_S& node, const std::string& seq) {
    const char* id = node.id.c_str();
    // An offline node counts as finished, so it leaves the queue without using up its tries.
    if (is_offline(node.id)) {
        PR_DEBUG("[CYCLE_STAT-%zu]: dev %s is offline.", node.position, id);
        return true;
    }
    if (publish(node.id, seq)) {
        tal_system_sleep(PUBLISH_GAP_MS);
        return true;
    }
    // Failures 1 to 3 only send the node back to the queue. From 4 on it is asked alone, given a
    // second and published again. At the 8th it gets one more second and one last try.
    ++node.failures;
    PR_DEBUG("[CYCLE_STAT-%zu]: dev %s, Retry [%d] MQ65 lqi.", node.position, id, node.failures);
    if (node.failures < ASK_ALONE_FROM) return false;
    if (rori_z3_GetZ3RouteTable(node.id, Z3_ROUTE_ONE) != 0) PR_ERR("rori_z3_GetZ3RouteTable err");
    PR_DEBUG("Single req node:%s lqi", id);
    tal_system_sleep(ANSWER_MS);
    if (publish(node.id, seq)) return true;
    if (node.failures < PASSES) return false;
    tal_system_sleep(ANSWER_MS);
    if (!publish(node.id, seq))
        PR_ERR("[CYCLE_STAT-%zu]: dev %s, Out of retry cnt %d.", node.position, id, PASSES);
    // True even if the last try failed: that takes the node out of the queue, and without it the
    // round would never end.
    return true;
}

// Handles a single node and goes on as a new job instead of looping, so other jobs can have the
// thread in between. A node that failed goes behind all others, which gives its answer time to
// arrive.
void next_node(const ROUND& round) {
    if (!set_status(round->generation, Z3_LQI_QUERY)) {
        PR_DEBUG("all_sub_dev_lqi_status is invalid.");
        // Emptying the queue leads an overtaken round into the normal end below.
        round->left.clear();
    }
    if (round->left.empty()) return end_round(*round);
    NODE_S node = std::move(round->left.front());
    round->left.pop_front();
    if (!finish_node(node, round->seq)) round->left.push_back(std::move(node));
    later(0, [round] { next_node(round); });
}

// Whether the node takes part.
bool prepare_node(const NODE_S& node) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(node.id);
    const char* reason = node.id == zb_eui64_text({}) ? ", eui64 is null."
                         : is_offline(node.id)        ? ", dev is offline."
                         : !dev                       ? ", failed to find dev."
                                                      : nullptr;
    // `dev` may be dereferenced, since a missing device has given a `reason`. For a node that
    // takes part, choosing the remark is also what clears its old link data.
    const char* remark = reason ? reason : forget_link_unless_sleepy(*dev) ? "" : ", sleepy dev.";
    PR_DEBUG("[START_STAT-%zu]: subdev_eui64str:%s%s", node.position, node.id.c_str(), remark);
    return !reason;
}

void begin_round(const ROUND& round, const std::vector<EUI64>& nodes) {
    if (!set_status(round->generation, Z3_LQI_QUERY)) return end_round(*round);
    PR_DEBUG("ALL subdev lqi query prepare start (sta:%d) [%zunodes]", Z3_LQI_PREPARE,
             nodes.size());
    // Old values are cleared in this loop, before the request for all routes goes out, so that no
    // fresh answer gets lost. Positions count the whole list, including nodes that are left out.
    for (size_t i = 0; i < nodes.size(); ++i)
        if (const NODE_S node{zb_eui64_text(nodes[i]), i + 1}; prepare_node(node))
            round->left.push_back(node);

    PR_DEBUG("-------Updata all nodes lqi-------");
    if (const int ret = rori_z3_GetZ3RouteTable({}, Z3_ROUTE_ALL); ret != 0) {
        PR_ERR("Get all z3 nodes Lqi Err, ret: %d", ret);
        return end_round(*round);
    }
    // Larger networks get longer to answer: 42 nodes give 42 / 10 + 5 = 9 s, and from 100 nodes on
    // it stays at 15 s.
    later(std::min(uint32_t(nodes.size() / 10 + 5), 15U), [round] {
        PR_DEBUG("-------Start send nodes lqi by MQ65-------");
        next_node(round);
    });
}

// Unlike handle_list, this checks everything before begin_query, so a bad request leaves a running
// query alone.
int handle_all(const cJSON* request) {
    if (json_number(request, "z3_lqi_all",
                    cJSON_IsTrue(cJSON_GetObjectItem(request, "z3_lqi_all"))) == 0) {
        PR_ERR("MQ 64 query param invalid, exit.");
        return OPRT_INVALID_PARM;
    }
    // Only a missing member or one of another type is refused; an empty text passes.
    if (!cJSON_IsString(cJSON_GetObjectItem(request, "seq"))) {
        PR_ERR("Seq is null.");
        return OPRT_BAD_JSON;
    }
    const std::string seq = json_string(request, "seq");
    PR_DEBUG("ALL subdev lqi query seq: %s.", uni_printable(seq).c_str());
    // `seq` must be stored before the host is asked, because packages that arrive without a
    // waiting query are refused.
    begin_query(seq);
    later(0, [] {
        if (const int ret = rori_z3_GetZ3RouteTableNodesEui64Info(); ret != 0)
            PR_ERR("GetZ3RouteTableNodesEui64Info Failed (ret:%d)", ret);
    });
    return 0;
}

// A query of another kind is passed over with 0, though a missing request is an error for any
// kind.
int on_query(const GW_LQI_QUERY_S& query) {
    if (!query.request) {
        PR_ERR("err data");
        return OPRT_INVALID_PARM;
    }
    return query.kind == GW_LQI_ZIGBEE ? rori_z3_lqi_query_handle(query.request) : 0;
}

}  // namespace

int rori_z3_lqi_init() {
    GW_THRD_TEMP_HDL jobs;
    if (const int ret = gw_thread_pool_temp_get(jobs); ret != 0) {
        PR_ERR("create tm msg fail. %d", ret);
        return ret;
    }
    // The handle has to be in place before the subscription below, as a query may come in right
    // after it.
    std::unique_lock lock(state().mtx);
    state().jobs = jobs;
    lock.unlock();
    // A failed subscription doesn't fail the start: rori_z3_lqi_query_handle can still be called
    // directly.
    if (const int ret = gw_event_subscribe(GW_EVT_LQI_QUERY, "z3lqi", on_query); ret != 0)
        PR_ERR("gw_event_subscribe err: %d", ret);
    LOG_CALL(gw_http_report_meta("z3Lqi", R"({\"z3Lqi\":true,\"z3LqiAll\":true})"));
    return 0;
}

// The mere presence of "z3_lqi_all" decides, even with the value 0; a list next to it is then
// ignored.
int rori_z3_lqi_query_handle(const cJSON* request) {
    if (cJSON_HasObjectItem(request, "z3_lqi_all")) return handle_all(request);
    return handle_list(cJSON_GetObjectItem(request, "z3_lqi"));
}

// Joins the packages of one node list. With 12 nodes in packages of 5, 5 and 2, the first two
// calls return early and the third starts the round. Middle packages aren't checked for order; a
// lost one shows in the final count.
int rori_z3_lqi_route_pkg_recv(const Z3_NODE_LIST_S& package) {
    if (package.index >= package.packages) {
        PR_ERR("Packages num err, index:%d, num:%d", package.index, package.packages);
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // Index 0 starts the list afresh, even if an earlier one was left half received.
    if (package.index == 0 && st.seq) st.nodes.emplace();
    if (!st.nodes) {  // nobody has asked, or the first package is missing
        lock.unlock();
        PR_ERR("s_lqi_ctx.nodes_eui64 Malloc failed !!");
        return OPRT_MALLOC_FAILED;
    }
    st.nodes->insert(st.nodes->end(), package.nodes.begin(), package.nodes.end());
    const size_t count = st.nodes->size();
    // More nodes than announced end the collecting at once, so the list can't go on growing.
    if (package.index + 1 < package.packages && count <= package.total) {
        lock.unlock();
        PR_DEBUG("receive a package, [%zu/%d]nodes", count, package.total);
        return 0;
    }
    // Taking out `seq` as well closes the query: further packages are refused until the next one,
    // even if the count below turns out wrong. The generation is read under the same lock, so it
    // belongs to this `seq`.
    const auto nodes = *std::exchange(st.nodes, std::nullopt);
    const auto round =
        std::make_shared<ROUND_S>(st.generation, *std::exchange(st.seq, std::nullopt));
    lock.unlock();

    if (count != package.total) {
        PR_ERR("NodesNum ERR: rev:%zu, routetbl:%d", count, package.total);
        return -1;
    }
    // The result can be ignored, since begin_round checks the generation again.
    set_status(round->generation, Z3_LQI_PREPARE);
    later(1, [round, nodes] { begin_round(round, nodes); });
    return 0;
}

int rori_z3_lqi_all_status_get() {
    const std::lock_guard lock(state().mtx);
    return state().status;
}

int rori_z3_lqi_state_set(uint32_t value, uint8_t record) {
    return log_seq_add_str(SEQUENCE, record, LOG_SEQ_DECIMAL, std::to_string(value));
}

// Fills two records, `record` and the one behind it. If the first fails, the second isn't written.
int rori_z3_lqi_query_set(std::string_view dev_id, uint8_t lqi, uint8_t record) {
    const int ret = log_seq_add_str(SEQUENCE, record, LOG_SEQ_TEXT, dev_id);
    return ret != 0 ? ret : rori_z3_lqi_state_set(lqi, uint8_t(record + 1));
}

int rori_z3_lqi_eui_get(std::string_view text, uint8_t record) {
    return log_seq_add_str_flush(SEQUENCE, record, LOG_SEQ_TEXT, text);
}
