/*
 * Sits between the application's hooks and the co-processor: it starts the stack, sends messages,
 * and takes in what the callbacks bring. An incoming message for endpoint 0 goes to the ZDO;
 * others are parsed as ZCL and served, global commands by serve_global and those of a cluster by
 * hooks. Sends fill in the profile and check the length, and a unicast first sets the source route
 * if one is known. Failed unicasts and a network that comes up lead to a request for new routes.
 */
#include "platform/zigbee/framework.h"

#include <algorithm>
#include <optional>

#include "platform/zigbee/device_table.h"
#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/joining.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/network_creator.h"
#include "platform/zigbee/source_routes.h"
#include "platform/zigbee/zcl.h"
#include "platform/zigbee/zdo.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"

namespace {

constexpr uint8_t NONMEMBER_RADIUS = 7;
constexpr size_t RELAYS_MAX = 9;
constexpr int64_t ROUTES_MS = 60'000;  // between two requests, each of which floods the network

struct POLICY_S {
    uint8_t id, decision;
};
constexpr POLICY_S POLICIES[] = {
    {0x00, 0x01},  // a device joins with a key that we know
    {0x05, 0x51},  // requests for a link key are answered
    {0x06, 0x60},  // no application keys
};

// False for a message that is too long. Endpoint 0 has profile 0.
bool prepare(ZB_APS_S& aps, ZB_BYTES message) {
    const auto endpoints = zb_endpoints();
    const auto own = std::ranges::find(endpoints, aps.source_endpoint, &ZB_ENDPOINT_S::number);
    // Overrides the profile that the caller put in; for an endpoint that is not in the list the
    // caller's stays.
    if (own != endpoints.end()) aps.profile = own->profile;
    return message.size() <= ZB_MESSAGE_MAX;
}

uint8_t serve_global(ZB_COMMAND_S& command) {
    switch (command.id) {
        case ZB_ZCL_READ:
            return zb_read_attributes(command);
        case ZB_ZCL_WRITE:
            return zb_write_attributes(command);
        case ZB_ZCL_READ_RESPONSE:
            zb_call(zb_hooks().read_attributes_response, command);
            return ZB_ZCL_SUCCESS;
        case ZB_ZCL_CONFIGURE_REPORTING_RESPONSE:
            // Keeps the hook from being called without a first byte to read.
            if (command.payload.empty()) return ZB_ZCL_MALFORMED;
            zb_call(zb_hooks().configure_reporting_response, command);
            return ZB_ZCL_SUCCESS;
        case ZB_ZCL_WRITE_RESPONSE:
        case ZB_ZCL_REPORT:
        case ZB_ZCL_DEFAULT_RESPONSE:
            return ZB_ZCL_SUCCESS;
    }
    return ZB_ZCL_UNSUPPORTED_GLOBAL_COMMAND;
}

// The result of the work becomes the status of the default response. The OTA hook instead tells
// whether it took the command; if it did, no default response is given from here.
void serve(ZB_COMMAND_S& command) {
    if (!command.cluster_specific) {
        zb_zcl_default_response(command, serve_global(command));
    } else if (command.aps.cluster != ZB_CLUSTER_OTA) {
        zb_zcl_default_response(command, zb_call(zb_hooks().cluster_command, command));
    } else if (!zb_call(zb_hooks().ota_command, command)) {
        zb_zcl_default_response(command, ZB_ZCL_UNSUPPORTED_COMMAND);
    }
}

// A relay on the way may be gone, and only a new route record tells another way. After
// this request each device sends one with its next message.
void renew_routes() {
    static std::optional<int64_t> renewed_ms;
    const int64_t now_ms = plat_now_ms();
    // An empty renewed_ms lets the first call through. After a request at 100000 ms, a call at
    // 159999 is dropped and one at 160000 sends again.
    if (renewed_ms && now_ms - *renewed_ms < ROUTES_MS) return;
    renewed_ms = now_ms;
    (void)ezspSendManyToOneRouteRequest(ZB_HIGH_RAM_CONCENTRATOR, ZB_RADIUS);  // or a minute later
}

}  // namespace

ZB_KIT_HOOKS_S& zb_hooks() {
    // Made at first use and never deleted, so the hooks can be reached from static initializers
    // and until the program ends.
    static auto* hooks = new ZB_KIT_HOOKS_S;
    return *hooks;
}

