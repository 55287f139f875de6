/*
 * Surrounds the scene code with a made-up home: the functions at the end take the place of the
 * outside services, read their answers from world() and note there what they were asked.
 * world_start() has to come first, since it makes the worker thread and starts the stores and the
 * event bus that the rest relies on. Tests then push messages in through the handlers that the
 * scene code registered, move the stopped clock, and read what went out with take(). Notes are
 * taken under the mutex, but several settings are read without it, so those may change only while
 * no job runs.
 */
#include "components/panel_scenes/scene_world.h"

#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "infrared/ctrl_ir_air.h"
#include "panel_scenes/scene_actions.h"
#include "panel_scenes/scene_events.h"
#include "panel_scenes/scene_store.h"
#include "panel_scenes/scene_switch.h"
#include "panel_scenes/scenes.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/api/lists.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_ctrl_center/mirror/views.h"
#include "svc_ctrl_center/traffic/lan.h"
#include "svc_ctrl_center/traffic/send.h"
#include "svc_rori_cloud/mqc_app.h"
#include "test_clock.h"
#include "tests/eventually.h"
#include "tests/test_cloud.h"

namespace {

// Allocated and not freed, so that no destructor runs at exit under a thread still at work.
// Handlers of one protocol keep the order in which they were registered.
auto& handlers = *new std::multimap<uint32_t, MQC_PROTOCOL_CB>;
GW_THRD_POOL_HDL worker = nullptr;
uint16_t worker_message = 0;

// Ends the process at once, so that no test goes on in a half-started world.
void must(int ret) {
    if (ret != 0) abort();
}

// Returns 0 so that a replacement can note a call and report success in one statement. The caller
// must not hold the mutex, which is not recursive.
int note(TEXTS& list, const std::string& text) {
    const std::lock_guard lock(world().mtx);
    list.push_back(text);
    return 0;
}

// The bus hands over an untyped pointer that is cast without a check, so DATA has to be the type
// the event is published with. For a lambda DATA must be spelled out, as it cannot be deduced from
// one.
template <class DATA>
void listen(const char* name, std::string (*line)(const DATA&)) {
    must(rori_base_event_subscribe(name, "test", [line](void* data) {
        return note(world().events, line(*static_cast<const DATA*>(data)));
    }));
}

// With "c" and rule "r" under 1, device "d" gives "d 1:c=r"; each further item adds another such
// part.
std::string switch_line(const SCENE_SWITCH_RULE_NOTIFY_S& notify) {
    std::string line = notify.dev_id;
    for (const auto& [act, bound] : notify.items)
        line += ' ' + std::to_string(act) + ':' + bound.std_code + '=' + bound.rule_id;
    return line;
}

// Expects the caller to hold the mutex. The API is told by its ending: "thing.screen.linkage.rule"
// asks for one scene, while the same name with ".all" matches no ending and falls through to the
// lists.
std::string result_of(const WORLD_S& w, const std::string& api, const cJSON* body) {
    const auto one = [&](const auto& map, const char* member) {
        const auto found = map.find(json_string(body, member));
        return found == map.end() ? "" : found->second;
    };
    // Asks contains() and does not test for "", because an empty answer is a setting of its own,
    // which answer() turns into a failure.
    if (w.answers.contains(api)) return w.answers.at(api);
    if (api.ends_with(".rule")) return one(w.rules, "ruleId") + one(w.hidden_rules, "ruleId");
    if (api.ends_with(".query")) return one(w.buttons, "devId");
    if (api.ends_with(".trigger")) return "true";
    TEXTS items;
    // A body without isShow counts as asking for the hidden ones. The maps are sorted, so the
    // items come by id.
    const bool shown = cJSON_IsTrue(cJSON_GetObjectItem(body, "isShow"));
    for (const auto& [id, item] : shown ? w.rules : w.hidden_rules) items.push_back(item);
    return '[' + uni_join(items, ',') + ']';
}

// The result is fixed before the hook runs, so a hook that holds a request back also lets its
// answer go stale. The request is noted before the hook too, so a test can see it while the hook
// still waits.
ANSWER_S answer(const std::string& api, const std::string& body) {
    std::unique_lock lock(world().mtx);
    const std::string result = result_of(world(), api, ctrl_parse(body).get());
    const auto hook = world().on_request;
    world().requests.push_back(api.substr(api.rfind('.') + 1) + ' ' + body);
    // The hook may block, or take the mutex itself, so it is called without the lock and as a
    // copy, which also lets it clear on_request while it runs.
    lock.unlock();
    if (hook) hook(api);
    return {result, result.empty() ? OPRT_COM_ERROR : 0};
}

}  // namespace

