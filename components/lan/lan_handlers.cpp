/*
 * Decides what becomes of each opened frame and sends reports that no phone asked for.
 * lan_handlers_dispatch looks in the fixed OWN_TYPES first, then among the handlers that other
 * modules registered; LAN_TYPE_EXTENSION goes on from there to a lookup by the name in "reqType".
 * Answers go back through the requesting client, under the request's type. Registrations and the
 * last request share one state and its mutex, which is released before a handler runs. Reports are
 * posted to the high-priority work queue, packed once there and sent to every client with a
 * session.
 */
#include "lan/lan_handlers.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "lan/lan_client.h"
#include "lan/rori_svc_lan.h"
#include "network_link/events.h"
#include "runtime/callback.h"
#include "runtime/event_bus.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/json_shown.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "runtime/workq.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_sync.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/needs.h"

namespace {

constexpr char SUBSCRIBER[] = "lan";
// The built-in handler for LAN_TYPE_EXTENSION takes one of these places, which leaves nine.
constexpr size_t HANDLERS_MAX = 10;
constexpr size_t NAME_MAX_LENGTH = 33;
constexpr uint32_t PROTOCOL_REPORT = 4;
constexpr int LAN_VERSION = 8;
// For the log alone: the phone gets FORMAT_ERROR instead.
constexpr int NO_TOKEN = -9;
constexpr char FORMAT_ERROR[] = "data format error";

int on_extension(const std::string& text, std::string& error);

struct HANDLER_S {
    uint32_t type;
    LAN_FRAME_CB handle;
};

struct STATE_S {
    // Atomic and outside the mutex: the activation event sets it, and on_token reads it without
    // locking.
    std::atomic<bool> activating = false;

    std::mutex mtx;  // guards everything below
    std::vector<HANDLER_S> handlers = {{LAN_TYPE_EXTENSION, on_extension}};
    std::map<std::string, LAN_EXT_PRO_CB, std::less<>> extensions;
    LAN_EXT_CMD_PARAM_S request;  // the last one for a registered handler
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the service's own frame types

struct REQUEST_S {
    LanClient& client;
    const LAN_FRAME_S& frame;

    void answer(std::string_view text = {}) const { client.answer(frame.type, LAN_WORD_OK, text); }
    // Returns the error code, so that a handler can refuse and leave in one statement.
    int refuse(std::string_view why) const {
        client.answer(frame.type, LAN_WORD_ERROR, why);
        return OPRT_COM_ERROR;
    }
    // Null: it is no JSON, and the phone has been told.
    JSON_PTR json() const {
        JSON_PTR root(cJSON_Parse(frame.payload.c_str()));
        if (root) return root;
        PR_ERR("Json err");
        refuse(FORMAT_ERROR);
        return nullptr;
    }
};

// Without it a request is about the gateway, which a mistyped one must not be.
bool has_bad_cid(const cJSON* object) {
    const cJSON* cid = cJSON_GetObjectItem(object, "cid");
    // A "cid" of null is an item too and no text, so it is refused like a number; only a missing
    // one passes.
    if (!cid || cJSON_IsString(cid)) return false;
    PR_ERR("cid is no text");
    return true;
}

int take_command(const REQUEST_S& request) {
    const uint8_t ext_stat = get_gw_ext_stat();
    // Comes before any parsing: during an upgrade that allows no commands, even a malformed one is
    // told about the upgrade.
    if (ext_stat == GW_EXT_UPGRADE && !rori_devos_get_upgrade_cmd_allow()) {
        PR_WARN("gw is upgrade %d", ext_stat);
        return request.refuse("device is upgrading...");
    }
    std::string text;
    if (const int ret = parse_data_with_cmd(PROTOCOL_CMD_LAN, request.frame.payload, text)) {
        PR_ERR("Cmd Parse Fail:%d", ret);
        return request.refuse("parse data error");
    }
    PR_DEBUG("JSON string:%s", json_shown(text).c_str());
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("Not Json Cmd Parse Fails %s", json_shown(text).c_str());
        return request.refuse(FORMAT_ERROR);
    }
    // Detached, because the data is handed over to send_gw_dev_cmd while the rest of the tree is
    // freed here. Left inside root, it would have two owners.
    JSON_PTR data(cJSON_DetachItemFromObject(root.get(), "data"));
    if (!data) {
        PR_ERR("NULL == data_json");
        return OPRT_BAD_JSON;
    }
    if (!cJSON_HasObjectItem(data.get(), "dps")) {
        PR_ERR("Json Cmd Lack devId or dps");
        return request.refuse(FORMAT_ERROR);
    }
    if (has_bad_cid(data.get())) return request.refuse(FORMAT_ERROR);

