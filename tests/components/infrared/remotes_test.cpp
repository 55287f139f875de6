// Remotes in the real mirror and store: their libraries, and what a key sends. The test
// plays the cloud.
#include <gmock/gmock.h>

#include <filesystem>
#include <mutex>
#include <ranges>

#include "eventually.h"
#include "infrared/ctrl_ir.h"
#include "infrared/ctrl_ir_air.h"
#include "infrared/ir_compile.h"
#include "infrared/ir_control_dp.h"
#include "one_life.h"
#include "panel_services/broadcast_proxy.h"
#include "panel_svc/rori_base_event.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/cloud/request.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/mirror/store.h"
#include "svc_ctrl_center/traffic/local.h"
#include "svc_devos/rori_devos_reset.h"
#include "temp_dir.h"
#include "test_clock.h"
#include "tests/mutator.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using TEXT = std::string_view;
using TEXTS = std::vector<std::string>;

const std::string HEAD = "020ED800000000000500140014003C00961130";
const std::string LEARNED = "BaAP0Af0AeADAQHcBYADATB1";
constexpr char LAST[] = "last";  // its download follows those before

// Never destroyed: the download's thread outlives the test.
struct WORLD_S {
    std::mutex mtx;
    std::map<std::string, std::string> libraries;  // by language
    int time = 1;
    int lasts = 0;
    std::function<void()> meanwhile;
    TEXTS reports, events;
}& world = *new WORLD_S;

std::string key(const std::string& name, int id, const std::string& code,
                const std::string& more = R"("weatherStudy":0)") {
    return R"({"key":")" + name + R"(","keyId":)" + std::to_string(id) + R"(,"compressPulse":")" +
           code + "\"," + more + '}';
}
std::string learned(const std::string& name, int id, const std::string& code = LEARNED) {
    return key(name, id, code, R"("weatherStudy":1)");
}
std::string named(const std::string& name, int id, const std::string& shown) {
    return key(name, id, "01@", R"("weatherStudy":0,"keyName":")" + shown + '"');
}

std::string library(const TEXTS& keys, const std::string& members = R"("issueType":4)") {
    std::string list;
    for (const std::string& one : keys) list += (list.empty() ? "" : ",") + one;
    return R"({"head":")" + HEAD + "\"," + members + R"(,"keyCodeList":[)" + list + "]}";
}

void add_remote(const std::string& id, const std::string& category) {
    ctrl_dev_put(id, "air", [&](RORI_DEV_DATA_S& dev) {
        dev.dev_if.node_id = "blaster-v-" + id;
        dev.communicate = "gw";
        dev.show_stat = TY_CTRL_SHOW_SHOWN;
        dev.ir_ctrl = {.is_ir = true, .category = category};
    });
}

void boot(const TempDir& dir) {
    clock_stop();
    ASSERT_EQ(rori_base_event_init() | rcd_db_init(dir.path()) | rori_ctrl_storage_init(), 0);
    add_remote("tv", "ir_tv");
    rori_base_event_subscribe(TY_EVENT_CC_IR_CODE_GET, "test", [](void* data) {
        const auto& [id, is_changed, has_shortcut] = *static_cast<TY_CTRL_DPS_CHANGE_S*>(data);
        const std::lock_guard lock(world.mtx);
        world.events.push_back(id + (is_changed ? " changed" : "") +
                               (has_shortcut ? " shortcut" : ""));
        return 0;
    });
    ASSERT_EQ(rori_ctrl_ir_init(dir.path()), 0);
}

// Gives the events that it has caused.
TEXTS download(const std::string& id, const std::string& text, int time = INT32_MAX) {
    std::unique_lock lock(world.mtx);
    world.libraries["zh"] = text;
    world.time = time;
    const int lasts = world.lasts;
    lock.unlock();
    EXPECT_EQ(rori_ir_center_lib_download(id) | rori_ir_center_lib_download(LAST), 0);
    EXPECT_TRUE(eventually([&] {
        const std::lock_guard again(world.mtx);
        return world.lasts > lasts;
    }));
    lock.lock();
    return std::exchange(world.events, {});
}

std::string names_of(const std::string& id) {
    std::vector<RORI_DP_NAME_S> names;
    if (const int ret = rori_get_dev_dp_name_list(id, names)) return std::to_string(ret);
    std::string text;
    for (const auto& [code, name] : names) text += code + '=' + name + ';';
    return text;
}

class Remotes : public testing::Test {
protected:
    void SetUp() override { boot(dir_); }
    void TearDown() override { EXPECT_EQ(rcd_db_save_all(), 0); }

