// The commands of EZSP version 7, one function each.
//
// One that gets no sound response gives ZB_FAILED, or what its comment says.
// Outputs are written on success only. A "?" marks a number or a layout that
// could not be checked.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/zigbee/zigbee_types.h"

// --- The co-processor itself

struct ZB_VERSION_S {
    uint8_t protocol = 0;
    uint8_t stack_type = 0;
    uint16_t stack_version = 0;
};
EmberStatus ezspVersion(uint8_t wanted_protocol, ZB_VERSION_S& version);

constexpr uint8_t ZB_CONFIG_PACKET_BUFFERS = 0x01;
constexpr uint8_t ZB_CONFIG_BINDING_TABLE = 0x04, ZB_CONFIG_ROUTE_TABLE = 0x07;
constexpr uint8_t ZB_CONFIG_CHILDREN = 0x11;
constexpr uint8_t EZSP_CONFIG_TRANSIENT_KEY_TIMEOUT_S = 0x36;
constexpr uint8_t EZSP_CONFIG_TC_REJOINS_USING_WELL_KNOWN_KEY_TIMEOUT_S = 0x38;
EmberStatus ezspGetConfigurationValue(uint8_t id, uint16_t& value);
EmberStatus ezspSetConfigurationValue(uint8_t id, uint16_t value);

constexpr uint8_t EZSP_TC_REJOINS_USING_WELL_KNOWN_KEY_POLICY = 0x09;
EmberStatus ezspSetPolicy(uint8_t id, uint8_t decision);

constexpr uint8_t EZSP_VALUE_FREE_BUFFERS = 0x03;
constexpr uint8_t ZB_VALUE_VERSION_INFO = 0x11;
constexpr uint8_t EZSP_VALUE_CCA_THRESHOLD = 0x15;
constexpr uint8_t EZSP_VALUE_NWK_FRAME_COUNTER = 0x23;
constexpr uint8_t ZB_VALUE_APS_FRAME_COUNTER = 0x24;
EmberStatus ezspGetValue(uint8_t id, std::vector<uint8_t>& value);
EmberStatus ezspSetValue(uint8_t id, ZB_BYTES value);

EmberStatus ezspAddEndpoint(uint8_t endpoint, uint16_t profile, uint16_t device,
                            std::span<const uint16_t> servers, std::span<const uint16_t> clients);
EmberStatus ezspSetManufacturerCode(uint16_t code);
EmberStatus ezspGetXncpInfo(uint16_t& maker, uint16_t& version);
EmberStatus ezspCustomFrame(ZB_BYTES payload, std::vector<uint8_t>& reply);
EmberStatus ezspGetRandomNumber(uint16_t& value);
EmberStatus ezspLaunchStandaloneBootloader(uint8_t mode);

constexpr size_t ZB_COUNTERS = 40;  // ? the answer may have more or fewer
EmberStatus ezspReadCounters(std::vector<uint16_t>& counters);
EmberStatus ezspReadAndClearCounters(std::vector<uint16_t>& counters);

// --- The network. Those that change it renew zb_network() of network_state.h.

EmberStatus ezspNetworkInit();
EmberNetworkStatus ezspNetworkState();  // ZB_STATE_UNKNOWN
enum class ZB_SCAN_E : uint8_t { energy = 0, active = 1 };
EmberStatus ezspStartScan(ZB_SCAN_E kind, uint32_t channel_mask, uint8_t duration);
EmberStatus ezspFormNetwork(const ZB_NETWORK_PARAMETERS_S& parameters);
EmberStatus ezspLeaveNetwork();
EmberStatus ezspPermitJoining(uint8_t seconds);
EmberStatus ezspGetEui64(EUI64& eui64);
uint16_t ezspGetNodeId();  // ZB_NO_NODE
EmberStatus ezspGetNetworkParameters(ZB_NETWORK_PARAMETERS_S& parameters);
EmberStatus ezspLookupEui64ByNodeId(uint16_t node, EUI64& eui64);

struct ZB_RADIO_S {
    int8_t power_dbm = 0;
    uint8_t page = 0;
    uint8_t channel = 0;
};
EmberStatus ezspGetRadioParameters(uint8_t interface, ZB_RADIO_S& radio);
EmberStatus ezspSetRadioPower(int8_t power_dbm);
EmberStatus ezspSetRadioChannel(uint8_t channel);

// --- Sending; framework.h has the calls for daily use. They write `aps.sequence`.

