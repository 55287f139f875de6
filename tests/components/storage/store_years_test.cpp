// Years in the life of both stores, against a model in memory: random changes
// until the power is cut, then one bad bit in the file.
#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <vector>

#include "components/storage/store_test.h"
#include "runtime/workq.h"
#include "storage/rcd_table.h"
#include "storage/rori_ws_db.h"
#include "storage/simplekv.h"

// No timers: the threads behind them could hold a lock at a fork.
WORKQUEUE_HANDLE tal_workq_get_handle(WORKQ_TYPE_E) {
    // The two functions below take this null handle without looking at it.
    return nullptr;
}
// Reports success but drops the callback, so work that a store puts off never runs by itself here.
int tal_workqueue_init_delayed(const WORKQUEUE_HANDLE&, WORKQ_CB, DELAYED_WORK_HANDLE&) {
    return 0;
}
int tal_workqueue_start_delayed(const DELAYED_WORK_HANDLE&, uint64_t, TIMER_TYPE_E) {
    return 0;
}

namespace {

using VALUES = std::map<std::string, std::string>;

constexpr int YEARS = 15;
constexpr int CHANGES = 30;  // in a year without a power cut
constexpr int KEYS = 25;
constexpr STORE_KEY KEY = {1, 2, 3};

enum WHAT_E { WRITE, REMOVE, COMPACT, BACKUP, SAVE };

struct CHANGE_S {
    WHAT_E what;
    std::string key, value;

    // Two changes in three are writes. The rest is drawn from five slots, two of which are REMOVE,
    // so a removal comes up in 2 of 15 changes and each of the other three kinds in 1 of 15.
    explicit CHANGE_S(std::mt19937& random) {
        constexpr WHAT_E REST[] = {REMOVE, REMOVE, COMPACT, BACKUP, SAVE};
        what = random() % 3 ? WRITE : REST[random() % std::size(REST)];
        key = "key" + std::to_string(random() % KEYS);
        value = std::to_string(random());
        // resize cuts the number or pads it with one repeated letter: ten digits resized to 40 get
        // 30 letters, resized to 4 they keep the first four digits. The length is at least 1 and
        // mostly at most 90, but one draw in eight may go up to 900.
        value.resize(1 + random() % (random() % 8 ? 90 : 900), char('a' + random() % 26));
    }
    // COMPACT, BACKUP and SAVE leave the model as it is, because they must not change what can be
    // read.
    void apply_to(VALUES& model) const {
        if (what == WRITE) model[key] = value;
        if (what == REMOVE) model.erase(key);
    }
};

struct KV_S {
    static constexpr const char* FILE = "rori_user.db";
    // From this offset on, a flipped bit may cost at most one value; LoseNoValue doesn't hold
    // flips before it to that limit.
    static constexpr size_t FIRST_VALUE = KV_HD_SIZE;
    // Tells live to count each change as saved as soon as run has returned.
    static constexpr bool SAVES_AT_ONCE = true;
    std::shared_ptr<SimpleKv> kv;

    explicit KV_S(const std::string& dir) { EXPECT_EQ(SimpleKv::open(dir, KEY, kv), 0); }
    int run(const CHANGE_S& change) {
        if (change.what == WRITE) return kv->write(change.key, change.value);
        if (change.what == REMOVE) return kv->remove(change.key);
        if (change.what == COMPACT) return kv->rebuild();
        // SAVE has nothing to do here, since every change counts as saved already.
        return change.what == BACKUP ? kv->backup() : 0;
    }
    int read(const std::string& key, std::string& value) { return kv->read(key, value); }
};

struct RCD_S {
    static constexpr const char* FILE = "t.rdb";
    static constexpr size_t FIRST_VALUE = 3392;
    // Only a SAVE that has returned moves PROGRESS_S::saved, so a power cut may take back all
    // changes since then.
    static constexpr bool SAVES_AT_ONCE = false;
    RcdTable table;

    explicit RCD_S(const std::string& dir) : table(dir, "t", {true, true}, KEY) {
        EXPECT_EQ(table.open(20000), 0);
    }
    int run(const CHANGE_S& change) {
        if (change.what == WRITE) return table.write(change.key, change.value);
        if (change.what == COMPACT) return table.merge_if_due();
        if (change.what == BACKUP) return table.backup();
        if (change.what == SAVE) return table.save();
        const int ret = table.remove(change.key);
        // Random changes also remove keys that were never written. The model's erase ignores that,
        // so it must not count as a failure here either.
        return ret == OPRT_NOT_FOUND ? 0 : ret;
    }
    int read(const std::string& key, std::string& value) { return table.read(key, value); }
};

struct PROGRESS_S {
    int done;   // changes that have returned
    int saved;  // those that are on disk whatever happens
};

template <class Store>
class StoreYears : public testing::Test {
protected:
    TempDir dir;
    // Never seeded, so it starts from the standard's fixed default and each run draws the same
    // years.
    std::mt19937 random;
    // The mapping is shared, so the counts that the child writes are still there for the parent
    // after the child has died in the middle of a change.
    PROGRESS_S* const progress = static_cast<PROGRESS_S*>(mmap(
        nullptr, sizeof(PROGRESS_S), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));

