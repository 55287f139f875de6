#include "lan_device/lan_dev_list.h"

#include <mutex>
#include <utility>
#include <vector>

#include "lan_device/lan_master_query.h"
#include "lan_device/rori_lan_dev_base.h"
#include "runtime/event_bus.h"
#include "runtime/listeners.h"
#include "runtime/uni_text.h"

namespace {

void on_sync(const std::string& text);
int take_list(const std::string& text);
std::vector<std::string> answers();
void publish();

struct STATE_S {
    Listeners<LAN_DEV_ONLINE_CB, 8> listeners;
    LanMasterQuery master{{.topic = "LAN_DEV_LIST_SYNC",
                           .queue = "LAN_DEV_LIST_QR",
                           .tries = 3,
                           .pause_ms = 10'000,
                           .try_log = "__do_list_query, try cnt",
                           .recv_log = "lan dev list query recv :",
                           .on_sync = on_sync,
                           .on_answer = take_list,
                           .answers = answers}};
    LanServiceTimer publish_timer{publish};
    bool follows_anew = false;  // of "ty_lan_dev" alone

    std::mutex mtx;  // guards the ids
    LAN_ID_SET ids;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void rori_lan_dev_online_notify(const std::string& id, bool online) {
    PR_DEBUG("dev %s online %d", uni_printable(id).c_str(), online);
    state().listeners.tell(id, online);
}

// False: nothing has changed.
bool set_online(const std::string& id, bool online) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!(online ? st.ids.insert(id).second : st.ids.erase(id) > 0)) return false;
    lock.unlock();
    PR_DEBUG("lan cntl node %s online %d", uni_printable(id).c_str(), online);
    rori_lan_dev_online_notify(id, online);
    LAN_DEV_NODE_CHANGE_S change = {id, online};
    (void)ty_publish_event(LAN_DEV_EVT_NODE_CHANGE, &change);  // they answer for themselves
    return true;
}

int list_text(std::string& text) {
    LAN_ID_SET ids = rori_lan_dev_list_cache_get_all();
    if (ids.empty()) return OPRT_NOT_FOUND;
    return rori_lan_dev_master_app_set2jsonObj({.devices = std::move(ids)}, text);
}

void publish() {
    std::string text;
    if (const int ret = list_text(text))
        PR_ERR("__get_all_node error:%d", ret);
    else if (rori_lan_dev_is_master())
        state().master.publish(text);
}

std::vector<std::string> answers() {
    std::string text;
    if (const int ret = list_text(text)) {
        PR_ERR("get list err :%d", ret);
        return {};
    }
    PR_DEBUG("lan dev list :%s", text.c_str());
    return {text};
}

int take_list(const std::string& text) {
    if (rori_lan_dev_is_master()) {
        PR_DEBUG("master omit other sync");
        return OPRT_OK;
    }
    LAN_MASTER_APP_SETS_S sets;
    int ret = rori_lan_dev_master_app_jsonObj2set(text, sets);
    if (ret == OPRT_OK && !sets.devices) ret = OPRT_BAD_JSON;
    if (ret == OPRT_OK)
        rori_lan_dev_list_cache_sync(*sets.devices);
    else
        PR_ERR("rori_lan_dev_master_app_jsonObj2set %d", ret);
    return ret;
}

void on_sync(const std::string& text) {
    PR_DEBUG("__lan_topic_list sync %s", uni_printable(text).c_str());
    (void)take_list(text);  // logs its failure
}

}  // namespace

int rori_lan_dev_list_cache_mod_init() {
    return state().master.init();
}

int rori_lan_dev_list_cache_find(std::string_view id) {
    if (id.empty()) {
        PR_ERR("param is NULL");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.ids.contains(std::string(id)) ? OPRT_OK : OPRT_NOT_FOUND;
}

LAN_ID_SET rori_lan_dev_list_cache_get_all() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.ids;
}

int lan_dev_list_listen(LAN_DEV_ONLINE_CB tell) {
    return rori_lan_dev_listen(state().listeners, std::move(tell));
}

void rori_lan_dev_list_cache_add(const std::string& id) {
    if (id.empty()) return;
    PR_DEBUG("dev list add cache %s", id.c_str());
    if (!set_online(id, true)) PR_DEBUG("cache node %s alread in", id.c_str());
}

void rori_lan_dev_list_cache_del(const std::string& id) {
    PR_DEBUG("dev list del cache %s", uni_printable(id).c_str());
    set_online(id, false);
}

void rori_lan_dev_list_cache_retain(const LAN_ID_SET& ids) {
    for (const std::string& id : rori_lan_dev_list_cache_get_all())
        if (!ids.contains(id)) rori_lan_dev_list_cache_del(id);
}

void rori_lan_dev_list_cache_sync(const LAN_ID_SET& ids) {
    const bool tells_all = std::exchange(state().follows_anew, false);
    for (const std::string& id : ids) {
        if (set_online(id, true))
            PR_DEBUG("sync add cache %s", uni_printable(id).c_str());
        else if (tells_all && !rori_lan_dev_is_self(id))
            lan_dev_list_tell_again(id);
    }
    rori_lan_dev_list_cache_retain(ids);
}

void lan_dev_list_tell_again(const std::string& id) {
    rori_lan_dev_online_notify(id, true);
}

void lan_dev_list_follow() {
    state().follows_anew = true;
}

void rori_lan_dev_list_publish_delay(int64_t ms) {
    state().publish_timer.within(ms);
}

void rori_lan_dev_list_query_start() {
    state().master.start();
}
