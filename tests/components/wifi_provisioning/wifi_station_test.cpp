// The station on a hand clock, and the app's requests about its networks.
#include <future>

#include "one_life.h"
#include "runtime/event_bus.h"
#include "runtime/uni_codec.h"
#include "storage/rori_ws_db.h"
#include "test_clock.h"
#include "tools/phone/phone_wifi_keys.h"
#include "wifi_provisioning/control/wifi_netcfg.h"
#include "wifi_provisioning/link/wifi_connect.h"
#include "wifi_provisioning/link/wifi_status.h"
#include "wifi_provisioning/protect/wf_backups.h"
#include "wifi_provisioning/protect/wf_protect.h"
#include "wifi_provisioning/protect/wf_secure.h"
#include "wifi_world.h"

namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

const WIFI_NETWORK_S SPARE = {"spare", "other"};
const std::string ASKER = R"("devId":"d","tId":"t\"1")";

void power_on(const std::string& folder) {
    open_store(folder);
    world.routers = {{HOME.ssid, HOME.passwd}, {SPARE.ssid, SPARE.passwd}};
    GW_WSM stored;
    boot(0, 0, wd_gw_wsm_read(stored) == 0 ? stored : member_of(HOME));
}

int handle(const std::string& type, const std::string& members) {
    const JSON_PTR json(cJSON_Parse((R"({"reqType":")" + type + R"(",)" + members + '}').c_str()));
    return on_wifi([&] { return wf_protect_handle(json.get()); });
}
int request(const std::string& type, const std::string& members = "") {
    return handle(type, R"("data":{)" + ASKER + members + '}');
}
std::string reply(const std::string& type, const std::string& members) {
    return R"({"reqType":")" + type + R"(","data":{)" + ASKER + members + "}}";
}
std::string hash(const WIFI_NETWORK_S& network) {
    return R"("hash":")" + wifi_hash(LOCAL_KEY, network.ssid, network.passwd) + '"';
}
void keep_backups(const WF_BACKUPS& backups) {
    ASSERT_EQ(on_wifi([&] { return wf_backups_save(backups); }), 0);
}
WIFI_NETWORK_S stored_network() {
    return {stored_wsm().ssid, stored_wsm().passwd};
}

class Station : public testing::Test {
protected:
    void SetUp() override {
        power_on(dir_.path());
        world.connects.clear();
    }
    int exchange(const std::string& pubkey) {
        const int ret = request("wifiSecure", R"(,"curve":"secp256r1","pubkey":")" + pubkey + '"');
        for (const std::string& text : take(world.replies)) {
            const JSON_PTR json(cJSON_Parse(text.c_str()));
            EXPECT_TRUE(app_.agree(json_string(cJSON_GetObjectItem(json.get(), "data"), "pubkey")));
            EXPECT_EQ(ret, 0);
        }
        return ret;
    }
    int sealed(const std::string& type, const std::string& text, const char* key = LOCAL_KEY) {
        return handle(type, ASKER + ',' + app_.wifi_seal(key, text));
    }
    static void expect_connects_after(int seconds, const TEXTS& ssids) {
        pass((seconds - 1) * 1000);
        EXPECT_THAT(world.connects, IsEmpty());
        pass(1000);
        EXPECT_EQ(take(world.connects), ssids);
    }

    TempDir dir_;
    PhoneWifiKeys app_;
};

TEST_F(Station, ConnectsAnewWhenItHasBeenOfflineLongEnough) {
    std::vector<int> told;
    rori_wifi_status_reg_cb([&](uint8_t status) { return told.push_back(status), 0; }, {});
    pass(2000);  // it has a fast-connect record now
    world.status = WIFI_STATION_IDLE;
    on_wifi(rori_wifi_connect_queue);
    EXPECT_THAT(take(world.connects), ElementsAre("fast home"));
    world.status = WIFI_STATION_IDLE;
    expect_connects_after(10, {"home"});
    world.status = WIFI_STATION_IDLE;
    expect_connects_after(60, {"home"});
    world.has_cloud = false;
    expect_connects_after(300, {"home"});
    on_wifi([] { return ty_publish_event("mqtt.disc"); });
    EXPECT_THAT(told, ElementsAre(WIFI_STATUS_CLOUD, WIFI_STATUS_JOINED));
}

TEST_F(Station, JoinsANewNetworkAlsoWhenTheOldOnesRecordIsWrittenJustBefore) {
    std::promise<void> open;
    ASSERT_EQ(wifi_post([&] { open.get_future().wait(); }), 0);
    clock_pass(2000);  // the record waits in the queue
    ASSERT_EQ(rori_wifi_netcfg_set_ap(SPARE.ssid, SPARE.passwd), 0);
    open.set_value();
    settle();
    EXPECT_THAT(world.connects, ElementsAre("spare"));
}

