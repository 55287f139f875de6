#include "tal_zigbee_host_slabs/ncp/ncp_update.h"

#include "storage/store_file.h"
#include "tests/components/tal_zigbee_host_slabs/ncp/ncp_world.h"

namespace {

using std::filesystem::exists;

class NcpUpdate : public NcpWorld {
protected:
    int update(const std::string& image) {
        put_file(paths.ncp_image, image);
        return ncpBootloadLaunch(paths.ncp_image);
    }
    void put_backup(const std::string& image) {
        put_file(paths.backup_image, image);
        put_file(paths.backup_marker, "1\n");
    }
    void put_package(const std::string& image) {
        put_file(paths.package_image, image);
        put_file(paths.package_marker, "1\n");
    }
    bool no_pair() { return std::filesystem::is_empty(paths.backup_dir); }
    bool comes_up_with(uint16_t firmware) {
        return run_until(host_ncp_ready) && radio.state().firmware == firmware;
    }
};

TEST_F(NcpUpdate, FlashesAnImageOfAnySize) {
    const struct {
        size_t size;
        int naks, blocks;
    } cases[] = {{300, 4, 3}, {256, 0, 2}, {300 * 128 + 1, 0, 301}};
    ASSERT_TRUE(start_with_network());
    uint16_t version = 0x1100;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        radio.fault(R"({"nak":)" + std::to_string(c.naks) + "}");
        EXPECT_EQ(update(StandInRadio::firmware(++version, c.size)), 1);
        EXPECT_EQ(radio.state().blocks, c.blocks);
        EXPECT_TRUE(no_pair() && !exists(paths.ncp_image));
        ASSERT_TRUE(comes_up_with(version));
    }
    EXPECT_EQ(emberAfNetworkState(), ZB_JOINED);
    EXPECT_EQ(reboots, 0) << "who has ordered it decides";
}

TEST_F(NcpUpdate, LeavesTheRadioAloneWhenItCannotBegin) {
    plug_in();
    ASSERT_TRUE(start());
    const std::string image = StandInRadio::firmware(0x1100, 300);
    EXPECT_EQ(update(image.substr(0, 200)), 0);
    std::string empty = image.substr(0, 62);
    empty.replace(52, 10,
                  std::string("\x3E\0\0\0\0\0\0\0\0\0", 10));  // the sizes of file and element
    EXPECT_EQ(update(empty), 0);
    EXPECT_TRUE(logged("Failed to get offset and size"));
    for (const int change : {2, 7}) {  // in the image, in the marker
        store_fault_set(change, STORE_FAULT_E::fail);
        EXPECT_EQ(update(image), 0);
        EXPECT_TRUE(no_pair());
    }
    EXPECT_FALSE(logged("Launching"));

    radio.fault(R"({"refuse":{"id":143,"status":1,"count":1}})");
    EXPECT_EQ(update(image), 0);
    EXPECT_TRUE(no_pair() && host_ncp_ready());
    EXPECT_EQ(radio.state().resets, 1);
}

TEST_F(NcpUpdate, FinishesAnUpdateThatHasFailed) {
    plug_in();
    ASSERT_TRUE(start());
    uint16_t version = 0x1100;
    for (const char* fault : {R"({"nak":5})", R"({"stall":2})"}) {
        SCOPED_TRACE(fault);
        radio.fault(fault);
        reboots = 0;
        EXPECT_EQ(update(StandInRadio::firmware(++version, 300)), 0);
        EXPECT_TRUE(exists(paths.backup_image) && exists(paths.backup_marker));
        ASSERT_TRUE(comes_up_with(version));
        EXPECT_TRUE(no_pair() && !exists(dir / "ugcoo"));
        EXPECT_EQ(reboots, 1);
    }
}

TEST_F(NcpUpdate, TriesARefusedImageOnceWhileTheRadioWorks) {
    plug_in();
    radio.fault(R"({"nak":1000})");
    put_backup(StandInRadio::firmware(0x1100, 300));
    EXPECT_FALSE(start());
    EXPECT_TRUE(comes_up_with(0x100A));
    EXPECT_EQ(reboots, 0);
    EXPECT_TRUE(exists(paths.backup_marker));
}

TEST_F(NcpUpdate, PrefersTheBackupAndDropsAPackageThatIsOlder) {
    plug_in({.firmware = 0x1007});
    put_backup(StandInRadio::firmware(0x1100, 300));
    put_package(StandInRadio::firmware(0x1008, 300));
    EXPECT_FALSE(start());
    EXPECT_TRUE(exists(paths.package_marker));
    EXPECT_TRUE(comes_up_with(0x1100) && no_pair());
    EXPECT_EQ(reboots, 1);
}

TEST_F(NcpUpdate, IgnoresHalfAPairAndRemovesABrokenOne) {
    plug_in({.firmware = 0x1007});
    put_file(paths.backup_image, StandInRadio::firmware(0x1100, 300));
    put_package(StandInRadio::firmware(0x1008, 300).substr(0, 200));
    EXPECT_TRUE(start());
    EXPECT_EQ(radio.state().firmware, 0x1007);
    EXPECT_FALSE(exists(paths.package_image) || exists(paths.package_marker));
}

struct PACKAGE_CASE_S {
    uint16_t firmware;
    uint8_t protocol;
    bool flashed;
};
class NcpPackage : public NcpUpdate, public testing::WithParamInterface<PACKAGE_CASE_S> {};

TEST_P(NcpPackage, ReplacesFirmwareThatIsOldOrForeign) {
    const PACKAGE_CASE_S c = GetParam();
    plug_in({.firmware = c.firmware, .protocol = c.protocol});
    put_package(StandInRadio::firmware(0x1009, 300));
    EXPECT_EQ(start(), !c.flashed);
    EXPECT_EQ(reboots, c.flashed);
    EXPECT_TRUE(no_pair() && comes_up_with(c.flashed ? 0x1009 : c.firmware));
}

const PACKAGE_CASE_S PACKAGE_CASES[] = {
    {0x1007, 7, true}, {0x1008, 7, false}, {0x2000, 8, true}, {0x1000, 6, true}, {0x1000, 4, true}};
INSTANTIATE_TEST_SUITE_P(, NcpPackage, testing::ValuesIn(PACKAGE_CASES));

void PrintTo(const PACKAGE_CASE_S& c, std::ostream* out) {
    *out << "firmware_" << std::hex << c.firmware << "_protocol_" << int{c.protocol};
}

}  // namespace
