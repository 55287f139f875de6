// The mirroring rules: the cloud's messages, the store, and fetching them anew.
#include "components/subdev/subdev_world.h"
#include "eventually.h"
#include "group_scene/group_scene.h"
#include "runtime/event_bus.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/mirror/mirror_rule.h"
#include "subdev/mirror/mirror_sto.h"
#include "subdev/mirror/mirror_table.h"
#include "test_clock.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr char API[] = "thing.device.dp.trans.mapping.list";
constexpr int ADD = 1, DELETE = 0;

// JSON with ' for ".
std::string json(std::string text) {
    std::ranges::replace(text, '\'', '"');
    return text;
}

std::string coupling(const std::string& to, int dpid = 1) {
    return json("'toResId':['" + to + "'],'dpMapping':[{'from':1,'to':" + std::to_string(dpid) +
                ",'type':2}],'devMapping':{'" + to + "':[0]}");
}

// The "ack".
int send(int operate, const std::string& sources, const std::string& members) {
    EXPECT_EQ(deliver_request(json(
                  "{'reqType':'device_dp_bind','ackNo':12,'operate':" + std::to_string(operate) +
                  ",'fromDevId':[" + sources + "]," + members + '}')),
              0);
    const std::string start = json("mq 65 {'reqType':'device_dp_bind','ack_no':12,'ack':");
    const TEXTS acks = take_notes(start);
    return acks.size() == 1 ? std::stoi(acks[0].substr(start.size())) : -1;
}

// All that is stored, as "a>b:1-1,1-2 a>c:1-1 ".
std::string stored() {
    std::map<std::string, std::string> rules;
    EXPECT_EQ(
        gw_dp_sync_transfer_db_read_all([&](const auto& id, const auto& text) {
            const auto targets = mirror_targets_read(JSON_PTR(cJSON_Parse(text.c_str())).get());
            if (!targets) rules[id] = id + "? ";
            for (const auto& target : targets.value_or(MIRROR_TARGETS())) {
                rules[id] += id + '>' + target.id + ':';
                for (const DP_SYNC_PAIR_S& pair : target.pairs)
                    rules[id] += std::to_string(pair.from) + '-' + std::to_string(pair.to) + ',';
                rules[id].back() = ' ';
            }
        }),
        0);
    std::string all;
    for (const auto& [id, text] : rules) all += text;
    return all;
}

std::string state() {
    std::string value;
    EXPECT_EQ(wd_common_read("dp_sync_stat", value), 0);
    EXPECT_EQ(value.size(), 8U);
    return value.c_str();
}

void add_devices() {
    for (const char* id : {"a", "a1", "b", "c"}) add_device(id);
}

// The cloud's rules: the members of each source's, or "" for a request that fails.
void cloud_has(const std::map<std::string, std::string>& rules,
               std::function<void()> meanwhile = {}) {
    test_cloud().answers[API] = [=](const cJSON* body) -> ANSWER_S {
        TEXTS sources;
        for (const auto& [source, rule] : rules) sources.push_back(source);
        if (json_int(body, "searchType") == 0)
            return {R"({"devIds":)" + json_text(json_array_of(sources)) + '}'};
        if (meanwhile) meanwhile();
        const std::string source = json_string(body, "devIds");
        if (rules.at(source).empty()) return {"", OPRT_COM_ERROR};
        return {json("{'configs':[{'fromDevId':'" + source + "'," + rules.at(source) + "}]}")};
    };
}

// The fetch has a thread of its own. It ends by writing its state, which is spoilt first.
void await_fetch(int64_t due_in_ms) {
    ASSERT_EQ(wd_common_write("dp_sync_stat", "-       "), 0);
    pass(due_in_ms, due_in_ms);
    ASSERT_TRUE(eventually([] { return state()[0] != '-'; }));
}

void sync() {
    ASSERT_EQ(deliver_request(json("{'reqType':'ng_dp_sync_cmd','data':{'cmd':1}}")), 0);
    await_fetch(1000);
}

TEST_F(Subdev, AMirrorRuleIsStoredInItsFixedForm) {
    add_device("a001000000000001");
    add_device("a002000000000002");
    ASSERT_EQ(send(ADD, "'a001000000000001'", coupling("a002000000000002")), 0);
    std::string text;
    ASSERT_EQ(rcd_entry_kv_read("gw_rcd_dp_sync_transfer", "a001000000000001", text), 0);
    EXPECT_EQ(text, with_nul(json("{'toResId':['a002000000000002'],'dpMapping':[{'from':1,'to':1,"
                                  "'type':2}],'devMapping':{'a002000000000002':[0]},"
                                  "'index':'a001000000000001'}")));

    EXPECT_EQ(deliver_request(json("{'reqType':'device_dp_bind','ackNo':'1'}")), OPRT_COM_ERROR);
    EXPECT_EQ(deliver_request(json("{'reqType':'ng_dp_sync_cmd','data':{'cmd':2}}")),
              OPRT_COM_ERROR);
    EXPECT_THAT(take_notes("mq 65"), IsEmpty());
}

