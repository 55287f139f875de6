#include "components/rori_z3/commands/command_world.h"

#include <thread>

#include "components/smart_frame/engine_world.h"
#include "group_scene/group_scene.h"
#include "gw_cntl/dev_if.h"
#include "gw_cntl/dp_types.h"
#include "gw_cntl/gw_cntl.h"
#include "rori_z3/command/data_down.h"
#include "rori_z3/command/window.h"
#include "rori_z3/encoders/on_off.h"
#include "rori_z3/encoders/scene_panels.h"
#include "rori_z3/encoders/temp_ctrl.h"
#include "rori_z3/frames/dispatch.h"
#include "rori_z3/frames/entry.h"
#include "rori_z3/frames/subscriber_sync.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/ids.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/needs/block_transfer.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/dp_cache.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/needs/replacement.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/network_state.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/tal_os.h"
#include "runtime/uni_codec.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "zigbee_svc/zigbee_callbacks.h"

const char SCHEMA[] = R"([
    {"id":1,"mode":"rw","property":{"type":"bool"}},
    {"id":2,"mode":"rw","property":{"type":"bool"}},
    {"id":3,"mode":"rw","property":{"type":"bool"}},
    {"id":4,"mode":"rw","property":{"type":"value","min":-1000,"max":1000}},
    {"id":5,"mode":"rw","property":{"type":"string","maxlen":255}},
    {"id":6,"mode":"rw","property":{"type":"enum","range":["low","middle","high"]}},
    {"id":7,"mode":"rw","property":{"type":"bitmap","maxlen":16}},
    {"id":8,"mode":"rw","type":"raw"}])";

namespace {

using TEXT = std::string_view;
using BYTES = std::span<const uint8_t>;
using std::to_string;

std::mutex mtx;  // guards the list, and `last_frame`
TEXTS lines;

int told(std::initializer_list<TEXT> words) {
    std::string line;
    for (const TEXT word : words)
        if (!word.empty()) line.append(line.empty() ? "" : " ").append(word);
    const std::lock_guard lock(mtx);
    lines.push_back(line);
    return 0;
}

std::string hex(uint32_t number, size_t bytes) {
    return uni_hex_to_ascs(ByteWriter().be(number, bytes).view());
}

std::string address_of(const TY_APS_FRAME_S& frame) {
    if (frame.broadcast || frame.sendMode == Z3_SEND_BROADCAST) return "all";
    if (frame.sendMode == Z3_SEND_GROUP) return "g" + to_string(frame.groupId);
    return "ep" + to_string(frame.dstEp);
}

std::string ids_of(const Z3_CMD_S& cmd) {
    if (cmd.raw) return to_string(cmd.raw->dpid);
    std::string ids;
    for (const OBJ_DP_S& dp : cmd.obj->dps) ids += (ids.empty() ? "" : ",") + to_string(dp.dpid);
    return ids;
}

void on_publish(TEXT json, const std::function<void(int)>& done) {
    const JSON_PTR root(cJSON_ParseWithLength(json.data(), json.size()));
    told({json_text(cJSON_GetObjectItem(root.get(), "dps")), json_string(root.get(), "type")});
    done(0);
}

}  // namespace

COMMAND_WORLD_S& command_world() {
    static auto* world = new COMMAND_WORLD_S;
    return *world;
}

void world_open(const TempDir& dir) {
    tal_log_set_level(LOG_LEVEL_WARN);
    ASSERT_EQ(ws_db_init(dir.path()) + rcd_db_init(dir.path()) + subdev_core_init(), 0);
    world().on_publish = on_publish;
    world_start("");
    gw_cntl_update([](GW_CNTL_S& gw) { return protocol_mgr_fill_iot_cbs(gw.cbs), 0; });
    ASSERT_EQ(rori_subdev_zigbee_type_reg(zigbee_cbs()), 0);
    rori_z3_set_started(1);
}

