// Forming a network, with the gateway as its trust centre, and looking for a place for one.
//
// A network that was formed reports itself to the hook `stack_status`.
#pragma once

#include "platform/zigbee/zigbee_types.h"

// With the security state that the co-processor has been given.
EmberStatus zb_network_form(const ZB_NETWORK_PARAMETERS_S& parameters);

// With random keys and a random extended PAN id. ZB_BAD_ARGUMENT for a channel
// outside 11 to 26, or a network that is not centralised.
EmberStatus emberAfPluginNetworkCreatorNetworkForm(bool centralized, uint16_t pan_id,
                                                   int8_t power_dbm, uint8_t channel);

// Scans, and forms on the quietest of four channels; it tries again each second
// until there is a network. ZB_INVALID_CALL while it, or a scan, is under way.
EmberStatus emberAfPluginNetworkCreatorStart(bool centralized);

// Looks for networks, then measures energy; the hooks `scan_result` and `scan_done`
// tell. No hook is called for a scan that does not begin.
EmberStatus zb_network_scan(uint32_t channel_mask);

// For the rest of the kit.
void zb_on_scan_result(const ZB_SCAN_RESULT_S& result);
void zb_on_scan_complete(EmberStatus status);
void zb_scans_forget();
