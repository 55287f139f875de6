// Binding: a device that a radio has admitted becomes one that the cloud knows.
//
//   gw_subdev_bind_dev -> node, not bound -> the worker asks the cloud, three times
//   at most -> schema and record on disk -> "dev.bind" -> the manager's dev_bind_ifm
//
// A bound device that is paired again as the same product keeps its node until the
// cloud has answered: without the cloud it still obeys.
//
// The worker binds one device in a pass, and begins only when the cloud's list
// of devices was fetched or given up (subdev_list.h). Nodes that the cloud itself
// has announced are the topology's (subdev_topo.h).
//
// Call from any thread. Callbacks and events run with no lock held.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string_view>

#include "subdev/subdev_core.h"
#include "subdev/subdev_worker.h"

int subdev_bind_init();
int subdev_bind_load_devices();  // from the store; writes nothing, publishes nothing
int subdev_bind_active();

// --- coming

// Borrowed for the length of the call.
struct SUBDEV_BIND_REQ_S {
    uint8_t tp = 0;
    uint32_t uddd = 0;
    uint32_t uddd2 = 0;
    std::string_view id = {};
    std::string_view pk = {};
    std::string_view fk = {};
    std::string_view ver = {};
    std::span<const SUBDEV_ATTR_S> attrs = {};
    bool oem = false;
    std::string_view uuid = {};
    std::string_view mesh_mac = {};
    std::string_view mesh_key = {};
    uint8_t sub_tp = 0;
    int attr_flag = 0;
    uint8_t ota_chn_tp = 0;
    SUBDEV_BLE_EXT_S ble_ext = {};
};
int gw_subdev_bind_dev(const SUBDEV_BIND_REQ_S& request);  // -1: the registry is full

// `fill`, schema, DP control and bind: all or nothing. Then "dev.bind".
int gw_bind_device_with_schema(const SUBDEV_NODE_PTR& node, std::string_view schema,
                               const SUBDEV_CHANGE_CB& fill = {});
// It is bound, and works on with its old record until the cloud has answered once more.
bool subdev_bind_is_asked_again(std::string_view id);
// Tells the manager how a bind has ended. `answer` may be null.
void subdev_bind_tell_result(const SUBDEV_NODE_S& node, const cJSON* answer, int result);

// --- going

int gw_subdev_unbind(std::string_view id);  // here only
int gw_subdev_unbind(const SUBDEV_NODE_PTR& node);
// Unbinds a device for which so many requests to the cloud have failed; whether it did.
constexpr uint8_t SUBDEV_FAILURES_MAX = 3;
bool subdev_give_up(const SUBDEV_NODE_PTR& node, uint8_t failures);
// In the cloud first, and waits for it: never on the MQTT thread. After a failure
// the device is still there.
int gw_subdev_unbind_sync(std::string_view id);
int gw_subdev_clear_ext_data_all();             // every device, and its manager is told
int gw_subdev_reset_post(std::string_view id);  // the cloud has reset it; done on "subdev_mod"

// --- schemas

int subdev_update_schema_id(std::string_view id, std::string_view schema_id,
                            std::string_view schema_ver = {});
// A new DP control from the stored schema, with all that the old one knew. -1: not bound.
int gw_subdev_update_dev_cntl(std::string_view id);

// --- the installer's mode does these in the cloud's place; all are needed

struct SUBDEV_BIND_ENGR_CBS_S {
    CLOUD_PASS_CB bind_work;
    std::function<int(std::string_view id)> unbind;
    CLOUD_PASS_CB upd_ver_work;
};
int subdev_bind_reg_engr_cb(SUBDEV_BIND_ENGR_CBS_S cbs);
std::optional<SUBDEV_BIND_ENGR_CBS_S> subdev_bind_get_engr_cb();
