// Base info, language and broadcasts, and the two helpers below them.
#include <gmock/gmock.h>

#include "eventually.h"
#include "gw_cntl/gw_cntl.h"
#include "one_life.h"
#include "panel_services/async_event.h"
#include "panel_services/base_info.h"
#include "panel_services/broadcast_proxy.h"
#include "panel_services/language.h"
#include "panel_services/rcd_encap.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "test_cloud.h"

namespace {

using testing::ElementsAre;
using testing::MatchesRegex;
using testing::Pair;

// The store comes first, because the services started after it keep their values there.
void start(const TempDir& dir) {
    ASSERT_EQ(rcd_db_init(dir.path()), 0);
    ASSERT_EQ(rori_base_event_init(), 0);
    ASSERT_EQ(rori_dev_base_info_init(), 0);
    ASSERT_EQ(gw_cc_lang_init(), 0);
}

// Saving at the end is what lets the next life on the same folder see the values of this one.
void live(const TempDir& dir, const std::function<void()>& work) {
    one_life([&] {
        start(dir);
        work();
        EXPECT_EQ(rcd_db_save_all(), 0);
    });
}

std::string language() {
    std::string lang;
    EXPECT_EQ(gw_cc_lang_get(lang), 0);
    return lang;
}

TEST(BaseInfo, IsFetchedToldWhenNewAndKeptUntilAReset) {
    constexpr char API[] = "rori.device.screen.config.info.get";
    const TempDir dir;
    // "ü" takes two bytes, so the name has 64. Cutting it after 63 would leave half a character,
    // so the whole character has to go and 62 bytes remain.
    const std::string long_name = std::string(62, 'n') + "ü";
    const RORI_DEV_BASE_INFO_S cut = {std::string(62, 'n'), "P1", "none"};
    RORI_DEV_BASE_INFO_S info;
    live(dir, [&] {
        // The result is -23 until the first registration or init, and then -6 as long as no info
        // is known.
        EXPECT_EQ(rori_dev_info_get(info), -23);
        const std::string first = R"({"name":"Hall","model":"P1","cmiitId":"none"})";
        // Of the four answers two are told: "Hall" and the cut name. The repeat is not new, and
        // the third is refused because its cmiitId is a number.
        const TEXTS results = {first, first, R"({"name":"Bad","model":"P1","cmiitId":7})",
                               R"({"name":")" + long_name + R"(","model":"P1","cmiitId":"none"})"};
        // The counter lives in the lambda, hence mutable. A fifth request would make at() throw.
        test_cloud().answers[API] = [=, next = 0u](auto) mutable {
            return ANSWER_S{results.at(next++)};
        };
        std::vector<std::string> names;
        std::promise<void> told_twice;
        rori_dev_info_reg_notify([&](const RORI_DEV_BASE_INFO_S& now) {
            RORI_DEV_BASE_INFO_S again;
            EXPECT_EQ(rori_dev_info_get(again), 0);  // no lock is held
            names.push_back(now.name);
            if (names.size() == 2) told_twice.set_value();
        });
        EXPECT_EQ(rori_dev_info_get(info), -6);
        // Three calls, yet four requests are expected below: one more is made without being asked
        // for here.
        for (int i = 0; i < 3; ++i) EXPECT_EQ(rori_dev_info_async(), 0);
        told_twice.get_future().wait();
        EXPECT_THAT(names, ElementsAre("Hall", cut.name));
        constexpr char BODY[] = R"({"screenId":"panel1"})";
        EXPECT_THAT(take_requests(API), ElementsAre(BODY, BODY, BODY, BODY));
    });
    live(dir, [&] {
        // This life has no answer prepared, so the info can only come from the store, already cut.
        EXPECT_EQ(rori_dev_info_init(), 0);
        EXPECT_EQ(rori_dev_info_get(info), 0);
        EXPECT_EQ(info, cut);
    });
    // The reset has to clear the stored info even in a life that has not used it yet.
    live(dir, [] { reset_tell(GW_RESET_CLOUD_FACTORY); });  // before any sync
    live(dir, [&] {
        EXPECT_EQ(rori_dev_info_init(), 0);
        EXPECT_EQ(rori_dev_info_get(info), -6);
    });
}

TEST(Language, IsStoredWhateverItsSubscribersSayAndKeptUntilAReset) {
    const TempDir dir;
    live(dir, [] {
        EXPECT_EQ(language(), "zh");
        ty_subscribe_event(TY_EVENT_CC_LANG_CHANGE, "test", [](void* lang) {
            // The new language is already in force when the subscribers hear of it, so reading it
            // inside the callback gives the same value.
            EXPECT_EQ(*static_cast<std::string*>(lang), language());
            return -9;
        });
        EXPECT_EQ(gw_cc_lang_set(""), -2);
        // The subscriber's -9 is passed on to the caller, but the language is stored all the same:
        // the next life starts with "en".
        EXPECT_EQ(gw_cc_lang_set("en"), -9);
        reset_tell(GW_RESET_CLOUD_FACTORY);
    });
    live(dir, [] {
        EXPECT_EQ(language(), "en");
        // Of the two resets only this one clears the language, and only for the next life. The
        // running one keeps "en", and the save at its end must not bring it back.
        reset_tell(GW_RESET_REMOTE_FACTORY);
        EXPECT_EQ(language(), "en");
    });
    live(dir, [] { EXPECT_EQ(language(), "zh"); });
}

TEST(Broadcasts, GoToTheTargetsOnTheLanAndComeToTheFirstCallback) {
    std::vector<std::pair<std::string, std::string>> sent;
    LAN_COM_DATA_CB receive;
    // The send notes its arguments and then reports failure. "study" must still get its message
    // after the one to "hall" has failed.
    rori_lan_dev_intf_register({
        .list_find = [](std::string_view id) { return id == "away" ? -6 : 0; },
        .reg_com_data_recv_cb = [&](LAN_COM_DATA_CB cb) { return receive = cb, 0; },
        .com_data_send = [&](auto id, auto json) { return sent.emplace_back(id, json), -1; },
    });
    ASSERT_EQ(rori_cc_bsct_init(), 0);
    ASSERT_EQ(rori_cc_bsct_proxy_init(), 0);
    // A device that is not on the LAN can still be added. "away" is passed over at sending, since
    // list_find does not know it, and "gone" is deleted before.
    for (const char* id : {"away", "gone", "hall", "study"})
        EXPECT_EQ(rori_cc_brcst_add_dev(id), 0);
    EXPECT_EQ(rori_cc_bsct_del_dev("gone"), 0);
    uni_time_init();
    uni_time_set(1700000000, true);

    EXPECT_EQ(rori_ctrl_ir_click_broadcast("gw1", R"({"dps":{"1":true}})"), 0);
    // The clock keeps running, so the last three digits of the time are left open.
    const auto text = MatchesRegex(
        R"(\{"protocol":4,"t":1700000...,"data":\{"dps":\{"1":true\}\},"gwId":"gw1"\})");
    ASSERT_THAT(sent, ElementsAre(Pair("hall", text), Pair("study", text)));

    // The event is published before receive is first used, because receive is empty until the
    // proxy has registered its callback.
    ASSERT_EQ(ty_publish_event("gw.base.run"), 0);
    receive(sent[0].second);  // nobody listens yet
    std::vector<std::string> heard;
    rori_cc_bcst_reg_ir_air_ui_cb([&](std::string_view gw_id, const cJSON* message) {
        heard.push_back(std::string(gw_id) + json_text(cJSON_GetObjectItem(message, "data")));
        return 0;
    });
    // A second registration is accepted but does not replace the first, or heard would stay empty.
    rori_cc_bcst_reg_ir_air_ui_cb([](auto, auto) { return 0; });
    // None of these may reach the callback: broken JSON, an array, a protocol given as text, a
    // gwId given as a number, and another protocol.
    for (const char* other :
         {"{", "[4]", R"({"protocol":"4","gwId":"g"})", R"({"protocol":4,"gwId":1})",
          R"({"protocol":904,"gwId":"g","type":"x","data":1})"})
        receive(other);
    receive(sent[0].second);
    EXPECT_THAT(heard, ElementsAre(R"(gw1{"dps":{"1":true}})"));
}

TEST(AsyncEvents, KeepTheirOrderAndFreeTheirPayload) {
    std::vector<int> heard;
    ty_subscribe_event("count", "test", [&](void* number) {
        heard.push_back(*static_cast<int*>(number));
        return 0;
    });
    EXPECT_EQ(rori_async_publish_event(""), -2);
    std::promise<void> freed;
    int last = 50;
    for (int i = 0; i < last; ++i) rori_async_publish_event("count", std::make_shared<int>(i));
    // The last payload points to a local variable, and its deleter sets the promise. It is freed
    // only after its event was handled, and events keep their order, so by then all 51 have been
    // heard.
    rori_async_publish_event("count",
                             std::shared_ptr<int>(&last, [&](int*) { freed.set_value(); }));
    freed.get_future().wait();
    EXPECT_EQ(heard.size(), 51u);
    EXPECT_TRUE(std::ranges::is_sorted(heard));
}

TEST(NamedStores, GiveTheirTextsBackAlsoToWhoDeletesThem) {
    const TempDir dir;
    start(dir);
    // A store must be created before anything can be added to it.
    EXPECT_NE(rcd_encap_add_obj("things", "a", "1"), 0);
    ASSERT_EQ(rcd_encap_create("things"), 0);
    for (const auto& [key, text] : {std::pair("a", "1"), {"b", "2"}, {"c", ""}})
        EXPECT_EQ(rcd_encap_add_obj("things", key, text), 0);
    std::string seen;
    // Each entry is deleted while the traversal is visiting it, which must not disturb the rest.
    // The second round finds nothing, so each text appears once. "c" has an empty text and is
    // still visited.
    for (int round = 0; round < 2; ++round)
        rcd_encap_traversal_all_obj("things", [&](const std::string& key, const std::string& text) {
            seen += key + text;
            EXPECT_EQ(rcd_encap_del_obj("things", key), 0);
        });
    EXPECT_EQ(seen, "a1b2c");
}

}  // namespace

std::string get_gw_dev_id() {
    // This id reappears as the screenId in the body of the base info requests.
    return "panel1";
}
