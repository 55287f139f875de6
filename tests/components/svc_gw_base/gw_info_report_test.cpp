#include "svc_gw_base/gw_info_report.h"

#include <gmock/gmock.h>

#include <condition_variable>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "network_link/network_link.h"
#include "runtime/types.h"
#include "svc_gw_base/needs.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The cloud of this test: it keeps the requests and answers the first ones with
// an error.
std::mutex mtx;  // guards the three below
std::condition_variable arrived;
std::vector<std::string> bodies;
int failures = 0;

std::vector<std::string> wait_bodies(size_t count) {
    std::unique_lock lock(mtx);
    arrived.wait_for(lock, std::chrono::minutes(1), [&] { return bodies.size() >= count; });
    return std::exchange(bodies, {});
}

std::vector<std::string> metas;
std::string ip = "192.168.1.7";
int channel = 6;

void set_ssid(const std::string& ssid) {
    gw_cntl_update([&](GW_CNTL_S& gw) {
        gw.gw_wsm.ssid = ssid;
        return 0;
    });
}

TEST(GwInfoReport, TellsAllOnceAndLaterWhatIsNew) {
    const GW_APP_MODULE_S zigbee[] = {{"zigbee", "2.0.0-beta.209"}, {"", "nameless"}};
    EXPECT_EQ(gw_info_report_set_app_info("shed", 7, zigbee), 0);
    EXPECT_EQ(gw_info_report_set_app_info(std::string(64, 'x'), 8, {}), 0) << "changes nothing";
    cloud_operation_reg_app_log_path_cb([] { return "/tmp/log"; });
    EXPECT_EQ(gw_info_report_once(), 0);
    EXPECT_EQ(gw_info_report_once(), 0);
    EXPECT_THAT(
        wait_bodies(1),
        ElementsAre(
            R"({"value":{"compiler":"shed","compile_time":7,"gw_sdk_name":"ruzuro-gw-integrated",)"
            R"("gw_sdk_ver":"3.12.5-beta.3","gw_baseline_ver":"3.12.5-beta.3",)"
            R"("wifi_ssid":"No wifi config","gw_baseline":[)"
            R"({"local_linkage":[{"support":true},{"version":"4.0.0-beta.67"}]},)"
            R"({"lan_linkage":[{"support":true},{"version":"4.0.0-beta.67"}]},)"
            R"({"voice_scene":[{"support":false},{"version":null}]},)"
            R"({"engi_mode":[{"support":true},{"version":null}]},)"
            R"({"fault_transfer":[{"support":true},{"version":null}]},)"
            R"({"security":[{"support":true},{"version":null}]},)"
            R"({"pull_local_logs":[{"support":true},{"version":null}]}],)"
            R"("gw_app":[{"zigbee":[{"support":true},{"version":"2.0.0-beta.209"}]}]},"type":1})"));

    const GW_APP_MODULE_S late[] = {{"matter", "1.0", false}};
    EXPECT_EQ(gw_info_report_set_app_info({}, 0, late), 0);
    JSON_PTR more(cJSON_CreateObject());
    cJSON_AddNumberToObject(more.get(), "lan_cap", 3);
    EXPECT_EQ(gw_info_report_async(std::move(more)), 0);
    EXPECT_EQ(gw_info_report_async(nullptr), -2);
    EXPECT_THAT(
        wait_bodies(2),
        ElementsAre(
            R"({"value":{"gw_app":[{"matter":[{"support":false},{"version":null}]}]},"type":2})",
            R"({"value":{"lan_cap":3},"type":2})"));
}

TEST(GwInfoReport, TriesThreeTimes) {
    failures = 5;
    gw_info_report_async(JSON_PTR(cJSON_CreateString("lost")));
    gw_info_report_async(JSON_PTR(cJSON_CreateString("kept")));
    const std::string lost = R"({"value":"lost","type":2})";
    const std::string kept = R"({"value":"kept","type":2})";
    EXPECT_THAT(wait_bodies(6), ElementsAre(lost, lost, lost, kept, kept, kept));
}

TEST(GwInfoReport, ReportsAddressAndChannelWhenTheyChange) {
    const auto connect = [] {
        (void)gw_info_report_lan_ip();
        (void)gw_info_report_wifi_channel();
        return std::exchange(metas, {});
    };
    EXPECT_THAT(connect(), ElementsAre(R"(lanIp={"lanIp":"192.168.1.7"})",
                                       R"(wifiChannel={"wifiChannel":6})"));
    EXPECT_THAT(connect(), IsEmpty());
    ip = "192.168.1.8";
    channel = -1;  // Wi-Fi is gone
    EXPECT_THAT(connect(), ElementsAre(R"(lanIp={"lanIp":"192.168.1.8"})"));
    ip.clear();
    channel = 11;
    EXPECT_THAT(connect(), ElementsAre(R"(wifiChannel={"wifiChannel":11})"));
}

struct SSID_S {
    const char* name;
    const char* ssid;
    const char* shown;
};

void PrintTo(const SSID_S& row, std::ostream* out) {
    *out << row.ssid;
}

class MaskedSsid : public ::testing::TestWithParam<SSID_S> {};

TEST_P(MaskedSsid, ShowsItsEndOnly) {
    set_ssid(GetParam().ssid);
    ASSERT_EQ(gw_info_report_once(), 0);
    const std::string member = R"("wifi_ssid":")" + std::string(GetParam().shown) + '"';
    EXPECT_THAT(wait_bodies(1), ElementsAre(HasSubstr(member)));
}

INSTANTIATE_TEST_SUITE_P(Lengths, MaskedSsid,
                         ::testing::Values(SSID_S{"One", "a", "*"},
                                           SSID_S{"Five", "abcde", "****e"},
                                           SSID_S{"Six", "abcdef", "**cdef"},
                                           SSID_S{"Eight", "HomeNet1", "****Net1"},
                                           SSID_S{"CutInACharacter", "caf\u00e9 12", "***** 12"}),
                         [](const auto& row) { return row.param.name; });

}  // namespace

int rori_iot_httpc_gw_common_post(std::string_view api, std::string_view version,
                                  std::string_view json, std::string_view, JSON_PTR*) {
    EXPECT_EQ(api, "rori.device.properties.report");
    EXPECT_EQ(version, "1.0");
    const std::lock_guard lock(mtx);
    bodies.emplace_back(json);
    arrived.notify_all();
    return failures > 0 && failures-- ? OPRT_COM_ERROR : OPRT_OK;
}

int gw_http_report_meta(std::string_view name, std::string_view json) {
    metas.push_back(std::string(name) + "=" + std::string(json));
    return OPRT_OK;
}

int get_cur_channel(uint8_t& out) {
    if (channel < 0) return OPRT_NOT_SUPPORTED;
    out = uint8_t(channel);
    return OPRT_OK;
}

// The link registry, as far as the core asks it.
bool rori_svc_netmgr_linkage_is_up(uint32_t) {
    return true;
}
int rori_svc_netmgr_linkage_switch() {
    return OPRT_OK;
}
int rori_svc_netmgr_linkage_reset_all(int) {
    return OPRT_OK;
}
int rori_svc_netmgr_linkage_get_attr(uint32_t, NETMGR_ATTR_S& out) {
    if (ip.empty()) return OPRT_NOT_FOUND;
    out.ip = ip;
    return OPRT_OK;
}
int rori_svc_netmgr_get_net_stat() {
    return 2;
}
int rori_svc_netmgr_linkage_activate(const NETMGR_LINKAGE_S*, const LINK_ACTIVATE_S&) {
    return OPRT_OK;
}
