/*
 * Turns a publication into a task for the thread pool, so the caller doesn't run the subscribers
 * itself; what they return is logged and doesn't reach it.
 */
#include "panel_services/async_event.h"

#include <string>
#include <utility>

#include "panel_svc/gw_thread_pool_encap.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"

int rori_async_publish_event(std::string_view event_name, std::shared_ptr<void> payload) {
    if (event_name.empty()) {
        PR_ERR("invalid event_name.");
        return OPRT_INVALID_PARM;
    }
    // The name is copied, as the view may dangle once the caller has returned. The captured
    // pointer keeps the payload alive as long as the task.
    const auto publish = [name = std::string(event_name), payload = std::move(payload)] {
        PR_DEBUG("START PUBLISH EVENT %s.", name.c_str());
        if (const int ret = ty_publish_event(name, payload.get()))
            PR_ERR("ty_publish_event FAILED: rt %d, event_name %s.", ret, name.c_str());
        PR_DEBUG(" END  PUBLISH EVENT %s.", name.c_str());
    };
    const int ret = gw_tp_encap_start_common({"async_publish", publish});
    if (ret != OPRT_OK) PR_ERR("gw_tp_encap_start_common FAILED: rt %d.", ret);
    return ret;
}
