/*
 * Brings the co-processor into service and does so again whenever the link fails. The init parses
 * the options, installs the hooks, runs one start and loads the tables; from then on the tick
 * reads the link, fetches callbacks and runs timed events. A start goes through link, version,
 * pending firmware, configuration and network, and reports ready only when all have passed.
 * Failures meet in reset_pending, and the tick that next looks at it runs the start again.
 */
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"

#include "platform/zigbee/ezsp.h"
#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/local_clusters.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/files/host_storage.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/ezsp_link.h"
#include "tal_zigbee_host_slabs/ncp/gp_pairing.h"
#include "tal_zigbee_host_slabs/ncp/gp_switches.h"
#include "tal_zigbee_host_slabs/ncp/handlers.h"
#include "tal_zigbee_host_slabs/ncp/host_tables.h"
#include "tal_zigbee_host_slabs/ncp/ncp_config.h"
#include "tal_zigbee_host_slabs/ncp/ncp_update.h"
#include "tal_zigbee_host_slabs/ncp/serial_options.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"

namespace {

constexpr uint8_t MESH_STACK = 2;
constexpr uint16_t PACKAGED_VERSION = 0x1008;  // older firmware is replaced by the packaged one
constexpr int ERRNO_NO_NCP = 1;
// The bound keeps a busy network from holding up the timed events; what is left waits for the next
// tick.
constexpr int FETCHES_MAX = 64;  // callbacks in one tick

// Pauses before a start that has failed is tried again.
constexpr uint32_t RETRY_MS = 1000, UNREACHABLE_MS = 3000, UNUSABLE_MS = 10000;
constexpr uint32_t REBOOT_MS = 3000;

bool reset_pending = false;
unsigned resets = 0;

void set_hooks() {
    ZB_KIT_HOOKS_S& hooks = zb_hooks();
    hooks.send_command = serialSendCommand;
    hooks.response_received = serialResponseReceived;
    hooks.error = ezspErrorHandler;
    hooks.reset_pending = [] { return reset_pending; };
    hooks.cluster_command = clusterSpecificCommandDispatch;
    hooks.ota_command = commandParse;
    hooks.gp_pairing = gpClusterCommandParse;
    hooks.gp_heard = gp_switches_heard;
    hooks.mfglib_rx = mfglibTestRxCallback;
    hooks.send_done = tal_zg_msg_sent_handler;
    hooks.node_state = deviceTableUpdateState;
    hooks.network_down = deviceTableNetworkDown;
    hooks.table_changed = [](ZB_TABLE_E table) {
        table == ZB_TABLE_E::devices ? deviceTableSave() : iasZoneTableSave();
    };
}

void try_again_after(uint32_t pause_ms) {
    ncpResetRequest();
    tal_system_sleep(pause_ms);
}

// The gateway goes on without its radio, so no reboot is asked for.
void on_unreachable(int status) {
    PR_ERR("ERROR: ezspInit failed 0x%x", status);
    // A co-processor that is stuck in its bootloader does not answer either, so a stored image is
    // tried first. After a done, the reset and the reboot have been requested already.
    if (ncpBackupForceUpdate() == NCP_UPDATE_E::done) return;
    try_again_after(UNREACHABLE_MS);
    (void)tal_zg_host_errno(ERRNO_NO_NCP);
}

void print_stack_version() {
    std::vector<uint8_t> value;
    (void)ezspGetValue(ZB_VALUE_VERSION_INFO, value);  // then it is too short
    // The answer is a little-endian build number and five single bytes, 7 in all. A shorter one
    // makes in.ok() false, and the start goes on regardless.
    ByteReader in(value);
    const uint16_t build = in.le16();
    const auto parts = in.array<5>();
    if (in.ok()) {
        PR_NOTICE("stack ver. [%u.%u.%u.%u type %u build %u]", parts[0], parts[1], parts[2],
                  parts[3], parts[4], build);
    } else {
        PR_ERR("stack ver error.");
    }
}

// Firmware that does not tell it is older than any that does: 0.
uint16_t read_firmware_version() {
    uint16_t maker = 0, version = 0;
    const EmberStatus status = ezspGetXncpInfo(maker, version);
    PR_NOTICE("Ezsp Config: get ncp info status:%d: manufacturer ID:0x%2x version:0x%2x.", status,
              maker, version);
    return version;
}

// For the device's other software.
void write_version_flag(uint16_t version) {
    // 0x1008 gives ncp_ver65_1_0_8_flag: the top four bits, the next four, then the low byte.
    const std::string path =
        tal_zg_host_storage_get().tmp_dir +
        uni_format("ncp_ver65_%d_%d_%d_flag", version >> 12, version >> 8 & 0x0F, version & 0xFF);
    if (replace_file(path, bytes_of("1\n")) == 0) PR_DEBUG("creat flag file: %s.", path.c_str());
}

int reset_and_count() {
    // Cleared before the start, because a start that fails sets it again; clearing it afterwards
    // would lose that request.
    reset_pending = false;
    emAfResetAndInitNCP();
    ++resets;
    PR_NOTICE("emAfResetAndInitNCP:%u.", resets);
    int32_t count = 0;
    const int ret = tal_zg_host_ncp_rst_count_get(count);
    // Added as unsigned, since a signed sum would overflow at 2147483647. A failing get or set
    // becomes the tick's result.
    return ret != 0 ? ret : tal_zg_host_ncp_rst_count_set(int32_t(uint32_t(count) + 1));
}

}  // namespace

