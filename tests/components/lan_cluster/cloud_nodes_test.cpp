#include "lan_cluster/home/cloud_nodes.h"

#include <gmock/gmock.h>

#include "lan_cluster/home/local_keys.h"
#include "lan_cluster/lan_dev_base.h"
#include "svc_gw_base/rori_iot_api.h"
#include "tests/components/lan_cluster/cluster_stores.h"

namespace {

using testing::ElementsAre;

std::deque<std::string> answers;  // of the cloud; none: the request fails
std::vector<std::string> requests;

std::string key_of(const char* id) {
    std::string key;
    return lan_cluster_local_key_get(id, key) == 0 ? key : "none";
}

using CloudNodes = WithStores;

TEST_F(CloudNodes, AReportsAnswerGivesAcksAndKeys) {
    const struct {
        const char* answer;
        int ret;
        const char* acks;
    } cases[] = {
        {R"({"success":["a"],"keyMap":{"a":"aaaaaaaaaaaaaaaa"}})", 0, "a+aaaaaaaaaaaaaaaa "},
        {R"({"success":["a",7,"b"],"fail":["c"],"keyMap":{"A":"AAAAAAAAAAAAAAAA","b":"short",
             "c":"cccccccccccccccc"}})",
         0, "a+ b+ c- "},
        {R"({"success":["a"]})", -9, ""},
        {R"({"success":"a","keyMap":{}})", -9, ""},
        {R"({"success":["a"],"keyMap":[]})", -9, ""},
        {"no result", -9, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.answer);
        answers = {c.answer};
        std::vector<LAN_CLUSTER_NODE_KEY_S> acks;
        EXPECT_EQ(http_gw_lan_node_report(std::vector<std::string>{"a", "q\"t"}, acks), c.ret);
        std::string told;
        for (const auto& ack : acks)
            told += ack.id + (ack.allowed ? '+' : '-') + ack.local_key + ' ';
        EXPECT_EQ(told, c.acks);
        EXPECT_EQ(stored("cls_lck_key_a"), with_nul(R"({"a":"aaaaaaaaaaaaaaaa"})"));
    }
    EXPECT_EQ(requests.back(), R"(rori.device.lan.node.report 1.0 {"devIds": ["a","q\"t"]})");
}

TEST_F(CloudNodes, HomesAreAskedFiftyAtATimeUpToAFailure) {
    std::vector<std::string> ids;
    for (int i = 0; i < 120; i++) ids.push_back(std::to_string(i));
    const char* first = R"({"success":["0","1"],"fail":["2"],"nodes":[7,
        {"devId":"0","cadVersion":"1.0.5","localKey":"0000000000000000","pv":"2.3.4.5.6.7.8"},
        {"devId":"1","localKey":"1111111111111111"}]})";
    answers = {first, R"({"fail":["50"]})", R"({"success":[]})"};
    HOME_ANSWER_S answer;
    EXPECT_EQ(__thread_sync_cloud(ids, answer), 0);
    EXPECT_THAT(answer.same, ElementsAre("0", "1"));
    EXPECT_THAT(answer.others, ElementsAre("2", "50"));
    ASSERT_EQ(requests.size(), 3u);
    EXPECT_THAT(requests[1],
                testing::StartsWith(R"(rori.device.lan.node.sync 2.0 {"devIds":["50",)"));
    EXPECT_THAT(requests[1], testing::EndsWith(R"("99"]})"));

    std::string key;
    std::string pv;
    EXPECT_EQ(lan_mq_ctrl_get_key_cb("0", key, pv), 0);
    EXPECT_EQ(key + ' ' + pv, "0000000000000000 2.3.4.5.6.");
    EXPECT_EQ(key_of("1"), "none");

    answers = {first, "{}", first};
    answer = {};
    EXPECT_EQ(__thread_sync_cloud(ids, answer), -9);
    EXPECT_THAT(answer.others, ElementsAre("2"));
}

TEST_F(CloudNodes, StoredKeysSurviveARestartButNotDamageOrALeftHome) {
    for (const char* damaged : {R"({"a":"aaaaaaa)", "[1]", R"({"a":7})"}) {
        ASSERT_EQ(gw_kv_db_sec_write("cls_lck_key_a", damaged), 0);
        EXPECT_EQ(lan_cluster_local_key_init(), 0);
        EXPECT_THAT(lan_cluster_local_key_list(), testing::IsEmpty());
    }
    std::vector<LAN_CLUSTER_NODE_KEY_S> keys;
    for (int i = 0; i < 65; i++) keys.push_back({std::to_string(i), OWN_KEY});
    ASSERT_EQ(lan_cluster_save_local_key(keys), 0);
    ASSERT_EQ(lan_cluster_local_key_init(), 0);
    EXPECT_EQ(key_of("64"), OWN_KEY);
    ASSERT_EQ(lan_cluster_save_local_key(std::span(keys).first(2)), 0);
    EXPECT_EQ(lan_cluster_local_key_list().size(), 2u);

    ASSERT_EQ(gw_kv_db_sec_write("dev_cls_info", "[]"), 0);
    lan_cluster_forget_home();
    EXPECT_EQ(stored("cls_lck_key_a") + stored("dev_cls_info") + key_of("0"), "nonenonenone");
}

}  // namespace

int rori_iot_httpc_gw_common_post(std::string_view api, std::string_view version,
                                  std::string_view json, std::string_view, JSON_PTR* result) {
    requests.push_back(std::string(api) + ' ' + std::string(version) + ' ' + std::string(json));
    if (answers.empty()) return -1;
    result->reset(cJSON_Parse(answers.front().c_str()));
    answers.pop_front();
    return 0;
}
