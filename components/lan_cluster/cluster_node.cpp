#include "lan_cluster/cluster_node.h"

#include <algorithm>
#include <tuple>

#include "lan/rare_log.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"

namespace {

// Peers print and read all numbers as signed ones.
std::string number(uint32_t value) {
    return std::to_string(int32_t(value));
}

bool is_cap(int value) {
    return value >= 0 && value <= UINT16_MAX;
}

LAN_CLUSTER_NODE_S read_node(const cJSON* root, std::string id, int cap, const char* seq_member) {
    return {{std::move(id), 0, uint32_t(json_int(root, seq_member)), uint16_t(cap)},
            uint32_t(json_int(root, "ka_seq")),
            uint32_t(json_int(root, "lan_ablilty"))};
}

// Anybody can send such texts at any rate, so what is wrong with one is no error of ours, and
// only some are logged.
RareLog& unfit() {
    static RareLog texts;
    return texts;
}

}  // namespace

bool lan_cluster_node_compare(const LAN_CLUSTER_NODE_BRIEF_S& a,
                              const LAN_CLUSTER_NODE_BRIEF_S& b) {
    return std::tie(a.cap, a.id) > std::tie(b.cap, b.id);
}

std::string lan_cluster_node_id(std::string_view text) {
    const std::string_view id = text.substr(0, LAN_NODE_ID_MAX);
    const bool is_plain = std::ranges::all_of(id, [](char c) { return c >= ' ' && c <= '~'; });
    return std::string(is_plain ? id : "");
}

std::string lan_cluster_node_json_print(const LAN_CLUSTER_NODE_S& node) {
    return R"({"id":)" + json_quoted(node.id) + R"(,"cap":)" + number(node.cap) + R"(,"seq":)" +
           number(node.seq) + R"(,"ka_seq":)" + number(node.ka_seq) + R"(,"lan_ablilty":)" +
           number(node.lan_ablilty) + '}';
}

int lan_cluster_master_confirm_msg_json2st(const std::string& text, LAN_CLUSTER_NODE_S& out) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        if (unfit().count()) PR_DEBUG("ty_cJSON_Parse error:%s", uni_printable(text).c_str());
        return OPRT_BAD_JSON;
    }
    const std::string id = lan_cluster_node_id(json_string(root.get(), "id"));
    const int cap = json_int(root.get(), "cap", -1);
    if (id.empty() || !is_cap(cap)) {
        if (unfit().count()) PR_DEBUG("data format error:%s", uni_printable(text).c_str());
        return LAN_CLS_BAD_FORMAT;
    }
    out = read_node(root.get(), id, cap, "seq");
    return OPRT_OK;
}

std::string lan_cluster_ka_json_print(const LAN_CLUSTER_NODE_S& node, std::string_view version) {
    return R"({"gwId":)" + json_quoted(node.id) + R"(, "active":2, "lan_cap":)" + number(node.cap) +
           R"(, "lan_seq":)" + number(node.seq) + R"(, "ka_seq":)" + number(node.ka_seq) +
           R"(,"version":)" + json_quoted(version) + R"(, "lan_ablilty":)" +
           number(node.lan_ablilty) + '}';
}

int lan_cluster_udp_search_json2st(const std::string& text, LAN_CLUSTER_NODE_S& out) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        if (unfit().count())
            PR_DEBUG("udp search data [%s] parse error", uni_printable(text).c_str());
        return OPRT_INVALID_PARM;
    }
    const std::string id = lan_cluster_node_id(json_string(root.get(), "gwId"));
    if (id.empty()) {
        if (unfit().count())
            PR_DEBUG("udp search data node has no gwId. omit. data[%s]",
                     uni_printable(text).c_str());
        return OPRT_COM_ERROR;
    }
    if (json_int(root.get(), "active") == 0) {
        PR_TRACE("udp search data unactive node. omit");
        return OPRT_COM_ERROR;
    }
    const int cap = json_int(root.get(), "lan_cap");
    if (cap < LAN_CAP_MEMBER || !is_cap(cap)) return OPRT_COM_ERROR;
    out = read_node(root.get(), id, cap, "lan_seq");
    return OPRT_OK;
}
