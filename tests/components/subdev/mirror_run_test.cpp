// Mirroring with the real engine and the real groups; the test plays the devices.
#include "subdev/mirror/mirror_run.h"
#include "smart_frame/sf_init.h"

#include <deque>
#include <mutex>
#include <random>

#include "components/subdev/subdev_world.h"
#include "group_scene/group_scene.h"
#include "group_scene/group_scene_cmd.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_report.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/mirror/mirror_rule.h"
#include "subdev/mirror/mirror_table.h"
#include "subdev/subdev_worker.h"
#include "test_clock.h"
#include "tests/eventually.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

enum : uint8_t { SWITCH = 1, LEVEL, TEXT, MODE, BITS, RAW, SWITCH_2, BUTTON, LIST };

const std::string LONG_NAME(70, 'n');
const std::string SCHEMA =
    R"([{"id":1,"mode":"rw","property":{"type":"bool"}},)"
    R"({"id":2,"mode":"rw","property":{"type":"value","min":-1000,"max":1000,"scale":0}},)"
    R"({"id":3,"mode":"rw","property":{"type":"string","maxlen":50}},)"
    R"({"id":4,"mode":"rw","property":{"type":"enum","range":["low","mid",")" +
    LONG_NAME +
    R"("]}},)"
    R"({"id":5,"mode":"rw","property":{"type":"bitmap","maxlen":32}},)"
    R"({"id":6,"mode":"rw","type":"raw"},)"
    R"({"id":7,"mode":"rw","property":{"type":"bool"}},)"
    R"({"id":8,"mode":"rw","trigger":"direct","property":{"type":"bool"}},)"
    R"({"id":9,"mode":"rw","property":{"type":"array","maxSize":4,"elementTypeSpec":{"type":"bool"}}}])";

const TEXTS GROUP_5 = {"c", "d"}, GROUP_6 = {"a", "b"};

std::string base64(const std::string& hex) {
    return uni_base64_encode(uni_ascs_to_hex(hex));
}

class Mirror : public Subdev {
protected:
    void SetUp() override {
        Subdev::SetUp();
        ASSERT_EQ(rori_dp_codec_init(), 0);
        ASSERT_EQ(sf_init(), 0);
        (void)gw_cntl_update([](GW_CNTL_S& gw) { return gw.cbs.raw_cmd_cb = [](auto&) {}, 0; });
        ASSERT_EQ(group_scene_cmd_init(), 0);
        ASSERT_EQ(subdev_base_reg_sf_cbs({send, sf_reg_subdev_ops}), 0);
        for (const char* id : {"a", "b", "c", "d"}) {
            ASSERT_EQ(subdev_core_create_node({.id = id, .tp = DEV_TYPE_ZIGBEE, .s_id = "s"}), 0);
            ASSERT_EQ(gw_bind_device_with_schema(subdev_core_find_node(id), SCHEMA), 0);
        }
        for (const std::string& id : GROUP_5) ASSERT_EQ(group_add_store("5", false, id), 0);
        for (const std::string& id : GROUP_6) ASSERT_EQ(group_add_store("6", false, id), 0);
    }

    static int send(DP_CMD_TYPE_E from, JSON_PTR cmd) {
        EXPECT_EQ(from, DP_CMD_AUTOMATION);
        note("cmd " + json_text(cmd));
        return send_gw_dev_cmd(from, std::move(cmd));
    }

    static void couple(const std::string& from, const std::string& to, DP_SYNC_PAIR_S pair) {
        const JSON_PTR rule(cJSON_Parse(mirror_rule_print({from, {{to, {pair}}}}).c_str()));
        ASSERT_EQ(gw_dp_sync_transfer_rule_add(from, rule.get()), 0);
    }
    static void uncouple() {
        for (const char* id : {"a", "b", "c", "d"}) gw_dp_sync_transfer_rule_del(id, nullptr);
    }

