/*
 * Takes orders about groups and scenes as JSON, carries them out device by device through the
 * radio managers' callbacks, updates the table and sends one answer with a result for each device.
 * Orders pass through queue(), which puts handle_group or handle_scene on a shared thread pool
 * handle; both build on REQUEST_S, for_each_device and reply_of. An order to run a scene isn't
 * queued there. DP commands come in through on_group_dp, which leads to queries of the members,
 * and on_scene_dp, which notes DPs for a scene still to be stored. Registered callbacks are copied
 * out of STATE_S under its mutex before they are called.
 */
#include "group_scene/group_scene_cmd.h"

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "group_scene/group_scene.h"
#include "group_scene/group_scene_query.h"
#include "group_scene/group_scene_relation.h"
#include "group_scene/group_scene_sto.h"
#include "gw_cntl/gw_cntl.h"
#include "lan/rori_svc_lan.h"
#include "runtime/event_bus.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/json_find.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_reliable.h"
#include "subdev/subdev_base.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t PRO_GROUP_OPER = 202;
constexpr uint32_t PRO_GROUP_REPLY = 203;
constexpr uint32_t PRO_SCENE_OPER = 204;
constexpr uint32_t PRO_SCENE_REPLY = 205;
constexpr uint32_t PRO_SCENE_EXEC = 206;
constexpr uint32_t LAN_GROUP_REPLY = 208;

constexpr int ACTION_SYNC_MESH = 2;  // of a group request without devices and group
// The longest "gid" accepted in a group request, in characters: 65535, the largest 16-bit number,
// has five digits.
constexpr size_t GROUP_ID_LEN = 5;
// The target of a scene for which the table has no member.
constexpr char ANY_DEVICE[] = "FFFFFFFFFFFFFFFF";

constexpr int RET_NOT_STORED = 4;
constexpr int RET_OTHER = 5;

using DP_SYNC_CB =
    std::function<int(std::string_view, uint16_t, std::string_view, uint8_t, const cJSON*)>;

struct STATE_S {
    // Runs within the one-time initialisation in state(), so no thread can queue work before the
    // handle has been asked for.
    STATE_S() { LOG_CALL(gw_thread_pool_temp_get(operations)); }

    // Needs no mutex, as it isn't written again after the constructor.
    GW_THRD_TEMP_HDL operations;

    std::mutex mtx;  // guards everything below
    GRP_SCE_ENGR_CBS_S engr;
    DP_SYNC_CB dp_sync;
    std::optional<int64_t> answered_ms;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// Gives callers a copy, so that they can run a callback without holding the mutex. Under the lock,
// a callback that registers another one would deadlock.
template <class T>
T copy_of(T STATE_S::*member) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.*member;
}

// --- what both operations share

// A member of the wrong kind is missing.
struct REQUEST_S {
    // The fields point into `json`, so a REQUEST_S must not outlive it. In queue() the task owns
    // the object for that reason.
    explicit REQUEST_S(const cJSON* json)
        : action(member(json, "action", cJSON_IsNumber)),
          cids(member(json, "cids", cJSON_IsArray)),
          gid(json_find_text(json, "gid")),
          sid(json_find_text(json, "sid")) {}

    // The type checks of cJSON are false for a null item, so an absent member and one of another
    // type both give null.
    static const cJSON* member(const cJSON* json, const char* name, decltype(cJSON_IsArray)& fits) {
        const cJSON* item = cJSON_GetObjectItem(json, name);
        return fits(item) ? item : nullptr;
    }
    // Needs a present `action`, which both handlers check beforehand. Any number but 0 removes, so
    // 2 together with devices and a group is a removal too.
    GRP_SCE_ACTION_E what() const { return action->valueint == 0 ? GRP_SCE_ADD : GRP_SCE_REMOVE; }

    const cJSON* action;
    const cJSON* cids;
    const char* gid;
    const char* sid;
};

// `rets` matches the request's "cids" place by place, failures included; `succeeded` is shorter if
// some devices fail.
struct OUTCOME_S {
    std::vector<std::string> rets;  // of all devices, as digits
    std::vector<std::string> succeeded;
};

