// What sub-device management publishes on the event bus, in the thread where it
// happens and with no lock held. The data is borrowed.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "runtime/event_bus.h"

struct SUBDEV_EVENT_S {
    std::string id;
    int value = 0;
};
inline void subdev_event_publish(const char* event, std::string_view id, int value = 0) {
    SUBDEV_EVENT_S data = {std::string(id), value};
    (void)ty_publish_event(event, &data);  // subscribers log their own failures
}

// The device is bound and on disk.
constexpr char SUBDEV_EVT_BIND[] = "dev.bind";
// Its node, if there is one, is about to be deleted: also by a rebind.
constexpr char SUBDEV_EVT_UNBIND[] = "dev.unbind";
// A known device has asked to be bound again; "dev.unbind" follows.
constexpr char SUBDEV_EVT_REBIND[] = "dev.rebind";
// Its manager was told to remove it. `value`: SUBDEV_DEL_KIND_E.
constexpr char SUBDEV_EVT_DEL[] = "subdev.del";
enum SUBDEV_DEL_KIND_E { SUBDEV_DEL_BY_CLOUD = 0, SUBDEV_DEL_NOT_IN_CLOUD = 1 };
// A bind has ended. `value`: its result.
constexpr char SUBDEV_EVT_BIND_RET[] = "dev.bind.ret";

// Devices that came or went.
constexpr char SUBDEV_EVT_ONLINE[] = "subdev.ol";
struct SUBDEV_ONLINE_S {
    std::vector<std::string> online;
    std::vector<std::string> offline;
};

// The cloud opens or closes the home for joining: the seconds (uint32_t), then
// its whole message (cJSON).
constexpr char SUBDEV_EVT_ADD_NOTIFY[] = "gw.add.notify";
constexpr char SUBDEV_EVT_ADD_SUBDEV[] = "gw.add.subdev";
