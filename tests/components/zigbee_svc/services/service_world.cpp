#include "components/zigbee_svc/services/service_world.h"

#include <condition_variable>
#include <numeric>
#include <thread>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/gw_cntl.h"
#include "hex_bytes.h"
#include "rori_z3/frames/entry.h"
#include "rori_z3/ids.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/network_state.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_work.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "zigbee_svc/locks/lock_keys.h"
#include "zigbee_svc/locks/rori_encrypt.h"
#include "zigbee_svc/reliable/reports.h"
#include "zigbee_svc/reliable/rori_reliable.h"
#include "zigbee_svc/zigbee_callbacks.h"

namespace {

using TEXT = std::string_view;

constexpr char SCHEMA[] = R"([
    {"id":1,"mode":"rw","property":{"type":"bool"}},
    {"id":2,"mode":"rw","property":{"type":"value","min":-1000,"max":1000}},
    {"id":3,"mode":"rw","property":{"type":"enum","range":["low","high"]}},
    {"id":6,"mode":"rw","type":"raw"},
    {"id":21,"mode":"rw","property":{"type":"bool"}},
    {"id":24,"mode":"rw","type":"raw"},
    {"id":202,"mode":"rw","type":"raw"}])";

struct SEEN_S {
    std::mutex mtx;  // guards everything below, and the store
    FRAMES frames;
    TEXTS messages, requests, reports, calls;
    std::condition_variable changed;
    int temp_runs = 0;  // that have not ended
};

SEEN_S& seen() {
    static auto* st = new SEEN_S;
    return *st;
}

template <class LIST>
int keep(LIST SEEN_S::*list, const typename LIST::value_type& what) {
    const std::lock_guard lock(seen().mtx);
    (seen().*list).push_back(what);
    return 0;
}

template <class LIST>
LIST take(LIST SEEN_S::*list) {
    const std::lock_guard lock(seen().mtx);
    return std::exchange(seen().*list, {});
}

void on_publish(TEXT json, const std::function<void(int)>& done) {
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    const std::string times = json_text(cJSON_GetObjectItem(root.get(), "t"));
    keep(&SEEN_S::reports, json_text(cJSON_GetObjectItem(root.get(), "dps")) + times);
    done(0);
}

TY_APS_FRAME_S frame_of(const std::string& id, uint8_t cmd, const BYTES& payload) {
    return {.eui64 = rori_z3_eui64_of(id).value(),
            .clusterId = 0xEF00,
            .cmdType = Z3_CMD_CLUSTER,
            .cmdId = cmd,
            .data = payload};
}

}  // namespace

SERVICE_WORLD_S& service_world() {
    static auto* world = new SERVICE_WORLD_S;
    return *world;
}

BYTES bin(std::string digits) {
    return hex_bytes(digits);
}
std::string hex(std::span<const uint8_t> bytes) {
    return uni_hex_to_ascs(bytes);
}
std::string hex(uint32_t number, size_t bytes) {
    return hex(ByteWriter().be(number, bytes).view());
}
TEXTS hexes(TEXTS texts) {
    for (std::string& text : texts) std::erase(text, ' ');
    return texts;
}

void note(const std::string& line) {
    keep(&SEEN_S::calls, line);
}

Services::Services() {
    clock_stop();
    clock_pass(1000);
    tal_log_set_level(LOG_LEVEL_WARN);
    EXPECT_EQ(rcd_db_init(dir_.path()) + subdev_core_init(), 0);
    world().on_publish = on_publish;
    world_start(SCHEMA);
    gw_cntl_update([](GW_CNTL_S& gw) {
        gw.gw_ai.key = "0123456789abcdef";
        gw.gw_ai.lckey = "fedcba9876543210";
        return protocol_mgr_fill_iot_cbs(gw.cbs), 0;
    });
    EXPECT_EQ(rori_subdev_zigbee_type_reg(zigbee_cbs()), 0);
    uni_set_time_zone_seconds(3600);
    lock_salts_load(JSON_PTR(cJSON_Parse(R"({"lock_salt":"homesalt","rex_lock_salt":"homesalt",
                                             "lock_dynamic_salt":"0102"})"))
                        .get());
    rori_encrypt_subscribe();
    rori_reliable_reports_subscribe();
    rori_reliable_subscribe();
    rori_z3_set_started(1);
}

