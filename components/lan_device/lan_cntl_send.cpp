/*
 * Brings a command (data points, a group's scene, a rule or common data) to the gateway that can
 * carry it out. The public functions put it into JSON and hand it to `send`, which runs it here,
 * sends it over TCP, or queues it as text for another gateway. There on_node_request unpacks the
 * text and picks the handler from the same table of kinds. Common data ends at the one registered
 * receiver, whether it comes from here or over TCP. rori_lan_cntl_send_mod_init must set up the
 * queue before it can be used.
 */
#include "lan_device/lan_cntl_send.h"

#include <algorithm>
#include <utility>

#include "group_scene/group_scene_cmd.h"
#include "lan/lan_handlers.h"
#include "lan_device/rori_lan_dev_base.h"
#include "runtime/json_shown.h"
#include "runtime/listeners.h"
#include "runtime/uni_text.h"
#include "scene_linkage/run/rule_manager.h"
#include "subdev/subdev_base.h"
#include "svc_rori_lan_pro_client/lpc_commands.h"

namespace {

constexpr char PRO_NAME_LAN_DEV_COM_DATA_SEND[] = "gw_cc_lan_com_data";

struct STATE_S {
    LAN_SIMPLE_MQ_SVC_S queue;
    Listener<LAN_COM_DATA_CB> receiver;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

struct REQUEST_S {
    std::string dev_id;
    std::string data;      // JSON
    // Only borrowed: the parsed tree belongs to the caller and must outlive the request.
    const cJSON* members;  // of `data`; null when that is no object

    std::string member(const char* name) const { return json_string(members, name); }
};

// --- commands

int dp_here(const REQUEST_S& request) {
    const std::string shown = json_shown(request.data);
    PR_DEBUG("dp send for m %s", shown.c_str());
    if (!request.members) {
        PR_ERR("json err:%s", shown.c_str());
        return OPRT_INVALID_PARM;
    }
    if (!cJSON_HasObjectItem(request.members, "dps")) {
        PR_ERR("Json no dps %s", shown.c_str());
        return OPRT_INVALID_PARM;
    }
    // The hook takes ownership of what it gets, so it is given a copy; the request's own tree is
    // still its caller's. Without a hook the command is refused.
    const auto& hook = subdev_base_get_sf_cbs().send_dev_cmd;
    const int ret = hook ? hook(DP_CMD_LAN, JSON_PTR(cJSON_Duplicate(request.members, true)))
                         : OPRT_INVALID_PARM;
    if (ret != OPRT_OK) PR_ERR("send err:%d", ret);
    return ret;
}

// Wi-Fi devices want to be named, and to know who speaks.
std::string with_ids(const REQUEST_S& request) {
    if (!request.members) PR_ERR("parse Json err");
    // A command that names a "cid" goes out unchanged, and so does text that is no object.
    // Otherwise missing members are added and present ones kept: {"dps":{"1":true}} for "d1", with
    // no own id yet, gets "devId":"d1" and "uid":"000000".
    if (!request.members || cJSON_HasObjectItem(request.members, "cid")) return request.data;
    const JSON_PTR command(cJSON_Duplicate(request.members, true));
    const auto add = [&](const char* name, const std::string& value) {
        if (!cJSON_HasObjectItem(command.get(), name))
            cJSON_AddStringToObject(command.get(), name, value.c_str());
    };
    const std::string own_id = rori_lan_dev_get_vid();
    add("devId", request.dev_id);
    add("uid", own_id.empty() ? "000000" : own_id);
    return json_text(command);
}

int dp_over_tcp(const REQUEST_S& request) {
    const std::string text = with_ids(request);
    PR_DEBUG("dp_send over tcp:%s %s", uni_printable(request.dev_id).c_str(),
             json_shown(text).c_str());
    return rori_lan_pro_dp_send(request.dev_id, text);
}

// --- scenes of a group, and rules

int scene_here(const REQUEST_S& request) {
    // Both ids have been found non-empty by is_whole before any handler runs, so they aren't
    // checked again.
    const std::string gid = request.member("gid"), sid = request.member("sid");
    PR_DEBUG("scene_exe %s %s", uni_printable(gid).c_str(), uni_printable(sid).c_str());
    return group_scene_exec_local_scene(gid, sid);
}

int scene_over_tcp(const REQUEST_S& request) {
    const std::string gid = request.member("gid"), sid = request.member("sid");
    PR_DEBUG("scene_exce over tcp :%s %s %s", uni_printable(request.dev_id).c_str(),
             uni_printable(gid).c_str(), uni_printable(sid).c_str());
    return rori_lan_pro_scene_exec(request.dev_id, gid, sid);
}

int rule_here(const REQUEST_S& request) {
    const std::string rule_id = request.member("sceneId");
    PR_DEBUG("scene_exe %s", uni_printable(rule_id).c_str());
    return scene_linkage_rule_scene_execute(rule_id);
}

int rule_over_tcp(const REQUEST_S& request) {
    const std::string rule_id = request.member("sceneId");
    PR_DEBUG("ruleID_exce over tcp :%s %s ", uni_printable(request.dev_id).c_str(),
             uni_printable(rule_id).c_str());
    return rori_lan_pro_rule_exec(request.dev_id, rule_id);
}

// --- common data

int rori_lan_com_data_deliver(const std::string& value) {
    // Both ways to the receiver pass through here, so it never gets an empty text.
    if (value.empty()) {
        PR_ERR("%s is null!", "value");
        return OPRT_INVALID_PARM;
    }
    state().receiver.tell(value);
    return OPRT_OK;
}

int com_here(const REQUEST_S& request) {
    PR_DEBUG("send to myself %s", json_shown(request.data).c_str());
    return rori_lan_com_data_deliver(request.data);
}

int com_over_tcp(const REQUEST_S& request) {
    PR_DEBUG("com send  over tcp :%s %s ", uni_printable(request.dev_id).c_str(),
             json_shown(request.data).c_str());
    // `data` is JSON already and goes in without quotes: {"a":1} becomes
    // {"reqType":"gw_cc_lan_com_data", "data":{"a":1}}. The name is the one that
    // __on_recv_lan_com_data is registered under at the other end.
    const std::string text = R"({"reqType":)" + json_quoted(PRO_NAME_LAN_DEV_COM_DATA_SEND) +
                             R"(, "data":)" + request.data + '}';
    return lpc_cmd_send_async({request.dev_id, LAN_TYPE_EXTENSION, text});
}

// Printed back to text, so the receiver gets the same kind of value as from com_here.
int __on_recv_lan_com_data(const cJSON* data) {
    return rori_lan_com_data_deliver(json_text(data));
}

// --- the kinds

struct KIND_S {
    std::string_view cmd;
    int (*here)(const REQUEST_S& request);
    int (*over_tcp)(const REQUEST_S& request);
    // Slots left out are null, which is_whole counts as fulfilled. A kind without needs thus asks
    // only for data that isn't empty, and its members aren't looked at.
    const char* needs[2] = {};  // texts among the members