OUTCOME_S for_each_device(const REQUEST_S& request,
                          int (*operate)(const REQUEST_S&, const char* dev_id)) {
    OUTCOME_S outcome;
    {
        // Its block closes before the answer is built, in keeping with the rule that the table is
        // saved before the answer leaves.
        const GrpSceGather gather;
        for (const cJSON* cid = request.cids->child; cid; cid = cid->next) {
            const char* dev_id = cJSON_GetStringValue(cid);
            // An entry that is empty or no text never reaches `operate`, yet it gets a result, or
            // the later ones would shift against "cids".
            const int ret = dev_id && *dev_id ? operate(request, dev_id) : OPRT_INVALID_PARM;
            // The answer knows only 0 to 5. A 2 from a radio manager passes unchanged, while -2,
            // OPRT_INVALID_PARM, becomes 5.
            outcome.rets.push_back(std::to_string(ret >= 0 && ret <= RET_OTHER ? ret : RET_OTHER));
            if (ret == 0) outcome.succeeded.emplace_back(dev_id);
        }
    }
    const std::lock_guard lock(state().mtx);
    // The time is taken when the last device is done, just before the caller sends the answer.
    state().answered_ms = plat_now_ms();
    return outcome;
}

// `before_gid` is raw JSON and must be empty or end with a comma, as "gid" follows at once. For
// one device a, added to scene 1 of group 7, the result is
// {"action":0,"cids":["a"],"rets":[0],"sid":"1","gid":"7"}.
std::string reply_of(const REQUEST_S& request, const cJSON* cids, const OUTCOME_S& outcome,
                     const std::string& before_gid) {
    return R"({"action":)" + std::to_string(request.what()) + R"(,"cids":)" + json_text(cids) +
           R"(,"rets":[)" + uni_join(outcome.rets, ',') + "]," + before_gid + R"("gid":)" +
           json_quoted(request.gid) + "}";
}

// --- groups

int operate_group(const REQUEST_S& request, const char* dev_id) {
    // Checked before the radio is told, or the device might join a group that the table can't
    // hold.
    if (!grp_sce_group_parse(request.gid, dev_id)) return OPRT_INVALID_PARM;
    // The device goes first and the table follows only on its success, so a refusal leaves the
    // table as it was and its code goes to "rets".
    const int ret = gw_subdev_get_mgr_cbs().gw_dev_grp_cb(request.what(), dev_id, request.gid);
    if (ret != 0) return ret;
    if (request.what() == GRP_SCE_REMOVE) {
        // The device has left by now, so the table's result doesn't alter the 0.
        LOG_CALL(group_scene_del_store(request.gid, true, dev_id));
        return 0;
    }
    LOG_CALL(group_add_store(request.gid, true, dev_id));
    GROUP_DEV_ADD_EVENT_S event = {request.gid, dev_id};
    (void)ty_publish_event(EVENT_GROUP_DEV_ADD, &event);  // a member, whatever the subscribers say
    return 0;
}

// An empty text tells of a malformed request, which the cloud doesn't hear of.
void send_group_reply(GRP_SCE_SOURCE_E source, const std::string& text) {
    const bool failed = text.empty();
    // Stays 0 when a callback takes the answer or nobody is told, so the message below speaks only
    // of failed sends.
    int ret = 0;
    if (const GRP_SCE_REPLY_CB tell = copy_of(&STATE_S::engr).group)
        tell(failed ? OPRT_COM_ERROR : 0, source, text);
    else if (source == GRP_SCE_FROM_LAN)
        ret = lan_pro_cntl_send_all(LAN_GROUP_REPLY, failed, failed ? "scene oper failed" : text);
    else if (!failed)
        ret = mqc_prot_data_rept(PRO_GROUP_REPLY, text, 0, 0);
    if (ret != 0) PR_ERR("report[%d] fail:%d", 1, ret);
}

