#include "lan_device/lan_master_query.h"

#include "lan_cluster/lan_cluster.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"

namespace {

constexpr int64_t NEXT_ROUND_MS = 60'000;

}  // namespace

int LanMasterQuery::init() {
    const auto hear_sync = [this](const std::string& text) {
        return rori_lan_dev_post([this, text] { desc_.on_sync(text); });
    };
    const auto hear_question = [this](const std::string& node_id, const std::string& text) {
        return rori_lan_dev_post([this, node_id, text] { answer(node_id, text); });
    };
    const auto hear_answer = [this](const std::string&, const std::string& text) {
        return rori_lan_dev_post([this, text] { on_answer(text); });
    };
    const LAN_PUB_SUB_SUB_PARAM_S sync = {desc_.topic, hear_sync, true};
    const LAN_SIMPLE_MQ_SEND_DESC_S up = {desc_.queue, LAN_MQ_MASTER};
    const LAN_SIMPLE_MQ_SEND_DESC_S down = {up.name + "_RSP", LAN_MQ_NODE, desc_.merge};
    const STEP_S steps[] = {
        {"__init_lan_msg ", [&] { return rori_lan_dev_add_queue(down, hear_answer, answers_); }},
        {"__init_lan_msg ", [&] { return rori_lan_dev_add_queue(up, hear_question, questions_); }},
        {"lan_pub_sub_mq_svc_add:",
         [&] { return lan_pub_sub_mq_add_publish_service(desc_.topic, topic_); }},
        {"lan_pub_sub_mq_svc_add:", [&] { return lan_pub_sub_mq_add_subscribe_service(sync); }},
    };
    return run_steps(steps);
}

void LanMasterQuery::publish(const std::string& text) const {
    (void)lan_pub_sub_mq_publish(topic_, text);  // it logs, and the nodes ask now and then
}

void LanMasterQuery::start() {
    retry_.stop();
    try_count_ = 0;
    attempt();
}

void LanMasterQuery::attempt() {
    PR_DEBUG("%s %d", desc_.try_log, try_count_);
    const LAN_CLUSTER_ROLE_S role = lan_cluster_role();
    if (++try_count_ > desc_.tries) {
        PR_ERR("try cnt is over");
        try_count_ = 0;
        if (role.status == LAN_CLS_ST_NODE) retry_.within(NEXT_ROUND_MS);
        return;
    }
    if (role.status == LAN_CLS_ST_MASTER) return;
    if (role.status != LAN_CLS_ST_NODE && role.master.id.empty()) {
        PR_ERR("not found master id");
        return;
    }
    (void)rori_lan_dev_send(questions_, "", "{}");  // the timer tries again
    retry_.within(desc_.pause_ms);
}

void LanMasterQuery::answer(const std::string& node_id, const std::string& text) const {
    PR_DEBUG("%s%s", desc_.recv_log, uni_printable(text).c_str());
    for (std::string& one : desc_.answers())
        (void)rori_lan_dev_send(answers_, node_id, std::move(one));  // the node asks again
}

void LanMasterQuery::on_answer(const std::string& text) {
    if (desc_.on_answer(text) == OPRT_OK) retry_.stop();
}
