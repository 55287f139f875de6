/*
 * Keeps this gateway's subscriptions known to the current master, brings publications there and
 * repeats held messages that a gateway may have missed. A new or changed subscription counts as
 * undone; a timer sends what is undone until the master has acknowledged its current version, and
 * a change of role makes all undone again. Where this gateway is the master, the same paths end in
 * direct calls to the centre. A publication is kept first, if its topic holds, and sent after; the
 * results strike it off or bring another round. One mutex guards both, and callbacks run without
 * it.
 */
#include "lan_cluster/messages/pub_sub.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "lan_cluster/cluster_thread.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "lan_cluster/messages/pub_sub_center.h"
#include "lan_cluster/node/heard_nodes.h"
#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/steps.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"

namespace {

// Counted in bytes. A name of 40 is stored, sent and looked up by its first 32, so two names that
// agree in those are one topic.
constexpr size_t TOPIC_MAX = 32;
constexpr int64_t AFTER_ADDING_MS = 3000;
constexpr int64_t AFTER_CHANGE_MS = 1000;
constexpr int64_t REPEAT_MS = 20'000;
constexpr size_t KEPT_MAX = 64;  // the one that holds, and what has come since

// The caller's part is a base of its own, so that a later registration can overwrite it while the
// count of versions goes on.
struct LAN_PUB_SUB_SUB_SVC_S : LAN_PUB_SUB_SUB_PARAM_S {
    uint32_t version = 0;  // counts on whenever the master is to hear of it anew
    bool is_done = false;  // the master has this version
};

// What a "LAN_SUBSCRIBE" carried.
struct SENT_S {
    std::string topic;
    uint32_t version;
};

// What somebody may have missed.
struct KEPT_S {
    std::string topic;
    std::string content;
    std::string src_id;
    LAN_PUB_SUB_HOLDS_CB holds;
    std::set<std::string> told;  // the gateways that have it
};

void check_subscriptions();
void repeat_kept();

struct LAN_PUB_SUB_MQ_S {
    // Atomic, as check_call reads it without the mutex.
    std::atomic<bool> started = false;
    LAN_SIMPLE_MQ_SVC_S subscribe;
    LAN_SIMPLE_MQ_SVC_S publish;
    LanDevTimer check_timer{check_subscriptions};
    LanDevTimer repeat_timer{repeat_kept};

