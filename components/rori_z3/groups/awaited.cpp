/*
 * Turns a command and the device's later answer into one blocking call. The sending side puts its
 * request and a notify handle into a single pending slot, sends, and sleeps on a future. The
 * receiving side decodes an answer frame, takes the request out of the slot if it matches, and
 * ends the handle with the outcome. The handle's callback, run by that end or by the timeout,
 * fulfils the promise that wakes the sender. As there is one slot, a second request would displace
 * the first, which could then end by its timeout alone.
 */
#include "rori_z3/groups/awaited.h"

#include <future>
#include <mutex>
#include <optional>

#include "rori_z3/clusters.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/groups/frames.h"
#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "subdev/services/notify_handle.h"

namespace {

// The first byte of an answer. A status that isn't listed here ends as a plain refusal.
enum ZCL_STATUS_E : uint8_t {
    STATUS_SUCCESS = 0x00,
    STATUS_INVALID_VALUE = 0x87,
    STATUS_NO_SPACE = 0x89,
    STATUS_DUPLICATE = 0x8A,
    STATUS_NOT_FOUND = 0x8B,
};

// Each request has a handle of its own, so that a late end can't be the next one's.
struct PENDING_S {
    Z3_GRP_SCE_REQUEST_S request;
    NOTIFY_HANDLE handle;
};

struct STATE_S {
    std::mutex mtx;  // guards pending
    std::optional<PENDING_S> pending;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// The old content ends up in the parameter, which outlives the lock, so its strings and handle are
// let go after the mutex is free.
void set_pending(std::optional<PENDING_S> pending) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.pending.swap(pending);
}

// Ends the pending request, if `answer` is its.
std::optional<PENDING_S> take_pending(const Z3_GRP_SCE_REQUEST_S& answer) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.pending) return std::nullopt;
    // A reference into the slot, so it must be read under the lock and before the exchange below
    // empties it.
    const Z3_GRP_SCE_REQUEST_S& asked = st.pending->request;
    const bool is_its_device = uni_same_text(asked.dev_id, answer.dev_id);
    // An answer about the same group but another command doesn't end the wait. Emptying the slot
    // under the same lock means that a repeated answer finds nothing, and the handle isn't ended
    // twice from here.
    if (is_its_device && asked.cluster == answer.cluster && asked.cmd_id == answer.cmd_id &&
        asked.group == answer.group && asked.scene == answer.scene)
        return std::exchange(st.pending, std::nullopt);
    lock.unlock();
    if (!is_its_device) PR_DEBUG("device id not match.");
    return std::nullopt;
}

// What a status means for a request. `which` is the endpoint, or the scene.
struct VERDICT_S {
    // STATUS_SUCCESS here means that no other status counts as success.
    ZCL_STATUS_E already;  // it is as wanted, so this is a success too
    bool may_be_full;
    bool may_be_invalid;
    const char* success;  // gets the group and `which`
    const char* failure;  // and the status
};

// With 0x8A the device is in the group already, which gives 0; 0x89 gives Z3_GRP_SCE_FULL; 0x87 is
// a refusal, as may_be_invalid is false.
constexpr VERDICT_S GROUP_ADDED = {STATUS_DUPLICATE, true, false,
                                   "add group %d endpoint:%d success",
                                   "add group %d endpoint:%d error:0x%x"};
constexpr VERDICT_S GROUP_REMOVED = {STATUS_NOT_FOUND, false, false,
                                     "delete group %d endpoint:%d success",
                                     "delete group %d endpoint:%d error:0x%x"};
constexpr VERDICT_S SCENE_ADDED = {STATUS_SUCCESS, true, true, "group %d add scene %d success",
                                   "group %d add scene %d error:0x%x"};
constexpr VERDICT_S SCENE_VIEWED = {STATUS_SUCCESS, false, false, "group %d view scene %d success",
                                    "group %d view scene %d error:0x%x"};
constexpr VERDICT_S SCENE_REMOVED = {STATUS_NOT_FOUND, false, false,
                                     "group %d delete scene %d success",
                                     "group %d delete scene %d error:%x"};
constexpr VERDICT_S BUTTON_BOUND = {STATUS_SUCCESS, false, false,
                                    "button bind group %d and scene %d success",
                                    "button bind group %d and scene %d fail.ret=0x%x."};

// The button comes first: its request is a SCENES_ADD too and would otherwise get SCENE_ADDED. A
// store has no case of its own and ends in SCENE_ADDED as well.
const VERDICT_S& verdict_of(const Z3_GRP_SCE_REQUEST_S& request) {
    if (request.is_button) return BUTTON_BOUND;
    if (request.cluster == Z3_CLUSTER_GROUPS)
        return request.cmd_id == GROUPS_ADD ? GROUP_ADDED : GROUP_REMOVED;
    if (request.cmd_id == SCENES_VIEW) return SCENE_VIEWED;
    return request.cmd_id == SCENES_REMOVE ? SCENE_REMOVED : SCENE_ADDED;
}

