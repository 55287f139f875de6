/*
 * Carries out requests to form, leave, open, query and tune the network and its radio, with a log
 * line around many of the calls. Operations that depend on a running radio ask `z3_slabs_ready`
 * first and return a fixed code if it refuses; others go straight to the radio or the kit. Nothing
 * is remembered here: the keep-table flag, the serial settings and the key history belong to other
 * modules. Where an operation reads a value back after setting it, look at which of the two
 * results it returns.
 */
#include "tal_zigbee_host_slabs/ops/network.h"

#include "platform/zigbee/green_power.h"
#include "platform/zigbee/install_code.h"
#include "platform/zigbee/joining.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/network_creator.h"
#include "platform/zigbee/ota_file.h"
#include "runtime/bytes.h"
#include "tal_zigbee_host_slabs/files/host_storage.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/handlers.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"
#include "tal_zigbee_host_slabs/ncp/ncp_update.h"
#include "tal_zigbee_host_slabs/ncp/serial_options.h"
#include "tal_zigbee_host_slabs/ops/custom_frame.h"

namespace {

// What the last network has left in the radio. If it stays, it only takes up room.
void clear_radio_tables() {
    (void)ezspGpSinkTableClearAll();
    (void)ezspClearBindingTable();
}

// Both callers take an empty result as nothing to show, not as a failure of their own.
std::optional<ZB_RADIO_S> read_radio() {
    ZB_RADIO_S radio;
    if (ezspGetRadioParameters(Z3_RADIO_INTERFACE, radio) == ZB_OK) return radio;
    PR_WARN("Get Tx radio power error.");  // also before the first network is formed
    return std::nullopt;
}

void log_network(const TAL_ZG_NWK_INFO_S& info) {
    PR_DEBUG("nodeEuiStr = %s.", info.nodeEuiStr.c_str());
    PR_DEBUG("nodeId = 0x%04x.", info.nodeId);
    PR_DEBUG("panId = 0x%04x.", info.panId);
    PR_DEBUG("channel = 0x%02x.", info.channel);
    PR_DEBUG("ver = %s.", info.ver.c_str());
    PR_DEBUG("netStatus = 0x%02x.", info.netStatus);
    PR_DEBUG("extendedPanId: %s", info.extendedPanId.c_str());
    PR_DEBUG("manufacturer_code: 0x%04x", info.manufacturer_code);
    // Stars stand in for `info.nwk_key`, so the key itself doesn't reach the log.
    PR_DEBUG("nwk_key: ***");
}

// One attribute of our own endpoints and its start value. `size` has to match the width of `type`:
// in the table below, 0x21 takes two bytes and the other types take one.
struct LOCAL_ATTRIBUTE_S {
    const char* name;
    uint8_t endpoint;
    uint16_t cluster;
    uint16_t id;
    uint8_t type;
    uint16_t value;
    size_t size;
};

constexpr LOCAL_ATTRIBUTE_S LOCAL_ATTRIBUTES[] = {
    {"zcl ver", ZB_HOME_ENDPOINT, ZB_CLUSTER_BASIC, 0x0000, 0x20, 3, 1},
    {"power source", ZB_HOME_ENDPOINT, ZB_CLUSTER_BASIC, 0x0007, 0x30, 4, 1},  // direct current
    // Pairing ends with its window, or on our command.
    {"gpsCommissioningExitMode", ZB_GP_ENDPOINT, ZB_CLUSTER_GREEN_POWER, 0x0003, 0x18, 0x05, 1},
    {"gpsCommissioningWindow", ZB_GP_ENDPOINT, ZB_CLUSTER_GREEN_POWER, 0x0004, 0x21, 170, 2},
};

// An id may stand in both lists, as 0x0006 does: the server and the client side of a cluster each
// get a write of their own.
constexpr uint16_t REVISED_SERVERS[] = {0x0000, 0x0003, 0x0006, 0x0008, 0x000A};
constexpr uint16_t REVISED_CLIENTS[] = {0x0000, 0x0003, 0x0006, 0x0008, 0x0001, 0x0004, 0x0005,
                                        0x0102, 0x0300, 0x0402, 0x0405, 0x0406, 0x0500, 0x0502};

void write_revisions(std::span<const uint16_t> clusters, ZB_SIDE_E side, const char* side_name) {
    constexpr uint8_t REVISION[] = {0x00, 0x01};
    // A refused write is logged and the loop goes on, so one cluster doesn't keep the others from
    // theirs.
    for (const uint16_t cluster : clusters) {
        if (zb_attribute_write(ZB_HOME_ENDPOINT, cluster, side, 0xFFFD, 0x21, REVISION) != 0)
            PR_ERR("ERR: writing %s cluster revision, clusterid: 0x%04x", side_name, cluster);
        else
            PR_DEBUG("SUCCESS: writing %s cluster revision, clusterid: 0x%04x", side_name, cluster);
    }
}

}  // namespace

