/*
 * Answers cluster commands, admits firmware requests, records test packets, watches failed sends
 * and opens the network for joining. A cluster command first has to pass has_cluster; then the
 * table for its direction, CLIENTS or SERVERS, picks the function that gives the ZCL status.
 * Failed sends gather in a time window, and too many of them request a reset of the co-processor.
 * The state kept here is the list of those failures and the safe mode key, which must be set
 * before the network is opened in safe mode.
 */
#include "tal_zigbee_host_slabs/ncp/handlers.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "platform/zigbee/diagnostics.h"
#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/green_power.h"
#include "platform/zigbee/joining.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/ota_server.h"
#include "platform/zigbee/zcl.h"
#include "runtime/hex_text.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/gp_pairing.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"

namespace {

constexpr uint16_t MAKER_CLUSTERS_FROM = 0xFC00;
constexpr uint8_t MAKER_COMMAND = 0xF4;

constexpr size_t FAILURES_MAX = 3;
constexpr int64_t FAILURE_WINDOW_MS = 60'000;

// Two bytes more than the pattern; these two are not compared.
constexpr size_t TEST_PACKET_SIZE = 14;
constexpr uint8_t TEST_PATTERN[] = {0x55, 0xAA, '0', '1', '2', '3', '4', '5', '6', '7', '8', '9'};

struct STATE_S {
    std::optional<ZB_KEY> safe_mode_key;
    std::vector<int64_t> failures_ms;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

uint8_t not_handled(const ZB_COMMAND_S& command) {
    return command.maker ? ZB_ZCL_UNSUPPORTED_MAKER_COMMAND : ZB_ZCL_UNSUPPORTED_CLUSTER;
}

// The device layer has had it already; all that is left is the receipt.
uint8_t accept(ZB_COMMAND_S&) {
    return ZB_ZCL_SUCCESS;
}

uint8_t offer_special(ZB_COMMAND_S& command) {
    PR_DEBUG("Enter special cluster:0x%04x && commandid:0x%02x process!", command.aps.cluster,
             command.id);
    // The callback gives no verdict that is used here, so the command counts as not handled even
    // when the callback has had it.
    if (!command.maker) zb_call(host_report_cbs().special_cluster, command);
    return not_handled(command);
}

// A maker's command is not the standard's of the same id.
template <uint8_t (*HANDLER)(ZB_COMMAND_S&)>
uint8_t standard(ZB_COMMAND_S& command) {
    return command.maker ? uint8_t{ZB_ZCL_UNSUPPORTED_COMMAND} : HANDLER(command);
}

struct HANDLER_S {
    uint16_t cluster;
    uint8_t (*run)(ZB_COMMAND_S& command);
};

// The other clusters of our endpoints know no command.
constexpr HANDLER_S CLIENTS[] = {
    {ZB_CLUSTER_IDENTIFY, standard<accept>},
    {0x0004, accept},  // Groups
    {0x0005, accept},  // Scenes
    {0x0020, standard<zb_poll_control_client>},
    {ZB_CLUSTER_GREEN_POWER, standard<gpClusterCommandParse>},
    {ZB_CLUSTER_IAS_ZONE, standard<zb_ias_zone_client>},
    {0xEB00, offer_special},
    {0xED00, accept},
    {0xEF00, accept},
};
// A maker's command doesn't get this far, as has_cluster refuses it for the server side, so no row
// needs `standard`.
constexpr HANDLER_S SERVERS[] = {
    {ZB_CLUSTER_BASIC, accept},
    {ZB_CLUSTER_IDENTIFY, zb_identify_server},
    {0x0006, accept},  // On/Off
    {0x0008, accept},  // Level
    {ZB_CLUSTER_GREEN_POWER, zb_gp_server},
    {0x0300, accept},  // Colour
};

// The gateway is their client only to bind them: Power, Window Covering, Warning Device.
constexpr uint16_t CLIENTS_IN_NAME[] = {0x0001, 0x0102, 0x0502};

// None of our clusters is registered under a maker's code.
bool has_cluster(const ZB_COMMAND_S& command) {
    if (!zb_endpoint_of(command)) return false;
    // The server side isn't looked up here. A cluster without a row in SERVERS passes and ends as
    // an unsupported command, not as an unsupported cluster.
    if (!command.to_client) return !command.maker;
    if (command.aps.cluster >= MAKER_CLUSTERS_FROM)
        return !command.maker && command.id != MAKER_COMMAND;
    // Below 0xFC00 a maker's command to the client side passes too, and the row in CLIENTS decides
    // about it.
    return std::ranges::count(CLIENTS_IN_NAME, command.aps.cluster) == 0;
}

void log_opening() {
    PR_DEBUG("openNetworkEventControl.status = %d.", zb_network_opening());
}

// A key lives for the time that is set when it is added.
EmberStatus add_joining_key(uint16_t seconds) {
    const std::optional<ZB_KEY> key =
        z3_slabs_GetSubdevSafemode() == 1 ? state().safe_mode_key : ZB_WELL_KNOWN_KEY;
    // In safe mode a missing key is not replaced by the well-known one: the failure keeps the
    // network from being opened.
    if (!key) {
        PR_ERR("safe mode needs the setting safe_mode_key");
        return ZB_FAILED;
    }
    const EmberStatus status =
        ezspSetConfigurationValue(EZSP_CONFIG_TRANSIENT_KEY_TIMEOUT_S, seconds);
    // A node that isn't the coordinator adds no key, and reports how the setting went.
    if (status != ZB_OK || emberAfGetNodeId() != ZB_COORDINATOR) return status;
    return ezspAddTransientLinkKey(ZB_EUI64_ANY, *key);
}

// A device that is away says nothing about the radio.
void count_failure(EmberStatus status) {
    if (status == ZB_DELIVERY_FAILED || status == ZB_SLEEPER_AWAY) return;
    std::vector<int64_t>& failures_ms = state().failures_ms;
    const int64_t now_ms = plat_now_ms();
    // Failures at 0, 10, 20 and 30 s make four, and the reset is requested. With the fourth at 61
    // s the first is 61000 ms old and goes, which leaves three.
    std::erase_if(failures_ms, [&](int64_t at_ms) { return now_ms - at_ms > FAILURE_WINDOW_MS; });
    failures_ms.push_back(now_ms);
    if (failures_ms.size() <= FAILURES_MAX) return;
    // Emptied so that the next request takes four new failures.
    failures_ms.clear();
    ncpResetRequest();
}

}  // namespace

uint8_t clusterSpecificCommandDispatch(ZB_COMMAND_S& command) {
    if (!has_cluster(command)) return not_handled(command);
    for (const HANDLER_S& handler :
         command.to_client ? std::span<const HANDLER_S>(CLIENTS) : SERVERS)
        if (handler.cluster == command.aps.cluster) return handler.run(command);
    return ZB_ZCL_UNSUPPORTED_COMMAND;
}

bool commandParse(ZB_COMMAND_S& command) {
    // Only the node that the OTA server has as its client is served. Requests of others are logged
    // and answered with true, and the server doesn't see them.
    if (command.sender == zb_ota_client()) return zb_ota_server(command);
    PR_DEBUG("[%s:%d].Waring:cur nodeid:%04x, request nodeid:%04x.\n", __func__, __LINE__,
             zb_ota_client(), command.sender);
    return true;
}

void mfglibTestRxCallback(uint8_t lqi, int8_t rssi, ZB_BYTES packet) {
    // The size is tested first, so that taking the first 12 bytes stays inside the packet.
    if (packet.size() != TEST_PACKET_SIZE ||
        !std::ranges::equal(packet.first(std::size(TEST_PATTERN)), TEST_PATTERN))
        return;
    ZB_TEST_RECEIVED_S& received = zb_test_received();
    ++received.count;
    PR_DEBUG("plugin test reacve data num: %u.", received.count);
    // Tested before it grows: only the packet that finds the total at 0 leaves its signal values
    // and bytes.
    if (received.total++ > 0) return;
    received.first_lqi = lqi;
    received.first_rssi = rssi;
    received.first_packet.assign(packet.begin(), packet.end());
}

void tal_zg_msg_sent_handler(const ZB_SENT_S& sent) {
    if (sent.status != ZB_OK) {
        count_failure(sent.status);
        // The number is read after count_failure, so the failure that requests a reset is logged
        // with 0.
        PR_WARN("%stx %x, Nodeid:0x%04x, clusterId:0x%04x, num:%d.", "ERROR: ", sent.status,
                sent.destination, sent.aps.cluster, int(state().failures_ms.size()));
        // Only a unicast has a single device to blame. The report may translate the node first, if
        // it has a function for that.
        if (sent.cast == ZB_CAST_E::unicast) {
            const RORI_HOST_REPORT_CBS_S& report = host_report_cbs();
            const uint16_t node = sent.destination;
            zb_call(report.send_fail_power,
                    report.send_fail_node ? report.send_fail_node(node) : node);
        }
    }
    // The hook hears of every send, failed or not.
    zb_call(zb_hooks().message_sent, sent);
}

EmberStatus networkCreatorSecurityOpen(uint16_t seconds) {
    log_opening();
    if (emberAfNetworkState() != ZB_JOINED) {
        PR_ERR("emberAfNetworkState() = %d.\n", emberAfNetworkState());
        return ZB_FAILED;
    }
    // Older devices rejoin with the well-known key. A refusal keeps no new one out.
    (void)ezspSetConfigurationValue(EZSP_CONFIG_TC_REJOINS_USING_WELL_KNOWN_KEY_TIMEOUT_S, 0);
    (void)ezspSetPolicy(EZSP_TC_REJOINS_USING_WELL_KNOWN_KEY_POLICY, 1);
    // The key comes before the opening, so that no device is let in while the radio has nothing to
    // admit it with.
    const EmberStatus status = add_joining_key(seconds);
    if (status == ZB_OK) zb_network_open(seconds);
    log_opening();
    return status;
}

int host_safe_mode_key_set(std::string_view digits) {
    std::optional<ZB_KEY>& key = state().safe_mode_key;
    key.reset();
    // Both tests come before the conversion, so the reader below has exactly the bytes of one key.
    if (digits.size() != 2 * sizeof(ZB_KEY) || !is_hex_text(digits)) return OPRT_INVALID_PARM;
    key = ByteReader(uni_ascs_to_hex(digits)).array<sizeof(ZB_KEY)>();
    return 0;
}

void nwkKeyUpdatePeriodicInit() {
    PR_DEBUG("rori zigbee_host not start update NWK Key");
}
