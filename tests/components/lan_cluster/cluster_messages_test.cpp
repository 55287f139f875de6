// The services above the message queue. The test is that queue, and the election.
#include <gmock/gmock.h>

#include "lan_cluster/cluster_thread.h"
#include "lan_cluster/lan_cluster.h"
#include "lan_cluster/messages/dp_query.h"
#include "lan_cluster/messages/dp_report_sync.h"
#include "lan_cluster/messages/lan_simple_mq.h"
#include "lan_cluster/messages/pub_sub_center.h"
#include "lan_cluster/node/heard_nodes.h"
#include "runtime/json_ptr.h"
#include "smart_frame/dp_model.h"
#include "tests/components/lan_cluster/cluster_stores.h"
#include "tests/mutator.h"
#include "tests/test_clock.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using TEXTS = std::vector<std::string>;

struct SENT_S {
    std::string name;
    std::string to;
    std::string text;
    std::any arg;
};

std::map<std::string, LAN_MSG_TYPE_S> senders;
std::map<std::string, LAN_SIMPLE_MQ_RECV_DESC_S> receivers;
std::mutex mtx;  // guards the list
std::vector<SENT_S> outbox;

class Messages : public WithStores {
protected:
    void SetUp() override {
        clock_stop();
        WithStores::SetUp();
        for (const auto init :
             {lan_pub_sub_mq_center_init, lan_pub_sub_mq_init, lan_dp_report_cntl_base_init,
              lan_dp_report_cntl_master_init, lan_dev_dp_report_mod_init})
            ASSERT_EQ(init(), 0);
    }

    // Returns when that and all before it is done.
    static void on_thread(const std::function<void()>& job = [] {}) {
        std::promise<void> done;
        ASSERT_EQ(lan_dev_module_post([&] {
                      job();
                      done.set_value();
                  }),
                  0);
        done.get_future().wait();
    }
    static void become(LAN_CLS_ST_E status, const std::string& master = OWN_ID) {
        on_thread([&] { __cluster_status_change_cb({status, {master}}); });
    }
    static void member(const std::string& id, LAN_NODE_ST_E state) {
        on_thread([&] { __cluster_node_single_change_cb(id, state); });
    }
    static int receive(const std::string& name, const std::string& from, const std::string& text) {
        const int ret = receivers.at(name).callback(from, text);
        on_thread();
        return ret;
    }
    // What that service has sent by then, each as "PEER TEXT".
    TEXTS sent(const std::string& name, int seconds = 0) {
        on_thread();
        for (; seconds > 0; seconds--) {
            clock_pass(1000);
            on_thread();
        }
        TEXTS texts;
        last_.clear();
        const std::lock_guard lock(mtx);
        for (const SENT_S& one : std::exchange(outbox, {})) {
            if (one.name != name) continue;
            texts.push_back(one.to + ' ' + one.text);
            last_.push_back(one);
        }
        return texts;
    }
    static void finish(const SENT_S& one, int result = 0) {
        senders.at(one.name).done(result, one.to, one.text, one.arg);
        on_thread();
    }

    void subscribe(bool ignore_own, std::optional<std::string> param = {},
                   LAN_PUB_SUB_FILTER_CB filter = {}) {
        const auto hear = [this](const std::string& content) {
            heard_.push_back(content);
            return 0;
        };
        const auto holds = [this](const std::string& content) { return content == holds_; };
        ASSERT_EQ(
            lan_pub_sub_mq_add_subscribe_service({"T", hear, ignore_own, param, filter, holds}), 0);
        ASSERT_EQ(lan_pub_sub_mq_add_publish_service("T", topic_), 0);
    }

    std::vector<SENT_S> last_;
    TEXTS heard_;
    LAN_PUB_SUB_PUB_SVC_S topic_;
    std::string holds_;
};

