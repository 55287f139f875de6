// Operations of the radio log their own failures, and the device layer expects no
// word of them: that is why so many results here are dropped.
#include "tal_zigbee_host_slabs/loop/host_commands.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>
#include <vector>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_file.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "subdev/subdev_ext_api.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/host_config.h"
#include "tal_zigbee_host_slabs/join/rori_gw_host_whitelist.h"
#include "tal_zigbee_host_slabs/loop/host_backup.h"
#include "tal_zigbee_host_slabs/loop/host_network.h"
#include "tal_zigbee_host_slabs/loop/host_radio.h"
#include "tal_zigbee_host_slabs/loop/host_routes.h"
#include "tal_zigbee_host_slabs/loop/host_send.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/ops/network_scan.h"

namespace {

constexpr uint16_t PERMIT_LONG_S = 170;
constexpr uint16_t PERMIT_PAUSE = 0xFFFF;  // closes, while the host still takes devices in
constexpr int64_t REOPEN_GUARD_MS = 9000;
constexpr int FLOW_BAD_PERMIT = -12826;

bool is_id(const std::string& text) {
    if (z3_eui64_parse(text)) return true;
    PR_ERR(" Error: device id of %zu characters is no EUI-64.", text.size());
    return false;
}

// --- the network

void network_create_req_handle(const Z3_FORM_S& form) {
    PR_DEBUG("---------create zigbee network---param print start-------");
    PR_DEBUG("centralizedNetwork = %d.", form.centralizedNetwork);
    PR_DEBUG("panId = 0x%x.", form.panId);
    PR_DEBUG("radioTxPower = %d.", form.radioTxPower);
    PR_DEBUG("channel = 0x%x.", form.channel);
    PR_DEBUG("isAuto = %s.", form.isAuto ? "true" : "false");
    PR_DEBUG("cca_grade = %d.", form.cca_grade);
    PR_DEBUG("---------create zigbee network----param print stop-------");
    host_form_request(form);
}

void network_info_req_handle() {
    const TAL_ZG_NWK_INFO_S info = host_network_info();
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::network_info, info));
    const HOST_PATHS_S paths = rori_gw_host_path_get();
    PR_DEBUG("backup_dir: %s", paths.backup_dir.c_str());
    if (info.nodeId != 0) {
        PR_ERR("Error:Network info save error, nodeid:0x%x.", info.nodeId);
    } else if (uni_fs_is_exist(paths.net_valid_flag)) {
        PR_DEBUG("Network info has saved.");
    } else {
        PR_DEBUG("Will save network info.");
        (void)tal_zigbee_host_save_ncp_info(0, false);
    }
}

void network_expan_info_req_handle() {
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::replacement_info, host_network_info()));
}

void network_info_debug_req_handle() {
    const TAL_ZG_NWK_INFO_S info = host_network_info();
    TAL_ZG_NWK_INFO_S keyless = info;  // any program may hold the debug port
    keyless.nwk_key = {};
    (void)rori_msg_send_dbg(host_msg(FROM_HOST_E::debug_network_info, keyless));
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::debug_network_info, info));
}

void set_radio_channel(uint8_t channel) {
    (void)tal_zigbee_host_set_channel(0, channel);
    host_backup_look();
}

void get_radio_channel_req() {
    uint8_t channel = 0;
    (void)tal_zigbee_host_get_channel(0, channel);
    if (channel < 11 || channel > 26)
        PR_ERR(" Error: Invalid Channel: %d. ", channel);
    else if (rori_msg_send_now(host_msg(FROM_HOST_E::channel, channel)) != 0)
        PR_ERR(" Error: msg send failed ");
}

void nwk_key_force_set_handle(const ZB_KEY& key) {
    zigbee_host_nwkkey_force_set(key);
}

void nwk_fc_force_set_handle(uint32_t counter) {
    zigbee_host_nwk_fc_force_set(counter);
}

void nwk_seq_force_set_handle(uint32_t sequence) {
    zigbee_host_nwkKeySeq_force_set(sequence);
}

// --- joining

void set_permit(HOST_PERMIT_E permit) {
    host_state().permit = permit;
    (void)tal_zigbee_host_set_network_status(0, permit);
}

void trace_open(int err, bool opened) {
    PR_FLOW(zb_flow::host_join_open_add, err, "[ msg:zigbee host rev add cmd . Net open %s]",
            opened ? "succ." : "Err.");
}

void close_joining(HOST_PERMIT_E permit) {
    PR_DEBUG("Host receive join disable.");
    host_state().opened_ms.reset();
    host_state().open_until_ms = 0;
    set_permit(permit);
    int status = tal_zigbee_host_disable_permit_join(0);
    status |= tal_zigbee_host_permit_join_gp(0, false);
    if (status == ZB_NETWORK_BUSY) PR_ERR("Error: Net close error.status = 0x%x.", status);
}

