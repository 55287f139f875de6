#include "rori_z3/command/data_down.h"

#include <atomic>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/dp_types.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/categories.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/own_cluster/send.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr int TRACE_UNKNOWN_DEVICE = -12807;
constexpr int TRACE_STD_RELIABLE = -12815;
constexpr int TRACE_ENCODER = -12816;

std::atomic<uint32_t> command_seq = 0;

int encode(const Z3_CATEGORY_S* category, uint32_t uddd, const Z3_CMD_S& cmd,
           TY_APS_FRAME_S& frame) {
    if (category && category->encode) return category->encode(uddd, cmd, frame);
    PR_ERR("Waring: don't susport ty usTyDevId :0x%x.\n", rori_z3_uddd_category(uddd));
    return OPRT_NOT_SUPPORTED;
}

// Standard DPs go one by one as they are, the others together to the encoder. It
// sends all it can, and gives the first failure. A DP that can't be copied into a
// scene is sent all the same.
int rori_z3_std_reliable_data_down(const DEV_IF_S& dev, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame,
                                   bool& has_standard) {
    if (cmd.raw) {
        has_standard = rori_z3_dp_is_cacheable(dev.uddd, cmd.raw->dpid);
        if (!has_standard) return rori_z3_profile_data_down(dev.uddd, cmd, frame);
        if (cmd.is_scene()) (void)rori_z3_sce_raw_dp_add(dev.id, *cmd.raw);
        return rori_z3_std_reliable_dp_send(dev.uddd, frame, *cmd.raw);
    }
    int first_failure = 0;
    DP_OBJ_CMD_S rest = {cmd.obj->cmd_tp, cmd.dtt_tp(), cmd.cid(), cmd.mb_id(), {}};
    for (const OBJ_DP_S& dp : cmd.obj->dps) {
        if (!rori_z3_dp_is_cacheable(dev.uddd, dp.dpid)) {
            rest.dps.push_back(dp);
            continue;
        }
        has_standard = true;
        if (cmd.is_scene()) (void)rori_z3_sce_obj_dp_add(dev.id, dp);
        const int ret = rori_z3_std_reliable_dp_send(dev.uddd, frame, dp);
        if (first_failure == 0) first_failure = ret;
    }
    if (rest.dps.empty()) return first_failure;
    const int ret = rori_z3_profile_data_down(dev.uddd, {.obj = &rest}, frame);
    return first_failure != 0 ? first_failure : ret;
}

struct OUTCOME_S {
    int result;
    int trace;  // what the trace line shows of a failure
};

OUTCOME_S send(const DEV_IF_S& dev, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    if (rori_z3_uddd_is_ty_pro(dev.uddd) && rori_z3_uddd_category(dev.uddd) != Z3_CAT_SCENE_PANEL) {
        const int ret = rori_z3_com_pro_data_down(dev.uddd, cmd, frame, dev.id);
        return {ret, ret};
    }
    if (!rori_z3_uddd_is_std_reliable(dev.uddd) || rori_z3_is_lock_in_scene(dev.uddd, cmd))
        return {rori_z3_profile_data_down(dev.uddd, cmd, frame), TRACE_ENCODER};

    PR_DEBUG("StdReliabe data down");
    bool has_standard = false;
    int ret = rori_z3_std_reliable_data_down(dev, cmd, frame, has_standard);
    if (ret == 0 && has_standard && cmd.is_scene()) ret = __update_sce_list(dev.id, 1);
    return {ret, TRACE_STD_RELIABLE};
}

bool set_group(const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    const std::optional<uint16_t> group = rori_z3_group_id_parse(cmd.mb_id());
    if (!group) return false;
    PR_DEBUG("The type is :%d  grp:%d \r\n", cmd.obj != nullptr, *group);
    frame.groupId = *group;
    frame.sendMode = Z3_SEND_GROUP;
    return true;
}

int find_way_down(std::string_view dev_id, const Z3_CMD_S& cmd) {
    const bool is_group = cmd.dtt_tp() == DTT_SCT_MNC;
    // The engine repeats object DPs, so the radio need not.
    TY_APS_FRAME_S frame = {
        .noApsRetry = cmd.obj && !is_group, .seqNum = ++command_seq, .traceLink = 1};
    if (is_group && !set_group(cmd, frame)) return OPRT_INVALID_PARM;
    if (rori_z3_lua_data_down(dev_id, cmd) == 0) {
        PR_DEBUG("devDataDown send by lua success. %s", uni_printable(dev_id).c_str());
        return 0;
    }

    const auto trace = [dev_id, seq = unsigned(frame.seqNum)](const TRACE_POINT_S& point, int err) {
        PR_FLOW(point, err, " [ devId:%s, seqNum:%u ]", uni_printable(dev_id).c_str(), seq);
    };
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    const std::optional<EUI64> eui64 = dev ? rori_z3_eui64_of(dev->id) : std::nullopt;
    trace(zb_flow::gateway_rev_date, eui64 ? 0 : TRACE_UNKNOWN_DEVICE);
    if (!eui64) return OPRT_COM_ERROR;
    PR_DEBUG("device %s, uddd:0x%08x, uddd2:0x%08x", dev->id.c_str(), unsigned(dev->uddd),
             unsigned(dev->uddd2));
    frame.eui64 = *eui64;
    frame.anyEndpoint = rori_z3_uddd2_is_fast_joined(dev->uddd2);

    const OUTCOME_S outcome = send(*dev, cmd, frame);
    trace(zb_flow::gateway_send_data_cmd, outcome.result == 0 ? 0 : outcome.trace);
    return outcome.result;
}

}  // namespace

int rori_z3_dev_data_down(std::string_view dev_id, const Z3_CMD_S& cmd) {
    if (!cmd.is_scene() || !cmd.obj) return find_way_down(dev_id, cmd);
    const Z3SentFrames sent;
    const int ret = find_way_down(dev_id, cmd);
    rori_z3_sce_told(dev_id, cmd.obj->dps, sent.frames());
    return ret;
}

int rori_z3_profile_data_down(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    switch (const uint8_t kind = rori_z3_uddd_kind(uddd)) {
        case Z3_KIND_HA:
            frame.profileId = Z3_PROFILE_HA;
            return rori_z3_ha_data_down(uddd, cmd, frame);
        case Z3_KIND_ZLL:
            frame.profileId = Z3_PROFILE_ZLL;
            return rori_z3_zll_data_down(uddd, cmd, frame);
        default:
            PR_ERR("Waring: don't susport ty profileid :0x%x.\n", kind);
            return OPRT_NOT_SUPPORTED;
    }
}

int rori_z3_ha_data_down(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(rori_z3_ha_category(uddd), uddd, cmd, frame);
}

int rori_z3_zll_data_down(uint32_t uddd, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    return encode(rori_z3_zll_category(uddd), uddd, cmd, frame);
}