void handle_group(GRP_SCE_SOURCE_E source, const REQUEST_S& request) {
    const auto refuse = [&](const char* why) {
        PR_ERR("%s", why);
        send_group_reply(source, "");
    };
    if (!request.action) return refuse("param is no correct");
    // Action 2 asks for the sync only with both "cids" and "gid" absent. With both present it
    // removes, and with just one of them the next check refuses it. No answer is sent for the sync
    // from here.
    if (!request.cids && !request.gid && request.action->valueint == ACTION_SYNC_MESH) {
        LOG_CALL(group_scene_query_delay_start());
        return;
    }
    if (!request.cids || !request.gid) return refuse("param is no correct");
    if (!request.cids->child) return refuse("no dev");
    // operate_group calls this callback without a check, so it has to be tested here.
    if (!gw_subdev_get_mgr_cbs().gw_dev_grp_cb) return;
    if (std::string_view(request.gid).size() > GROUP_ID_LEN) return refuse("gid too long");

    PR_DEBUG("cid str:%s", json_text(request.cids).c_str());
    const OUTCOME_S outcome = for_each_device(request, operate_group);
    const std::string reply = reply_of(request, request.cids, outcome, "");
    PR_DEBUG("ret_str: %s", reply.c_str());
    send_group_reply(source, reply);
}

// --- scenes

int stored(const char* failure_format, int ret) {
    // `failure_format` needs exactly one %d, for the table's code. The device has done its part by
    // now, so the answer carries RET_NOT_STORED instead of that code.
    if (ret == 0) return 0;
    PR_ERR(failure_format, ret);
    return RET_NOT_STORED;
}

// A device keeps a scene only in a group, and leaves it with that group.
int operate_scene(const REQUEST_S& request, const char* dev_id) {
    // Both ids are checked before the first radio call; otherwise a bad "sid" would show only
    // after the device had joined the group.
    if (!grp_sce_group_parse(request.gid, dev_id) || !grp_sce_id_parse(request.sid))
        return OPRT_INVALID_PARM;
    const GW_SUBDEV_MGR_CBS_S& cbs = gw_subdev_get_mgr_cbs();
    // For an addition this is the step before the scene, and a refusal ends the order here. For a
    // removal it is all the radio work.
    if (const int ret = cbs.gw_dev_grp_cb(request.what(), dev_id, request.gid); ret != 0) {
        PR_ERR("gw_dev_grp_cb err, action:%d dev_id:%s grp_id:%s", request.what(),
               uni_printable(dev_id).c_str(), request.gid);
        return ret;
    }
    // The store drops the device from the group and all its scenes, so for a removal "sid" is
    // checked but doesn't select anything.
    if (request.what() == GRP_SCE_REMOVE)
        return stored("group_scene_del_store fail:%d.",
                      group_scene_del_store(request.gid, true, dev_id));
    if (const int ret = cbs.gw_dev_scene_cb(GRP_SCE_ADD, dev_id, request.gid, request.sid))
        return ret;
    // Counts on the DPs noted for this device through group_scene_query_list_reset. Without notes
    // scene_add_store gives -1, and the answer says 4 although the device has taken the scene.
    return stored("scene_add_store fail:%d", scene_add_store(request.gid, request.sid, dev_id));
}

void send_scene_reply(GRP_SCE_SOURCE_E source, const std::string& text) {
    int ret = 0;
    // `source` matters only to the callback. Without one the answer goes to the cloud, whichever
    // way the request came in.
    if (const GRP_SCE_REPLY_CB tell = copy_of(&STATE_S::engr).scene)
        tell(text.empty() ? OPRT_COM_ERROR : 0, source, text);
    else if (!text.empty())
        ret = mqc_prot_data_rept(PRO_SCENE_REPLY, text, 0, 0);
    if (ret != 0) PR_ERR("mqc_prot_data_rept fail:%d", ret);
}

void handle_scene(GRP_SCE_SOURCE_E source, const REQUEST_S& request) {
    const bool is_whole = request.action && request.cids && request.gid && request.sid;
    // The order of the test matters: `cids` may be null unless the request is whole.
    if (!is_whole || !request.cids->child) {
        PR_ERR(is_whole ? "no dev" : "para null");
        return send_scene_reply(source, "");
    }
    const GW_SUBDEV_MGR_CBS_S& cbs = gw_subdev_get_mgr_cbs();
    // operate_scene calls both callbacks unchecked, so neither may be missing beyond this point.
    if (!cbs.gw_dev_grp_cb || !cbs.gw_dev_scene_cb) return;

    const OUTCOME_S outcome = for_each_device(request, operate_scene);
    PR_DEBUG("dev_num:%zu,success:%zu", outcome.rets.size(), outcome.succeeded.size());
    // "cids" and "rets" can differ in length here: devices a and b with results 0 and 2 give ["a"]
    // and [0,2]. The temporary array lives until reply_of has turned it into text.
    const std::string reply = reply_of(request, json_array_of(outcome.succeeded).get(), outcome,
                                       R"("sid":)" + json_quoted(request.sid) + ",");
    PR_DEBUG("ret_str:%s", reply.c_str());
    send_scene_reply(source, reply);
}

