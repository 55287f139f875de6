#include "components/rori_z3/layer_world.h"

#include <pthread.h>

#include <condition_variable>
#include <deque>
#include <thread>

#include "group_scene/group_scene.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/decoders/battery.h"
#include "rori_z3/encoders/scene_panels.h"
#include "rori_z3/firmware/firmware_download.h"
#include "rori_z3/frames/dispatch.h"
#include "rori_z3/frames/own_cluster.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/models/endpoints.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/needs/block_transfer.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/needs/mcu.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/needs/start.h"
#include "rori_z3/needs/translation.h"
#include "rori_z3/needs/weather.h"
#include "rori_z3/network/start.h"
#include "rori_z3/network_state.h"
#include "rori_z3/own_cluster/descriptor_update.h"
#include "rori_z3/radio/link_quality.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_work.h"
#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "smart_frame/dp_model.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/needs.h"
#include "subdev/services/gw_debug_log.h"
#include "subdev/services/gw_msg_queue.h"
#include "subdev/services/subdev_meta.h"
#include "subdev/subdev_api.h"
#include "subdev/subdev_ext_api.h"
#include "svc_gw_base/rori_iot_api.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tests/eventually.h"
#include "tests/test_clock.h"
#include "zigbee_svc/locks/password_sync.h"

namespace {

using TEXT = std::string_view;

struct WIRE_S {
    std::mutex mtx;  // guards everything below
    std::condition_variable changed;
    bool is_open = false;
    bool is_waiting = false;  // the receiver has done all that it took
    std::deque<TY_Z3_MSG_S> inbox;
    std::vector<TY_Z3_MSG_S> sent;
    TEXTS calls;
};

WIRE_S& wire() {
    static auto* st = new WIRE_S;
    return *st;
}

uint16_t marker_message = 0;  // of the delay queue

void expect_not_receiver(const char* what) {
    char name[16] = "";
    pthread_getname_np(pthread_self(), name, sizeof name);
    EXPECT_STRNE(name, "ty_z3_msg") << what;
}

// Notes a call by its name and texts; its result is 0.
int told(const char* name, std::initializer_list<TEXT> texts = {}) {
    std::string line = name;
    for (const TEXT text : texts) line.append(" ").append(text);
    note("%s", line.c_str());
    return 0;
}

// The same for one that takes time.
int asked(const char* name, std::initializer_list<TEXT> texts = {}) {
    expect_not_receiver(name);
    return told(name, texts);
}

std::string hex(std::span<const uint8_t> bytes) {
    return uni_hex_to_ascs(bytes);
}

using std::to_string;

}  // namespace

LAYER_WORLD_S& layer_world() {
    static auto* world = new LAYER_WORLD_S;
    return *world;
}

thread_local uint32_t paused_ms = 0;

void note(const char* format, ...) {
    char line[512];
    va_list args;
    va_start(args, format);
    vsnprintf(line, sizeof line, format, args);
    va_end(args);
    const std::lock_guard lock(wire().mtx);
    wire().calls.push_back(line);
}

void host_says(const TY_Z3_MSG_S& msg) {
    const std::lock_guard lock(wire().mtx);
    wire().inbox.push_back(msg);
    wire().changed.notify_all();
}

EUI64 eui(TEXT dev_id) {
    return z3_eui64_parse(dev_id).value();
}

Layer::Layer() {
    clock_stop();
    const JSON_PTR config(cJSON_CreateObject());
    cJSON_AddStringToObject(config.get(), "storage_path", dir_.path().c_str());
    cJSON_AddStringToObject(config.get(), "cache_path", dir_.path().c_str());
    rori_set_config(config.get());
    tal_log_set_level(LOG_LEVEL_WARN);
    normal_queue_init();
    gw_msg_queue_reg_msgcb([](MESSAGE_S& m) { std::any_cast<WORKQ_CB&>(m.data)(); },
                           marker_message);
}

