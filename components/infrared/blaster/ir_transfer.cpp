/*
 * Sends the stored keys of remotes to their blasters as files, with one transfer at a time for
 * each blaster. A timer drives step(), which picks the remotes that are due and hands them to
 * begin(). The packet service answers through a callback that posts on_result(); that removes the
 * file, and end() settles the remote's state, replies and wakes the download. The map of running
 * transfers has no lock, so apart from ir_transfer_init() the functions belong on one thread.
 */
#include "infrared/blaster/ir_transfer.h"

#include <filesystem>
#include <map>

#include "gw_cntl/rori_iot_config.h"
#include "infrared/blaster/ir_commands.h"
#include "infrared/blaster/ir_download.h"
#include "infrared/blaster/ir_storage.h"
#include "rori_z3/needs/block_transfer.h"
#include "rori_z3/network_state.h"
#include "runtime/log_call.h"
#include "runtime/tal_file.h"
#include "storage/store_file.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "zigbee_svc/devices/rori_z3_packet.h"

namespace {

constexpr int64_t SOON_MS = 1000;
constexpr int64_t AGAIN_MS = 10'000;
constexpr size_t PATH_MAX_SIZE = 128;

struct TRANSFER_S {
    std::string vir_id;
    // Compared in on_result() and ir_transfer_cancel(), so that a transfer doesn't count for
    // another record, even one with the same vir_id.
    uint64_t number = 0;  // of its record
    uint16_t packet_id = 0;
};

void step();

struct STATE_S {
    IrTimer timer{step};
    std::map<std::string, TRANSFER_S> running;  // by blaster
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::string folder() {
    return std::filesystem::path(rori_get_config().cache_path) / "ir-files";
}

std::string file_of(const std::string& vir_id) {
    return folder() + '/' + vir_id;
}

// A remote that arrived but has a key_list goes to IR_WAITING, not IR_ON_BLASTER. The state is
// saved before the stored keys are destroyed: a stop in between leaves only spare keys, while the
// other order could leave a remote still to be sent without its keys.
void end(IR_REMOTE_S& remote, bool has_arrived) {
    remote.state = !has_arrived ? IR_SEND_FAILED : remote.key_list ? IR_WAITING : IR_ON_BLASTER;
    ir_remotes_save();
    if (has_arrived) LOG_CALL(ir_storage_destroy(remote.vir_id));
    ir_remotes_reply(IR_OPERATE_ADD, remote.dev_id, {&remote, 1});
    ir_download_within(SOON_MS);
}

void on_result(const std::string& dev_id, uint16_t packet_id, bool has_arrived) {
    STATE_S& st = state();
    const auto it = st.running.find(dev_id);
    if (it == st.running.end() || it->second.packet_id != packet_id) return;
    const TRANSFER_S transfer = st.running.extract(it).mapped();
    const std::string path = file_of(transfer.vir_id);
    if (rori_hal_fs_remove(path) != 0) PR_ERR("rm file [%s] error.", path.c_str());
    IR_REMOTE_S* remote = ir_remote_find(dev_id, transfer.vir_id);
    if (remote && remote->number == transfer.number) end(*remote, has_arrived);
    st.timer.within(SOON_MS);
}

int send_file(const IR_REMOTE_S& remote, const std::string& text) {
    const std::string path = file_of(remote.vir_id);
    if (path.size() > PATH_MAX_SIZE) {
        PR_ERR("param is invalid.");
        return OPRT_INVALID_PARM;
    }
    if (const int ret = replace_file(path, bytes_of(text))) {
        PR_ERR("fail to creat ir code file");
        return ret;
    }
    // Percentages before the end are ignored. The callback touches no state itself but posts the
    // result, so that send_file() has noted the packet id before on_result() looks for it.
    const auto progress = [dev_id = remote.dev_id](std::string_view, uint16_t packet_id,
                                                   int percent) {
        if (percent != PACKET_DONE && percent != PACKET_FAILED) return OPRT_OK;
        return ir_service_post([=] { on_result(dev_id, packet_id, percent == PACKET_DONE); });
    };
    TRANSFER_S transfer = {remote.vir_id, remote.number};
    const IR_COMMAND_E command = remote.has_few_keys ? IR_CMD_FILE_OF_KEYS : IR_CMD_FILE;
    const int ret = rori_svc_packet_send(ir_command_frame(remote.dev_id, command), {.path = path},
                                         &transfer.packet_id, progress);
    if (ret == OPRT_OK)
        state().running[remote.dev_id] = transfer;
    else
        (void)rori_hal_fs_remove(path);  // else the next start does
    return ret;
}

void begin(IR_REMOTE_S& remote) {
    std::string text;
    if (const int ret = ir_storage_code_file(remote.vir_id, text)) {
        PR_ERR("ir_storage_read_all error:%d.", ret);
        remote.state = IR_WAITING;  // the cloud has them still
        remote.key_list.reset();
        ir_download_within(AGAIN_MS);
    } else if (send_file(remote, text) == OPRT_OK) {
        remote.state = IR_SENDING;
    } else {
        return end(remote, false);
    }
    ir_remotes_save();
}

bool can_be_reached(const std::string& dev_id) {
    bool is_online = true;  // also when nobody knows
    (void)gw_subdev_is_online(dev_id, is_online);
    return is_online && rori_z3_host_is_connected() && ir_blaster_exists(dev_id);
}

void step() {
    STATE_S& st = state();
    // A cancelled transfer stays in the map until its result reaches on_result(), so the blaster
    // gets no second file before that.
    for (const auto& [dev_id, transfer] : st.running)
        if (!can_be_reached(dev_id)) LOG_CALL(rori_svc_packet_cancel(dev_id, transfer.packet_id));
    for (IR_REMOTE_S& remote : ir_remotes()) {
        // IR_SENDING without a running transfer is a remote whose sending was cut short, for
        // instance by a restart; it starts over from the stored keys. The timer is set again while
        // such remotes are left, so offline blasters get another try.
        if (remote.state != IR_DOWNLOADED && remote.state != IR_SENDING) continue;
        st.timer.within(AGAIN_MS);
        if (!st.running.contains(remote.dev_id) && can_be_reached(remote.dev_id)) begin(remote);
    }
}

}  // namespace

int ir_transfer_init() {
    const std::string path = folder();
    std::error_code error;  // then the folder can't be made
    // Files of an earlier run belong to no transfer any more. mkdir() makes only the last level,
    // so the cache path itself must exist.
    std::filesystem::remove_all(path, error);
    if (mkdir(path.c_str(), 0700) == 0) return OPRT_OK;
    PR_ERR("create file flod [%s] error.", path.c_str());
    return OPRT_COM_ERROR;
}

void ir_transfer_within(int64_t ms) {
    state().timer.within(ms);
}

void ir_transfer_cancel(const IR_REMOTE_S& remote) {
    const auto it = state().running.find(remote.dev_id);
    if (it != state().running.end() && it->second.number == remote.number)
        LOG_CALL(rori_svc_packet_cancel(remote.dev_id, it->second.packet_id));
}