TEST_F(Messages, TheMasterPushesToThoseThatTheFilterLetsThrough) {
    subscribe(true, "all", [](const std::string& content, const auto& param) {
        return param != "all" && content.find(param.value_or("?")) == std::string::npos;
    });
    EXPECT_EQ(lan_pub_sub_mq_publish(topic_, "{}"), 0) << "dropped without a role";
    become(LAN_CLS_ST_MASTER);
    EXPECT_EQ(receive("LAN_SUBSCRIBE", "a", R"({"topic":"T", "param":"door"})"), 0);
    EXPECT_EQ(receive("LAN_SUBSCRIBE", "a", R"({"topic":"T", "param":"lamp"})"), 0);
    EXPECT_EQ(receive("LAN_SUBSCRIBE", "b", R"({"topic":"T", "param":"all"})"), 0);

    EXPECT_EQ(lan_pub_sub_mq_publish(topic_, R"({"door":1})"), 0);
    EXPECT_THAT(sent("LAN_PUSH"),
                ElementsAre(R"(b {"topic":"T","content":{"door":1},"src_id":"gw5"})"));
    EXPECT_THAT(heard_, IsEmpty());

    member("b", LAN_NODE_ST_FORBIDDEN);
    EXPECT_EQ(receive("LAN_PUBLISH", "c", R"({"topic":"T","content":{ "lamp": 1 }})"), 0);
    EXPECT_THAT(sent("LAN_PUSH"),
                ElementsAre(R"(a {"topic":"T","content":{"lamp":1},"src_id":"c"})"));
    EXPECT_THAT(heard_, ElementsAre(R"({"lamp":1})"));

    EXPECT_EQ(receive("LAN_PUBLISH", "c", R"({"topic":"U","content":{}})"), -6);
    EXPECT_EQ(receive("LAN_PUBLISH", "c", R"({"topic":"T","content":"lamp"})"), -9);
    EXPECT_EQ(receive("LAN_SUBSCRIBE", "c", R"({"topic":7})"), -9);
    EXPECT_EQ(receive("LAN_PUSH", "c", R"({"topic":"T","content":{}})"), -9);
    EXPECT_EQ(receive("LAN_PUSH", "c", "{"), -8);

    become(LAN_CLS_ST_NONE, "");
    become(LAN_CLS_ST_MASTER);
    EXPECT_EQ(lan_pub_sub_mq_publish(topic_, R"({"lamp":2})"), 0);
    EXPECT_THAT(sent("LAN_PUSH"), IsEmpty()) << "it has forgotten its subscribers";
}

TEST_F(Messages, ATopicTellsItsGatewaysAndTheBestOfThem) {
    subscribe(false, "_meta_need_dev_list");
    become(LAN_CLS_ST_MASTER);
    for (const char* id : {"a-panel", "z"})
        receive("LAN_SUBSCRIBE", id, R"({"topic":"T", "param":"x,_meta_need_dev_list"})");
    receive("LAN_SUBSCRIBE", "plain", R"({"topic":"T" })");
    EXPECT_EQ(sent("LAN_PUSH", 10).size(), 3u);
    member("a-panel", LAN_NODE_ST_LEAVE);
    sent("LAN_PUSH", 10);
    EXPECT_THAT(
        heard_,
        ElementsAre(R"({"meta":{"topic_dev_list":"a-panel,gw5,z","topic_owner":"a-panel"}})",
                    R"({"meta":{"topic_dev_list":"gw5,z","topic_owner":"z"}})"));
}

TEST_F(Messages, ANodeSubscribesUntilItsMasterHasTheLatestParam) {
    subscribe(false);
    become(LAN_CLS_ST_NODE, "m");
    ASSERT_THAT(sent("LAN_SUBSCRIBE", 19), ElementsAre(R"( {"topic":"T" })"));
    const SENT_S older = last_[0];
    ASSERT_EQ(lan_pub_sub_mq_sub_param_set("T", "a\"b"), 0);
    finish(older);
    const std::string newer = R"( {"topic":"T", "param":"a\"b"})";
    ASSERT_THAT(sent("LAN_SUBSCRIBE", 1), ElementsAre(newer));
    finish(last_[0], -20);
    ASSERT_THAT(sent("LAN_SUBSCRIBE", 30), ElementsAre(newer));
    finish(last_[0]);
    EXPECT_THAT(sent("LAN_SUBSCRIBE", 100), IsEmpty());

    lan_pub_sub_mq_subscribe_anew();
    EXPECT_THAT(sent("LAN_SUBSCRIBE", 1), ElementsAre(newer));
    EXPECT_EQ(lan_pub_sub_mq_publish(topic_, "{}"), 0);
    EXPECT_THAT(sent("LAN_PUBLISH"), ElementsAre(R"( {"topic":"T","content":{}})"));
    EXPECT_EQ(lan_pub_sub_mq_sub_param_set("U", {}), -2);
}