TEST(StationLives, NewCredentialsCountAtOnceAndAtTheNextStart) {
    const TempDir dir;
    one_life([&] {
        power_on(dir.path());
        pass(2000);
        EXPECT_EQ(rori_wifi_netcfg_set_ap(std::string(33, 's')), -2);
        EXPECT_EQ(rori_wifi_netcfg_set_ap(SPARE.ssid, SPARE.passwd), 0);
        settle();
        EXPECT_THAT(world.connects, ElementsAre("home", "spare"));
    });
    one_life([&] {
        power_on(dir.path());
        EXPECT_THAT(world.connects, ElementsAre("spare"));
    });
}

TEST(StationLives, APowerCutInACommitLeavesANetworkThatWorks) {
    cut_everywhere(
        power_on, [] { keep_backups({SPARE}), pass(2000); },
        [] { on_wifi([] { return wf_backups_commit(SPARE); }); },
        [](bool finished) {
            EXPECT_EQ(world.status, WIFI_STATION_GOT_IP);
            EXPECT_THAT(world.connects, ElementsAre(EndsWith(stored_wsm().ssid)));
            EXPECT_TRUE(stored_network() == SPARE || (!finished && wf_backups_get()[0] == SPARE));
            EXPECT_TRUE(!finished || wf_backups_get() == WF_BACKUPS{HOME});
        });
}

TEST_F(Station, TriesTheBackupsThatItFindsByTheirSignal) {
    keep_backups({{"a", "wrong"}, {"b", "wrong"}, {"c", "wrong"}});
    world.scan = {{1, -80, {}, "a"}, {1, -70, {}, "b"}, {1, -60, {}, "c"}};
    world.routers.clear();
    world.status = WIFI_STATION_IDLE;
    pass(70'000);
    EXPECT_THAT(take(world.connects), ElementsAre("c", "b", "a", "home"));

    keep_backups({{"gone", "x"}, SPARE, {"home", "old"}});
    world.scan = {{1, -30, {}, "spare"}, {1, -90, {}, "home"}};
    world.routers = {{"home", "changed"}, {SPARE.ssid, SPARE.passwd}};
    pass(100'000);
    EXPECT_THAT(world.connects, ElementsAre("home", "spare"));
    EXPECT_EQ(stored_network(), SPARE);
    EXPECT_EQ(wf_backups_get(), (WF_BACKUPS{HOME, {"gone", "x"}, {"home", "old"}}));
}

TEST_F(Station, ASwitchWorksOrGoesBackOrFailsTwice) {
    ASSERT_EQ(exchange(app_.pubkey()), 0);
    const auto expect_end = [](const TEXTS& connects, const char* code, const WIFI_NETWORK_S& on) {
        EXPECT_EQ(take(world.connects), connects);
        EXPECT_EQ(
            take(world.replies),
            code ? TEXTS{reply("wifiSwitchNew", std::string(R"(,"resCode":)") + code)} : TEXTS{});
        EXPECT_EQ(stored_network(), on);
    };
    EXPECT_EQ(sealed("wifiSwitchNew", R"({"ssid":"spare","passwd":"wrong"})"), 0);
    pass(45'000);
    EXPECT_EQ(sealed("wifiSwitchNew", R"({"ssid":"spare","passwd":"other"})"), -1);
    pass(3000);
    expect_end({"spare", "home"}, "2", HOME);

    EXPECT_EQ(sealed("wifiSwitchNew", R"({"ssid":"spare","passwd":"other"})"), 0);
    pass(1000);
    store_fault_set(1, STORE_FAULT_E::fail);
    pass(3000);
    expect_end({"spare", "home"}, "2", HOME);

    EXPECT_EQ(sealed("wifiSwitchNew", R"({"ssid":"spare","passwd":"other"})"), 0);
    pass(2000);
    expect_end({"spare"}, "1", SPARE);

    world.has_cloud = false;
    EXPECT_EQ(request("wifiSwitchBackup", ',' + hash(HOME)), 0);
    pass(95'000);
    expect_end({"home", "spare", "spare"}, nullptr, SPARE);
}

TEST_F(Station, ASwitchOverBluetoothGoesBackForItsWholeTimeOrIsStored) {
    const auto ask = [](const char* text) {
        const JSON_PTR json(cJSON_Parse(text));
        on_wifi([&] { return ty_publish_event("bt_link", json.get()); });
    };
    ask(R"({"ssid":"spare","pwd":"wrong"})");
    pass(91'000);
    EXPECT_TRUE(on_wifi(wifi_switch_is_requested));
    pass(1000);
    ask(R"({"ssid":"spare","pwd":"other"})");
    pass(2000);
    EXPECT_THAT(world.connects, ElementsAre("spare", "home", "spare"));
    EXPECT_EQ(stored_network(), SPARE);
}

TEST_F(Station, KeepsThreeBackupsAndNamesThemByTheirHashes) {
    const WIFI_NETWORK_S quoted = {R"(a"\)", "p"}, b = {"b", ""};
    ASSERT_EQ(exchange(app_.pubkey()), 0);
    EXPECT_EQ(sealed("wifiSettingNew", R"({"newList":[{"ssid":"oldest","passwd":"p"},
        {"ssid":"a\"\\","passwd":"p"},{"ssid":"b","passwd":""},{"ssid":"b","passwd":""},
        {"ssid":"home","passwd":"secret12"},{"ssid":"c","passwd":"p"}]})"),
              0);
    EXPECT_EQ(request("wifiSettingBackup",
                      R"(,"backupList":[{)" + hash(quoted) + "},{},{" + hash(b) + "}]"),
              0);
    on_wifi([] { return wf_backups_load(), 0; });
    EXPECT_EQ(request("wifiList"), 0);
    EXPECT_EQ(request("wifiInfo"), 0);
    EXPECT_EQ(request("wifiSettingBackup", R"(,"backupList":[])"), 0);
    EXPECT_EQ(request("wifiList"), 0);
    EXPECT_THAT(
        world.replies,
        ElementsAre(reply("wifiSettingNew", R"(,"resCode":0,"ssidList":["c","b","a\"\\"])"),
                    reply("wifiSettingBackup", R"(,"resCode":0,"ssidList":["b","a\"\\"])"),
                    reply("wifiList", R"(, "maxNum":3,"backupList":[{"ssid":"b",)" + hash(b) +
                                          R"(},{"ssid":"a\"\\",)" + hash(quoted) + "}]"),
                    reply("wifiInfo",
                          R"(,"ssid":"home","hash":"ukOG+b36HZJHhBxxy6Ym0AjeP7Ot0HEwJZFG0YA8R1A=")"
                          R"(,"signal":0,"network":0,"version":1, "flags":0)"),
                    reply("wifiSettingBackup", R"(,"resCode":0)"),
                    reply("wifiList", R"(, "maxNum":3,"backupList":[])")));
}