void Layer::open_stores() {
    ASSERT_EQ(ws_db_init(dir_.path()), 0);
    ASSERT_EQ(rcd_db_init(dir_.path()), 0);
    ASSERT_EQ(subdev_core_init(), 0);
}

void Layer::connect() {
    open_stores();
    ASSERT_EQ(rori_z3_init(), 0);
    host(FROM_HOST_E::link_check, Z3_VERSION_S{"1.0.10"});
    calls();
}

void Layer::start() {
    connect();
    rori_z3_set_started(1);
}

void Layer::add(const std::string& id, uint32_t uddd, uint32_t uddd2, uint8_t type) {
    std::shared_ptr<DEV_CNTL_S> cntl;
    ASSERT_EQ(gw_create_dev_cntl(id, R"([{"id":1,"mode":"rw","property":{"type":"bool"}}])", cntl),
              0);
    if (rori_iot_subdev_exist(id)) subdev_core_del_node(id);
    ASSERT_EQ(subdev_core_create_bind_node(
                  {.id = id, .tp = type, .s_id = "s1", .uddd = uddd, .uddd2 = uddd2}, cntl),
              0);
}

void Layer::settle() {
    // Work hops on from one queue to the next, and the host may answer it.
    for (int hop = 0; hop < 3; ++hop) {
        std::unique_lock lock(wire().mtx);
        wire().changed.wait(
            lock, [] { return !wire().is_open || (wire().is_waiting && wire().inbox.empty()); });
        lock.unlock();
        wait_behind([](WORKQ_CB work) { return gw_msg_queue_post_any(marker_message, work); });
        wait_behind(z3_work_post);
        wait_behind(z3_cloud_post);
    }
}

void Layer::pass_s(int seconds) {
    for (int i = 0; i < seconds; ++i) {
        clock_pass(1000);
        settle();
    }
}

TEXTS Layer::calls() {
    const std::lock_guard lock(wire().mtx);
    return std::exchange(wire().calls, {});
}

std::vector<TY_Z3_MSG_S> Layer::messages() {
    const std::lock_guard lock(wire().mtx);
    return std::exchange(wire().sent, {});
}

TEXTS Layer::sent() {
    TEXTS texts;
    for (const TY_Z3_MSG_S& msg : messages()) {
        std::ostringstream text;
        text << std::hex << msg.type << ':' << std::dec << ByteReader(msg.payload).le16();
        texts.push_back(text.str());
    }
    return texts;
}

TY_APS_FRAME_S Layer::sent_frame() {
    const std::vector<TY_Z3_MSG_S> all = messages();
    TY_APS_FRAME_S frame;
    EXPECT_TRUE(all.size() == 1 && all[0].type == 5 && host_decode(all[0].payload, frame));
    return frame;
}

// --- the host

int host_channel_open(uint16_t) {
    if (layer_world().open_failures-- > 0) return -1;
    const std::lock_guard lock(wire().mtx);
    wire().is_open = true;
    return 99;
}

bool host_channel_recv(int, TY_Z3_MSG_S& msg, int) {
    std::unique_lock lock(wire().mtx);
    wire().is_waiting = true;
    wire().changed.notify_all();
    wire().changed.wait(lock, [] { return !wire().inbox.empty(); });
    wire().is_waiting = false;
    msg = wire().inbox.front();
    wire().inbox.pop_front();
    return true;
}

int host_channel_send(uint16_t, const TY_Z3_MSG_S& msg) {
    expect_not_receiver("send");
    TY_Z3_MSG_S arrived;
    if (layer_world().sends_fail || !host_datagram_decode(host_datagram_encode(msg), arrived))
        return -1;
    std::unique_lock lock(wire().mtx);
    wire().sent.push_back(arrived);
    lock.unlock();
    if (layer_world().on_send) layer_world().on_send(arrived);
    return 0;
}