TEST_F(Messages, TheMasterRepeatsWhatHoldsToThoseAloneThatLackIt) {
    const auto push = [](const std::string& id) {
        return id + R"( {"topic":"T","content":{"mode":2},"src_id":"b"})";
    };
    subscribe(true);
    become(LAN_CLS_ST_MASTER);
    for (const char* id : {"a", "b", "c"}) receive("LAN_SUBSCRIBE", id, R"({"topic":"T" })");
    lan_pub_sub_mq_publish(topic_, R"({"mode":1})");
    receive("LAN_PUBLISH", "b", R"({"topic":"T","content":{"mode":2}})");
    lan_pub_sub_mq_publish(topic_, R"({"alarm":1})");
    ASSERT_EQ(sent("LAN_PUSH").size(), 9u);
    for (const SENT_S& one : last_) finish(one, one.to == "c" ? -20 : 0);
    holds_ = R"({"mode":2})";
    EXPECT_THAT(sent("LAN_PUSH", 20), ElementsAre(push("c")));
    finish(last_[0]);

    for (const char* id : {"a", "b", "c", "d"}) receive("LAN_SUBSCRIBE", id, R"({"topic":"T" })");
    EXPECT_THAT(sent("LAN_PUSH", 50), ElementsAre(push("d")));
    EXPECT_THAT(heard_, ElementsAre(holds_));

    for (const char* master : {"a", "e"}) {
        become(LAN_CLS_ST_NODE, master);
        sent("LAN_SUBSCRIBE", 20);
        finish(last_[0]);
        EXPECT_EQ(sent("LAN_PUBLISH", 1).size(), master == std::string("e")) << master;
    }
}

TEST_F(Messages, ANodeRepeatsWhatHoldsUntilAMasterHasIt) {
    const auto is_told = testing::Contains(HasSubstr("mode"));
    subscribe(true);
    holds_ = R"({"mode":1})";
    lan_pub_sub_mq_publish(topic_, holds_);
    for (const char* master : {"m", "n"}) {
        become(LAN_CLS_ST_NODE, master);
        sent("LAN_SUBSCRIBE", 20);
        finish(last_[0]);
        ASSERT_THAT(sent("LAN_PUBLISH", 1), is_told);
        finish(last_[0], -20);
        ASSERT_THAT(sent("LAN_PUBLISH", 20), is_told);
    }
    finish(last_[0]);
    become(LAN_CLS_ST_NODE, "o");
    sent("LAN_SUBSCRIBE", 20);
    finish(last_[0]);
    EXPECT_THAT(sent("LAN_PUBLISH", 50), IsEmpty()) << "it may have it from that master";
}

TEST_F(Messages, AListGoesInChunksUntilAllHaveArrived) {
    constexpr char CHUNKS[] = "LAN_SYNC_DP_RPT";
    become(LAN_CLS_ST_MASTER);
    receive("LAN_SYNC_DP_RPT_REQ", "n", "{}");
    ASSERT_THAT(sent(CHUNKS, 1),
                ElementsAre(testing::MatchesRegex(
                    R"(n \{"sync_seq":[0-9]+, "total":0,  "start":0,  "num":0, "id_list": ""\})")));
    const SENT_S of_empty_list = last_[0];

    for (int i = 0; i < 80; i++)
        ASSERT_EQ(lan_dp_report_add_subdev("n", std::to_string(i % 40)), 0);
    const TEXTS chunks = sent(CHUNKS, 1);
    ASSERT_EQ(chunks.size(), 3u);
    EXPECT_THAT(chunks[2],
                testing::EndsWith(
                    R"("total":40,  "start":32,  "num":8, "id_list": "32,33,34,35,36,37,38,39"})"));
    finish(of_empty_list);
    finish(last_[0]);
    finish(last_[1]);
    ASSERT_EQ(sent(CHUNKS, 60).size(), 3u) << "after the time-out";
    finish(last_[0], -20);
    ASSERT_EQ(sent(CHUNKS, 60).size(), 3u) << "after a lost chunk";
    for (const SENT_S& chunk : last_) finish(chunk);
    EXPECT_THAT(sent(CHUNKS, 120), IsEmpty());

    member("n", LAN_NODE_ST_LEAVE);
    receive("LAN_SYNC_DP_RPT_REQ", "n", "{}");
    EXPECT_THAT(sent(CHUNKS, 60), IsEmpty());
    member("n", LAN_NODE_ST_JOINED);
    EXPECT_EQ(sent(CHUNKS, 60).size(), 3u);
}