    static void report(const std::string& id, const OBJ_DP_S& dp, uint8_t form = 0) {
        (void)ty_dp_report({.dev_id = id, .dps = &dp, .cnt = 1, .form = form});
    }
    static void report_raw(const std::string& id, const std::string& hex) {
        const std::vector<uint8_t> raw = uni_ascs_to_hex(hex);
        (void)dev_report_dp_raw_sync(id, RAW, raw, 1, false);
    }
    static void command_group(const std::string& group, const std::string& dps) {
        const std::string cmd =
            R"({"cid":"c","ctype":2,"mbid":")" + group + R"(","dps":)" + dps + '}';
        ASSERT_EQ(send_gw_dev_cmd(DP_CMD_MQ, JSON_PTR(cJSON_Parse(cmd.c_str()))), 0);
    }

    // What the mirror has sent since the last call.
    static TEXTS commands() {
        EXPECT_EQ(sf_subdev_cmd_flush(), 0);
        return take_notes("cmd");
    }
    static std::string to(const std::string& id, const std::string& dp) {
        return R"(cmd {"cid":")" + id + R"(","dps":{)" + dp + "}}";
    }
};

TEST_F(Mirror, CopiesEachKindOfValue) {
    const auto raw = [](const char* hex) { return R"("6":")" + base64(hex) + '"'; };
    const struct {
        OBJ_DP_S value;
        uint8_t to;
        std::string sent;  // empty: nothing
    } cases[] = {
        {dp_make(SWITCH, PROP_BOOL, 1), SWITCH_2, R"("7":true)"},
        {dp_make(LEVEL, PROP_VALUE, -7), LEVEL, R"("2":-7)"},
        {dp_make_text(TEXT, R"(","1":true,"x":")"), TEXT, R"("3":"\",\"1\":true,\"x\":\"")"},
        {dp_make(MODE, PROP_ENUM, 2), MODE, R"("4":")" + LONG_NAME + '"'},
        {dp_make(BITS, PROP_BITMAP, 9), BITS, R"("5":9)"},
        {dp_make(SWITCH_2, PROP_BOOL, 1), RAW, R"("6":"AQcAAAEB")"},
        {dp_make(LEVEL, PROP_VALUE, 258), RAW, raw("010201000400000102")},
        {dp_make_text(TEXT, "hi"), RAW, raw("01030200026869")},
        {dp_make(MODE, PROP_ENUM, 1), RAW, raw("01040300046d696400")},
        {dp_make(BITS, PROP_BITMAP, 3), RAW, raw("010504000400000003")},
        {dp_make(SWITCH, PROP_BOOL, 0), LEVEL, ""},
        {dp_make(SWITCH, PROP_BOOL, 1), LIST, ""},
        {dp_make(SWITCH, PROP_BOOL, 0), 99, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.sent);
        uncouple();
        couple("a", "b", {c.value.dpid, 98});  // a follower that fails holds up no other
        couple("a", "b", {c.value.dpid, c.to});
        report("a", c.value);
        EXPECT_EQ(commands(), c.sent.empty() ? TEXTS() : TEXTS{to("b", c.sent)});
    }
}

TEST_F(Mirror, UnpacksRawValues) {
    const struct {
        const char* raw;
        TEXTS sent;
    } cases[] = {
        {"01"
         "0100000102"
         "02010004ffffffff",
         {R"("1":true)", R"("2":-1)"}},
        {"01"
         "040300046d696400"
         "030200026869",
         {R"("3":"hi")", R"("4":"mid")"}},
        {"01"
         "06050002aabb",
         {R"("6":")" + base64("01aabb") + '"'}},
        {"00"
         "0100000101",
         {}},
        {"01"
         "0101000400000001"
         "0600000101",
         {}},  // other kinds
        {"01"
         "020100020007"
         "01000000"
         "0100000101",
         {R"("1":true)"}},  // two are too short
        {"01"
         "0100000101"
         "020100ff00000007",
         {R"("1":true)"}},  // cut off
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.raw);
        uncouple();
        for (const uint8_t dpid : {SWITCH, LEVEL, TEXT, MODE, RAW}) couple("a", "b", {RAW, dpid});
        report_raw("a", c.raw);
        TEXTS wanted;
        for (const std::string& dp : c.sent) wanted.push_back(to("b", dp));
        EXPECT_EQ(commands(), wanted);
    }
}

