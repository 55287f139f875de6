#include "smart_frame/dp_model.h"

#include <gtest/gtest.h>

#include "gw_cntl/gw_cntl.h"
#include "smart_frame/dp_value.h"

namespace {

// `count` bool DPs with the ids from 1 on.
std::string bools(int count) {
    std::string text = "[";
    for (int id = 1; id <= count; ++id) {
        if (id > 1) text += ',';
        text += R"({"mode":"rw","property":{"type":"bool"},"id":)";
        text += std::to_string(id);
        text += '}';
    }
    text += ']';
    return text;
}

TEST(DpModel, ReadsTheSchema) {
    constexpr char SCHEMA[] = R"([
        {"id":"12","mode":"ro","trigger":"direct","stat":"total","route":2,
         "property":{"type":"value","min":-5,"max":40,"scale":1}},
        {"id":7,"mode":"wr","type":"obj","passive":true,"stat":"avg","route":3,
         "property":{"type":"enum","range":["}a{","b\""]}},
        {"id":9,"mode":"xyz","trigger":"pulse","type":"raw"},
        {"id":7,"mode":"rw","property":{"type":"string","maxlen":255}}])";
    std::shared_ptr<DEV_CNTL_S> dev;
    ASSERT_EQ(gw_create_dev_cntl("a4c1380000000001", SCHEMA, dev), 0);
    ASSERT_EQ(dev->dps.size(), 4u);
    EXPECT_TRUE(dev->schema->passive);

    const DP_CNTL_S* temp = dev->find(12);
    ASSERT_NE(temp, nullptr);
    EXPECT_EQ(temp->dp_desc.mode, DP_MODE_RO);
    EXPECT_EQ(temp->dp_desc.trigger, DP_TRIG_DIRECT);
    EXPECT_EQ(temp->dp_desc.stat, 2);
    EXPECT_EQ(temp->dp_desc.route, 2);
    EXPECT_EQ(temp->schema->min, -5);
    EXPECT_EQ(temp->schema->max, 40);
    EXPECT_EQ(temp->schema->scale, 1);

    const DP_CNTL_S* mode = dev->find(7);  // the first with this id
    ASSERT_NE(mode, nullptr);
    EXPECT_EQ(mode->dp_desc.prop_tp, PROP_ENUM);
    EXPECT_EQ(mode->dp_desc.mode, DP_MODE_WR);
    EXPECT_EQ(mode->dp_desc.stat, 1);
    EXPECT_EQ(mode->dp_desc.route, 0);
    EXPECT_EQ(mode->schema->names, (std::vector<std::string>{"}a{", "b\""}));

    EXPECT_EQ(dev->find(9)->dp_desc.type, T_RAW);
    EXPECT_EQ(dev->find(9)->dp_desc.mode, DP_MODE_WR);
    EXPECT_EQ(dev->find(1), nullptr);
}

TEST(DpModel, AcceptsOnlySoundSchemas) {
    const std::string long_name(5000, 'n');
    const struct {
        std::string schema;
        int ret;
    } cases[] = {
        {"", 0},
        {"[]", 0},
        {bools(254), 0},
        {bools(255), DP_TOO_MANY},
        {R"([{"id":1,"mode":"rw","property":{"type":"enum","range":[")" + long_name + R"("]}}])",
         0},
        {"{}", OPRT_BAD_JSON},
        {"[1]", OPRT_BAD_JSON},
        {R"([{"id":1,)", OPRT_BAD_JSON},
        {R"([{"mode":"rw"}])", DP_NO_KEY},
        {R"([{"id":1}])", DP_NO_KEY},
        {R"([{"id":1,"mode":"rw"}])", DP_NO_KEY},
        {R"([{"id":1,"mode":"rw","property":{}}])", DP_NO_KEY},
        {R"([{"id":1,"mode":"rw","property":{"type":"date"}}])", DP_BAD_PROPERTY},
        {R"([{"id":1,"mode":"rw","property":{"type":"value","max":3}}])", DP_NO_KEY},
        {R"([{"id":1,"mode":"rw","property":{"type":"string"}}])", DP_NO_KEY},
        {R"([{"id":1,"mode":"rw","property":{"type":"enum","range":[]}}])", DP_NO_KEY},
        {R"([{"id":1,"mode":"rw","property":{"type":"enum","range":["a",2]}}])", DP_NO_KEY},
        {R"([{"id":1,"mode":"rw","property":{"type":"array","maxSize":1}}])", OPRT_NOT_SUPPORTED},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.schema.substr(0, 80));
        std::shared_ptr<DEV_CNTL_S> dev;
        EXPECT_EQ(gw_create_dev_cntl("dev", c.schema, dev), c.ret);
        EXPECT_EQ(dev != nullptr, c.ret == 0);
    }
}

