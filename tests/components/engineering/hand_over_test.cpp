// The hand-over of a site over an older home, with a fault at each change of the disk.
#include "engineering/hand_over.h"

#include <gmock/gmock.h>

#include "storage/store_file.h"
#include "tests/components/engineering/site_world.h"
#include "tests/temp_dir.h"

namespace {

namespace fs = std::filesystem;

constexpr char CONVERTED[] =
    "product normal, key '', state 1, groups site, rule site, site0, site1";

class HandOver : public testing::TestWithParam<STORE_FAULT_E> {
protected:
    void SetUp() override {
        ASSERT_EQ(world_.in_normal_mode([] { return fill_stores("old", 3); }), 0);
        ASSERT_EQ(world_.in_the_mode([] { return fill_stores("site", 2); }), 0);
    }

    // Each time from the disk as it is now, until the step has met no fault.
    void at_each_change(bool is_site, int (*step)(), const std::function<void(int status)>& check) {
        fs::copy(gateway_, dir_ / "before", fs::copy_options::recursive);
        int nth = 1;
        for (; !fs::exists(dir_ / "whole") && !HasFailure(); nth++) {
            SCOPED_TRACE(nth);
            fs::remove_all(gateway_);
            fs::copy(dir_ / "before", gateway_, fs::copy_options::recursive);
            const auto work = [&] {
                store_fault_set(nth, GetParam());
                const int ret = step();
                if (store_fault_count() < nth) put_file(dir_ / "whole", "");
                return ret;
            };
            check(is_site ? world_.in_the_mode(work) : world_.in_normal_mode(work));
        }
        EXPECT_GT(nth, 5);
    }

    // As the next start in normal mode leaves it.
    std::string home() {
        const int status = world_.in_normal_mode([&] {
            const int ret = convert_site();
            put_file(dir_ / "shown", stores_shown());
            return ret;
        });
        return status == 0 ? file_text(dir_ / "shown") : "no conversion";
    }

    const TempDir dir_;
    const std::string gateway_ = dir_ / "gateway/";
    const SiteWorld world_{gateway_};
};

TEST_P(HandOver, ACopyThatFailsIsRepeatedByTheTool) {
    at_each_change(true, engr_hand_over_begin, [&](int status) {
        EXPECT_EQ(status == 0 ? 0 : world_.in_the_mode(engr_hand_over_begin), 0);
        EXPECT_EQ(home(), CONVERTED);
    });
}

TEST_P(HandOver, AConversionThatFailsIsRepeatedByTheNextStart) {
    ASSERT_EQ(world_.in_the_mode(engr_hand_over_begin), 0);
    at_each_change(false, convert_site, [&](int) { EXPECT_EQ(home(), CONVERTED); });
}

TEST_P(HandOver, TheRemovalLeavesTheHomeAlone) {
    const auto remove = [] { return engineer_dir_remove(engr_folder()); };
    ASSERT_EQ(world_.in_the_mode(engr_hand_over_begin), 0);
    ASSERT_EQ(home(), CONVERTED);
    at_each_change(false, remove, [&](int status) {
        EXPECT_EQ(status == 0 ? 0 : world_.in_normal_mode(remove), 0);
        EXPECT_FALSE(fs::exists(gateway_ + "engineer"));
        EXPECT_EQ(home(), CONVERTED);
    });
}

INSTANTIATE_TEST_SUITE_P(Faults, HandOver,
                         testing::Values(STORE_FAULT_E::fail, STORE_FAULT_E::exit));

}  // namespace