    std::mutex mtx;  // guards everything below
    std::map<std::string, LAN_PUB_SUB_SUB_SVC_S> subscriptions;
    Backoff checks{20'000, 10'000};
    std::vector<KEPT_S> kept;
};

// Never destroyed: threads may still use it while the process exits.
LAN_PUB_SUB_MQ_S& state() {
    static auto* st = new LAN_PUB_SUB_MQ_S;
    return *st;
}

int check_call(bool is_whole) {
    if (state().started && is_whole) return OPRT_OK;
    PR_ERR("%s", state().started ? "Invalid Param" : "module is Uninit ");
    return OPRT_INVALID_PARM;
}

// Returns a copy, so that the handler, filter or holds in it can be called after the mutex is
// released.
std::optional<LAN_PUB_SUB_SUB_SVC_S> find(const std::string& topic) {
    LAN_PUB_SUB_MQ_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.subscriptions.find(topic);
    return it == st.subscriptions.end() ? std::nullopt : std::optional(it->second);
}

// Copies as well: sending and subscribing locally happen without the mutex, which mark_done takes
// again afterwards.
std::vector<LAN_PUB_SUB_SUB_SVC_S> undone() {
    LAN_PUB_SUB_MQ_S& st = state();
    std::vector<LAN_PUB_SUB_SUB_SVC_S> found;
    const std::lock_guard lock(st.mtx);
    for (const auto& [topic, subscription] : st.subscriptions)
        if (!subscription.is_done) found.push_back(subscription);
    return found;
}

// The caller holds the mutex. Both fields change together, or a late result for the old version
// could pass for the new one.
void mark_undone(LAN_PUB_SUB_SUB_SVC_S& subscription) {
    subscription.version++;
    subscription.is_done = false;
}

// Adding makes version 1, and a new param makes it 2. If the result for 1 comes only then, 1 != 2
// leaves the subscription undone, and the next check sends 2.
void mark_done(const SENT_S& sent) {
    LAN_PUB_SUB_MQ_S& st = state();
    const std::lock_guard lock(st.mtx);
    // at() finds the topic, since subscriptions are never erased.
    LAN_PUB_SUB_SUB_SVC_S& subscription = st.subscriptions.at(sent.topic);
    if (subscription.version == sent.version) subscription.is_done = true;
}

void on_subscribed(int result, const std::string&, const std::string&, const std::any& arg) {
    const auto& sent = std::any_cast<const SENT_S&>(arg);
    PR_DEBUG("sub topic:%s ret:%d", sent.topic.c_str(), result);
    // The subscription stays undone, and the check already planned sends it again.
    if (result != OPRT_OK) return;
    mark_done(sent);
    state().repeat_timer.within(AFTER_CHANGE_MS);  // before this master repeats what it has
}

// Without a param the text is {"topic":"t" }, with one it is {"topic":"t", "param":"x"}. An empty
// param is still sent, as it differs from none.
std::string subscribe_text(const LAN_PUB_SUB_SUB_SVC_S& subscription) {
    const std::string start = R"({"topic":)" + json_quoted(subscription.name);
    if (!subscription.param) return start + " }";
    return start + R"(, "param":)" + json_quoted(*subscription.param) + '}';
}

void check_subscriptions() {
    PR_TRACE("try to check sub topic");
    // The timer isn't started again here. The next change of role does that through on_status.
    if (const LAN_CLS_ST_E status = lan_cluster_role().status; status != LAN_CLS_ST_NODE) {
        PR_DEBUG("cur st is:%d. not check", status);
        return;
    }
    LAN_PUB_SUB_MQ_S& st = state();
    // Planned first, so that it can't put off the check for a change that comes meanwhile.
    std::unique_lock lock(st.mtx);
    // Also true without any subscriptions, so the checks then rest until activate starts them
    // again.
    const bool is_all_done =
        std::ranges::all_of(st.subscriptions, [](const auto& item) { return item.second.is_done; });
    const int64_t pause_ms = is_all_done ? 0 : st.checks.next_ms();
    const int checks = st.checks.tries();
    lock.unlock();
    if (is_all_done) {
        PR_DEBUG("check sub topic undo_num is 0");
        return;
    }
    st.check_timer.start(pause_ms);

    // Read afresh after the unlock, so a subscription changed since then goes out with its newest
    // version.
    const auto subscriptions = undone();
    for (const LAN_PUB_SUB_SUB_SVC_S& one : subscriptions) {
        PR_DEBUG("try to sub topic: %s", one.name.c_str());
        // A failure is logged, and the next check tries again.
        (void)lan_simple_mq_send(st.subscribe, "", subscribe_text(one),
                                 SENT_S{one.name, one.version});
    }
    PR_DEBUG("check sub topic undo_num:%d check:%d time:%d ", int(subscriptions.size()), checks,
             int(pause_ms));
}

// Brings what is undone to the master: at once where that is this gateway.
void activate(int64_t delay_ms) {
    // On the master no timer is needed: the centre is called directly, and the version is marked
    // as done right after.
    LAN_PUB_SUB_MQ_S& st = state();
    if (lan_cluster_role().status == LAN_CLS_ST_MASTER) {
        for (const LAN_PUB_SUB_SUB_SVC_S& one : undone()) {
            __lan_pub_sub_mq_sub_local(one.name, one.param);
            mark_done({one.name, one.version});
        }
        return;
    }
    std::unique_lock lock(st.mtx);
    // A change starts the pauses over, so it doesn't have to wait out a long one reached by
    // earlier failures.
    st.checks.reset();
    lock.unlock();
    PR_DEBUG("start timer to check sub topic. cur undo_num:%d", int(undone().size()));
    st.check_timer.start(delay_ms);
}

void activate_all(int64_t delay_ms) {
    LAN_PUB_SUB_MQ_S& st = state();
    std::unique_lock lock(st.mtx);
    for (auto& [topic, subscription] : st.subscriptions) mark_undone(subscription);
    lock.unlock();
    activate(delay_ms);
}

void on_status(LAN_CLS_ST_E status, const LAN_CLUSTER_NODE_BRIEF_S&) {
    if (status == LAN_CLS_ST_MASTER) PR_DEBUG("sub all topic at local");
    // The random part keeps nodes that hear of a new master together from subscribing all at once.
    // On the master activate ignores the delay.
    activate_all((10 + uni_random_range(10)) * 1000);
}

// The content goes in unquoted, being JSON already: topic t with {"a":1} gives
// {"topic":"t","content":{"a":1}}. It also goes along as the argument by which on_published finds
// the kept entry.
int tell_master(const std::string& topic, const std::string& content) {
    return lan_simple_mq_send(
        state().publish, "", R"({"topic":)" + json_quoted(topic) + R"(,"content":)" + content + '}',
        content);
}

// From here on the master repeats it. It alone knows who has it, and the next master may.
void on_published(int result, const std::string&, const std::string&, const std::any& content) {
    if (result != OPRT_OK) return lan_pub_sub_mq_repeat_soon();
    const std::lock_guard lock(state().mtx);
    std::erase_if(state().kept, [&](const KEPT_S& one) {
        return one.content == std::any_cast<const std::string&>(content);
    });
}

void repeat_kept() {
    LAN_PUB_SUB_MQ_S& st = state();
    std::unique_lock lock(st.mtx);
    // A copy, because holds is the caller's code: if it published under the mutex,
    // lan_pub_sub_mq_keep would lock that a second time.
    const auto kept = st.kept;
    lock.unlock();
    const LAN_CLUSTER_ROLE_S role = lan_cluster_role();
    for (const KEPT_S& one : kept) {  // a failure is logged, and repeated
        if (!one.holds(one.content)) continue;
        // The master pushes to those not yet in told. A node hands over what the master hasn't
        // had: if B was master and kept a message from A, told has A and B, so B sends it to a new
        // master C, but not to A.
        if (role.status == LAN_CLS_ST_MASTER)
            (void)lan_pub_sub_mq_center_push(one.topic, one.content, one.src_id, one.told);
        else if (role.status == LAN_CLS_ST_NODE && !one.told.contains(role.master.id))
            (void)tell_master(one.topic, one.content);
    }
}

}  // namespace