TEST_F(Subdev, MirrorMessagesChangeRulesWholeOrNotAtAll) {
    add_devices();
    const std::string pair = "'dpMapping':[{'from':1,'to':1,'type':2}]";
    const std::string as_before = "as before";
    const struct {
        int operate;
        const char* sources;
        std::string members;
        int ack;
        std::string stored;
    } steps[] = {
        {ADD, "'a'", coupling("b"), 0, "a>b:1-1 "},
        {2, "'a'", coupling("c"), 1, as_before},
        {ADD, "", coupling("c"), 1, as_before},
        {ADD, "7", coupling("c"), 1, as_before},
        {ADD, "'x'", coupling("c"), 5, as_before},
        {ADD, "'a'", coupling("x"), 1, as_before},
        {ADD, "'a'", coupling("gid_5"), 1, as_before},
        {ADD, "'a'", coupling("gid_65537"), 1, as_before},
        {ADD, "'a'", coupling("c", 0), 1, as_before},
        {ADD, "'a'", coupling("c", 257), 1, as_before},
        {ADD, "'a'", "'toResId':['c']", 1, as_before},
        {ADD, "'a'", "'toResId':['c']," + pair + ",'devMapping':{'c':[0,1]}", 1, as_before},
        {ADD, "'a'", "'toResId':['c']," + pair + ",'devMapping':{'c':[-1]}", 1, as_before},
        {ADD, "'a'", "'toResId':['c']," + pair + ",'devMapping':{'b':[0]}", 1, as_before},
        {ADD, "'a'", "'toResId':['c']," + pair + ",'devMapping':{'c':[0],'b':[0]}", 1, as_before},
        {ADD, "'a'", "'toResId':['c','c']," + pair + ",'devMapping':{'c':[0],'b':[0]}", 1,
         as_before},
        {ADD, "'c'", "'toResId':['b'],'dpMapping':[],'devMapping':{'b':[]}", 2, as_before},
        {ADD, "'a'", coupling("b", 2), 0, "a>b:1-1,1-2 "},
        {ADD, "'a','x','a1'", coupling("c"), 5, "a>b:1-1,1-2 a>c:1-1 a1>c:1-1 "},
        {DELETE, "'a'", "'toResId':['b']," + pair, 2, as_before},
        {DELETE, "'a'", "'toResId':['b','a1']", 16, as_before},
        {DELETE, "'b'", "'toResId':[]", 8, as_before},
        {DELETE, "'b','a'", coupling("b"), 0, "a>b:1-2 a>c:1-1 a1>c:1-1 "},
        {DELETE, "'a'", "'toResId':['c']", 0, "a>b:1-2 a1>c:1-1 "},
        {DELETE, "'a'", "'toResId':[]", 0, "a1>c:1-1 "},
        {DELETE, "'a1'", coupling("c"), 0, ""},
    };
    for (const auto& step : steps) {
        SCOPED_TRACE(step.members);
        const std::string before = stored();
        EXPECT_EQ(send(step.operate, step.sources, step.members), step.ack);
        EXPECT_EQ(stored(), step.stored == as_before ? before : step.stored);
    }
    EXPECT_THAT(*mirror_table_get(), IsEmpty());

    store_fault_set(1, STORE_FAULT_E::fail);
    EXPECT_EQ(send(ADD, "'a'", coupling("b")), 3);
}

TEST_F(Subdev, WhatLeavesTheHomeLeavesTheMirrorRules) {
    add_devices();
    ASSERT_EQ(group_add_store("5", false, "c"), 0);
    for (const char* to : {"b", "c", "gid_5"}) ASSERT_EQ(send(ADD, "'a','a1'", coupling(to)), 0);

    ASSERT_EQ(gw_subdev_unbind("a"), 0);
    ASSERT_EQ(gw_subdev_unbind("b"), 0);
    EXPECT_EQ(stored(), "a1>c:1-1 a1>gid_5:1-1 ");
    ASSERT_EQ(rori_iot_group_del(5), 0);
    pass(60'000, 60'000);
    EXPECT_EQ(stored(), "a1>c:1-1 ");

    ASSERT_EQ(gw_subdev_sto_clear(), 0);
    EXPECT_EQ(stored(), "");
    EXPECT_THAT(*mirror_table_get(), IsEmpty());
}

