#include <thread>

#include "components/subdev/subdev_world.h"
#include "gw_cntl/gw_event.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/subdev_generic.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(Subdev, MakesOneNodeForEachSoundId) {
    for (const std::string& id : TEXTS{"", "gw1", "GW1", std::string(26, 'a')})
        EXPECT_EQ(subdev_core_create_node({.id = id}), OPRT_INVALID_PARM) << id;

    const std::string id(25, 'a');
    ASSERT_EQ(subdev_core_create_node({.id = id, .pk = std::string(40, 'p'), .bind = true}), 0);
    EXPECT_EQ(subdev_core_create_node({.id = id}), OPRT_SUBDEV_EXISTS);
    EXPECT_EQ(rori_iot_get_dev_if(id)->pk, std::string(16, 'p'));
    EXPECT_FALSE(rori_iot_get_dev_if(id)->bind);
    EXPECT_EQ(stored_records().at(id), *rori_iot_get_dev_if(id));

    EXPECT_EQ(subdev_limit_set_max(0), 0);
    EXPECT_EQ(subdev_limit_set_max(1025), 0);
    EXPECT_EQ(subdev_limit_set_max(1), 1);
    EXPECT_EQ(subdev_core_create_node({.id = "d2"}), OPRT_SUBDEV_FULL);

    uint32_t bytes = 0;
    EXPECT_EQ(subdev_limit_set_max(2) + rcd_db_rawdata_max_get(SUBDEV_DB_DEVICES, bytes), 1);
    EXPECT_EQ(bytes, 200U * 1024) << "tables only grow";
    EXPECT_EQ(rcd_db_rawdata_max_get(SUBDEV_DB_SCHEMAS, bytes), 0);
    EXPECT_EQ(bytes, 1024U * 1024) << "each device may be of another product";
    EXPECT_EQ(subdev_limit_set_max(1024), 1);
    EXPECT_EQ(rcd_db_rawdata_max_get(SUBDEV_DB_DEVICES, bytes), 0);
    EXPECT_EQ(bytes, 1024U * 1024);
    EXPECT_EQ(gw_subdev_init(), OPRT_COM_ERROR);
}

TEST_F(Subdev, TheGatewaysOwnRecordFollowsItsActivation) {
    EXPECT_EQ(rori_iot_get_dev_if("")->id, "gw1");
    (void)gw_cntl_update([](GW_CNTL_S& gw) { return gw.gw_if.id = "gw2", 0; });
    EXPECT_EQ(rori_iot_get_dev_if("")->id, "gw2");
    EXPECT_TRUE(rori_iot_get_dev_if("gw2")->bind);
    EXPECT_EQ(rori_iot_get_dev_if("gw1"), nullptr);
}

TEST_F(Subdev, AChangeIsStoredBeforeItShows) {
    const SUBDEV_NODE_PTR node = add_device("d1");
    const DEV_IF_PTR before = node->dev_if();

    store_fault_set(1, STORE_FAULT_E::fail);
    EXPECT_EQ(subdev_core_sto_if_update(node, [](DEV_IF_S& dev) { dev.list_chk_skip = true; }), 0);
    EXPECT_EQ(subdev_link_update("d1", [](SUBDEV_LINK_S& link) { link.lqi = 200; }), 0);
    EXPECT_EQ(store_fault_count(), 0) << "neither is stored";
    EXPECT_EQ(gw_subdev_set_uddd("d1", 7), OPRT_RCD_WRITE_FAILED);
    EXPECT_EQ(node->dev_if()->uddd, 0U);

    EXPECT_EQ(gw_subdev_set_uddd_uddd2("d1", 7, 8), 0);
    EXPECT_EQ(
        subdev_core_sto_if_update("d1", [](DEV_IF_S& dev) { dev.id = "d2", dev.bind = false; }), 0);
    const DEV_IF_S stored = stored_records().at("d1");
    EXPECT_TRUE(stored.bind && stored.uddd == 7 && stored.uddd2 == 8);
    EXPECT_EQ(before->uddd, 0U);
    SUBDEV_LINK_S link;
    EXPECT_EQ(subdev_link_get("d1", link), 0);
    EXPECT_EQ(link.lqi, 200);

    ASSERT_EQ(ask_bind("d1", "plug"), 0);
    EXPECT_EQ(subdev_core_sto_if_update(node, [](DEV_IF_S& dev) { dev.uddd = 9; }), OPRT_NOT_FOUND);
    EXPECT_EQ(subdev_core_del_node(node), OPRT_NOT_FOUND);
    EXPECT_EQ(stored_records().at("d1").pk, "plug");

    store_fault_set(1, STORE_FAULT_E::fail);
    EXPECT_NE(gw_subdev_sto_clear(), 0);
}

TEST_F(Subdev, ASchemaGoesWithItsLastBoundDevice) {
    add_device("d1");
    add_device("d2");
    ASSERT_EQ(subdev_core_create_node({.id = "d3", .s_id = "s1"}), 0);
    EXPECT_EQ(subdev_core_del_node("d3"), 0);
    EXPECT_EQ(subdev_core_del_node("d1"), 0);
    EXPECT_TRUE(has_schema("s1"));
    EXPECT_EQ(subdev_core_del_node("d2"), 0);
    EXPECT_FALSE(has_schema("s1"));
    EXPECT_EQ(subdev_core_del_node("d4"), OPRT_NOT_FOUND);
    EXPECT_THAT(take_notes(),
                ElementsAre("dev.unbind d3", "dev.unbind d1", "dev.unbind d2", "dev.unbind d4"));
    EXPECT_EQ(rori_iot_get_subdev_sto_num(), 0);
}