    // Opens the store afresh from the disk and reads every possible key. A missing key is left out
    // of the map; any other error fails the test.
    VALUES values() {
        Store store(dir.path());
        VALUES all;
        for (int i = 0; i < KEYS; ++i) {
            const std::string key = "key" + std::to_string(i);
            std::string value;
            const int ret = store.read(key, value);
            if (ret == 0) all[key] = value;
            EXPECT_TRUE(ret == 0 || ret == OPRT_NOT_FOUND) << key << " " << ret;
        }
        return all;
    }

    // In a child that ends with the power.
    void live(const std::vector<CHANGE_S>& changes) {
        *progress = {};
        // A year often makes fewer changes on the disk than this number, and then it ends without
        // a cut.
        const int cut = 1 + int(random() % 200);
        const int status = in_child([&] {
            Store store(dir.path());
            // Set only after the store is open, so the count starts with the first change and
            // opening is never cut.
            store_fault_set(cut, STORE_FAULT_E::exit);
            for (const auto& change : changes) {
                ASSERT_EQ(store.run(change), 0);
                // Counted after run has returned. If the power goes during a change, done is
                // therefore the index of just that change.
                ++progress->done;
                if (Store::SAVES_AT_ONCE || change.what == SAVE) progress->saved = progress->done;
            }
        });
        ASSERT_TRUE(status == 0 || status == STORE_FAULT_EXIT) << status;
    }

    size_t flip_a_bit() {
        const std::string path = dir.path() + Store::FILE;
        std::string file = file_text(path);
        // Three flips in four aim at the values, the fourth at the whole file, header included.
        const size_t from = random() % 4 ? Store::FIRST_VALUE : 0;
        // Without any value behind the header the range is empty, and the modulo below would
        // divide by zero.
        if (from == file.size()) return 0;
        const size_t at = from + random() % (file.size() - from);
        file[at] ^= char(1 << random() % 8);
        put_file(path, file);
        return at;
    }
};

using STORES = testing::Types<KV_S, RCD_S>;
TYPED_TEST_SUITE(StoreYears, STORES);

TYPED_TEST(StoreYears, LoseNoValue) {
    VALUES model;
    std::map<std::string, std::set<std::string>> ever;  // all values that a key had
    for (int year = 0; year < YEARS; ++year) {
        SCOPED_TRACE("year " + std::to_string(year));
        std::vector<CHANGE_S> changes;
        for (int i = 0; i < CHANGES; ++i) changes.emplace_back(this->random);
        this->live(changes);
        // A failed ASSERT in live only leaves live, so the test has to stop by itself.
        if (this->HasFatalFailure()) return;

        // Any state from the last save to the change that was cut.
        const auto [done, saved] = *this->progress;
        const VALUES left = this->values();
        // The state before the year is allowed only if nothing was saved in it.
        bool found = saved == 0 && left == model;
        // The change that was cut may or may not have reached the disk, hence done + 1. With 12
        // done and 10 saved, the states after 10, 11, 12 and 13 changes are all accepted.
        for (int i = 0; i < std::min(done + 1, CHANGES); ++i) {
            changes[i].apply_to(model);
            ever[changes[i].key].insert(changes[i].value);
            found = found || (i + 1 >= saved && left == model);
        }
        ASSERT_TRUE(found) << done << " changes done, " << saved << " saved";

        const size_t flipped = this->flip_a_bit();
        const VALUES mended = this->values();
        // Counts the keys that the flip touched: values that changed or came back here, lost ones
        // in the loop after. An older value of the same key is allowed, one that the key never had
        // is not.
        int hit = 0;
        for (const auto& [key, value] : mended) {
            EXPECT_TRUE(ever[key].contains(value)) << key << " was never " << value;
            hit += !left.contains(key) || left.at(key) != value;
        }
        for (const auto& [key, value] : left) hit += !mended.contains(key);
        if (flipped >= TypeParam::FIRST_VALUE) {
            EXPECT_LE(hit, 1) << "by one bit at " << flipped;
        }
        // The next year starts from what the damaged file still gives, not from what it should
        // have held.
        model = mended;
    }
}

}  // namespace
