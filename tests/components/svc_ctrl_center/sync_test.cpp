// What the mirror fetches, keeps on disk, and does at the cloud's notices.
#include "svc_ctrl_center/cloud/sync.h"

#include <thread>

#include "components/svc_ctrl_center/mirror_fixture.h"
#include "one_life.h"
#include "runtime/event_bus.h"
#include "svc_ctrl_center/cloud/ability.h"
#include "svc_ctrl_center/cloud/topics.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/device_record.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/mirror/store.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

using testing::IsSupersetOf;
using FirstSync = NewMirror;
using Sync = SyncedMirror;
using Notices = SyncedMirror;

// Compared with EXPECT_EQ in most places, so the order counts as well. The gateway is not among
// the shown.
const LINES ALL_SHOWN = {"LAMP", "PAIR", "WIFI"};

// Reads the store and not the mirror's memory. A failed read gives "none", so a test can compare
// for absence as it does for a text.
std::string stored(const std::string& id) {
    std::string text;
    return ctrl_store_read(TY_CTRL_DEV_FILE_NAME, id, text) == 0 ? text : "none";
}

// Moves a stopped clock until the event has come.
bool pass_until(const std::string& event, int64_t step_ms) {
    // The event may stand anywhere in a batch, so others can come along with it. A larger step_ms
    // reaches a distant timer in fewer turns, but passes it by more.
    return clock_pass_until([&] { return std::ranges::count(settled_events(), event) > 0; },
                            step_ms);
}

// Follows one lamp behind a gateway from the cloud's answers to the disk, the getters, the topics
// and at last a command.
TEST_F(FirstSync, TurnsTheCloudsTextsIntoRecordListsAndCommand) {
    const std::string gw = "gw0123456789abcdef01";
    const std::string lamp = "dv0123456789abcdef01";
    // The gateway names itself as its communication node. The lamp names the gateway and adds a
    // nodeId, and from this follow is_sub, the single topic and the cid that are expected below.
    played_answer(
        "home.device.all",
        R"([{"devId":"gw0123456789abcdef01","name":"Gateway","productId":"gateway",)"
        R"("localKey":"LocalKey01234567","gatewayVerCAD":"1.0.5","cloudOnline":true,"communication":)"
        R"({"communicationNode":"gw0123456789abcdef01","communicationModes":[{"type":1,"pv":"2.3"}]},)"
        R"("dataPointInfo":{"dps":{},"dpName":{}}},)"
        R"({"devId":"dv0123456789abcdef01","name":"Desk","productId":"homelight0000001",)"
        R"("cloudOnline":true,"deviceTopo":{"nodeId":"a001000000000001"},"communication":)"
        R"({"communicationNode":"gw0123456789abcdef01","communicationModes":[]},)"
        R"("dataPointInfo":{"dps":{"1":false},"dpName":{"1":"Top"}}}])");
    played_answer("prod.standard.config.list",
                  list_json({product_json("homelight0000001", "dj", {{"switch_led", 1}}, {})}));
    // The schema comes as an object keyed by product id, unlike the lists of the other answers
    // here.
    played_answer(
        "product.schema.config",
        R"({"homelight0000001":[{"id":1,"mode":"rw","type":"obj","property":{"type":"bool"}}]})");
    played_answer("device.all", shown_json({lamp}));
    played_answer(
        "room.device.all",
        R"([{"id":1,"name":"Study","devIds":["dv0123456789abcdef01"],"groupIds":["10010"]}])");
    ASSERT_TRUE(played_sync());

    // The whole text is compared, so the order of the members and the blank before the last brace
    // count too. What the cloud left out is null, zero or false, and the DP names are JSON kept as
    // a string within the JSON.
    EXPECT_EQ(
        stored(lamp),
        R"({"id":"dv0123456789abcdef01","name":"Desk","mac":null,"node_id":"a001000000000001",)"
        R"("pid":"homelight0000001","icon_path":null,"communicate":"gw0123456789abcdef01",)"
        R"("p2p_type":0,"local_key":null,"pv":null,"is_sub":true,"sc_cnt":0,"dp_num":1,)"
        R"("dp_names_v1":"{\"1\":\"Top\"}","show_stat":1,"is_ir":false,"ir_got_code":false,)"
        R"("has_shortcut":false,"ir_category":null,"seq":0,"type":0,"mb_id":null,)"
        R"("group_type":0,"is_sigmesh_normal_group":false })");
    const RORI_DEV_BRIEF_INFO_S brief = rori_get_dev_brief_info(lamp).value();
    EXPECT_EQ(std::tie(brief.name, brief.category, brief.online, brief.flags),
              std::tuple("Desk", "dj", true, RORI_DEV_FLAG_STD_DPS));
    // The room has one device and one group: dev_ids lists the lamp alone, while the number counts
    // both and is 2.
    EXPECT_THAT(rori_get_room_info(1).value().dev_ids, ElementsAre(lamp));
    EXPECT_EQ(rori_get_room_dev_num(1), 2u);
    std::vector<RORI_DP_NAME_S> names;
    EXPECT_EQ(rori_get_dev_dp_name_list(lamp, names), 0);
    // The cloud names DP 1 by its id. The list gives the standard code instead, which the
    // product's answer ties to that id.
    EXPECT_THAT(names, ElementsAre(RORI_DP_NAME_S{"switch_led", "Top"}));
    EXPECT_THAT(played_topics(), ElementsAre("smart/mb/in/" + gw));
    // switch_led becomes DP 1 again on its way out, and the command goes to the gateway with the
    // lamp's nodeId as cid.
    EXPECT_EQ(switch_to(lamp, "switch_led", true), 0);
    EXPECT_THAT(played_sends(),
                ElementsAre("mqtt " + gw + R"( {"dps":{"1":true},"cid":"a001000000000001"})"));
}

