#include "panel_svc/rori_base_event.h"

#include <string>
#include <utility>

#include "runtime/tal_log.h"

namespace {

constexpr size_t DESC_MAX = 32;

bool is_name(std::string_view name) {
    return !name.empty() && name.size() <= RORI_EVENT_NAME_MAX;
}

bool may_subscribe(std::string_view name, std::string_view desc) {
    if (is_name(name)) return true;
    PR_ERR("desc:%s subscribe name:%s len:%zu error, except len small than %d",
           std::string(desc).c_str(), std::string(name).c_str(), name.size(),
           int(RORI_EVENT_NAME_MAX));
    return false;
}

}  // namespace

int rori_base_event_init() {
    ty_event_set_name_max(RORI_EVENT_NAME_MAX);
    return OPRT_OK;
}

int rori_base_event_publish(std::string_view name, void* data) {
    if (is_name(name)) return ty_publish_event(name, data);
    PR_ERR("subscribe name:%s len:%zu error, except len small than %d", std::string(name).c_str(),
           name.size(), int(RORI_EVENT_NAME_MAX));
    return OPRT_INVALID_PARM;
}

int rori_base_event_subscribe(std::string_view name, std::string_view desc,
                              EVENT_SUBSCRIBE_CB callback, SUBSCRIBE_TYPE_E type) {
    if (!may_subscribe(name, desc)) return OPRT_INVALID_PARM;
    PR_DEBUG("subscribe: %s", std::string(name).c_str());
    return ty_subscribe_event(name, desc.substr(0, DESC_MAX), std::move(callback), type);
}

int rori_base_event_unsubscribe(std::string_view name, std::string_view desc,
                                const EVENT_SUBSCRIBE_CB& callback) {
    if (!may_subscribe(name, desc)) return OPRT_INVALID_PARM;
    PR_DEBUG("unsubscribe: %s", std::string(name).c_str());
    return ty_unsubscribe_event(name, desc.substr(0, DESC_MAX), callback);
}
