/*
 * Plays a network of gateways in virtual time. run_s moves the clock to the next queued event or
 * gateway deadline and lets step hand the work to cluster_step, whose result is the gateway's next
 * deadline. What a cluster decides comes back through the ClusterWorld overrides, which queue the
 * effects on clusters with later instead of stepping them at once. The gateways share one clock,
 * one event queue and one random generator, so the order of draws and events shapes the whole
 * history.
 */
#include "tests/components/lan_cluster/simulated_lan.h"

#include <gtest/gtest.h>

// Also works on a gateway that still has power: the new life makes its queued events void and
// emplace replaces the old cluster. Peers and members are lost as from memory, while next_seq,
// homes, keys and role_on carry over.
void SimulatedGateway::power_on() {
    life_++;
    peers.clear();
    members.clear();
    cluster.emplace(*this, profile, LAN_CLUSTER_NODE_BRIEF_S{id, 0, next_seq++, profile.cap},
                    "3.5");
    cluster->nodes.any_home = any_home;
    multi_home_load(cluster->nodes, homes);
    // set_cloud does not reach a gateway without power, so the cloud's present state has to be
    // told at the start.
    step([&](CLUSTER_S& c) {
        cluster_start(c, role_on);
        cluster_on_cloud(c, lan_.cloud_up);
    });
    // The first broadcast comes after 0 to 4999 ms, so gateways powered on together do not all
    // speak at once.
    later(random(5000), [this](CLUSTER_S&) { broadcast(); });
}

void SimulatedGateway::switch_role(bool on) {
    role_on = on;
    step([on](CLUSTER_S& c) { lan_dev_base_set_enable(c, on); });
}

// Must be the way into the cluster for every event, because next_ms has to be renewed after each
// one. Without power it does nothing.
void SimulatedGateway::step(const CLUSTER_EVENT& event) {
    if (cluster) next_ms = cluster_step(*cluster, lan_.now_ms, event);
}

// The life is copied when the event is queued. If the gateway has been powered on again by the
// time it is due, the numbers differ and the event is dropped.
void SimulatedGateway::later(int64_t delay_ms, CLUSTER_EVENT event) {
    lan_.events.emplace(lan_.now_ms + delay_ms, [this, life = life_, event = std::move(event)] {
        if (life == life_) step(event);
    });
}

// Loss and a delay of 1 to 5 ms are drawn for each receiver, so a broadcast may reach some and
// miss others, and packets may overtake each other. The sender hears its own broadcast too. The
// address comes from the sender, not from the message.
void SimulatedGateway::send(LAN_CLUSTER_NODE_S node, uint32_t to,
                            void (*event)(CLUSTER_S&, const LAN_CLUSTER_NODE_S&)) {
    node.ip = ip;
    for (SimulatedGateway& other : lan_.gateways) {
        const bool is_for_it = to == LAN_EVERYBODY ? !other.deaf_to_broadcasts : to == other.ip;
        if (is_for_it && other.side == side && random(100) >= lan_.loss_percent)
            other.later(1 + random(5), [=](CLUSTER_S& c) { event(c, node); });
    }
}

// Queues itself again under the same life, so the chain ends with the power and power_on begins a
// new one.
void SimulatedGateway::broadcast() {
    send({cluster->own, 0, LAN_ABILITY_OWN}, LAN_EVERYBODY, __on_udp_node_heard);
    later(5000, [this](CLUSTER_S&) { broadcast(); });
}

uint32_t SimulatedGateway::random(uint32_t count) {
    return uint32_t(lan_.random() % count);
}

// The text is read back by the real parser, so writer and reader must agree. The result is 0 even
// when the packet gets lost.
int SimulatedGateway::send_confirm(const std::string& text, uint32_t to) {
    LAN_CLUSTER_NODE_S node;
    EXPECT_EQ(lan_cluster_master_confirm_msg_json2st(text, node), 0);
    send(node, to, __on_master_confirm_msg);
    return 0;
}

void SimulatedGateway::send_keep_alive(const std::string& text, uint32_t to) {
    LAN_CLUSTER_NODE_S node;
    EXPECT_EQ(lan_cluster_udp_search_json2st(text, node), 0);
    send(node, to, __on_udp_node_heard);
}

