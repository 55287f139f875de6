#include "storage/rcd_table.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <cstring>
#include <map>
#include <memory>

#include "components/storage/store_test.h"
#include "runtime/bytes.h"
#include "runtime/uni_codec.h"

namespace {

using VALUES = std::map<std::string, std::string>;
using TABLE = std::unique_ptr<RcdTable>;

constexpr STORE_KEY KEY = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

class RcdTableTest : public testing::Test {
protected:
    TABLE open(uint32_t area = 1024) {
        TABLE table = std::make_unique<RcdTable>(dir.path(), "t", ext, KEY);
        EXPECT_EQ(table->open(area), 0);
        return table;
    }

    // What a restart finds.
    VALUES stored() { return values(*open()); }

    static VALUES values(RcdTable& table) {
        VALUES all;
        std::vector<std::string> keys;
        EXPECT_EQ(table.keys(keys), 0);
        for (const auto& key : keys) EXPECT_EQ(table.read(key, all[key]), 0) << key;
        return all;
    }

    META_DATA_S header() {
        META_DATA_S hd;
        std::memcpy(&hd, file_text(db).substr(0, sizeof hd).data(), sizeof hd);
        return hd;
    }

    TempDir dir;
    const std::string db = dir / "t.rdb";
    const std::string backup = dir / "t.rdb_bak";
    RCD_DB_EXT_S ext;
};

void write_all(RcdTable& table, const VALUES& values) {
    for (const auto& [key, value] : values) EXPECT_EQ(table.write(key, value), 0) << key;
}

std::string number(int i) {
    return std::to_string(i);
}

// --- format

struct PIECE_S {
    size_t offset;
    const char* hex;
};

std::string file_of(size_t size, std::initializer_list<PIECE_S> pieces) {
    std::string file(size, '\0');
    for (const auto& piece : pieces) {
        const auto bytes = uni_ascs_to_hex(piece.hex);
        file.replace(piece.offset, bytes.size(), text_of(bytes));
    }
    return file;
}

TEST_F(RcdTableTest, WritesAndReadsFilesToTheByte) {
    const struct {
        const char* what;
        bool encrypt;
        std::vector<std::string> values;  // of k1, one after the other
        std::string file;
        uint32_t crc;
    } cases[] = {
        {"plain",
         false,
         {"hello", "world!"},
         file_of(3403, {{0, "3c01eec10100000003000000aa55aa55400d0000000400004000000002000000"},
                        {64, "86a61036400d0000050000006b31"},
                        {116, "e8988471450d0000060000006b31"},
                        {160, "01"},
                        {3392, "68656c6c6f776f726c6421"}}),
         0xa7fdea34},
        {"encrypted",
         true,
         {"hello"},
         file_of(3408, {{0, "ffad1ebe0100000002000000aa55aa55400d0000000400004000000001000000"},
                        {64, "23fdd63a400d0000100000006b31"},
                        {108, "01"},
                        {3392, "5d8749e2af7531b2bf6661e9e5daf012"}}),
         0x64efc53a},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ASSERT_EQ(uni_crc32(bytes_of(c.file)), c.crc);
        ext.enable_encrypt = c.encrypt;
        {
            const TABLE table = open();
            for (const auto& value : c.values) EXPECT_EQ(table->write("k1", value), 0);
            EXPECT_EQ(table->save(), 0);
            EXPECT_EQ(table->backup(), 0);
        }
        EXPECT_EQ(file_text(db), c.file);
        EXPECT_EQ(file_text(backup), c.file);

        std::filesystem::remove(backup);
        put_file(db, c.file);
        EXPECT_EQ(stored(), (VALUES{{"k1", c.values.back()}}));
        EXPECT_EQ(file_text(db), c.file) << "reading changes nothing";
        std::filesystem::remove(db);
    }
}

// --- power, disk and damage

TEST_F(RcdTableTest, APowerCutLeavesTheOldStateOrTheNew) {
    const VALUES two = {{"a", "old a"}, {"b", "old b"}};
    VALUES many;
    for (int i = 0; i < 64; ++i) many[number(i)] = number(i);
    VALUES more = many;
    more["new"] = "value";

    const auto damage = [&](size_t at) {
        std::string file = file_text(db);
        file[at] ^= 1;
        put_file(db, file);
    };
    const struct {
        const char* what;
        std::function<void(RcdTable&)> before;  // saved
        std::function<void()> harm;             // to the closed files
        std::function<void(RcdTable&)> work;
        VALUES old_state, new_state;
    } cases[] = {
        {"create", nullptr, [&] { std::filesystem::remove(db); }, [](auto&) {}, {}, {}},
        {"write",
         [&](auto& t) { write_all(t, two); },
         nullptr,
         [](auto& t) { t.write("a", "new a"); },
         two,
         {{"a", "new a"}, {"b", "old b"}}},
        {"delete",
         [&](auto& t) { write_all(t, two); },
         nullptr,
         [](auto& t) { t.remove("a"); },
         two,
         {{"b", "old b"}}},
        {"expand", [&](auto& t) { write_all(t, many); }, nullptr,
         [](auto& t) { t.write("new", "value"); }, many, more},
        {"merge",
         [&](auto& t) {
             for (int i = 0; i < 62; ++i) t.write("a", number(i));
             write_all(t, two);
         },
         nullptr,
         [](auto& t) { t.write("b", "new b"); },
         two,
         {{"a", "old a"}, {"b", "new b"}}},
        {"backup", [&](auto& t) { write_all(t, two); }, nullptr, [](auto& t) { t.backup(); }, two,
         two},
        {"repair of a value",
         [&](auto& t) {
             write_all(t, two);
             t.backup();
         },
         [&] { damage(3392); }, [](auto&) {}, two, two},
        {"restore",
         [&](auto& t) {
             write_all(t, two);
             t.backup();
         },
         [&] { damage(20); }, [](auto&) {}, two, two},
        {"return to the copy",
         [&](auto& t) {
             write_all(t, two);
             t.copy_make();
             t.write("a", "half done");
         },
         nullptr,
         [](auto& t) { t.copy_restore(); },
         {{"a", "half done"}, {"b", "old b"}},
         two},
        {"drop",
         [&](auto& t) {
             write_all(t, two);
             t.backup();
             t.copy_make();
         },
         nullptr,
         [](auto& t) { t.drop(); },
         two,
         {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const auto prepare = [&] {
            for (const auto& file : std::filesystem::directory_iterator(dir.path()))
                std::filesystem::remove(file);
            const TABLE table = open();
            if (c.before) c.before(*table);
            EXPECT_EQ(table->save(), 0);
            if (c.harm) c.harm();
        };
        const auto work = [&] {
            const TABLE table = open();
            c.work(*table);
            table->save();
        };
        cut_everywhere(prepare, work, [&](bool done) {
            const VALUES found = stored();
            if (done)
                EXPECT_EQ(found, c.new_state);
            else
                EXPECT_THAT(found, testing::AnyOf(c.old_state, c.new_state));
        });
    }
}

TEST_F(RcdTableTest, AFailedChangeIsReportedAndLosesNothing) {
    for (int nth = 1; nth <= 6; ++nth) {
        SCOPED_TRACE(nth);
        std::filesystem::remove(db);
        const TABLE table = open();
        write_all(*table, {{"a", "old"}});
        EXPECT_EQ(table->save(), 0);

        store_fault_set(nth, STORE_FAULT_E::fail);
        const int written = table->write("a", "new");
        const int saved = table->save();
        store_fault_set(0, STORE_FAULT_E::fail);
        EXPECT_EQ(written, nth == 1 ? OPRT_RCD_WRITE_FAILED : 0);
        // The last change only syncs the folder: the file is there already.
        EXPECT_EQ(saved, nth == 1 || nth == 6 ? 0 : OPRT_RCD_WRITE_FAILED);
        const VALUES now = {{"a", nth == 1 ? "old" : "new"}};
        EXPECT_EQ(values(*table), now);
        if (nth > 1 && nth < 6) {
            EXPECT_EQ(stored(), (VALUES{{"a", "old"}}));
        }

        EXPECT_EQ(table->write("b", "next"), 0);
        EXPECT_EQ(table->save(), 0);
        VALUES both = now;
        both["b"] = "next";
        EXPECT_EQ(stored(), both);
    }
}

TEST_F(RcdTableTest, AFullDiskKeepsTheOldValue) {
    const std::string big(600, 'x');
    const TABLE table = open(4096);
    write_all(*table, {{"a", "old"}});
    EXPECT_EQ(table->save(), 0);

    signal(SIGXFSZ, SIG_IGN);
    rlimit before{};
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
    rlimit full = before;
    full.rlim_cur = 3700;
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &full), 0);
    const int written = table->write("a", big);
    const VALUES during = values(*table);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &before), 0);

    EXPECT_EQ(written, OPRT_RCD_WRITE_FAILED);
    EXPECT_EQ(during, (VALUES{{"a", "old"}}));
    EXPECT_EQ(table->write("a", big), 0);
    EXPECT_EQ(table->save(), 0);
    EXPECT_EQ(stored(), (VALUES{{"a", big}}));
}