void Services::add(const std::string& id, uint32_t uddd, uint32_t uddd2) {
    if (rori_iot_subdev_exist(id)) subdev_core_del_node(id);
    const DEV_IF_S dev = {.id = id,
                          .tp = DEV_TYPE_ZIGBEE,
                          .sw_ver = "1.0.5",
                          .s_id = "s1",
                          .pk = "homemcu000000001",
                          .uddd = uddd,
                          .uddd2 = uddd2,
                          .attr_num = 1,
                          .attr = {{{9, "4.0.0", ""}}}};
    ASSERT_EQ(subdev_core_create_bind_node(dev, world_add(id, SCHEMA)), 0);
}

void Services::settle(bool cloud_too) {
    for (int hop = 0; hop < 2; ++hop) {  // work goes from one queue to the other
        std::promise<void> done;
        ASSERT_EQ(z3_work_post([&] { done.set_value(); }), 0);
        done.get_future().wait();
        std::unique_lock lock(seen().mtx);
        seen().changed.wait(lock, [&] { return !cloud_too || seen().temp_runs == 0; });
    }
}

void Services::pass_s(int seconds) {
    for (int i = 0; i < seconds; ++i) {
        clock_pass(1000);
        world_settle();
        settle();
    }
}

void Services::says(const std::string& id, uint8_t cmd, const BYTES& payload, uint16_t cluster,
                    uint8_t cmd_type) {
    TY_APS_FRAME_S frame = frame_of(id, cmd, payload);
    frame.clusterId = cluster;
    frame.cmdType = cmd_type;
    rori_z3_dev_data_report(frame);
    settle(!world_.hold.valid());
}

int Services::dispatch(const std::string& id, uint8_t cmd, const BYTES& payload) {
    TY_APS_FRAME_S frame = frame_of(id, cmd, payload);
    const int ret = rori_reliable_cmd_process(*rori_iot_get_dev_if(id), frame);
    settle(!world_.hold.valid());
    return ret;
}

FRAMES Services::frames() {
    return take(&SEEN_S::frames);
}
TEXTS Services::sent() {
    TEXTS texts;
    for (const TY_APS_FRAME_S& frame : frames())
        texts.push_back(hex(frame.cmdId, 1) + hex(frame.data));
    return texts;
}
TEXTS Services::messages() {
    return take(&SEEN_S::messages);
}
TEXTS Services::requests() {
    return take(&SEEN_S::requests);
}
TEXTS Services::reports() {
    return take(&SEEN_S::reports);
}
TEXTS Services::calls() {
    return take(&SEEN_S::calls);
}

// --- time, chance and threads

void tal_system_sleep(uint32_t) {
    std::this_thread::yield();
}
TIME_S uni_time_get_posix() {
    return 1'700'000'000;
}
TIME_S uni_time_get_sum_posix() {
    return 1'700'000'000;
}
int uni_time_check_time_sync() {
    return 0;
}
uint32_t uni_random_range(uint32_t) {
    return 0;
}
uint32_t uni_random_u32() {
    return 0xA4A3A2A1;
}
void uni_random_bytes(std::span<uint8_t> out) {
    std::iota(out.begin(), out.end(), uint8_t{0xA1});
}

// The runs of one handle keep their order, and `settle` knows when all have ended.
int gw_thread_pool_temp_add(const GW_THRD_TEMP_HDL& handle, THREAD_POOL_RUN_CB run) {
    static auto* last_runs = new std::map<const void*, std::shared_future<void>>;
    std::promise<void> ended;
    const std::lock_guard lock(seen().mtx);
    ++seen().temp_runs;
    const auto before = std::exchange((*last_runs)[handle.get()], ended.get_future().share());
    std::thread([before, run = std::move(run), ended = std::move(ended)]() mutable {
        if (before.valid()) before.wait();
        std::exchange(run, {})();
        ended.set_value();
        const std::lock_guard again(seen().mtx);
        --seen().temp_runs;
        seen().changed.notify_all();
    }).detach();
    return 0;
}

// --- the host

bool rori_z3_host_is_connected() {
    return true;
}

