// A gateway as the cluster knows it: its record, its rank, and the texts by which
// it makes itself known. Pure; any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// Results of this folder, beside those of runtime/types.h.
constexpr int LAN_CLS_SOCKET_ERROR = -5;
constexpr int LAN_CLS_BAD_FORMAT = -9;  // JSON that lacks a member
constexpr int LAN_CLS_TIMEOUT = -20;

constexpr size_t LAN_NODE_ID_MAX = 25;

// The capability ranks the gateways, and says what each may be.
constexpr uint16_t LAN_CAP_ROLE_OFF = 99;  // the others ignore it
constexpr uint16_t LAN_CAP_MEMBER = 100;
constexpr uint16_t LAN_CAP_MASTER = 1000;

enum LAN_ABILITY_E : uint32_t {
    LAN_ABILITY_HOME = 1,              // tells its home's gateways from the neighbours'
    LAN_ABILITY_STATUS_CONDITION = 2,  // accepts them in automation rules
    LAN_ABILITY_OWN = LAN_ABILITY_HOME | LAN_ABILITY_STATUS_CONDITION,
};

struct LAN_CLUSTER_NODE_BRIEF_S {
    std::string id;
    uint32_t ip = 0;   // host order, from the datagram's sender; 0 in the own record
    uint32_t seq = 0;  // 0 to 255; a new one asks the master to take the node as new
    uint16_t cap = 0;
};

struct LAN_CLUSTER_NODE_S : LAN_CLUSTER_NODE_BRIEF_S {
    uint32_t ka_seq = 0;       // the master's count of ticks, or a node's echo of it
    uint32_t lan_ablilty = 0;  // LAN_ABILITY_E; spelt as on the wire
};

// The cloud's word on one node.
struct LAN_CLUSTER_NODE_KEY_S {
    std::string id;
    std::string local_key;  // 16 characters, or empty
    bool allowed = true;
};

inline bool lan_cluster_cap_can_be_master(uint16_t cap) {
    return cap >= LAN_CAP_MASTER;
}
// Whether `a` ranks above `b`: by capability, then by the greater id.
bool lan_cluster_node_compare(const LAN_CLUSTER_NODE_BRIEF_S& a, const LAN_CLUSTER_NODE_BRIEF_S& b);

// An id from outside, cut to its length. Empty for one that has more than
// printable ASCII, so that ids can stand in logs and requests.
std::string lan_cluster_node_id(std::string_view text);

// The master's confirm. Reading gives OPRT_BAD_JSON or LAN_CLS_BAD_FORMAT, and no `ip`.
std::string lan_cluster_node_json_print(const LAN_CLUSTER_NODE_S& node);
int lan_cluster_master_confirm_msg_json2st(const std::string& text, LAN_CLUSTER_NODE_S& out);

// A node's keep-alive. Reading takes the broadcast for phones too; -2 for no JSON,
// -1 for a gateway that is not activated or can't be a member.
std::string lan_cluster_ka_json_print(const LAN_CLUSTER_NODE_S& node, std::string_view version);
int lan_cluster_udp_search_json2st(const std::string& text, LAN_CLUSTER_NODE_S& out);