void add(const std::string& id, uint32_t uddd, uint32_t uddd2, const char* schema) {
    if (rori_iot_subdev_exist(id)) subdev_core_del_node(id);
    const DEV_IF_S dev = {
        .id = id, .tp = DEV_TYPE_ZIGBEE, .s_id = "s1", .uddd = uddd, .uddd2 = uddd2};
    ASSERT_EQ(subdev_core_create_bind_node(dev, world_add(id, schema)), 0);
}

TEXTS out() {
    const std::lock_guard lock(mtx);
    return std::exchange(lines, {});
}

TY_APS_FRAME_S frame_of(TEXT dev_id, uint16_t cluster, uint8_t cmd_id, TEXT hex) {
    std::string digits(hex);
    std::erase(digits, ' ');
    return {.eui64 = rori_z3_eui64_of(dev_id).value(),
            .clusterId = cluster,
            .cmdType = Z3_CMD_CLUSTER,
            .cmdId = cmd_id,
            .data = uni_ascs_to_hex(digits)};
}

void device_says(TEXT dev_id, uint16_t cluster, uint8_t cmd_id, TEXT hex) {
    TY_APS_FRAME_S frame = frame_of(dev_id, cluster, cmd_id, hex);
    rori_z3_dev_data_report(frame);
}

int command(const DPS& dps, DTT_TYPE_E type, const char* group, const char* dev_id) {
    const DP_OBJ_CMD_S cmd = {DP_CMD_MQ, type, dev_id, group, dps};
    return rori_z3_dev_data_down(dev_id, {.obj = &cmd});
}

int raw_command(uint8_t dpid, std::vector<uint8_t> bytes, DTT_TYPE_E type) {
    const DP_RAW_CMD_S cmd = {DP_CMD_MQ, type, DEV, dpid, "7", std::move(bytes)};
    return rori_z3_dev_data_down(DEV, {.raw = &cmd});
}

// --- the host

bool rori_z3_host_is_connected() {
    return true;
}

bool rori_z3_permit_is_open() {
    return command_world().is_permit_open;
}

int host_channel_send(uint16_t, const TY_Z3_MSG_S& msg) {
    COMMAND_WORLD_S& w = command_world();
    if (w.sends_fail) return -1;
    if (Z3_DELETE_S gone; msg.type == uint32_t(TO_HOST_E::delete_device)) {
        EXPECT_TRUE(host_decode(msg.payload, gone));
        return told({"leave", hex(gone.profile_id, 2), gone.no_retry ? "once" : "",
                     msg.delay ? "pause" + to_string(msg.delay) : ""});
    }
    TY_APS_FRAME_S frame;
    EXPECT_TRUE(host_decode(msg.payload, frame));
    told({hex(frame.clusterId, 2) + ':' + hex(frame.cmdId, 1), address_of(frame),
          uni_hex_to_ascs(frame.data)});
    std::unique_lock lock(mtx);
    w.last_frame = frame;
    lock.unlock();
    if (w.on_frame) w.on_frame(frame);
    return 0;
}

void tal_system_sleep(uint32_t) {
    std::this_thread::yield();
}

// --- encoders and decoders

int DevDataDown_HaOnOffLight(uint32_t, const Z3_CMD_S& cmd, TY_APS_FRAME_S& frame) {
    told({"encoder", ids_of(cmd), frame.sendMode == Z3_SEND_GROUP ? address_of(frame) : ""});
    return command_world().encoder_result;
}
int DevDataDown_ScenePanel(uint32_t, const Z3_CMD_S& cmd, TY_APS_FRAME_S&) {
    return told({"panel", ids_of(cmd)});
}
void rori_z3_dev_report_dispatch(TY_APS_FRAME_S&, TEXT, uint32_t) {
    told({"decoder"});
}
void rori_z3_dp_sync_to_subscriber(TEXT, std::span<const OBJ_DP_S>) {}
int __gw_grpid_delete_by_devid(TEXT, bool broadcast) {
    return told({"ungroup", broadcast ? "all" : ""});
}
int rori_z3_grp_file_del_dev(TEXT, uint16_t group) {
    return told({"ungroup", to_string(group)});
}

// --- the services