TEST_F(Subdev, WalksGoNewestFirstAndSkipWhatHasGone) {
    for (const char* id : {"d1", "d2", "d3", "d4"}) add_device(id);
    ASSERT_EQ(ask_bind("waits"), 0);

    SUBDEV_ITER_S iter;
    EXPECT_EQ(rori_iot_dev_if_traversal(iter)->id, "d4");
    TEXTS seen;
    const auto visit = [&](const DEV_IF_S& dev) {
        seen.push_back(dev.id);
        if (dev.id == "d4") (void)(subdev_core_del_node("d4") + subdev_core_del_node("d3"));
        return dev.id == "d2" ? 5 : 0;
    };
    EXPECT_EQ(gw_subdev_dev_traversal_all(visit), 5);
    EXPECT_THAT(seen, ElementsAre("d4", "d2"));
    EXPECT_EQ(rori_iot_dev_if_traversal(iter)->id, "d2");
    EXPECT_EQ(rori_iot_dev_if_traversal(iter)->id, "d1");
    EXPECT_EQ(rori_iot_dev_if_traversal(iter), nullptr);
    EXPECT_EQ(rori_iot_dev_if_traversal(iter)->id, "d2") << "begins anew";

    int nodes = 0;
    EXPECT_EQ(ty_gw_subdev_traversal([&](const SUBDEV_NODE_PTR&) { return ++nodes, 0; }), 0);
    EXPECT_EQ(nodes, 3);
}

TEST_F(Subdev, AnExtensionCoversNodesFromBeforeItsRegistration) {
    constexpr uint8_t FREE_SLOT = SUBDEV_EXT_SLOTS - 1;
    SUBDEV_NODE_PTR node = add_device("d1");
    EXPECT_EQ(subdev_core_extend_data(node, FREE_SLOT), nullptr);
    const auto create = [](const DEV_IF_S& dev) { return std::make_shared<std::string>(dev.id); };
    ASSERT_EQ(subdev_core_reg_extend_data_func(FREE_SLOT, create), 0);

    const std::weak_ptr data = subdev_core_extend_data(node, FREE_SLOT);
    EXPECT_EQ(*std::static_pointer_cast<std::string>(data.lock()), "d1");
    EXPECT_EQ(subdev_core_extend_data(node, FREE_SLOT), data.lock());
    EXPECT_EQ(gw_subdev_unbind(std::exchange(node, nullptr)), 0);
    EXPECT_TRUE(data.expired());
}

TEST_F(Subdev, RadiosStillSeeTheDevicesOfAHomeThatIsLeft) {
    const SUBDEV_NODE_PTR node = add_device("d1");
    ASSERT_EQ(ask_bind("d2"), 0);
    ASSERT_EQ(subdev_sto_encrypt_write("d1", {1}), 0);
    TEXTS sent_away;
    const auto radio = [&](const uint32_t&) { return sent_away = ids_of(SUBDEV_BOUND), 0; };
    ASSERT_EQ(gw_event_subscribe(GW_EVT_RESET_STAT, "radio", radio, SUBSCRIBE_TYPE_EMERGENCY), 0);

    EXPECT_EQ(gw_subdev_sto_clear(), 0);
    EXPECT_EQ(gw_subdev_set_uddd("d1", 1), OPRT_NOT_FOUND);
    go_online();
    EXPECT_THAT(take_requests(API_BIND), IsEmpty());
    add_device("new");
    const uint32_t type = 4;
    EXPECT_EQ(gw_event_publish(GW_EVT_RESET_STAT, type), 0);

    EXPECT_THAT(sent_away, ElementsAre("d1", "new"));
    EXPECT_EQ(rori_iot_get_subdev_num(), 1);
    EXPECT_EQ(rori_iot_get_subdev_sto_num(), 1);
    EXPECT_TRUE(has_schema("s1")) << "the new device's";
    EXPECT_THAT(take_notes("del"), IsEmpty());
    SUBDEV_ENCRYPT_KEY key;
    EXPECT_EQ(subdev_sto_encrypt_read("d1", key), OPRT_NOT_FOUND);
}

TEST_F(Subdev, MemoryAndStoreAgreeAfterChangesFromManyThreads) {
    const auto id_of = [](int i) { return "d" + std::to_string(i % 3); };
    const auto bind = [](const std::string& id) {
        (void)ask_bind(id);
        (void)gw_bind_device_with_schema(subdev_core_find_node(id), ONE_DP,
                                         [](DEV_IF_S& dev) { dev.s_id = "s1"; });
    };
    std::atomic<bool> done = false;
    std::jthread reader([&] {
        for (int i = 0; !done; ++i) {
            (void)subdev_link_update(id_of(i), [](SUBDEV_LINK_S& link) { ++link.lqi; });
            (void)get_dev_cntl(id_of(i));
            for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(SUBDEV_BOUND))
                EXPECT_TRUE(node->dev_if()->bind && node->dev_cntl());
            std::this_thread::yield();
        }
    });
    {
        std::vector<std::jthread> writers;
        for (int t = 0; t < 3; ++t)
            writers.emplace_back([&, t] {
                for (int i = 0; i < 20; ++i) {
                    bind(id_of(i));
                    (void)gw_subdev_set_uddd(id_of(i + t), i);
                    if (i % 4 == t) (void)gw_subdev_unbind(id_of(i + 1));
                }
            });
    }
    done = true;

    const auto stored = stored_records();
    EXPECT_EQ(int(stored.size()), rori_iot_get_subdev_num());
    for (const auto& [id, dev] : stored) EXPECT_EQ(dev, *rori_iot_get_dev_if(id));
    EXPECT_EQ(has_schema("s1"), !ids_of(SUBDEV_BOUND).empty());
}