void tal_system_sleep(uint32_t ms) {
    expect_not_receiver("sleep");
    paused_ms += ms;
    std::this_thread::yield();
}

// --- the gateway and the cloud

int get_gw_nw_stat() {
    return layer_world().net_stat;
}
int rori_iot_ext_get_net_stat() {
    return layer_world().net_stat;
}
int fault_replace_is_restoring() {
    return layer_world().is_restoring;
}

int wd_common_read(TEXT key, std::string& value) {
    if (key != "lgw_nkey") return OPRT_NOT_FOUND;
    value = layer_world().key_value;
    return layer_world().key_read_result;
}
int wd_common_write(TEXT key, TEXT value) {
    if (key != "lgw_nkey") return 0;
    told("save", {value});
    layer_world().key_value = value;
    return layer_world().key_write_result;
}

int rori_iot_httpc_gw_common_post(TEXT api, TEXT, TEXT json, TEXT, JSON_PTR* result) {
    asked("post", {api, json});
    if (result) result->reset(cJSON_Parse(layer_world().cloud_answer.c_str()));
    return layer_world().cloud_result;
}
int rori_iot_dev_upgd_progress_rept(uint32_t percent, TEXT, uint8_t type, uint32_t) {
    return asked("percent", {to_string(percent), to_string(type)});
}
int gw_debug_log_upload(TEXT text) {
    return asked("upload", {text});
}
int gw_http_report_subdev_meta(std::span<const std::string> ids, TEXT metas) {
    return told("meta", {ids[0], metas});
}
int gw_http_report_sdk_version_meta(std::span<const std::string> ids, TEXT version) {
    return told("sdk", {ids[0], version});
}

// --- sub-device management

int rori_iot_gw_bind_dev_ex(uint8_t tp, uint32_t uddd, uint32_t uddd2, TEXT id, TEXT pk, TEXT ver,
                            std::span<const SUBDEV_ATTR_S> attrs, bool oem, TEXT, int) {
    note("bind %08x %08x %s %s%s%s", unsigned(uddd), unsigned(uddd2), std::string(pk).c_str(),
         std::string(ver).c_str(), attrs.empty() ? "" : " mcu", oem ? " oem" : "");
    if (layer_world().bind_result != 0) return layer_world().bind_result;
    return subdev_core_renew_node({.id = std::string(id), .tp = tp, .uddd = uddd, .uddd2 = uddd2});
}
int rori_iot_gw_unbind_dev(TEXT id) {
    return asked("unbind", {id});
}
int rori_iot_fresh_dev_hb(TEXT id) {
    return told("heard", {id});
}
int rori_iot_set_dev_hb_cfg(TEXT, uint32_t timeout_s, uint32_t, bool low_power) {
    return told("heartbeat", {to_string(int32_t(timeout_s)), low_power ? "low" : "mains"});
}
int rori_iot_dev_online_stat_update(TEXT id, int online, bool) {
    return told(online ? "online" : "offline", {id});
}
void rori_iot_gw_subdev_update_local(TEXT) {
    told("versions");
}
int rori_iot_subdev_cache_dp_publish(TEXT id) {
    return asked("push", {id});
}
void subdev_log_seq_record(TEXT id, uint32_t, int code) {
    asked("log", {id, to_string(code)});
}

// --- the rest of the device layer

int rori_z3_dev_del(TEXT id, uint32_t) {
    return asked("delete", {id});
}
int rori_z3_dev_reset(const DEV_IF_S&, int type) {
    return asked("reset", {to_string(type)});
}
void rori_z3_dev_hb_query(TEXT) {
    asked("alive?");
}
int rori_Z3_GetDevStatusPro_process(TEXT id, uint32_t) {
    return asked("query", {id});
}
int rori_z3_lua_status_query(TEXT id) {
    return asked("script", {id});
}
int rori_z3_power_val_read(TEXT, uint32_t) {
    return asked("power?");
}
int rori_z3_basic_ffcf_read(TEXT, uint32_t) {
    return asked("interval?");
}
int rori_z3_version_broadcast_read() {
    return asked("broadcast");
}
int rori_z3_sub_report_ctr(TEXT, bool) {
    return asked("report_ctr");
}
int __set_dev_config(const DEV_IF_S&) {
    return asked("config");
}
Z3_UPGRADE_CTX_S rori_z3_upgrade_get_ctx() {
    return {3, layer_world().download_percent};
}