// A line that loses may lose just the close: then only node B has the new key.
void SimulatedGateway::start_exchange(uint32_t attempt, uint32_t to, const std::string& key) {
    exchanges_s.push_back(lan_.now_s());
    const auto b = std::ranges::find(lan_.gateways, to, &SimulatedGateway::ip);
    const std::string session_key = std::to_string(lan_.random());
    const bool is_there = b != lan_.gateways.end() && b->cluster && b->side == side;
    // B serves whoever has its local key, but once it is a node only those among its supervision
    // masters.
    const bool is_served = is_there && !b->refuses_exchanges && key == b->local_key() &&
                           (b->status() != LAN_CLS_ST_NODE ||
                            std::ranges::count(supervision_master_ips(*b->cluster), ip) > 0);
    if (is_served) {
        const std::string master = b->status() == LAN_CLS_ST_NODE ? b->cluster->role.master.id : "";
        // B has its result after 5 ms and A after 10, so B is first to hold the new key.
        b->later(5, [=, from = ip](CLUSTER_S& c) {
            __nodeB_key_exch_result_cb(c, {0, session_key, from, master});
        });
    }
    const int result = is_served && random(100) >= lan_.loss_percent ? 0 : -15;
    // A peer that is there but refuses fails after 10 ms; one that is absent costs the full 30 s.
    later(is_there ? 10 : 30'000,
          [=](CLUSTER_S& c) { lan_key_exch_nodeA_finish(c, attempt, result, session_key); });
}

// A silent cloud gives no acks at all, whereas an unknown id or one of another home gets an ack
// that is not allowed. The key is stored for an own gateway even if the ack withholds it.
std::vector<LAN_CLUSTER_NODE_KEY_S> SimulatedGateway::ask_cloud(std::span<const std::string> ids) {
    std::vector<LAN_CLUSTER_NODE_KEY_S> acks;
    for (const std::string& asked : lan_.cloud_answers ? ids : ids.first(0)) {
        const auto other = std::ranges::find(lan_.gateways, asked, &SimulatedGateway::id);
        const bool is_own = other != lan_.gateways.end() && other->home == home;
        if (is_own) keys[asked] = other->local_key();
        acks.push_back({asked, is_own && lan_.cloud_tells_keys ? keys[asked] : "", is_own});
    }
    return acks;
}

void SimulatedGateway::report_nodes(std::span<const std::string> ids) {
    reports.emplace_back(ids.begin(), ids.end());
    // The answer is fixed now and only delivered later, so changes during the delay do not show in
    // it. No acks count as a failed report.
    later(lan_.cloud_delay_ms, [acks = ask_cloud(ids)](CLUSTER_S& c) {
        node_report_ended(c, acks.empty() ? -1 : 0, acks);
    });
}

void SimulatedGateway::ask_homes(std::span<const std::string> ids) {
    queries_s.push_back(lan_.now_s());
    HOME_ANSWER_S answer;
    for (const auto& ack : ask_cloud(ids))
        (ack.allowed ? answer.same : answer.others).push_back(ack.id);
    // Even without delay it goes through the queue, so the cluster is not stepped from inside its
    // own step.
    later(0, [answer, ret = lan_.cloud_answers ? 0 : -1](CLUSTER_S& c) {
        multi_home_query_ended(c, ret, answer);
    });
}

SimulatedGateway& SimulatedLan::add(const std::string& id) {
    return gateways.emplace_back(*this, id, uint32_t(gateways.size() + 1));
}

void SimulatedLan::set_cloud(bool is_up) {
    cloud_up = is_up;
    for (SimulatedGateway& gateway : gateways)
        gateway.step([is_up](CLUSTER_S& c) { cluster_on_cloud(c, is_up); });
}

// What is due exactly at the end still runs. With an event at 300 ms and a deadline at 500,
// run_s(1) from 0 stops the clock at 300, 500 and 1000. It returns only once each powered
// gateway's deadline lies past the end.
void SimulatedLan::run_s(int64_t seconds) {
    for (const int64_t until_ms = now_ms + seconds * 1000;;) {
        int64_t next_ms = events.empty() ? DEADLINE_NEVER : events.begin()->first;
        for (const SimulatedGateway& gateway : gateways)
            if (gateway.cluster) next_ms = std::min(next_ms, gateway.next_ms);
        now_ms = std::min(next_ms, until_ms);
        if (next_ms > until_ms) return;
        // One event a turn, taken out of the map before it runs, since it may queue others.
        if (!events.empty() && events.begin()->first == now_ms)
            events.extract(events.begin()).mapped()();
        for (SimulatedGateway& gateway : gateways)
            if (gateway.next_ms <= now_ms) gateway.step();
    }
}