TEST_F(Station, RefusesWhatIsUnfitAndChangesNothing) {
    keep_backups({SPARE});
    const std::string good = R"({"newList":[{"ssid":"a","passwd":"p"}]})";
    const auto expect = [](int ret, int wanted, const char* code = nullptr) {
        EXPECT_EQ(ret, wanted);
        EXPECT_EQ(world.replies.size(), code ? 1u : 0u) << wanted;
        for (const std::string& text : take(world.replies))
            EXPECT_THAT(text, EndsWith(std::string(R"("resCode":)") + code + "}}"));
        EXPECT_EQ(wf_backups_get(), WF_BACKUPS{SPARE}) << wanted;
    };
    expect(sealed("wifiSettingNew", good), OPRT_WF_NO_SECRET, "1");
    expect(request("wifiSecure", R"(,"curve":"x25519","pubkey":"")"), -4);
    expect(exchange(app_.pubkey()), 0);
    expect(exchange(uni_base64_encode(std::vector<uint8_t>(65, 4))), -2);  // off the curve
    expect(sealed("wifiSettingNew", good), OPRT_WF_NO_SECRET, "1");
    expect(exchange(app_.pubkey()), 0);
    expect(sealed("wifiSettingNew", good, "another-localkey"), OPRT_WF_WRONG_MAC, "1");
    expect(sealed("wifiSettingNew", "{"), -8, "1");
    expect(sealed("wifiSettingNew", R"({"newList":[],"backupList":7})"), -9, "1");
    expect(sealed("wifiSettingNew", R"({"backupList":[],"newList":[{"ssid":7,"passwd":""}]})"),
           OPRT_WF_LIMIT, "1");
    expect(sealed("wifiSwitchNew", R"({"ssid":"a","passwd":")" + std::string(65, 'p') + "\"}"),
           OPRT_WF_LIMIT, "3");
    expect(sealed("wifiSwitchNew", R"({"ssid":"home","passwd":"secret12"})"), -2, "3");
    expect(request("wifiSettingBackup", R"(,"backupList":{})"), -9);
    expect(request("wifiSettingBackup", R"(,"backupList":[{"hash":"AAAA"}])"), -9);
    expect(request("wifiSwitchBackup", ',' + hash(HOME)), -6);
    expect(handle("wifiList", R"("data":{"devId":"d","tId":1})"), -9);
    store_fault_set(1, STORE_FAULT_E::fail);
    expect(sealed("wifiSettingNew", good), KVS_WRITE_FAILED);
}

TEST(WfSecure, OpensTheAgreedBytesUnderASecretThatBeginsWithZero) {
    std::string secret, text;
    for (char i = 0; i < 32; i++) secret += i;
    WF_SEALED_S sealed = {"pPn0lK7DHGyFZItqsf7WlfcYYZFGXtAnH8zif6Wi7fZbLCONqDuA6P5UaqE86GUU",
                          "aaaaaaaabbbbbbbb", "mChV/EcQe17LDq5UmZEUm5m52/gozBP4L6U0Ysf7glY="};
    EXPECT_EQ(wf_secure_open(secret, LOCAL_KEY, sealed, text), 0);
    EXPECT_EQ(text, R"({"ssid":"home","passwd":"secret12"})");
    sealed.iv.pop_back();
    EXPECT_EQ(wf_secure_open(secret, LOCAL_KEY, sealed, text), -9);
}

}  // namespace