int rori_iot_fresh_dev_hb(TEXT) {
    return 0;
}
int rori_zigbee_smb_get_sce_interval() {
    return -1;
}
int rori_zigbee_lc_dp_obj_report(TEXT, std::span<const OBJ_DP_S>) {
    if (command_world().on_report) command_world().on_report();
    return 0;
}
const ZIGBEE_SUBDEV_DP_CACHE_OPS_S& zigbee_subdev_dp_cache_get_ops() {
    const auto keeper = [](const char* name) {
        return [name](TEXT, std::span<const OBJ_DP_S> dps, uint8_t type) {
            return told({name, to_string(dps[0].dpid), "type" + to_string(type)});
        };
    };
    static const auto* ops =
        new ZIGBEE_SUBDEV_DP_CACHE_OPS_S{[](TEXT, uint8_t dpid, BYTES, uint32_t) {
                                             return told({"cache raw", to_string(dpid)});
                                         },
                                         keeper("cache"), keeper("cache stray")};
    return *ops;
}

int rori_z3_lua_data_down(TEXT, const Z3_CMD_S&) {
    return command_world().has_script ? told({"script"}) : -1;
}
int rori_z3_lua_get_dp_ep(TEXT, uint8_t, uint8_t& endpoint) {
    return command_world().has_script ? (endpoint = 9, 0) : -1;
}
int rori_z3_lua_get_hb_ep(TEXT dev_id, uint8_t& endpoint) {
    return rori_z3_lua_get_dp_ep(dev_id, 0, endpoint);
}

int rori_reliable_cmd_process(const DEV_IF_S&, TY_APS_FRAME_S&) {
    return OPRT_RELIABLE_PASS;
}
int rori_reliable_dp_data_down(uint32_t, BYTES records, const TY_APS_FRAME_S&) {
    return told({"queue", uni_hex_to_ascs(records)});
}
uint16_t rori_encrypt_get_seq() {
    return 0x1234;
}
int rori_reliable_trd_dp_down(TEXT, BYTES records) {
    return told({"child", uni_hex_to_ascs(records)});
}
int rori_reliable_trd_dev_del_match(TEXT) {
    return told({"child leaves"});
}
int rori_reliable_trd_father_check(TEXT) {
    return told({"child alive?"});
}
int rori_svc_packet_send(const TY_APS_FRAME_S&) {
    return told({"blocks"});
}
int rori_iot_ext_dp_cntl_clear_flag(TEXT, uint8_t dpid) {
    return told({"once", to_string(dpid)});
}
int temp_ctrl_send_default(const TY_APS_FRAME_S&) {
    return told({"controller"});
}

int gw_encrypt_dev_add(ENCRYPT_CTX_E, const DEV_IF_S&) {
    return told({"new key"});
}
int rex_gw_encrypt_dev_add(ENCRYPT_CTX_E, TEXT) {
    return told({"new rex key"});
}
int gw_encrypt_dev_del(ENCRYPT_CTX_E, TEXT) {
    return told({"forget key"});
}
int rex_gw_encrypt_del_dev(ENCRYPT_CTX_E, TEXT) {
    return told({"forget rex key"});
}
int rori_z3_dev_info_sto_del(TEXT) {
    return told({"forget"});
}

int rori_z3_user_dev_find(TEXT dev_id) {
    return dev_id == command_world().user_device;
}
int rori_z3_user_dev_del(TEXT) {
    return told({"forget user device"});
}
int fault_replace_last_stat_set() {
    return command_world().is_restoring;
}
int dev_replace_is_new_dev(TEXT dev_id) {
    return dev_id == command_world().new_device;
}

int rori_iot_group_dev_add(uint16_t group, TEXT flag) {
    TEXTS& flags = command_world().group_flags[group];
    if (!std::ranges::count(flags, flag)) flags.emplace_back(flag);
    return 0;
}
TEXTS rori_iot_group_get_dev_list(uint16_t group) {
    return command_world().group_flags[group];
}
int zigbee_dev_grp_add_reg_cb(GROUP_DEV_ADD_CB tell) {
    command_world().on_group_member = std::move(tell);
    return 0;
}
