// A gateway with radios gets its network and its token from a phone; `master` has none.
#include "gw_cntl/rori_iot_config.h"
#include "runtime/tal_log.h"
#include "storage/gw_records.h"
#include "storage/rori_ws_db.h"
#include "tests/home/air/air_home.h"
#include "tests/home/home_fixture.h"
#include "tools/phone/phone_ap.h"
#include "tools/phone/phone_ble.h"
#include "tools/phone/phone_ez.h"
#include "tools/phone/phone_wifi_keys.h"
#include "tools/phone/stand_in_phone.h"

namespace {

using namespace std::string_literals;
using testing::HasSubstr;
using testing::Not;

// Gives a gateway its network and token as a phone would, over EZ, its own access point or
// Bluetooth, and checks that it then obeys both the cloud and a phone on the LAN. A test lays the
// air, starts the gateway with a fresh token, delivers that token and waits until the gateway is
// active. Later tests go on to backup networks, resets, unbinding and stored state, some by
// opening the gateway's store themselves once it is dead. Secrets met on the way are collected,
// and the teardown searches the log and the stored files for them.
enum START_MODE_E { AP = 0, EZ = 1, BOTH = 4 };
// NET_CONFIG is answered at once, while the outcome follows later as NET_RESULT. TIME goes both
// ways: the gateway asks with an empty message and the phone replies under the same number.
enum BLE_COMMAND_E : uint16_t { UNBIND = 5, NET_CONFIG = 0x21, NET_RESULT = 0x22, TIME = 0x8011 };

class Provisioning : public HomeTest {
protected:
    bool open_air() {
        return open(CLOCK_FAST, {}, HOME_BRIDGED) && lay_air(home_) &&
               home_.configure(R"({"log_level":)" + std::to_string(LOG_LEVEL_TRACE) + '}');
    }
    bool start_offering(START_MODE_E mode, int method = 0) {
        // The whole token is kept for the phone to deliver, but only eight characters from the
        // third on are searched for: of "AYabcdefgh1234" that is "abcdefgh". A log that shows just
        // this middle part is thus caught as well.
        secrets_.push_back((token_ = cloud_.token(GATEWAY_UUID)).substr(2, 8));
        return gateway_.start(
            {program("wifi_gateway"), std::to_string(method), std::to_string(mode)});
    }
    bool is_active() {
        // The cloud must know the device before its session is awaited. The local key is collected
        // only now, since it belongs to the binding that has just been made.
        const bool is =
            eventually([&] { return cloud_.home().devices.contains(cloud_.device_id()); }) &&
            cloud_.wait_session("gw", HOME_WAIT_MS);
        if (is) secrets_.push_back(cloud_.local_key());
        return is && gateway_.wait_log("after activated") && takes_requests();
    }
    bool takes_requests() { return gateway_.wait_log("wifi protect ap info init"); }

    bool by_ez(PHONE_EZ_E encoding) {
        PhoneEz phone;
        // phone stays in scope until is_active() has returned, so it outlives the wait for the
        // gateway.
        return phone.ez_start(encoding, HOME_ROUTER, token_) && is_active();
    }
    bool by_ap(uint16_t port) {
        const JSON_PTR found = StandInPhone(LAN_NAMESPACE).find(GATEWAY_UUID, HOME_WAIT_MS);
        EXPECT_EQ(json_int(found.get(), "apConfigType"), 3);
        // The default of -1 keeps a missing field from passing for the expected 0.
        EXPECT_EQ(json_int(found.get(), "active", -1), 0);
        PhoneAp phone({LAN_NAMESPACE, json_string(found.get(), "ip"), GATEWAY_UUID});
        // The phone sends only after the gateway has logged that it waits for a connection; an
        // earlier attempt might find no open port.
        return gateway_.wait_log("Waiting for a remote connection") &&
               phone.ap_send(port, HOME_ROUTER.ssid, HOME_ROUTER.passwd, token_) && is_active();
    }
    std::string ble_config(const std::string& passwd) const {
        // The text is joined without escaping, so passwd must hold no quotes or backslashes.
        // token_ is empty until start_offering() has run.
        return R"({"ssid":"home","pwd":")" + passwd + R"(","token":")" + token_ + R"("})";
    }

