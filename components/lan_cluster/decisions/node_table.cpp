#include "lan_cluster/decisions/node_table.h"

#include <tuple>
#include <utility>

namespace {

constexpr size_t STRANGERS_MAX = 256;

bool is_later(const NODE_RECORD_S& a, const NODE_RECORD_S& b) {
    return std::tie(a.session_ms, a.heard_ms) > std::tie(b.session_ms, b.heard_ms);
}

}  // namespace

const NODE_RECORD_S* NODE_TABLE_S::find(std::string_view id) const {
    const auto it = records.find(id);
    return it == records.end() ? nullptr : &it->second;
}

NODE_RECORD_S* NODE_TABLE_S::find(std::string_view id) {
    return const_cast<NODE_RECORD_S*>(std::as_const(*this).find(id));
}

NODE_RECORD_S& NODE_TABLE_S::add(const std::string& id) {
    NODE_RECORD_S& node = records[id];
    node.id = id;
    return node;
}

const NODE_RECORD_S* NODE_TABLE_S::find_by_ip(uint32_t ip) const {
    const NODE_RECORD_S* found = nullptr;
    for (const auto& [id, node] : records)
        if (node.peer_ip() == ip && !node.key.empty() && (!found || is_later(node, *found)))
            found = &node;
    return found;
}

NODE_RECORD_S* NODE_TABLE_S::surplus() {
    NODE_RECORD_S* oldest = nullptr;
    size_t strangers = 0;
    for (auto& [id, node] : records) {
        if (node.home == LAN_HOME_ST_SAME) continue;
        strangers++;
        if (!oldest || node.heard_ms < oldest->heard_ms) oldest = &node;
    }
    return strangers >= STRANGERS_MAX ? oldest : nullptr;
}
