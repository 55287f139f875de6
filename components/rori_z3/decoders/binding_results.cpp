#include "rori_z3/decoders/binding_results.h"

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/groups/frames.h"
#include "rori_z3/models/describe.h"

namespace {

constexpr uint8_t DP_BINDING = 102;

bool is_add_scene_answer(const TY_APS_FRAME_S& frame) {
    return frame.clusterId == Z3_CLUSTER_SCENES && frame.cmdType == Z3_CMD_CLUSTER &&
           frame.cmdId == SCENES_ADD;
}

void report_answer(const Z3_INPUT_S& in, uint8_t dpid) {
    if (z3_decode::is_too_short(in.frame.data, 1)) return;
    ByteReader answer(in.frame.data);
    const uint8_t status = answer.u8();
    const uint16_t group = answer.le16();
    const uint8_t scene = answer.u8();
    if (status == 0)
        PR_DEBUG("button bind group %d and scene %d success", group, scene);
    else
        PR_DEBUG("button bind group %d and scene %d fail.ret=0x%x.", group, scene, status);
    rori_z3_binding_report(in, dpid, status == 0);
}

uint8_t panel_dp(const Z3_INPUT_S& in) {
    if (in.is_std_dp()) return in.subtype() == 100 ? 103 : 17;
    return rori_z3_is_qandor_dev(in.uddd) ? 105 : DP_BINDING;
}

}  // namespace

void DevDataReport_GrpSce(const Z3_INPUT_S& in) {
    // These get their own scenes by Add Scene, so theirs is an answer that came too late.
    const bool adds_scenes =
        rori_z3_uddd_is_ty_pro(in.uddd) || rori_z3_uddd_is_std_reliable(in.uddd);
    if (is_add_scene_answer(in.frame) && !adds_scenes) return report_answer(in, DP_BINDING);
    PR_DEBUG("grp_syn_flag is 0.\n");
}

void rori_z3_panel_grp_sce(const Z3_INPUT_S& in) {
    if (is_add_scene_answer(in.frame) && !gw_mgr_get_engr_mode())
        return report_answer(in, panel_dp(in));
    PR_DEBUG(in.frame.clusterId == Z3_CLUSTER_SCENES ? "sce_syn_flag is 0.\n"
                                                     : "grp_syn_flag is 0.\n");
}

void rori_z3_binding_report(const Z3_INPUT_S& in, uint8_t dpid, bool is_bound) {
    const uint8_t failed[] = {!is_bound};
    z3_decode::report_raw(in, dpid, failed);
}
