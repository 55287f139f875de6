#include "svc_bt/ble_commands.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "gw_cntl/gw_cntl.h"
#include "runtime/bytes.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "runtime/uni_time.h"
#include "svc_bt/ble_link.h"
#include "svc_bt/bt_port.h"
#include "svc_bt/tkl_ble.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

constexpr size_t TIME_DIGITS = 13;
constexpr TIME_S TIME_SLACK_S = 5;  // the phone's answer has been on its way

enum PAIR_STATUS_E : uint8_t { PAIR_DONE = 0, PAIR_WRONG_ID = 1, PAIR_BOUND_ALREADY = 2 };

std::optional<bool> bound_before_provisioning;  // none: it is not offered

bool is_member() {
    return get_gw_active_stat() >= GW_STAT_ACTIVE;
}

// --- pairing

int reply(const BLE_COMMAND_S& request, BLE_BYTES data) {
    PR_DEBUG("default resp generated.");
    return ble_send_data_to_app({request.sn, request.cmd, std::move(data), request.mode});
}

int rori_ble_handle_dev_infor_req(const BLE_COMMAND_S& request) {
    const bool is_bound = rori_ble_bound_stat_get();
    PR_DEBUG("rori_ble_handle_dev_infor_req state:%d, pkg_len:%d", is_bound,
             int(BLE_SUB_PACKET_BYTES));
    BLE_KEYS_S& keys = rori_ble_keys();
    uni_random_bytes(keys.pair_rand);
    ByteWriter info;
    info.fill(2).u8(3).u8(3).u8(5).u8(is_bound).bytes(keys.pair_rand).fill(2);
    info.bytes(rori_ble_regist_key_encrypt(keys)).fill(22);
    info.be16(ble_capabilities(rori_svc_netmgr_linkage_is_up(NETMGR_LINK_WIRED)));
    return reply(request, info.fill(29).u8(1).take());
}

PAIR_STATUS_E pair(const BLE_BYTES& data) {
    ByteReader in(data);
    if (in.array<16>() != rori_ble_identity().device_id || !in.ok()) {
        PR_NOTICE("PAIR_REQ devid not match");
        return PAIR_WRONG_ID;
    }
    rori_ble_phone_is_known();
    if (rori_ble_bound_stat_get()) {
        PR_NOTICE("PAIR_REQ already bound!");
        return PAIR_BOUND_ALREADY;
    }
    rori_ble_conn_stat_set(BLE_PAIRED);
    PR_NOTICE("PAIR_REQ ok:%d", int(rori_ble_conn_stat_get()));
    return PAIR_DONE;
}

int rori_ble_handle_pair_req(const BLE_COMMAND_S& request) {
    const PAIR_STATUS_E status = pair(request.data);
    const int ret = reply(request, {status});
    if (status != PAIR_WRONG_ID || request.mode == BLE_MODE_LOGIN_PAIRED) LOG_CALL(ble_time_req());
    if (status != PAIR_WRONG_ID) return ret;
    PR_NOTICE("UUID invalid.");
    rori_ble_hex_dump("old uuid", rori_ble_identity().device_id);
    rori_ble_hex_dump("new uuid", request.data);
    return bt_port_disconnect();
}

// --- provisioning

void bt_netcfg_data_cb(const BLE_COMMAND_S& command) {
    if (command.cmd != BLE_CMD_NET_CONFIG) return;
    PR_NOTICE("Rev Net Cfg");
    const JSON_PTR root(cJSON_Parse(std::string(text_of(command.data)).c_str()));
    if (!cJSON_IsObject(root.get())) {
        PR_ERR(" json error.");
        return;
    }
    LOG_CALL(rori_ble_sdk_send({command.sn, command.cmd, {0}}));
    while (cJSON_HasObjectItem(root.get(), "linkage"))
        cJSON_DeleteItemFromObject(root.get(), "linkage");
    cJSON_AddNumberToObject(root.get(), "linkage", NETMGR_LINK_BLE);
    LOG_CALL(ty_publish_event("netcfg.data", root.get()));
}

int on_netcfg_error(void* data) {
    return ble_queue().post([code = uint16_t(intptr_t(data))] {
        PR_DEBUG("bt rpt conn stat:%d", code);
        LOG_CALL(rori_ble_sdk_send({0, BLE_CMD_NET_RESULT, ByteWriter().be16(code).take()}));
    });
}

// --- a paired phone

