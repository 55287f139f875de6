#include "panel_scenes/scene_switch.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include "components/panel_scenes/scene_world.h"
#include "eventually.h"
#include "one_life.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

using testing::ElementsAre;

std::string button(int number, const std::string& id) {
    return R"({"dpId":)" + std::to_string(100 + number) + R"(,"btnId":)" + std::to_string(number) +
           R"(,"ruleId":")" + id + R"(","ruleName":"Name"})";
}

void bind_buttons(const std::string& device, const std::string& list) {
    std::unique_lock lock(world().mtx);
    world().buttons[device] = list;
    lock.unlock();
    EXPECT_EQ(
        world_message(
            903, R"({"type":"update","data":{"type":"screen_linkage_rule_bind","body":{"devId":")" +
                     device + "\"}}}"),
        0);
}

// What was told until now: a change of another switch goes the same way behind it.
TEXTS told() {
    static int round = 0;
    // Of no earlier life, whose mark the start tells again.
    const std::string rule = std::to_string(getpid()) + 'r' + std::to_string(++round);
    bind_buttons("mark", '[' + button(1, rule) + ']');
    TEXTS all;
    EXPECT_TRUE(eventually([&] {
        for (const std::string& event : take(world().events)) all.push_back(event);
        return !all.empty() && all.back().ends_with('=' + rule);
    }));
    std::erase_if(all, [](const std::string& event) { return event.starts_with("mark"); });
    return all;
}

int count(const std::string& device) {
    std::vector<SCENE_SWITCH_RULE_S> rules;
    const int ret = rori_scene_switch_mgr_get_rule_list_by_devid(device, rules);
    return ret != 0 ? ret : int(rules.size());
}

void start(const TempDir& dir) {
    world().shown = {{"sw", "cjkg"}, {"mark", "cjkg"}, {"lamp", "dj"}};
    world_start(dir.path());
}

TEST(SceneSwitch, TellsWhatEachListChanges) {
    const std::string one = button(1, "a"), two = button(2, "b"), three = button(3, "c");
    const struct {
        std::string list;
        TEXTS told;
        int count;
    } steps[] = {
        {'[' + one + ',' + two + ']', {"sw 1:scene_1=a 1:scene_2=b"}, 2},
        {'[' + one + ',' + two + ']', {}, 2},
        {"", {}, 2},
        {"{}", {}, 2},
        {'[' + one + ',' + two + ',' + three + ']', {"sw 1:scene_3=c 0:scene_2=b 0:scene_1=a"}, 3},
        {'[' + one + ",7," + button(2, "new") + ',' + button(3, std::string(21, 'c')) + ']',
         {"sw 3:scene_2=new 0:scene_1=a"},
         2},
        {'[' + one + ']', {"sw 0:scene_1=a"}, 1},
        {"[]", {"sw"}, -6},
    };
    const TempDir dir;
    start(dir);
    for (const auto& step : steps) {
        SCOPED_TRACE(step.list);
        bind_buttons("sw", step.list);
        EXPECT_EQ(told(), step.told);
        EXPECT_EQ(count("sw"), step.count);
    }
    EXPECT_EQ(world_record("scene_switch_mgr", "sw"), "none");

    take(world().requests);
    bind_buttons("lamp", '[' + one + ']');
    rori_ctrl_publish_dev_change(TY_CTRL_DEV_DEL, "sw");
    told();
    EXPECT_THAT(take(world().requests), ElementsAre(R"(query {"devId":"mark"})"));
}

TEST(SceneSwitch, KeepsItsRulesUntilItLeavesTheHome) {
    const TempDir dir;
    one_life([&] {
        start(dir);
        std::unique_lock lock(world().mtx);
        world().buttons["sw"] = '[' + button(2, "night") + ']';
        lock.unlock();
        rori_ctrl_publish_dev_change(TY_CTRL_DEV_ADD, "sw");
        told();
        rcd_entry_kv_write("scene_switch_mgr", "cut", "[{");
        rcd_db_save_all();
    });
    one_life([&] {
        start(dir);
        SCENE_SWITCH_RULE_S found;
        EXPECT_EQ(rori_scene_switch_mgr_get_rule_data_by_std_dp_code("sw", "scene_1", found), -6);
        EXPECT_EQ(rori_scene_switch_mgr_get_rule_data_by_std_dp_code("sw", "scene_2", found), 0);
        EXPECT_EQ(found, (SCENE_SWITCH_RULE_S{"scene_2", 102, 2, "night", "Name"}));
        told();

        std::unique_lock lock(world().mtx);
        world().shown.erase("sw");
        world().buttons.clear();
        lock.unlock();
        const TY_CTRL_SYNC_E finished = TY_CTRL_SYNC_FINISH;
        rori_ctrl_publish(TY_EVENT_CC_SYNC, &finished);
        EXPECT_TRUE(eventually([] { return count("sw") == -6; }));
        EXPECT_EQ(count("mark"), 1) << "its request has failed";
        EXPECT_THAT(told(), ElementsAre("sw"));
        EXPECT_EQ(world_record("scene_switch_mgr", "sw") + world_record("scene_switch_mgr", "cut"),
                  "nonenone");

        reset_tell(GW_RESET_DATA_FACTORY);
        EXPECT_EQ(count("mark"), -6) << "the next home begins in this process";
        reset_tell(GW_RESET_REMOTE_FACTORY);
        EXPECT_EQ(count("mark"), -23);
    });
    one_life([&] {
        start(dir);
        EXPECT_EQ(count("mark"), -6);
    });
}

}  // namespace