TEST_F(Mirror, OnlyChangesGoOn) {
    constexpr uint8_t PLAIN = 0, QUERY = 1, SYNC = 2;
    for (const uint8_t dpid : {SWITCH, LEVEL, BUTTON}) couple("a", "gid_5", {dpid, dpid, 0});
    const struct {
        const char* what;
        OBJ_DP_S value;
        uint8_t form;
        bool goes_on;
    } steps[] = {
        {"first", dp_make(SWITCH, PROP_BOOL, 1), PLAIN, true},
        {"repeated", dp_make(SWITCH, PROP_BOOL, 1), PLAIN, false},
        {"asked for", dp_make(SWITCH, PROP_BOOL, 1), QUERY, false},
        {"found changed", dp_make(SWITCH, PROP_BOOL, 0), SYNC, true},
        {"first, asked for", dp_make(LEVEL, PROP_VALUE, 5), QUERY, false},
        {"as it was found", dp_make(LEVEL, PROP_VALUE, 5), PLAIN, false},
        {"out of range", dp_make(LEVEL, PROP_VALUE, 1001), PLAIN, false},
        {"of another type", dp_make(LEVEL, PROP_BITMAP, 6), PLAIN, false},
        {"a button", dp_make(BUTTON, PROP_BOOL, 1), PLAIN, true},
        {"the button again", dp_make(BUTTON, PROP_BOOL, 1), PLAIN, true},
        {"the button, asked for", dp_make(BUTTON, PROP_BOOL, 1), SYNC, false},
    };
    for (const auto& step : steps) {
        report("a", step.value, step.form);
        EXPECT_EQ(commands().size(), size_t(step.goes_on)) << step.what;
    }

    const OBJ_DP_S outdated = dp_make(LEVEL, PROP_VALUE, 9);
    (void)ty_dp_report({.dev_id = "a", .dps = &outdated, .cnt = 1, .form = QUERY},
                       {.force = true, .only_unknown = true});
    (void)dev_report_dp_json_sync("a", {&outdated, 1}, 1, false);
    EXPECT_THAT(commands(), IsEmpty());
}

TEST_F(Mirror, APairWorksInItsDirections) {
    for (const uint8_t type : {0, 1, 2, 7}) {
        SCOPED_TRACE(int(type));
        uncouple();
        couple("a", "b", {BUTTON, SWITCH_2, type});
        report("b", dp_make(SWITCH_2, PROP_BOOL, 0), 1);
        report("a", dp_make(BUTTON, PROP_BOOL, 1));
        EXPECT_EQ(commands(), type == 1 ? TEXTS() : TEXTS{to("b", R"("7":true)")});
        report("b", dp_make(SWITCH_2, PROP_BOOL, 1));
        EXPECT_THAT(commands(), IsEmpty()) << "an echo, or a value that it has";
        clock_pass(5000);  // sooner, the engine would take it for a command that failed
        report("b", dp_make(SWITCH_2, PROP_BOOL, 0));
        EXPECT_EQ(commands(), type == 0 ? TEXTS() : TEXTS{to("a", R"("8":false)")});
        report("a", dp_make(BUTTON, PROP_BOOL, 0));
        EXPECT_THAT(commands(), IsEmpty());
        clock_pass(5000);
    }
}

