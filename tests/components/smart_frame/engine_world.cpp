/*
 * Plays the surroundings of the data point engine by defining the functions it calls outwards, all
 * backed by the one WORLD_S. world_start registers the device lookup and the callbacks, creates
 * the gateway and only then calls sf_init; world_add supplies the sub-devices. Commands come back
 * through the callbacks into the lists of WORLD_S, and publishes leave their text and their
 * completion there. The functions here take mtx around those lists, because the engine's threads
 * and the test share them.
 */
#include "components/smart_frame/engine_world.h"

#include <future>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "network_link/network_link.h"
#include "runtime/event_bus.h"
#include "runtime/workq.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_report.h"
#include "smart_frame/dp_sync.h"
#include "smart_frame/needs.h"
#include "smart_frame/sf_init.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tests/test_link.h"

WORLD_S& world() {
    // Never deleted, so threads that still run while the process exits find it intact.
    static auto* w = new WORLD_S;
    return *w;
}

// --- the cloud

int get_mqc_conn_stat() {
    return world().cloud_up;
}

int iot_mqc_app_register_cb(uint32_t, MQC_PROTOCOL_CB) {
    return 0;
}

// On an error return, done is neither kept nor called. Otherwise it goes to exactly one place: to
// on_publish if that is set, else to open, where world_ack finds it.
int mqc_dp_report_async(uint32_t, std::string_view json, uint32_t, MQC_DONE_CB done) {
    WORLD_S& w = world();
    if (!w.cloud_up) return OPRT_MQTT_OFFLINE;
    if (w.publish_ret != 0) return w.publish_ret;
    {
        const std::lock_guard lock(w.mtx);
        if (w.keep_texts) w.published.emplace_back(json);
        if (!w.on_publish) w.open.push_back(std::move(done));
    }
    // Called without the lock, since the hook may end the publish at once or use functions that
    // lock mtx, which is not recursive.
    if (w.on_publish) w.on_publish(json, std::move(done));
    return 0;
}

int mqc_obj_dp_query(uint32_t, std::string_view json) {
    WORLD_S& w = world();
    if (!w.cloud_up) return OPRT_MQTT_OFFLINE;
    // A query has no completion, so the hook gets one that does nothing.
    if (w.on_publish) w.on_publish(json, [](int) {});
    const std::lock_guard lock(w.mtx);
    w.published.emplace_back(json);
    return 0;
}

int log_seq_add_str_flush(std::string_view, uint8_t, uint8_t, std::string_view value) {
    WORLD_S& w = world();
    const std::lock_guard lock(w.mtx);
    w.timer_log.emplace_back(value);
    return 0;
}

// --- the phones

int lan_pro_cntl_valid_client_num() {
    return world().phones;
}

int lan_pro_cntl_post_report(const SF_MSG_PTR& message) {
    WORLD_S& w = world();
    if (!w.phones) return OPRT_LAN_NO_CLIENT;
    const std::lock_guard lock(w.mtx);
    if (w.keep_texts) w.on_lan.push_back(message->text);
    return 0;
}

int rori_ble_is_connected() {
    return world().bluetooth;
}

// --- the devices

namespace {

std::shared_ptr<DEV_CNTL_S> find_device(std::string_view id) {
    WORLD_S& w = world();
    const std::lock_guard lock(w.mtx);
    const auto it = w.devices.find(id);
    // The caller gets its own reference, so the device stays alive after the lock is released.
    return it == w.devices.end() ? nullptr : it->second;
}

void traverse(const SF_SUBDEV_OPS_S::VISIT_CB& visit) {
    WORLD_S& w = world();
    const std::lock_guard lock(w.mtx);
    // mtx is held during the visits, so a visitor must not call find_device or anything else here
    // that locks it.
    for (const auto& [id, dev] : w.devices) visit(dev);
}

// Makes a callback that appends a copy of each record to the list chosen by the member pointer.
template <class T>
std::function<void(const T&)> keep_in(std::vector<T> WORLD_S::*list) {
    return [list](const T& record) {
        const std::lock_guard lock(world().mtx);
        (world().*list).push_back(record);
    };
}

}  // namespace

void world_start(const std::string& gateway_schema) {
    rori_dp_codec_init();
    gw_cntl_set_subdev_adapter_cb(find_device);
    sf_reg_subdev_ops(
        {.traverse = traverse,
         .is_online = [](std::string_view) -> bool { return world().online; },
         .retry_interval_ms = [](std::string_view) { return 1000; },
         .is_bind = [](std::string_view) -> bool { return world().bound; },
         .appliance = [](std::string_view) -> APPLIANCE_E { return world().appliance; }});
    gw_cntl_update([&](GW_CNTL_S& gw) {
        gw.is_init = true;
        gw.gw_if.id = GATEWAY;
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        gw.cbs.obj_cmd_cb = keep_in(&WORLD_S::commands);
        gw.cbs.raw_cmd_cb = keep_in(&WORLD_S::raw_commands);
        gw.cbs.dp_query_cb = keep_in(&WORLD_S::queries);
        return gw_create_dev_cntl(GATEWAY, gateway_schema, gw.dev_cntl);
    });
    test_link_set(true);
    rori_svc_netmgr_linkage_init_all(0);
    sf_init();
    ty_publish_event("mqtt.con");
}

std::shared_ptr<DEV_CNTL_S> world_add(const std::string& id, const std::string& schema) {
    std::shared_ptr<DEV_CNTL_S> dev;
    gw_create_dev_cntl(id, schema, dev);
    const std::lock_guard lock(world().mtx);
    world().devices[id] = dev;
    return dev;
}

void world_settle() {
    std::promise<void> done;
    // A marker passes through both queues: the job in the first one schedules the job in the
    // second, so what was queued ahead of it in either has had its turn. The references to done
    // stay valid because this function waits for the marker.
    sf_subdev_cmd_schedule(
        [&done] { tal_workq_schedule(WORKQ_HIGHPRI, [&done] { done.set_value(); }); });
    done.get_future().wait();
}

void world_command(DP_CMD_TYPE_E from, const std::string& json) {
    send_gw_dev_cmd(from, JSON_PTR(cJSON_Parse(json.c_str())));
    world_settle();
}

void world_ack(int result) {
    std::vector<std::function<void(int)>> open;
    {
        const std::lock_guard lock(world().mtx);
        // Taken out under the lock and called without it, since a completion may publish again.
        // What that adds to open waits for the next world_ack.
        open.swap(world().open);
    }
    for (const auto& done : open) done(result);
}

std::vector<std::string> world_take(std::vector<std::string> WORLD_S::*what) {
    const std::lock_guard lock(world().mtx);
    return std::exchange(world().*what, {});
}
