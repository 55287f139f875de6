#include "subdev/cloud/subdev_commands.h"

#include "components/subdev/subdev_world.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(Subdev, ObeysTheCloud) {
    for (const char* id : {"d1", "d2", "d3"}) add_device(id);
    go_online();
    ASSERT_EQ(subdev_limit_set_max(3), 1);
    const struct {
        uint32_t protocol;
        const char* message;
        int ret;
        TEXTS notes;
    } cases[] = {
        {200, R"({"data":{"type":0,"time":60}})", 0, {R"(mq 201 {"type":0,"errorCode":1})"}},
        {200, R"({"data":{"type":1,"time":0}})", 0, {"permit 3 0 0", R"(mq 201 {"type":"0"})"}},
        {8,
         R"({"data":{"cid":"d1"}})",
         0,
         {"del d1 0", "subdev.del d1", "ungroup d1", "dev.unbind d1"}},
        {8,
         R"({"type":"RESET_FACTORY","data":{"cid":"d2"}})",
         0,
         {"reset d2 0", "ungroup d2", "dev.unbind d2"}},
        {8, R"({"type":"reset_factory","data":{"cid":"d2"}})", 0, {}},
        {8, R"({"data":{"cid":3}})", -1, {}},
        {200, R"({"data":{"type":0,"time":60}})", 0, {"permit 255 1 60", R"(mq 201 {"type":"0"})"}},
        {200, R"({"data":{"type":3,"time":60}})", -1, {}},
        {200, R"({"data":{"type":0,"time":-1}})", -1, {}},
        {200, R"({"data":{"type":"0","time":1}})", -1, {}},
        {28, R"({"data":{"code":100,"data":{"a":1}}})", 0, {R"(notice {"a":1})"}},
        {28, R"({"data":{"code":101,"data":{}}})", 0, {}},
        {28, R"({"data":{"code":"100","data":{}}})", -1, {}},
        {102, R"({"data":{"cacheDevs":"d3"}})", -1, {}},
        {33, R"({"type":"del","data":{"nodeIds":{"a":"d3"}}})", 0, {}},
        {33, R"({"type":5,"data":[]})", 0, {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        EXPECT_EQ(deliver(c.protocol, c.message), c.ret);
        EXPECT_EQ(take_notes(), c.notes);
    }
    EXPECT_THAT(ids_of(SUBDEV_BOUND), ElementsAre("d3"));
}

TEST_F(Subdev, APhoneOpensTheHome) {
    go_online();
    const struct {
        const char* text;
        int permitted, ret;
        const char* error;
        TEXTS notes;
    } cases[] = {
        {R"({"type":2,"time":30})", 1, 0, "", {"permit 1 1 30"}},
        {R"({"type":1,"time":0})", 0, -1, "permit join set error", {"permit 3 0 0"}},
        {R"({"type":3,"time":30})", 1, -8, "unknown type", {}},
        {R"({"type":1,"time":-5})", 1, -8, "data format error", {}},
        {R"({"time":5})", 1, -8, "data format error", {}},
        {R"({"type":)", 1, -8, "data format error", {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        world.permit_result = c.permitted;
        std::string error;
        EXPECT_EQ(deliver_lan(14, c.text, error), c.ret);
        EXPECT_EQ(error, c.error);
        EXPECT_EQ(take_notes(), c.notes);
    }
}

TEST_F(Subdev, WakesADeviceUntilItsCommandsHaveCome) {
    constexpr char API[] = "rori.device.cache.dp.publish";
    add_device("d1");
    go_online();
    ASSERT_EQ(rori_iot_subdev_hb_init([](std::string_view) {}, 1000), 0);
    const auto wakes = [] {
        EXPECT_EQ(rori_iot_fresh_dev_hb("d1") + rori_iot_subdev_cache_dp_publish("d1"), 0);
        return take_notes("wakeup") == TEXTS{"wakeup d1 10"};
    };
    EXPECT_FALSE(wakes());
    EXPECT_EQ(deliver(102, R"({"data":{"cacheDevs":[1,"nobody","d1"]}})"), 0);
    cloud_answer(API, {"true"});  // a result means that it has failed
    EXPECT_TRUE(wakes());
    cloud_answer(API, {});
    EXPECT_TRUE(wakes());
    EXPECT_FALSE(wakes());
    const std::string body = R"({"gwId":"gw1","devId":"d1"})";
    EXPECT_THAT(take_requests(API), ElementsAre(body, body));
}

TEST_F(Subdev, FetchesMissingVirtualIdsWhenAsked) {
    constexpr char API[] = "rori.device.sub.info.fetch";
    for (const char* id : {"d1", "d2"}) add_device(id);
    add_device("d3", "s1", [](DEV_IF_S& dev) { dev.v_id = "v3"; });
    cloud_answer(API, {R"({"nobody":{"devId":"v0"},"d1":{"devId":"v1"},"d2":{"devId":2}})"});
    go_online();
    EXPECT_THAT(take_requests(API), IsEmpty());

    gw_subdev_set_sync_virtID_flag();
    EXPECT_EQ(subdev_query_cloud_active(), 0);
    EXPECT_THAT(take_requests(API), ElementsAre(R"({"nodeId":"d2,d1"})"));
    EXPECT_EQ(stored_records().at("d1").v_id, "v1");
    EXPECT_EQ(stored_records().at("d2").v_id, "");
}
