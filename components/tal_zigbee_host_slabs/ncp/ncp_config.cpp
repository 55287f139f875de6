/*
 * Brings the co-processor's settings to the values in the tables below. ncpConfigure works in a
 * fixed order: stack values, policies, limits, then the tables that take memory, then the packet
 * buffers, which are raised as far as the co-processor accepts. set and set_policy test the link
 * first, so once it is down the remaining loops run through without sending. indirect_timeout_ms
 * remembers the last accepted frame timeout, which spares ncpKeepFrames a needless command.
 */
#include "tal_zigbee_host_slabs/ncp/ncp_config.h"

#include <span>

#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/framework.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/ncp/ezsp_link.h"

namespace {

constexpr uint8_t UNICAST_MESSAGES = 0x03, INDIRECT_TIMEOUT = 0x12, ZDO_FLAGS = 0x2A;
constexpr uint16_t ZDO_HOST_HANDLES_UNSUPPORTED = 0x02;
constexpr uint16_t UNICAST_MESSAGES_USUAL = 100;
// The low count is set before the tables, so that they find memory; the high one is where
// raise_packet_buffers stops.
constexpr uint16_t PACKET_BUFFERS_FEW = 32, PACKET_BUFFERS_MAX = 250;
constexpr uint16_t INDIRECT_TIMEOUT_MS = 30000;     // how long a frame waits for a sleeper
constexpr uint8_t TRANSFER_SIZES[] = {0x05, 0x06};  // values: incoming, outgoing
constexpr uint16_t MANUFACTURER_CODE = 0x1002;

struct SETTING_S {
    uint8_t id;
    uint16_t value;
    const char* name;
};

constexpr SETTING_S STACK[] = {
    {0x22, 5, "config panid conflict."},
    {ZDO_FLAGS, ZDO_HOST_HANDLES_UNSUPPORTED, "config application zdo flags."},  // added to its own
    {0x2E, 1, "EZSP_CONFIG_SEND_MULTICASTS_TO_SLEEPY_ADDRESS"},
    {0x0D, 5, "security level"},
    {0x05, 2, "address table size"},
    {0x19, 2, "TC addr cache"},
    {0x0C, 2, "stack profile"},
    {INDIRECT_TIMEOUT, 7680, "MAC indirect TX timeout"},
    {0x10, 30, "max hops"},
    {0x17, 0x8000, "tx power mode"},
    {0x2D, 1, "supported networks"},
};

// These take memory, and the packet buffers get what is left.
constexpr SETTING_S TABLES[] = {
    {ZB_CONFIG_BINDING_TABLE, 16, "binding table size"},
    {0x1E, 10, "key table size"},
    {ZB_CONFIG_CHILDREN, 32, "max end device children"},
    {ZB_CONFIG_ROUTE_TABLE, 120, "route table size"},
    {0x26, 12, "MAC filter table size"},
};

constexpr SETTING_S HABITS[] = {
    {0x13, 8, "end device poll timeout"},
    {0x2F, 0, "zll group addresses"},
    {0x30, 0xFF80, "zll rssi threshold"},
    {EZSP_CONFIG_TRANSIENT_KEY_TIMEOUT_S, 180, "transient key timeout"},
};

struct POLICY_S {
    uint8_t id, decision;
    const char *name, *meaning;
};

constexpr POLICY_S POLICIES[] = {
    {0x01, 0x12, "binding modify", "allow for valid endpoints & clusters only"},
    {0x04, 0x41, "message content in msgSent", "return"},
};

// Merges the flags that the co-processor already has into the wanted ones: 0x02 wanted and 0x01
// present give 0x03. When they can't be read, set sends nothing, because writing 0x02 alone would
// clear the others.
bool add_present_zdo_flags(uint16_t& flags) {
    uint16_t present = 0;
    if (ezspGetConfigurationValue(ZDO_FLAGS, present) != ZB_OK) {
        PR_ERR("Ezsp Config: get ezsp config application zdo flags value failed.");
        return false;
    }
    PR_DEBUG("Ezsp Config: get ezsp config application zdo flags value:0x%x.", present);
    flags |= present;
    return true;
}

// Takes the setting by value, since the ZDO flags are merged into this copy and the table is
// constant.
void set(SETTING_S setting) {
    if (!ezspConnected()) return;
    if (setting.id == ZDO_FLAGS && !add_present_zdo_flags(setting.value)) return;
    if (ezspSetConfigurationValue(setting.id, setting.value) == ZB_OK) {
        PR_DEBUG("Ezsp Config: set %s to 0x%2x: Success set", setting.name, setting.value);
    } else {
        PR_ERR("Ezsp Config: set %s to 0x%2x: Error.", setting.name, setting.value);
    }
}

void set_policy(const POLICY_S& policy) {
    if (!ezspConnected()) return;
    if (ezspSetPolicy(policy.id, policy.decision) == ZB_OK) {
        PR_DEBUG("Ezsp Policy: set %s to \"%s\": Success set", policy.name, policy.meaning);
    } else {
        PR_ERR("Ezsp Policy: set %s to \"%s\": Error", policy.name, policy.meaning);
    }
}

uint16_t indirect_timeout_ms = 0;  // that the co-processor has

// The remembered time changes only after an accepted command, so a refused time still differs from
// it and the next ncpKeepFrames with that time tries again.
void set_indirect_timeout(uint16_t ms) {
    if (const EmberStatus status = ezspSetConfigurationValue(INDIRECT_TIMEOUT, ms))
        PR_ERR("ezspSetConfigurationValue error: 0x%x.", status);
    else
        indirect_timeout_ms = ms;
}

// Has to run after STACK, so that its 30000 ms replaces the 7680 ms which STACK gives the same id.
void set_limits() {
    set_indirect_timeout(INDIRECT_TIMEOUT_MS);
    for (const uint8_t id : TRANSFER_SIZES)
        if (const EmberStatus status = ezspSetValue(id, ByteWriter().le16(ZB_MESSAGE_MAX).view()))
            PR_ERR("ezspSetValue 0x%02x error: 0x%x.", id, status);
    if (const EmberStatus status = ezspSetManufacturerCode(MANUFACTURER_CODE))
        PR_ERR("ezspSetManufacturerCode error: 0x%x.", status);
}

uint16_t value_of(uint8_t id) {
    uint16_t value = 0;
    (void)ezspGetConfigurationValue(id, value);  // 0 when it can't be read
    return value;
}

// Tries the maximum at once, then climbs by one from the present count until a value is refused.
// From 32, with 76 refused, it ends at 75, the last value accepted. A count that can't be read
// starts at 0.
void raise_packet_buffers() {
    uint16_t count = PACKET_BUFFERS_MAX;
    if (ezspSetConfigurationValue(ZB_CONFIG_PACKET_BUFFERS, count) == ZB_OK) {
        PR_DEBUG("NCP supports maxing out packet buffers");
    } else {
        count = value_of(ZB_CONFIG_PACKET_BUFFERS);
        while (count < PACKET_BUFFERS_MAX &&
               ezspSetConfigurationValue(ZB_CONFIG_PACKET_BUFFERS, count + 1) == ZB_OK)
            ++count;
    }
    PR_DEBUG("Ezsp Config: set packet buffers to %d", count);
}

}  // namespace

