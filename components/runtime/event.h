// An event of the bus together with the type of its data, so that the compiler holds the
// publisher and the subscribers to it.
//
//   constexpr Event<> CLOUD_UP{"mqtt.con"};
//   constexpr Event<cJSON> ACTIVATED{"activate.post"};
//
//   CLOUD_UP.listen("dp", start_sync);                                 // int()
//   ACTIVATED.listen("dp", [](const cJSON& answer) { return 0; });     // int(const cJSON&)
//   ACTIVATED.tell(*answer);
//
// All else is as event_bus.h says. The data is borrowed: it is valid during the call.
#pragma once

#include <functional>
#include <string_view>
#include <utility>

#include "runtime/callback.h"
#include "runtime/event_bus.h"

// For those who hand the bus a callback in the clothes of another signature: `who` stands for
// the one inside. The same description with the same `who` subscribes once, unless it is null.
int event_subscribe_as(std::string_view name, std::string_view desc, const void* who,
                       EVENT_SUBSCRIBE_CB callback, SUBSCRIBE_TYPE_E type = SUBSCRIBE_TYPE_NORMAL);

template <class... DATA>
struct Event {
    static_assert(sizeof...(DATA) <= 1);
    using LISTENER = std::function<int(const DATA&...)>;

    const char* name;

    int listen(std::string_view desc, LISTENER tell,
               SUBSCRIBE_TYPE_E type = SUBSCRIBE_TYPE_NORMAL) const {
        const void* who = callback_identity(tell);
        return event_subscribe_as(name, desc, who, untyped(std::move(tell)), type);
    }

    int ignore(std::string_view desc) const { return ty_unsubscribe_event(name, desc); }

    // The last result that was not 0, else 0.
    int tell(const DATA&... data) const {
        return ty_publish_event(name, const_cast<DATA*>(&data)...);  // the bus knows no const
    }

    // What the bus calls.
    static EVENT_SUBSCRIBE_CB untyped(LISTENER tell) {
        if (!tell) return nullptr;
        return [tell = std::move(tell)]([[maybe_unused]] void* data) {
            if constexpr (sizeof...(DATA) == 0)
                return tell();
            else
                return data ? tell(*static_cast<const DATA*>(data)...) : OPRT_INVALID_PARM;
        };
    }
};
