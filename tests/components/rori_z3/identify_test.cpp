#include "rori_z3/models/identify.h"

#include <gtest/gtest.h>

#include "rori_z3/models/describe.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr uint16_t ZLL = 0xC05E;
constexpr char OURS[] = "_TZ0000_homeprod";  // no abilities
constexpr int NO_TYPE = -1;

struct ENDPOINT_S {
    uint16_t devid;
    std::vector<uint16_t> clusters = {};
    uint16_t profile = 0x0104;
    uint8_t number = 0;  // 0: the next one
};
const ENDPOINT_S GREEN_POWER = {0x0061, {0x0021}, 0xA1E0, 242};

struct CASE_S {
    const char* maker;
    const char* model;
    std::vector<ENDPOINT_S> endpoints;
    const char* identity;
    int type = NO_TYPE;
    bool on_battery = false;
};

void expect_identities(std::initializer_list<CASE_S> cases) {
    for (const CASE_S& c : cases) {
        TY_Z3_DEV_IF_S dev;
        dev.manuName = c.maker;
        dev.modeId = c.model;
        dev.ucIsTypeVaild = c.type != NO_TYPE;
        dev.ucType = uint8_t(std::max(c.type, 0));
        dev.power_source = c.on_battery ? Z3_POWER_BATTERY : Z3_POWER_MAINS;
        for (const ENDPOINT_S& endpoint : c.endpoints) {
            const uint8_t i = dev.ucEndNum++;
            dev.ucEnd[i] = endpoint.number ? endpoint.number : dev.ucEndNum;
            dev.devid[i] = endpoint.devid;
            dev.profileId[i] = endpoint.profile;
            std::ranges::copy(endpoint.clusters, dev.clusters[i].begin());
        }
        Z3_IDENTITY_S id;
        const int ret = rori_z3_dev_identify(dev, id);
        std::ostringstream text;
        if (ret != 0) text << ret;
        if (ret == 0) text << std::hex << id.uddd;
        if (id.uddd2) text << '/' << id.uddd2;
        if (ret == 0 && id.pid != "homeprod") text << ' ' << id.pid;
        if (id.is_oem) text << " oem";
        EXPECT_EQ(text.str(), c.identity)
            << c.maker << ' ' << c.model << " device " << std::hex << dev.devid[0];
    }
}

TEST(Identify, EndpointsGiveCategoryAndSubtype) {
    const ENDPOINT_S gang = {0x0100};
    expect_identities({
        {OURS, "", {gang, gang, {0x0100, {0x0019}}}, "2000202"},
        {OURS, "", {gang, GREEN_POWER}, "200"},
        {OURS, "TS0803", {gang}, "230"},
        {OURS, "", {GREEN_POWER, {0x0005}, {0x0102}}, "c00"},
        {OURS, "TS0041", {{0x0000}}, "d21"},
        {OURS, "TS0042A", {{0x0303}, {0x0303}}, "d11"},
        {OURS, "TS0726", {{0x0004}}, "895"},
        {OURS, "", {{0x0051, {0x0006, 0x0B04}}, {0x0051}}, "329"},
        {OURS, "", {{0x0009, {0x0006}}}, "430", 1},
        {OURS, "TY0009", {{0x0009, {0x0006}}}, "400"},
        {OURS, "", {{0x0101}}, "b05", 5},
        {OURS, "TS110E", {{0x0101}}, "b8e"},
        {OURS, "", {{0x0202}, GREEN_POWER}, "701", 1},
        {OURS, "TS130F", {{0x0202}}, "703", 0},
        {OURS, "", {{0x0301, {0x0201, 0x0202, 0x0402}}}, "60d"},
        {OURS, "TS0603", {{0x0301, {0x0201}}}, "20600"},
        {"RUDERUV-homeprod", "", {{0x0300, {0x0201, 0x0202, 0x0405}}}, "58a"},
        {OURS, "", {{0x0302, {0x0405}}}, "1000101", NO_TYPE, true},
        {OURS, "TS0215A", {{0x0401}}, "a80"},
        {OURS, "RH3011", {{0x0402}}, "2", 1},
        {OURS, "", {{0x0403}}, "f07"},
        {OURS, "TS1200", {{0xF000}}, "1411"},
        // Light Link means other things by three ids.
        {OURS, "", {{0x0200, {}, ZLL}}, "10000"},
        {OURS, "", {{0x0100, {}, ZLL}}, "10300"},
        {OURS, "", {{0x0000, {}, ZLL}}, "10400"},
        {OURS, "", {{0x0210, {}, ZLL}}, "10100"},
        // Our own are bound even when their endpoints say nothing.
        {"_TZ40_homeprod00", "", {{0x0005}}, "100000 homeprod00"},
    });
}

