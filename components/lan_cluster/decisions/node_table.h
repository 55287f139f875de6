// The one table of the other gateways on the LAN, of this home and of others.
// A value: copies of it serve the threads that only read.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "lan_cluster/cluster_node.h"

enum LAN_HOME_ST_E : uint8_t {  // stored
    LAN_HOME_ST_NONE = 0,
    LAN_HOME_ST_SAME = 1,
    LAN_HOME_ST_NOT_SAME = 2,
};

enum NODE_ST_E : uint8_t {
    NODE_NORMAL = 0,  // the cloud has accepted it
    NODE_JOINED = 1,
    NODE_JOINING = 2,
    NODE_LEAVE = 3,
    NODE_FORBIDDEN = 4,
};

// Its `ka_seq` is the last one that it echoed.
struct NODE_RECORD_S : LAN_CLUSTER_NODE_S {
    std::optional<int64_t> heard_ms;  // none: not since the start
    bool present = false;             // admitted, and heard within 180 s
    bool known = false;               // it is or was a member here

    LAN_HOME_ST_E home = LAN_HOME_ST_NONE;
    bool ask_cloud = false;  // for its home
    bool no_cap = false;     // it is on the LAN and can't tell homes apart

    // Only while this gateway leads, or is about to.
    std::optional<NODE_ST_E> member;
    int join_ticks = 0;
    uint32_t misses = 0;  // ticks at which its echo lagged

    // The session with it. The next exchange that succeeds replaces all three at once, and
    // nothing else does: not what is heard, which anybody can send from any address.
    std::string key;          // of its messages; empty: nothing is sent to it or taken from it
    uint32_t session_ip = 0;  // 0: no exchange yet, so its local key serves, where it is heard
    int64_t session_ms = 0;

    bool is_listed() const { return member == NODE_NORMAL || member == NODE_JOINED; }
    bool is_peer() const { return is_listed() || member == NODE_JOINING; }
    uint32_t peer_ip() const { return session_ip ? session_ip : ip; }
};

struct NODE_TABLE_S {
    std::map<std::string, NODE_RECORD_S, std::less<>> records;
    bool any_home = false;  // in the installer's mode, where no cloud tells the homes

    NODE_RECORD_S* find(std::string_view id);
    const NODE_RECORD_S* find(std::string_view id) const;
    NODE_RECORD_S& add(const std::string& id);  // or finds it

    bool admits(const NODE_RECORD_S& node) const {
        return any_home || node.home == LAN_HOME_ST_SAME;
    }
    // Whose messages come from there. Of two, as when addresses were swapped, the one with
    // the later session.
    const NODE_RECORD_S* find_by_ip(uint32_t ip) const;
    // The record to drop before another is added, since anybody can make up ids: the
    // longest unheard, once there are 256 that are not known to be of this home.
    NODE_RECORD_S* surplus();
};
