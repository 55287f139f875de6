// The bytes of archives, which stored backups and other gateways rely on.
#include <numeric>

#include "gateway_replacement/archive/contents.h"
#include "gateway_replacement/archive/device_entries.h"
#include "gateway_replacement/archive/device_list.h"
#include "gateway_replacement/archive/take_over.h"
#include "group_scene/group_scene_table.h"
#include "runtime/aes128.h"
#include "runtime/uni_codec.h"
#include "storage/rcd_db.h"
#include "tests/components/gateway_replacement/replacement_world.h"
#include "tests/mutator.h"

namespace {

using namespace std::string_literals;

const ARCHIVE SMALL = {{"devflag.ini", "1"}};

std::string hex(std::string_view bytes) {
    return uni_hex_to_ascs(bytes_of(bytes));
}

TEST(Archive, HasItsBytes) {
    const std::string tar = ty_tar_finalize(SMALL);
    ASSERT_EQ(tar.size(), 2048U);
    EXPECT_EQ(uni_crc32(bytes_of(tar)), 0x9183C376);
    EXPECT_EQ(tar.substr(148, 8), "003250\0 "s);

    std::string file;
    ASSERT_EQ(backup_file_seal(tar, KEY, {{BACKUP_TAR_PLAIN, 1}}, file), 0);
    ASSERT_EQ(file.size(), 2192U);
    EXPECT_EQ(hex(file.substr(0, 128)), "55AAAA550100010100" + std::string(2 * 119, '0'));
    EXPECT_EQ(hex(file.substr(128, 16)), "3DC14C8D7B8F7F6FE8CF8A67D2682B1E");
    EXPECT_EQ(hex(file.substr(2176)), "8B8905E9ECA95944A6D91AE5DE47B2EC");

    BACKUP_S opened;
    ASSERT_EQ(backup_file_open(file, KEY + "and more"s, opened), BACKUP_OPEN_E::opened);
    EXPECT_EQ(opened.archive, SMALL);
    EXPECT_EQ(opened.app_ver, 1);

    std::string packed;
    ASSERT_EQ(backup_file_pack(SMALL, packed), 0);
    EXPECT_EQ(hex(packed.substr(0, 2)), "78DA");
}

TEST(Archive, IsListedByTheSystemsTarAndReadsOnlyItsPlainFiles) {
    const TempDir dir;
    put_file(dir / "ours.tar", ty_tar_finalize({{"empty", ""}, {"long", std::string(513, 'x')}}));
    const std::string script =
        "cd " + dir.path() + " && tar -tf ours.tar >names && mkdir -p in/sub && cd in && " +
        "printf 1 >file && printf 2 >sub/deep && printf 3 >../up && ln -s /etc/passwd link && " +
        "tar -cPf ../theirs.tar ./file ./link ./sub ../up " + dir.path() + "up && " +
        "printf 4 >file && tar -rPf ../theirs.tar file && gzip ../theirs.tar";
    ASSERT_EQ(std::system(script.c_str()), 0);
    EXPECT_EQ(file_text(dir / "names"), "empty\nlong\n");

    std::string legacy;
    ASSERT_EQ(backup_file_seal(file_text(dir / "theirs.tar.gz"), KEY, std::nullopt, legacy), 0);
    BACKUP_S opened = {{}, 9};
    ASSERT_EQ(backup_file_open(legacy, KEY, opened), BACKUP_OPEN_E::opened);
    EXPECT_EQ(opened.archive, (ARCHIVE{{"file", "1"}}));
    EXPECT_EQ(opened.app_ver, 0);

    EXPECT_EQ(rori_gw_flt_rpl_file_backup("../up", dir / "in", opened.archive), -2);
    EXPECT_EQ(rori_gw_flt_rpl_file_restore("in/file", dir.path(), opened.archive), -2);
}

TEST(Archive, RefusesWhatIsCutDamagedOrTooBig) {
    BACKUP_S opened;
    const std::string file = sealed(SMALL);
    for (size_t size = 0; size < file.size(); ++size)
        EXPECT_NE(backup_file_open(file.substr(0, size), KEY, opened), BACKUP_OPEN_E::opened)
            << size;

    std::string tar = ty_tar_finalize(SMALL);
    for (size_t size = 0; size < 1536; ++size)
        EXPECT_FALSE(ty_tar_read(tar.substr(0, size))) << size;
    EXPECT_FALSE(ty_tar_read(ty_tar_finalize({{"big", std::string(4000, 'x')}}).substr(0, 2048)));
    tar[0] ^= 1;
    EXPECT_FALSE(ty_tar_read(tar));

    std::string packed, plain;
    ASSERT_EQ(ty_tar_compress_file(std::string(TAR_PLAIN_MAX, '\0'), packed), 0);
    EXPECT_EQ(ty_tar_uncompress_file(packed, plain), 0);
    ASSERT_EQ(ty_tar_compress_file(std::string(TAR_PLAIN_MAX + 1, '\0'), packed), 0);
    EXPECT_NE(ty_tar_uncompress_file(packed, plain), 0);
    EXPECT_NE(backup_file_pack({{"big", std::string(TAR_PLAIN_MAX, '\0')}}, packed), 0);

    // Only the last byte of this padding is right.
    std::vector<uint8_t> block(AES128_BLOCK);
    block.back() = 2;
    ASSERT_EQ(aes128_cbc_encode_raw(block, bytes_of(KEY).first<16>(),
                                    bytes_of("QomeBirchVantPel").first<16>(), block),
              0);
    EXPECT_EQ(backup_file_open(text_of(block), KEY, opened), BACKUP_OPEN_E::not_decrypted);
}

TEST_F(Replacement, ADumpGoesBackIntoItsTableWholeOrNotAtAll) {
    start();
    const std::string dump(text_of(
        uni_ascs_to_hex("00010000190000000d000000" + hex("zig_smb_param") + "0400000064000000")));
    std::string again;
    for (size_t size = 5; size < dump.size(); ++size)
        EXPECT_EQ(change_normal_to_rcd(dump + dump.substr(4, size - 4), "table"), -2) << size;
    EXPECT_EQ(change_rcd_to_normal("table", again), OPRT_NOT_FOUND);
    ASSERT_EQ(change_normal_to_rcd(dump, "table"), 0);
    ASSERT_EQ(change_rcd_to_normal("table", again), 0);
    EXPECT_EQ(again, dump);
}

TEST_F(Replacement, ADevicesEntriesHaveTheirText) {
    start();
    ZG_RPL_DEV_INFO_S lamp = {LAMP,  {table_entry(LAMP)}, {}, LAMP_UDDD, 0, "1.0.5",
                              false, "homelight0000001"};
    std::string entry = "1a2b 1 100 1 0 0 0 0 0 1 a0 0 6 19 ";
    for (int i = 0; i < 17; ++i) entry += "ffff ";
    entry += "2 ";
    const std::string rest = "2600200 0 1.0.5 0 homelight0000001 \r\nffffffff\r\n";
    ARCHIVE archive;
    ASSERT_EQ(__create_file_new_dev_info(lamp, archive), 0);
    EXPECT_EQ(*archive_find(archive, "new_dev_inf_extra"), "1 " + entry + rest);

    lamp.endpoints.push_back(table_entry(LAMP, 2));
    ASSERT_EQ(__create_file_new_dev_info(lamp, archive = {}), 0);
    EXPECT_EQ(__read_file_new_dev_info(archive)->endpoints, lamp.endpoints);
    lamp.sw_ver = "";
    EXPECT_NE(__create_file_new_dev_info(lamp, archive), 0);

    std::string many = "21 ";
    for (int i = 0; i < 21; ++i) many += entry;
    for (const std::string& text :
         {"0 " + rest, "2 " + entry + rest, many + rest, "1 zz" + entry + rest,
          "2 " + entry + "1a2b 1 100 2" + entry.substr(12) + rest,
          "1 " + entry + "2600200 0 1.0.5 0 \r\nffffffff\r\n", ""s})
        EXPECT_FALSE(__read_file_new_dev_info({{"new_dev_inf_extra", text}})) << text;
}

// The sum of its bytes, with blanks in the place of the sum.
void mend_first_header(std::string& tar) {
    constexpr size_t HEADER_BYTES = 512, SUM_AT = 148, SUM_BYTES = 8;
    if (tar.size() < HEADER_BYTES) return;
    tar.replace(SUM_AT, SUM_BYTES, SUM_BYTES, ' ');
    const auto header = bytes_of(tar).first(HEADER_BYTES);
    snprintf(&tar[SUM_AT], SUM_BYTES, "%06o", std::accumulate(header.begin(), header.end(), 0U));
}

TEST(Archive, SurvivesSpoiltInput) {
    const std::string sound = ty_tar_finalize(SMALL);
    fuzz([&](Mutator& mutate) {
        std::string tar = mutate.text(sound.substr(0, 160)) + sound.substr(160), packed, file;
        mend_first_header(tar);
        EXPECT_EQ(ty_tar_compress_file(tar, packed), 0);
        if (mutate.one_in(4)) packed = mutate.text(packed) + '\0';
        EXPECT_EQ(backup_file_seal(packed, KEY, {{BACKUP_TAR_COMPRESSED, 1}}, file), 0);
        BACKUP_S opened;
        return backup_file_open(mutate.one_in(4) ? mutate.text(file) : file, KEY, opened) ==
               BACKUP_OPEN_E::opened;
    });
}

TEST_F(Replacement, TheFilesOfAnArchiveSurviveSpoiltInput) {
    start();
    ARCHIVE sound = other_home();
    ASSERT_EQ(__create_file_new_dev_info(
                  {LAMP, {table_entry(LAMP)}, {}, LAMP_UDDD, 0, "1.0.5", false, "product"}, sound),
              0);
    fuzz([&](Mutator& mutate) {
        ARCHIVE archive = sound;
        std::string& bytes = archive[mutate.below(archive.size())].bytes;
        bytes = mutate.json(bytes);
        const bool readable[] = {
            contents_check({CONTENTS_DEVICE_TABLE, CONTENTS_RECORDS, CONTENTS_GROUPS}, archive),
            archive_has_device_table(archive),
            archive_network(archive).has_value(),
            __dev_inf_extra_parse(archive).has_value(),
            __read_file_new_dev_info(archive).has_value(),
            grp_sce_list_parse(*archive_find(archive, "grp_sce_save_file")).has_value()};
        return std::ranges::count(readable, false) == 0;
    });
}

}  // namespace