int lan_pub_sub_mq_init() {
    LAN_PUB_SUB_MQ_S& st = state();
    const LAN_SIMPLE_MQ_SEND_DESC_S subscribe = {"LAN_SUBSCRIBE", LAN_MQ_MASTER, {}, on_subscribed};
    const LAN_SIMPLE_MQ_SEND_DESC_S publish = {"LAN_PUBLISH", LAN_MQ_MASTER, {}, on_published};
    const auto on_push = [](const std::string&, const std::string& text) {
        return lan_pub_sub_mq_on_push(text);
    };
    constexpr char FAILED[] = "lan_pub_sub_mq_init error:";
    // The callbacks are registered through these steps, and started is set after them, so a failed
    // step leaves the module refusing calls.
    const STEP_S steps[] = {
        {FAILED, [&] { return st.check_timer.result(); }},
        {FAILED, [&] { return st.repeat_timer.result(); }},
        {FAILED, [&] { return lan_simple_mq_add_send_service(subscribe, st.subscribe); }},
        {FAILED, [&] { return lan_simple_mq_add_send_service(publish, st.publish); }},
        {FAILED,
         [&] {
             return lan_simple_mq_add_recv_service({"LAN_PUSH", LAN_MQ_NODE, on_push});
         }},
        {FAILED, [] { return lan_cluster_state_cb_reg(on_status); }},
    };
    if (const int ret = run_steps(steps)) return ret;
    st.started = true;
    PR_DEBUG("lan_pub_sub_mq_init OK");
    return OPRT_OK;
}

int lan_pub_sub_mq_add_subscribe_service(LAN_PUB_SUB_SUB_PARAM_S param) {
    if (const int ret = check_call(!param.name.empty() && param.handler)) return ret;
    // A copy of its own, since param is moved from below.
    const std::string topic = param.name = param.name.substr(0, TOPIC_MAX);
    LAN_PUB_SUB_MQ_S& st = state();
    std::unique_lock lock(st.mtx);
    LAN_PUB_SUB_SUB_SVC_S& subscription = st.subscriptions[topic];  // a later one takes its place
    // Assigns the base alone. Had the version begun at 0 again, a result still under way for the
    // earlier registration could mark this one as done.
    static_cast<LAN_PUB_SUB_SUB_PARAM_S&>(subscription) = std::move(param);
    mark_undone(subscription);
    lock.unlock();
    activate(AFTER_ADDING_MS);
    PR_DEBUG("add_sub_service [%s]", topic.c_str());
    return OPRT_OK;
}

int lan_pub_sub_mq_add_publish_service(std::string_view name, LAN_PUB_SUB_PUB_SVC_S& out) {
    if (const int ret = check_call(!name.empty())) return ret;
    out.topic = name.substr(0, TOPIC_MAX);
    PR_DEBUG("add_publish_service [%s]", out.topic.c_str());
    return OPRT_OK;
}