int open_radio(uint16_t seconds) {
    int status = tal_zigbee_host_enable_permit_join(0, seconds);
    status |= tal_zigbee_host_permit_join_gp(0, true);
    if (status == 0) host_state().opened_ms = plat_now_ms();
    return status;
}

// Each opening is a broadcast, of which a network bears only a few in 9 s.
void open_joining(uint16_t seconds) {
    PR_DEBUG("Host receive join open.");
    const auto& opened_ms = host_state().opened_ms;
    const int64_t now = plat_now_ms();
    host_state().open_until_ms = now + int64_t{seconds} * 1000;
    const bool opens = !opened_ms || now - *opened_ms >= REOPEN_GUARD_MS;
    const int status = opens ? open_radio(seconds) : 0;
    set_permit(seconds == PERMIT_LONG_S ? HOST_PERMIT_LONG : HOST_PERMIT_OPEN);
    if (status == ZB_NETWORK_BUSY) PR_ERR("Error: Net open error.status = 0x%x.", status);
    trace_open(0, status == 0);
    unsettled_search();
}

bool permit_join_req_handle(std::span<const uint8_t> payload) {
    uint16_t seconds = 0;
    if (!host_decode(payload, seconds)) {
        trace_open(FLOW_BAD_PERMIT, true);
        return false;
    }
    PR_DEBUG("Host receive open network: uTimeVal = %d.", seconds);
    if (seconds == 0)
        close_joining(HOST_PERMIT_CLOSED);
    else if (seconds == PERMIT_PAUSE)
        close_joining(host_state().permit);
    else
        open_joining(seconds);
    return true;
}

void install_code_set_handle(const Z3_INSTALL_CODE_S& install) {
    host_state().open_until_ms = 0;  // that was for all
    if (install.window_s == 0) {
        set_permit(HOST_PERMIT_CLOSED);
        (void)tal_zigbee_host_disable_permit_join(0);
    } else if (install.code_len > install.code.size()) {
        PR_ERR(" Error: install code of %u bytes.", install.code_len);
    } else {
        set_permit(HOST_PERMIT_OPEN);
        (void)tal_zigbee_host_install_code_info(0, install);
    }
}

void dev_white_list_add_handle(const Z3_WHITELIST_S& entry) {
    if (is_id(entry.id)) (void)whitelist_timeout_add(entry.id, entry.valid_s);
}

// --- devices

bool send_frame_handle(std::span<const uint8_t> payload) {
    (void)slabs_cmd_aps_handle(payload);
    return true;
}

// Because the radio was down.
std::vector<Z3_DELETE_S>& not_deleted() {
    static auto* devices = new std::vector<Z3_DELETE_S>;
    return *devices;
}

void dev_del_cmd_handle(const Z3_DELETE_S& device) {
    if (!is_id(device.id)) return;
    const int ret = tal_zigbee_host_delete_device(0, device);
    if (ret == Z3_HOST_NOT_READY) not_deleted().push_back(device);
    PR_FLOW(zb_flow::host_send_leave_rqt, ret, " [ devId:%s ]", device.id.c_str());
}

// A restart has come before the radio was up again.
std::set<EUI64> removed_but_known() {
    std::set<EUI64> devices;
    for (const TAL_ZG_DEVICE_TABLE_S& entry : zb_device_table())
        if (entry.in_use() && unsettled_is_removed(entry.eui64)) devices.insert(entry.eui64);
    return devices;
}

// Who is still in the table has not been told to leave: the home had lost it, or a power cut
// has ended the reset. If it doesn't hear that now, it is told when it speaks.
void gw_reset_factory_handle() {
    std::map<EUI64, uint16_t> nodes;
    if (!subdev_other_mode_has_devices(rori_gw_host_config_get().engr_mode))
        for (const TAL_ZG_DEVICE_TABLE_S& entry : zb_device_table())
            if (entry.in_use()) nodes[entry.eui64] = entry.node_id;
    (void)tal_zigbee_host_clear_device_table(0);
    for (const auto& [eui64, node] : nodes)
        dev_del_cmd_handle({.id = zb_eui64_text(eui64), .no_retry = true, .node_id = node});
}

void dev_update_req_handle(const Z3_ID_S& device) {
    if (!is_id(device.id)) return;
    host_state().ota_reported_ms.reset();
    (void)tal_zigbee_host_start_ota_device(0, device.id);
}

