/*
 * Finds the decoder in two steps: the profile kind in the uddd chooses the HA or the ZLL path, and
 * that path looks up the entry of the category, whose function for the kind of the frame is
 * called. Frames of the group and scene clusters mostly leave before the lookup, for a decoder of
 * their own. On the HA path a frame is also marked with who asked for it, which must happen before
 * decoding.
 */
#include "rori_z3/frames/dispatch.h"

#include <algorithm>

#include "rori_z3/basic_commands.h"
#include "rori_z3/command/categories.h"
#include "rori_z3/decoders/binding_results.h"
#include "rori_z3/report/dp_report.h"

namespace {

void enter(const Z3_CATEGORY_S* category, const Z3_INPUT_S& in) {
    if (!category) {
        PR_DEBUG("Don't susport ty usTyDevId :0x%x.\n", rori_z3_uddd_category(in.uddd));
        return;
    }
    const Z3_DECODERS_S& entry = category->decoders;
    const uint8_t kind = in.frame.cmdType;
    if (entry.log) PR_DEBUG(entry.log, kind);
    // Called without a test, so each category has to set `attributes`. The other two functions may
    // be null.
    if (kind == Z3_CMD_GLOBAL) return entry.attributes(in);
    if (kind == Z3_CMD_CLUSTER && entry.commands) return entry.commands(in);
    if (kind == Z3_CMD_ZDO && entry.raw) return entry.raw(in);
    if (kind != Z3_CMD_CLUSTER)
        PR_ERR("Waring: don't susport ty comdType :0x%x.\n", kind);
    else if (entry.refusal)
        PR_ERR("%s", entry.refusal);
}

bool is_group_or_scene(const TY_APS_FRAME_S& frame) {
    return frame.clusterId == Z3_CLUSTER_GROUPS || frame.clusterId == Z3_CLUSTER_SCENES;
}

}  // namespace

void rori_z3_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd) {
    const uint8_t kind = rori_z3_uddd_kind(uddd);
    if (kind == Z3_KIND_HA) return rori_z3_ha_dev_report_dispatch(frame, dev_id, uddd);
    if (kind == Z3_KIND_ZLL) return rori_z3_zll_dev_report_dispatch(frame, dev_id, uddd);
    PR_WARN("Don't susport ty profileid :0x%x.\n", kind);
}

void rori_z3_ha_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id, uint32_t uddd) {
    const Z3_INPUT_S in = {frame, dev_id, uddd};
    const uint8_t category = rori_z3_uddd_category(uddd);
    // For these two categories, group and scene frames go on to the category's own decoders.
    const bool is_panel = category == Z3_CAT_SCENE_PANEL || category == Z3_CAT_ILLUMINANCE;
    if (is_group_or_scene(frame) && !is_panel) return DevDataReport_GrpSce(in);
    rori_z3_query_origin_check(frame);
    enter(rori_z3_ha_category(uddd), in);
}

void rori_z3_zll_dev_report_dispatch(TY_APS_FRAME_S& frame, std::string_view dev_id,
                                     uint32_t uddd) {
    const Z3_INPUT_S in = {frame, dev_id, uddd};
    const uint8_t category = rori_z3_uddd_category(uddd);
    PR_DEBUG("usTyDevId = 0x%x.", category);
    PR_DEBUG("sourceEndpoint :0x%x.", frame.srcEp);
    if (is_group_or_scene(frame)) return DevDataReport_GrpSce(in);
    enter(rori_z3_zll_category(uddd), in);
}

void rori_z3_query_origin_check(TY_APS_FRAME_S& frame) {
    // The quick test below relies on this: a frame without a 0xFE byte can't hold either marker. A
    // 0xFE that belongs to something else merely costs the walk.
    static_assert(Z3_ATTR_GATEWAY_QUERY >> 8 == 0xFE && Z3_ATTR_CLOUD_QUERY >> 8 == 0xFE);
    const bool has_records =
        frame.cmdType == Z3_CMD_GLOBAL &&
        (frame.cmdId == ZCL_READ_ATTRIBUTES_RESPONSE || frame.cmdId == ZCL_REPORT_ATTRIBUTES);
    // Most frames are spared the walk.
    if (!has_records || std::ranges::count(frame.data, 0xFE) == 0) return;
    for (const ZCL_ATTR_S& record : zcl_attribute_records(frame.data, frame.cmdId).records) {
        const bool by_gateway = record.id == Z3_ATTR_GATEWAY_QUERY;
        if (!by_gateway && record.id != Z3_ATTR_CLOUD_QUERY) continue;
        // The first marker decides. Without one, `queryFlag` keeps the value it came with.
        frame.queryFlag = by_gateway ? GATEWAY_QUERY_TYPE : CLOUD_QUERY_TYPE;
        PR_DEBUG(by_gateway ? "query type is gateway." : "query type is cloud.");
        return;
    }
}
