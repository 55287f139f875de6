// The kit's framework: its hooks, its start, and sending and receiving.
//
// A received message goes to `incoming_message`, and then
// - on endpoint 0 to `pre_zdo` and, unless that consumes it, to zdo.h;
// - else to `pre_command`, whatever its cluster and endpoint; its sender is
//   tracked; a global command is served here, an OTA command goes to
//   `ota_command` and any other to `cluster_command`. A unicast that has no
//   other answer then gets its default response.
#pragma once

#include <functional>
#include <vector>

#include "platform/zigbee/events.h"
#include "platform/zigbee/network_state.h"
#include "platform/zigbee/zigbee_types.h"

enum class ZB_TABLE_E { devices, zones };

// Whoever stands above the kit fills in his own, before the start. An empty
// hook gives 0 or false. Hooks may call the kit.
struct ZB_KIT_HOOKS_S {
    // The link. Results are those of ezsp.h.
    std::function<int(ZB_BYTES frame)> send_command;
    // The next frame, of any kind. While a response is `awaited` it waits for
    // one; else it gives EZSP_NO_RX_DATA at once.
    std::function<int(std::vector<uint8_t>& frame, bool awaited)> response_received;
    std::function<void(int status)> error;
    std::function<bool()> reset_pending;

    // Receiving.
    std::function<void(const ZB_MESSAGE_S&)> incoming_message;
    std::function<bool(const ZB_MESSAGE_S&)> pre_zdo;  // true: consumed
    std::function<void(const ZB_COMMAND_S&)> pre_command;
    std::function<void(const ZB_COMMAND_S&)> read_attributes_response;
    std::function<void(const ZB_COMMAND_S&)> configure_reporting_response;  // never empty
    std::function<uint8_t(ZB_COMMAND_S&)> cluster_command;                  // a ZCL status
    std::function<bool(ZB_COMMAND_S&)> ota_command;                         // true: handled
    std::function<void(ZB_COMMAND_S&)> gp_pairing;  // one that our own sink has sent
    std::function<void(const ZB_GPD_ADDRESS_S&, uint32_t counter)> gp_heard;  // a paired device
    std::function<void(ZB_BYTES payload)> custom_frame;
    std::function<void(uint8_t lqi, int8_t rssi, ZB_BYTES packet)> mfglib_rx;

    // Sending. `send_done` is told first, and calls `message_sent`.
    std::function<void(const ZB_SENT_S&)> send_done;
    std::function<void(const ZB_SENT_S&)> message_sent;
    std::function<void(const EUI64&, uint16_t node)> address_response;  // to emberAfFindNodeId
    // The EUI-64 is zero for a node that the device table does not hold.
    std::function<void(const EUI64&, uint16_t node, uint8_t flags)> leave_sent;

    // The network and its devices.
    std::function<void(EmberStatus)> network_down;  // at every stack status, before the next
    std::function<void(EmberStatus)> stack_status;
    std::function<void(const ZB_JOIN_S&)> trust_center_join;
    std::function<void(const EUI64&, uint8_t status)> key_establishment;
    std::function<void(uint16_t node, uint8_t state)> node_state;
    std::function<void(ZB_TABLE_E)> table_changed;

    // Of zb_network_scan. It always ends in `scan_done`, also when a reset cuts it off.
    std::function<void(const ZB_SCAN_RESULT_S&)> scan_result;
    std::function<void(EmberStatus)> scan_done;
    // For a network of the kit's choice. With 0 or 0xFFFF the PAN id is random.
    std::function<uint16_t()> pan_id;
    std::function<int8_t()> radio_power;

    // The local clusters. Times are asked once a second: seconds since 2000, 0 for none.
    std::function<void(uint16_t seconds)> identify;
    std::function<uint32_t()> utc_time;
    std::function<uint32_t()> local_time;

    // The OTA server.
    std::function<void(const ZB_OTA_ID_S&, uint32_t offset, uint8_t max_size)> ota_block_request;
    std::function<void(uint16_t node, uint32_t offset)> ota_block_sent;
    std::function<void(uint16_t node, const ZB_OTA_ID_S&, uint8_t status)> ota_end;
};
ZB_KIT_HOOKS_S& zb_hooks();

// Calls a hook or a slot unless it is empty; then the result is 0 or false.
template <class R, class... PARAMETERS, class... ARGUMENTS>
R zb_call(const std::function<R(PARAMETERS...)>& hook, ARGUMENTS&&... arguments) {
    return hook ? hook(std::forward<ARGUMENTS>(arguments)...) : R();
}

// The kit's share of the start of a co-processor that is reset and configured:
// endpoints, policies, the stored network. Routes, scans and an open window are
// forgotten. To have no network is no failure; one that does not start is.
EmberStatus zb_framework_start();

// --- Sending. The profile is that of the source endpoint, and `aps.sequence` is
// written back. A success means that `send_done` will follow.

constexpr size_t ZB_MESSAGE_MAX = 82;  // above: ZB_MESSAGE_TOO_LONG

EmberStatus emberAfSendUnicast(uint16_t node, ZB_APS_S& aps, ZB_BYTES message);  // by its route
EmberStatus emberAfSendMulticast(uint16_t group, ZB_APS_S& aps, ZB_BYTES message);
EmberStatus emberAfSendBroadcast(uint16_t address, ZB_APS_S& aps, ZB_BYTES message);

// --- For ezsp_callbacks.cpp: the callbacks that end here.

void zb_on_message(const ZB_MESSAGE_S& message);
void zb_on_sent(const ZB_SENT_S& sent);
void zb_on_stack_status(EmberStatus status);
