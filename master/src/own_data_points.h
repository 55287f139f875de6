// The gateway's own data points, for a product that is nothing but a gateway:
// what is set is taken over and reported, what is asked for is reported again.
//
// Called on the core's threads.
#pragma once

#include "svc_gw_base/protocol_mgr.h"

class OwnDataPoints final {
public:
    GW_DP_CBS_S callbacks();

private:
    static void set(const SF_OBJ_CMD_S& cmd);
    static void set_raw(const SF_RAW_CMD_S& cmd);
    static void query(const SF_DP_QUERY_S& query);
};