int rori_z3_set_ep_by_dp(uint8_t dpid, TY_APS_FRAME_S& frame) {
    frame.dstEp = dpid;
    return dpid <= 3 ? 0 : -1;
}
int __get_grp_indexs(uint8_t dpid, const TY_APS_FRAME_S&, std::vector<int>& indexes) {
    indexes = {dpid - 1};
    return 0;
}
int rori_z3_get_ep_by_grp_indx(uint32_t, uint16_t group_id, uint8_t& endpoint) {
    endpoint = uint8_t(group_id % 10 + 1);
    return 0;
}
int DevDataDown_ScenePanel(uint32_t, const Z3_CMD_S& cmd, TY_APS_FRAME_S&) {
    return told("panel", {to_string(cmd.raw->dpid), hex(cmd.raw->data)});
}

int rori_z3_dev_report_obj_dp(TEXT id, std::span<const OBJ_DP_S> dps, uint8_t, bool) {
    return told("dp", {id, to_string(dps[0].dpid), to_string(dp_number(dps[0]))});
}
int rori_z3_com_pro_recv(const TY_APS_FRAME_S& frame, TEXT id, std::optional<uint16_t> number) {
    return told("private",
                {id.substr(16), hex(frame.data) + (number ? " #" + to_string(*number) : "")});
}
int rori_z3_typ5_uddd_update(const TY_APS_FRAME_S&, TEXT, uint32_t, uint32_t) {
    return told("abilities");
}
void rori_z3_dev_report_dispatch(TY_APS_FRAME_S& frame, TEXT, uint32_t) {
    frame.trigDpId = frame.srcEp;
    told("decode", {hex(frame.data)});
}
void DevDataReport_PowerConfig(TY_APS_FRAME_S&, TEXT, uint32_t) {
    told("battery");
}
void rori_z3_battery_dp_init_report(TEXT, uint32_t) {
    told("battery_full");
}
int __gw_grpid_delete_by_devid(TEXT, bool) {
    return asked("ungroup");
}

// --- the services above

void rori_zigbee_host_connect_post() {
    told("connected");
}
int rori_zigbee_errno_notify(int error) {
    return told("error", {to_string(error)});
}
int rori_zigbee_read_app_channel(uint8_t&) {
    return OPRT_NOT_FOUND;
}
int rori_zigbee_smb_get_sce_interval() {
    return layer_world().scene_interval_ms;
}
int8_t rori_z3_force_tx_power_get() {
    return layer_world().forced_power;
}
int rori_z3_lqi_init() {
    return 0;
}
int rori_z3_lqi_route_pkg_recv(const Z3_NODE_LIST_S&) {
    return 0;
}
int rori_z3_lqi_state_set(uint32_t, uint8_t) {
    return 0;
}
int rori_z3_lqi_query_set(TEXT id, uint8_t lqi, uint8_t record) {
    return asked("lqi", {to_string(record), id, to_string(lqi)});
}
int rori_z3_lqi_eui_get(TEXT text, uint8_t record) {
    return asked("lqi", {to_string(record), text});
}