// Gives 0 or one of the positive outcomes. For example, 0x89 gives 1 for an added scene but 5 for
// a bound button, whose verdict has may_be_full unset.
int outcome_of(const Z3_GRP_SCE_REQUEST_S& request, uint8_t status, uint8_t which) {
    const VERDICT_S& verdict = verdict_of(request);
    if (status == STATUS_SUCCESS || status == verdict.already) {
        PR_DEBUG(verdict.success, request.group, which);
        return 0;
    }
    PR_DEBUG(verdict.failure, request.group, which, status);
    if (status == STATUS_NO_SPACE && verdict.may_be_full) return Z3_GRP_SCE_FULL;
    if (status == STATUS_INVALID_VALUE && verdict.may_be_invalid) return Z3_GRP_SCE_INVALID;
    return Z3_GRP_SCE_REFUSED;
}

}  // namespace

int rori_z3_grp_sce_confirm(const Z3_GRP_SCE_REQUEST_S& request, uint32_t timeout_ms,
                            const std::function<int()>& send) {
    // Shared with the callback, because a failed send returns without waiting while the handle is
    // still registered; its callback may then run after this function has gone.
    const auto outcome = std::make_shared<std::promise<int>>();
    std::future<int> ended = outcome->get_future();
    const auto rori_z3_grp_sce_notify_cb = [outcome](NOTIFY_STATUS_E status, int code) {
        outcome->set_value(status == NOTIFY_TIMEOUT ? Z3_GRP_SCE_TIMEOUT : code);
    };
    // The handle is registered before the request is put into the slot, so an answer that finds
    // the request also finds a handle that it can end.
    NOTIFY_HANDLE handle;
    int ret = create_notify_handle(handle);
    if (ret == 0)
        ret = register_notify_handle(handle, rori_z3_grp_sce_notify_cb,
                                     uint32_t(plat_peer_ms(timeout_ms)));
    if (ret != 0) {
        PR_ERR("register_notify_handle err:%d", ret);
        return ret;
    }
    set_pending(PENDING_S{request, handle});  // the answer comes during the send's pause
    // After a failed send there is no answer to wait for, and the send's own code is the result.
    ret = send();
    if (ret == 0) ret = ended.get();
    // After a timeout the request is still in the slot; clearing it makes a late answer count as
    // nobody's.
    set_pending(std::nullopt);
    return ret;
}

bool rori_z3_grp_sce_answer(std::string_view dev_id, const TY_APS_FRAME_S& frame) {
    const bool is_scene = frame.clusterId == Z3_CLUSTER_SCENES;
    if (frame.cmdType != Z3_CMD_CLUSTER || (!is_scene && frame.clusterId != Z3_CLUSTER_GROUPS))
        return false;
    // Status, group in little endian, then the scene on the Scenes cluster only: 00 05 00 03 is
    // success for group 5, scene 3. One check after the reads covers a frame that is too short.
    ByteReader in(frame.data);
    const uint8_t status = in.u8();
    const uint16_t group = in.le16();
    const uint8_t scene = is_scene ? in.u8() : 0;
    if (!in.ok()) return false;

    const std::string id(dev_id);
    if (is_scene)
        PR_DEBUG("%s secne opt info:Gid[%d] Sid[%d] Cmd[0x%02x] Stat[0x%02x]", id.c_str(), group,
                 scene, frame.cmdId, status);
    else
        PR_DEBUG("%s grp opt info:GrpId[0x%04x(%d)] Cmd[0x%02x] Stat[0x%02x]", id.c_str(), group,
                 group, frame.cmdId, status);
    // On the Groups cluster the scene is 0 on both sides, so it doesn't hinder the match.
    const std::optional<PENDING_S> pending =
        take_pending({id, frame.clusterId, frame.cmdId, group, scene});
    if (!pending) return false;
    // Filled before the handle is ended, since the waiting thread reads it as soon as it wakes.
    if (const auto& keep = pending->request.rest) {
        const auto rest = in.rest();
        keep->assign(rest.begin(), rest.end());
    }

    // These fail when the time has just run out.
    if (const int outcome = outcome_of(pending->request, status, is_scene ? scene : frame.srcEp)) {
        if (const int ret = notify_handle_error(pending->handle, outcome))
            PR_ERR("notify_handle_error op_ret:%d", ret);
    } else if (const int ret = notify_handle_finish(pending->handle)) {
        PR_ERR("notify_handle_finish op_ret:%d", ret);
    }
    // The frame was the awaited answer even if its handle could not be ended any more, so the
    // caller need not look at it further.
    return true;
}
