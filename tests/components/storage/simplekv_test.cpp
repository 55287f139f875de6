/*
 * Checks SimpleKv both through its calls and through the bytes it leaves on disk. kv_file builds
 * data files by hand, so that tests can compare a written file with them or let the store open
 * old, damaged and contradictory ones. Each test has a directory of its own, and a further open()
 * on it stands for a restart, which shows what really reached the disk. The fault tests let the
 * store's changes to the disk fail or be cut off at one position after another, then compare the
 * values left with those before and after the operation.
 */
#include "storage/simplekv.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <cstring>
#include <future>
#include <map>
#include <set>
#include <thread>

#include "components/storage/store_test.h"
#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "runtime/workq.h"
#include "storage/rori_ws_db.h"
#include "tests/eventually.h"

namespace {

using KV_PTR = std::shared_ptr<SimpleKv>;
using VALUES = std::map<std::string, std::string>;

constexpr STORE_KEY KEY = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
// What "hello" becomes under KEY: five bytes turn into 16. Tests that look for these bytes in a
// file put KEY into the key file first, as a new store otherwise makes a random key.
const std::string HELLO_STORED = "\x5d\x87\x49\xe2\xaf\x75\x31\xb2\xbf\x66\x61\xe9\xe5\xda\xf0\x12";

uint32_t crc(const std::string& text) {
    return uni_crc32(bytes_of(text));
}

// One entry for kv_file. The stored bytes go into the file as they are, so the tests pass plain
// text for versions 0 and 1 and encrypted bytes for version 2.
struct SLOT_S {
    std::string key;
    uint32_t valid;
    std::string stored;
};

// A data file as other versions of the software write it.
std::string kv_file(uint32_t version, uint32_t wr_count, const std::vector<SLOT_S>& slots,
                    uint32_t hd_size = 28700, uint32_t slots_max = 512) {
    std::string table, areas;
    for (const auto& [key, valid, stored] : slots) {
        MAG_REC_S slot;
        slot.valid = valid;
        key.copy(slot.key, sizeof slot.key);
        // Areas are larger than their value: 5 bytes give (69 & ~3) + 4 = 72, and 16 bytes give
        // 84. Offsets and file sizes in the tests below build on these two numbers.
        slot.size = uint32_t((stored.size() + 64) & ~size_t{3}) + 4;
        slot.start = uint32_t(hd_size + areas.size());
        slot.datalen = uint16_t(stored.size());
        slot.crc32 = crc(stored);
        table.append(reinterpret_cast<const char*>(&slot), sizeof slot);
        areas += stored + std::string(slot.size - stored.size(), '\0');
    }
    const uint32_t fields[] = {version,    wr_count,  hd_size,
                               0x55AA55AA, slots_max, uint32_t(slots.size())};
    std::string head(reinterpret_cast<const char*>(fields), sizeof fields);
    head += table;
    // The checksum covers the six fields and the used slots, but not the zeros behind them. It is
    // taken before it is put in front, where it moves the first slot to offset 28.
    const uint32_t sum = crc(head);
    head.insert(0, reinterpret_cast<const char*>(&sum), sizeof sum);
    // A full table just fits, as 28 + 512 * 56 = 28700; a header of 2048 bytes has room for 36
    // slots.
    head.resize(hd_size);
    return head + areas;
}

class SimpleKvTest : public testing::Test {
protected:
    TempDir dir;
    const std::string data = dir / "rori_user.db";
    const std::string backup = dir / "rori_user.db_bak";
    const std::string key_file = dir / "rori_enckey.db";

    // A backup that is still running must not meet the end of the directory.
    void TearDown() override {
        // Works because this job is queued behind a backup that is pending or running. The
        // directory is still there, since the fixture's members are destroyed only after this
        // call.
        std::promise<void> idle;
        ASSERT_EQ(tal_workq_schedule(WORKQ_SYSTEM, [&] { idle.set_value(); }), 0);
        idle.get_future().wait();
    }

    // As after a restart.
    KV_PTR open(int backup_ms = 120000) {
        // The default of two minutes keeps the timed backup out of tests that do not ask for a
        // shorter time.
        KV_PTR kv;
        EXPECT_EQ(SimpleKv::open(dir.path(), KEY, kv, backup_ms), 0);
        return kv;
    }

    // The key file holds the key with its bytes in reverse order.
    void put_key() { put_file(key_file, std::string(KEY.rbegin(), KEY.rend())); }