    bool is_whole(const REQUEST_S& request) const {
        const auto is_there = [&](const char* name) {
            return !name || !request.member(name).empty();
        };
        return !request.data.empty() && std::ranges::all_of(needs, is_there);
    }
};
constexpr KIND_S DP_SEND = {"DP_SEND", dp_here, dp_over_tcp};
constexpr KIND_S SCENE = {"SCENE", scene_here, scene_over_tcp, {"gid", "sid"}};
constexpr KIND_S RULEID = {"RULEID", rule_here, rule_over_tcp, {"sceneId"}};
constexpr KIND_S COM_SEND = {"COM_SEND", com_here, com_over_tcp};
// on_node_request searches this by `cmd`: a kind missing here could be sent but would be ignored
// on arrival.
constexpr KIND_S KINDS[] = {DP_SEND, SCENE, RULEID, COM_SEND};

int send(const KIND_S& kind, std::string_view dev_id, const std::string& data) {
    // Owns the tree that the request points into, so it must stay until the handler has returned.
    // It is null if the data is no object; handlers of kinds without needs must reckon with that.
    const JSON_PTR members = lpc_parse_object(data);
    const REQUEST_S request = {std::string(dev_id), data, members.get()};
    if (!kind.is_whole(request)) {
        PR_ERR("Invalid Param");
        return OPRT_INVALID_PARM;
    }
    LAN_DEV_ROUTE_E route;
    // Without a route nothing is sent, and the caller gets the route's error.
    if (const int ret = rori_lan_dev_route(dev_id, route)) return ret;
    if (route == LAN_ROUTE_SELF) return kind.here(request);
    if (route == LAN_ROUTE_AS_MASTER) return kind.over_tcp(request);
    // Neither this gateway's own nor reached as master, so it goes through the queue. Rule "r1"
    // for "d1" travels as {"cmd":"RULEID", "dev":"d1", "data": {"sceneId":"r1"}}. The result is
    // that of the queue, not of the command.
    return rori_lan_dev_send(state().queue, "",
                             R"({"cmd":)" + json_quoted(kind.cmd) + R"(, "dev":)" +
                                 json_quoted(dev_id) + R"(, "data": )" + data + '}');
}

int invalid_request() {
    PR_ERR("data invalid ");
    return OPRT_BAD_JSON;
}

// Carries out what another gateway's `send` has queued. It only chooses between here and TCP and
// never queues again, so a command can't go round between gateways.
int on_node_request(const std::string& /*node_id*/, const std::string& text) {
    PR_DEBUG("lan recv :%s", json_shown(text).c_str());
    const JSON_PTR root = rori_lan_dev_parse(text);
    const std::string cmd = json_string(root.get(), "cmd");
    // Points into `root`, which therefore has to live as long as the request. If the text didn't
    // parse, this is null and the test below refuses it.
    const cJSON* data = cJSON_GetObjectItem(root.get(), "data");
    const REQUEST_S request = {json_string(root.get(), "dev"), json_text(data), data};
    if (cmd.empty() || request.dev_id.empty() || !cJSON_IsObject(data)) return invalid_request();
    const auto* kind = std::ranges::find(KINDS, cmd, &KIND_S::cmd);
    // A command of an unknown kind is passed over without an error.
    if (kind == std::end(KINDS)) return OPRT_OK;
    // Checked again on this side, since the text comes from another gateway and hasn't gone
    // through this one's `send`.
    if (!kind->is_whole(request)) return invalid_request();
    return rori_lan_dev_is_self(request.dev_id) ? kind->here(request) : kind->over_tcp(request);
}

}  // namespace

int rori_lan_cntl_send_mod_init() {
    // If the queue can't be added, the extension isn't registered either, and the caller gets the
    // first error.
    int ret = rori_lan_dev_add_queue({"LAN_CNTL_SEND"}, on_node_request, state().queue);
    if (ret != OPRT_OK) return ret;
    ret = rori_svc_lan_ext_proto_reg(PRO_NAME_LAN_DEV_COM_DATA_SEND, __on_recv_lan_com_data);
    if (ret != OPRT_OK)
        PR_ERR("call %s return %d",
               "rori_svc_lan_ext_proto_reg(PRO_NAME_LAN_DEV_COM_DATA_SEND, __on_recv_lan_com_data)",
               ret);
    return ret;
}

int lan_cntl_dp_send(std::string_view dev_id, std::string_view dp_json) {
    PR_DEBUG("dp_send dev[%s] dp[%s] ", uni_printable(dev_id).c_str(), json_shown(dp_json).c_str());
    return send(DP_SEND, dev_id, std::string(dp_json));
}

int lan_cntl_scene_exe(std::string_view dev_id, std::string_view group_id,
                       std::string_view scene_id) {
    PR_DEBUG("scene exe dev[%s] gid[%s] sid[%s] ", uni_printable(dev_id).c_str(),
             uni_printable(group_id).c_str(), uni_printable(scene_id).c_str());
    // The ids are put in even when empty; is_whole then finds the empty text and refuses the
    // command before any route is looked up.
    return send(SCENE, dev_id,
                R"({"gid":)" + json_quoted(group_id) + R"(,"sid":)" + json_quoted(scene_id) + '}');
}

int lan_cntl_rule_exe(std::string_view dev_id, std::string_view rule_id) {
    PR_DEBUG("ruleID exe dev[%s] rule[%s] ", uni_printable(dev_id).c_str(),
             uni_printable(rule_id).c_str());
    return send(RULEID, dev_id, R"({"sceneId":)" + json_quoted(rule_id) + '}');
}

int lan_cntl_com_data_send(std::string_view node_id, std::string_view json) {
    PR_DEBUG("com_cmd_send [%s] value[%s] ", uni_printable(node_id).c_str(),
             json_shown(json).c_str());
    // The node's id takes the place of the device's, so common data follows the same three routes
    // as a command.
    return send(COM_SEND, node_id, std::string(json));
}

int lan_cntl_com_data_listen(LAN_COM_DATA_CB receive) {
    // Null is refused, so a receiver that is set can be replaced here but not taken away.
    if (!receive) {
        PR_ERR("%s is null!", "cb");
        return OPRT_INVALID_PARM;
    }
    state().receiver.set(std::move(receive));
    return OPRT_OK;
}