// --- the ways in

int queue(decltype(handle_group)* handle, GRP_SCE_SOURCE_E source, JSON_PTR request) {
    if (!request) {
        PR_WARN("cmd is null.");
        return OPRT_INVALID_PARM;
    }
    // std::function wants a task that can be copied, so the request moves into a shared pointer.
    // REQUEST_S is made inside the task, next to the object it points into.
    return group_scene_cmd_queue([=, json = std::shared_ptr<cJSON>(std::move(request))] {
        PR_DEBUG("Rev Cmd %d", source);
        handle(source, REQUEST_S(json.get()));
    });
}

int on_group_message(cJSON* message) {
    // Detached rather than just found, because the work runs later, when `message` may be gone;
    // the task then owns the data.
    JSON_PTR data(cJSON_DetachItemFromObject(message, "data"));
    if (!data) return OPRT_COM_ERROR;
    const int ret = sf_send_grp_oper_cmd(GRP_SCE_FROM_CLOUD, std::move(data));
    if (ret != 0) PR_ERR("send_grp_oper_cmd err:%d", ret);
    return ret;
}

int on_scene_message(cJSON* message) {
    JSON_PTR data(cJSON_DetachItemFromObject(message, "data"));
    if (!data) return OPRT_COM_ERROR;
    const int ret = sf_send_scene_oper_cmd(GRP_SCE_FROM_CLOUD, std::move(data));
    if (ret != 0) PR_ERR("send_scene_oper_cmd err:%d", ret);
    return ret == 0 ? 0 : OPRT_COM_ERROR;
}

int on_exec_message(cJSON* message) {
    PR_DEBUG("PRT_DEV_LC_SENCE_EXEC");
    // Not queued like the other two messages, so "data" can stay inside `message`.
    const REQUEST_S request(cJSON_GetObjectItem(message, "data"));
    if (!request.gid || !request.sid) {
        PR_ERR("para null");
        return OPRT_COM_ERROR;
    }
    // group_scene_exec_local_scene would report a missing callback as an error. This check makes
    // the message count as handled instead.
    if (!gw_subdev_get_mgr_cbs().gw_dev_scene_cb) return 0;
    return group_scene_exec_local_scene(request.gid, request.sid) == 0 ? 0 : OPRT_COM_ERROR;
}

// The sub-device of a DP command, or null.
const char* device_of(const cJSON* cmd) {
    // "cid" is tried only if "devId" is absent: a "devId" that names the gateway itself gives
    // null, whatever "cid" says. The result points into `cmd`.
    const char* id = json_find_text(cmd, "devId");
    if (!id) id = json_find_text(cmd, "cid");
    if (id && !gw_is_self_dev_id(id)) return id;
    PR_ERR("not found cid");
    return nullptr;
}

// `dp`: a member of the command's "dps", or null.
void note_at_members(const std::string& group_id, const char* dev_id, const cJSON* dp) {
    const auto group = grp_sce_group_parse(group_id, dev_id);
    if (!group || !dp) return;
    for (const GRP_SCE_MEMBER_S& member : group_scene_sto_members(*group, 0))
        dp_reliable_told(member.dev_id, dp);
}

void on_group_dp(uint8_t dpid, const cJSON* cmd) {
    const char* dev_id = device_of(cmd);
    if (!dev_id) return;
    const std::string group_id = json_string(cmd, "mbid");
    if (group_id.empty()) {
        PR_ERR("not found mbid");
        return;
    }
    // This ends what is still being repeated to the members. The new value is noted after it, lest
    // it be ended too.
    if (const int ret = group_scene_cmd_exce(group_id, 0, dev_id, dpid); ret != 0) {
        PR_ERR("group_scene_cmd_exce error:%d.", ret);
        return;
    }
    const cJSON* dps = cJSON_GetObjectItem(cmd, "dps");
    // The keys of "dps" are DP numbers as text, so DP 20 is looked up as "20". An absent key gives
    // null, which note_at_members ignores.
    note_at_members(group_id, dev_id, cJSON_GetObjectItem(dps, std::to_string(dpid).c_str()));
    if (const DP_SYNC_CB dp_sync = copy_of(&STATE_S::dp_sync))
        LOG_CALL(dp_sync(group_id, 0, dev_id, dpid, cmd));
}