// The reply first: the reset ends the process.
void unbind(const BLE_COMMAND_S& command) {
    PR_NOTICE("Rev Unbind Cmd:%d", command.cmd);
    LOG_CALL(rori_ble_sdk_send({command.sn, command.cmd, {0}}));
    if (command.cmd == BLE_CMD_UNREGISTER)
        LOG_CALL(gw_unregister({.remote = 1}));
    else if (command.cmd == BLE_CMD_UNBIND || is_member())
        LOG_CALL(gw_unactive({.remote = 1}));
}

constexpr struct {
    uint16_t cmd;
    BT_DATA_CB handle;
} DP_COMMANDS[] = {
    {BLE_CMD_UNBIND, unbind},
    {BLE_CMD_UNREGISTER, unbind},
    {BLE_CMD_UNBIND_IF_ACTIVE, unbind},
    {BLE_CMD_TIME, bt_set_time},
    {BLE_CMD_PASS_THROUGH, [](const BLE_COMMAND_S& c) { rori_ble_hex_dump("Passthough", c.data); }},
};

void bt_dp_data_cb(const BLE_COMMAND_S& command) {
    for (const auto& known : DP_COMMANDS)
        if (known.cmd == command.cmd) known.handle(command);
}

std::optional<TIME_S> seconds_of(std::string_view ms_digits) {
    uint64_t ms = 0;
    for (const char digit : ms_digits) {
        if (digit < '0' || digit > '9') return {};
        ms = ms * 10 + uint64_t(digit - '0');
    }
    const uint64_t seconds = (ms + 500) / 1000;
    return seconds <= UINT32_MAX ? std::optional(TIME_S(seconds)) : std::nullopt;
}

}  // namespace

int rori_ble_cmd_dispatch(const BLE_COMMAND_S& command) {
    PR_DEBUG("Parse BT Cmd:0x%x ", command.cmd);
    if (command.cmd == BLE_CMD_DEVICE_INFO) return rori_ble_handle_dev_infor_req(command);
    if (command.cmd == BLE_CMD_PAIR) return rori_ble_handle_pair_req(command);
    if (command.cmd != BLE_CMD_NO_ACTION) PR_DEBUG("BT Cmd:%d Has No def operate", command.cmd);
    return OPRT_OK;
}

int bt_netcfg_start() {
    if (bound_before_provisioning) return OPRT_OK;
    if (const int ret = rori_bt_sdk_handler_register(bt_netcfg_data_cb); ret != OPRT_OK) return ret;
    bound_before_provisioning = rori_ble_bound_stat_get();
    rori_ble_bound_stat_set(false);
    // It outlasts the stop: the results come after the token has ended provisioning.
    return ty_subscribe_event("netcfg.error", "netcfg_error_report", on_netcfg_error);
}

void bt_netcfg_stop() {
    if (!bound_before_provisioning) return;
    PR_DEBUG("bt link close");
    rori_bt_sdk_handler_free(bt_netcfg_data_cb);
    rori_ble_bound_stat_set(*std::exchange(bound_before_provisioning, std::nullopt));
}

int bt_dp_init() {
    return rori_bt_sdk_handler_register(bt_dp_data_cb);
}

void bt_dp_uninit() {
    rori_bt_sdk_handler_free(bt_dp_data_cb);
}

int ble_time_req() {
    PR_DEBUG("ble_time_req start...");
    const int net_stat = get_gw_nw_stat();
    if (net_stat == NET_CLOUD || !is_member()) {
        PR_DEBUG("no need to query time. network stat:%d, work stat:%d", net_stat,
                 get_gw_active_stat());
        return OPRT_OK;
    }
    PR_DEBUG("bt time sync...");
    return rori_ble_sdk_send({.cmd = BLE_CMD_TIME});
}

void bt_set_time(const BLE_COMMAND_S& command) {
    rori_ble_hex_dump("bt_set_time", command.data);
    ByteReader in(command.data);
    const auto posix = seconds_of(in.text(TIME_DIGITS));
    const int zone = int(in.be_signed(2));  // hundredths of an hour
    if (!in.ok() || in.left() != 0) {
        PR_ERR("bt_set_time len err:%d!", int(command.data.size()));
        return;
    }
    if (!posix || get_gw_nw_stat() == NET_CLOUD) return;
    const TIME_S now = uni_time_get_posix();
    if (uni_time_check_time_sync() == OPRT_OK && now >= *posix && now - *posix <= TIME_SLACK_S)
        return;
    PR_NOTICE("BT upd local time:%u, zone:%d", unsigned(*posix), zone);
    LOG_CALL(uni_time_set(*posix, true));
    LOG_CALL(uni_set_time_zone_seconds(zone * 36));
}
