// Gateways that are only their decisions (CLUSTER_S), with a network, a cloud and a
// clock that are all played here. The same seed gives the same history.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <random>
#include <set>

#include "lan_cluster/decisions/cluster_state.h"

class SimulatedLan;

// The overrides with empty bodies are effects that the simulation leaves out. Others keep a record
// for the tests to check; of these power_on clears only peers and members, so counts and times run
// on over restarts.
class SimulatedGateway final : public ClusterWorld {
public:
    SimulatedGateway(SimulatedLan& lan, std::string with_id, uint32_t with_ip)
        : id(std::move(with_id)), ip(with_ip), lan_(lan) {}

    void power_on();  // also a restart
    // Queued events stay behind, but find no cluster, and after the next power_on they belong to a
    // former life.
    void power_off() { cluster.reset(); }
    void switch_role(bool on);
    void step(const CLUSTER_EVENT& event = {});

    LAN_CLS_ST_E status() const { return cluster ? cluster->role.status : LAN_CLS_ST_NONE; }
    // Cut to 16 characters: "gw1" gives "gw1-0123456789ab". Ids that agree in their first 16
    // characters would share a key.
    std::string local_key() const { return (id + "-0123456789abcdef").substr(0, 16); }

    const std::string id;
    // Can be changed during a run; a packet is matched with the address that holds when it is
    // sent.
    uint32_t ip;
    LAN_CLUSTER_PROFILE_S profile;
    int home = 0;
    // Packets and exchanges pass only between gateways with the same number; the cloud is reached
    // from each side.
    int side = 0;  // of a broken network
    // Packets sent to its own address still arrive.
    bool deaf_to_broadcasts = false;
    // Only as node B; it can still begin exchanges itself.
    bool refuses_exchanges = false;
    // Read at power_on, so a later change waits for a restart.
    bool any_home = false;

    // On flash.
    uint32_t next_seq = 0;
    bool role_on = true;
    std::string homes;
    int writes = 0;
    // By gateway id; filled from the cloud's answers and emptied by forget_key.
    std::map<std::string, std::string> keys;

    // Empty while the power is off.
    std::optional<CLUSTER_S> cluster;
    // The clock time by which the last step asked to be called again.
    int64_t next_ms = DEADLINE_NEVER;
    std::set<std::string> peers;
    std::vector<std::string> members;
    int role_changes = 0;
    std::vector<int64_t> exchanges_s;  // when it began one
    std::vector<int64_t> queries_s;
    std::vector<std::vector<std::string>> reports;

    uint32_t random(uint32_t count) override;
    void open_sockets() override {}
    void announce(const LAN_CLUSTER_NODE_BRIEF_S&) override {}
    int send_confirm(const std::string& text, uint32_t to) override;
    void send_keep_alive(const std::string& text, uint32_t to) override;
    void search() override {}
    void end_search() override {}
    void start_exchange(uint32_t attempt, uint32_t to, const std::string& key) override;
    void cancel_exchange(uint32_t) override {}
    void report_nodes(std::span<const std::string> ids) override;
    void ask_homes(std::span<const std::string> ids) override;
    std::string stored_key(const std::string& of) override {
        return keys.contains(of) ? keys[of] : "";
    }
    void forget_key(const std::string& of) override { keys.erase(of); }
    void store_homes(const std::string& text) override {
        homes = text;
        writes++;
    }
    void add_peer(const std::string& peer) override { peers.insert(peer); }
    void del_peer(const std::string& peer) override { peers.erase(peer); }
    void reset_peer(const std::string&) override {}
    void role_changed(const LAN_CLUSTER_ROLE_S&) override { role_changes++; }
    void members_changed(std::span<const std::string> ids) override {
        members.assign(ids.begin(), ids.end());
    }
    void member_changed(const std::string&, LAN_NODE_ST_E) override {}
    void home_changed(const std::string&, LAN_HOME_ST_E) override {}
    void suspended(bool) override {}
    void has_new_key() override {}

private:
    void later(int64_t delay_ms, CLUSTER_EVENT event);  // unless the power fails before
    void send(LAN_CLUSTER_NODE_S node, uint32_t to,
              void (*event)(CLUSTER_S&, const LAN_CLUSTER_NODE_S&));
    void broadcast();
    std::vector<LAN_CLUSTER_NODE_KEY_S> ask_cloud(std::span<const std::string> ids);

    SimulatedLan& lan_;
    // Counts the power-ons, so that later can tell events of a former life.
    int life_ = 0;
};

class SimulatedLan final {
public:
    SimulatedGateway& add(const std::string& id);  // without power
    void set_cloud(bool is_up);
    void run_s(int64_t seconds);
    int64_t now_s() const { return now_ms / 1000; }

    // A deque, because queued events and callers of add hold on to gateways by address, and growth
    // at the end does not move them.
    std::deque<SimulatedGateway> gateways;
    std::mt19937 random{1};
    int64_t now_ms = 0;
    // Events of the same millisecond run in the order in which they were queued.
    std::multimap<int64_t, std::function<void()>> events;
    // From 0, which loses nothing, to 100, which loses everything.
    unsigned loss_percent = 0;
    bool cloud_up = true;
    // Apart from cloud_up, which is only what the gateways are told: a cloud can be up and still
    // leave questions unanswered.
    bool cloud_answers = true;
    bool cloud_tells_keys = true;  // in its answers to a report
    // For reports only; questions about homes are answered without delay.
    int64_t cloud_delay_ms = 100;
};