TEST_F(RcdTableTest, DamageCostsNoMoreThanItHits) {
    const size_t first_value = 3392;
    const auto flip = [](size_t at) { return [at](std::string& file) { file[at] ^= 1; }; };
    const auto cut = [](size_t size) { return [size](std::string& file) { file.resize(size); }; };
    const VALUES all = {{"a", "one"}, {"b", "two"}, {"c", "three"}};
    const VALUES in_backup = {{"a", "one"}, {"b", "two"}};
    const struct {
        const char* what;
        std::function<void(std::string&)> harm;
        VALUES with_backup, without;
    } cases[] = {
        {"header", flip(8), in_backup, {}},
        {"table", flip(70), in_backup, {}},
        {"value that the backup has", flip(first_value), all, {{"b", "two"}, {"c", "three"}}},
        {"value that it has not", flip(first_value + 6), in_backup, in_backup},
        {"last value cut", cut(first_value + 8), in_backup, in_backup},
        {"table cut", cut(1000), in_backup, {}},
        {"empty file", cut(0), in_backup, {}},
    };
    const struct {
        const char* what;
        std::function<void(const std::string&)> harm;
        bool good;
    } backups[] = {
        {"good backup", [](const std::string&) {}, true},
        {"bad backup", [&](const std::string& path) { put_file(path, "nonsense"); }, false},
        {"no backup", [](const std::string& path) { std::filesystem::remove(path); }, false},
    };
    for (const auto& c : cases)
        for (const auto& b : backups) {
            SCOPED_TRACE(std::string(c.what) + ", " + b.what);
            std::filesystem::remove(db);
            std::filesystem::remove(backup);
            {
                const TABLE table = open();
                write_all(*table, in_backup);
                EXPECT_EQ(table->backup(), 0);
                write_all(*table, all);
                EXPECT_EQ(table->save(), 0);
            }
            std::string file = file_text(db);
            c.harm(file);
            put_file(db, file);
            b.harm(backup);
            const VALUES expected = b.good ? c.with_backup : c.without;
            EXPECT_EQ(stored(), expected);
            std::filesystem::remove(backup);
            EXPECT_EQ(stored(), expected) << "repaired for good";
        }
}

