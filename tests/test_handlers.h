// The handlers that modules register for messages of the cloud and of phones, kept for
// the test to call. `USES test_handlers` puts this in the place of the real registries.
//
// No lock: a test calls a handler only after the start that has registered it.
#pragma once

#include <map>
#include <string>

#include "lan/lan_handlers.h"
#include "svc_rori_cloud/mqc_app.h"

struct TEST_HANDLERS_S {
    std::map<uint32_t, MQC_PROTOCOL_CB> protocols;
    std::map<std::string, MQC_REQUEST_CB> cloud_requests;  // by "reqType"
    std::map<uint32_t, LAN_FRAME_CB> lan_frames;
    std::map<std::string, LAN_EXT_PRO_CB> lan_requests;
};

TEST_HANDLERS_S& test_handlers();
