/*
 * Serves as the master's side of the topics: it records which gateway has subscribed to what, and
 * passes each publication on to them. Subscriptions arrive from nodes as messages and from this
 * gateway by a direct call, and both end in the same table. A push copies a topic's subscribers
 * under the mutex, then filters and sends without it. Gateways that ask for it are also listed per
 * topic, and a delayed timer pushes that list when it has changed. The table lasts as long as the
 * master role and is then filled anew by the nodes' subscriptions.
 */
#include "lan_cluster/messages/pub_sub_center.h"

#include <map>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

#include "lan_cluster/cluster_thread.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "lan_cluster/node/heard_nodes.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"

namespace {

// Looked for as plain text anywhere in the param, which isn't parsed.
constexpr char NEEDS_DEV_LIST[] = "_meta_need_dev_list";
// Has to equal the limit in pub_sub.cpp, or long names would miss their topic.
constexpr size_t TOPIC_MAX = 32;
constexpr int64_t DEV_LIST_DELAY_MS = 10'000;

// By gateway, this one among them: its param.
using SUBSCRIBERS = std::map<std::string, std::optional<std::string>>;

// dev_list holds those of the subscribers whose param asks for the list. needs_sync says that it
// has changed since it was last pushed.
struct LAN_PUB_SUB_CENTER_TOPIC_S {
    SUBSCRIBERS subscribers;
    std::set<std::string> dev_list;
    bool needs_sync = false;
};

void tmm_delay_sync_dev_list();

struct LAN_PUB_SUB_CENTER_S {
    LAN_SIMPLE_MQ_SVC_S push;
    LanDevTimer dev_list_timer{tmm_delay_sync_dev_list};