TEST_F(Mirror, AGroupFollowsAndIsFollowed) {
    couple("a", "gid_005", {SWITCH, SWITCH_2});
    couple("a", "gid_5", {TEXT, RAW});
    std::vector<DP_SYNC_DEST_S> list;
    ASSERT_EQ(gw_dp_sync_transfer_target_get("a", SWITCH, list), 0);
    EXPECT_THAT(list, ElementsAre(testing::FieldsAre(5, ElementsAre(SWITCH_2), "c")));
    EXPECT_EQ(gw_dp_sync_transfer_target_get("a", LEVEL, list), OPRT_COM_ERROR);

    report("a", dp_make(SWITCH, PROP_BOOL, 1));
    EXPECT_THAT(commands(),
                ElementsAre(R"(cmd {"cid":"c","dps":{"7":true},"ctype":2,"mbid":"5"})"));
    command_group("05", R"({"7":false})");
    EXPECT_THAT(commands(), ElementsAre(to("a", R"("1":false)")));

    std::string raw =
        "01"
        "030200026869"
        "090500f5";
    raw.resize(2 * 256, '0');
    command_group("5", R"({"6":")" + base64(raw) + "\"}");
    EXPECT_THAT(commands(), ElementsAre(to("a", R"("3":"hi")")));
}

// Devices that take a command after a while, and report what they then have.
class Echoes : public Mirror {
protected:
    void SetUp() override {
        Mirror::SetUp();
        (void)gw_cntl_update([this](GW_CNTL_S& gw) {
            gw.cbs.obj_cmd_cb = [this](const SF_OBJ_CMD_S& cmd) { hear(cmd); };
            return 0;
        });
    }

    void hear(const SF_OBJ_CMD_S& cmd) {
        const std::lock_guard lock(mtx_);
        const bool to_group = !cmd.mb_id.empty();
        for (const std::string& id :
             to_group ? cmd.mb_id == "5" ? GROUP_5 : GROUP_6 : TEXTS{cmd.cid})
            on_air_.push_back({id, dp_number(cmd.dps.at(0)), to_group, plat_now_ms() + LATE_MS});
    }

    void set(const std::string& id, int value) {
        has_[id] = value;
        report(id, dp_make(dpid_, dpid_ == LEVEL ? PROP_VALUE : PROP_BOOL, value));
    }

    // Whether nothing is on the air any more.
    bool step() {
        for (int i = 0; i < 2; ++i) EXPECT_EQ(sf_subdev_cmd_flush(), 0);  // a group's sets off more
        clock_pass(100);
        std::unique_lock lock(mtx_);
        const bool silent = on_air_.empty() && ways_.empty();
        while (!on_air_.empty() && on_air_.front().due_ms <= plat_now_ms()) {
            const FRAME_S frame = on_air_.front();
            on_air_.pop_front();
            lock.unlock();
            const int rounding = dpid_ != LEVEL ? 1 : frame.id == "a" ? 3 : 4;
            const int value = frame.value / rounding * rounding;
            if (moves_)
                ways_[frame.id] = {value, 4};
            else if (!frame.to_group || has_[frame.id] != value)
                set(frame.id, value);
            lock.lock();
        }
        lock.unlock();
        move();
        return silent;
    }

    // Each number is told twice: unasked, and in answer to a read.
    void move() {
        for (auto& [id, way] : ways_) {
            set(id, has_[id] + (way.goal - has_[id]) / way.steps--);
            report(id, dp_make(dpid_, PROP_VALUE, has_[id]), 1);
        }
        std::erase_if(ways_, [](const auto& way) { return way.second.steps == 0; });
    }