TEST_F(Messages, ANodeFiltersOnlyByAWholeListOfItsPresentMaster) {
    become(LAN_CLS_ST_NODE, "m");
    EXPECT_THAT(sent("LAN_SYNC_DP_RPT_REQ", 59), IsEmpty());
    EXPECT_THAT(sent("LAN_SYNC_DP_RPT_REQ", 30), ElementsAre(" {}"));
    const auto forwarded = [] {
        std::string ids;
        for (const char* id : {"a", "b", "c", "x"}) ids += lan_dp_report_is_synced(id) ? id : "";
        return ids;
    };
    const struct {
        const char* chunk;
        const char* forwards;
    } steps[] = {
        {R"({"sync_seq":1,"total":3,"start":0,"num":2,"id_list":",a,,b"})", "abcx"},
        {R"({"sync_seq":1,"total":3,"start":2,"num":1,"id_list":"c"})", "abc"},
        {R"({"sync_seq":2,"total":"0","start":0,"num":0,"id_list":""})", "abc"},
        {R"({"sync_seq":2,"total":3,"start":2,"num":1,"id_list":"c"})", "abcx"},
        {R"({"sync_seq":3,"total":0,"start":0,"num":0,"id_list":""})", ""},
    };
    for (const auto& step : steps) {
        receive("LAN_SYNC_DP_RPT", "m", step.chunk);
        EXPECT_EQ(forwarded(), step.forwards) << step.chunk;
    }
    EXPECT_THAT(sent("LAN_SYNC_DP_RPT_REQ", 300), IsEmpty());
    become(LAN_CLS_ST_NODE, "another");
    EXPECT_EQ(forwarded(), "abcx");
}

// This gateway plays both ends.
TEST_F(Messages, AQueryBringsTheValuesOfADeviceOrAGatewayToTheSync) {
    constexpr char SCHEMA[] = R"([{"id":1,"mode":"rw","property":{"type":"bool"}},
                                  {"id":2,"mode":"rw","property":{"type":"bool"}}])";
    std::shared_ptr<DEV_CNTL_S> own;
    std::shared_ptr<DEV_CNTL_S> lamp;
    ASSERT_EQ(gw_create_dev_cntl(OWN_ID, SCHEMA, own) | gw_create_dev_cntl("lamp", SCHEMA, lamp),
              0);
    own->find(1)->pv_stat = lamp->find(1)->pv_stat = PV_CONFIRMED;
    (void)gw_cntl_update([&](GW_CNTL_S& gw) { return gw.dev_cntl = own, 0; });
    (void)gw_cntl_set_subdev_adapter_cb([lamp](auto id) { return id == "lamp" ? lamp : nullptr; });
    gw_dp_sync_reg_lan_cbs({lan_dev_dp_query, lan_dp_report_set_rsp_cb, [](auto) { return 0; }});
    gw_dp_sync_reg_sta_cond_cb([this](auto, std::string_view json) { heard_.emplace_back(json); });

    const uint8_t both[] = {1, 2};
    become(LAN_CLS_ST_NODE, "m");
    EXPECT_EQ(lan_dev_dp_query("n", "lamp", both), 0);
    EXPECT_THAT(sent("LAN_DP_REPORT_REQ"), IsEmpty());
    become(LAN_CLS_ST_MASTER);
    EXPECT_EQ(lan_dev_dp_query("n", "lamp", {}), -2);
    for (const std::string id : {"lamp", OWN_ID}) {
        ASSERT_EQ(lan_dev_dp_query("n", id, both), 0);
        ASSERT_THAT(sent("LAN_DP_REPORT_REQ"),
                    ElementsAre(R"(n {"cid":")" + id + R"(", "dps":[1,2]})"));
        ASSERT_EQ(receive("LAN_DP_REPORT_REQ", "m", last_[0].text), 0);
        ASSERT_EQ(sent("LAN_DP_REPORT_RSP").size(), 1u);
        ASSERT_EQ(receive("LAN_DP_REPORT_RSP", "n", last_[0].text), 0);
    }
    EXPECT_THAT(heard_, ElementsAre(R"({"dps":{"1":false},"cid":"lamp"})",
                                    R"({"dps":{"1":false},"cid":"gw5"})"));

    for (const char* dps : {"[0]", "[257]", R"([1,"2"])", "1"})
        EXPECT_EQ(
            receive("LAN_DP_REPORT_REQ", "m", std::string(R"({"cid":"lamp","dps":)") + dps + '}'),
            -9);
    receive("LAN_DP_REPORT_REQ", "m", R"({"cid":"lamp","dps":[2,9]})");
    EXPECT_THAT(sent("LAN_DP_REPORT_RSP"), ElementsAre(R"( {"dps":{},"cid":"lamp"})"));
}