WORLD_S& world() {
    static auto* w = new WORLD_S;
    return *w;
}

TEXTS take(TEXTS& noted) {
    const std::lock_guard lock(world().mtx);
    return std::exchange(noted, {});
}

// The order counts: the clock stops before the parts below can set a timer, the worker exists
// before the scene code asks the pool for a thread, and the listeners are in place before the
// scene code starts, so that events of its start are noted too.
void world_start(const std::string& dir) {
    clock_stop();
    test_cloud().usual_answer = answer;
    must(rcd_db_init(dir));
    must(rori_base_event_init());
    must(gw_thread_pool_get_self({65536, 2, "worker"}, worker));
    // What is posted here must hold exactly a std::function<void()>: any_cast throws on another
    // type, even on a bare lambda.
    const auto run = [](MESSAGE_S& message) {
        std::any_cast<std::function<void()>&>(message.data)();
    };
    must(gw_thread_pool_reg_msgcb(worker, run, worker_message));

    listen<uint8_t>(TY_EVENT_ALL_INFO_SYNC,
                    [](auto& kind) { return "lists " + std::to_string(kind); });
    listen<TY_SCENE_CHANGE_S>(TY_EVENT_SCENE_CHANGE, [](auto& e) {
        return "change " + std::to_string(e.type) + ' ' + e.id;
    });
    listen<TY_SCENE_NAME_EVENT_S>(TY_EVENT_SCENE_NAME_UPDATE,
                                  [](auto& e) { return "name " + e.id + ' ' + e.name; });
    listen<TY_SCENE_ICON_EVENT_S>(TY_EVENT_SCENE_ICON_PATH_UPDATE,
                                  [](auto& e) { return "icon " + e.id; });
    listen(RORI_SCENE_SWITCH_MGR_RULE_INFO_ASYNC, switch_line);
    must(rori_scene_switch_mgr_init());
    must(rori_scene_init());
}

void world_connect(uint32_t time) {
    // One second short, because the second that passes below brings it to the wanted time: for
    // 1700000000 it sets 1699999999.
    if (time != 0) must(uni_time_set(time - 1, true));
    must(ty_publish_event("mqtt.con"));
    world_pass(1000);
}

void world_pass(int64_t ms) {
    clock_pass(ms);
    world_settle();
}

// Waits on the worker first and on the scene jobs second, so that a job which the worker's
// messages post is ahead of the second wait.
void world_settle() {
    wait_behind([](std::function<void()> work) {
        return gw_thread_pool_post_msg(worker, worker_message, work);
    });
    wait_behind([](HomeJobs::JOB job) { return scene_jobs().post(job); });
}

// Each matching handler runs, even after one has failed, because the call stands in the
// initialiser, before `first` is looked at. They run on the caller's thread. With no handler for
// the protocol the result is 0.
int world_message(uint32_t protocol, const std::string& json) {
    const JSON_PTR message = ctrl_parse(json);
    int first = 0;
    for (const auto& [number, handler] : handlers)
        if (const int ret = number == protocol ? handler(message.get()) : 0; first == 0)
            first = ret;
    return first;
}

// "del", "HIDE" and "a" make {"type":"del","data":{"id":"a","source":"HIDE"}}. A test that holds a
// job back must use world_message() instead, as settling would wait for that job.
int world_notice(const char* type, const char* source, const std::string& id) {
    const int ret =
        world_message(401, R"({"type":)" + json_quoted(type) + R"(,"data":{"id":)" +
                               json_quoted(id) + R"(,"source":)" + json_quoted(source) + "}}");
    world_settle();
    return ret;
}

std::string world_record(const char* set, const std::string& key) {
    std::string text;
    return rcd_entry_kv_read(set, key, text) == 0 ? text : "none";
}

// `members` is raw JSON and needs a comma at its end. It stands first so that a "name" in it wins
// over the "Name" here, since cJSON finds the first of two equal keys.
std::string rule(const std::string& id, const TEXTS& actions, const std::string& members) {
    return '{' + members + R"("id":")" + id + R"(","name":"Name","actions":[)" +
           uni_join(actions, ',') + "]}";
}

// `property` goes in unquoted and the ids unescaped, so a test can pass an object, a bare 7 or an
// id with an escaped quote.
std::string action(const std::string& id, const char* executor, const std::string& entity,
                   const std::string& property, const std::string& members) {
    return '{' + members + R"("id":")" + id + R"(","actionExecutor":")" + executor +
           R"(","entityId":")" + entity + R"(","executorProperty":)" + property + '}';
}