EmberStatus zb_framework_start() {
    for (const ZB_ENDPOINT_S& own : zb_endpoints()) {
        const EmberStatus status =
            ezspAddEndpoint(own.number, own.profile, own.device, own.servers, own.clients);
        if (status != ZB_OK) PR_ERR("endpoint %u is refused: 0x%02x", own.number, status);
    }
    for (const POLICY_S& policy : POLICIES) {
        const EmberStatus status = ezspSetPolicy(policy.id, policy.decision);
        if (status != ZB_OK) PR_ERR("policy 0x%02x is refused: 0x%02x", policy.id, status);
    }
    const EmberStatus status = ezspNetworkInit();
    // ZB_NOT_JOINED is no failure: a co-processor without a network starts as well, and can form
    // one later.
    if (status != ZB_OK && status != ZB_NOT_JOINED) return status;

    // ezspNetworkInit leaves zb_network() alone, so it is renewed here, before the last line asks
    // for the state. Routes, joins and scans remembered from before the start no longer count.
    zb_network_renew();
    zb_source_routes_clear();
    zb_joining_forget();
    zb_scans_forget();
    return emberAfNetworkState() == ZB_STATE_UNKNOWN ? ZB_FAILED : ZB_OK;
}

EmberStatus emberAfSendUnicast(uint16_t node, ZB_APS_S& aps, ZB_BYTES message) {
    if (!prepare(aps, message)) return ZB_MESSAGE_TOO_LONG;
    if (node == ZB_LOST_NODE) return ZB_DELIVERY_FAILED;
    const std::vector<uint16_t> relays = zb_source_route(node);
    // With ten relays or more the route is not set, and the message goes out without it.
    if (!relays.empty() && relays.size() <= RELAYS_MAX)
        (void)ezspSetSourceRoute(node, relays);  // without it the network looks for a way
    return ezspSendUnicast(node, aps, message);
}

EmberStatus emberAfSendMulticast(uint16_t group, ZB_APS_S& aps, ZB_BYTES message) {
    if (!prepare(aps, message)) return ZB_MESSAGE_TOO_LONG;
    aps.group = group;
    return ezspSendMulticast(aps, ZB_RADIUS, NONMEMBER_RADIUS, message);
}

EmberStatus emberAfSendBroadcast(uint16_t address, ZB_APS_S& aps, ZB_BYTES message) {
    if (!prepare(aps, message)) return ZB_MESSAGE_TOO_LONG;
    return ezspSendBroadcast(address, aps, ZB_RADIUS, message);
}

void zb_on_message(const ZB_MESSAGE_S& message) {
    zb_call(zb_hooks().incoming_message, message);
    if (message.aps.destination_endpoint == 0) {
        if (!zb_call(zb_hooks().pre_zdo, message)) zb_zdo_on_message(message);
        return;
    }
    auto command = zb_zcl_parse(message);
    if (!command) {
        PR_WARN("node 0x%04x, cluster 0x%04x: no ZCL header in %zu bytes", message.sender,
                message.aps.cluster, message.bytes.size());
        return;
    }
    zb_call(zb_hooks().pre_command, *command);
    zb_device_heard(message.sender);
    serve(*command);
}

void zb_on_sent(const ZB_SENT_S& sent) {
    // A failure with no source route on record does not ask for new ones, as no stored relay can
    // be the cause.
    if (sent.cast == ZB_CAST_E::unicast && sent.status == ZB_DELIVERY_FAILED &&
        !zb_source_route(sent.destination).empty())
        renew_routes();
    zb_call(zb_hooks().send_done, sent);
}

void zb_on_stack_status(EmberStatus status) {
    // Has to come first: the test below depends on the renewed state.
    zb_network_renew();
    if (emberAfNetworkState() == ZB_NO_NETWORK) {
        zb_source_routes_clear();
        zb_joining_forget();
    }
    zb_call(zb_hooks().network_down, status);
    zb_call(zb_hooks().stack_status, status);
    // Goes past renew_routes, so the minute between requests neither holds this one back nor
    // starts with it.
    if (status == ZB_NETWORK_UP)  // if it fails, each device looks for its own route
        (void)ezspSendManyToOneRouteRequest(ZB_HIGH_RAM_CONCENTRATOR, ZB_RADIUS);
}