void dev_net_recover_req_handle(const Z3_ID_S& device) {
    if (is_id(device.id)) (void)tal_zigbee_host_nwk_addr_request(0, device.id);
}

void get_dev_nodeid_bebug_cmd_handle(const Z3_ID_S& device) {
    if (!is_id(device.id)) return;
    const std::string text =
        uni_format("%s --> %04x", device.id.c_str(),
                   uint16_t(tal_zigbee_host_find_node_id(0, device.id, Z3_ANY_ENDPOINT)));
    (void)rori_msg_send_dbg({uint32_t(FROM_HOST_E::debug_node_id), ByteWriter().text(text).take()});
}

void route_request_handle(const Z3_ROUTE_REQUEST_S& request) {
    if (request.retrieveFlag == Z3_ROUTE_ALL || is_id(request.id))
        get_route_table_rep_handle(request);
}

void subdev_safemode_set_handle(uint8_t mode) {
    (void)tal_zigbee_host_set_subdev_safemode(0, mode);
}

// --- the radio

void ncp_ver_req_handle() {
    Z3_NCP_VER_S version;
    if (const int ret = tal_zigbee_host_get_ncp_ver(0, version); ret != 0)
        PR_ERR("tal_zigbee_host_get_ncp_ver error %d", ret);
    if (version.ver.empty()) return;
    PR_DEBUG("rori_z3_MsgCommCheckRsp get ncp_info.ver %s", version.ver.c_str());
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::link_check, Z3_VERSION_S{version.ver}));
}

uint8_t flash_ncp() {
    return tal_zigbee_host_start_ota_ncp(0) == 1;
}

void coo_update_req_handle() {
    (void)rori_msg_send_now(host_msg(FROM_HOST_E::ncp_updated, flash_ncp()));
}

void coo_update_debug_req_handle() {
    PR_DEBUG("zigbee coo will update.");
    (void)rori_msg_send_dbg(host_msg(FROM_HOST_E::debug_ncp_updated, flash_ncp()));
}

void set_ncp_mac_handle(const Z3_ID_S& mac) {
    if (!is_id(mac.id)) return;
    host_backup_expect_mac(mac.id);
    (void)tal_zigbee_host_set_ncp_mac(0, mac.id);
}

void set_radio_power_handle(int8_t power_dbm) {
    (void)host_radio_set_power(power_dbm);
}

void set_force_radio_power_handle(int8_t power_dbm) {
    if (power_dbm == 0) {
        PR_DEBUG("host force_tx_power disable.");
    } else {
        PR_DEBUG("host force_tx_power enable. %d", power_dbm);
        if (!host_radio_set_power(power_dbm)) return;
    }
    host_state().forced_tx_power = power_dbm;
}

void plugin_counter_debug_print_req_handle() {
    (void)tal_zigbee_host_print_ncp_all_info(0);
}

// --- time. A host that is a thread shares the gateway's clock and leaves it alone.

void data_zone_handle(int32_t zone_s) {
    if (rori_gw_host_config_get().thread_mode) return;
    if (uni_set_time_zone_seconds(zone_s) != 0) PR_ERR(" Error: time zone %d.", zone_s);
}

void date_time_req_handle(const Z3_TIME_S& time) {
    PR_DEBUG("uni_time = %u.", time.uni_time);
    PR_DEBUG("local_time = %u.", time.local_time);
    PR_DEBUG("poxi_time_tmp = %u.", time.posix_time);
    host_state().utc_time = time.uni_time;
    host_state().local_time = time.local_time;
    host_state().time_told_ms = plat_now_ms();
    if (rori_gw_host_config_get().thread_mode) {
        PR_DEBUG("runing thread mode, don't to set system time");
        return;
    }
    (void)uni_time_set(time.posix_time, true);
    data_zone_handle(time.zone_s);
}

// --- the table. A handler's argument says what payload it needs.

bool call(void (*handler)(), std::span<const uint8_t>) {
    handler();
    return true;
}

template <class ARGUMENT>
bool call(void (*handler)(ARGUMENT), std::span<const uint8_t> bytes) {
    std::remove_cvref_t<ARGUMENT> payload{};
    if (!host_decode(bytes, payload)) return false;
    handler(payload);
    return true;
}

template <auto HANDLER>
bool with(std::span<const uint8_t> payload) {
    return call(HANDLER, payload);
}

void gw_country_code_set_handle() {}

