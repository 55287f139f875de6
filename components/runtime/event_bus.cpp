#include "runtime/event_bus.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "runtime/callback.h"
#include "runtime/event.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"

namespace {

constexpr size_t DESC_MAX = 32;

struct SUBSCRIBER_S {
    const std::string desc;
    const void* const who;  // the callback's identity; null: it equals none
    const EVENT_SUBSCRIBE_CB callback;
    const SUBSCRIBE_TYPE_E type;
    bool gone = false;  // unsubscribed, or called once
};
using SUBSCRIBERS = std::vector<std::shared_ptr<SUBSCRIBER_S>>;

struct EVENT_S {
    // Held during publication. Guards the subscribers; recursive, because a
    // callback may publish, subscribe and unsubscribe its own event.
    std::recursive_mutex mtx;
    // Replaced, never changed: a publication walks the list it began with.
    std::shared_ptr<const SUBSCRIBERS> subscribers = std::make_shared<const SUBSCRIBERS>();
    std::atomic<const void*> callback_now{nullptr};  // null between callbacks
};

struct STATE_S {
    std::atomic<size_t> name_max{16};
    std::mutex mtx;  // guards the map; events are never removed
    std::map<std::string, EVENT_S, std::less<>> events;
};

// The first event may come before the program's own start: it brings up the log.
STATE_S* create_state() {
    (void)rori_base_utilities_init();  // events work without it
    return new STATE_S;
}

// Never destroyed: threads may still publish while the process exits.
STATE_S& state() {
    static auto* st = create_state();
    return *st;
}

bool name_ok(std::string_view name) {
    return !name.empty() && name.size() <= state().name_max;
}

bool desc_ok(std::string_view desc) {
    return !desc.empty() && desc.size() <= DESC_MAX;
}

EVENT_S& find_or_create(std::string_view name) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto it = st.events.find(name);
    return it != st.events.end() ? it->second : st.events[std::string(name)];
}

// The event's lock is held in all that follow.

void remove(EVENT_S& event, const std::function<bool(const SUBSCRIBER_S&)>& matches) {
    SUBSCRIBERS left;
    for (const auto& subscriber : *event.subscribers) {
        if (matches(*subscriber))
            subscriber->gone = true;
        else
            left.push_back(subscriber);
    }
    event.subscribers = std::make_shared<const SUBSCRIBERS>(std::move(left));
}

int call(EVENT_S& event, SUBSCRIBER_S& subscriber, void* data) {
    if (subscriber.type == SUBSCRIBE_TYPE_ONETIME)
        remove(event, [&](const SUBSCRIBER_S& other) { return &other == &subscriber; });
    // A callback may have published its own event: then this is a call within a call.
    const void* outer = event.callback_now.exchange(
        subscriber.who ? subscriber.who : callback_address(subscriber.callback));
    const int ret = subscriber.callback(data);
    event.callback_now = outer;
    if (ret != 0) PR_ERR("ret:%d", ret);
    return ret;
}

}  // namespace

int ty_subscribe_event(std::string_view name, std::string_view desc, EVENT_SUBSCRIBE_CB callback,
                       SUBSCRIBE_TYPE_E type) {
    const void* who = callback_identity(callback);
    return event_subscribe_as(name, desc, who, std::move(callback), type);
}

int event_subscribe_as(std::string_view name, std::string_view desc, const void* who,
                       EVENT_SUBSCRIBE_CB callback, SUBSCRIBE_TYPE_E type) {
    if (!desc_ok(desc)) return OPRT_EVENT_INVALID_DESC;
    if (!name_ok(name)) return OPRT_EVENT_INVALID_NAME;
    if (!callback) return OPRT_INVALID_PARM;

    EVENT_S& event = find_or_create(name);
    const std::lock_guard lock(event.mtx);
    SUBSCRIBERS subscribers = *event.subscribers;
    const bool known = std::ranges::any_of(subscribers, [&](const auto& other) {
        return who && other->who == who && other->desc == desc;
    });
    if (known) return 0;

    const auto place = type == SUBSCRIBE_TYPE_EMERGENCY ? subscribers.begin() : subscribers.end();
    subscribers.insert(place, std::make_shared<SUBSCRIBER_S>(
                                  SUBSCRIBER_S{std::string(desc), who, std::move(callback), type}));
    event.subscribers = std::make_shared<const SUBSCRIBERS>(std::move(subscribers));
    return 0;
}

int ty_unsubscribe_event(std::string_view name, std::string_view desc,
                         const EVENT_SUBSCRIBE_CB& callback) {
    if (!desc_ok(desc)) return OPRT_EVENT_INVALID_DESC;
    if (!name_ok(name)) return OPRT_EVENT_INVALID_NAME;

    EVENT_S& event = find_or_create(name);
    const std::lock_guard lock(event.mtx);
    const void* who = callback_identity(callback);
    remove(event, [&](const SUBSCRIBER_S& other) {
        return other.desc == desc && (!callback || (who && other.who == who));
    });
    return 0;
}

int ty_publish_event(std::string_view name, void* data) {
    if (!name_ok(name)) return OPRT_EVENT_INVALID_NAME;

    EVENT_S& event = find_or_create(name);
    const std::lock_guard lock(event.mtx);
    const auto subscribers = event.subscribers;
    int result = 0;
    for (const auto& subscriber : *subscribers) {
        if (subscriber->gone) continue;
        if (const int ret = call(event, *subscriber, data); ret != 0) result = ret;
    }
    return result;
}

void ty_event_set_name_max(size_t length) {
    state().name_max = length;
}

void ty_event_dump_last_cb() {
    std::vector<const void*> callbacks;
    {
        STATE_S& st = state();
        const std::lock_guard lock(st.mtx);
        for (const auto& [name, event] : st.events)
            if (const void* callback = event.callback_now) callbacks.push_back(callback);
    }
    for (const void* callback : callbacks) PR_NOTICE("last_cb %p", callback);
}