TY_Z3_GLOBALS_S rori_z3_get_globals() {
    TY_Z3_GLOBALS_S globals = {.net = {.panId = 0x1A2B, .channel = service_world().channel}};
    std::iota(globals.net.nwk_key.begin(), globals.net.nwk_key.end(), uint8_t{0});
    return globals;
}

int host_channel_send(uint16_t, const TY_Z3_MSG_S& msg) {
    if (service_world().sends_fail) return -1;
    TY_APS_FRAME_S frame;
    if (msg.type == uint32_t(TO_HOST_E::send_frame) && host_decode(msg.payload, frame))
        keep(&SEEN_S::frames, frame);
    else
        keep(&SEEN_S::messages, hex(msg.type, 2) + hex(msg.payload));
    if (service_world().on_send) service_world().on_send(msg);
    return 0;
}

// --- the cloud

int get_gw_nw_stat() {
    return world().cloud_up ? NET_CLOUD : NET_LINK_UP;
}

int rori_iot_httpc_gw_common_post(TEXT api, TEXT, TEXT json, TEXT, JSON_PTR* result) {
    const SERVICE_WORLD_S& w = service_world();
    const auto hold = w.hold;
    const std::string name(api.substr(api.rfind('.', api.rfind('.') - 1) + 1));
    keep(&SEEN_S::requests, name + std::string(json));
    if (hold.valid()) hold.wait();
    const std::string answer = w.answers.contains(name) ? w.answers.at(name) : "true";
    if (result) result->reset(cJSON_Parse(answer.c_str()));
    return answer == "fail" ? -1 : 0;
}
int rori_iot_httpc_common_post(TEXT api, TEXT version, TEXT, TEXT dev_id, TEXT json, TEXT,
                               JSON_PTR* result) {
    EXPECT_EQ(dev_id, GATEWAY);
    return rori_iot_httpc_gw_common_post(api, version, json, {}, result);
}
int mqc_app_ext_proto_report(TEXT json, int) {
    return keep(&SEEN_S::calls, std::string(json));
}
int rori_iot_dev_upgd_progress_rept(uint32_t percent, TEXT, uint8_t type, uint32_t) {
    return keep(&SEEN_S::calls, std::to_string(percent) + "% of " + std::to_string(type));
}

// --- sub-device management

int rori_iot_gw_bind_dev_ex(uint8_t tp, uint32_t uddd, uint32_t, TEXT id, TEXT pk, TEXT,
                            std::span<const SUBDEV_ATTR_S>, bool, TEXT, int) {
    note("bind " + std::string(id) + ' ' + std::string(pk));
    return subdev_core_renew_node({.id = std::string(id), .tp = tp, .uddd = uddd});
}
int rori_iot_gw_unbind_dev(TEXT id) {
    return keep(&SEEN_S::calls, "unbind " + std::string(id));
}
int rori_iot_gw_subdev_update_versions_ex(TEXT id, TEXT, std::span<const SUBDEV_ATTR_S> parts,
                                          bool force, int) {
    return keep(&SEEN_S::calls, std::string(id) + (force ? " now " : " has ") + parts[0].ver);
}
int rori_iot_fresh_dev_hb(TEXT) {
    return 0;
}
int rori_iot_set_dev_hb_cfg(TEXT, uint32_t timeout_s, uint32_t, bool) {
    return keep(&SEEN_S::calls, "heartbeat " + std::to_string(timeout_s));
}
int rori_iot_dev_online_stat_update(TEXT id, int online, bool) {
    return keep(&SEEN_S::calls, std::string(id) + (online ? " online" : " offline"));
}

// --- the store

int wd_common_read(TEXT key, std::string& value) {
    const SERVICE_WORLD_S& w = service_world();
    const std::lock_guard lock(seen().mtx);
    if (w.read_result != 0) return w.read_result;
    if (!w.stored.contains(key)) return OPRT_NOT_FOUND;
    value = w.stored.find(key)->second;
    return 0;
}
int wd_common_write(TEXT key, TEXT value) {
    SERVICE_WORLD_S& w = service_world();
    const std::lock_guard lock(seen().mtx);
    if (w.write_result == 0) w.stored[std::string(key)] = value;
    return w.write_result;
}
int wd_common_delete(TEXT key) {
    const std::lock_guard lock(seen().mtx);
    service_world().stored.erase(std::string(key));
    return 0;
}