using enum TO_HOST_E;
constexpr HOST_COMMAND_S COMMANDS[] = {
    {form_network, nullptr, with<network_create_req_handle>},
    {permit_join, nullptr, permit_join_req_handle},
    {network_info, "host network_info_req_handle", with<network_info_req_handle>},
    {delete_device, "host dev_del_cmd_handle", with<dev_del_cmd_handle>},
    {send_frame, nullptr, send_frame_handle},
    {link_check, nullptr, with<ncp_ver_req_handle>},
    {TO_HOST_E::time, "host date_time_req_handle", with<date_time_req_handle>},
    {update_ncp, "host zigbee coo will update.", with<coo_update_req_handle>},
    {update_device, "host dev_update_req_handle.", with<dev_update_req_handle>},
    {radio_test, "host dev_rf_test_req_handle.", with<host_radio_test>},
    {find_address, "host dev_net_recover_req_handle.", with<dev_net_recover_req_handle>},
    {factory_reset, "host gw_reset_factory_handle.", with<gw_reset_factory_handle>},
    {country_code, "host gw_country_code_set_handle.", with<gw_country_code_set_handle>},
    {time_zone, "host data_zone_handle.", with<data_zone_handle>},
    {fault_replace, "host fault_replace_handle.", with<rori_gw_host_recovery_start>},
    {set_ncp_mac, "host set_ncp_mac_handle.", with<set_ncp_mac_handle>},
    {whitelist, "host dev_white_list_add_handle.", with<dev_white_list_add_handle>},
    {replacement_info, "host network_expan_info_req_handle.", with<network_expan_info_req_handle>},
    {mac_writable, "host coo_support_mac_write_notify_handle.",
     with<host_recovery_allow_mac_write>},
    {recover_mac, "host coo_mac_recovery_handle.", with<host_recovery_of_mac>},
    {debug_network_info, "host network_info_debug_req_handle.",
     with<network_info_debug_req_handle>},
    {debug_update_ncp, "host coo_update_debug_req_handle.", with<coo_update_debug_req_handle>},
    {print_counters, "host plugin_counter_debug_print_req_handle.",
     with<plugin_counter_debug_print_req_handle>},
    {debug_node_id, "host get_dev_nodeid_bebug_cmd_handle.", with<get_dev_nodeid_bebug_cmd_handle>},
    {route, "host get_route_table_rep_handle.", with<route_request_handle>},
    {node_list, "host get_route_table_eui64_info_rep_handle.",
     with<get_route_table_eui64_info_rep_handle>},
    {tx_power, "host set_radio_power_handle.", with<set_radio_power_handle>},
    {force_tx_power, "host set_force_radio_power_handle.", with<set_force_radio_power_handle>},
    {install_code, "host install_code_set_handle.", with<install_code_set_handle>},
    {left_over, nullptr, with<unsettled_left_over>},
    {scan, "host network_scan_req.", with<rori_host_network_scan_start>},
    {set_channel, "host set_radio_channel.", with<set_radio_channel>},
    {get_channel, "host get_radio_channel_req.", with<get_radio_channel_req>},
    {cca, "host set_ncp_cca.", with<rori_gw_host_set_cca>},
    {safe_mode, nullptr, with<subdev_safemode_set_handle>},
    {force_key, nullptr, with<nwk_key_force_set_handle>},
    {force_frame_counter, nullptr, with<nwk_fc_force_set_handle>},
    {force_key_sequence, nullptr, with<nwk_seq_force_set_handle>},
    {force_apply, nullptr, with<host_recovery_apply_forced>},
};

}  // namespace

void host_radio_is_up() {
    if (host_recovery_running()) return;  // it goes down once more, and no device hears it yet
    const int64_t left_ms = host_state().open_until_ms - plat_now_ms();
    if (left_ms > 0) {
        (void)open_radio(uint16_t((left_ms + 999) / 1000));  // the user tries again
        host_state().opened_ms.reset();                      // and that must reach the radio
    }
    for (const Z3_DELETE_S& device : std::exchange(not_deleted(), {})) dev_del_cmd_handle(device);
    for (const EUI64& eui64 : removed_but_known()) dev_del_cmd_handle({.id = zb_eui64_text(eui64)});
}

std::span<const HOST_COMMAND_S> rori_host_msg_handler_table() {
    return COMMANDS;
}

void host_command_dispatch(const TY_Z3_MSG_S& msg) {
    const auto table = rori_host_msg_handler_table();
    const auto command = std::ranges::find(table, TO_HOST_E(msg.type), &HOST_COMMAND_S::type);
    if (command == table.end()) {
        PR_ERR("host not support this cmd[0x%04X]", msg.type);
        return;
    }
    if (command->log_text) PR_DEBUG("%s", command->log_text);
    if (!command->run(msg.payload))
        PR_ERR(" Error: recv msg len[%zu] error. type:0x%04X", sizeof msg.type + msg.payload.size(),
               msg.type);
}
