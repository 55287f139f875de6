// An activated gateway's records, in stores of its own.
#pragma once

#include <gtest/gtest.h>

#include "gw_cntl/gw_cntl.h"
#include "storage/gw_kv_db.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "tests/temp_dir.h"

constexpr char OWN_ID[] = "gw5";
constexpr char OWN_KEY[] = "0123456789abcdef";

class WithStores : public testing::Test {
protected:
    // A fatal failure here keeps the test body from running, so tests may count on open stores and
    // an active gateway with these values.
    void SetUp() override {
        ASSERT_EQ(ws_db_init(dir_.path()), 0);
        ASSERT_EQ(rcd_db_init(dir_.path()), 0);
        ASSERT_EQ(gw_kv_db_init(), 0);
        const auto activate = [](GW_CNTL_S& gw) {
            gw.is_init = true;
            gw.gw_wsm.stat = GW_STAT_ACTIVE;
            gw.gw_if.id = OWN_ID;
            gw.gw_if.abi = 1;
            gw.gw_if.lpv = "3.5";
            gw.gw_ai.lckey = OWN_KEY;
            return 0;
        };
        ASSERT_EQ(gw_cntl_update(activate), 0);
    }

    // A record that cannot be read gives "none", so a test can check absence and content alike in
    // one comparison.
    static std::string stored(const char* record) {
        std::string text;
        return gw_kv_db_sec_read(record, text) == 0 ? text : "none";
    }

    // Made before SetUp and removed with the fixture, so the stores have their directory all
    // through a test.
    const TempDir dir_;
};
