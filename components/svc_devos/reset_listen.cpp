// Apart from the reset itself, so that who only listens needs no more than the events.
#include <utility>

#include "runtime/event.h"
#include "svc_devos/rori_devos_reset.h"

// Both events carry the number itself in the data pointer.
int reset_listen(std::string_view desc, std::function<void(GW_RESET_TYPE_E)> on_reset) {
    if (!on_reset) return OPRT_INVALID_PARM;
    const void* who = callback_identity(on_reset);
    return event_subscribe_as("dev.reset.gw", desc, who,
                              [on_reset = std::move(on_reset)](void* data) {
                                  on_reset(GW_RESET_TYPE_E(reinterpret_cast<intptr_t>(data)));
                                  return 0;
                              });
}

void reset_tell(GW_RESET_TYPE_E type) {
    auto* data = reinterpret_cast<void*>(intptr_t{type});
    if (type < GW_RESET_CLOUD_FACTORY) (void)ty_publish_event("dev.reset", data);
    (void)ty_publish_event("dev.reset.gw", data);  // the listeners log their own failures
}