    PR_DEBUG("Rev TP CMD. Send to User,Lan Ver %d", LAN_VERSION);
    if (const int ret = send_gw_dev_cmd(DP_CMD_LAN, std::move(data)); ret != OPRT_OK) {
        PR_ERR("send err:%d", ret);
        return ret;
    }
    request.answer();
    return OPRT_OK;
}

int on_command(const REQUEST_S& request) {
    PR_DEBUG("Rev TP CMD %u", unsigned(request.frame.type));
    const int ret = take_command(request);
    if (ret != OPRT_OK) PR_ERR("recv cmd and process err");
    return ret;
}

int on_query(const REQUEST_S& request) {
    const JSON_PTR root = request.json();
    if (!root) return OPRT_BAD_JSON;
    if (has_bad_cid(root.get())) return request.refuse(FORMAT_ERROR);
    const auto dev = get_dev_cntl(json_string(root.get(), "cid"));
    if (!dev) {
        PR_ERR("devId Not Find");
        return request.refuse("devid not found");
    }
    // Else a report could slip in between, and the phone would keep the older value.
    const std::lock_guard order(dev->send_mtx);
    // send_mtx stays held until the answer has been handed to the connection. That does not wait
    // for the phone: what the socket does not take goes to the outbox.
    const std::string values = sf_pack_local_obj_data(*dev);
    if (values.empty()) {
        PR_DEBUG("nothing to report");
        return request.refuse("json obj data unvalid");
    }
    PR_DEBUG("Send Query To App:%s", json_shown(values).c_str());
    request.answer(values);
    return OPRT_OK;
}

int on_query_dps(const REQUEST_S& request) {
    PR_DEBUG("Rev Query Dp Data:%s", uni_printable(request.frame.payload).c_str());
    const JSON_PTR root = request.json();
    if (!root) return OPRT_BAD_JSON;
    const cJSON* cids = cJSON_GetObjectItem(root.get(), "cid");
    if (!cJSON_IsArray(cids) && has_bad_cid(root.get())) return request.refuse(FORMAT_ERROR);
    // Brings a single "cid" into the shape of the list: "a" becomes ["a"]. `one` owns the new
    // array and must live through the query below. An array is passed on as it is, and a missing
    // "cid" as null.
    const JSON_PTR one(cJSON_IsString(cids) ? cJSON_CreateStringArray(&cids->valuestring, 1)
                                            : nullptr);

    const cJSON* dpids = cJSON_GetObjectItem(root.get(), "dpId");
    if (const int ret = sf_handle_dp_query(DP_CMD_LAN, one ? one.get() : cids, dpids)) {
        PR_ERR("respone err:%d", ret);
        request.refuse("query dp failed");
        PR_ERR("recv query dp error");
        return ret;
    }
    // An empty answer: it says that the query was handled and carries no values itself.
    request.answer();
    return OPRT_OK;
}

int on_token(const REQUEST_S& request) {
    // The payload holds the token, so it is kept out of the log.
    PR_DEBUG("Rev Data:***");
    // Asked before parsing, so that a second token cannot start another binding while an
    // activation is under way.
    if (state().activating) {
        PR_WARN("active ongoing");
        return request.refuse("active ongoing");
    }
    const JSON_PTR root = request.json();
    if (!root) return OPRT_BAD_JSON;
    // Points into root, which therefore has to outlive the binding call.
    const char* token = json_find_text(root.get(), "token");
    const int ret = token ? rori_devos_user_bind_token(token) : NO_TOKEN;
    if (ret != OPRT_OK) {
        PR_ERR("err:%d frame_type:%u cjson format err", ret, unsigned(request.frame.type));
        return request.refuse(token ? "inner process failed" : FORMAT_ERROR);
    }
    request.answer();
    return OPRT_OK;
}

int on_key_start(const REQUEST_S& request) {
    // Returns nothing, so this handler reports success in any case; a negotiation that goes wrong
    // is dealt with in the client. The same holds for on_key_finish.
    request.client.on_key_start(request.frame.payload);
    return OPRT_OK;
}

int on_key_finish(const REQUEST_S& request) {
    request.client.on_key_finish(request.frame.payload);
    return OPRT_OK;
}

// These come before registered handlers: one that another module registers for a type in this
// table is not called.
constexpr struct OWN_TYPE_S {
    uint32_t type;
    int (*handle)(const REQUEST_S& request);
} OWN_TYPES[] = {
    {LAN_TYPE_KEY_START, on_key_start}, {LAN_TYPE_KEY_FINISH, on_key_finish},
    {LAN_TYPE_COMMAND, on_command},     {LAN_TYPE_COMMAND_NEW, on_command},
    {LAN_TYPE_QUERY, on_query},         {LAN_TYPE_QUERY_NEW, on_query},
    {LAN_TYPE_QUERY_DPS, on_query_dps}, {LAN_TYPE_TOKEN, on_token},
};

// --- those of other modules

int on_registered_type(const REQUEST_S& request) {
    const LAN_FRAME_S& frame = request.frame;
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    // The first handler registered for the type gets the frame.
    const auto found = std::ranges::find(st.handlers, frame.type, &HANDLER_S::type);
    if (found == st.handlers.end()) {
        lock.unlock();
        PR_ERR("unsupport frame type:%u", unsigned(frame.type));
        return OPRT_NOT_SUPPORTED;
    }
    // Copied and called without the lock. on_extension takes the same mutex in find_extension and
    // would deadlock otherwise, as would a handler that asks for the request's parameters. The
    // copy also stays good if another registration moves the vector's elements.
    const LAN_FRAME_CB handle = found->handle;
    // Stored before the call, so that the handler can fetch it with
    // lan_pro_cntl_get_ext_cmd_param. The next request for a registered handler overwrites it.
    st.request = {request.client.number(), frame.sequence, frame.type,
                  uint32_t(frame.payload.size())};
    lock.unlock();

    std::string error;
    const int ret = handle(frame.payload, error);
    // Three ways to reply: OPRT_LAN_NO_REPLY sends nothing, a text in `error` is sent as a refusal
    // whatever the code, and OPRT_OK without a text sends an empty answer. A handler that fails
    // has to fill `error` if the phone is to hear of it.
    if (ret == OPRT_LAN_NO_REPLY) return ret;
    if (!error.empty()) return request.refuse(error);
    if (ret == OPRT_OK) request.answer();
    return ret;
}

LAN_EXT_PRO_CB find_extension(std::string_view name) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto found = st.extensions.find(name);
    // Returned by value, so the handler can run after the unlock even if lan_handlers_stop empties
    // the map meanwhile.
    return found == st.extensions.end() ? nullptr : found->second;
}