// A new lamp must not start with its neighbour's state.
TEST(DpModel, CopiesTheSchemaOnly) {
    std::shared_ptr<DEV_CNTL_S> src, copy;
    ASSERT_EQ(gw_create_dev_cntl("src", bools(2), src), 0);
    DP_CNTL_S& dp = *src->find(2);
    dp_value_store({.dpid = 2, .type = PROP_BOOL, .value = {.dp_bool = 1}}, dp.prop);
    dp.pv_stat = PV_CONFIRMED;
    dp.short_rule.count = 9;
    dp.state = LAST_CMD_E::repeated;
    src->reliable_pending = true;

    ASSERT_EQ(gw_dup_dev_cntl(src, copy), 0);
    src.reset();
    const DP_CNTL_S& fresh = *copy->find(2);
    EXPECT_EQ(copy->id, "");
    EXPECT_FALSE(copy->reliable_pending || fresh.state != LAST_CMD_E::none);
    EXPECT_EQ(fresh.pv_stat, PV_NONE);
    EXPECT_EQ(fresh.prop.prop_bool.value, 0);
    EXPECT_EQ(fresh.short_rule.count, 0u);
    EXPECT_EQ(fresh.short_rule.limit, 200u);
    EXPECT_EQ(fresh.schema->desc.id, 2);
    EXPECT_EQ(gw_dup_dev_cntl(nullptr, copy), OPRT_INVALID_PARM);
}

TEST(DpModel, FindsDevicesById) {
    std::shared_ptr<DEV_CNTL_S> gw, lamp;
    ASSERT_EQ(gw_create_dev_cntl("gw1", bools(1), gw), 0);
    ASSERT_EQ(gw_create_dev_cntl("lamp", bools(3), lamp), 0);
    const auto load = [&](GW_CNTL_S& cntl) {
        cntl.gw_if.id = "gw1";
        cntl.dev_cntl = gw;
        return 0;
    };
    ASSERT_EQ(gw_cntl_update(load), 0);
    EXPECT_EQ(get_dev_cntl("gw1"), nullptr) << "not loaded yet";
    const auto ready = [](GW_CNTL_S& cntl) {
        cntl.is_init = true;
        return 0;
    };
    ASSERT_EQ(gw_cntl_update(ready), 0);

    EXPECT_EQ(get_dev_cntl(""), gw);
    EXPECT_EQ(get_dev_cntl("gw1"), gw);
    EXPECT_EQ(get_dev_cntl("lamp"), nullptr);
    gw_cntl_set_subdev_adapter_cb(
        [&](std::string_view id) { return id == "lamp" ? lamp : nullptr; });
    EXPECT_EQ(get_dev_cntl("lamp"), lamp);
    EXPECT_EQ(get_dev_cntl("LAMP"), nullptr);
    EXPECT_EQ(get_dev_dp_cntl("", 2), nullptr);
    EXPECT_EQ(sf_find_dp_cntl("", 1), nullptr);

    OBJ_DP_S value;
    EXPECT_EQ(get_dev_dp_value("lamp", 3, value), OPRT_NOT_FOUND) << "no value yet";
    const auto dp = sf_find_dp_cntl("lamp", 3);
    ASSERT_EQ(dp.get(), lamp->find(3));
    dp->prop.prop_bool.value = 1;
    dp->pv_stat = PV_LOCAL;
    ASSERT_EQ(get_dev_dp_value("lamp", 3, value), 0);
    EXPECT_EQ(value.dpid, 3);
    EXPECT_EQ(value.value.dp_bool, 1);

    lamp.reset();  // removed while somebody still looks at its DP
    EXPECT_EQ(dp->dp_desc.id, 3);
}

}  // namespace