    static std::string dps_of(const TEXTS& keys, bool by_name = false) {
        JSON_PTR dps;
        const int ret = rori_ir_center_compile_code_dp("tv", "blaster", keys, by_name, dps);
        if (ret != 0) return std::to_string(ret);
        return cJSON_HasObjectItem(dps.get(), "201") ? json_string(dps.get(), "201")
                                                     : json_text(dps);
    }

    TempDir dir_;
};

// --- libraries

TEST_F(Remotes, OnlyAWholeNewerLibraryReplacesTheOld) {
    const std::string first =
        library({named("on", 1, "on_off"), key("x_y", 7, "01@"), learned("a_b", 45)},
                R"("latestUpdateTime":50)");
    EXPECT_THAT(download("tv", first), ElementsAre("tv shortcut"));
    const std::string names = "power=on off;x_y=x y;a_b=a_b;";
    EXPECT_EQ(names_of("tv"), names);
    EXPECT_EQ(rori_ctrl_center_get_dev("tv")->dps.at(0).prop_tp, TY_CTRL_PROP_NO_VALUE);

    const std::string second = library({named("up", 50, "Up")});
    EXPECT_THAT(download("tv", second, 50), ElementsAre());
    for (const std::string& bad : {std::string(), std::string(R"({"keyCodeList":{}})"),
                                   library({named("up", 50, "Up"), R"({"key":"x","keyId":2})"})})
        EXPECT_THAT(download("tv", bad), ElementsAre()) << bad;
    EXPECT_EQ(names_of("tv"), names);
    EXPECT_THAT(download("tv", second, 51), ElementsAre("tv"));
    EXPECT_EQ(names_of("tv"), "volume_up=Up;");
    EXPECT_EQ(rori_ir_center_lib_download("../x"), OPRT_INVALID_PARM);
}

TEST_F(Remotes, ALibraryThatCouldNotBeFetchedComesLater) {
    EXPECT_THAT(download("tv", ""), ElementsAre());
    {
        const std::lock_guard lock(world.mtx);
        world.libraries["zh"] = library({named("a", 7, "A")});
    }
    clock_pass(120'000);
    EXPECT_TRUE(eventually([] { return rori_ir_center_lib_exist("tv") == 1; }));
}

TEST_F(Remotes, NamesOfASecondLanguageFindTheirKeys) {
    download("tv", library({named("a", 7, "A")}));
    ASSERT_EQ(rori_ir_center_set_language("en"), 0);
    EXPECT_EQ(names_of("tv") + dps_of({"a"}), "-6-6");
    ASSERT_EQ(rori_ir_center_set_languages(TEXTS{"zh", "en"}), 0);
    {
        const std::lock_guard lock(world.mtx);
        world.libraries["en"] = library({named("b", 8, "Bee"), named("a", 7, "Ay")});
    }
    download("tv", library({named("a", 7, "A"), named("b", 8, "B"), named("c", 9, "C")}));
    EXPECT_EQ(names_of("tv"), "a=Ay;b=Bee;c=c;");
}

TEST_F(Remotes, OneWithPlainKeysStopsBeingAnAirConditioner) {
    add_remote("air", "kt");
    EXPECT_THAT(
        download("air", library({named("p", 1, "P"), named("t", 3, "T")}, R"("singleAir":1)")),
        ElementsAre("air changed shortcut"));
    EXPECT_EQ(names_of("air"), "power=P;temperature_up=T;");
}

TEST_F(Remotes, ALibraryGoesWithItsRemoteAlsoWhileItComes) {
    const std::string text = library({named("a", 7, "A")});
    download("tv", text);
    ASSERT_EQ(rori_ctrl_hide_dev("tv"), 0);
    rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_DEVICES);
    EXPECT_FALSE(rori_ir_center_lib_exist("tv"));

    const std::function<void()> ends[] = {[] { rori_ir_center_del_code_lib("tv"); },
                                          [] { reset_tell(GW_RESET_LOCAL_FACTORY); }};
    for (const auto& end : ends) {
        download("tv", text);
        {
            const std::lock_guard lock(world.mtx);
            world.meanwhile = [end] {
                end();
                rori_ir_center_lib_download(LAST);  // the reset has dropped it
            };
        }
        EXPECT_THAT(download("tv", text), ElementsAre());
        bool is_stored = true;
        EXPECT_EQ(rcd_db_is_exist("ir_tv", is_stored), 0);
        EXPECT_FALSE(is_stored || rori_ir_center_lib_exist("tv"));
    }
}