    std::mutex mtx;  // guards the topics
    std::map<std::string, LAN_PUB_SUB_CENTER_TOPIC_S> topics;
};

// Never destroyed: threads may still use it while the process exits.
LAN_PUB_SUB_CENTER_S& state() {
    static auto* st = new LAN_PUB_SUB_CENTER_S;
    return *st;
}

void add_subscriber(const std::string& name, const std::optional<std::string>& param,
                    const std::string& id) {
    PR_DEBUG("add topic[%s] suber[%s]", uni_printable(name).c_str(), id.c_str());
    LAN_PUB_SUB_CENTER_S& st = state();
    std::unique_lock lock(st.mtx);
    LAN_PUB_SUB_CENTER_TOPIC_S& topic = st.topics[name];
    // A repeated subscription replaces the param, so resending one does no harm and a changed
    // param takes effect with the next push.
    const bool is_new = topic.subscribers.insert_or_assign(id, param).second;
    const bool needs_list = param && param->find(NEEDS_DEV_LIST) != std::string::npos;
    // insert reports true for a new id only: a gateway that subscribes again with the same param
    // causes no further list.
    const bool list_has_grown = needs_list && topic.dev_list.insert(id).second;
    topic.needs_sync |= list_has_grown;
    lock.unlock();
    if (!is_new) PR_DEBUG(" sub before, update sub param");
    if (needs_list) PR_DEBUG("need_dev_list in sub param");
    if (!list_has_grown) return;
    PR_DEBUG("topic %s need_sync", uni_printable(name).c_str());
    st.dev_list_timer.within(DEV_LIST_DELAY_MS);
}

// Keeps the better of two while going through the ids, beginning with an empty one. Without ids
// the result is an empty id.
std::string owner_of(const std::vector<std::string>& ids) {
    LAN_CLUSTER_NODE_BRIEF_S owner;
    for (const std::string& id : ids) {
        LAN_CLUSTER_NODE_BRIEF_S node = {id};
        (void)lan_dev_base_topo_get_node_cap(id, node.cap);  // else it ranks last
        if (lan_cluster_node_compare(node, owner)) owner = node;
    }
    return owner.id;
}

void tmm_delay_sync_dev_list() {
    LAN_PUB_SUB_CENTER_S& st = state();
    std::map<std::string, std::vector<std::string>> lists;
    std::unique_lock lock(st.mtx);
    // Takes the flag and the ids in one go under the mutex. A change that comes later sets the
    // flag again and gets a list of its own.
    for (auto& [name, topic] : st.topics)
        if (std::exchange(topic.needs_sync, false))
            lists[name].assign(topic.dev_list.begin(), topic.dev_list.end());
    lock.unlock();
    for (const auto& [name, ids] : lists) {
        PR_DEBUG("__do_sync_dev_list %s", uni_printable(name).c_str());
        // For A and B, with B ranking first, this gives {"meta":{"topic_dev_list":"A,B",
        // "topic_owner":"B"}}. It takes the usual way of a push, so the topic's filter is asked
        // about it too and has to cope with such a content.
        const std::string content = R"({"meta":{"topic_dev_list":)" +
                                    json_quoted(uni_join(ids, ',')) + R"(, "topic_owner":)" +
                                    json_quoted(owner_of(ids)) + "}}";
        (void)lan_pub_sub_mq_center_push(name, content, lan_dev_module_get_my_id());  // logged
    }
}

int on_subscribe(const std::string& sender_id, const std::string& text) {
    LAN_PUB_SUB_MSG_S message;
    // No further check, as a subscription carries no content.
    if (const int ret = lan_pub_sub_mq_msgFromJson(text, message, nullptr)) {
        PR_ERR("lan_pub_sub_mq_sub_msgFromJson error:%d", ret);
        return ret;
    }
    PR_DEBUG("recv sub topic:%s id:%s", uni_printable(message.topic).c_str(), sender_id.c_str());
    add_subscriber(message.topic, message.param, sender_id);
    // The newcomer isn't in told of the messages kept here, so the next round brings it those that
    // still hold.
    lan_pub_sub_mq_repeat_soon();
    return OPRT_OK;
}

int on_publish(const std::string& sender_id, const std::string& text) {
    LAN_PUB_SUB_MSG_S message;
    const auto is_whole = [](const LAN_PUB_SUB_MSG_S& m) { return !m.content.empty(); };
    if (const int ret = lan_pub_sub_mq_msgFromJson(text, message, is_whole)) {
        PR_ERR("lan_pub_sub_mq_pub_msgFromJson error:%d", ret);
        return ret;
    }
    // Before the push, so that on_pushed finds the entry when it reports who has it.
    lan_pub_sub_mq_keep(message.topic, message.content, sender_id);
    return lan_pub_sub_mq_center_push(message.topic, message.content, sender_id);
}

// The argument is the content that lan_pub_sub_mq_center_push sent along. It has to be the very
// string that was kept, since entries are found by comparing it.
void on_pushed(int result, const std::string& id, const std::string& text,
               const std::any& content) {
    PR_DEBUG("push to id:%s ret:%d %s", id.c_str(), result, json_shown(text).c_str());
    lan_pub_sub_mq_on_told(result, id, std::any_cast<const std::string&>(content));
}

// Only the master's table counts. Left in place, it would bring back old subscribers if this
// gateway became master again.
void __lan_center_clean(LAN_CLS_ST_E status, const LAN_CLUSTER_NODE_BRIEF_S&) {
    if (status == LAN_CLS_ST_MASTER) return;
    LAN_PUB_SUB_CENTER_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.topics.clear();
}

// One that has left stays subscribed for its return; one that is refused doesn't.
void on_member(const std::string& id, LAN_NODE_ST_E member) {
    if (member != LAN_NODE_ST_LEAVE && member != LAN_NODE_ST_FORBIDDEN) return;
    LAN_PUB_SUB_CENTER_S& st = state();
    bool has_changed = false;
    std::unique_lock lock(st.mtx);
    for (auto& [name, topic] : st.topics) {
        if (member == LAN_NODE_ST_FORBIDDEN) topic.subscribers.erase(id);
        // Both cases take the gateway off the list, and the flag is set only where it stood on it.
        // If it subscribes again, add_subscriber puts it back.
        if (topic.dev_list.erase(id) > 0) has_changed = topic.needs_sync = true;
    }
    lock.unlock();
    if (has_changed) st.dev_list_timer.within(DEV_LIST_DELAY_MS);
}

}  // namespace

