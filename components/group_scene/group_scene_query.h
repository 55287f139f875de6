// Asking the members what they did after a command to their group or scene.
//
// Nobody confirms a group frame. So 15 s after it each member is asked for the DPs
// that the command concerns, one a second; a repeated command starts the 15 s anew.
// A DP that stays silent is asked for twice more, 10 s apart. What members were told
// before, and have not confirmed, is no longer repeated to them.
//
// The thread "grp_sce" does this, and the deferred saves of the table.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "group_scene/group_scene_table.h"
#include "gw_cntl/dp_types.h"

// --- from any thread; memory work only

// Scene 0 is a command to the group, for that DP. A scene concerns the DPs that each
// member keeps in it. The device is any member, or empty. -2: a bad id.
int group_scene_cmd_exce(std::string_view group_id, uint16_t scene_id, std::string_view dev_id,
                         uint8_t dpid);

int group_scene_query_init();  // starts the thread; earlier commands are dropped
void group_scene_query_wake();
void group_scene_query_clear();

// --- the plan of that thread. It reads the table and the DPs, and sends nothing.

struct GRP_SCE_CMD_S {
    uint16_t grp_id = 0;
    uint16_t sce_id = 0;
    uint8_t dp_id = 0;
    int64_t due_ms = 0;
};

struct GRP_SCE_STEP_S {
    std::optional<SF_DP_QUERY_S> query = {};  // never for no DP: that would mean all
    std::optional<int64_t> wait_ms = {};      // until the next step; none: until a command
};

class MemberQueries final {
public:
    void add(const GRP_SCE_CMD_S& cmd);
    // `last_cmd_ms`: when the gateway last sent to any device.
    GRP_SCE_STEP_S step(int64_t now_ms, int64_t last_cmd_ms);

private:
    struct ASKED_S {
        int64_t at_ms = 0;
        std::map<uint8_t, int> repeats;  // by DP id
    };

    void begin(int64_t now_ms);
    std::optional<SF_DP_QUERY_S> ask_member(int64_t now_ms, int64_t last_cmd_ms);
    std::optional<SF_DP_QUERY_S> ask_again(int64_t now_ms);
    std::optional<int64_t> next_ms() const;

    std::vector<GRP_SCE_CMD_S> waiting_;  // by their time
    GRP_SCE_CMD_S running_;
    std::vector<GRP_SCE_MEMBER_S> members_;  // whom it has still to ask, from the back
    int64_t pause_until_ms_ = 0;
    int yields_ = 0;  // how often this member's query has given way to other traffic

    std::map<std::string, ASKED_S> asked_;
    int64_t again_from_ms_ = 0;
};