TEST_F(Messages, SurviveSpoiltInput) {
    const std::pair<const char*, const char*> messages[] = {
        {"LAN_SUBSCRIBE", R"({"topic":"T","param":"x,_meta_need_dev_list"})"},
        {"LAN_PUBLISH", R"({"topic":"T","content":{"lamp":1}})"},
        {"LAN_PUSH", R"({"topic":"T","content":{"lamp":1},"src_id":"c"})"},
        {"LAN_SYNC_DP_RPT_REQ", "{}"},
        {"LAN_SYNC_DP_RPT", R"({"sync_seq":1,"total":3,"start":0,"num":2,"id_list":"a,b"})"},
        {"LAN_SYNC_DP_RPT", R"({"sync_seq":1,"total":3,"start":2,"num":1,"id_list":"c"})"},
        {"LAN_DP_REPORT_REQ", R"({"cid":"lamp","dps":[1,2]})"},
        {"LAN_DP_REPORT_RSP", R"({"dps":{"1":false},"cid":"lamp"})"},
    };
    subscribe(false);
    become(LAN_CLS_ST_MASTER);
    fuzz([&](Mutator& mutate) {
        if (mutate.one_in(16)) become(LAN_CLS_ST_NODE, "m");
        if (mutate.one_in(16)) become(LAN_CLS_ST_MASTER);
        if (mutate.one_in(16)) sent("", 1);
        const auto& [name, sound] = mutate.pick(messages);
        return receive(name, "m", mutate.json(sound)) == 0;
    });
}

}  // namespace

int lan_simple_mq_add_send_service(LAN_SIMPLE_MQ_SEND_DESC_S desc, LAN_SIMPLE_MQ_SVC_S& out) {
    const auto name = [name = desc.name](const std::string&, int32_t) { return name; };
    out.type = &(senders[desc.name] = {name, {}, {}, desc.done});
    return 0;
}

int lan_simple_mq_add_recv_service(LAN_SIMPLE_MQ_RECV_DESC_S desc) {
    receivers[desc.name] = desc;
    return 0;
}

int lan_simple_mq_send(const LAN_SIMPLE_MQ_SVC_S& service, std::string_view peer_id,
                       std::string text, std::any arg) {
    const std::lock_guard lock(mtx);
    outbox.push_back({service.type->func_msg2Json("", 0), std::string(peer_id), text, arg});
    return 0;
}

std::string lan_dev_module_get_my_id() {
    return OWN_ID;
}

int lan_dev_base_topo_get_node_cap(std::string_view id, uint16_t& cap) {
    cap = id.ends_with("panel") ? 7530 : 5035;
    return 0;
}