TEST(Identify, OurNamesGiveKeyAndFlags) {
    const std::vector<ENDPOINT_S> lamp = {{0x0100}};
    expect_identities({
        {"_TYSTa0_homeprod", "", lamp, "14100200"},
        {"_TYST11_homelamp00000001", "", lamp, "8100200 homelamp00000001"},
        {"_TYST11_homelamp000000012", "", lamp, "10480 dkkymuf0"},
        {"_TYZB01_homeprod", "", lamp, "200200"},
        {"_TYZB02_homeprod", "", lamp, "200200 oem"},
        {"_TZ9000_homeprod", "", lamp, "a00200"},
        {"_TZ4100_homeprod", "", lamp, "4100200"},
        {"_TZ0400_homeprod", "", lamp, "200 oem"},
        {"_TZ4400_homeprod", "", lamp, "100200"},
        {"_TZ00CE1_homeprod", "", lamp, "200/3d000000"},
        {"_TZa000_homeprod", "", lamp, "10480 dkkymuf0"},
        {"RUDE-RUV", "TH4203", {{0x0402}}, "5 DZwokOgCFbGdOykI", 5},
        {"_TYZB01_1sp3edxh", "", lamp, "-4"},
        {"_TYZB02_1sp3edxh", "", lamp, "200200 1sp3edxh oem"},
    });
}

TEST(Identify, OtherMakersGoByTheTablesOrAsStandardDevices) {
    const ENDPOINT_S sensor = {0x0402}, light = {0x0000, {}, ZLL};
    expect_identities({
        {"Bosch", "RFMS-ZBA-CHI", {sensor}, "1200011 psnbjkk3", 1, true},
        {"Bosch", "RFMS-ZBA-CHI", {sensor}, "41200013 zwjyckcw", 3, true},
        {"Bosch", "RFPR-ZBA-CHI", {sensor}, "41200010 vzuwzpma", 0, true},
        {"REXENSE", "RH3070", {{0x0402, {0x0019}}}, "2000004 JELAJzADrvGaHZmy", 1},
        {"REXENSE", "0005d0e11", {sensor}, "1000003 IEIL0fTTah89etYI", 3, true},
        {"Anybody", "X", {sensor}, "4 7lpwhSuwj3TLbndH", 4},
        {"Anybody", "X", {sensor}, "1000004 7lpwhSuwj3TLbndH", 4, true},
        {"Anybody", "X", {sensor}, "3 dosYD6a4mngzoTmn", 3},
        {"IKEA of Sweden",
         "TRADFRI bulb E27 WS opal 980lm",
         {{0x0220, {0x0019}, ZLL}},
         "2010210 yocz7cdw"},
        {"REXENSE", "", {{0x0403}}, "-1"},
        {"Anybody", "X", {light, light, light}, "10482 smgplfik"},
        {"Anybody", "X", {light, {0x0000, {}, ZLL, 3}}, "10480 dkkymuf0"},
        {"Anybody", "X", {{0x010A}, {0x010A}}, "10581 y4jnobxh"},
        {"Anybody", "X", {{0x0100, {}, ZLL}}, "10380 1jlpstyg"},
        {"Anybody", "X", {{0x010D}}, "10180 oe0cpnjg"},
        {"Anybody", "X", {{0x0200, {}, ZLL}}, "1008f jiofbkmh"},
        {"Anybody", "X", {{0x0200, {0x0300}}}, "1008f jiofbkmh"},
        {"Anybody", "a shade", {{0x0200}}, "-1"},
        {"Anybody", "no endpoints", {}, "-1"},
        {"", "X", {{0x010D}}, "-2"},
    });
}

TEST(Identify, VersionsAndFamilies) {
    EXPECT_EQ(rori_z3_dev_ver_str(UDDD_OTA_VERSION, 0x45, "Anybody"), "1.0.5");
    EXPECT_EQ(rori_z3_dev_ver_str(0, 0xFF, "_TZ"), "3.3.15");
    EXPECT_EQ(rori_z3_dev_ver_str(0, 0x45, "Anybody"), "1.0.0");
    EXPECT_TRUE(rori_z3_is_qandor_dev(0x00400210));
    EXPECT_FALSE(rori_z3_is_qandor_dev(0x00010210));
    EXPECT_FALSE(rori_z3_dp_is_cacheable(0x00000C00, 90));
    EXPECT_TRUE(rori_z3_dp_is_cacheable(0x00010C00, 90));
}

}  // namespace
