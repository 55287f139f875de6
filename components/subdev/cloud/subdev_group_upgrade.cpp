#include "subdev/cloud/subdev_group_upgrade.h"

#include <algorithm>
#include <mutex>

#include "gw_cntl/dp_types.h"
#include "runtime/tal_log.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t PRO_GROUP_UPGRADE = 73;
constexpr int BAD_MEMBER = -9;
constexpr int ACTION_DELETE = 0, ACTION_ADD = 1;

struct STATE_S {
    std::mutex mtx;  // guards the next
    std::function<void(const SUBDEV_GROUP_UG_S&)> take;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int refuse(const char* why) {
    PR_ERR("%s", why);
    return BAD_MEMBER;
}

int read_order(const cJSON* data, SUBDEV_GROUP_UG_S& out) {
    const int action = json_int(data, "action", -1);
    if (action != ACTION_DELETE && action != ACTION_ADD)
        return refuse("json data action is invalid");
    const double type = json_number(data, "type", -1);
    const double gid = json_number(data, "gid", -1);
    if (type < 0 || type > UINT8_MAX || gid < 0 || gid > UINT32_MAX)
        return refuse("json data type or gid is invalid");
    out = {uint32_t(action), uint8_t(type), uint32_t(gid)};
    if (action == ACTION_DELETE) {
        PR_DEBUG("mq 73 del gid %u tp %d", unsigned(out.gid), out.type);
        return 0;
    }

    const cJSON* cids = cJSON_GetObjectItem(data, "cids");
    if (!cJSON_IsArray(cids)) return refuse("json data cids invalid");
    out.ids = json_strings(cids);
    if (out.ids.empty()) return refuse("json data cids size is 0");
    for (std::string& id : out.ids) id.resize(std::min(id.size(), DEV_ID_LEN));
    PR_DEBUG("mq 73 add gid %u tp %d size %u", unsigned(out.gid), out.type,
             unsigned(out.ids.size()));
    return 0;
}

int subdev_group_upgrade_mq_handle(cJSON* message) {
    PR_DEBUG("Rev mq Cmd 73 ");
    std::unique_lock lock(state().mtx);
    const auto take = state().take;
    lock.unlock();
    if (!take) return OPRT_COM_ERROR;

    const cJSON* data = cJSON_GetObjectItem(message, "data");
    if (!data) {
        PR_ERR("%s null", "cjson");
        return OPRT_INVALID_PARM;
    }
    SUBDEV_GROUP_UG_S order;
    const int ret = read_order(data, order);
    if (ret == 0) take(order);
    return ret;
}

}  // namespace

int subdev_group_upgrade_active() {
    const int ret = iot_mqc_app_register_cb(PRO_GROUP_UPGRADE, subdev_group_upgrade_mq_handle);
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

void subdev_group_upgrade_reg_cb(std::function<void(const SUBDEV_GROUP_UG_S&)> take) {
    const std::lock_guard lock(state().mtx);
    state().take.swap(take);
}