EmberStatus ezspSendUnicast(uint16_t node, ZB_APS_S& aps, ZB_BYTES message);
EmberStatus ezspSendBroadcast(uint16_t address, ZB_APS_S& aps, uint8_t radius, ZB_BYTES message);
EmberStatus ezspSendMulticast(ZB_APS_S& aps, uint8_t hops, uint8_t nonmember_radius,
                              ZB_BYTES message);
constexpr uint16_t ZB_HIGH_RAM_CONCENTRATOR = 0xFFF9;
constexpr uint8_t ZB_RADIUS = 30;
EmberStatus ezspSendManyToOneRouteRequest(uint16_t concentrator_type, uint8_t radius);
EmberStatus ezspSetSourceRoute(uint16_t node, std::span<const uint16_t> relays);

// --- Keys

// One global link key, hashed; both keys are given; the network key travels
// encrypted; the frame counters are kept.
constexpr uint16_t ZB_SECURITY_TRUST_CENTER = 0x1B84;
struct ZB_SECURITY_S {
    uint16_t bitmask = ZB_SECURITY_TRUST_CENTER;
    ZB_KEY link_key{};
    ZB_KEY network_key{};
    uint8_t key_sequence = 0;
};
EmberStatus ezspSetInitialSecurityState(const ZB_SECURITY_S& security);

constexpr uint8_t EMBER_TRUST_CENTER_LINK_KEY = 1;
constexpr uint8_t EMBER_CURRENT_NETWORK_KEY = 3;
struct ZB_KEY_INFO_S {
    ZB_KEY key{};
    uint32_t outgoing_counter = 0;
    uint32_t incoming_counter = 0;
    uint8_t sequence = 0;
};
EmberStatus ezspGetKey(uint8_t type, ZB_KEY_INFO_S& info);
EmberStatus ezspAddTransientLinkKey(const EUI64& partner, const ZB_KEY& key);
EmberStatus ezspClearTransientLinkKeys();

// --- Its tables

struct ZB_NEIGHBOR_S {
    uint16_t node = 0;
    uint8_t lqi = 0;
    uint8_t in_cost = 0;
    uint8_t out_cost = 0;
    uint8_t age = 0;
    EUI64 eui64{};
};
uint8_t ezspNeighborCount();  // 0
EmberStatus ezspGetNeighbor(uint8_t index, ZB_NEIGHBOR_S& neighbor);

struct ZB_ROUTE_S {
    uint16_t node = ZB_NO_NODE;  // so in a free entry
    uint16_t next_hop = 0;
    uint8_t status = 0;
    uint8_t age = 0;
};
EmberStatus ezspGetRouteTableEntry(uint8_t index, ZB_ROUTE_S& route);

struct ZB_CHILD_S {
    EUI64 eui64{};
    uint8_t type = 0;
    uint16_t node = 0;
};
EmberStatus ezspGetChildData(uint8_t index, ZB_CHILD_S& child);

struct ZB_BINDING_S {
    uint8_t type = 0;  // 0: a free entry
    uint8_t local_endpoint = 0;
    uint16_t cluster = 0;
    uint8_t remote_endpoint = 0;
    EUI64 eui64{};
};
EmberStatus ezspGetBinding(uint8_t index, ZB_BINDING_S& binding);
EmberStatus ezspClearBindingTable();

// --- Test mode; diagnostics.h starts and ends it

EmberStatus ezspMfglibStart(bool receive);
EmberStatus ezspMfglibEnd();
EmberStatus ezspMfglibSendPacket(ZB_BYTES packet);
EmberStatus ezspMfglibSetChannel(uint8_t channel);
uint8_t ezspMfglibGetChannel();  // 0
EmberStatus ezspMfglibSetPower(uint16_t mode, int8_t power_dbm);
int8_t ezspMfglibGetPower();  // 0

// --- Green Power

struct ZB_GP_PAIRING_S {
    uint32_t options = 0;  // 24 bits; green_power.h names them
    ZB_GPD_ADDRESS_S address{};
    EUI64 sink_eui64{};
    uint16_t sink_node = ZB_NO_NODE;
    uint16_t sink_group = 0xFFFF;
    uint8_t device_id = 0xFF;
    uint32_t counter = 0xFFFFFFFF;
    ZB_KEY key{};
    uint16_t alias = 0xFFFF;
    uint8_t radius = 0;

    uint8_t mode() const { return options >> 5 & 3; }  // how the sink is reached
    uint8_t security_level() const { return options >> 9 & 3; }
    uint8_t key_type() const { return options >> 11 & 7; }
};
bool ezspGpProxyTableProcessGpPairing(const ZB_GP_PAIRING_S& pairing);  // false: not processed
EmberStatus ezspGpProxyTableGetEntry(uint8_t index, bool& in_use);
EmberStatus ezspGpSinkTableClearAll();
