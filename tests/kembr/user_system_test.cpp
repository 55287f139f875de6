// Reset and reboot, each in a child, since they end the process.
#include "kembr/src/cloud/ty_src/user_system.h"

#include <gtest/gtest.h>

#include "storage/store_file.h"
#include "svc_devos/rori_devos_reset.h"
#include "tests/temp_dir.h"
#include "tests/test_clock.h"

namespace {

namespace fs = std::filesystem;
using testing::ExitedWithCode;

// The closing slash counts, since names are appended as they stand: "../img/a b.png" lands in
// /customer/qzo/img and "../../own" in /customer/own, outside the home's folder.
const std::string STORAGE = "/customer/qzo/rori_db_files/";

void fill_home() {
    fs::create_directories(STORAGE + "rcdDb");
    fs::create_directories("/customer/qzo/img");
    for (const char* file :
         {"rori_user.db", "rcdDb/a.rdb", "../img/a b.png", "../.hidden", "../../own"})
        put_file(STORAGE + file, "data");
    user_system_init(STORAGE);
    clock_set_rate(CLOCK_FAST);
}

TEST(Reset, EmptiesTheHomesFolderAndNothingElse) {
    for (const int type :
         {GW_RESET_LOCAL_FACTORY, GW_RESET_REMOTE_UNACTIVE, GW_RESET_REMOTE_FACTORY}) {
        fill_home();
        // The call runs in a child, so its exit doesn't end the test, while what it did to the
        // files is there for the parent to check.
        EXPECT_EXIT(kembr_gw_reset_cb(type), ExitedWithCode(0), "") << type;
        EXPECT_TRUE(fs::is_empty("/customer/qzo")) << type;
        EXPECT_TRUE(fs::exists("/customer/own"));
    }
    fill_home();
    // These two types have to return: the child exits with 9 only after both calls, where a reset
    // that went ahead would have ended it with 0.
    const auto others = [] {
        kembr_gw_reset_cb(GW_RESET_LOCAL_UNACTIVE);
        kembr_gw_reset_cb(GW_RESET_DATA_FACTORY);
        _exit(9);
    };
    EXPECT_EXIT(others(), ExitedWithCode(9), "");
    EXPECT_TRUE(fs::exists(STORAGE + "rori_user.db"));
}

TEST(Reset, IsCompletedAfterAPowerCut) {
    fill_home();
    const auto cut_after_the_rename = [] {
        store_fault_set(2, STORE_FAULT_E::exit);
        kembr_gw_reset_cb(GW_RESET_LOCAL_FACTORY);
    };
    EXPECT_EXIT(cut_after_the_rename(), ExitedWithCode(STORE_FAULT_EXIT), "");
    EXPECT_FALSE(fs::exists(STORAGE));
    // The next init finishes the job: it makes the storage folder anew and leaves it as the one
    // entry of /customer/qzo, so nothing renamed remains beside it.
    user_system_init(STORAGE);
    EXPECT_TRUE(fs::is_empty(STORAGE));
    EXPECT_EQ(std::distance(fs::directory_iterator("/customer/qzo"), {}), 1);
}

TEST(Reboot, EndsTheProcessWhateverTheCommandDoes) {
    clock_stop();
    EXPECT_EXIT(kembr_gw_reboot_cb(), ExitedWithCode(0), "");  // the private root's one fails

    // Without the streams that the test waits on.
    const TempDir dir;
    put_file(dir / "reboot",
             "#!/bin/bash\nfor fd in {1..30}; do exec {fd}>&-; done; exec sleep 1000\n");
    fs::permissions(dir / "reboot", fs::perms::owner_all);
    // /usr/bin stays behind the test's folder because the script finds sleep there.
    setenv("PATH", (dir.path() + ":/usr/bin").c_str(), 1);
    clock_set_rate(CLOCK_FAST);
    EXPECT_EXIT(kembr_gw_reboot_cb(), ExitedWithCode(0), "");
}

}  // namespace

// A real one would wait for all that this machine has written.
extern "C" void sync() noexcept {}
