#include "tal_zigbee_host_slabs/ops/tc_backup.h"

#include <tuple>

#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/network_creator.h"
#include "runtime/bytes.h"
#include "runtime/tal_os.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"
#include "tal_zigbee_host_slabs/ops/custom_frame.h"
#include "tal_zigbee_host_slabs/ops/network.h"

namespace {

constexpr uint32_t GLOBAL_COUNTER = 0xFFFFFFFF;  // the radio keeps none that could be read
constexpr uint32_t COUNTER_LAG_MAX = 0x10000;    // far less than a restore adds

// --- The radio's identity

int rori_saveCurrentSecurityState(TAL_ZG_NWK_DATA_S& backup) {
    ZB_KEY_INFO_S network;
    if (const EmberStatus status = ezspGetKey(EMBER_CURRENT_NETWORK_KEY, network)) {
        PR_ERR("rori_saveCurrentSecurityState emberGetKey EMBER_CURRENT_NETWORK_KEY fail");
        return status;
    }
    ZB_KEY_INFO_S link;
    if (ezspGetKey(EMBER_TRUST_CENTER_LINK_KEY, link) != ZB_OK) {
        PR_ERR("rori_saveCurrentSecurityState emberGetKey EMBER_TRUST_CENTER_LINK_KEY fail");
        return Z3_BACKUP_NO_LINK_KEY;
    }
    backup.network_key = network.key;
    backup.network_fc = network.outgoing_counter;
    backup.network_key_seq = network.sequence;
    backup.global_key = link.key;
    backup.global_fc = GLOBAL_COUNTER;
    PR_DEBUG("networkFC: 0x%x", backup.network_fc);
    return OPRT_OK;
}

int read_keys(TAL_ZG_NWK_DATA_S& backup) {
    int ret = OPRT_OK;
    for (int attempt = 0; attempt < 3; ++attempt) {
        ret = rori_saveCurrentSecurityState(backup);
        if (ret == OPRT_OK) return OPRT_OK;
        tal_system_sleep(300);
    }
    PR_ERR("rori_saveCurrentSecurityState fail 0x%02X", ret);
    return ret;
}

TAL_ZG_NWK_DATA_S without_keys(uint16_t node_id, const EUI64& eui64,
                               const ZB_NETWORK_PARAMETERS_S& network) {
    return {.node_id = node_id,
            .pan_id = network.pan_id,
            .radio_power = network.power_dbm,
            .radio_channel = network.channel,
            .extended_pan_id = network.extended_pan_id,
            .eui64 = eui64};
}

int read_parameters(TAL_ZG_NWK_DATA_S& backup) {
    ZB_NETWORK_PARAMETERS_S network;
    if (ezspGetNetworkParameters(network) != ZB_OK) {
        PR_ERR("Failed to retrieve node information to save.");
        return OPRT_COM_ERROR;
    }
    backup = without_keys(ZB_COORDINATOR, {}, network);
    return OPRT_OK;
}

int saveCurrentNodeInformation(TAL_ZG_NWK_DATA_S& backup) {
    if (const int ret = read_parameters(backup)) return ret;
    if (ezspLookupEui64ByNodeId(ZB_COORDINATOR, backup.eui64) == ZB_OK && backup.eui64 != EUI64{})
        return OPRT_OK;
    PR_ERR("eui64 is 0.");
    return OPRT_COM_ERROR;
}

// All 0xFF, and counters of 0, when it can't be read.
ZB_KEY_INFO_S key_or_none(uint8_t type) {
    ZB_KEY_INFO_S info;
    if (ezspGetKey(type, info) != ZB_OK) info.key.fill(0xFF);
    return info;
}

// As much as can be read of a radio that may be blank.
TAL_ZG_NWK_DATA_S present_identity() {
    const ZB_NETWORK_S& network = zb_network();
    TAL_ZG_NWK_DATA_S present = without_keys(network.node_id, network.eui64, network.parameters);
    if (ZB_RADIO_S radio; ezspGetRadioParameters(Z3_RADIO_INTERFACE, radio) == ZB_OK)
        present.radio_power = radio.power_dbm;
    const ZB_KEY_INFO_S key = key_or_none(EMBER_CURRENT_NETWORK_KEY);
    present.network_key = key.key;
    present.network_fc = key.outgoing_counter;
    present.network_key_seq = key.sequence;
    present.global_key = key_or_none(EMBER_TRUST_CENTER_LINK_KEY).key;
    present.global_fc = GLOBAL_COUNTER;
    return present;
}

// --- The file

int rori_saveTcBackupToFile(const TAL_ZG_NWK_DATA_S& backup) {
    const int ret = zb_call(host_operate_cbs().nwk_info_save, backup);
    if (ret != OPRT_OK)
        PR_ERR("Error:rori_saveTcBackupToFile.");
    else
        PR_NOTICE("Success:rori_saveTcBackupToFile.networkFC:0x%08x.", backup.network_fc);
    return ret;
}

int rori_loadRestoreDataFromFile(TAL_ZG_NWK_DATA_S& backup) {
    const RORI_HOST_OPERATE_CBS_S& files = host_operate_cbs();
    if (!files.nwk_info_restore || files.nwk_info_restore(backup) != OPRT_OK) return OPRT_COM_ERROR;
    zb_call(files.nwk_info_free);
    return OPRT_OK;
}

// For whoever has to find out what happened: the restore does not depend on it.
void rori_saveRecoveryInfo(const TAL_ZG_NWK_DATA_S& backup, const TAL_ZG_NWK_DATA_S& present) {
    (void)zb_call(host_operate_cbs().nwk_recovery_info_store, backup, present);
}

// --- Saving

int rori_saveNcpInfoFull() {
    PR_NOTICE("Storing node information and security data.");
    TAL_ZG_NWK_DATA_S backup;
    if (const int ret = saveCurrentNodeInformation(backup)) {
        PR_ERR("saveCurrentNodeInformation failed.");
        return ret;
    }
    if (const int ret = read_keys(backup)) return ret;
    PR_DEBUG("Placing data in file");
    return rori_saveTcBackupToFile(backup);
}

bool is_fresh(const TAL_ZG_NWK_DATA_S& stored, const TAL_ZG_NWK_DATA_S& present) {
    const auto identity = [](const TAL_ZG_NWK_DATA_S& network) {
        return std::tie(network.pan_id, network.radio_channel, network.network_key,
                        network.network_key_seq);
    };
    return identity(stored) == identity(present) &&
           present.network_fc <= uint64_t{stored.network_fc} + COUNTER_LAG_MAX;
}

int rori_saveNcpInfoRefresh() {
    PR_DEBUG("time save net info.");
    TAL_ZG_NWK_DATA_S stored;
    if (const int ret = host_network_file_read(stored)) {  // without the forced values
        PR_ERR("rori_loadRestoreDataFromFile fail 0x%02X", ret);
        return rori_saveNcpInfoFull();
    }
    TAL_ZG_NWK_DATA_S present;  // some radios have lost their address, and it isn't renewed anyway
    if (const int ret = read_parameters(present)) return ret;
    if (const int ret = read_keys(present)) return ret;
    if (stored.extended_pan_id != present.extended_pan_id) return Z3_BACKUP_OF_ANOTHER;
    if (is_fresh(stored, present)) return Z3_BACKUP_IS_FRESH;
    present.eui64 = stored.eui64;
    return rori_saveTcBackupToFile(present);
}

// --- Restoring

// Towards the end of its range the steps get smaller; at the very end it begins anew.
uint32_t raised(uint32_t counter, uint8_t kind) {
    if (kind > 1) return counter;
    if (counter >= 0xFFFFF000) return 0x7FFFF000;
    if (counter >= 0xFFFF0000) return 0xFFFFF000;
    return counter + (kind == 0 && counter < 0xFF000000 ? 0x1000000 : 0x10000);
}

EmberStatus set_counters(const TAL_ZG_NWK_DATA_S& backup) {
    PR_DEBUG("####FILE networkFC:0x%04x", backup.network_fc);
    if (const EmberStatus status = ezspSetValue(EZSP_VALUE_NWK_FRAME_COUNTER,
                                                ByteWriter().le32(backup.network_fc).view())) {
        PR_ERR("Failed to set network frame counter. Error: 0x%X", status);
        return status;
    }
    PR_DEBUG("Successfully set the network frame counter.");

    if (const EmberStatus status =
            ezspSetValue(ZB_VALUE_APS_FRAME_COUNTER, ByteWriter().le32(backup.global_fc).view()))
        PR_ERR("Failed to set global frame counter. Error: 0x%X", status);
    else
        PR_DEBUG("Successfully set the global frame counter. globalFC:%x", backup.global_fc);
    return ZB_OK;
}

// Without keys or counter no network is formed: nobody would hear it, and it
// would stand in the way of the next try.
EmberStatus rori_restoreTcFromBackup(const TAL_ZG_NWK_DATA_S& backup) {
    PR_DEBUG("Setting security information.");
    PR_DEBUG("Setting node information and network parameters.");
    PR_DEBUG("Starting network security state.");
    if (const EmberStatus status =
            ezspSetInitialSecurityState({.link_key = backup.global_key,
                                         .network_key = backup.network_key,
                                         .key_sequence = backup.network_key_seq})) {
        PR_ERR("Failed to form network. Error: 0x%x", status);
        return status;
    }
    PR_DEBUG("Successfully initialized network security state.");

    PR_DEBUG("EUI64 : %s", zb_eui64_text(backup.eui64).c_str());
    if (backup.eui64 == EUI64{})
        PR_ERR("Invalid eui.");
    else
        (void)z3_custom_frame_set_eui(
            backup.eui64);  // not every radio can; the network matters more

    if (const EmberStatus status = set_counters(backup)) return status;
    const EmberStatus status = zb_network_form({.extended_pan_id = backup.extended_pan_id,
                                                .pan_id = backup.pan_id,
                                                .power_dbm = backup.radio_power,
                                                .channel = backup.radio_channel});
    if (status != ZB_OK)
        PR_ERR("Failed to form network. Error: 0x%x", status);
    else
        PR_NOTICE("Successfully formed network with given params.");
    return status;
}

int rori_restoreNcpInfo(TAL_ZG_NWK_DATA_S backup, uint8_t kind) {
    PR_NOTICE("Attempting to restore trust center from backup.");
    if (ezspNetworkState() != ZB_NO_NETWORK) {
        PR_ERR("Cannot import TC data while network is up.");
        return ZB_INVALID_CALL;
    }

    const TAL_ZG_NWK_DATA_S present = present_identity();
    PR_NOTICE("####FILE networkFC:0x%08x, NCP networkFC:0x%08x.", backup.network_fc,
              present.network_fc);
    if (present.network_fc > backup.network_fc) {
        backup.network_fc = present.network_fc;
        PR_NOTICE("####USE NCP networkFC:0x%08x.", backup.network_fc);
    }
    backup.network_fc = raised(backup.network_fc, kind) & ~uint32_t{0xFFF};
    PR_NOTICE("@@@@Set networkFC:0x%08x.", backup.network_fc);

    rori_saveRecoveryInfo(backup, present);
    const int saved = rori_saveTcBackupToFile(backup);  // a full disk must not cost the network
    if (const EmberStatus status = rori_restoreTcFromBackup(backup)) return status;
    PR_NOTICE("Success:rori_restoreTcFromBackup.");
    return saved;
}

}  // namespace

int z3_slabs_SaveNcpInfo(bool refresh) {
    return refresh ? rori_saveNcpInfoRefresh() : rori_saveNcpInfoFull();
}

int z3_slabs_RestoreNcpInfo(uint8_t kind) {
    PR_NOTICE("Restoring zigbee network info backup from file.");
    TAL_ZG_NWK_DATA_S backup;
    if (const int ret = rori_loadRestoreDataFromFile(backup)) {
        PR_ERR("Error:rori_loadRestoreDataFromFile:%d.", ret);
        return ret;
    }
    const int ret = rori_restoreNcpInfo(backup, kind);
    tal_system_sleep(3000);  // the radio stores what it has been given
    ncpResetRequest();
    return ret;
}
