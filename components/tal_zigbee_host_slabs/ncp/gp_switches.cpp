/*
 * Keeps a stored list of pairings with their frame counters, and gives it back to a radio whose
 * table holds fewer. The list is loaded anew for each use; only the counters heard since the last
 * save stay in memory, by device id. Saving and restoring both merge those counters into the list
 * first.
 */
#include "tal_zigbee_host_slabs/ncp/gp_switches.h"

#include <map>
#include <vector>

#include "platform/zigbee/green_power.h"
#include "runtime/tal_log.h"
#include "tal_zigbee_host_slabs/host_cbs.h"

namespace {

using SWITCHES = std::vector<GP_SWITCH_S>;

// Since the last save.
std::map<EUI64, uint32_t>& heard() {
    static auto* counters = new std::map<EUI64, uint32_t>;
    return *counters;
}

// Always of the file: a replacement of the gateway brings another home's.
SWITCHES load() {
    return zb_call(host_operate_cbs().gp_switches_load);
}

int save(const SWITCHES& switches) {
    const int ret = zb_call(host_operate_cbs().gp_switches_save, switches);
    if (ret != 0) PR_ERR("the green power switches are not saved: %d", ret);
    return ret;
}

// An entry that doesn't parse gets an empty id, which gpPairingHandle refuses in a pairing.
EUI64 id_of(const GP_SWITCH_S& one) {
    const auto pairing = zb_gp_pairing_parse(one.pairing);
    return pairing ? pairing->address.id : EUI64{};
}

// With the counters heard since. True: there were any.
bool take_counters(SWITCHES& switches) {
    bool any = false;
    for (GP_SWITCH_S& one : switches) {
        const auto counter = heard().find(id_of(one));
        if (counter == heard().end()) continue;
        // Only a counter that differs asks for a write.
        any = any || one.counter != counter->second;
        one.counter = counter->second;
    }
    return any;
}

}  // namespace

size_t gp_switches_in_radio() {
    size_t count = 0;
    for (size_t index = 0; index < GP_SWITCHES_MAX; ++index) {
        bool in_use = true;
        // Adds 1 or 0. If none of the five entries can be read the count is 5, and a stored list
        // of up to five is not restored.
        count += ezspGpProxyTableGetEntry(uint8_t(index), in_use) != ZB_OK || in_use;
    }
    return count;
}

void gp_switches_note(const ZB_GP_PAIRING_S& pairing, ZB_BYTES payload) {
    SWITCHES switches = load();
    // One entry for each switch: a repeated add replaces the old one.
    const size_t removed = std::erase_if(
        switches, [&](const GP_SWITCH_S& one) { return id_of(one) == pairing.address.id; });
    // A counter heard under the old pairing would otherwise overwrite the new one at the next
    // save.
    heard().erase(pairing.address.id);
    const bool is_added = pairing.options & ZB_GP_ADD_SINK;
    if (is_added) switches.push_back({{payload.begin(), payload.end()}, pairing.counter});
    if (is_added || removed > 0) (void)save(switches);  // logged, and the switch works
}

void gp_switches_heard(const ZB_GPD_ADDRESS_S& address, uint32_t counter) {
    heard()[address.id] = counter;
}

void gp_switches_save_counters() {
    if (heard().empty()) return;
    SWITCHES switches = load();
    // After a failed save the counters stay for the next try.
    if (!take_counters(switches) || save(switches) == 0) heard().clear();
}

void gp_switches_restore() {
    SWITCHES switches = load();
    if (switches.empty() || switches.size() <= gp_switches_in_radio()) return;
    take_counters(switches);
    for (const GP_SWITCH_S& one : switches) {
        auto pairing = zb_gp_pairing_parse(one.pairing);
        if (!pairing) continue;
        // The stored bytes still carry the counter of the pairing command, which may be long
        // outdated.
        pairing->counter = one.counter;
        const bool is_taken = ezspGpProxyTableProcessGpPairing(*pairing);
        PR_NOTICE("the radio gets the green power switch %s back: %d",
                  zb_eui64_text(pairing->address.id).c_str(), is_taken);
    }
}

void gp_switches_clear() {
    heard().clear();
    if (!load().empty()) (void)save({});  // logged
}
