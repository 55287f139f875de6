#include "lan_cluster/messages/lan_simple_mq.h"

#include <atomic>
#include <optional>

#include "lan/rare_log.h"
#include "lan_cluster/messages/reliable_trans.h"
#include "lan_cluster/node/cluster_loop.h"
#include "lan_cluster/rpc/lan_rpc.h"
#include "runtime/json_shown.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

constexpr char RPC_FIELD_PARAM[] = "param";
constexpr char RPC_FIELD_SEQ[] = "seq";
constexpr int64_t REFRESH_MS = 1000;

std::atomic<bool> started = false;
std::atomic<uint32_t> requests = 0;

int check_service(bool is_whole) {
    if (started && is_whole) return OPRT_OK;
    PR_ERR("%s", started ? "Invalid Param" : "module is Uninit ");
    return OPRT_INVALID_PARM;
}

std::string request_text(const std::string& name, int id, const std::string& text, int32_t seq) {
    JSON_RPC_S request = jrpc_create_request(name, id);
    // A request has that place.
    (void)jrpc_write_string(request, JRPC_PARAMS, RPC_FIELD_PARAM, text);
    (void)jrpc_write_int(request, JRPC_PARAMS, RPC_FIELD_SEQ, seq);
    return jrpc_print(request);
}

// A message keeps its sender a member as its broadcasts do; a step for each would be waste.
void refresh(const std::string& id) {
    const auto view = cluster_view();
    const NODE_RECORD_S* node = view->nodes.find(id);
    if (node && node->heard_ms < plat_now_ms() - REFRESH_MS)
        cluster_post_or_drop([id](CLUSTER_S& c) { lan_rpc_node_refresh(c, id); });
}

// Nothing for a message that gets no answer. An answer counts as delivery, so it is for those
// alone that have arrived: else whoever sends one back to its sender would get a receipt for it.
std::optional<int> receive(const LAN_SIMPLE_MQ_RECV_DESC_S& service, const JSON_RPC_S& request,
                           const RPC_PEER_S& from) {
    std::string text;
    int seq = 0;
    if (const int ret = jrpc_read_string(request, JRPC_PARAMS, RPC_FIELD_PARAM, text)) {
        PR_ERR("jrpc_read_string RPC_FIELD_PARAM error:%d", ret);
        return ret;
    }
    if (const int ret = jrpc_read_int(request, JRPC_PARAMS, RPC_FIELD_SEQ, seq)) {
        PR_ERR("jrpc_read_string RPC_FIELD_SEQ error:%d", ret);
        return ret;
    }
    const LAN_CLUSTER_ROLE_S role = lan_cluster_role();
    const bool at_node = service.role == LAN_MQ_NODE;
    static RareLog omitted;  // anybody can record messages, and send them again at any rate
    if (role.status != (at_node ? LAN_CLS_ST_NODE : LAN_CLS_ST_MASTER)) {
        if (omitted.count()) PR_DEBUG("recv rpc but omit");
        return std::nullopt;
    }
    if (at_node && from.id != role.master.id) {  // the role has changed since it was read
        if (omitted.count())
            PR_WARN("not from master, omit. master:[%x] msg node[%x]", role.master.ip, from.ip);
        return std::nullopt;
    }
    bool is_new = false;
    if (lan_msg_set_recv_seq(from.id, from.key, seq, is_new) != OPRT_OK) {
        if (omitted.count())
            PR_WARN(at_node ? "master [%s] is not stable" : "id [%s] not found", from.id.c_str());
        return std::nullopt;
    }
    if (!is_new) {
        if (omitted.count())
            PR_INFO(at_node ? "msg from master already handled. seq_cur[%d] "
                            : "msg from normal node already handled. seq_cur[%d] ",
                    seq);
        return OPRT_OK;
    }
    omitted.forget();
    PR_INFO("recv rpc name=[%s] param=[%s] seq[%d] ip[%x] st[%d]", service.name.c_str(),
            json_shown(text).c_str(), seq, from.ip, role.status);
    refresh(from.id);
    return service.callback(from.id, text);
}

}  // namespace

int lan_simple_mq_init() {
    started = true;
    return OPRT_OK;
}

int lan_simple_mq_add_send_service(LAN_SIMPLE_MQ_SEND_DESC_S desc, LAN_SIMPLE_MQ_SVC_S& out) {
    if (const int ret = check_service(!desc.name.empty())) return ret;
    const auto encode = [name = desc.name](const std::string& text, int32_t seq) {
        return request_text(name, int(requests++ & INT32_MAX), text, seq);
    };
    const auto fits = [name = desc.name](const std::string& text) {
        return request_text(name, INT32_MAX, text, INT32_MAX).size() <= LAN_RPC_TEXT_MAX;
    };
    out = {lan_msg_reli_trans_add_type({encode, fits, desc.merge, desc.done, desc.other_way}),
           desc.target};
    PR_DEBUG("lan_simple_mq_add_send_service: %s", desc.name.c_str());
    return OPRT_OK;
}

int lan_simple_mq_add_recv_service(LAN_SIMPLE_MQ_RECV_DESC_S desc) {
    if (const int ret = check_service(!desc.name.empty() && desc.callback)) return ret;
    const auto method = [desc](const JSON_RPC_S& request, const RPC_PEER_S& from) {
        const std::optional<int> code = receive(desc, request, from);
        if (!code) return JSON_RPC_S{};
        if (*code != OPRT_OK) PR_WARN(" rpc hanlde [%d]", *code);
        JSON_RPC_S reply = jrpc_create_response(0);
        (void)jrpc_write_int(reply, JRPC_RESULT, RPC_FIELD_PARAM, *code);  // it has that place
        return reply;
    };
    const int ret = rori_rpc_method_register(desc.name, method);
    if (ret == OPRT_OK)
        PR_DEBUG("lan_simple_mq_add_recv_service: %s", desc.name.c_str());
    else
        PR_ERR("rori_rpc_method_register error:%d", ret);
    return ret;
}

int lan_simple_mq_send(const LAN_SIMPLE_MQ_SVC_S& service, std::string_view peer_id,
                       std::string text, std::any arg) {
    if (!service.type) {
        PR_ERR("handle is NULL");
        return OPRT_INVALID_PARM;
    }
    const std::string id =
        service.target == LAN_MQ_MASTER ? lan_cluster_role().master.id : std::string(peer_id);
    const int ret = lan_msg_reli_send(*service.type, id, std::move(text), std::move(arg));
    if (ret != OPRT_OK) PR_WARN("lan_msg_reli_send err:%d", ret);
    return ret;
}
