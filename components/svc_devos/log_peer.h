// Who fetches the gateway's log, and how it is talked to: a phone app on the
// LAN, or the cloud. For the log upload.
#pragma once

#include <optional>
#include <string_view>

#include "runtime/json_ptr.h"
#include "svc_devos/needs.h"

struct LOG_PEER_S {
    std::optional<LAN_EXT_CMD_PARAM_S> lan;  // none: the cloud
};

// {"reqType":request,"data":{...,"signal":-30},"status":status}. `data`: the
// members before "signal", an object.
void log_peer_tell(const LOG_PEER_S& peer, const char* request, int status,
                   JSON_PTR data = JSON_PTR(cJSON_CreateObject()));

// A line of the live log, or a packet of a file.
int log_peer_send(const LOG_PEER_S& peer, std::string_view bytes);
