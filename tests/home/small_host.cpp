// The smallest Zigbee host: the radio kit with a few hooks, on "/dev/ttyS1".
//
// It takes one order a line, and logs what it hears:
//   form | leave | open | toggle ID | watch ID (a sensor) | offer ID | flash [CHANGE] | key
// `offer` and `flash` take the downloaded images. With CHANGE the power is cut at
// that change of the disk.
#include <unistd.h>

#include <map>
#include <sstream>
#include <utility>

#include "platform/zigbee/ezsp_commands.h"
#include "platform/zigbee/network_creator.h"
#include "platform/zigbee/ota_server.h"
#include "platform/zigbee/zcl.h"
#include "runtime/plat_wait.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/files/host_storage.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/handlers.h"
#include "tal_zigbee_host_slabs/ncp/host_tables.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"
#include "tal_zigbee_host_slabs/ncp/ncp_update.h"
#include "tal_zigbee_host_slabs/ncp/serial_link.h"
#include "tests/temp_dir.h"

namespace {

constexpr char DEVICES_FILE[] = "/rori/small_host_devices";

// Ten bytes for each device, the node ID with its low byte first and then the eight of the EUI64,
// so three devices take 30. There is no header or count: load_devices reads until nothing is left.
int save_devices(std::span<const TAL_ZG_DEVICE_TABLE_S> entries) {
    ByteWriter out;
    for (const auto& entry : entries) out.le16(entry.node_id).bytes(entry.eui64);
    return replace_file(DEVICES_FILE, out.view());
}

std::vector<TAL_ZG_DEVICE_TABLE_S> load_devices() {
    const std::string file = file_text(DEVICES_FILE);
    std::vector<TAL_ZG_DEVICE_TABLE_S> entries;
    // The members in braces are evaluated from left to right, so the ID is read before the
    // address, as it was written.
    for (ByteReader in(file); in.left() > 0;)
        entries.push_back({.node_id = in.le16(), .eui64 = in.array<8>()});
    return entries;
}

void on_join(const ZB_JOIN_S& join) {
    // A device that joins again keeps its one entry and gets no second.
    if (!zb_device_by_eui64(join.eui64))
        *zb_device_first_free() = {.node_id = join.node, .eui64 = join.eui64};
    deviceTableSave();
    PR_NOTICE("joined %s", zb_eui64_text(join.eui64).c_str());
}

void on_command(const ZB_COMMAND_S& command) {
    // Zeroed, so that a sender missing from the table can't put stray bytes into the log.
    EUI64 eui64{};
    emberAfDeviceTableGetEui64FromNodeId(command.sender, eui64);
    PR_NOTICE("heard %s %04x %02x %s", zb_eui64_text(eui64).c_str(), command.aps.cluster,
              command.id, uni_hex_to_ascs(command.payload).c_str());
}

// Goes through the whole table by the text form of the address, the same form that the log prints.
// An unknown ID gives ZB_NO_NODE.
uint16_t node_of(const std::string& id) {
    for (const auto& entry : zb_device_table())
        if (zb_eui64_text(entry.eui64) == id) return entry.node_id;
    return ZB_NO_NODE;
}

int toggle(const std::string& id) {
    ZB_APS_S aps{.cluster = 0x0006, .source_endpoint = 1, .destination_endpoint = 1};
    // Frame control 0x11 means a command of the cluster that wants no default response, and 0x02
    // is "toggle" in the on/off cluster.
    return emberAfSendUnicast(node_of(id), aps, zb_zcl_frame(0x11, 0x02, {}));
}

int offer(const std::string& id) {
    const auto image = zb_ota_open(tal_zg_host_storage_get().dev_image);
    // An image that can't be opened gives -1, and nothing is sent.
    return image ? zb_ota_notify(*image, node_of(id), 1) : -1;
}

int flash(const std::string& change) {
    // Without CHANGE the text is empty and atoi gives 0, the value that also turns the fault off
    // below. "flash 3" ends the program at the third change.
    store_fault_set(std::atoi(change.c_str()), STORE_FAULT_E::exit);
    const int done = ncpBootloadLaunch(tal_zg_host_storage_get().ncp_image);
    // Turned off again, so that later file changes, such as a saved device table, aren't counted.
    store_fault_set(0, STORE_FAULT_E::exit);
    return done ? 0 : -1;
}

int note_key(const std::string&) {
    ZB_KEY_INFO_S info;
    const EmberStatus status = ezspGetKey(EMBER_CURRENT_NETWORK_KEY, info);
    // The history is touched only when the radio has handed over its key; otherwise its status
    // becomes the result.
    return status != ZB_OK ? status : tal_zg_host_nwk_key_history_add(info.key, info.sequence);
}

void obey(const std::string& line) {
    using Word = const std::string&;
    // One signature for all orders, so those that need no argument ignore it.
    static const std::map<std::string, int (*)(Word)> ORDERS = {
        {"form", [](Word) { return emberAfPluginNetworkCreatorStart(true); }},
        {"leave", [](Word) { return ezspLeaveNetwork(); }},
        {"open", [](Word) { return networkCreatorSecurityOpen(3000); }},
        {"toggle", toggle},
        {"watch", [](Word id) { return zb_ias_write_cie_address(node_of(id), 1); }},
        {"offer", offer},
        {"flash", flash},
        {"key", note_key},
    };
    std::string order, argument;
    std::istringstream(line) >> order >> argument;
    // The order must be in the table, because at() throws for any other. A missing argument
    // arrives as an empty string.
    const int result = ORDERS.at(order)(argument);
    PR_NOTICE("%s gives %d", order.c_str(), result);
}

}  // namespace

int main() {
    rori_base_utilities_init();
    rcd_db_init("/rori/");
    // The hooks are set before the start below, so that what the start itself calls finds them.
    host_operate_cbs().device_table_save = save_devices;
    host_operate_cbs().device_table_load = load_devices;
    zb_hooks().trust_center_join = on_join;
    zb_hooks().pre_command = on_command;
    zb_hooks().stack_status = [](EmberStatus status) { PR_NOTICE("network %02x", status); };
    const std::string argv[] = {"small_host", "-p", "/dev/ttyS1"};
    if (rori_zg_host_af_main_init(argv) != 0) return 1;

    for (std::string line;;) {
        pollfd fds[] = {{STDIN_FILENO, POLLIN, 0}, {ncpSerialWakeFd(), POLLIN, 0}};
        // Sleeps until input, a sign from the serial side or the next timer. A deadline that has
        // passed, say 30 ms ago, would give -30, which poll takes as endless, so the wait is at
        // least 0.
        plat_poll(fds, std::max<int64_t>(zb_next_deadline() - plat_now_ms(), 0));
        // Runs on every turn, typed input or not, since the stack's timers and the radio's data
        // are served here.
        rori_zg_host_af_tick();
        if (fds[0].revents == 0) continue;
        char c = 0;
        // One byte a turn and no buffer: lines already taken into a buffer would no longer wake
        // the poll. End of input ends the program.
        if (::read(STDIN_FILENO, &c, 1) != 1) _exit(0);
        line += c;
        // The line is emptied before it is obeyed, so the next one starts clean.
        if (c == '\n') obey(std::exchange(line, {}));
    }
}