TEST_F(RcdTableTest, SurvivesFilesMadeToHarm) {
    const TABLE table = open();
    write_all(*table, {{"a", "one"}, {"b", "two"}});
    EXPECT_EQ(table->save(), 0);
    const std::string good = file_text(db);

    const VALUES only_b = {{"b", "two"}};
    const struct {
        const char* what;
        std::function<void(META_DATA_S&, RCD_INFO_S&)> harm;  // of the header, of "a"
        VALUES left;
    } cases[] = {
        // 52 times this number is 0 in 32 bits.
        {"size that wraps",
         [](auto& hd, auto&) {
             hd.rcd_max = 0x40000000;
             hd.metadata_size = 64;
         },
         {}},
        {"no table",
         [](auto& hd, auto&) {
             hd.rcd_max = hd.rcd_cnt = 0;
             hd.metadata_size = 64;
         },
         {}},
        {"more records than room", [](auto& hd, auto&) { hd.rcd_cnt = 65; }, {}},
        {"offset behind the end", [](auto&, auto& rcd) { rcd.offset = 0xFFFFFFF0; }, only_b},
        {"offset in the header", [](auto&, auto& rcd) { rcd.offset = 0; }, only_b},
        {"length behind the end", [](auto&, auto& rcd) { rcd.len = 0xFFFFFFFF; }, only_b},
        {"no length", [](auto&, auto& rcd) { rcd.len = 0; }, only_b},
        {"key without end", [](auto&, auto& rcd) { memset(rcd.key, 'k', 32 + 8); }, only_b},
    };
    ext.need_backup = false;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::string file = good;
        META_DATA_S hd;
        RCD_INFO_S rcd;
        std::memcpy(&hd, &file[0], sizeof hd);
        std::memcpy(&rcd, &file[sizeof hd], sizeof rcd);
        c.harm(hd, rcd);
        std::memcpy(&file[0], &hd, sizeof hd);
        std::memcpy(&file[sizeof hd], &rcd, sizeof rcd);
        hd.crc32 = uni_crc32(bytes_of(file).subspan(4, std::min(60 + 52 * hd.rcd_cnt, 3000u)));
        std::memcpy(&file[0], &hd.crc32, sizeof hd.crc32);
        put_file(db, file);
        const TABLE opened = open();
        EXPECT_EQ(values(*opened), c.left);
        EXPECT_EQ(opened->write("new", "value"), 0);
        EXPECT_EQ(opened->save(), 0);
        EXPECT_EQ(stored().size(), c.left.size() + 1);
    }
}