int lan_pub_sub_mq_center_init() {
    LAN_PUB_SUB_CENTER_S& st = state();
    // Makes a step that adds one receiver. The name and callback are captured by value, as the
    // step runs after this call has returned.
    const auto receiver = [](const char* name, auto callback) {
        return [=] { return lan_simple_mq_add_recv_service({name, LAN_MQ_MASTER, callback}); };
    };
    const LAN_SIMPLE_MQ_SEND_DESC_S push = {"LAN_PUSH", LAN_MQ_NODE, {}, on_pushed};
    constexpr char FAILED[] = "lan_pub_sub_mq_center_init error:";
    const STEP_S steps[] = {
        {FAILED, [&] { return st.dev_list_timer.result(); }},
        {FAILED, [&] { return lan_simple_mq_add_send_service(push, st.push); }},
        {FAILED, receiver("LAN_SUBSCRIBE", on_subscribe)},
        {FAILED, receiver("LAN_PUBLISH", on_publish)},
        {FAILED, [] { return lan_cluster_state_cb_reg(__lan_center_clean); }},
        {FAILED, [] { return lan_cluster_node_search_cb_reg(on_member); }},
    };
    const int ret = run_steps(steps);
    if (ret == OPRT_OK) PR_DEBUG("lan_pub_sub_mq_center_init OK");
    return ret;
}

// Enters this gateway under its own id, by which the push later recognises it and calls the
// handler instead of sending.
void __lan_pub_sub_mq_sub_local(const std::string& topic, const std::optional<std::string>& param) {
    add_subscriber(topic, param, lan_dev_module_get_my_id());
}

int lan_pub_sub_mq_center_push(const std::string& topic, const std::string& content,
                               const std::string& src_id, const std::set<std::string>& but) {
    PR_DEBUG("push topic:[%s] [%s]", uni_printable(topic).c_str(), json_shown(content).c_str());
    LAN_PUB_SUB_CENTER_S& st = state();
    std::unique_lock lock(st.mtx);
    const auto it = st.topics.find(topic);
    // A copy, so that the mutex is free while the filter and the handler run; either may publish
    // and come back here.
    const SUBSCRIBERS subscribers = it == st.topics.end() ? SUBSCRIBERS{} : it->second.subscribers;
    lock.unlock();
    if (subscribers.empty()) {
        PR_WARN("find topic:%s error:%d", uni_printable(topic).c_str(), OPRT_NOT_FOUND);
        return OPRT_NOT_FOUND;
    }

    // The content is inserted as it is and has to be a JSON object, or lan_pub_sub_mq_msgFromJson
    // refuses the text at the other end.
    const std::string text = R"({"topic":)" + json_quoted(topic) + R"(,"content":)" + content +
                             R"(,"src_id":)" + json_quoted(src_id) + '}';
    const LAN_PUB_SUB_FILTER_CB filter = lan_pub_sub_mq_push_filter(topic);
    const std::string own_id = lan_dev_module_get_my_id();
    bool is_for_me = false;
    // Each subscriber is judged with its own param, this gateway included. A failed send is logged
    // and doesn't keep the others from getting theirs.
    for (const auto& [id, param] : subscribers) {
        if (but.contains(id) || (filter && filter(content, param) != 0))
            PR_DEBUG("omit node: %s", id.c_str());
        else if (id == own_id)
            is_for_me = true;  // last, since a handler may wait
        else if (const int ret = lan_simple_mq_send(st.push, id, text, content))
            PR_WARN("lan_simple_mq_send error:%d", ret);
    }
    if (is_for_me) (void)lan_pub_sub_mq_on_push(text);  // what a receiver says is its own matter
    // Also returned if all were left out or the sends failed: only a topic without subscribers is
    // an error.
    return OPRT_OK;
}

// Shared by subscriptions, publications and pushes; is_whole names what the kind at hand requires
// beyond a topic, and null requires nothing more. On failure out stays untouched.
int lan_pub_sub_mq_msgFromJson(const std::string& text, LAN_PUB_SUB_MSG_S& out,
                               bool (*is_whole)(const LAN_PUB_SUB_MSG_S&)) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("ty_cJSON_Parse error:%s", json_shown(text).c_str());
        return OPRT_BAD_JSON;
    }
    const cJSON* content = cJSON_GetObjectItem(root.get(), "content");
    // A content that is missing or no object becomes empty: {"topic":"t","content":[1]} fails as a
    // publication with LAN_CLS_BAD_FORMAT, but passes as a subscription.
    LAN_PUB_SUB_MSG_S message = {json_string(root.get(), "topic").substr(0, TOPIC_MAX),
                                 json_optional_text(root.get(), "param"),
                                 cJSON_IsObject(content) ? json_text(content) : "",
                                 json_optional_text(root.get(), "src_id")};
    if (message.topic.empty() || (is_whole && !is_whole(message))) {
        PR_ERR("data format error:%s", json_shown(text).c_str());
        return LAN_CLS_BAD_FORMAT;
    }
    out = std::move(message);
    return OPRT_OK;
}