    void expect_obeys_cloud_and_phone(int value) {
        // The cloud sets value and the phone value + 1, so 10 is followed by 11 and, after a power
        // cut, 20 by 21. With a new number at each step, an old report can't pass for the answer.
        EXPECT_TRUE(obeys(value));
        StandInPhone phone(LAN_NAMESPACE);
        ASSERT_TRUE(eventually([&] { return phone.connect(GATEWAY_IP, cloud_.local_key()) == 0; }));
        phone.set("", 2, std::to_string(value + 1));
        EXPECT_TRUE(eventually([&] {
            // Other reports may come first, so each try judges one. If none arrives, cJSON yields
            // NaN for the null pointer, which equals no number, and the next try follows.
            return cJSON_GetNumberValue(phone.wait_report("", 2, 500).get()) == value + 1;
        }));
    }
    void expect_at_home() {
        expect_obeys_cloud_and_phone(10);
        // Obeying again after the cut shows that the network and the binding were stored, not just
        // held in memory.
        ASSERT_TRUE(home_.power_cut());
        expect_obeys_cloud_and_phone(20);
    }

    // Once in a test, and while no gateway runs.
    static bool open_store() {
        // The configuration is loaded first because it names the folder of the database.
        return rori_load_config(GATEWAY_CONFIG) == 0 &&
               ws_db_init(rori_get_config().storage_path) == 0;
    }

    void TearDown() override {
        // The gateway is killed first, so that neither its log nor its files change while they are
        // read. The base class tears down last, after the search.
        gateway_.kill();
        std::string written = gateway_.log();
        for (const auto& file : std::filesystem::recursive_directory_iterator("/customer"))
            if (file.is_regular_file()) written += file_text(file.path());
        for (const std::string& secret : secrets_) {
            const size_t at = written.find(secret);
            // The message is built only when the check fails, so substr() never sees npos.
            // std::min keeps the start from wrapping below zero: a secret found at 30 is shown
            // from 0, one at 500 from 400.
            EXPECT_TRUE(at == written.npos) << written.substr(at - std::min<size_t>(at, 100), 200);
        }
        HomeTest::TearDown();
    }

