// The fixtures of the tests that play the home (played_home.h). A failure shows the log.
#pragma once

#include <gmock/gmock.h>

#include <iostream>

#include "components/svc_ctrl_center/played_home.h"
#include "eventually.h"
#include "storage/rcd_db.h"
#include "svc_ctrl_center/api/lists.h"
#include "svc_ctrl_center/api/send.h"
#include "svc_ctrl_center/mirror/views.h"
#include "temp_dir.h"
#include "test_clock.h"

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

class NewMirror : public testing::Test {
protected:
    void SetUp() override { played_start(dir_.path()); }
    void TearDown() override {
        played_release();
        played_settle();
        EXPECT_EQ(rcd_db_save_all(), 0);  // so that nothing is written while the folder goes
        EXPECT_THAT(played_log(), Not(HasSubstr(PLAYED_KEY)));
        if (HasFailure()) std::cerr << played_log();
    }

    TempDir dir_;
};

class SyncedMirror : public NewMirror {
protected:
    void SetUp() override {
        NewMirror::SetUp();
        ASSERT_TRUE(played_sync());
        played_events();
        played_requests();
    }
};

inline LINES settled_events() {
    played_settle();
    return played_events();
}

inline LINES shown_ids() {
    std::vector<RORI_DEV_BRIEF_INFO_S> list;
    (void)rori_get_dev_brief_info_list(list);  // or it is empty
    LINES ids;
    for (const RORI_DEV_BRIEF_INFO_S& info : list) ids.push_back(info.dev_id);
    return ids;
}

// None for a DP that has no value yet.
inline TY_CTRL_DP_VALUE value_of(const std::string& id, uint32_t dp_id) {
    TY_CTRL_DEV_DP_S dp;
    return rori_ctrl_center_get_dev_ctr_dp(id, dp_id, dp) == 0 && dp.valid ? dp.value
                                                                           : TY_CTRL_DP_VALUE();
}
inline const TY_CTRL_DP_VALUE ON = true;
inline const TY_CTRL_DP_VALUE OFF = false;

inline int switch_to(const std::string& id, const std::string& code, bool on) {
    const TY_CTRL_STD_DP_S dp = {code, PROP_BOOL, on};
    return rori_ctrl_center_send_dp_async(id, {&dp, 1});
}