TEST(RemotesStore, LoadsItsOwnDatabasesAndTheFilesThatWereLeftForIt) {
    const TempDir dir;
    one_life([&] {
        boot(dir);
        download("tv", library({named("on", 1, "On"), learned("mine", 9)}));
        const std::string other = library({named("a", 7, "A")});
        ASSERT_EQ(rcd_db_create("vir_x", 4096) | rcd_entry_kv_write("vir_x", "x", other), 0);
        ASSERT_EQ(rcd_db_create("ir_bad", 4096) | rcd_entry_kv_write("ir_bad", "bad", "{"), 0);
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    std::filesystem::create_directory(dir / "ir_code");
    put_file(dir / "ir_code/fan", library({key("a", 7, "01@")}));
    put_file(dir / "ir_code/junk", "junk");
    for (int start = 0; start < 2; start++)
        one_life([&] {
            boot(dir);
            EXPECT_EQ(names_of("tv"), "power=On;mine=mine;");
            EXPECT_TRUE(rori_ir_center_get_key_code("fan", "a"));
            EXPECT_FALSE(rori_ir_center_lib_exist("x") || rori_ir_center_lib_exist("bad"));
        });
    EXPECT_FALSE(std::filesystem::exists(dir / "ir_code/fan"));
    EXPECT_TRUE(std::filesystem::exists(dir / "ir_code/junk"));
}

// --- what a key sends

TEST_F(Remotes, SpeakTheDialectOfTheirBlaster) {
    const std::string head = R"("3":")" + HEAD + '"';
    const struct {
        int type;
        TEXTS keys;
        std::string dps;
    } cases[] = {
        {1,
         {"c", "t"},
         R"({"1":"study_key","10":300,"13":3,)" + head + R"(,"7":"q80=","4":"01@:01#"})"},
        {2,
         {"a", "t", "c", "t"},
         R"({"1":"send_ir","10":300,"13":0,)" + head +
             R"(,"4":"01%","5":"01@","7":"q80=","6":"01#"})"},
        {2, {"a", "a", "a", "a", "a", "c", "c"}, "-2"},
        {3,
         {"t", "c"},
         R"({"control":"send_ir","type":0,"delay":300,"head":")" + HEAD +
             R"(","key1":"001@","key2":"1aBcD+Q=="})"},
        {4,
         {"a"},
         R"({"control":"send_ir","ver":"3","key_num":1,"delay":300,"devid":"blaster","v_devid":"tv","head":")" +
             HEAD + R"(","key1":{"key_id":7,"data":"01%","data_type":0,"relearn":false}})"},
        {4, {"a", "none"}, "-6"},
        {9, {"a"}, "{}"},
    };
    for (const auto& c : cases) {
        download("tv",
                 library({key("a", 7, "01%"), key("t", 8, "01@:01#"), learned("c", 9, "aBcD+Q==")},
                         R"("issueType":)" + std::to_string(c.type)));
        EXPECT_EQ(dps_of(c.keys), c.dps);
    }
}

TEST_F(Remotes, TheirCommandsGiveTheKeysBackAtTheOtherEnd) {
    std::vector<TY_IR_SEND_KEY_S> codes;
    std::vector<TY_IR_TIMECODE_S> pulses;
    rori_ir_control_sever_init(
        {.send_cb = [&](auto keys, const auto&) { codes.assign(keys.begin(), keys.end()); }});
    rori_ir_timecode_sever_init(
        {.send_cb = [&](auto keys) { pulses.assign(keys.begin(), keys.end()); }});
    for (const char* type : {R"("issueType":3)", R"("issueType":4)"}) {
        download("tv", library({key("a", 7, "02%$"), learned("c", 9, "KCOUEQ==")}, type));
        rori_ir_control_dp_hook(
            201, JSON_PTR(cJSON_CreateString(dps_of({"a", "c"}, true).c_str())).get());
    }
    EXPECT_THAT(pulses,
                ElementsAre(TY_IR_TIMECODE_S{{3947, 1578}, 2}, TY_IR_TIMECODE_S{{9000, 4500}}));
    ASSERT_EQ(codes.size(), 2u);
    EXPECT_EQ(codes[0].key + codes[0].head + codes[0].key_code, 'a' + HEAD + "02%$");
    EXPECT_THAT(codes[1].code, ElementsAre(0x28, 0x23, 0x94, 0x11));
}