// The first half of making a scene: the DP is only noted here, and scene_add_store collects the
// notes when the scene is stored.
void on_scene_dp(uint8_t dpid, const cJSON* cmd) {
    if (const char* dev_id = device_of(cmd)) LOG_CALL(group_scene_query_list_reset(dev_id, dpid));
}

}  // namespace

// A failed registration doesn't stop the start, as the result stays 0. In group_scene_cmd_init a
// failure is returned and group_scene_serve_init fails with it.
int group_scene_mq_init() {
    LOG_CALL(iot_mqc_app_register_cb(PRO_SCENE_OPER, on_scene_message));
    LOG_CALL(iot_mqc_app_register_cb(PRO_SCENE_EXEC, on_exec_message));
    LOG_CALL(iot_mqc_app_register_cb(PRO_GROUP_OPER, on_group_message));
    return 0;
}

int group_scene_cmd_init() {
    if (const int ret = sf_trans_type_register_cb(DTT_SCT_MNC, on_group_dp); ret != 0) {
        PR_ERR("sf_trans_type_register_cb DTT_SCT_MNC fail %d", ret);
        return ret;
    }
    const int ret = sf_trans_type_register_cb(DTT_SCT_SCENE, on_scene_dp);
    if (ret != 0) PR_ERR("sf_trans_type_register_cb DTT_SCT_SCENE fail %d", ret);
    return ret;
}

int sf_send_grp_oper_cmd(GRP_SCE_SOURCE_E source, JSON_PTR request) {
    return queue(handle_group, source, std::move(request));
}

int sf_send_scene_oper_cmd(GRP_SCE_SOURCE_E source, JSON_PTR request) {
    return queue(handle_scene, source, std::move(request));
}

int group_scene_exec_local_scene(std::string_view group_id, std::string_view scene_id) {
    const auto& gw_dev_scene_cb = gw_subdev_get_mgr_cbs().gw_dev_scene_cb;
    // Read as decimal, since no device is known yet that could call for another reading.
    const std::optional<uint16_t> group = grp_sce_id_parse(group_id);
    const std::optional<uint16_t> scene = grp_sce_id_parse(scene_id);
    if (!gw_dev_scene_cb || !group || !scene) return OPRT_INVALID_PARM;
    // Holds its own copy of the group text, as it may run after `group_id` is gone. DP 0 is a
    // filler: for a scene, each member is asked for its stored DPs.
    const auto note_use = [group_text = std::string(group_id), scene_no = *scene] {
        LOG_CALL(group_scene_cmd_exce(group_text, scene_no, "", 0));
    };
    LOG_CALL(sf_subdev_cmd_schedule(note_use));  // like the scene, behind the earlier commands

    // Preset because a failed lookup leaves the text as it is; the scene is then still handed to
    // the radio manager, with this id.
    std::string dev_id = ANY_DEVICE;
    if (rori_iot_get_one_dev_by_group_scene(*group, *scene, 0, dev_id) != 0)
        PR_WARN("not found exist device, set defult devide id");
    return gw_dev_scene_cb(GRP_SCE_RUN, dev_id, group_id, scene_id);
}

int group_scene_reg_engr_cb(GRP_SCE_ENGR_CBS_S cbs) {
    if (!cbs.scene || !cbs.group) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // The old callbacks end up in `cbs`, a parameter, and so are destroyed only after the lock is
    // released.
    std::swap(st.engr, cbs);
    return 0;
}

int group_scene_reg_dp_sync_cb(DP_SYNC_CB tell) {
    if (!tell) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.dp_sync.swap(tell);
    return 0;
}

int group_scene_cmd_queue(std::function<void()> work, uint32_t delay_s) {
    return gw_thread_pool_temp_add_delay(state().operations, std::move(work), delay_s);
}

std::optional<int64_t> group_scene_cmd_answered_ms() {
    // Empty until the first operation has gone through its devices.
    return copy_of(&STATE_S::answered_ms);
}