std::string turn(const std::string& id, const std::string& device, bool on) {
    return action(id, "dpIssue", device, on ? R"({"1":true})" : R"({"1":false})");
}

// 65 seconds become minutes "1" and seconds "5", both as strings.
std::string delay(const std::string& id, int seconds) {
    return action(id, "delay", "delay",
                  R"({"minutes":")" + std::to_string(seconds / 60) + R"(","seconds":")" +
                      std::to_string(seconds % 60) + "\"}");
}

// Compared as text, so the members must stand in the order in which the sender writes them.
std::string turned(const std::string& device, bool on) {
    return device + R"( {"dps":{"1":)" + (on ? "true" : "false") + R"(},"devId":")" + device +
           "\"}";
}

// --- what is replaced

// One thread for all, so that the test knows when they are idle.
int gw_thread_pool_get(THREAD_POOL_TYPE_E, std::string_view, GW_THRD_POOL_HDL& out) {
    out = worker;
    return 0;
}

uint8_t get_gw_active_stat() {
    return GW_STAT_ACTIVE;
}

int get_gw_nw_stat() {
    return world().net_stat;
}

int iot_mqc_app_register_cb(uint32_t protocol, MQC_PROTOCOL_CB handler) {
    handlers.emplace(protocol, std::move(handler));
    return 0;
}

int rori_ctrl_sync_post_resource(std::span<const std::string> ids, TY_CTRL_RESOURCE_E type,
                                 const std::string& api_name) {
    // Noted before the result is returned, so a refused call shows up in `requests` too.
    note(world().requests, api_name + ' ' + std::to_string(type) + ' ' + uni_join(ids, ','));
    return world().post_result;
}

int rori_img_service_register(std::string_view, RORI_IMG_RESULT_CB callback) {
    // Nothing is delivered by itself: the test calls this with the files it wants.
    world().deliver_images = std::move(callback);
    return 0;
}

int rori_img_service_satrt(std::span<const std::string> urls, std::string_view) {
    // One call makes one entry, with repeated URLs kept.
    return note(world().image_urls, uni_join(urls, ' '));
}

int rori_ctrl_frame_send_async(std::string_view id, std::string_view data, bool need_resend) {
    return note(world().sent,
                std::string(id) + ' ' + std::string(data) + (need_resend ? "" : " once"));
}

void ctrl_ir_air_tell_sent(std::string_view, std::string_view) {}

int rori_ctrl_lan_scene_exe(std::string_view dev_id, std::string_view gid, std::string_view sid) {
    // Goes into the same list as the frames, so a test sees both in the order of sending.
    return note(world().sent,
                std::string(dev_id) + " scene " + std::string(gid) + '/' + std::string(sid));
}

int rori_ctrl_get_dev_online_stat(std::string_view id, std::string_view) {
    return !world().offline.contains(std::string(id));
}

int rori_ctrl_center_is_dev_local_ctrl(std::string_view communicate) {
    return !world().not_local.contains(std::string(communicate));
}

int rori_ctrl_center_get_dev_communicate_and_cid(std::string_view id, std::string& communicate,
                                                 std::string& cid) {
    const auto found = world().behind.find(std::string(id));
    // A device with no entry in `behind` fails here, and both outputs stay as they were.
    if (found == world().behind.end()) return OPRT_COM_ERROR;
    std::tie(communicate, cid) = found->second;
    return 0;
}

// Each device has DP 1, which is on, DP 2, which is off, and the number 3.
int rori_ctrl_center_get_dev_ctr_dp(std::string_view, uint32_t dp_id, TY_CTRL_DEV_DP_S& dp) {
    // The comparison gives a bool, so DPs 1 and 2 can be toggled, while 3 holds a number.
    dp.value = dp_id == 3 ? TY_CTRL_DP_VALUE(7) : TY_CTRL_DP_VALUE(dp_id == 1);
    return dp_id <= 3 ? 0 : OPRT_NOT_FOUND;
}

RORI_CTRL_PROD_PTR rori_ctrl_get_dev_prod(std::string_view dev_id) {
    const std::lock_guard lock(world().mtx);
    const auto found = world().shown.find(std::string(dev_id));
    if (found == world().shown.end()) return nullptr;
    return std::make_shared<RORI_CTRL_PROD_STD_S>("pid", found->second);
}

int rori_get_dev_brief_info_list(std::vector<RORI_DEV_BRIEF_INFO_S>& list) {
    const std::lock_guard lock(world().mtx);
    // The id fills the first two fields. Items are appended, and the result goes by the whole
    // list.
    for (const auto& [id, category] : world().shown) list.push_back({id, id, category});
    return list.empty() ? OPRT_NOT_FOUND : 0;
}