int rori_zg_host_af_main_init(std::span<const std::string> argv) {
    tal_zg_host_path_print();
    if (!ncpSerialOptionsParse(argv)) return 1;
    std::string reason;
    const int code = tal_system_get_reset_reason(&reason);
    PR_NOTICE("Reset info: %d (%s)", code, reason.c_str());

    // The start can already reach the hooks, so they come first. Its outcome is not checked:
    // without a radio a reset is pending, and the first tick tries again.
    set_hooks();
    emAfResetAndInitNCP();
    tal_zg_host_af_post_init();
    (void)slabs_host_LPJ_start();  // logs its failure; devices then join the usual way
    return 0;
}

int rori_zg_host_af_tick() {
    if (!reset_pending) {
        ezspTickStep();
        for (int i = 0; i < FETCHES_MAX && ezspCallbackPending(); ++i) ezspCallback();
    }
    // Asked a second time because the link step or a callback may have requested a reset. Timed
    // events then wait for a later tick.
    if (reset_pending) return reset_and_count();
    zb_events_run();
    return 0;
}

int ncpResetRequest() {
    // Several requests before the tick make one reset and one log line.
    if (!reset_pending) PR_NOTICE("Will reset ncp.");
    reset_pending = true;
    return 0;
}

void emAfResetAndInitNCP() {
    host_ncp_ready_set(false);
    if (const int status = ezspInit()) return on_unreachable(status);
    if (emAfCliVersionCommand() != NCP_VERSION_USABLE) {
        PR_ERR("emAfCliVersionCommand error.");
        return;
    }
    // Comes after the version check, since the launch command needs an agreed protocol. A flashing
    // closes the link, so the next line ends the start; with the link still up, the start goes on.
    ncpBackupForceUpdate();
    if (!ezspConnected()) return;

    const uint16_t version = read_firmware_version();
    ncpConfigure();
    if (!ezspConnected()) return;
    // A network that did not start would pass for one that is lost.
    if (const EmberStatus status = zb_framework_start()) {
        PR_ERR("the network does not start: 0x%02x", status);
        return try_again_after(RETRY_MS);
    }
    (void)ezspSendManyToOneRouteRequest(ZB_HIGH_RAM_CONCENTRATOR, ZB_RADIUS);  // if there is one
    ncpConfigPrint();
    if (!ezspConnected()) return;

    host_ncp_ready_set(true);
    ncpPostStartVersionCheck(version);
}

int emAfCliVersionCommand() {
    ZB_VERSION_S version;
    if (ezspVersion(ZB_EZSP_VERSION, version) != ZB_OK) {
        try_again_after(RETRY_MS);
        return NCP_VERSION_MISMATCH;
    }
    if (version.stack_type != MESH_STACK) {
        PR_ERR("ERROR: stack type 0x%x is not expected!", version.stack_type);
        try_again_after(RETRY_MS);
        return NCP_VERSION_WRONG_STACK;
    }
    if (version.protocol == ZB_EZSP_VERSION) {
        zb_ezsp_speak(ZB_EZSP_VERSION);
        PR_NOTICE("ezsp ver: 0x%x stack type :0x%x stack ver:[0x%2x]", version.protocol,
                  version.stack_type, version.stack_version);
        print_stack_version();
        return NCP_VERSION_USABLE;
    }

    PR_ERR("ERROR: NCP EZSP protocol version of 0x%x does not match Host version 0x%x.",
           version.protocol, ZB_EZSP_VERSION);
    // The protocol is passed on so that the old firmware understands the launch command. A
    // flashing has requested the reset itself, so this path only pauses.
    if (ncpBackup65ForceUpdate(version.protocol) == NCP_UPDATE_E::done) {
        PR_NOTICE("update ncp,will reboot.");
        tal_system_sleep(REBOOT_MS);
        return NCP_VERSION_FLASHED;
    }
    PR_ERR("ncp error.");
    try_again_after(UNUSABLE_MS + RETRY_MS);
    return NCP_VERSION_MISMATCH;
}

void ncpPostStartVersionCheck(uint16_t firmware_version) {
    // From 0x1008 on the package is removed, or a later start that gets no answer would flash it.
    // Older firmware, such as 0x1007, is updated from the package if there is one; when that
    // closes the link, the start ends without flag file or callback.
    if (firmware_version >= PACKAGED_VERSION) {
        if (ncpPackagePresent()) ncpPackageRemove();
    } else if (ncpPackagePresent()) {
        PR_NOTICE("ncp ver:0x%04x, host ncp ver:0x%04x.", firmware_version, PACKAGED_VERSION);
        ncpBackup65ForceUpdate();
        if (!ezspConnected()) return;
    }
    write_version_flag(firmware_version);
    zb_call(host_operate_cbs().ncp_reset_init_flag, uint8_t{1});
    PR_NOTICE("ncp start success.");
}

void ezspErrorHandler(int status) {
    PR_ERR("ERROR: ezspErrorHandler 0x%x", status);
    if (status == EZSP_ERROR_QUEUE_FULL) return;
    ezspClose();
    host_ncp_ready_set(false);
    ncpResetRequest();
}

// The init runs this after the first start, with or without a radio. The tick's resets do not
// repeat it, so the tables in memory carry over.
void tal_zg_host_af_post_init() {
    deviceTableLoad();
    iasZoneTableLoad();
    unsettled_load();
    nwkKeyUpdatePeriodicInit();
    zb_local_clusters_start();
    z3_slabs_WriteLocalBasicAttrs();
}
