/*
 * Takes a Green Power pairing from its raw command to the radio's proxy table and on to the report
 * callbacks. gpClusterCommandParse parses the payload, lets gpPairingHandle check it and enter it,
 * and then reports a join or a leave. The report depends on the checks alone, not on whether the
 * table took the pairing. gpPairingHandle by itself makes no report.
 */
#include "tal_zigbee_host_slabs/ncp/gp_pairing.h"

#include "platform/zigbee/green_power.h"
#include "platform/zigbee/zcl.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/gp_switches.h"

namespace {

constexpr uint8_t FULL_UNICAST = 0;  // a mode that we don't speak
// Both ends are refused. 0xFFFFFFFF lies above them and passes.
constexpr uint32_t RESERVED_ID_FIRST = 0xFFFFFFF9, RESERVED_ID_LAST = 0xFFFFFFFE;

bool passes_checks(const ZB_COMMAND_S& command, const ZB_GP_PAIRING_S& pairing) {
    const ZB_GPD_ADDRESS_S& address = pairing.address;
    const bool by_source_id = address.application == ZB_GP_BY_SOURCE_ID;
    const uint32_t source_id = address.source_id();
    if (!by_source_id && address.application != ZB_GP_BY_IEEE) {
        PR_WARN("GPD Address is invalid, so drop the command");
        return false;
    }
    PR_DEBUG("GP Pairing\n");
    // The first test that fails logs its value and falls through to the false at the end; only the
    // last branch accepts.
    if (command.aps.destination_endpoint != ZB_GP_ENDPOINT) {
        PR_WARN("CurrentEndpoint() !=  242 :%d", command.aps.destination_endpoint);
    } else if (pairing.security_level() == 1) {
        PR_WARN("securityLevel !=  %d", pairing.security_level());
    } else if (by_source_id && (source_id == 0 || (source_id >= RESERVED_ID_FIRST &&
                                                   source_id <= RESERVED_ID_LAST))) {
        PR_WARN("addr.id.sourceId =  %d", source_id);
    } else if (address.id == EUI64{}) {
        PR_WARN("ByteCompare =  %d", 0);
    } else if ((pairing.options & ZB_GP_ADD_SINK) && (pairing.options & ZB_GP_REMOVE_GPD)) {
        // Adding a sink and removing the device in one command contradict each other. hand_over
        // relies on this when it looks at the add bit first.
        PR_WARN("options =  0x%x", pairing.options);
    } else if (pairing.key_type() == 5 || pairing.key_type() == 6) {
        PR_WARN("securityKeyType =  %d", pairing.key_type());
    } else {
        return true;
    }
    return false;
}

void enter_in_proxy_table(ZB_COMMAND_S& command, const ZB_GP_PAIRING_S& pairing) {
    PR_DEBUG("GP Pairing SRCID = %4x, Opt= %u Sink = %2x", pairing.address.source_id(),
             pairing.options, pairing.sink_node);
    const bool is_taken = ezspGpProxyTableProcessGpPairing(pairing);
    // A removal is noted even if the radio refuses it. Otherwise the stored copy would stay, and
    // gp_switches_restore could bring the switch back.
    if (is_taken || (pairing.options & ZB_GP_REMOVE_GPD))
        gp_switches_note(pairing, command.payload);
    if (is_taken) {
        if (!zb_gp_exits_on_pairing()) return;
        PR_DEBUG("Exit comm for sink %2x", pairing.sink_node);
        (void)zb_gp_commissioning_mode(ZB_GP_MODE_LEAVE);  // the proxies leave it by the same rule
    } else if ((pairing.options & ZB_GP_ADD_SINK) && command.cast == ZB_CAST_E::unicast &&
               gp_switches_in_radio() == GP_SWITCHES_MAX) {
        // Only an add that came by unicast, with all entries in use, is answered. The table is
        // counted last in that condition, since it takes a query for each entry.
        PR_ERR("ERR PROXY TABLE FULL");
        zb_zcl_default_response(command, ZB_ZCL_NO_SPACE);
    }
}

void hand_over(const ZB_GP_PAIRING_S& pairing) {
    if (pairing.options & ZB_GP_ADD_SINK) {
        zb_call(host_report_cbs().gpd_join, pairing.address, pairing.device_id,
                zb_gp_take_record());
    } else if (pairing.options & ZB_GP_REMOVE_GPD) {
        zb_call(host_report_cbs().gpd_leave, pairing.address);
    } else {
        PR_DEBUG("green power device Don't to join or leave");
    }
}

}  // namespace

uint8_t gpClusterCommandParse(ZB_COMMAND_S& command) {
    if (command.id != ZB_GP_PAIRING) return ZB_ZCL_UNSUPPORTED_COMMAND;
    const std::optional<ZB_GP_PAIRING_S> pairing = zb_gp_pairing_parse(command.payload);
    if (!pairing) {
        PR_WARN("green power: a pairing of node 0x%04x is cut off", command.sender);
        return ZB_ZCL_MALFORMED;
    }
    // A pairing that fails the checks is dropped without a report, and the status is still
    // success.
    if (gpPairingHandle(command, *pairing)) hand_over(*pairing);
    return ZB_ZCL_SUCCESS;
}

bool gpPairingHandle(ZB_COMMAND_S& command, const ZB_GP_PAIRING_S& pairing) {
    if (!passes_checks(command, pairing)) return false;
    // A removal goes on to the table whatever its mode.
    if (pairing.mode() == FULL_UNICAST && !(pairing.options & ZB_GP_REMOVE_GPD)) {
        PR_WARN("commMode =  %d", pairing.mode());
        zb_zcl_default_response(command, ZB_ZCL_INVALID_FIELD);
    } else {
        enter_in_proxy_table(command, pairing);
    }
    // Also true after the refusal of the mode: it means only that the checks were passed.
    return true;
}
