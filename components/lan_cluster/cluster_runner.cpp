#include "lan_cluster/cluster_runner.h"

#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "lan/rori_svc_lan.h"
#include "lan_cluster/home/cloud_nodes.h"
#include "lan_cluster/home/local_keys.h"
#include "lan_cluster/messages/pub_sub.h"
#include "lan_cluster/messages/reliable_trans.h"
#include "lan_cluster/node/cluster_loop.h"
#include "lan_cluster/node/cluster_udp.h"
#include "lan_cluster/rpc/key_exch_nodes.h"
#include "lan_cluster/rpc/lan_rpc.h"
#include "runtime/callback.h"
#include "runtime/event_bus.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/uni_random.h"
#include "storage/gw_kv_db.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr char HOMES_RECORD[] = "dev_cls_info";
constexpr size_t HOME_CBS_MAX = 4;

struct STATE_S {
    GW_THRD_TEMP_HDL reports;
    GW_THRD_TEMP_HDL queries;

    std::mutex mtx;  // guards everything below
    std::vector<LAN_HOME_CHANGE_CB> home_cbs;
    LAN_LOCALKEY_CB get_localkey;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void write_homes(const std::string& text) {
    std::string stored;
    (void)gw_kv_db_sec_read(HOMES_RECORD, stored);  // else it stays empty
    up_to_nul(stored);
    if (stored == text) return;
    PR_DEBUG("gw_kv_db_sec_write  key:%s v:%s", HOMES_RECORD, text.c_str());
    const int ret = text.empty() ? gw_kv_db_sec_delete(HOMES_RECORD)
                                 : gw_kv_db_sec_write(HOMES_RECORD, with_nul(text));
    if (ret != OPRT_OK) PR_ERR("gw_kv_db_sec_write err. key:%s ret:%d", HOMES_RECORD, ret);
}

void load_table(NODE_TABLE_S& nodes) {
    nodes.any_home = !gw_base_attr_get(0);
    const auto keys = lan_cluster_local_key_list();
    if (keys.empty()) PR_DEBUG("no node saved");
    for (const LAN_CLUSTER_NODE_KEY_S& key : keys) nodes.add(key.id).known = true;
    if (nodes.any_home) return;
    std::string text;
    if (gw_kv_db_sec_read(HOMES_RECORD, text) != OPRT_OK)
        PR_DEBUG("gw_kv_db_read %s, maybe not exist", HOMES_RECORD);
    up_to_nul(text);
    multi_home_load(nodes, text);
}

void lan_dev_base_node_publish(const LAN_CLUSTER_NODE_BRIEF_S& own) {
    const JSON_PTR members(cJSON_CreateObject());
    cJSON_AddNumberToObject(members.get(), "lan_cap", own.cap);
    cJSON_AddNumberToObject(members.get(), "lan_seq", own.seq);
    cJSON_AddNumberToObject(members.get(), "lan_ablilty", LAN_ABILITY_OWN);
    LOG_CALL(lan_pro_cntl_set_cfg(LAN_CFG_BROADCAST_WHEN_FULL, 1u));
    (void)ty_publish_event("gw.lkg.nd.ch", members.get());  // its subscribers answer for themselves
    LOG_CALL(lan_pro_cntl_set_cfg(LAN_CFG_BROADCAST_ADD, members.get()));
}

// `ask` waits for the cloud, and gives the event that tells how it ended.
void ask_cloud(const GW_THRD_TEMP_HDL& runs, std::function<CLUSTER_EVENT()> ask) {
    LOG_CALL(gw_thread_pool_temp_add(runs, [ask = std::move(ask)] { cluster_post(ask()); }));
}

class Gateway final : public ClusterWorld {
public:
    uint32_t random(uint32_t count) override { return uni_random_range(count); }

    void open_sockets() override {
        lan_rpc_open();
        lan_key_exch_nodeB_open();
        lan_cluster_udp_open();
    }
    void announce(const LAN_CLUSTER_NODE_BRIEF_S& own) override { lan_dev_base_node_publish(own); }
    int send_confirm(const std::string& text, uint32_t ip) override {
        return lan_cluster_master_confirm_send(text, ip);
    }
    // Both log their failure, and another one follows.
    void send_keep_alive(const std::string& text, uint32_t ip) override {
        (void)lan_cluster_ka_send(text, ip);
    }
    void search() override { (void)lan_cluster_udp_search_send(); }
    void end_search() override { lan_cluster_udp_search_close(); }

    void start_exchange(uint32_t attempt, uint32_t ip, const std::string& local_key) override {
        lan_key_exch_nodeA_start(attempt, ip, local_key, [attempt](const auto& end) {
            cluster_post(
                [=](CLUSTER_S& c) { lan_key_exch_nodeA_finish(c, attempt, end.result, end.key); });
        });
    }
    void cancel_exchange(uint32_t attempt) override { lan_key_exch_nodeA_cancel(attempt); }

