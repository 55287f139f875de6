#include "components/subdev/subdev_world.h"

#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_model.h"
#include "storage/gw_kv_db.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/heartbeat/hb_sweep.h"
#include "subdev/needs.h"
#include "subdev/subdev_events.h"
#include "svc_rori_cloud/reli_http.h"
#include "test_clock.h"
#include "test_handlers.h"
#include "tests/eventually.h"

SUBDEV_WORLD_S world;

namespace {

ANSWER_S usual_answer(const std::string& api, const std::string&) {
    if (api == API_BIND) return {bind_answer("s1", ONE_DP)};
    if (api != API_LIST) return {};
    return {R"({"nodes":)" + json_text(json_array_of(ids_of(SUBDEV_BOUND))) + '}'};
}

// A manager is found through the device's node, so that must still be there.
GW_SUBDEV_MGR_CBS_S managers() {
    const auto known = [](std::string_view id) { return rori_iot_get_dev_if(id) ? id : "unknown"; };
    GW_SUBDEV_MGR_CBS_S cbs;
    cbs.dev_add_permit = [](uint8_t type, bool permit, uint32_t time_s) {
        noted("permit", int(type), permit, time_s);
        return world.permit_result;
    };
    cbs.dev_del = [=](std::string_view id, int kind) { noted("del", known(id), kind); };
    cbs.dev_bind_ifm = [=](std::string_view id, int ret) { return noted("bound", known(id), ret); };
    cbs.dev_wakeup = [](std::string_view id, uint32_t time_s) {
        return noted("wakeup", id, time_s);
    };
    cbs.cloud_notice = [](std::string_view json) { return noted("notice", json); };
    return cbs;
}

}  // namespace

std::string bind_answer(const std::string& schema_id, const std::string& schema,
                        const std::string& more_members) {
    return R"({"schemaId":")" + schema_id + R"(","schema":)" + json_quoted(schema) + more_members +
           '}';
}

int deliver(uint32_t protocol, const std::string& message) {
    const int ret =
        test_handlers().protocols.at(protocol)(JSON_PTR(cJSON_Parse(message.c_str())).get());
    settle();
    return ret;
}

int deliver_request(const std::string& request) {
    const JSON_PTR root(cJSON_Parse(request.c_str()));
    return test_handlers().cloud_requests.at(json_string(root.get(), "reqType"))(root.get());
}

int deliver_lan(uint32_t frame_type, const std::string& text, std::string& error) {
    return test_handlers().lan_frames.at(frame_type)(text, error);
}

int deliver_lan_request(const std::string& name, const std::string& data) {
    return test_handlers().lan_requests.at(name)(JSON_PTR(cJSON_Parse(data.c_str())).get());
}

void open_stores(const std::string& folder) {
    clock_stop();
    test_cloud().usual_answer = usual_answer;
    const auto without_debug = [](std::string_view line) {
        if (line.find(" D][") == line.npos) tkl_log_output(line);
    };
    ASSERT_EQ(tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 1024, without_debug), 0);
    ASSERT_EQ(ws_db_init(folder), 0);
    ASSERT_EQ(rcd_db_init(folder), 0);
    ASSERT_EQ(gw_kv_db_init(), 0);
    (void)gw_cntl_update([](GW_CNTL_S& gw) {
        gw.is_init = true;
        gw.ext_stat = GW_EXT_NORMAL;
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        gw.gw_if.id = "gw1";
        gw.cbs.dev_reset_cb = [](std::string_view id, int kind) { noted("reset", id, kind); };
        return 0;
    });
}