TEST_F(RcdTableTest, MendsAKeyOnlyOnce) {
    ext.need_backup = true;
    const std::string large(100'000, 'x');
    const TABLE table = open(200'000);
    EXPECT_EQ(table->write("a", large), 0);
    EXPECT_EQ(table->backup(), 0);

    std::string file = file_text(db);
    META_DATA_S hd = header();
    hd.rcd_cnt = hd.rcd_max;
    std::memcpy(&file[0], &hd, sizeof hd);
    for (uint32_t i = 0; i < hd.rcd_cnt; ++i) {
        RCD_INFO_S rcd{.offset = hd.metadata_size + i, .len = 1, .key = "a", .valid = 1};
        std::memcpy(&file[sizeof hd + i * sizeof rcd], &rcd, sizeof rcd);
    }
    hd.crc32 = uni_crc32(bytes_of(file).subspan(4, hd.metadata_size - 4));
    std::memcpy(&file[0], &hd.crc32, sizeof hd.crc32);
    put_file(db, file);
    EXPECT_EQ(values(*open(200'000)), (VALUES{{"a", large}}));
    EXPECT_LT(file_text(db).size(), 2 * file.size());
}

TEST_F(RcdTableTest, BringsNoFileBackThatWasRemovedFromOutside) {
    const TABLE table = open();
    write_all(*table, {{"a", "one"}});
    EXPECT_EQ(table->save(), 0);
    std::filesystem::remove(db);
    EXPECT_NE(table->backup(), 0);
    EXPECT_NE(table->copy_make(), 0);
    EXPECT_EQ(table->write("a", "two"), 0);
    EXPECT_EQ(table->save(), OPRT_RCD_WRITE_FAILED);
    EXPECT_EQ(table->write("a", "three"), OPRT_RCD_WRITE_FAILED);
    EXPECT_TRUE(std::filesystem::is_empty(dir.path()));
}

// --- room

TEST_F(RcdTableTest, AFullTableGrowsOrIsCompacted) {
    const struct {
        int valid;
        uint32_t rcd_max, rcd_cnt;
    } cases[] = {{48, 128, 65}, {47, 64, 48}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.valid);
        std::filesystem::remove(db);
        const TABLE table = open(64 * 1024);
        for (int i = 0; i < 64 - c.valid; ++i) EXPECT_EQ(table->write("0", "old" + number(i)), 0);
        for (int i = 0; i < c.valid; ++i) EXPECT_EQ(table->write(number(i), "v"), 0);
        EXPECT_EQ(table->write("0", "v"), 0) << "an equal value needs no room";
        EXPECT_EQ(table->save(), 0);
        EXPECT_EQ(header().rcd_max, 64u);
        EXPECT_EQ(header().rcd_cnt, 64u);

        EXPECT_EQ(table->write("new", "v"), 0);
        EXPECT_EQ(table->save(), 0);
        EXPECT_EQ(header().rcd_max, c.rcd_max);
        EXPECT_EQ(header().rcd_cnt, c.rcd_cnt);
        EXPECT_EQ(stored().size(), size_t(c.valid) + 1);
    }
}

TEST_F(RcdTableTest, TheDataAreaHoldsWhatIsValid) {
    const TABLE table = open(100);
    // Table and data area full at once, with 48 valid of 64: grows and is compacted.
    for (int i = 0; i < 16; ++i) EXPECT_EQ(table->write("0", number(10 + i)), 0);
    for (int i = 0; i < 48; ++i) EXPECT_EQ(table->write(number(i), "v"), 0);
    EXPECT_EQ(table->write("long", std::string(52, 'x')), 0);

    EXPECT_EQ(table->write("more", "v"), OPRT_RCD_FULL);
    EXPECT_EQ(table->write("0", "w"), OPRT_RCD_FULL)
        << "the old value stays until the new is there";
    EXPECT_EQ(table->remove("long"), 0);
    EXPECT_EQ(table->write("more", std::string(52, 'y')), 0);
    EXPECT_EQ(table->save(), 0);

    uint32_t area = 0;
    const auto limit_after = [&](uint32_t wanted) {
        EXPECT_EQ(open(wanted)->rawdata_max_get(area), 0);
        return area;
    };
    EXPECT_EQ(limit_after(99), 100u) << "holds more";
    EXPECT_EQ(limit_after(200), 200u);
}

TEST_F(RcdTableTest, CompactsWhenMuchIsInvalid) {
    const TABLE table = open(1 << 20);
    for (int i = 0; i < 32; ++i) EXPECT_EQ(table->write("a", number(i)), 0);
    EXPECT_FALSE(table->merge_due()) << "half the table";
    EXPECT_EQ(table->write("a", "last"), 0);
    EXPECT_TRUE(table->merge_due());
    EXPECT_EQ(table->merge_if_due(), 0);
    EXPECT_FALSE(table->merge_due());
    EXPECT_EQ(header().rcd_cnt, 1u);
    EXPECT_EQ(header().wr_count, 35u) << "creation, 33 writes, compaction";
    EXPECT_EQ(file_text(db).size(), 3392u + 4);
}

TEST_F(RcdTableTest, AnEqualValueChangesNothing) {
    const TABLE table = open();
    write_all(*table, {{"a", "one"}});
    EXPECT_EQ(table->save(), 0);
    store_fault_set(0, STORE_FAULT_E::fail);
    write_all(*table, {{"a", "one"}});
    EXPECT_EQ(table->save(), 0);
    EXPECT_EQ(store_fault_count(), 0);
}

// --- cursor

TEST_F(RcdTableTest, TheCursorWalksOverValidRecords) {
    const TABLE table = open();
    std::string key, value;
    EXPECT_EQ(table->read_cursor(nullptr, value), OPRT_RCD_NO_RECORD);
    EXPECT_EQ(table->seek(0, RCD_SET), OPRT_RCD_END);
    EXPECT_EQ(table->seek(1, RCD_CUR), OPRT_RCD_NO_CURSOR);

    for (const char* k : {"a", "b", "c", "d", "e"}) write_all(*table, {{k, k}});
    write_all(*table, {{"b", "new"}});
    EXPECT_EQ(table->remove("d"), 0);  // left: a c e b

    std::string walked;
    int ret = table->seek(0, RCD_SET);
    for (ret = table->read_cursor(&key, value); ret == 0; ret = table->read_next(&key, value))
        walked += key + "=" + value + " ";
    EXPECT_EQ(walked, "a=a c=c e=e b=new ");
    EXPECT_EQ(ret, OPRT_RCD_END);

    const struct {
        int offset;
        RCD_WHENCE_E whence;
        int ret;
        const char* key;  // where the cursor is then
    } moves[] = {
        {-1, RCD_SET, OPRT_INVALID_PARM, "b"},
        {1, RCD_END, OPRT_INVALID_PARM, "b"},
        {0, RCD_WHENCE_E(3), OPRT_RCD_BAD_WHENCE, "b"},
        {0, RCD_END, 0, "b"},
        {-1, RCD_END, 0, "e"},
        {5, RCD_CUR, OPRT_RCD_OUT_OF_RANGE, "e"},
        {-2, RCD_CUR, 0, "a"},
        {-1, RCD_CUR, OPRT_RCD_BEGIN, "a"},
        {1, RCD_SET, 0, "c"},
    };
    for (const auto& m : moves) {
        SCOPED_TRACE(number(m.offset) + " from " + number(m.whence));
        EXPECT_EQ(table->seek(m.offset, m.whence), m.ret);
        EXPECT_EQ(table->read_cursor(&key, value), 0);
        EXPECT_EQ(key, m.key);
    }
    EXPECT_EQ(table->remove("c"), 0);
    EXPECT_EQ(table->read_cursor(&key, value), 0);
    EXPECT_EQ(key, "e") << "moves on from a record that is gone";
}

}  // namespace
