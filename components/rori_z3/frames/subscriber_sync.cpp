#include "rori_z3/frames/subscriber_sync.h"

#include "rori_z3/command/data_down.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_model.h"
#include "subdev/mirror/subdev_dp_subscribe.h"
#include "subdev/subdev_ext_api.h"

namespace {

// By DP_PROP_TP_E.
constexpr const char* COMPARISON_LOGS[] = {
    "dp_data_value->dp_bool=%d, dev_cache_dp_value->prop_bool.value=%d",
    "dp_data_value->dp_value=%d, dev_cache_dp_value->prop_value.value=%d",
    "dp_data_value->dp_str=%s, dev_cache_dp_value->prop_str.value=%s",
    "dp_data_value->dp_enum=%d, dev_cache_dp_value->prop_enum.value=%d",
    "dp_data_value->dp_bitmap=%d, dev_cache_dp_value->prop_bitmap.value=%d",
};

void sync_one(const OBJ_DP_S& reported, const DP_SUBSCRIBER_S& subscriber) {
    const std::string& id = subscriber.dev_id;
    const auto dp = rori_iot_ext_get_dp_cntl(id, subscriber.dpid);
    if (!dp) {
        PR_ERR("dev:%s dp=%d dp_info get fail!", id.c_str(), subscriber.dpid);
        return;
    }
    const DP_DESC_S& desc = dp->dp_desc;
    PR_DEBUG("dpid=%d, dp_type=%d, sync to subscriber[dev:%s, dp_type=%d]", reported.dpid,
             reported.type, id.c_str(), desc.prop_tp);
    if (desc.type != T_OBJ || desc.prop_tp != reported.type) {
        PR_ERR(
            "error: sync dp=%d (DP_PROP_TP_E) is not supported.[dev_dp_desc->type = %d, "
            "dp_data[].type = %d]",
            reported.dpid, desc.type, reported.type);
        return;
    }
    if (OBJ_DP_S current; get_dev_dp_value(id, subscriber.dpid, current) == 0 &&
                          rori_z3_dp_value_equal(reported, current)) {
        PR_ERR("dp value is equal, no need to sync send!!!");
        return;
    }
    const TY_RECV_OBJ_DP_S command = {
        .cid = id, .dps = {{subscriber.dpid, reported.type, reported.value, uni_time_get_posix()}}};
    (void)rori_z3_dev_data_down(id, {.obj = &command});  // logged
}

}  // namespace

void rori_z3_dp_sync_to_subscriber(std::string_view dev_id, std::span<const OBJ_DP_S> dps) {
    if (dev_id.empty() || dps.empty()) {
        PR_ERR("error: parameter is null.");
        return;
    }
    const std::string id(dev_id);
    PR_DEBUG("dev:%s, dp sync to subscriber", id.c_str());
    for (const OBJ_DP_S& reported : dps) {
        std::vector<DP_SUBSCRIBER_S> subscribers;
        (void)gw_subdev_dp_subscribe_get(id, reported.dpid, subscribers);  // then there are none
        if (subscribers.empty()) PR_DEBUG("dev:%s the dp no subscriber.", id.c_str());
        for (const DP_SUBSCRIBER_S& subscriber : subscribers) sync_one(reported, subscriber);
    }
}

bool rori_z3_dp_value_equal(const OBJ_DP_S& reported, const OBJ_DP_S& current) {
    if (reported.type >= std::size(COMPARISON_LOGS)) {
        PR_ERR("error: type fail.");
        return false;
    }
    const char* log = COMPARISON_LOGS[reported.type];
    if (reported.type != PROP_STR) {
        PR_DEBUG(log, int(dp_number(reported)), int(dp_number(current)));
        return dp_number(reported) == dp_number(current);
    }
    PR_DEBUG(log, "***", "***");  // may be passwords
    return reported.value.dp_str == current.value.dp_str;
}