void boot(const std::string& folder) {
    open_stores(folder);
    for (const char* event : {SUBDEV_EVT_BIND, SUBDEV_EVT_UNBIND, SUBDEV_EVT_REBIND, SUBDEV_EVT_DEL,
                              SUBDEV_EVT_BIND_RET})
        (void)ty_subscribe_event(event, "world", [event](void* data) {
            return noted(event, static_cast<SUBDEV_EVENT_S*>(data)->id);
        });
    ASSERT_EQ(rori_iot_gw_subdev_init(), 0);
    ASSERT_EQ(gw_subdev_reg_mgr_cbs(managers()), 0);
    ASSERT_EQ(subdev_base_reg_sf_cbs({{}, sf_reg_subdev_ops}), 0);
    ASSERT_EQ(gw_subdev_init(), 0);
    ASSERT_EQ(gw_subdev_lansrv_enable(), 0);
}

void go_online() {
    ASSERT_EQ(gw_subdev_active(), 0);
    pass(3000, 1000);
}

void settle() {
    for (int i = 0; i < 2; ++i) {
        wait_behind(subdev_base_post);
        wait_behind(subdev_base_temp_add);
    }
}

void pass(int64_t ms, int64_t step_ms) {
    for (; ms > 0; ms -= step_ms) {
        clock_pass(std::min(ms, step_ms));
        settle();
    }
}

SUBDEV_NODE_PTR add_device(const std::string& id, const std::string& schema_id,
                           const SUBDEV_CHANGE_CB& fill) {
    const DEV_IF_S dev = {
        .id = id, .tp = DEV_TYPE_ZIGBEE, .sw_ver = "1.0.0", .s_id = schema_id, .pk = "lamp"};
    EXPECT_EQ(subdev_core_create_node(dev), 0);
    SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_DONE);
    EXPECT_EQ(gw_bind_device_with_schema(node, ONE_DP, fill), 0);
    take_notes("dev.bind " + id);
    return node;
}

int ask_bind(const std::string& id, const std::string& pk) {
    return rori_iot_gw_bind_dev_attr(DEV_TYPE_ZIGBEE, 0, 0, id, pk, "1.0.3");
}

TEXTS ids_of(SUBDEV_STATE_E state) {
    TEXTS ids;
    for (const SUBDEV_NODE_PTR& node : subdev_core_nodes(state)) ids.push_back(node->id);
    std::ranges::sort(ids);
    return ids;
}

std::map<std::string, DEV_IF_S> stored_records() {
    std::map<std::string, DEV_IF_S> records;
    EXPECT_EQ(subdev_sto_if_read_all([&](const DEV_IF_S& dev) { return records[dev.id] = dev, 0; }),
              0);
    return records;
}

bool has_schema(const std::string& schema_id) {
    std::string schema;
    return subdev_sto_schema_read(schema_id, schema) == 0;
}

size_t dp_count(const std::string& id) {
    const auto cntl = get_dev_cntl(id);
    return cntl ? cntl->dps.size() : 0;
}

// --- the cloud

int get_gw_nw_stat() {
    return world.net;
}

int gw_reli_http_report_data(RELI_HTTP_SEND_CB send, uint32_t, size_t) {
    world.reliable ? world.reliable(send) : (void)send(1);
    return 0;
}

int mqc_send_custom_mqtt_msg(uint32_t protocol, std::string_view json) {
    return noted("mq", protocol, json);
}

int mqc_prot_data_rept(uint32_t protocol, std::string_view json, int, uint32_t, MQC_DONE_CB done) {
    noted("mq", protocol, json);
    if (done) world.broker ? world.broker(done) : done(0);
    return 0;
}

int mqc_app_ext_proto_report(std::string_view json, int) {
    return noted("mq 65", json);
}

int ty_schema_upgrade_register(SCHEMA_UPDATE_CB update, SCHEMA_GET_CB get) {
    world.schema_update = std::move(update);
    world.schema_get = std::move(get);
    return 0;
}

// --- the phones

int lan_pro_cntl_ext_report(std::string_view json) {
    return noted("lan", json);
}

// --- others

int group_scene_del_store_by_dev(std::string_view dev_id) {
    return noted("ungroup", dev_id);
}

// The tests take the steps of the sweep themselves.
int hb_sweep_start() {
    return 0;
}
