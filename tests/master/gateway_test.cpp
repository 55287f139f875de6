/*
 * Runs a gateway in a child process, where it writes one record and publishes the reboot event,
 * and then opens the same folder from the parent. The child's memory is gone by then, so the
 * record can be read only if it reached the disk before the process ended.
 */
#include "master/src/gateway.h"

#include <gtest/gtest.h>

#include "components/storage/store_test.h"
#include "gw_cntl/gw_event.h"
#include "storage/rcd_db.h"
#include "svc_devos/rori_devos_settings.h"

namespace {

// The record store saves a second after a change, and the program won't live to see it.
TEST(Gateway, SavesItsRecordsBeforeItEnds) {
    const TempDir dir;
    put_file(dir / "config", R"({"pid":"product","uuid":"uuid","authkey":"key","storage_path":")" +
                                 dir.path() + R"("})");
    const auto write_and_reboot = [&] {
        OwnDataPoints data_points;
        Gateway gateway(dir / "config", data_points);
        ASSERT_EQ(gateway.start(), 0);
        ASSERT_TRUE(rori_devos_get_upgrade_cmd_allow()) << "deaf while firmware comes";
        ASSERT_EQ(rcd_db_create("table", 1024), 0);
        ASSERT_EQ(rcd_entry_kv_write("table", "key", "value"), 0);
        gw_event_publish(GW_EVT_CTL_REBOOT);
        // Reached only when publishing returns, that is, when the reboot didn't end the process.
        ADD_FAILURE() << "it goes on";
    };
    ASSERT_EQ(in_child(write_and_reboot), 0);

    std::string value;
    ASSERT_EQ(rcd_db_init(dir.path()), 0);
    ASSERT_EQ(rcd_db_create("table", 1024), 0);
    EXPECT_EQ(rcd_entry_kv_read("table", "key", value), 0);
}

}  // namespace