void ncpConfigure() {
    for (const SETTING_S& setting : STACK) set(setting);
    for (const POLICY_S& policy : POLICIES) set_policy(policy);
    if (!ezspConnected()) return;
    set_limits();
    // A failed read gives 0, which also differs from 100, so the buffers are lowered in that case
    // too.
    if (value_of(UNICAST_MESSAGES) != UNICAST_MESSAGES_USUAL)
        set({ZB_CONFIG_PACKET_BUFFERS, PACKET_BUFFERS_FEW, "packet buffers"});
    for (const SETTING_S& setting : TABLES) set(setting);
    if (ezspConnected()) raise_packet_buffers();
    for (const SETTING_S& setting : HABITS) set(setting);
}

void ncpKeepFrames(uint16_t ms) {
    const uint16_t wanted_ms = ms ? ms : INDIRECT_TIMEOUT_MS;
    // With 30000 held, a call with 0 sends nothing.
    if (wanted_ms != indirect_timeout_ms) set_indirect_timeout(wanted_ms);
}

void ncpConfigPrint() {
    // Returns before the reads below, which would ask the co-processor for values that nobody
    // sees.
    if (!tal_log_wanted(LOG_LEVEL_DEBUG)) return;
    const uint16_t buffers = value_of(ZB_CONFIG_PACKET_BUFFERS);
    PR_DEBUG("Ezsp Config: packet buffers: %u", buffers);
    for (const SETTING_S& table : TABLES) {
        const uint16_t size = value_of(table.id);
        PR_DEBUG("Ezsp Config: %s: %u", table.name, size);
    }
}