TEST(MirrorStore, AStartTakesWhatIsSound) {
    const TempDir dir;
    ASSERT_TRUE(one_life([&] {
        boot(dir.path());
        add_devices();
        ASSERT_EQ(gw_dp_sync_transfer_db_write("gone", '{' + coupling("b") + '}'), 0);
        ASSERT_EQ(gw_dp_sync_transfer_db_write("a1", '{' + coupling("b", 300) + '}'), 0);
        ASSERT_EQ(gw_dp_sync_transfer_db_write(
                      "a", json("{'toResId':['b'],'dpMapping':[{},{'from':1,'to':2,'type':0}],"
                                "'devMapping':{'b':[1]}}")),
                  0);
        ASSERT_EQ(rcd_db_save_all(), 0);
    }));
    EXPECT_TRUE(one_life([&] {
        boot(dir.path());
        EXPECT_EQ(stored(), "a>b:1-2 a1? ");
        EXPECT_THAT(*mirror_table_get(), ElementsAre(testing::Key("a"), testing::Key("b")));
        EXPECT_EQ(send(ADD, "'a1'", coupling("c")), 0);
        EXPECT_EQ(stored(), "a>b:1-2 a1>c:1-1 ");
    }));
}

TEST_F(Subdev, AFetchLosesNoMirrorRule) {
    add_devices();
    ASSERT_EQ(send(ADD, "'a','a1','b'", coupling("c")), 0);
    const std::string before = stored();
    for (const ANSWER_S& bad :
         {ANSWER_S{"", OPRT_COM_ERROR}, {""}, {"{}"}, {R"({"devIds":["a",7]})"}}) {
        cloud_answer(API, bad);
        sync();
        EXPECT_EQ(stored(), before) << bad.result;
        EXPECT_EQ(state(), "1");
    }

    cloud_has({{"a", coupling("b")}, {"a1", ""}});
    sync();
    EXPECT_EQ(stored(), "a>b:1-1 a1>c:1-1 ");
    EXPECT_EQ(state(), "1");

    cloud_has({{"a", coupling("b")}, {"a1", coupling("nobody")}},
              [] { send(ADD, "'a'", coupling("c")); });
    sync();
    EXPECT_EQ(stored(), "a>b:1-1 a>c:1-1 ") << "the message is newer";
    EXPECT_EQ(state(), "1");

    cloud_has({{"a", coupling("c", 2)}});
    sync();
    EXPECT_EQ(stored(), "a>c:1-2 ");
    EXPECT_EQ(state(), "0");
}

TEST(MirrorStore, ARebindGetsItsRulesBackThroughAnyPowerCut) {
    const TempDir rebound;
    ASSERT_TRUE(one_life([&] {
        boot(rebound.path());
        add_devices();
        ASSERT_EQ(send(ADD, "'a'", coupling("b")), 0);
        ASSERT_EQ(send(ADD, "'a1'", coupling("c")), 0);
        ASSERT_EQ(ask_bind("b", "another"), 0);
        ASSERT_EQ(stored(), "a1>c:1-1 ");
        ASSERT_EQ(rcd_db_save_all(), 0);
    }));
    const auto fetch = [](const TempDir& dir, int cut) {
        boot(dir.path());
        EXPECT_THAT(stored(), testing::HasSubstr("a1>c"));
        cloud_has({{"a", coupling("b")}, {"a1", coupling("c", 2)}});
        store_fault_set(cut, STORE_FAULT_E::exit);
        clock_pass(60'000);
        ASSERT_TRUE(eventually([] { return state() == "0"; }));
        EXPECT_EQ(stored(), "a>b:1-1 a1>c:1-2 ");
    };
    bool whole = false;
    for (int cut = 1; !whole; ++cut) {
        SCOPED_TRACE(cut);
        const TempDir dir;
        std::filesystem::copy(rebound.path(), dir.path(), std::filesystem::copy_options::recursive);
        whole = one_life([&] { fetch(dir, cut); });
        ASSERT_TRUE(one_life([&] { fetch(dir, 0); }));
    }
}

TEST_F(Subdev, AReplacedGatewayFetchesItsMirrorRulesOnceItIsOnline) {
    add_devices();
    cloud_has({{"a", coupling("b")}});
    world.net = NET_CLOUD - 1;
    ASSERT_EQ(ty_publish_event("fault.rpl"), 0);
    pass(120'000, 60'000);
    EXPECT_THAT(take_requests(API), IsEmpty());
    EXPECT_EQ(state(), "1");
    world.net = NET_CLOUD;
    await_fetch(60'000);
    EXPECT_EQ(stored(), "a>b:1-1 ");
}

}  // namespace