    // And every echo is forgotten.
    bool comes_to_rest() {
        for (int quiet = 0, steps = 0; steps < 400; ++steps) {
            quiet = step() ? quiet + 1 : 0;
            if (quiet == 5) return true;
            if (quiet < 2) continue;
            clock_pass(10'000);
            wait_behind(subdev_base_post);  // what follows a device that has come to rest
        }
        return false;
    }

    uint8_t dpid_ = SWITCH;
    std::map<std::string, int> has_;
    struct WAY_S {
        int goal, steps;
    };
    bool moves_ = false;
    std::map<std::string, WAY_S> ways_;

private:
    static constexpr int64_t LATE_MS = 300;
    struct FRAME_S {
        std::string id;
        int value;
        bool to_group;
        int64_t due_ms;
    };
    std::mutex mtx_;  // guards the next
    std::deque<FRAME_S> on_air_;
};

TEST_F(Echoes, EveryHomeComesToRestWithTheLastValue) {
    const struct {
        const char* what;
        std::vector<std::pair<std::string, std::string>> couples;
        TEXTS follow;
    } homes[] = {
        {"pair", {{"a", "b"}}, {"a", "b"}},
        {"star", {{"b", "a"}, {"b", "c"}, {"b", "d"}}, {"a", "b", "c", "d"}},
        {"ring", {{"a", "b"}, {"b", "c"}, {"c", "a"}}, {"a", "b", "c"}},
        {"group", {{"a", "gid_5"}}, {"a", "c", "d"}},
        {"its own group", {{"a", "gid_6"}}, {"a", "b"}},
    };
    std::mt19937 random(7);
    for (const auto& home : homes) {
        SCOPED_TRACE(home.what);
        uncouple();
        for (const std::string& id : home.follow) set(id, 0);
        for (const auto& [from, to] : home.couples) couple(from, to, {SWITCH, SWITCH});

        for (const int value : {1, 0, 1}) {
            if (has_["a"] == value) set("a", !value);  // two quick presses
            step();
            set("a", value);
            ASSERT_TRUE(comes_to_rest());
            for (const std::string& id : home.follow) EXPECT_EQ(has_[id], value) << id;

            set("a", !value);
            set("a", value);
            ASSERT_TRUE(comes_to_rest());
            for (const std::string& id : home.follow) EXPECT_EQ(has_[id], value) << id;
        }
        for (int press = 0; press < 40; ++press) {
            const std::string& id = home.follow[random() % home.follow.size()];
            set(id, !has_[id]);
            for (unsigned wait = random() % 3; wait > 0; --wait) step();
        }
        ASSERT_TRUE(comes_to_rest());
    }
}

TEST_F(Echoes, DimmersThatRoundDoNotDimEachOther) {
    dpid_ = LEVEL;
    couple("a", "b", {LEVEL, LEVEL});
    set("a", 999);
    set("a", 903);
    ASSERT_TRUE(comes_to_rest());
    EXPECT_EQ(has_, (std::map<std::string, int>{{"a", 903}, {"b", 900}}));
}

TEST_F(Echoes, WhoeverMovesIsFollowedWhenItHasArrived) {
    dpid_ = LEVEL;
    moves_ = true;
    has_ = {{"b", 1000}, {"c", 1000}, {"d", 1000}};
    couple("b", "c", {LEVEL, LEVEL});
    couple("c", "d", {LEVEL, LEVEL});
    set("b", 300);
    ASSERT_TRUE(comes_to_rest());
    EXPECT_THAT(commands(), ElementsAre(to("c", R"("2":300)"), to("d", R"("2":300)")));
    ways_["b"] = {0, 4};
    ASSERT_TRUE(comes_to_rest());
    EXPECT_EQ(has_, (std::map<std::string, int>{{"b", 0}, {"c", 0}, {"d", 0}}));

    // The one in the middle rounds, and so stops short of what it got.
    uncouple();
    couple("b", "a", {LEVEL, LEVEL});
    couple("a", "d", {LEVEL, LEVEL});
    set("b", 400);
    ASSERT_TRUE(comes_to_rest());
    EXPECT_EQ(has_, (std::map<std::string, int>{{"a", 399}, {"b", 400}, {"c", 0}, {"d", 396}}));
}

}  // namespace
