/*
 * Keeps the MQTT subscriptions in step with the mirror by working out the wanted topics and
 * telling the client only the difference from those it last accepted. A change to the blacklist
 * takes the same path, through ctrl_topics_follow, and ctrl_topic_id turns an incoming topic back
 * into an id. The lock covers both sets, so two callers cannot work from the same old state.
 */
#include "svc_ctrl_center/cloud/topics.h"

#include <mutex>
#include <set>

#include "runtime/tal_log.h"
#include "svc_ctrl_center/cloud/dev_messages.h"
#include "svc_ctrl_center/cloud/mesh.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/devices.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr std::string_view DEVICE_TOPIC = "smart/mb/in/";
constexpr std::string_view GROUP_TOPIC = "m/dg/";

struct STATE_S {
    // Guards everything below. It is held while the mirror is read and the client is told, which
    // only queues: so an older difference never follows a newer one.
    std::mutex mtx;
    std::set<std::string> subscribed;
    std::set<std::string> mq_subscribe_blacklist;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Empty for none. A broker ends the session of who asks for a misplaced wildcard.
std::string topic_of(std::string_view prefix, std::string_view id) {
    if (id.empty() || id.find_first_of("+#") != id.npos) return {};
    return std::string(prefix).append(id);
}

// A sub-device is heard on the topic of its `communicate` id, so several may share one. A group's
// prefix is cut off, leaving "12" for "m/dg/12"; the min keeps substr from throwing on an id
// shorter than the prefix.
std::string topic_of(const RORI_DEV_DATA_S& dev) {
    const std::string_view id = dev.dev_if.id;
    if (dev.type != TY_CTRL_DEV_TYPE_GROUP)
        return topic_of(DEVICE_TOPIC, dev.is_sub ? dev.communicate : id);
    return topic_of(GROUP_TOPIC, id.substr(std::min(id.size(), TY_CTRL_GROUP_PREFIX.size())));
}

// Call with the lock held. The set merges shared topics, and erasing "" drops the ids that have no
// topic.
std::set<std::string> wanted_topics(const STATE_S& st) {
    std::set<std::string> topics;
    for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs()) topics.insert(topic_of(*dev));
    for (const std::string& id : ctrl_mesh_ids()) topics.insert(topic_of(DEVICE_TOPIC, id));
    topics.erase("");
    for (const std::string& topic : st.mq_subscribe_blacklist) topics.erase(topic);
    return topics;
}

// The blacklist holds topics, not ids, so an entry covers every device that shares the topic.
int set_blacklisted(std::string_view id, bool blacklisted) {
    const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id);
    if (!dev) return OPRT_NOT_FOUND;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (blacklisted)
        st.mq_subscribe_blacklist.insert(topic_of(*dev));
    else
        st.mq_subscribe_blacklist.erase(topic_of(*dev));
    // ctrl_topics_follow takes the same mutex, which is not recursive, so holding it here would
    // deadlock.
    lock.unlock();
    if (blacklisted) PR_DEBUG("id:%s is in blacklist", dev->dev_if.id.c_str());
    ctrl_topics_follow();
    return OPRT_OK;
}

}  // namespace

void ctrl_topics_follow() {
    std::vector<std::string> gone;
    std::vector<std::string> added;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const std::set<std::string> wanted = wanted_topics(st);
    // With A and B subscribed and B and C wanted, `gone` is A and `added` is C. Both inputs must
    // be sorted, as std::set is.
    std::ranges::set_difference(st.subscribed, wanted, std::back_inserter(gone));
    std::ranges::set_difference(wanted, st.subscribed, std::back_inserter(added));
    // What fails is tried again with the next change, or the next connect.
    const int gone_ret = gone.empty() ? OPRT_OK : mqc_unsubscribe_multi_topics_ext(gone);
    if (gone_ret == OPRT_OK)
        for (const std::string& topic : gone) st.subscribed.erase(topic);
    const int added_ret =
        added.empty() ? OPRT_OK : mqc_subscribe_multi_topics_ext(added, __mqc_dev_recv_cb, true);
    if (added_ret == OPRT_OK) st.subscribed.insert(added.begin(), added.end());
    lock.unlock();

    for (const std::string& topic : gone) PR_DEBUG("unsubscribe topic: %s", topic.c_str());
    // The code can differ from OPRT_OK only if `gone` had entries, so gone[0] exists.
    if (gone_ret != OPRT_OK) PR_ERR("unsubscribe topic:%s, err:%d", gone[0].c_str(), gone_ret);
    if (!added.empty()) PR_DEBUG("subscribe topic cnt:%zu", added.size());
    for (const std::string& topic : added) PR_DEBUG("subscribe topic: %s", topic.c_str());
    if (added_ret != OPRT_OK) PR_ERR("subscribe fail:%d.", added_ret);
}

int rori_ctrl_subscribe_dev(std::string_view id) {
    return set_blacklisted(id, false);
}

int rori_ctrl_unsubscribe_dev(std::string_view id) {
    return set_blacklisted(id, true);
}

// Undoes topic_of, so a group gets its prefix back. For a sub-device the result is its
// `communicate` id, not its own.
std::string ctrl_topic_id(std::string_view topic) {
    if (topic.starts_with(DEVICE_TOPIC)) return std::string(topic.substr(DEVICE_TOPIC.size()));
    if (!topic.starts_with(GROUP_TOPIC)) return {};
    return std::string(TY_CTRL_GROUP_PREFIX).append(topic.substr(GROUP_TOPIC.size()));
}
