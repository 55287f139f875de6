#include "subdev/mirror/subdev_dp_subscribe.h"

#include <atomic>
#include <set>

#include "runtime/tal_log.h"
#include "subdev/subdev_core.h"

namespace {

struct subdev_dp_subscribe_tmp {
    std::set<std::string> sync_rule_id;
};

}  // namespace

int subdev_dp_subscribe_ext_reg() {
    return subdev_core_reg_extend_data_func(SUBDEV_EXT_DP_SUBSCRIBE, [](const DEV_IF_S&) {
        return std::make_shared<subdev_dp_subscribe_tmp>();
    });
}

int gw_subdev_dp_subscribe_get(std::string_view dev_id, uint8_t, std::vector<DP_SUBSCRIBER_S>&) {
    if (dev_id.empty()) {
        PR_ERR("%s is null!", "dev_id");
        return OPRT_INVALID_PARM;
    }
    static std::atomic<bool> warned = false;  // it is asked for every DP of every report
    if (!warned.exchange(true)) PR_WARN("not init dp subscribe");
    return OPRT_COM_ERROR;
}
