// Both stores on a disk that does not deliver its pages, for a while or for
// good. Every read of theirs goes through the pread of this file.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <memory>

#include "components/storage/store_test.h"
#include "storage/rcd_table.h"
#include "storage/rori_ws_db.h"
#include "storage/simplekv.h"

namespace {
std::string bad_file;        // by the end of its name, empty: none
off64_t bad_from = 0;        // its first bad byte
constexpr char ALL[] = "/";  // in every name
}  // namespace

// Takes the place of the C library's function of the same name, which is found with RTLD_NEXT and
// does the real reading.
extern "C" ssize_t pread64(int fd, void* into, size_t size, off64_t offset) {
    using PREAD = ssize_t (*)(int, void*, size_t, off64_t);
    static const auto real = reinterpret_cast<PREAD>(dlsym(RTLD_NEXT, "pread64"));
    if (!bad_file.empty()) {
        const auto name =
            std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(fd)).string();
        // ALL is compared as a whole, because the path of an open file does not end in a slash.
        if (bad_file == ALL || name.ends_with(bad_file)) {
            if (offset >= bad_from) {
                errno = EIO;
                return -1;
            }
            // A read that begins before the bad part is cut short there. With bad_from at 3392,
            // 1000 bytes from 3000 become 392, and the next read, at 3392, fails with EIO.
            size = std::min(size, size_t(bad_from - offset));
        }
    }
    return real(fd, into, size, offset);
}

namespace {

constexpr STORE_KEY KEY = {1, 2, 3};

// Gives one store the members that the typed tests use; RCD_S does the same for the other. FILE is
// the main file that can be made bad, VALUES the offset from which the first case of the second
// test does so. read turns every failure into "none".
struct KV_S {
    static constexpr const char* FILE = "rori_user.db";
    static constexpr off64_t VALUES = KV_HD_SIZE;
    std::shared_ptr<SimpleKv> kv;
    int open(const std::string& dir) { return SimpleKv::open(dir, KEY, kv); }
    int write(const char* key, const char* value) { return kv->write(key, value); }
    int backup() { return kv->backup(); }
    std::string read(const char* key) {
        std::string value;
        return kv->read(key, value) == 0 ? value : "none";
    }
};

struct RCD_S {
    static constexpr const char* FILE = "t.rdb";
    static constexpr off64_t VALUES = 3392;
    std::unique_ptr<RcdTable> table;
    int open(const std::string& dir) {
        // Each open starts with a new table object, so nothing read earlier is carried over in
        // memory.
        table = std::make_unique<RcdTable>(dir, "t", RCD_DB_EXT_S{}, KEY);
        return table->open(1000);
    }
    int write(const char* key, const char* value) {
        const int ret = table->write(key, value);
        // save runs only after a good write; otherwise the write's own error is returned.
        return ret == 0 ? table->save() : ret;
    }
    int backup() { return table->backup(); }
    std::string read(const char* key) {
        std::string value;
        return table->read(key, value) == 0 ? value : "none";
    }
};

template <class Store>
class DiskOff : public testing::Test {
protected:
    TempDir dir;
    Store store;
    // The backup is made between the two values of "a": it holds "old" while the store holds
    // "new". What a later read gives thus tells which of them it came from.
    void SetUp() override {
        ASSERT_EQ(store.open(dir.path()), 0);
        ASSERT_EQ(store.write("a", "old"), 0);
        ASSERT_EQ(store.write("b", "two"), 0);
        ASSERT_EQ(store.backup(), 0);
        ASSERT_EQ(store.write("a", "new"), 0);
    }
    // The name is global and would otherwise spoil the reads of the next test. It is cleared after
    // failed assertions too.
    void TearDown() override { bad_file.clear(); }
};

using STORES = testing::Types<KV_S, RCD_S>;
TYPED_TEST_SUITE(DiskOff, STORES);

TYPED_TEST(DiskOff, ForAWhileCostsNothing) {
    bad_file = ALL;
    TypeParam other;
    // A store that cannot be read must refuse to open, not start afresh over data that is still
    // there.
    EXPECT_NE(other.open(this->dir.path()), 0);
    EXPECT_NE(this->store.write("b", "lost"), 0);
    EXPECT_NE(this->store.backup(), 0);
    bad_file.clear();
    EXPECT_EQ(this->store.read("a"), "new");
    EXPECT_EQ(this->store.write("c", "three"), 0);
    // A second object reads the files anew, which shows that the values are on the disk and not
    // just in the memory of the first.
    ASSERT_EQ(other.open(this->dir.path()), 0);
    EXPECT_EQ(other.read("a"), "new");
    EXPECT_EQ(other.read("c"), "three");
}

TYPED_TEST(DiskOff, ForGoodCostsWhatTheBackupHasNot) {
    const struct {
        const char* what;
        off64_t from;
        const char *a, *b;
    } cases[] = {
        {"values", TypeParam::VALUES, "old", "two"},
        {"all", 0, "old", "two"},
    };
    // The case that begins at 0 comes last and so leaves bad_from at 0 for tests that do not set
    // it.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // Only the main file is bad; the backup can still be read.
        bad_file = TypeParam::FILE;
        bad_from = c.from;
        TypeParam next;
        // The file that is opened at the end is a new one, in other pages.
        EXPECT_EQ(next.open(this->dir.path()), 0);
        bad_file.clear();
        EXPECT_EQ(next.read("a"), c.a);
        EXPECT_EQ(next.read("b"), c.b);
        // Makes "a" differ from the backup again, as the next case needs it.
        EXPECT_EQ(next.write("a", "new"), 0);
    }
}

}  // namespace