    std::string token_;
    std::vector<std::string> secrets_ = {HOME_ROUTER.passwd, SPARE_ROUTER.passwd, GATEWAY_AUTH_KEY};
};

// The port decides the way: with 0 the encoding is used, with any other port it is ignored and may
// stay empty.
struct WAY_S {
    const char* name;
    START_MODE_E mode;
    PHONE_EZ_E encoding;
    uint16_t port;  // 0: by EZ
};
// GoogleTest finds this overload by the type's namespace and prints the name instead of the raw
// bytes of the struct.
void PrintTo(const WAY_S& way, std::ostream* out) {
    *out << way.name;
}
class EachWay : public Provisioning, public testing::WithParamInterface<WAY_S> {};

TEST_P(EachWay, LeadsHome) {
    const WAY_S& way = GetParam();
    ASSERT_TRUE(open_air() && start_offering(way.mode));
    if (way.mode == BOTH && way.port != 0) {
        // With both ways on offer the access point isn't awaited passively: each try probes for it
        // again until the gateway logs that it starts.
        ASSERT_TRUE(eventually([&] {
            ap_probe(GATEWAY_AP_SSID);
            return gateway_.logged("111 ap netcfg starting");
        }));
    }
    ASSERT_TRUE(way.port != 0 ? by_ap(way.port) : by_ez(way.encoding));
    expect_at_home();
}
INSTANTIATE_TEST_SUITE_P(Provisioning, EachWay,
                         testing::Values(WAY_S{"Broadcast", EZ, PHONE_BROADCAST, 0},
                                         WAY_S{"Multicast", EZ, PHONE_MULTICAST, 0},
                                         WAY_S{"Port6668", AP, {}, 6668},
                                         WAY_S{"Port7001", AP, {}, 7001},
                                         WAY_S{"Port6669", AP, {}, 6669},
                                         WAY_S{"BroadcastBesideAp", BOTH, PHONE_BROADCAST, 0},
                                         WAY_S{"ApBesideEz", BOTH, {}, 7001}));

TEST_F(Provisioning, OverBluetoothAfterPhonesThatFail) {
    ASSERT_TRUE(open_air() && start_offering(AP));
    PhoneBle phone;
    EXPECT_EQ(phone.ble_pair("somebody-else-00", GATEWAY_AUTH_KEY), 1);
    EXPECT_TRUE(phone.wait_closed());

    ASSERT_EQ(phone.ble_pair(GATEWAY_UUID, GATEWAY_AUTH_KEY), 0);
    // Stepping back makes the next message reuse a number. The gateway must leave such a repeat
    // unanswered and close the connection, even though the content is sound.
    phone.next_number--;
    EXPECT_FALSE(phone.ble_request(NET_CONFIG, ble_config(HOME_ROUTER.passwd)));
    EXPECT_TRUE(phone.wait_closed());

    ASSERT_TRUE(phone.ble_connect(GATEWAY_AUTH_KEY));  // and says nothing
    EXPECT_TRUE(phone.wait_closed());
    EXPECT_TRUE(gateway_.logged("device no permit to connect"));

    ASSERT_EQ(phone.ble_pair(GATEWAY_UUID, GATEWAY_AUTH_KEY), 0);
    for (const char* useless : {"{}", R"({"ssid":"home","token":"short"})", R"({"token":"short"})"})
        EXPECT_EQ(phone.ble_request(NET_CONFIG, useless), "\0"s);
    EXPECT_EQ(phone.ble_request(NET_CONFIG, ble_config("wrong")), "\0"s);
    EXPECT_EQ(phone.ble_wait(NET_RESULT), "\0\0"s);
    EXPECT_EQ(phone.ble_wait(NET_RESULT), "\0\3"s);
    // It counts as bound now, and has no local key yet.
    ASSERT_TRUE(phone.ble_connect(std::string(6, '\0')) && phone.ble_send(0));
    EXPECT_TRUE(gateway_.wait_log("ble recv data decrypt err:4"));

    ASSERT_TRUE(gateway_.restart());
    ASSERT_EQ(phone.ble_pair(GATEWAY_UUID, GATEWAY_AUTH_KEY), 0);
    EXPECT_EQ(phone.ble_request(NET_CONFIG, ble_config(HOME_ROUTER.passwd)), "\0"s);
    ASSERT_TRUE(is_active());
    EXPECT_TRUE(phone.wait_closed());  // with the cloud it needs no Bluetooth
    expect_at_home();
}

TEST_F(Provisioning, WithoutTheCloudItsPhoneSetsTheClockAndUnbindsIt) {
    ASSERT_TRUE(open_air() && start_offering(AP) && by_ap(6668));
    // A bound gateway is paired with by its local key, not the auth key, and ble_pair() then
    // returns 2 where an unbound one gave 0.
    const std::string local_key = cloud_.local_key();
    home_.cloud_off();
    ASSERT_TRUE(home_.power_cut());
    PhoneBle phone;
    EXPECT_TRUE(eventually([&] {
        const auto seen = phone.ble_scan();
        return seen && seen->is_bound();
    }));
    ASSERT_EQ(phone.ble_pair(GATEWAY_UUID, local_key), 2);
    EXPECT_EQ(phone.ble_wait(TIME), "");
    // Only the last time may be taken: the first holds a letter, and the second makes 9900000000
    // seconds, more than 32 bits hold. 1900000000500 ms is rounded up to 1900000001 s, and the
    // bytes 03 20 are 0x0320 = 800, the zone in the log.
    for (const char* ms : {"19000000004x9", "9900000000499", "1900000000500"})
        ASSERT_TRUE(phone.ble_send(TIME, ms + "\x03\x20"s));
    EXPECT_EQ(phone.ble_request(UNBIND), "\0"s);
    EXPECT_EQ(gateway_.wait_end(), 0);
    EXPECT_TRUE(gateway_.logged("BT upd local time:1900000001, zone:800"));
    // A second such line would mean that one of the two bad times had been taken as well.
    EXPECT_FALSE(gateway_.logged("BT upd local time", 2));
}

TEST_F(Provisioning, MovesToABackupAndForgetsAllAtAFactoryReset) {
    ASSERT_TRUE(open_air() && start_offering(AP) && by_ap(7001) && obeys(1));
    const JSON_PTR added = wifi_sealed_request(
        cloud_, "wifiSettingNew", R"({"newList":[{"ssid":"spare","passwd":"other-secret"}]})");
    ASSERT_EQ(json_text(added), R"({"devId":"gw","tId":"t1","resCode":0,"ssidList":["spare"]})");

    // Only the spare router is left in the air, so the gateway can stay online by no other network
    // than the backup.
    ASSERT_TRUE(air_put_routers({{SPARE_ROUTER}}));
    ASSERT_TRUE(gateway_.wait_log("RORI_WFPT_SWICTH_SUCCESS"));
    ASSERT_TRUE(obeys(2));
    ASSERT_TRUE(home_.power_cut() && obeys(3) && takes_requests());
    const JSON_PTR info = wifi_request(cloud_, "wifiInfo");
    EXPECT_EQ(json_string(info.get(), "ssid"), "spare");
    EXPECT_EQ(json_int(info.get(), "signal"), SPARE_ROUTER.rssi);

    ASSERT_TRUE(air_put_routers({{HOME_ROUTER, SPARE_ROUTER}}));
    // The request names the wanted network by a hash made with the local key, so no password is
    // sent.
    const std::string hash = wifi_hash(cloud_.local_key(), HOME_ROUTER.ssid, HOME_ROUTER.passwd);
    ASSERT_TRUE(eventually([&] {  // on a busy machine the cloud may be too late, and it goes back
        const JSON_PTR moved = wifi_request(cloud_, "wifiSwitchBackup", R"("hash":")" + hash + '"');
        return json_int(moved.get(), "resCode") == 1;
    }));
    // The reset must find a stored list to erase, otherwise its absence at the end would prove
    // nothing.
    ASSERT_TRUE(gateway_.wait_log("ap_info_v2 write success"));

    ASSERT_EQ(cloud_.send("gw", 11, "{}", R"({"type":"reset_factory"})"), 0);
    ASSERT_EQ(gateway_.wait_end(), 0);
    ASSERT_TRUE(gateway_.restart());
    EXPECT_TRUE(gateway_.wait_log("Waiting for a remote connection"));
    gateway_.kill();
    GW_WSM wsm;
    std::string value;
    ASSERT_TRUE(open_store());
    ASSERT_EQ(wd_gw_wsm_read(wsm), 0);
    // Joined, the two are empty only if both are.
    EXPECT_EQ(wsm.ssid + wsm.passwd, "");
    for (const char* key : {"wf_pt", "ap_info_v2"})
        EXPECT_EQ(wd_common_read(key, value), OPRT_NOT_FOUND) << key;
}

TEST_F(Provisioning, TheNextFamilyGetsNoNetworkOfTheLastOne) {
    ASSERT_TRUE(open_air() && start_offering(AP) && by_ap(6668));
    (void)wifi_sealed_request(cloud_, "wifiSettingNew",
                              R"({"newList":[{"ssid":"spare","passwd":"other-secret"}]})");
    const auto backups = [&] { return json_text(wifi_request(cloud_, "wifiList")); };
    // Shows that the backup was really there, without which the empty list at the end would mean
    // little.
    ASSERT_THAT(backups(), HasSubstr("spare"));

    ASSERT_EQ(cloud_.send("gw", 11, "{}"), 0);  // without a reset to the factory state
    ASSERT_EQ(gateway_.wait_end(), 0);
    ASSERT_EQ(cloud_.remove() + cloud_.reset_factory(), 0);  // now somebody else's
    // start_offering() fetches a new token, as the one before belonged to the first binding.
    ASSERT_TRUE(start_offering(EZ) && by_ez(PHONE_BROADCAST));
    EXPECT_THAT(backups(), HasSubstr(R"("backupList":[])"));
}

TEST_F(Provisioning, MethodTwoReturnsToItsHomeWhenNobodyComes) {
    ASSERT_TRUE(open_air() && start_offering(AP) && by_ap(6668) && obeys(1));
    gateway_.kill();
    GW_WSM wsm;  // as its reset button leaves it
    ASSERT_TRUE(open_store());
    ASSERT_EQ(wd_gw_wsm_read(wsm), 0);
    EXPECT_EQ(wsm.md, 4);
    // Written straight into the store while the gateway is dead; the next start reads it from
    // there.
    wsm.nc_tp = wsm.md = 2;
    wsm.stat = 1;
    ASSERT_EQ(wd_gw_wsm_write(wsm), 0);

    // Started without start_offering(): no new token is issued and no phone comes, so the timer
    // has to run out.
    ASSERT_TRUE(gateway_.start({program("wifi_gateway"), "2", "0"}));
    ASSERT_TRUE(gateway_.wait_log("short timer timeout"));
    ASSERT_TRUE(home_.power_cut());
    expect_obeys_cloud_and_phone(30);
}

TEST_F(Provisioning, APhoneOnTheLanMovesItToAnotherNetwork) {
    constexpr uint32_t WIFI = 15;
    ASSERT_TRUE(open_air() && start_offering(AP) && by_ap(6668));
    StandInPhone phone(LAN_NAMESPACE);
    ASSERT_TRUE(eventually([&] { return phone.connect(GATEWAY_IP, cloud_.local_key()) == 0; }));
    EXPECT_EQ(phone.request(WIFI, R"({"ssid":7})"), (PHONE_ANSWER_S{1, "data format error"}));
    ASSERT_EQ(phone.send(WIFI, R"({"ssid":"spare","passwd":"other-secret"})"), 0);
    // The first success in the log came from joining the home router, so the move is the second.
    ASSERT_TRUE(gateway_.wait_log("wf connect success!", 2) && obeys(1));
    EXPECT_EQ(json_int(wifi_request(cloud_, "wifiInfo").get(), "signal"), SPARE_ROUTER.rssi);
}

TEST_F(Provisioning, MasterStaysOnItsCable) {
    // The ports are looked at only after this line. Before it, a port could be missing from the
    // tables merely because it had not been opened yet.
    ASSERT_TRUE(open() && start() && gateway_.wait_log("lan_ap_nw_cfg_start err:-6"));
    const std::string sockets = file_text("/proc/net/tcp") + file_text("/proc/net/udp");
    // The tables give ports in hexadecimal: 1A0D is 6669 and 1B59 is 7001.
    for (const char* port : {":1A0D 00000000:0000", ":1B59 00000000:0000"})  // 6669, 7001
        EXPECT_THAT(sockets, Not(HasSubstr(port)));
    ASSERT_TRUE(join() && is_active());
    EXPECT_THAT(json_text(wifi_request(cloud_, "wifiInfo")),
                HasSubstr(R"("signal":99,"network":1,"version":1,"flags":1)"));
    gateway_.kill();
    GW_WSM wsm;
    ASSERT_TRUE(open_store());
    ASSERT_EQ(wd_gw_wsm_read(wsm), 0);
    EXPECT_EQ(wsm.nc_tp, 6);

    wsm.nc_tp = 0;  // as a firmware without provisioning has left it
    ASSERT_EQ(wd_gw_wsm_write(wsm), 0);
    // There is no join() here: the binding has to outlast two starts, the second of which meets
    // whatever the first made of the changed record.
    for (const int value : {2, 3}) ASSERT_TRUE(start() && obeys(value));
}

}  // namespace