bool z3_slabs_ready() {
    if (!host_ncp_ready()) PR_ERR("Host is error.");
    return host_ncp_ready();
}

int z3_slabs_LeaveNetwork(bool keep_device_table) {
    if (!z3_slabs_ready()) return Z3_HOST_NOT_READY;
    // Set before the leave is requested, so that it is in place when the network goes down.
    host_keep_table_set(keep_device_table);
    return ezspLeaveNetwork();
}

int z3_slabs_GetNetworkStatus() {
    return z3_slabs_ready() ? ezspNetworkState() : Z3_HOST_NOT_READY;
}

int z3_slabs_CreateNetwork(bool centralized, uint16_t pan_id, int8_t power_dbm, uint8_t channel) {
    if (!z3_slabs_ready()) return Z3_HOST_NOT_READY;
    // Comes after the ready check, since it talks to the radio, and before the forming, so that
    // the new network starts with empty tables. A failed clearing doesn't stop the forming.
    clear_radio_tables();
    return emberAfPluginNetworkCreatorNetworkForm(centralized, pan_id, power_dbm, channel);
}

int z3_slabs_AutoCreateNetwork() {
    if (!z3_slabs_ready()) return Z3_HOST_NOT_READY;
    clear_radio_tables();
    // `true` asks for a centralized network, like the first argument of `z3_slabs_CreateNetwork`.
    // No PAN id, power or channel is given, so their choice is left to the kit.
    return emberAfPluginNetworkCreatorStart(true);
}

int z3_slabs_EnablePermitJoin(uint16_t seconds) {
    return z3_slabs_ready() ? networkCreatorSecurityOpen(seconds) : Z3_HOST_NOT_READY;
}

int z3_slabs_DisablePermitJoin() {
    // Zero seconds closes the network, and `true` broadcasts this, so that routers stop letting
    // devices in as well.
    return z3_slabs_ready() ? emberAfPermitJoin(0, true) : Z3_HOST_NOT_READY;
}

int z3_slabs_PermitJoinGp(bool on) {
    return zb_gp_commissioning_mode(on ? ZB_GP_MODE_ENTER : ZB_GP_MODE_LEAVE);
}

int z3_slabs_InstallInfo(const Z3_INSTALL_CODE_S& install) {
    const std::string id = zb_eui64_text(install.eui64);
    PR_DEBUG("   index:%d.", install.index);
    PR_DEBUG("code_len:%d.", install.code_len);
    PR_DEBUG("eui64:%s.", id.c_str());

    // A length beyond the buffer counts as 0 and not as the buffer's size, so no key is derived
    // from a code that was cut short.
    const size_t size = install.code_len <= install.code.size() ? install.code_len : 0;
    ZB_KEY key;
    // Returns before the network is opened, so a code that gives no key changes nothing.
    if (const EmberStatus status = emberAfInstallCodeToKey({install.code.data(), size}, key))
        return status;
    PR_DEBUG("key:***");
    PR_DEBUG("Security Core Library must be included to use this command.");

    const EmberStatus status = zb_network_open_with_key(install.eui64, key);
    if (status == ZB_OK)
        PR_NOTICE("Success joining dev :%s with key 180s.", id.c_str());
    else
        PR_ERR("Error joining dev :%s with key, status:%x.", id.c_str(), status);
    return status;
}