    void report_nodes(std::span<const std::string> ids) override {
        ask_cloud(state().reports, [ids = std::vector(ids.begin(), ids.end())] {
            std::vector<LAN_CLUSTER_NODE_KEY_S> acks;
            const int ret = http_gw_lan_node_report(ids, acks);
            return [=](CLUSTER_S& c) { node_report_ended(c, ret, acks); };
        });
    }
    void ask_homes(std::span<const std::string> ids) override {
        ask_cloud(state().queries, [ids = std::vector(ids.begin(), ids.end())] {
            HOME_ANSWER_S answer;
            const int ret = __thread_sync_cloud(ids, answer);
            return [=](CLUSTER_S& c) { multi_home_query_ended(c, ret, answer); };
        });
    }

    std::string stored_key(const std::string& id) override {
        std::string key;
        (void)lan_cluster_local_key_get(id, key);  // else it stays empty
        return key;
    }
    void forget_key(const std::string& id) override { lan_cluster_local_key_delete(id); }
    void store_homes(const std::string& text) override { write_homes(text); }

    void add_peer(const std::string& id) override { lan_msg_add_peer_node(id); }
    void del_peer(const std::string& id) override { lan_msg_del_peer_node(id); }
    void reset_peer(const std::string& id) override { lan_msg_peer_node_clear_com_stat(id); }

    void role_changed(const LAN_CLUSTER_ROLE_S& role) override {
        cluster_show();
        __cluster_status_change_cb(role);
    }
    void members_changed(std::span<const std::string> ids) override {
        cluster_show();
        __cluster_node_info_change_cb(ids);
    }
    void member_changed(const std::string& id, LAN_NODE_ST_E node_state) override {
        cluster_show();
        __cluster_node_single_change_cb(id, node_state);
    }
    void home_changed(const std::string& id, LAN_HOME_ST_E home) override {
        std::unique_lock lock(state().mtx);
        const auto callbacks = state().home_cbs;
        lock.unlock();
        if (!callbacks.empty()) cluster_show();
        for (const auto& tell : callbacks) tell(id, home);
    }
    void suspended(bool is_suspended) override {
        int value = is_suspended;
        (void)ty_publish_event("gw.lan.cls.sp", &value);  // its subscribers answer for themselves
    }
    void has_new_key() override { lan_pub_sub_mq_subscribe_anew(); }
};

}  // namespace

int cluster_runner_start(const LAN_CLUSTER_PROFILE_S& profile, LAN_CLUSTER_NODE_BRIEF_S own,
                         bool role_on) {
    STATE_S& st = state();
    int ret = gw_thread_pool_temp_get(st.reports);
    if (ret == OPRT_OK) ret = gw_thread_pool_temp_get(st.queries);
    if (ret == OPRT_OK) ret = cluster_loop_init();
    if (ret != OPRT_OK) return ret;

    auto* c = new CLUSTER_S{*new Gateway, profile, std::move(own), get_gw_cntl()->gw_if.lpv};
    load_table(c->nodes);
    c->nodes.records.erase(c->own.id);  // the cloud tells the own key too
    lan_cluster_node_info_init(c->own.id);
    return cluster_loop_start(*c, role_on);
}

void cluster_runner_forget_homes() {
    write_homes("");
    cluster_post(multi_home_forget);
}

int lan_master_node_report_ack(const cJSON* result) {
    if (!result) {
        PR_ERR("report_node_ack, param is null");
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("report_node_ack");
    std::vector<LAN_CLUSTER_NODE_KEY_S> acks;
    const int ret = __node_ack(result, acks);
    if (ret == OPRT_OK) cluster_post([acks](CLUSTER_S& c) { __on_node_ack(c, acks); });
    return ret;
}

int lan_cluster_multi_home_cb_reg(LAN_HOME_CHANGE_CB tell) {
    if (!tell) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const bool is_full = st.home_cbs.size() == HOME_CBS_MAX;
    if (!is_full) st.home_cbs.push_back(std::move(tell));
    lock.unlock();
    if (is_full) PR_ERR("cb num is over");
    return is_full ? OPRT_COM_ERROR : OPRT_OK;
}

int lan_cluster_multi_home_get(std::string_view id, LAN_HOME_ST_E& home) {
    const auto view = cluster_view();
    const NODE_RECORD_S* node = view->nodes.find(id);
    if (!node) return OPRT_NOT_FOUND;
    home = node->home;
    return OPRT_OK;
}

void lan_cluster_multi_home_sync(int delay_s) {
    PR_DEBUG("delay %d sync home by api", delay_s);
    cluster_post([=](CLUSTER_S& c) { multi_home_query_in(c, delay_s); });
}

void lan_master_report_reg_get_localkey_cb(LAN_LOCALKEY_CB get) {
    PR_DEBUG("reg_get_localkey_cb %p", callback_address(get));
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.get_localkey = std::move(get);
}