int on_extension(const std::string& text, std::string& error) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    // The name and the "data" below belong to root, which is freed on return: a handler that needs
    // the data later must copy it.
    const char* name = json_find_text(root.get(), "reqType");
    if (!name) {
        PR_ERR("Json err");
        error = FORMAT_ERROR;
        return OPRT_BAD_JSON;
    }
    const LAN_EXT_PRO_CB handle = find_extension(name);
    if (!handle) {
        PR_ERR("undefined lan protocol: name:%s", uni_printable(name).c_str());
        error = "lan pro not register";
        return OPRT_NOT_FOUND;
    }
    PR_DEBUG("reqType:%s", name);
    const int ret = handle(cJSON_GetObjectItem(root.get(), "data"));
    // The handler's own code goes back to the caller, while the phone gets this fixed text.
    if (ret != OPRT_OK) error = "ext pro handle err";
    return ret;
}

// --- what phones are told unasked

void send_report(const SF_MSG_S& message) {
    // Asked again although lan_pro_cntl_post_report has counted the sockets: phones may have left
    // while the report was queued.
    const auto clients = lan_svc_clients();
    if (clients.empty()) {
        PR_DEBUG("no socket connect");
        return;
    }
    std::string envelope;
    // Packed once for all phones; what differs for each, the sequence number and the encryption,
    // is added in LanClient::send.
    int ret = pack_data_with_cmd(PROTOCOL_CMD_LAN, message.text, PROTOCOL_REPORT, message.serial,
                                 envelope);
    if (ret != OPRT_OK) {
        PR_ERR("pack_data_with_cmd er:%d", ret);
        return;
    }
    PR_DEBUG("Prepare To Send Lan:%s, msg_len:%zu, out_len:%zu", json_shown(message.text).c_str(),
             message.text.size(), envelope.size());
    for (const auto& client : clients) {
        // A phone that has not finished the negotiation gets no report. A failed send to one phone
        // does not keep the report from the others.
        if (!client->has_session()) continue;
        ret = client->send(LAN_TYPE_REPORT, LAN_WORD_OK, envelope);
        if (ret != OPRT_OK) PR_ERR("tcp_send op_ret:%d", ret);
    }
}

int on_local_key_update(void*) {
    PR_DEBUG("localkey update");
    (void)lan_pro_cntl_ext_report(R"({"reqType":"local_key_update"})");  // nobody may be there
    return OPRT_OK;
}