TEST_F(Remotes, PulsesEndWithAMarkAndNoEmptyCodeIsSent) {
    std::vector<std::vector<uint32_t>> sent;
    rori_ir_center_raw_code_register(
        [&](const auto& code, uint32_t) { sent.push_back(code.codelist); });
    download("tv", library({key("t", 8, "02%$:01@"), learned("c", 9), learned("cut", 10, "BaAP")}));
    EXPECT_EQ(rori_ir_center_compile_code("tv", TEXTS{"t", "t", "c", "cut", "t"}), -1);
    EXPECT_THAT(sent, ElementsAre(ElementsAre(3947, 1578, 3947, 1578, 10), ElementsAre(526),
                                  testing::SizeIs(15)));
}

// --- air conditioners

class AirConditioner : public Remotes {
protected:
    void SetUp() override {
        Remotes::SetUp();
        const JSON_PTR schema(cJSON_Parse(R"([
            {"id":101,"mode":"rw","type":"obj","property":{"type":"bool"}},
            {"id":102,"mode":"rw","type":"obj","property":{"type":"enum","range":["0","1"]}},
            {"id":103,"mode":"rw","type":"obj","property":{"type":"value","min":16,"max":30,"scale":0}},
            {"id":104,"mode":"rw","type":"obj","property":{"type":"enum","range":["0","1"]}},
            {"id":105,"mode":"rw","type":"obj","property":{"type":"bool"}}])"));
        ASSERT_EQ(__parse_single_schema("air", schema.get()), 0);
        add_remote("air", "kt");
        rori_ctrl_dev_update("air", [](RORI_DEV_DATA_S& dev) {
            dev.dp = {{101, PROP_BOOL, true, "", true},
                      {102, PROP_ENUM, std::string("0"), "", true},
                      {103, PROP_VALUE, 22, "", true},
                      {104, PROP_ENUM, std::string("1"), "", true},
                      {105, PROP_BOOL, false}};
        });
        TEXTS keys;
        for (const char* name : {"power_on", "power_off", "M0_T22_S1", "M0_T24_S1", "M0_T22_S2",
                                 "M1_T22_S1", "M1_S1_T26"})
            keys.push_back(key(name, 0, "01@"));
        ASSERT_THAT(download("air", library(keys, R"("sendTwoTimes":true)")),
                    ElementsAre("air shortcut"));
    }

    static TEXTS set(const TY_CTRL_STD_DP_S& dp) {
        std::string command;
        TEXTS keys;
        const int ret =
            rori_ctrl_ir_dp_composition("air", "gw", "blaster-v-air", {&dp, 1}, command, keys);
        if (ret != 0) return {std::to_string(ret)};
        EXPECT_THAT(command, HasSubstr(R"({"cid":"blaster","dps":{"201":)"));
        EXPECT_THAT(command, HasSubstr(R"({\"key\":\")" + keys.back()));
        EXPECT_EQ(rori_ctrl_post_ir_com_air_custom_dp("air", "gw", dp, keys), 0);
        return keys;
    }
};

TEST_F(AirConditioner, ASecondCommandBuildsOnTheFirstBeforeTheMirrorHasIt) {
    EXPECT_THAT(set({"mode", PROP_ENUM, std::string("hot")}), ElementsAre("M1_T22_S1"));
    EXPECT_THAT(set({"temp_set", PROP_VALUE, 24}), ElementsAre("M1_S1_T26"));
    EXPECT_THAT(set({"switch", PROP_BOOL, false}), ElementsAre("power_off"));
    EXPECT_EQ(
        world.reports.back(),
        R"({"dps":{"101":false,"102":"1","103":26,"104":"1","105":false},"cid":"blaster-v-air"})");
    clock_pass(2000);
    EXPECT_THAT(set({"switch", PROP_BOOL, true}), ElementsAre("power_on", "M0_T22_S1"));

    for (const TY_CTRL_STD_DP_S& bad : {TY_CTRL_STD_DP_S{"mode", PROP_ENUM, std::string("warm")},
                                        {"fan_speed_enum", PROP_VALUE, 1},
                                        {"light", PROP_BOOL, true}})
        EXPECT_THAT(set(bad), ElementsAre("-2")) << bad.std_code;
}

TEST_F(AirConditioner, TellsOnlyWhatItsKeysSayWhileNothingElseIsKnown) {
    rori_ctrl_dev_update("air", [](RORI_DEV_DATA_S& dev) {
        for (TY_CTRL_DEV_DP_S& dp : dev.dp) dp.valid = false;
    });
    const TEXTS keys = set({"mode", PROP_ENUM, std::string("hot")});
    ASSERT_THAT(keys, ElementsAre("M1_T22_S1"));
    EXPECT_EQ(world.reports.back(),
              R"({"dps":{"102":"1","103":22,"104":"1"},"cid":"blaster-v-air"})");
}