// Gathers what can be had and reports success in any case. When the version or the radio power
// can't be read, those fields keep what the caller had in them, so `info` should come in with
// sensible defaults.
int z3_slabs_GetNetworkInfo(TAL_ZG_NWK_INFO_S& info) {
    const ZB_NETWORK_S network = zb_network();
    info.nodeEuiStr = zb_eui64_text(network.eui64);
    info.extendedPanId = zb_eui64_text(network.parameters.extended_pan_id);
    info.nodeId = network.node_id;
    info.panId = network.parameters.pan_id;
    info.channel = network.parameters.channel;
    info.netStatus = uint32_t(network.state);

    ZB_KEY_INFO_S key;
    // Filled before the read, so that a key which couldn't be read shows as 0xFF throughout.
    key.key.fill(0xFF);
    const bool has_key = ezspGetKey(EMBER_CURRENT_NETWORK_KEY, key) == ZB_OK;
    info.nwk_key = key.key;

    if (Z3_NCP_VER_S version; z3_slabs_GetNcpVer(version) == ZB_OK) {
        info.ver = version.ver;
        info.manufacturer_code = version.manufacturer_code;
    }
    log_network(info);

    if (const auto radio = read_radio()) {
        info.radioTxPower = radio->power_dbm;
        PR_DEBUG("Get radion info: page [%d] chan [%d] pwr [%d].", radio->page, radio->channel,
                 radio->power_dbm);
    }
    // Only a key that was really read is recorded; without this test the 0xFF filling would enter
    // the history.
    if (has_key) (void)tal_zg_host_nwk_key_history_add(key.key, key.sequence);  // logs a failure
    return OPRT_OK;
}

int z3_slabs_GetNcpVer(Z3_NCP_VER_S& version) {
    uint16_t number = 0;
    if (const EmberStatus status = ezspGetXncpInfo(version.manufacturer_code, number))
        return status;
    // Four bits, four bits and eight bits make the three parts: 0x6A32 becomes 6.10.50. The shift
    // binds tighter than the `&`, so the middle part needs no brackets.
    version.ver = std::to_string(number >> 12) + '.' + std::to_string(number >> 8 & 0xF) + '.' +
                  std::to_string(number & 0xFF);
    return ZB_OK;
}

int z3_slabs_SetRadioPower(int8_t power_dbm) {
    const EmberStatus status = ezspSetRadioPower(power_dbm);
    if (status == ZB_OK)
        PR_NOTICE("Success: emberSetRadioPower, power = %d.", power_dbm);
    else
        PR_ERR("Error:emberSetRadioPower, ret = %d.", status);
    // Shows what the radio now uses, also after a refusal. The result stays that of the setting,
    // whatever this read gives.
    if (const auto radio = read_radio())
        PR_DEBUG("page [%d] chan [%d] pwr [%d].", radio->page, radio->channel, radio->power_dbm);
    return status;
}

// Receivers drop frames whose counter isn't above the last one they accepted, so going below a
// value already used can leave us unheard.
int z3_slabs_SetNwkFrameCounter(uint32_t counter) {
    if (const EmberStatus status =
            ezspSetValue(EZSP_VALUE_NWK_FRAME_COUNTER, ByteWriter().le32(counter).view())) {
        PR_ERR("ERR: SetOutgoingNwkFrameCounter to %d failed!, ret: %d ", counter, status);
        return status;
    }
    ZB_KEY_INFO_S key;
    // From here on the result is that of the read-back: an error can also mean that the counter
    // was set but the key couldn't be read.
    const EmberStatus status = ezspGetKey(EMBER_CURRENT_NETWORK_KEY, key);
    if (status == ZB_OK) PR_DEBUG("Get nwkFC: %d", key.outgoing_counter);
    return status;
}

