#include "svc_ctrl_center/ctrl_events.h"

#include "runtime/event_bus.h"
#include "runtime/tal_log.h"

void rori_ctrl_publish(std::string_view name, const void* data) {
    const int ret = ty_publish_event(name, const_cast<void*>(data));
    if (ret != OPRT_OK)
        PR_ERR("call ty_publish_event(%.*s) return %d", int(name.size()), name.data(), ret);
}

void rori_ctrl_all_info_sync_notify(TY_CTRL_INFO_SYNC_E kind) {
    PR_DEBUG("sync type: %d", kind);
    rori_ctrl_publish(TY_EVENT_ALL_INFO_SYNC, &kind);
}

void rori_ctrl_publish_dev_change(TY_CTRL_DEV_CHANGE_E kind, std::string_view dev_id) {
    const TY_CTRL_DEV_CHANGE_S change = {kind, std::string(dev_id)};
    rori_ctrl_publish(TY_EVENT_CC_DEV_CHANGE, &change);
}