    // Looks for these four keys only, and leaves out a damaged value just like a missing one.
    static VALUES values(SimpleKv& kv) {
        VALUES all;
        for (const char* key : {"a", "b", "c", "new"})
            if (std::string value; kv.read(key, value) == 0) all[key] = value;
        return all;
    }
};

TEST_F(SimpleKvTest, WritesItsFileByteForByte) {
    put_key();
    ASSERT_EQ(open()->write("ab", "hello"), 0);
    const std::string file = file_text(data);
    // The header takes 28700 bytes and the one area 84.
    EXPECT_EQ(file.size(), 28784u);
    EXPECT_EQ(crc(file), 0x923590ecu);
    EXPECT_EQ(file, kv_file(2, 2, {{"ab", 1, HELLO_STORED}}));
    EXPECT_EQ(file_text(key_file), file_text(key_file + "_bak"));

    const KV_PTR kv = open();
    std::string value;
    EXPECT_EQ(kv->read("ab", value), 0);
    EXPECT_EQ(value, "hello");
    EXPECT_EQ(kv->backup(), 0);
    EXPECT_EQ(file_text(backup), file);
}

TEST_F(SimpleKvTest, AChangeCostsOneFileReplacementAndAnEqualValueNothing) {
    constexpr int REPLACEMENT = 5;  // create, write, sync, rename, sync the folder
    const KV_PTR kv = open();
    ASSERT_EQ(kv->write("a", "old"), 0);
    // The second round writes the value that the first has stored, so it may not touch the disk.
    for (const int changes : {REPLACEMENT, 0}) {
        // Position 0 lets no change fail, but starts the count again.
        store_fault_set(0, STORE_FAULT_E::fail);
        EXPECT_EQ(kv->write("a", "new"), 0);
        EXPECT_EQ(store_fault_count(), changes);
    }
}

TEST_F(SimpleKvTest, ConvertsOldFiles) {
    // The deleted entry still has its text in the file, and the conversion must remove that too.
    const std::string v1 = kv_file(1, 3, {{"ab", 1, "hello"}, {"old", 0, "secret"}});
    const std::string v0 = kv_file(0, 1, {{"ab", 1, "hello"}}, 2048, 36);
    ASSERT_EQ(crc(v1), 0xab8c3d99u);
    ASSERT_EQ(crc(v0), 0xa70b010du);
    // A conversion keeps the areas and puts them behind a header of full length: 28700 + 2 * 72 =
    // 28844 for version 1. The 16 encrypted bytes of "hello" find room in the 72 bytes that the
    // plain text had.
    const struct {
        const char* what;
        std::string file;
        size_t size;
    } cases[] = {
        {"version 1", v1, 28844},
        {"version 0", v0, 28772},
        {"short header, already encrypted", kv_file(2, 1, {{"ab", 1, HELLO_STORED}}, 2048, 36),
         28784},
        {"all deleted", kv_file(1, 3, {{"ab", 0, "hello"}}), 28772},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        put_key();
        put_file(data, c.file);
        std::string value;
        const bool live = std::string_view(c.what) != "all deleted";
        EXPECT_EQ(open()->read("ab", value), live ? 0 : OPRT_NOT_FOUND);
        const std::string file = file_text(data);
        EXPECT_EQ(file.size(), c.size);
        EXPECT_EQ(file.find("secret"), file.npos);
        if (!live) continue;
        EXPECT_EQ(value, "hello");
        EXPECT_EQ(file.substr(28700, 16), HELLO_STORED);
        EXPECT_EQ(open()->read("ab", value), 0);  // not encrypted twice
        EXPECT_EQ(value, "hello");
    }
    std::string damaged = v1;
    // Turns the e of "hello" into a d, so the value no longer matches its checksum. The search is
    // for "llo", which this change leaves intact.
    damaged[28701] ^= 1;
    put_file(data, damaged);
    (void)open();
    EXPECT_EQ(file_text(data).find("llo"), std::string::npos) << "plain text stays";

    put_file(data, v1);
    std::filesystem::remove(backup);
    (void)open();
    // The area of "secret", 72 bytes from 28700 + 72, is overwritten and not cut off.
    EXPECT_EQ(file_text(data).substr(28772), std::string(72, 'X'));
    // The end of the first slot, from 28 + 40: area size 72, start 28700, length 16 and the
    // checksum of the encrypted bytes.
    const std::string slot("\x48\0\0\0\x1c\x70\0\0\x10\0\0\0\x23\xfd\xd6\x3a", 16);
    EXPECT_EQ(file_text(data).substr(68, 16), slot);
}

// --- every operation, interrupted and failing at every change of the disk

const std::string LONG(500, 'x');

// The values in after are those expected once run has succeeded. Operations that only rearrange or
// copy the files have BEFORE there.
struct OPERATION_S {
    const char* what;
    std::function<int(SimpleKv&)> run;
    VALUES after;
};

// OPERATIONS copies this and LONG while the globals are set up, in the order of their definition,
// so both have to stay above it.
const VALUES BEFORE = {{"a", "alpha"}, {"b", "beta"}};
const OPERATION_S OPERATIONS[] = {
    {"new key",
     [](SimpleKv& kv) { return kv.write("new", "1"); },
     {{"a", "alpha"}, {"b", "beta"}, {"new", "1"}}},
    {"in place", [](SimpleKv& kv) { return kv.write("a", "1"); }, {{"a", "1"}, {"b", "beta"}}},
    {"moved to a larger area",
     [](SimpleKv& kv) { return kv.write("a", LONG); },
     {{"a", LONG}, {"b", "beta"}}},
    {"delete", [](SimpleKv& kv) { return kv.remove("a"); }, {{"b", "beta"}}},
    {"delete by prefix", [](SimpleKv& kv) { return kv.fuzzy_remove(""); }, {}},
    {"rebuild", [](SimpleKv& kv) { return kv.rebuild(); }, BEFORE},
    {"format", [](SimpleKv& kv) { return kv.format(); }, {}},
    {"backup", [](SimpleKv& kv) { return kv.backup(); }, BEFORE},
};

class SimpleKvFaultTest : public SimpleKvTest {
protected:
    std::string start;
    void SetUp() override {
        ASSERT_EQ(in_child([&] {
                      const KV_PTR kv = open();
                      // Leaves a deleted slot with a large area ahead of "a" and "b", so that the
                      // operations meet free space as well as live values.
                      ASSERT_EQ(kv->write("gone", LONG), 0);
                      for (const auto& [key, value] : BEFORE) ASSERT_EQ(kv->write(key, value), 0);
                      ASSERT_EQ(kv->remove("gone"), 0);
                  }),
                  0);
        // Encrypted with the key in the key file, which restart() therefore leaves alone.
        start = file_text(data);
    }
    void restart() {
        put_file(data, start);
        std::filesystem::remove(backup);
    }
};

TEST_F(SimpleKvFaultTest, PowerCutLeavesTheOldOrTheNewState) {
    for (const auto& op : OPERATIONS) {
        SCOPED_TRACE(op.what);
        // Opening belongs to the part that is cut, so its own changes to the disk are hit as well.
        cut_everywhere([&] { restart(); }, [&] { (void)op.run(*open()); },
                       [&](bool done) {
                           const VALUES left = values(*open());
                           // A cut may come after the new file is in place, so the new state is
                           // right even if the operation did not end. The old state is right only
                           // in that case.
                           EXPECT_TRUE(left == op.after || (!done && left == BEFORE));
                       });
    }
}

TEST_F(SimpleKvFaultTest, FailedChangeChangesNothing) {
    for (const auto& op : OPERATIONS) {
        SCOPED_TRACE(op.what);
        // The count of the last run decides whether there is another position to try. Starting
        // with changes equal to nth lets the first run happen.
        for (int nth = 1, changes = nth; nth <= changes; ++nth) {
            SCOPED_TRACE("failure at change " + std::to_string(nth));
            restart();
            const KV_PTR kv = open();
            store_fault_set(nth, STORE_FAULT_E::fail);
            const int ret = op.run(*kv);
            // Has to come before the next call, which sets the count back.
            changes = store_fault_count();
            store_fault_set(0, STORE_FAULT_E::fail);
            // An operation may succeed in spite of the fault, and then its whole effect must be
            // there; otherwise none of it.
            const VALUES& expected = ret == 0 ? op.after : BEFORE;
            // The store that met the fault and a fresh one reading the file must agree.
            EXPECT_EQ(values(*kv), expected);
            EXPECT_EQ(values(*open()), expected);
            EXPECT_EQ(kv->write("c", "next"), 0);
        }
    }
}

TEST_F(SimpleKvFaultTest, PowerCutWhileOpeningLosesNothing) {
    const std::string plain = kv_file(1, 9, {{"a", 1, "alpha"}, {"x", 0, "x"}, {"b", 1, "beta"}});
    std::string broken = start;
    // Offset 30 lies in the first slot, so the index no longer matches its checksum and the values
    // have to come from the backup.
    broken[30] ^= 1;
    const struct {
        const char* what;
        std::string data_file, backup_file;
    } cases[] = {
        {"conversion", plain, ""},
        {"conversion of the backup", "", plain},
        {"recovery", broken, start},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        cut_everywhere(
            [&] {
                std::filesystem::remove(data);
                std::filesystem::remove(backup);
                if (!c.data_file.empty()) put_file(data, c.data_file);
                if (!c.backup_file.empty()) put_file(backup, c.backup_file);
            },
            [&] { (void)open(); }, [&](bool) { EXPECT_EQ(values(*open()), BEFORE); });
    }
    // A first start, with no file at all. The check empties the directory for the next round, so
    // there is nothing to prepare.
    TempDir fresh;
    cut_everywhere([] {},
                   [&] {
                       KV_PTR kv;
                       (void)SimpleKv::open(fresh.path(), KEY, kv);
                   },
                   [&](bool) {
                       KV_PTR kv;
                       ASSERT_EQ(SimpleKv::open(fresh.path(), KEY, kv), 0);
                       EXPECT_EQ(kv->write("a", "1"), 0);
                       std::filesystem::remove_all(fresh.path());
                       std::filesystem::create_directory(fresh.path());
                   });
}

TEST_F(SimpleKvFaultTest, FullDiskFailsTheWriteOnly) {
    const KV_PTR kv = open();
    // Without this the signal for a file over the limit would end the process instead of letting
    // the write fail.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    // A write replaces the whole file, which is longer than 28800 bytes because the area of "gone"
    // takes over 500 behind the header. The hard limit stays as it is, since a process without
    // privileges could not raise it again.
    const rlimit full{28800, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_EQ(kv->write("a", "omega"), KVS_WRITE_FAILED);
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(values(*kv), BEFORE);
    EXPECT_EQ(kv->write("a", "omega"), 0);
    EXPECT_EQ(values(*open())["a"], "omega");
}

TEST_F(SimpleKvFaultTest, FullDiskHidesNoMoreThanTheDamagedValue) {
    std::string file = start;
    MAG_REC_S a;  // behind "gone"
    // Reads the second slot, whose start gives the place of the value without working out the size
    // of the area before it.
    std::memcpy(&a, &file[sizeof(DATA_HD_S) + sizeof a], sizeof a);
    file[a.start] ^= 1;
    put_file(data, file);
    KV_PTR kv;
    // Opening has to succeed although its second change to the disk fails, and may then miss only
    // the value that is damaged anyway.
    store_fault_set(2, STORE_FAULT_E::fail);
    EXPECT_EQ(SimpleKv::open(dir.path(), KEY, kv), 0);
    store_fault_set(0, STORE_FAULT_E::fail);
    std::string value;
    EXPECT_EQ(kv->read("a", value), KVS_DAMAGED);
    EXPECT_EQ(values(*kv), (VALUES{{"b", "beta"}}));
    EXPECT_EQ(kv->write("a", "again"), 0);
    EXPECT_EQ(values(*open()), (VALUES{{"a", "again"}, {"b", "beta"}}));
}

TEST_F(SimpleKvFaultTest, LackOfDescriptorsIsNoDamage) {
    (void)open();  // its threads have what they need
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // No further file can be opened. This must be reported as an error and not be taken for
    // damaged or missing data that have to be replaced.
    const rlimit none{0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    KV_PTR kv;
    EXPECT_NE(SimpleKv::open(dir.path(), KEY, kv), 0);
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_EQ(file_text(data), start);
    EXPECT_EQ(values(*open()), BEFORE);
}

TEST_F(SimpleKvFaultTest, WipedDataStayWiped) {
    const KV_PTR kv = open();
    // The file is cut and then removed under an open store. Neither a write nor a backup may bring
    // it back from what that store still knows.
    std::filesystem::resize_file(data, 10);
    EXPECT_EQ(kv->write("a", "1"), KVS_WRITE_FAILED);
    std::filesystem::remove(data);
    EXPECT_EQ(kv->write("a", "1"), KVS_WRITE_FAILED);
    EXPECT_NE(kv->backup(), 0);
    EXPECT_FALSE(std::filesystem::exists(data));
    EXPECT_FALSE(std::filesystem::exists(backup));
}

// --- damaged files

enum DAMAGE_E { NONE, VERSION, INDEX, VALUE_A, CUT_IN_A, CUT_HEADER, MISSING };

// Leaves the checksums as they were, so that they no longer match. The offsets expect "a" in the
// first slot: 30 lies in that slot, 28700 is the first byte of its value and 28705 is inside the
// value.
void damage(const std::string& path, DAMAGE_E how) {
    std::string file = file_text(path);
    if (how == MISSING) std::filesystem::remove(path);
    if (how == NONE || how == MISSING) return;
    // Version 2 becomes 0, the number of an old format.
    if (how == VERSION) file[4] ^= 2;
    if (how == INDEX) file[30] ^= 1;
    if (how == VALUE_A) file[28700] ^= 1;
    if (how == CUT_IN_A) file.resize(28705);
    if (how == CUT_HEADER) file.resize(100);
    put_file(path, file);
}

TEST_F(SimpleKvTest, DamageCostsNoMoreThanItMust) {
    // With only "a" damaged, "a" alone comes from the backup and "b" stays new. If the index is
    // damaged or the file is cut, both come from the backup, and a value that is damaged there too
    // is lost. A wrong version number costs nothing.
    const struct {
        DAMAGE_E data_file, backup_file;
        VALUES left;
    } cases[] = {
        {NONE, MISSING, {{"a", "new a"}, {"b", "new b"}}},
        {VERSION, NONE, {{"a", "new a"}, {"b", "new b"}}},
        {VALUE_A, NONE, {{"a", "old a"}, {"b", "new b"}}},
        {VALUE_A, VALUE_A, {{"b", "new b"}}},
        {VALUE_A, MISSING, {{"b", "new b"}}},
        {CUT_IN_A, NONE, {{"a", "old a"}, {"b", "old b"}}},
        {CUT_IN_A, INDEX, {}},
        {INDEX, NONE, {{"a", "old a"}, {"b", "old b"}}},
        {INDEX, VALUE_A, {{"b", "old b"}}},
        {CUT_HEADER, CUT_HEADER, {}},
        {MISSING, NONE, {{"a", "old a"}, {"b", "old b"}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "data " << c.data_file << " backup " << c.backup_file);
        std::filesystem::remove(data);
        std::filesystem::remove(backup);
        // The backup is made in the first round only, so it holds the "old" values and the data
        // file the "new" ones.
        for (const std::string age : {"old ", "new "}) {
            const KV_PTR kv = open();
            ASSERT_EQ(kv->write("a", age + "a"), 0);
            ASSERT_EQ(kv->write("b", age + "b"), 0);
            if (age == "old ") {
                ASSERT_EQ(kv->backup(), 0);
            }
        }
        damage(data, c.data_file);
        damage(backup, c.backup_file);
        EXPECT_EQ(values(*open()), c.left);
        // A second start must come to the same result from the files that the first one left.
        EXPECT_EQ(values(*open()), c.left);
    }
}

TEST_F(SimpleKvTest, TellsDamagedFromMissing) {
    const KV_PTR kv = open();
    ASSERT_EQ(kv->write("a", "1"), 0);
    const char other = static_cast<char>(file_text(data)[28700] ^ 1);
    // Opened for reading too, since writing alone would truncate the file. The temporary stream is
    // closed at the end of the statement, so the byte is in the file before the read.
    std::fstream(data, std::ios::in | std::ios::out | std::ios::binary).seekp(28700) << other;
    std::string value = "kept";
    EXPECT_EQ(kv->read("a", value), KVS_DAMAGED);
    EXPECT_EQ(kv->read("b", value), OPRT_NOT_FOUND);
    EXPECT_EQ(value, "kept");
    // An equal value is otherwise not written. Here it has to be, because the stored one is
    // damaged.
    EXPECT_EQ(kv->write("a", "1"), 0);
    EXPECT_EQ(kv->read("a", value), 0);
}

TEST_F(SimpleKvTest, KeyFileAndItsCopyStandInForEachOther) {
    ASSERT_EQ(open()->write("a", "1"), 0);
    const std::string key = file_text(key_file);
    EXPECT_NE(key, std::string(KEY.rbegin(), KEY.rend()));  // random, not the caller's
    // Whichever of the two is removed or cut short, opening must use the other and write the lost
    // one again.
    for (const std::string& lost : {key_file, key_file + "_bak"}) {
        for (const bool cut : {false, true}) {
            if (cut) put_file(lost, "short");
            if (!cut) std::filesystem::remove(lost);
            EXPECT_EQ(values(*open()), (VALUES{{"a", "1"}}));
            EXPECT_EQ(file_text(lost), key);
        }
    }
}

// At their first start two gateways are two fresh processes.
TEST_F(SimpleKvTest, EachGatewayHasAKeyOfItsOwn) {
    std::set<std::string> keys;
    for (const std::string& gateway : {dir / "a/", dir / "b/"}) {
        std::filesystem::create_directory(gateway);
        KV_PTR kv;
        // The child sets only its own copy of kv, so the parent learns the key from the file. Both
        // gateways pass the same KEY, and yet their files must differ.
        ASSERT_EQ(in_child([&] { ASSERT_EQ(SimpleKv::open(gateway, KEY, kv), 0); }), 0);
        keys.insert(file_text(gateway + "rori_enckey.db"));
    }
    EXPECT_EQ(keys.size(), 2u);
}

TEST_F(SimpleKvTest, FindsTheKeyOfItsData) {
    const std::string right(KEY.rbegin(), KEY.rend());
    std::string wrong = right;
    wrong[3] ^= 1;
    // The data are encrypted with KEY and decide which key is right: one of full length with a
    // wrong byte must lose against the other file, and if neither file is usable the caller's key
    // is taken.
    const struct {
        const char* what;
        std::string file, copy;
    } cases[] = {
        {"none: the caller's", "", ""},         {"file cut", right.substr(1), right},
        {"copy cut", right, right.substr(1)},   {"both cut", "x", "x"},
        {"bad byte in the file", wrong, right}, {"data of another gateway", right, wrong},
    };
    for (const std::string& path : {data, backup})
        for (const auto& c : cases) {
            SCOPED_TRACE(path + ", " + c.what);
            // In the rounds for the backup no data file may be left, as the key is to be found
            // with the backup alone.
            std::filesystem::remove(data);
            put_file(path, kv_file(2, 2, {{"a", 1, HELLO_STORED}, {"b", 1, HELLO_STORED}}));
            put_file(key_file, c.file);
            put_file(key_file + "_bak", c.copy);
            EXPECT_EQ(values(*open()), (VALUES{{"a", "hello"}, {"b", "hello"}}));
            EXPECT_EQ(file_text(key_file), right);
            EXPECT_EQ(file_text(key_file + "_bak"), right);
        }

    // A read of it fails, whatever is done.
    std::filesystem::remove(key_file);
    std::filesystem::create_symlink("/proc/self/mem", key_file);
    EXPECT_EQ(values(*open()).size(), 2u);
    EXPECT_EQ(file_text(key_file), right);
    std::filesystem::remove(key_file + "_bak");
    std::filesystem::remove(key_file);
    // With the copy gone too, the key may still exist behind the read error. Opening therefore
    // fails and leaves the link in place, instead of beginning anew as it does for an empty key
    // file.
    std::filesystem::create_symlink("/proc/self/mem", key_file);
    KV_PTR kv;
    EXPECT_NE(SimpleKv::open(dir.path(), KEY, kv), 0) << "no new key for old data";
    EXPECT_TRUE(std::filesystem::is_symlink(key_file));
}

TEST_F(SimpleKvTest, BeginsAnewWhenItsKeyIsLost) {
    KV_PTR kv = open();
    for (const char* key : {"a", "b", "c"}) ASSERT_EQ(kv->write(key, key), 0);
    ASSERT_EQ(kv->backup(), 0);
    const std::string unreadable = file_text(data);
    // An empty file can be read, so with the copy removed as well the key is really lost, and KEY
    // does not fit data made with a random key. The old file is then kept under another name and
    // an empty store begins.
    put_file(key_file, "");
    std::filesystem::remove(key_file + "_bak");

    kv = open();
    std::string value;
    EXPECT_EQ(kv->read("a", value), OPRT_NOT_FOUND);
    EXPECT_EQ(file_text(data + "_unreadable"), unreadable);
    EXPECT_NE(file_text(key_file), std::string(KEY.rbegin(), KEY.rend())) << "a key of its own";
    EXPECT_EQ(kv->write("new", "home"), 0);
    EXPECT_EQ(values(*open()), (VALUES{{"new", "home"}}));
}

TEST_F(SimpleKvTest, MendsAValueWithoutAFreeSlot) {
    // Takes all 512 slots; slot 7 is the one that holds "a".
    std::vector<SLOT_S> slots(512, {"k", 1, HELLO_STORED});
    for (int i = 0; i < 512; ++i) slots[i].key += std::to_string(i);
    slots[7].key = "a";
    put_key();
    put_file(data, kv_file(2, 2, slots));
    {
        const KV_PTR kv = open();
        // Giving up one entry makes room for the longer "a", which is to get into the backup.
        ASSERT_EQ(kv->remove("k9"), 0);
        ASSERT_EQ(kv->rebuild(), 0);
        ASSERT_EQ(kv->write("a", LONG), 0);
        ASSERT_EQ(kv->backup(), 0);
    }
    std::string file = kv_file(2, 9, slots);  // "a" was small again
    // Damages the value in slot 7, which lies behind seven areas of 84 bytes. The 500 characters
    // in the backup do not fit into its area and no slot is free, yet the value must come back.
    file[28700 + 7 * 84] ^= 1;
    put_file(data, file);
    EXPECT_EQ(values(*open()), (VALUES{{"a", LONG}}));
}

TEST_F(SimpleKvTest, SurvivesHostileFiles) {
    const std::string good = kv_file(2, 2, {{"a", 1, HELLO_STORED}, {"b", 1, HELLO_STORED}});
    // Offsets below 28 are header fields; 28 + 40 and 28 + 44 are the size and the start of the
    // first slot's area. A slot that makes no sense costs at most its own value, so "b" is left in
    // those cases.
    const struct {
        const char* what;
        size_t offset;
        uint32_t value;
        std::vector<std::string> left;
    } cases[] = {
        {"more slots than bytes", 24, 0xFFFFFFFF, {}},
        {"slots beyond the table", 24, 600, {}},
        {"huge header", 12, 0xFFFFFFF0, {}},
        {"tiny version 0 header", 4, 0, {"a", "b"}},
        {"value behind the end", 28 + 44, 0xFFFFFFFF, {"b"}},
        {"area in the index", 28 + 44, 28, {"b"}},
        {"huge area", 28 + 40, 0xFFFFFFFF, {"a", "b"}},
        {"value larger than its area", 28 + 40, 4, {"a", "b"}},
        {"key without end", 28 + 36, 0xFFFFFFFF, {"b"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::string file = good;
        std::memcpy(&file[c.offset], &c.value, 4);
        // The key begins at 28 + 4 and has 33 bytes, so filling them all leaves no terminating
        // NUL.
        if (c.offset == 28 + 36) std::memset(&file[32], 'k', 33);
        // Taken again over the fields and both slots, as in kv_file. With a wrong checksum the
        // file would be refused for that, and the changed field would not be tested.
        const uint32_t sum = crc(file.substr(4, 24 + 2 * 56));
        std::memcpy(file.data(), &sum, 4);
        put_key();
        put_file(data, file);
        std::vector<std::string> left;
        const KV_PTR kv = open();
        for (const auto& [key, value] : values(*kv)) left.push_back(key);
        EXPECT_EQ(left, c.left);
        EXPECT_EQ(kv->write("c", "works"), 0);
        EXPECT_EQ(values(*open())["c"], "works");
    }
}

// --- slots

TEST_F(SimpleKvTest, KeepsToItsLimits) {
    const KV_PTR kv = open();
    // The longest value accepted. A slot keeps the length of the encrypted bytes in 16 bits, and
    // that length can exceed the value's own, as the 16 bytes for "hello" show.
    const std::string longest(65519, 'v');
    const struct {
        std::string key, value;
        int ret;
    } cases[] = {
        {std::string(32, 'k'), "v", 0},
        {std::string(33, 'k'), "v", OPRT_INVALID_PARM},
        {"", "v", OPRT_INVALID_PARM},
        {"a", "", OPRT_INVALID_PARM},
        {"a", longest, 0},
        {"a", longest + "v", OPRT_INVALID_PARM},
    };
    for (const auto& c : cases) EXPECT_EQ(kv->write(c.key, c.value), c.ret) << c.key.size();
    EXPECT_EQ(values(*kv)["a"], longest);
}

TEST_F(SimpleKvTest, MakesRoomWhenAllSlotsAreTaken) {
    std::vector<SLOT_S> slots;
    // Odd numbers are live and even ones deleted, 256 of each, which leaves no unused slot.
    for (int i = 0; i < 512; ++i) slots.push_back({std::to_string(i) + "k", i % 2u, HELLO_STORED});
    put_key();
    put_file(data, kv_file(2, 2, slots));
    const KV_PTR kv = open();
    EXPECT_EQ(kv->write("b", "fits a free slot"), 0);
    // These 500 characters need more than the 84 bytes of a deleted area, so the store has to
    // clear deleted slots away to make room.
    EXPECT_EQ(kv->write("a", LONG), 0);  // fits none
    EXPECT_EQ(values(*open()), (VALUES{{"a", LONG}, {"b", "fits a free slot"}}));
    EXPECT_EQ(kv->remove("a"), 0);
    EXPECT_EQ(kv->rebuild(), 0);
    // The 256 live entries and "b" remain; the deleted slots and the large area of "a" are gone.
    EXPECT_EQ(std::filesystem::file_size(data), 28700u + 257 * 84);

    for (SLOT_S& slot : slots) slot.valid = 1;
    put_file(data, kv_file(2, 2, slots));
    EXPECT_EQ(open()->write("a", "one too many"), KVS_FULL);
}

TEST_F(SimpleKvTest, ARebuildTakesDeletedValuesOffTheDisk) {
    put_key();
    const KV_PTR kv = open();
    ASSERT_EQ(kv->write("a", "hello") + kv->backup() + kv->remove("a"), 0);
    // Looks through every file in the directory, because a removed value may survive in the backup
    // as well as in the data file.
    const auto is_on_disk = [&] {
        return std::ranges::any_of(std::filesystem::directory_iterator(dir.path()), [](auto& file) {
            return file_text(file.path()).find(HELLO_STORED) != std::string::npos;
        });
    };
    EXPECT_TRUE(is_on_disk());
    EXPECT_EQ(kv->rebuild(), 0);
    EXPECT_FALSE(is_on_disk());
}

TEST_F(SimpleKvTest, AKeyThatIsThereTwiceHasOneValueOnceItIsWritten) {
    put_key();
    // A write has to deal with both slots, or a read could still find "hello" in the other one.
    put_file(data, kv_file(2, 2, {{"a", 1, HELLO_STORED}, {"a", 1, HELLO_STORED}}));
    const KV_PTR kv = open();
    EXPECT_EQ(kv->write("a", LONG), 0);
    EXPECT_EQ(values(*kv), (VALUES{{"a", LONG}}));
}

TEST_F(SimpleKvTest, FindsByPrefixInAnyCase) {
    const KV_PTR kv = open();
    for (const char* key : {"ddi-1", "x", "DDI-2", "ddi-3"}) ASSERT_EQ(kv->write(key, key), 0);
    std::vector<std::string> found;
    // Counts hits from 1, not slots: "x" was written between them, and still three hits lead to 4.
    int index = 1;
    for (std::string value; kv->fuzzy_read("Ddi-", index, value) == 0;) found.push_back(value);
    EXPECT_THAT(found, testing::ElementsAre("ddi-1", "DDI-2", "ddi-3"));
    EXPECT_EQ(index, 4);
    std::string value;
    // Unlike the search by prefix, read() minds the case.
    EXPECT_EQ(kv->read("ddi-2", value), OPRT_NOT_FOUND);
    EXPECT_EQ(kv->fuzzy_remove("ddi"), 0);
    index = 1;
    // An empty prefix matches every key, so getting "x" first shows that the entries before it are
    // gone.
    EXPECT_EQ(kv->fuzzy_read("", index, value), 0);
    EXPECT_EQ(value, "x");
}

// --- backup and threads

TEST_F(SimpleKvTest, BacksUpWhileItChangesAllTheTime) {
    const KV_PTR kv = open(100);
    int i = 0;
    EXPECT_TRUE(eventually([&] {
        // Each value differs from the last, so every write is a change. The wait for a backup must
        // not begin again with each of them, or none would be made.
        EXPECT_EQ(kv->write("a", std::to_string(i++)), 0);
        return std::filesystem::exists(backup);
    }));
}

TEST_F(SimpleKvTest, RenewsAnOldBackupAfterARestart) {
    {
        const KV_PTR kv = open();
        ASSERT_EQ(kv->backup(), 0);
        ASSERT_EQ(kv->write("a", "1"), 0);
    }
    ASSERT_NE(file_text(backup), file_text(data));
    // Nothing is written after this opening, so the store must notice by itself that the backup is
    // out of date.
    const KV_PTR kv = open(10);
    EXPECT_TRUE(eventually([&] { return file_text(backup) == file_text(data); }));
}

TEST_F(SimpleKvTest, ServesManyThreads) {
    const KV_PTR kv = open(20);
    std::vector<std::thread> threads;
    // Each thread has a key of its own and can foretell what it reads, while the others write and
    // rebuild the same file and the timed backup runs every 20 ms or so.
    for (const std::string key : {"a", "b", "c"})
        threads.emplace_back([kv, key] {
            std::string value;
            for (int i = 0; i < 30; ++i) {
                EXPECT_EQ(kv->write(key, key + std::to_string(i)), 0);
                EXPECT_EQ(kv->read(key, value), 0);
                EXPECT_EQ(value, key + std::to_string(i));
                if (i % 10 == 0) {
                    EXPECT_EQ(kv->rebuild(), 0);
                }
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(values(*open()), (VALUES{{"a", "a29"}, {"b", "b29"}, {"c", "c29"}}));
}

}  // namespace