int z3_slabs_SendManyToOne() {
    // From this one broadcast the routers learn a route to us; high RAM declares that we store
    // source routes.
    return ezspSendManyToOneRouteRequest(ZB_HIGH_RAM_CONCENTRATOR, ZB_RADIUS);
}

int z3_slabs_NetworkScan(uint32_t channel_mask) {
    return z3_slabs_ready() ? zb_network_scan(channel_mask) : ZB_FAILED;
}

int z3_slabs_StartOtaNcp() {
    const std::string& image = tal_zg_host_storage_get().ncp_image;
    // The image is opened as a test before the bootloader starts, so a missing or invalid file
    // leaves the radio running as it was. Zero means failure here, unlike a status.
    if (zb_ota_open(image)) return ncpBootloadLaunch(image);
    PR_ERR("Error1: no/invalid image at index %d.", 0);
    return 0;
}

int z3_slabs_SetChannel(uint8_t channel) {
    PR_NOTICE(" Change Radio Channel to %d.", channel);
    // Changes our own radio only; nothing here tells the nodes about the new channel.
    if (const EmberStatus status = ezspSetRadioChannel(channel)) {
        PR_ERR(" Error: emberSetRadioChannel. Status: 0x%02x.", status);
        return OPRT_COM_ERROR;
    }
    return OPRT_OK;
}

int z3_slabs_GetChannel(uint8_t& channel) {
    ZB_NETWORK_PARAMETERS_S parameters;
    if (ezspGetNetworkParameters(parameters) != ZB_OK) {
        PR_ERR(" Error: ezspGetNetworkParameters error. ");
        return OPRT_COM_ERROR;
    }
    // Written only on success; after an error the caller's value is unchanged.
    channel = parameters.channel;
    return OPRT_OK;
}

int z3_slabs_SetNcpMac(std::string_view mac) {
    const auto eui64 = z3_slabs_eui64_of(mac);
    if (!eui64) return OPRT_COM_ERROR;
    const int ret = z3_custom_frame_set_eui(*eui64);
    // Requested whether or not the new address was accepted, and `ret` still tells which. A text
    // that can't be parsed has returned earlier, without a reset.
    ncpResetRequest();
    return ret;
}

int z3_slabs_SetNcpCca(uint8_t threshold) {
    return z3_custom_frame_set_cca(threshold);
}

int z3_slabs_UartSet(const Z3_UART_S& uart) {
    ncpHostSerialConfig().port = uart.dev_name;
    ncpHostSerialConfig().rts_cts = uart.rts_cts;
    return OPRT_OK;
}

std::optional<EUI64> z3_slabs_eui64_of(std::string_view dev_id) {
    const auto eui64 = z3_eui64_parse(dev_id);
    if (!eui64) PR_ERR("a text of %zu characters is no EUI-64", dev_id.size());
    return eui64;
}

void z3_slabs_WriteLocalBasicAttrs() {
    // The rows don't depend on each other, and failures are only logged: the caller isn't told of
    // them.
    for (const LOCAL_ATTRIBUTE_S& row : LOCAL_ATTRIBUTES) {
        const uint8_t status =
            zb_attribute_write(row.endpoint, row.cluster, ZB_SIDE_E::server, row.id, row.type,
                               ByteWriter().le(row.value, row.size).view());
        if (status != 0)
            PR_ERR("ERR: writing %s %x", row.name, status);
        else
            PR_DEBUG("SUCCESS: writing %s", row.name);
    }
    write_revisions(REVISED_SERVERS, ZB_SIDE_E::server, "server");
    write_revisions(REVISED_CLIENTS, ZB_SIDE_E::client, "client");
}