int rori_z3_user_dev_db_is_empty() {
    return layer_world().user_devices.empty();
}
int rori_z3_user_dev_find(TEXT id) {
    return layer_world().user_devices.contains(id);
}
int rori_z3_user_dev_match(TEXT maker, TEXT) {
    return maker == "User";
}
int rori_z3_user_dev_join(const TY_Z3_DEV_IF_S&) {
    return told("user_join");
}
int rori_z3_user_dev_report(const TY_APS_FRAME_S&) {
    return told("user_frame");
}
int rori_z3_lua_data_report(TY_APS_FRAME_S&) {
    return layer_world().script_result;
}
Z3_PID_OPERATURE_CB rori_z3_get_pid_operature() {
    return layer_world().find_pid;
}
int gw_zigbee_bridge_set_uddd2_type_join(const TY_Z3_DEV_IF_S&, uint32_t, uint32_t&) {
    return -1;
}

int gw_zigbee_bridge_set_uddd2_type(const TY_Z3_DEV_IF_S& dev, uint32_t, uint32_t& uddd2) {
    uddd2 |= dev.ucEndNum;
    return 0;
}
int gw_zigbee_bridge_bind_trans_file(TEXT) {
    return asked("file");
}

int rori_reliable_cmd_process(const DEV_IF_S&, TY_APS_FRAME_S& frame) {
    told("reliable", {hex(frame.data)});
    return layer_world().reliable_result;
}
int rori_reliable_mcu_ver_query(TEXT) {
    return asked("mcu?");
}
int rori_reliable_mcu_ver_check(const EUI64&) {
    return asked("mcu_check");
}
int rori_reliable_mcu_ver_update(const DEV_IF_S&, std::span<const uint8_t> payload) {
    return asked("mcu", {hex(payload)});
}
int rori_reliable_trd_get_dev_id(TEXT parent, std::span<const uint8_t> payload, std::string& id,
                                 size_t& head_len) {
    if (payload.size() < 3) return -1;
    head_len = 3;
    id = std::string(parent) + "-v-" + hex(payload.subspan(1, 2));
    return 0;
}
int rori_reliable_trd_send_rsp(TEXT, const TRD_DEV_HEAD_S& head) {
    return asked("child?", {to_string(head.type), hex(head.addr)});
}
int rori_reliable_trd_clean_list(TEXT) {
    return told("unbind_children");
}
int gw_encrypt_decode_data(ENCRYPT_CTX_E, TEXT, TY_APS_FRAME_S& frame) {
    frame.data = {0xC1};
    return layer_world().decode_result;
}
int gw_encrypt_dev_del(ENCRYPT_CTX_E, TEXT) {
    return told("forget_key");
}
int encrypt_sync_config(ENCRYPT_CTX_E ctx) {
    if (ctx != ENCRYPT_CTX_RORI) return 0;  // the others have a timer of their own
    asked("lock_sync");
    return layer_world().lock_sync_result;
}
uint32_t gw_encrypt_adjust_sync_time(ENCRYPT_CTX_E, uint32_t period_s) {
    return period_s;
}

int rori_svc_packet_send(const TY_APS_FRAME_S&) {
    return told("blocks_down");
}
int rori_svc_packet_recv(const TY_APS_FRAME_S&) {
    return told("blocks_up");
}
void rori_zigbee_weather_request(TEXT, uint8_t, std::span<const uint8_t>) {
    told("weather");
}
int rori_z3_dev_info_sto_get(TEXT, uint32_t& timeout_s) {
    timeout_s = layer_world().stored_heartbeat_s;
    return timeout_s ? 0 : OPRT_NOT_FOUND;
}
int rori_z3_dev_info_sto_set(TEXT, uint32_t timeout_s, bool) {
    return asked("interval", {to_string(timeout_s)});
}
int rori_z3_dev_info_sto_del(TEXT) {
    return told("forget_interval");
}

int rori_iot_get_one_dev_by_group_scene(uint16_t, uint16_t, size_t index, std::string& id) {
    if (index >= layer_world().group_members.size()) return OPRT_NOT_FOUND;
    id = layer_world().group_members[index];
    return 0;
}
int rori_iot_group_scene_cmd_exec(TEXT group, uint16_t scene, uint8_t dpid) {
    return told("group", {group, to_string(scene), to_string(dpid)});
}
