#include "gw_cntl/gw_event.h"

#include "runtime/tal_log.h"

namespace {

constexpr size_t NAME_MAX_LEN = 32;

std::string prefixed(std::string_view text) {
    return "u@" + std::string(text);
}

}  // namespace

int gw_event_publish(std::string_view name, const void* data) {
    if (name.empty()) return OPRT_INVALID_PARM;
    const std::string event = prefixed(name);
    if (event.size() > NAME_MAX_LEN) PR_ERR("event input string is too long");
    return ty_publish_event(event, const_cast<void*>(data));  // the bus knows no borrowed data
}

int gw_event_subscribe(std::string_view name, std::string_view desc, EVENT_SUBSCRIBE_CB callback,
                       SUBSCRIBE_TYPE_E type) {
    const void* who = callback_identity(callback);
    return gw_event_subscribe_as(name, desc, who, std::move(callback), type);
}

int gw_event_subscribe_as(std::string_view name, std::string_view desc, const void* who,
                          EVENT_SUBSCRIBE_CB callback, SUBSCRIBE_TYPE_E type) {
    if (name.empty() || desc.empty()) return OPRT_INVALID_PARM;
    return event_subscribe_as(prefixed(name), prefixed(desc), who, std::move(callback), type);
}