int on_activate(const LINK_ACTIVATE_S& info) {
    PR_DEBUG("active event, type:%d, stage:%d info->linkage:%u", info.type, info.stage,
             unsigned(info.linkage));
    // LINK_ACTIVATE_STOP still counts as under way, so tokens are refused until an event with some
    // other stage arrives.
    state().activating = info.stage == LINK_ACTIVATE_START || info.stage == LINK_ACTIVATE_STOP;
    return OPRT_OK;
}

}  // namespace

int lan_pro_cntl_register_cb(uint32_t frame_type, LAN_FRAME_CB handler) {
    if (!handler) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const bool is_known = std::ranges::any_of(st.handlers, [&](const HANDLER_S& known) {
        return known.type == frame_type && same_callback(known.handle, handler);
    });
    // Looked at before the limit, so a module may register the same handler again even when the
    // table is full, and takes no second place.
    if (is_known) return OPRT_OK;
    if (st.handlers.size() == HANDLERS_MAX) return OPRT_QUEUE_FULL;
    st.handlers.push_back({frame_type, std::move(handler)});
    return OPRT_OK;
}

int lan_pro_cntl_ext_pro_register(std::string_view name, LAN_EXT_PRO_CB handler) {
    if (name.empty() || !handler) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const std::string key(name.substr(0, NAME_MAX_LENGTH));
    // The first handler for a name stays: a second registration is refused and changes nothing,
    // even with the same handler. Names become free again in lan_handlers_stop.
    return st.extensions.try_emplace(key, std::move(handler)).second ? OPRT_OK : OPRT_NOT_SUPPORTED;
}

int lan_pro_cntl_get_ext_cmd_param(LAN_EXT_CMD_PARAM_S& out) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    out = st.request;
    return OPRT_OK;
}

int lan_pro_cntl_ext_report(std::string_view json) {
    if (!lan_svc_is_running()) return OPRT_INVALID_PARM;
    return lan_pro_cntl_send_all(LAN_TYPE_EXTENSION, LAN_WORD_OK, json);
}

int lan_pro_cntl_post_report(const SF_MSG_PTR& message) {
    if (!message) {
        PR_ERR("Para null.");
        return OPRT_INVALID_PARM;
    }
    // Spares the queue a job when nobody is connected, and tells the caller so by a code of its
    // own.
    if (lan_pro_cntl_get_socket_num() == 0) {
        PR_TRACE("lan socket num is 0. skip send");
        return OPRT_LAN_NO_CLIENT;
    }
    PR_TRACE("Post Msg To Send Data BY Lan");
    // The closure holds its own copy of the pointer for the time in the queue. The address of the
    // state marks the job, and lan_handlers_stop cancels by the same mark.
    return tal_workq_schedule(
        WORKQ_HIGHPRI, [message] { send_report(*message); }, &state());
}

void lan_handlers_dispatch(LanClient& client, const LAN_FRAME_S& frame) {
    PR_DEBUG("Process Data. FD:%d, Num:%u, Type:%u, Len:%zu", client.number(),
             unsigned(frame.sequence), unsigned(frame.type), frame.payload.size());
    const auto* own = std::ranges::find(OWN_TYPES, frame.type, &OWN_TYPE_S::type);
    const auto handle = own == std::end(OWN_TYPES) ? on_registered_type : own->handle;
    (void)handle({client, frame});  // each has logged its failure, and told the phone
}

// None of the calls in these two can fail.
void lan_handlers_start() {
    (void)ty_subscribe_event("localkey.upd", SUBSCRIBER, on_local_key_update);
    // The event serves on_token's check alone. A gateway that is active already does not listen,
    // and `activating` keeps its value.
    if (get_gw_active_stat() != GW_STAT_ACTIVE)
        (void)EVENT_LINK_ACTIVATE.listen(SUBSCRIBER, on_activate);
}

// Ends the sources of new work first, then cancels reports still queued, and empties the
// extensions last.
void lan_handlers_stop() {
    STATE_S& st = state();
    (void)ty_unsubscribe_event("localkey.upd", SUBSCRIBER);
    (void)EVENT_LINK_ACTIVATE.ignore(SUBSCRIBER);
    (void)tal_workq_cancel(WORKQ_HIGHPRI, nullptr, &st);
    const std::lock_guard lock(st.mtx);
    // Only the extensions go. The handlers by frame type stay, the built-in one among them, so
    // after a new start modules have to register their extension names again but not their frame
    // types.
    st.extensions.clear();
}