TEST_F(AirConditioner, IsShownInStandardTerms) {
    const auto dps = rori_ctrl_center_get_dev("air").value().dps;
    ASSERT_EQ(dps.size(), 4u);
    EXPECT_EQ(dps[1].value, TY_CTRL_DP_VALUE("cold"));
    EXPECT_EQ(dps[2].prop.range.max, 30);
    EXPECT_THAT(dps[3].prop.pp_enum, ElementsAre("auto", "low", "middle", "high"));

    const TY_CTRL_CUSTOM_DP_S own[] = {{7}, {102, PROP_ENUM, "7"}, {104, PROP_ENUM, "3"}};
    std::vector<TY_CTRL_STD_DP_S> standard;
    ASSERT_EQ(rori_ctrl_get_std_dps_form_custom(own, standard), 0);
    EXPECT_THAT(standard, ElementsAre(TY_CTRL_STD_DP_S{"mode", PROP_ENUM, ""},
                                      TY_CTRL_STD_DP_S{"fan_speed_enum", PROP_ENUM, "high"}));
    TY_CTRL_AIR_RULE_S rule;
    ASSERT_EQ(rori_ctrl_ir_air_get_rule("cold", "air", rule), 0);
    EXPECT_EQ(rule, (TY_CTRL_AIR_RULE_S{22, 24, true, true, false}));
}

TEST_F(AirConditioner, ItsLibraryAndOthersSurviveSpoiltInput) {
    rori_ir_center_raw_code_register([](const auto&, uint32_t) {});
    const TEXTS keys = {
        key("power_on", 1, "02%$:01@", R"("weatherStudy":0,"sendNum":2,"frequency":38000)"),
        named("M0_T22_S1", 2, "Cold"), learned("M1_S1_T26", 3)};
    const TY_CTRL_STD_DP_S commands[] = {{"switch", PROP_BOOL, true},
                                         {"mode", PROP_ENUM, std::string("hot")},
                                         {"temp_set", PROP_VALUE, 24}};
    const auto is_taken = [&](Mutator& mutate) {
        const std::string id = mutate.one_in(2) ? "tv" : "air";
        add_remote("air", "kt");
        (void)rori_ir_center_del_code_lib(id);  // the last one may have been refused
        download(id, mutate.json(library(keys, R"("singleAir":0,"codeDataType":0,"issueType":)" +
                                                   std::to_string(1 + mutate.below(4)))));
        std::vector<TY_IR_KEY_INFO_S> found;
        if (rori_ir_center_get_lib_key_info(id, found) != 0) return false;
        JSON_PTR dps;
        for (const auto& one : found | std::views::take(4)) {
            (void)rori_ir_center_compile_code(id, TEXTS{one.name});
            (void)rori_ir_center_compile_code_dp(id, "blaster", TEXTS{one.name}, true, dps);
        }
        TEXTS chosen;
        TY_CTRL_AIR_RULE_S rule;
        (void)rori_ctrl_ir_air_get_keys(id, mutate.pick(commands), chosen);
        (void)rori_ctrl_ir_air_get_rule("cold", id, rule);
        return rori_ctrl_center_get_dev(id).has_value();
    };
    fuzz(is_taken, 60);
}

}  // namespace

int rori_ctrl_http_post(TEXT api, TEXT, TEXT, TEXT body, TEXT, JSON_PTR* result) {
    const JSON_PTR asked(cJSON_Parse(std::string(body).c_str()));
    const bool asks_time = api.ends_with("update.time");
    std::unique_lock lock(world.mtx);
    if (json_string(asked.get(), "devId") == LAST) return world.lasts += !asks_time, -1;
    const std::string answer =
        asks_time ? std::to_string(world.time) : world.libraries[json_string(asked.get(), "lang")];
    const auto meanwhile = asks_time ? nullptr : std::exchange(world.meanwhile, nullptr);
    lock.unlock();
    if (meanwhile) meanwhile();
    result->reset(cJSON_Parse(answer.c_str()));
    return *result ? 0 : -1;
}

int rori_ctrl_local_post_mq(TEXT, TEXT data, bool) {
    return world.reports.emplace_back(data), 0;
}

int rori_ctrl_ir_click_broadcast(TEXT, TEXT) {
    return 0;
}