int lan_pub_sub_mq_sub_param_set(std::string_view topic, std::optional<std::string> param) {
    if (const int ret = check_call(!topic.empty())) return ret;
    const std::string name(topic.substr(0, TOPIC_MAX));
    LAN_PUB_SUB_MQ_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto it = st.subscriptions.find(name);
    if (it == st.subscriptions.end()) {
        lock.unlock();
        PR_ERR("topic %s not found", name.c_str());
        return OPRT_INVALID_PARM;
    }
    it->second.param = std::move(param);
    mark_undone(it->second);
    lock.unlock();
    activate(AFTER_CHANGE_MS);
    PR_DEBUG("topic sub_param_set [%s]", name.c_str());
    return OPRT_OK;
}

int lan_pub_sub_mq_publish(const LAN_PUB_SUB_PUB_SVC_S& service, const std::string& content) {
    if (const int ret = check_call(!service.topic.empty() && !content.empty())) return ret;
    const LAN_CLUSTER_ROLE_S role = lan_cluster_role();
    // Kept before it is sent, as the result may arrive on another thread at once and has to find
    // the entry.
    lan_pub_sub_mq_keep(service.topic, content, lan_dev_module_get_my_id());
    // Without a role this still counts as success. A message that holds stays kept, and a later
    // round of repeat_kept brings it on; others are dropped.
    if (role.status == LAN_CLS_ST_NONE) {
        PR_DEBUG("node state is invalid");
        return OPRT_OK;
    }
    const int ret = role.status == LAN_CLS_ST_MASTER
                        ? lan_pub_sub_mq_center_push(service.topic, content, role.master.id)
                        : tell_master(service.topic, content);
    PR_DEBUG("publish topic[%s], [%s], %d", service.topic.c_str(), json_shown(content).c_str(),
             ret);
    return ret;
}

void lan_pub_sub_mq_subscribe_anew() {
    activate_all(AFTER_CHANGE_MS);
}

void lan_pub_sub_mq_keep(const std::string& topic, const std::string& content,
                         const std::string& src_id) {
    // The hold comes from this gateway's own subscription, so a topic that it only publishes isn't
    // kept here.
    const auto subscription = find(topic);
    if (!subscription || !subscription->holds) return;
    std::vector<KEPT_S>& kept = state().kept;
    const std::lock_guard lock(state().mtx);
    // Entries stand in order of arrival, so the oldest makes room. Those that no longer hold stay
    // until then, or until on_published erases them, and are passed over when repeating.
    if (kept.size() == KEPT_MAX) kept.erase(kept.begin());
    // The source and this gateway count as told from the start, so a repetition doesn't run the
    // own handler again.
    kept.push_back(
        {topic, content, src_id, subscription->holds, {src_id, lan_dev_module_get_my_id()}});
}

// Called with the result of a push. A failure leaves the gateway out of told, so the next round
// includes it; for a topic without holds no entry matches.
void lan_pub_sub_mq_on_told(int result, const std::string& id, const std::string& content) {
    if (result != OPRT_OK) return lan_pub_sub_mq_repeat_soon();
    const std::lock_guard lock(state().mtx);
    for (KEPT_S& one : state().kept)
        if (one.content == content) one.told.insert(id);
}

void lan_pub_sub_mq_repeat_soon() {
    state().repeat_timer.within(REPEAT_MS);
}

// An empty function, for no subscription or no filter, lets the centre deliver to all subscribers.
LAN_PUB_SUB_FILTER_CB lan_pub_sub_mq_push_filter(const std::string& topic) {
    const auto subscription = find(topic);
    return subscription ? subscription->filter : nullptr;
}

// Takes the text of a "LAN_PUSH" on a node, and the same text straight from the centre on the
// master, so both treat a message alike.
int lan_pub_sub_mq_on_push(const std::string& text) {
    LAN_PUB_SUB_MSG_S push;
    // src_id has to be there, as it is dereferenced for the log below.
    const auto is_whole = [](const LAN_PUB_SUB_MSG_S& m) { return !m.content.empty() && m.src_id; };
    if (const int ret = lan_pub_sub_mq_msgFromJson(text, push, is_whole)) {
        PR_ERR("lan_pub_sub_mq_push_msgFromJson error:%d", ret);
        return ret;
    }
    PR_DEBUG("recv push topic:%s content:%s src_id:%s", uni_printable(push.topic).c_str(),
             json_shown(push.content).c_str(), uni_printable(*push.src_id).c_str());
    const auto subscription = find(push.topic);
    if (!subscription)
        PR_DEBUG("recv push topic. but no cb func");
    else if (subscription->ignore_own && push.src_id == lan_dev_module_get_my_id())
        PR_DEBUG("my pub topic. so omit");
    else
        return subscription->handler(push.content);
    // An unknown topic or an own message left out is no error to the sender.
    return OPRT_OK;
}
