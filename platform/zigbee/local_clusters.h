// The gateway's own two endpoints: their clusters, attributes and small servers.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "platform/zigbee/zigbee_types.h"

enum : uint16_t {
    ZB_CLUSTER_BASIC = 0x0000,
    ZB_CLUSTER_IDENTIFY = 0x0003,
    ZB_CLUSTER_TIME = 0x000A,
    ZB_CLUSTER_OTA = 0x0019,
    ZB_CLUSTER_GREEN_POWER = 0x0021,
    ZB_CLUSTER_IAS_ZONE = 0x0500,
};

enum class ZB_SIDE_E { server, client };

struct ZB_ENDPOINT_S {
    uint8_t number;
    uint16_t profile, device;
    std::span<const uint16_t> servers, clients;
};
std::span<const ZB_ENDPOINT_S> zb_endpoints();

// The endpoint that a command has reached, if it has the cluster on the side
// that the command is for. Endpoint 0xFF reaches whichever has it.
const ZB_ENDPOINT_S* zb_endpoint_of(const ZB_COMMAND_S& command);

// Creates or sets; `value` as on the air. A ZCL status: not 0 when the endpoint
// lacks the cluster on that side.
uint8_t zb_attribute_write(uint8_t endpoint, uint16_t cluster, ZB_SIDE_E side, uint16_t id,
                           uint8_t type, ZB_BYTES value);
// Its value as a number, if it is there.
std::optional<uint32_t> zb_attribute_number(uint8_t endpoint, uint16_t cluster, ZB_SIDE_E side,
                                            uint16_t id);

void zb_local_clusters_start();  // the Time cluster begins to ask its hooks

// Handlers of received commands; each gives a ZCL status.
uint8_t zb_read_attributes(ZB_COMMAND_S& command);
uint8_t zb_write_attributes(ZB_COMMAND_S& command);
uint8_t zb_identify_server(ZB_COMMAND_S& command);
uint8_t zb_poll_control_client(ZB_COMMAND_S& command);
