// The service for phones on the LAN: the server on TCP 6668 and its connections.
//
// A link starts it by lan_pro_cntl_init. It listens as soon as the link has an
// address: on that one until the gateway is activated, then on all. What phones
// can ask is in lan_handlers.h, how they find the gateway in lan_broadcast.h.
//
// One thread, "lpc_task", accepts, reads and closes, and waits for nobody. Any
// thread may send, and none waits for a phone either (lan_client.h). A "socket" is
// the number of a connection here, which is never used again.
//
// Events: "lan.enable" at the start, "lan.disable", "lan.linkage" for a new link
// or address, "lan.cli.close" with the connection's number as an int.
//
// This file also defines what lower folders call, see their needs.h:
//   network_link  lan_pro_cntl_init
//   smart_frame   lan_pro_cntl_valid_client_num
//   svc_devos     lan_pro_cntl_close_all, lan_pro_cntl_send_to_socket
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "lan/lan_server.h"
#include "network_link/needs.h"
#include "network_link/network_link.h"
#include "smart_frame/needs.h"
#include "svc_devos/needs.h"

// Each takes a number, unless it says otherwise.
enum LAN_PRO_CFG_E : uint32_t {
    LAN_CFG_BROADCAST_WHEN_FULL = 0,  // not 0: also when no further phone can connect
    LAN_CFG_BROADCAST_ADD = 1,        // a JSON object: its members move into the broadcast
    LAN_CFG_BROADCAST_REMOVE = 2,     // a JSON object: members of these names leave it
    LAN_CFG_CLIENT_NUM = 3,           // 3; only before the start
    LAN_CFG_BROADCAST_PERIOD = 4,     // 5 s, also for 0; read at the start
    LAN_CFG_RECV_BUFFER = 5,          // 512 bytes in one read; only before the start
    LAN_CFG_CLOSED_CB = 6,            // a function for lan_pro_cntl_check_idle; 3 places
    LAN_CFG_LINKAGE = 7,              // the link to serve instead of the active one
    LAN_CFG_IDLE_TIMEOUT = 8,         // 30 s without a frame end a connection
    LAN_CFG_SEQUENCE_THRESHOLD = 9,   // 0; a sequence number at least this far back ends it
    LAN_CFG_QUIET = 10,               // not 0: failed sends are not logged
};
using LAN_PRO_CFG_VALUE =
    std::variant<uint32_t, std::function<int()>, cJSON*, const NETMGR_LINKAGE_S*>;
// -2 for a value of the wrong kind. What is refused is only logged.
int lan_pro_cntl_set_cfg(uint32_t option, const LAN_PRO_CFG_VALUE& value);
const NETMGR_LINKAGE_S* lan_pro_cntl_get_linkage();  // of LAN_CFG_LINKAGE; null: none

// Ends the service for the life of the process, or keeps it from starting. -1: it
// was disabled before.
int lan_pro_cntl_disable();

int lan_pro_cntl_get_socket_num();  // connections, also failed ones that are not closed yet
inline int lan_pro_cntl_get_valid_socket_num() {
    return lan_pro_cntl_valid_client_num();
}
// 1 when no phone is connected and no LAN_CFG_CLOSED_CB answers 0; else 0. These
// functions have no other effect: phones are served whatever they say.
int lan_pro_cntl_check_idle();

// One frame to all phones; once the gateway is activated, to those with a session
// key. 0 also when some of them failed; OPRT_LAN_NO_CLIENT.
int lan_pro_cntl_send_all(uint32_t frame_type, uint32_t result, std::string_view data);

// --- for the other files of this folder

class LanClient;

struct LAN_SETTINGS_S {
    uint32_t broadcast_when_full = 0;
    uint32_t client_limit = 3;
    uint32_t broadcast_period_s = 5;
    uint32_t read_bytes = 512;
    uint32_t idle_timeout_s = 30;
    uint32_t sequence_threshold = 0;
    uint32_t quiet = 0;
};
LAN_SETTINGS_S lan_svc_settings();
bool lan_svc_is_running();
std::vector<std::shared_ptr<LanClient>> lan_svc_clients();  // those that have not failed

// The address of the link that is served. -9: none, -8: it is "0.0.0.0".
int lan_svc_link_ip(std::string& ip);

void lan_svc_wake();                    // "lpc_task" looks at all connections
void lan_svc_new_address(uint32_t ip);  // a server that is bound to another one listens anew