TEST_F(FirstSync, WaitsForTheHomeAndIsForcedOnce) {
    // With the clock stopped, only clock_pass and pass_until move time, so the waits can be
    // checked to the second.
    clock_stop();
    ASSERT_EQ(ability_rule_category_add("cjkg,kg"), 0);
    ASSERT_EQ(rori_ctrl_center_set_dev_ability({.shortcut = 1, .universal_switch = 1}), 0);
    played_connect(true);
    // Connected but not active, the mirror must do no more in these 19 seconds than report its
    // abilities.
    clock_pass(19'000);
    ASSERT_TRUE(eventually([] { return played_log().find("is not active") != std::string::npos; }));
    EXPECT_THAT(settled_events(), IsEmpty());
    EXPECT_THAT(played_requests(), ElementsAre("device.ability.report"));
    // The member "value" is itself JSON in a string, so it takes a second parse.
    const JSON_PTR value =
        ctrl_parse(json_string(ctrl_parse(played_body("device.ability.report")).get(), "value"));
    // The added "cjkg" stands at the end of the list. "kg" was added after it but does not follow
    // it there, as the list already begins with it.
    EXPECT_THAT(
        json_string(value.get(), "device_list_show_rules"),
        testing::MatchesRegex(R"(\{"supportQuickSwitch":false,"supportDpType":"standard",)"
                              R"("supportCategoryList":\["kg",.*"kj","cjkg"\],)"
                              R"("supportIrList":\["air",.*"supportUniversalSwitch":false\})"));

    ASSERT_TRUE(pass_until("cc_sync 2", 500));  // the cloud has never said that it is ready
    EXPECT_THAT(played_requests(), Contains("standard.config.all"));
    EXPECT_EQ(shown_ids(), ALL_SHOWN);
    // LAMP and PAIR are not watched on the LAN, only the gateway they speak through and WIFI.
    EXPECT_THAT(played.lan_watched, ElementsAre("GW", "WIFI"));

    // The second connection leads to a plain sync: the exact list of requests no longer has
    // standard.config.all.
    played_connect(true);
    ASSERT_TRUE(pass_until("cc_sync 2", 100));
    EXPECT_THAT(played_requests(),
                ElementsAre("room.device.all", "home.device.all", "device.hide.all", "device.all",
                            "linux.get.mesh.data.list"));
}

// The first run and three more after growing waits make the four. The product's answer changes
// meanwhile, which shows that each run fetches it although the devices fail.
TEST_F(Sync, TriesFourTimesAndStaysForced) {
    clock_stop();
    // played_answer returns the answer it replaces, and the end of the test puts this one back.
    const std::string devices = played_answer("home.device.all", "");
    const std::vector<ITEM_JSON_S> dimmer = {{"switch_led", 1}, {"other", 2}};
    played_answer("standard.config.all",
                  list_json({product_json("light", "tgkg", dimmer, dimmer)}));
    ASSERT_EQ(rori_ctrl_center_force_sync(), 0);
    LINES events;
    // Each poll gives only a batch, so the batches are gathered; otherwise events that came before
    // the final "cc_sync 3" would be lost to the check below.
    const auto has_failed = [&] {
        for (const std::string& event : settled_events()) events.push_back(event);
        return !events.empty() && events.back() == "cc_sync 3";
    };
    ASSERT_TRUE(clock_pass_until(has_failed, 5));
    EXPECT_THAT(events, Contains("cc_dps_update LAMP true true"));  // no later run finds it
    // Within one run the unanswered request is sent three times before the run counts as failed.
    EXPECT_THAT(played_requests(), Contains("home.device.all").Times(3));

    // Each wait is checked from both sides. For 60, nothing may come in 59 seconds, and the next
    // 61 seconds must bring the failed run.
    for (const int64_t wait_s : {60, 240, 600}) {
        SCOPED_TRACE(wait_s);
        clock_pass(wait_s * 1000 - 1000);
        EXPECT_THAT(settled_events(), IsEmpty());
        clock_pass(61'000);
        events.clear();
        ASSERT_TRUE(eventually(has_failed));
        // A forced run is known by standard.config.all, which a plain one leaves out.
        EXPECT_THAT(played_requests(), IsSupersetOf({"standard.config.all", "device.all"}));
    }
    // After the fourth failure the mirror gives up: an hour brings no further run.
    clock_pass(3'600'000);
    EXPECT_THAT(settled_events(), IsEmpty());

    // A refusal is an answer, so unlike silence it is not asked again within the run, and the
    // count is one instead of three.
    played_answer("home.device.all", "refused");
    played_connect(true);
    ASSERT_TRUE(pass_until("cc_sync 3", 100));
    EXPECT_THAT(played_requests(), Contains("home.device.all").Times(1));
    // No new connection follows, so the success must come from a run that the refused one left
    // planned.
    played_answer("home.device.all", devices);
    EXPECT_TRUE(pass_until("cc_sync 2", 10'000));
}

// Each of the six requests gets five spoilt answers in turn, and the earlier picture must outlast
// all 30 syncs.
TEST_F(Sync, LosesNothingToASpoiltAnswer) {
    for (const char* api : {"room.device.all", "standard.config.all", "product.schema.config",
                            "rori.device.linux.product.get", "home.device.all", "device.all"}) {
        // The names ending in ".all" are answered with a list and the rest with an object, so each
        // also gets the other, wrong container as a well-formed but useless answer.
        const bool is_object = !std::string_view(api).ends_with(".all");
        for (const char* spoilt : {"", "null", "true", R"("text")", is_object ? "[]" : "{}"}) {
            SCOPED_TRACE(std::string(api) + ": " + spoilt);
            const std::string sound = played_answer(api, spoilt);
            ASSERT_EQ(rori_ctrl_force_sync_all_info(1, 3), 0);
            // A failure of the schemas alone ends no sync.
            const char* end =
                api == std::string("product.schema.config") ? "cc_sync 2" : "cc_sync 3";
            ASSERT_TRUE(eventually([&] { return std::ranges::count(settled_events(), end) > 0; }));
            // Put back before the checks, so that the next case spoils one answer only.
            played_answer(api, sound);

            // These getters draw on different answers: devices, products, the shown list and
            // rooms. A part that was emptied by its spoilt answer would show here.
            std::vector<RORI_SHORTCUT_INFO_S> shortcuts;
            EXPECT_EQ(rori_get_shortcut_switch_list(shortcuts), 0);
            EXPECT_EQ(shortcuts.size(), 2u);
            EXPECT_EQ(shown_ids(), ALL_SHOWN);
            EXPECT_EQ(rori_get_room_dev_num(1), 3u);
            EXPECT_TRUE(rori_ctrl_center_get_dev_custom("WIFI"));
        }
    }
}

TEST_F(Sync, SkipsBadDevicesAndDropsThoseThatAreGone) {
    // 62 letters and one character of three bytes in UTF-8 make 65 bytes. The cut must take that
    // character away whole, so 62 bytes are left and not a broken piece of it.
    const std::string long_name = std::string(62, 'x') + "灯";
    // Only GW and LAMP may remain. Between them stand a bare number, an empty id, an id of 26
    // characters, a key longer than 16 and a dataPointInfo that is a list. PAIR and WIFI are
    // absent, so they must go.
    played_answer("home.device.all",
                  list_json({device_json("GW", "gateway"), "7", device_json("", "light"),
                             device_json(std::string(26, 'i'), "light"),
                             device_json("KEY", "light", "", "{}",
                                         R"("localKey":"LocalKey01234567 and more")"),
                             device_json("BARE", "light", "", "{}", R"("dataPointInfo":[])"),
                             device_json("LAMP", "light", "n1", R"({"1":"on","300":true})",
                                         R"("name":)" + json_quoted(long_name))}));
    // The room with the id "x" is skipped without harm to room 2 beside it. Room 1 is no longer
    // listed and has to disappear.
    played_answer("room.device.all", R"([{"id":"x"},{"id":2,"name":")" + long_name + "\"}]");
    ASSERT_TRUE(played_sync());
    EXPECT_EQ(rori_ctrl_get_devs().size(), 2u);
    EXPECT_THAT(played_events(), Contains("dev_name_update LAMP " + std::string(62, 'x')));
    // LAMP itself is kept in spite of its bad DPs: the text "on" doesn't switch DP 1 on, and the
    // unknown DP 300 is passed over.
    EXPECT_EQ(value_of("LAMP", 1), OFF);
    // A device that is gone must leave the disk too, or the next start would bring it back.
    EXPECT_EQ(stored("WIFI"), "none");
    EXPECT_THAT(played_topics(), ElementsAre("smart/mb/in/GW"));
    EXPECT_FALSE(rori_get_room_info(1));

    ASSERT_EQ(played_notice(38, "room", R"({"source":"UPD","id":"2"})"), 0);
    EXPECT_THAT(settled_events(), ElementsAre("all_info_sync 1"));  // its cut name is no change
}

TEST_F(Sync, ShowsAllAlsoWhenIrCodesFail) {
    // The sync counts as failed because of the download, yet all that the other answers brought
    // must be in place.
    played.ir_download_ret = -7;
    const auto item = [](const std::string& id, const std::string& name) {
        return R"({"resourceType":0,"irCategoryName":")" + name +
               R"(","deviceDisplayShowDetail":{"devId":")" + id + "\"}}";
    };
    played_answer("device.all",
                  list_json({item("LAMP", "tv"), item("PAIR", "air"), item("WIFI", "air")}));
    played_answer("rori.device.infrared.abl.batch.get", R"([{"devId":"WIFI","singleAir":true}])");
    EXPECT_FALSE(played_sync());
    // The reverse of the order in the device.all answer above.
    EXPECT_THAT(shown_ids(), ElementsAre("WIFI", "PAIR", "LAMP"));
    // Only the two "air" devices are asked about, in one request. LAMP is a "tv" and stays out of
    // it.
    EXPECT_EQ(played_body("rori.device.infrared.abl.batch.get"), R"({"devIds":"PAIR,WIFI"})");
    // 0x68 is 0x28 with the bit 0x40 added, so LAMP has all of PAIR's flags and one more.
    EXPECT_EQ(rori_get_dev_brief_info("LAMP")->flags, 0x68u);
    EXPECT_EQ(rori_get_dev_brief_info("PAIR")->flags, 0x28u);
    EXPECT_THAT(stored("WIFI"), HasSubstr(R"("ir_category":"ir_air")"));
}

TEST_F(Sync, KeepsWhatMessagesSaidWhileItsAnswerWasUnderWay) {
    // The answer is held back once its request is under way, so all that is told from here to the
    // release is newer than the answer.
    played_hold("home.device.all");
    ASSERT_EQ(rori_ctrl_sync_all_info(1, 0), 0);
    ASSERT_TRUE(played_is_held());
    played_answer("device.get", device_json("NEW", "light", "n3", R"({"1":true})"));
    played_answer("device.all", shown_json({"NEW", "WIFI", "PAIR", "LAMP"}));
    // The gateway speaks for LAMP here: n1 is LAMP's node.
    played_from("GW", 4, R"({"cid":"n1","dps":{"1":true}})");
    played_from("GW", 34, R"({"devId":"LAMP","customName":"New"})");
    played_from("WIFI", 1, R"({"devId":"WIFI","online":false})");
    EXPECT_EQ(played_notice(2, "dev", R"({"source":"ADD","id":"NEW","pid":"light"})"), 0);
    EXPECT_EQ(played_notice(2, "dev", R"({"source":"DEL","id":"PAIR"})"), 0);
    played_settle_frames();
    // The held sync doesn't delay a report: its event is out before the answer is in.
    EXPECT_THAT(played_events(), Contains("dp- LAMP switch_led=true"));

    played_release();
    played_settle();
    // The older answer must not undo the newer messages. The value, name and online state stay as
    // told, the deleted PAIR doesn't return, and NEW is kept although it was added after the
    // request.
    EXPECT_EQ(value_of("LAMP", 1), ON);
    EXPECT_EQ(rori_get_dev_brief_info("LAMP")->name, "New");
    EXPECT_FALSE(rori_ctrl_get_dev_online_stat("WIFI"));
    EXPECT_THAT(shown_ids(), ElementsAre("LAMP", "WIFI", "NEW"));

    // The guard holds only for the sync that was under way; the next answer was asked for after
    // the messages and wins.
    ASSERT_TRUE(played_sync());  // a later answer counts
    EXPECT_EQ(value_of("LAMP", 1), OFF);
    EXPECT_TRUE(rori_ctrl_get_dev_online_stat("WIFI"));
}

// A report for an unknown node can't be stored. The mirror has to notice that it missed one and
// fetch the record a second time.
TEST_F(Sync, FetchesANewDeviceAgainThatSpokeBeforeItsRecordCame) {
    played_answer("device.get", device_json("NEW", "light", "n3", R"({"1":false})"));
    played_hold("device.get");
    ASSERT_EQ(played_notice(2, "dev", R"({"source":"ADD","id":"NEW","pid":"light"})"), 0);
    ASSERT_TRUE(played_is_held());
    // The held request still carries the first answer, with DP 1 false. Only a second fetch can
    // bring this value and the name, so the event below proves it.
    played_answer("device.get",
                  device_json("NEW", "light", "n3", R"({"1":true})", R"("name":"New")"));
    played_from("GW", 4, R"({"cid":"n3","dps":{"1":true}})");
    // A node that no arriving record claims must cause no fetch: the count below stays at two.
    played_from("GW", 4, R"({"cid":"nobody","dps":{"1":true}})");
    played_settle_frames();
    played_release();
    EXPECT_THAT(settled_events(), Contains("dev_name_update NEW New"));
    EXPECT_EQ(value_of("NEW", 1), ON);
    EXPECT_THAT(played_requests(), Contains("device.get").Times(2));
}

// The reset comes while the devices are being fetched, so the released answer belongs to a home
// that is no longer this one. It must reach neither memory, topics nor disk.
TEST_F(Sync, WritesNothingOfTheOldHomeAfterAReset) {
    played_hold("home.device.all");
    ASSERT_EQ(rori_ctrl_sync_all_info(1, 0), 0);
    ASSERT_TRUE(played_is_held());
    reset_tell(GW_RESET_REMOTE_UNACTIVE);
    played_release();
    played_settle();
    EXPECT_THAT(rori_ctrl_get_devs(), IsEmpty());
    EXPECT_THAT(rori_ctrl_get_pids(), IsEmpty());
    EXPECT_THAT(played_topics(), IsEmpty());
    EXPECT_EQ(stored("GW"), "none");
    EXPECT_FALSE(rori_ctrl_get_active());

    // The reset doesn't block later syncs; only the answer of the old home is dropped.
    EXPECT_TRUE(played_sync());  // a new home
    EXPECT_EQ(shown_ids(), ALL_SHOWN);
}

TEST_F(Notices, LeadToTheirEvents) {
    played_answer("device.get", device_json("LAMP", "light", "n1"));
    // Differs from the synced picture: room 1 has LAMP alone and room 2 is new. The first notice
    // that fetches the rooms therefore reports both, as "3>1" for room 1.
    played_answer("room.device.all",
                  R"([{"id":1,"name":"Study","devIds":["LAMP"]},{"id":2,"name":"Hall"}])");
    // The rows run in order on one mirror and build on each other. The second DEL of PAIR tells
    // nothing because the first has removed it, and room 2 can be deleted and added only after an
    // earlier row brought it.
    const struct {
        uint32_t protocol;
        const char* type;
        const char* data;
        // What the notice returns at once, before its events. In these rows an unknown source
        // gives -4, a dev notice with a missing pid or an id that isn't text -8, and a room id
        // that is no number, such as "2x", -6.
        int ret;
        // Left out in a row, it means that no event at all may come.
        LINES events = {};
    } cases[] = {
        {2,
         "dev",
         R"({"source":"HIDE","id":"LAMP"})",
         0,
         {"cc_dev_change 5 LAMP", "all_info_sync 2"}},
        {2,
         "dev",
         R"({"source":"RESTORE","id":"LAMP","pid":"light"})",
         0,
         {"cc_dp_sync LAMP", "cc_dev_change 4 LAMP", "all_info_sync 2"}},
        {2,
         "dev",
         R"({"source":"ADD","id":"LAMP","pid":"light"})",
         0,
         {"cc_dp_sync LAMP", "cc_dev_change 3 LAMP", "all_info_sync 2"}},
        {2,
         "dev",
         R"({"source":"DEL","id":"PAIR"})",
         0,
         {"cc_room_change 3 room 1 3>1", "cc_room_change 1 room 2 0>0", "cc_dev_change 2 PAIR",
          "all_info_sync 2"}},
        {2, "dev", R"({"source":"DEL","id":"PAIR"})", 0},
        {2, "dev", R"({"source":"ADD","id":"LAMP"})", -8},
        {2, "dev", R"({"source":"DEL","id":7})", -8},
        {2, "dev", R"({"source":"SELL","id":"LAMP"})", -4},
        {38, "room", R"({"source":"DEL","id":"2x"})", -6},
        {38,
         "room",
         R"({"source":"DEL","id":"2"})",
         0,
         {"cc_room_change 2 room 2 0>0", "all_info_sync 1"}},
        {38,
         "room",
         R"({"source":"ADD","id":"2"})",
         0,
         {"cc_room_change 1 room 2 0>0", "all_info_sync 1"}},
        {38, "room", R"({"source":"SELL","id":"2"})", -4},
        {903, "all", R"({"type":"screen","id":"ANOTHER"})", -1},
        {903, "all", R"({"id":"PANEL"})", -2},
        {903, "add", R"({"type":"screen_scene"})", 0},
        {903,
         "update",
         R"({"type":"screen_infrared_diy"})",
         0,
         {"cc_ir_diy_update screen_infrared_diy"}},
        {903, "any", R"({"type":"screen_group"})", 0, {"cc_group_change screen_group"}},
        {903,
         "any",
         R"({"type":"sub_device_join_or_remove_from_gw","body":{"devices":["LAMP"]}})",
         0,
         {"cc_dp_sync LAMP", "cc_dev_change 3 LAMP", "all_info_sync 2"}},
        {904,
         "update",
         R"({"type":"offline","body":{"devId":"WIFI"}})",
         0,
         {"dev_online_update WIFI false"}},
        {904, "update", R"({"type":"online","body":[]})", -2},
        {904, "update", R"({"type":"card_clicked"})", 0, {"cc_card_clicked card_clicked"}},
        {904, "add", R"({"type":"talk_back"})", 0, {"cc_screen_talk_back talk_back"}},
        {904, "add", R"({"type":"card_clicked"})", 0, {"cc_screen_unknown_type add"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.data);
        EXPECT_EQ(played_notice(c.protocol, c.type, c.data), c.ret);
        // Compares the whole list, so an event too many or a changed order fails as well.
        EXPECT_EQ(settled_events(), c.events);
    }
    // PAIR is the only one gone for good: LAMP was hidden, restored and added again on the way.
    EXPECT_THAT(shown_ids(), ElementsAre("LAMP", "WIFI"));
}

TEST_F(Notices, ThatGetNoAnswerAreMadeUpForByOneSync) {
    clock_stop();
    // Gets the sync of the connection over with, so that each later "cc_sync 2" can only come from
    // a notice.
    played_connect(true);
    ASSERT_TRUE(pass_until("cc_sync 2", 100));
    // Each request that goes unanswered stands beside the notices or messages that cause it.
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"room.device.all",
         [] { EXPECT_EQ(played_notice(38, "room", R"({"source":"ADD","id":"2"})"), 0); }},
        {"device.get",
         [] {
             // Two notices fail here, but they may lead to one sync together, not to one each.
             played_notice(2, "dev", R"({"source":"ADD","id":"NEW","pid":"light"})");
             played_notice(2, "dev", R"({"source":"RESTORE","id":"LAMP","pid":"light"})");
         }},
        {"sub.devices.get",
         [] {
             // The gateway's own record is answered, so that coming back online fails only at its
             // sub-devices.
             played_answer("device.get", device_json("GW", "gateway"));
             played_from("GW", 1, R"({"devId":"GW","online":false})");
             played_from("GW", 1, R"({"devId":"GW","online":true})");
         }},
    };
    for (const auto& [api, tell] : cases) {
        SCOPED_TRACE(api);
        const std::string sound = played_answer(api, "");
        tell();
        played_settle();
        // Sound again before the clock moves, so the sync that makes up for the loss can succeed
        // at its first try.
        played_answer(api, sound);
        // Throws away the events of the notices themselves, since the check below expects none.
        played_events();
        clock_pass(59'000);
        EXPECT_THAT(settled_events(), IsEmpty());
        // One step of 61 seconds goes past the minute at once. The silent hour after it shows that
        // the sync isn't repeated.
        EXPECT_TRUE(pass_until("cc_sync 2", 61'000));
        clock_pass(3'600'000);
        EXPECT_THAT(settled_events(), IsEmpty());
    }

    // Nothing is missing after these.
    played_notice(2, "dev", R"({"source":"DEL","id":"STRANGER"})");
    played_notice(38, "room", R"({"source":"DEL","id":"9"})");
    played_hold("room.device.all");
    played_notice(38, "room", R"({"source":"ADD","id":"2"})");
    ASSERT_TRUE(played_is_held());
    // The room's answer is lost here as well, but to the reset. What is missing belongs to the old
    // home and must not be fetched later.
    reset_tell(GW_RESET_CLOUD_FACTORY);
    played_release();
    played_settle();
    played_events();
    clock_pass(3'600'000);
    EXPECT_THAT(settled_events(), IsEmpty());
}

// The sender of a topic may speak for itself and for the devices behind it. WIFI therefore can't
// rename LAMP or take the gateway offline, while GW can do so for LAMP.
TEST_F(Notices, OnADevicesTopicSpeakOnlyForItsOwn) {
    const struct {
        const char* from;
        uint32_t protocol;
        const char* data;
        // Empty for a message that must be ignored. Of the offline nodes n1 and n9 only n1 is a
        // known device, so that row has one event.
        LINES events = {};
    } cases[] = {
        {"WIFI", 34, R"({"devId":"LAMP","customName":"Stolen"})"},
        {"WIFI", 1, R"({"devId":"GW","online":false})"},
        {"WIFI", 44, R"({"devId":"GW","type":0,"pv":"9.9"})"},
        {"WIFI", 25, R"({"devId":"GW","offline":["n1"]})"},
        {"GW", 25, R"({"offline":["n1","n9"]})", {"dev_online_update LAMP false"}},
        {"GW",
         34,
         R"({"devId":"LAMP","customName":"Desk"})",
         {"dev_name_update LAMP Desk", "all_info_sync 2"}},
        {"GW",
         50,
         R"({"devId":"PAIR","eventType":"DP_NAME_UPDATE","dpId":2,"name":"Left"})",
         {"dev_dp_name_update PAIR switch_2 Left"}},
        {"GW", 50, R"({"devId":"PAIR","dpId":1,"name":"Right"})"},
        {"GW", 99, R"({"a":1})", {R"(mqtt-99 GW {"a":1})"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.data);
        // True shows that the message was delivered, so a row without events was turned down for
        // what it says and not for want of a subscription.
        ASSERT_TRUE(played_from(c.from, c.protocol, c.data));
        EXPECT_EQ(settled_events(), c.events);
    }
    // The version "9.9" that WIFI sent for the gateway has left no trace.
    EXPECT_EQ(rori_ctrl_get_dev_unlock("GW")->pv, "2.3");
    EXPECT_THAT(played_requests(), IsEmpty());

    played_answer("device.get",
                  device_json("WIFI", "all", "", "{}", R"("iconUrl":"https://a/x.png")"));
    for (const std::string url : {"https://a/x.png", "https://b/x.png"}) {
        played_from("WIFI", 53, R"({"devId":"WIFI","iconUrl":")" + url + "\"}");
        // The first record must be in place before the second message is compared with it.
        played_settle();
    }
    EXPECT_THAT(played_requests(), ElementsAre("device.get"));  // another host is no new icon

    // LAMP is heard through its gateway, so it is GW's topic that goes. The sync must respect this
    // and not subscribe to it again.
    ASSERT_EQ(rori_ctrl_unsubscribe_dev("LAMP"), 0);
    ASSERT_TRUE(played_sync());
    EXPECT_THAT(played_topics(), Not(Contains("smart/mb/in/GW")));
    // The same topic comes back when the gateway itself is named.
    ASSERT_EQ(rori_ctrl_subscribe_dev("GW"), 0);
    EXPECT_THAT(played_topics(), Contains("smart/mb/in/GW"));
}

TEST_F(Notices, BringAMeshBackThatWasDeleted) {
    played_answer("linux.get.mesh.data",
                  R"({"type":1,"pv":"2.3","meshId":"MESH","localKey":"LocalKey01234567"})");
    // The second "add" is the point: the deletion in between must not keep the same id out.
    for (const std::string type : {"add", "del", "add"}) {
        ASSERT_EQ(played_notice(903, type, R"({"type":"screen_mesh","body":{"id":"MESH"}})"), 0);
        played_settle();
        // Delivery succeeds only while the mesh's topic is subscribed, so it has to fail after
        // "del" and work again after each "add".
        EXPECT_EQ(played_from("MESH", 34, R"({"devId":"LAMP","customName":"Meshed"})"),
                  type == "add");
        EXPECT_EQ(settled_events().empty(), type == "del");
    }
    // The topic is live at this point, but a name under protocol 53 is no renaming.
    played_from("MESH", 53, R"({"devId":"LAMP","customName":"No"})");
    EXPECT_THAT(settled_events(), IsEmpty());
}

TEST_F(Notices, ComeBackForWhatTheScreenHidesOrRestores) {
    const LINES ids = {"LAMP", "GW", "NOBODY"};
    // With nothing to change the call succeeds without a request.
    EXPECT_EQ(rori_set_dev_display({}, {}), 0);
    EXPECT_EQ(rori_set_dev_display(ids, {}), -1);
    played_answer("hide.resource", "true");
    EXPECT_EQ(rori_set_dev_display({}, ids), 0);
    played_settle();
    // One request for all three calls: the empty one and the one that returned -1 sent none.
    EXPECT_THAT(played_requests(), ElementsAre("hide.resource"));
    // GW and NOBODY are dropped from the list, and the call still succeeds for LAMP.
    EXPECT_EQ(played_body("hide.resource"),
              R"({"resourceIds":["LAMP"],"resourceType":0,"screenId":"PANEL"})");
    // Asking the cloud hides nothing yet. The mirror changes only with the notice that comes back,
    // which is played next.
    EXPECT_EQ(shown_ids(), ALL_SHOWN);

    ASSERT_EQ(played_notice(2, "dev", R"({"source":"HIDE","id":"LAMP"})"), 0);
    played_settle();
    LINES display, hide;
    EXPECT_EQ(rori_get_room_dev_display_list(1, display, hide), 0);
    // The hidden LAMP moves to the second list but still belongs to the room, while the room's
    // info no longer has it.
    EXPECT_EQ(std::tie(display, hide), std::tuple(LINES{"PAIR"}, LINES{"LAMP"}));
    EXPECT_THAT(rori_get_room_info(1)->dev_ids, ElementsAre("PAIR"));
    EXPECT_EQ(rori_get_room_dev_display_list(9, display, hide), -6);
}

// The first life changes names, hides a device and damages the store; the second must start from
// the disk with all that is still readable.
TEST(Restart, HasTheLastPictureDespiteABadRecordAndALostSchema) {
    const TempDir dir;
    one_life([&] {
        played_start(dir.path());
        ASSERT_EQ(played_notice(903, "all", R"({"type":"screen","id":"PANEL"})"), 0);
        ASSERT_TRUE(
            eventually([] { return std::ranges::count(settled_events(), "cc_sync 2") > 0; }));
        // The quote inside the name has to survive the escaping on the way to the disk and back.
        played_from("GW", 34, R"({"devId":"LAMP","customName":"De\"sk"})");
        played_from("WIFI", 34,
                    R"({"devId":"WIFI","eventType":"DP_NAME_UPDATE","dpId":2,"name":"Dim"})");
        played_notice(2, "dev", R"({"source":"HIDE","id":"PAIR"})");
        played_settle();
        // "seq" is a number in a good record, so this one can't be read. The records around it
        // must load all the same.
        ctrl_store_write(TY_CTRL_DEV_FILE_NAME, "PANEL",
                         R"({"id":"PANEL","local_key":"LocalKey01234567","seq":"x"})");
        ASSERT_EQ(rori_ctrl_shortcut_switch_send("LAMP", true), 0);  // a record behind the bad one
        // Without the stored schema the second life has to manage with the other records, down to
        // sending a command.
        ctrl_store_delete(TY_CTRL_SCHMEA_NAME, "all");
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    const bool has_written_nothing = one_life([&] {
        // The first write to the store would end this life early. Reaching its end therefore
        // proves that neither the start nor the save has written anything.
        store_fault_set(1, STORE_FAULT_E::exit);
        played_start(dir.path());
        ASSERT_EQ(rcd_db_save_all(), 0);
        EXPECT_TRUE(rori_ctrl_get_active());
        EXPECT_THAT(shown_ids(), ElementsAre("LAMP", "WIFI"));
        EXPECT_EQ(rori_get_dev_brief_info("LAMP")->name, "De\"sk");
        // The count was written after the bad record and must not be lost behind it.
        EXPECT_EQ(rori_ctrl_get_dev_unlock("LAMP")->sc_cnt, 1);
        EXPECT_EQ(rori_ctrl_get_dev_unlock("PAIR")->show_stat, TY_CTRL_SHOW_HIDDEN);
        EXPECT_EQ(rori_ctrl_center_get_dev("WIFI")->dps.at(1).name, "Dim");
        // PAIR is hidden but still counted, so the number stays at 3.
        EXPECT_EQ(rori_get_room_dev_num(1), 3u);
        EXPECT_EQ(switch_to("LAMP", "switch_led", true), 0);
        // The key must not turn up in the log, even with a broken record that holds one.
        EXPECT_THAT(played_log(), Not(HasSubstr(PLAYED_KEY)));
    });
    EXPECT_TRUE(has_written_nothing);
}

TEST(Restart, FindsWhatManyThreadsLeft) {
    const TempDir dir;
    // Turns each device in memory into the text of its record, so that memory and disk can be
    // compared word for word.
    const auto records = [] {
        std::map<std::string, std::string> texts;
        for (const RORI_DEV_PTR& dev : rori_ctrl_get_devs())
            EXPECT_EQ(__dev_data_2_json(*dev, texts[dev->dev_if.id]), 0);
        return texts;
    };
    one_life([&] {
        played_start(dir.path());
        ASSERT_TRUE(played_sync());
        // Declared outside the block of the threads, because they read it by reference until they
        // are joined.
        std::atomic<bool> going = true;
        const auto repeat = [&](std::function<void(const std::string&)> act) {
            return std::jthread([&going, act] {
                for (int i = 0; going; i++) {
                    act(std::to_string(i));
                    // Lets the posted work finish before the next turn, so the queue can't grow
                    // without end.
                    played_settle_frames();
                }
            });
        };
        {
            // One thread reads while three change PAIR or WIFI by command, name and report,
            // against the syncs and deletions of the main thread.
            const std::jthread threads[] = {
                repeat([](auto&) { shown_ids(), rori_ctrl_center_get_dev("PAIR"); }),
                repeat([](auto&) { (void)rori_ctrl_shortcut_switch_send("PAIR", true); }),
                repeat([](auto& i) {
                    played_from("GW", 34, R"({"devId":"PAIR","customName":")" + i + "\"}");
                }),
                repeat([](auto& i) { played_from("WIFI", 4, R"({"dps":{"2":)" + i + "}}"); }),
            };
            // Each sync brings PAIR back and each notice deletes it again, so the threads keep
            // meeting a device that comes and goes.
            for (int round = 0; round < 10; round++) {
                EXPECT_TRUE(played_sync());
                EXPECT_EQ(played_notice(2, "dev", R"({"source":"DEL","id":"PAIR"})"), 0);
            }
            // Settles the end: this sync restores PAIR and the notice after it removes WIFI, which
            // leaves LAMP and PAIR for the next life.
            EXPECT_TRUE(played_sync());
            EXPECT_EQ(played_notice(2, "dev", R"({"source":"DEL","id":"WIFI"})"), 0);
            played_settle();
            // Must come before the block closes. The threads are joined there, and nothing else
            // ends their loops.
            going = false;
        }
        // Needed once more after the join, since the threads may have posted work in their last
        // turn.
        played_settle();
        // Whatever order the changes took, the last state in memory must also be the one on disk.
        for (const auto& [id, text] : records()) EXPECT_EQ(stored(id), text);
        ASSERT_EQ(rcd_db_save_all(), 0);
    });
    one_life([&] {
        played_start(dir.path());
        EXPECT_THAT(shown_ids(), ElementsAre("LAMP", "PAIR"));
        // The records read back must give the same texts again, so nothing is lost or altered by a
        // restart.
        for (const auto& [id, text] : records()) EXPECT_EQ(stored(id), text);
    });
}

}  // namespace
