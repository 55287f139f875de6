#include "zigbee_svc/devices/rori_z3_packet.h"

#include <atomic>

#include "rori_z3/needs/block_transfer.h"
#include "runtime/gw_thread_pool.h"
#include "runtime/job_thread.h"
#include "runtime/log_call.h"
#include "zigbee_svc/devices/packet_transfers.h"
#include "zigbee_svc/reliable/image_file.h"

namespace {

constexpr size_t MEMORY_MAX_BYTES = 2048;
constexpr uint32_t PACKET_ID_MAX = 65000;
constexpr uint64_t TICK_MS = 1000;

using WORK = std::function<void(PacketTransfers&)>;

struct STATE_S {
    std::atomic<uint32_t> packets = 0;
    std::atomic<bool> ready = false;  // the next two are set
    JobThread thread;
    TM_MSG_HANDLE timer;

    // Only in that thread.
    PacketTransfers transfers;
    bool is_ticking = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void run(const WORK& work) {
    STATE_S& st = state();
    work(st.transfers);
    if (!st.transfers.is_idle() && !std::exchange(st.is_ticking, true))
        LOG_CALL(gw_thread_pool_start_tm_msg(st.thread.handle(), st.timer, TICK_MS, TIMER_ONCE));
}

void on_tick() {
    state().is_ticking = false;
    run(&PacketTransfers::tick);
}

int post(WORK work) {
    const STATE_S& st = state();
    const int ret =
        st.ready ? st.thread.post([work = std::move(work)] { run(work); }) : OPRT_INVALID_PARM;
    if (ret != 0) PR_ERR("call gw_thread_pool_post_msg return %d", ret);
    return ret;
}

uint16_t packet_next_id() {
    return uint16_t(++state().packets % (PACKET_ID_MAX + 1));
}

}  // namespace

int rori_z3_packet_init() {
    STATE_S& st = state();
    if (st.ready) return 0;
    st.thread = JobThread({8192, 3, "rori_packet_trans"});
    int ret = st.thread.result();
    if (ret == 0) ret = gw_thread_pool_cr_tm_msg_hand(st.thread.handle(), on_tick, st.timer);
    st.ready = ret == 0;
    if (ret == 0)
        PR_DEBUG("rori svc packet init success!");
    else
        PR_ERR("ret:%d", ret);
    return ret;
}

int rori_svc_packet_send(const TY_APS_FRAME_S& frame) {
    return rori_svc_packet_send(frame, {.data = frame.data}, nullptr, {});
}

int rori_svc_packet_send(const TY_APS_FRAME_S& to, const PACKET_SRC_S& source, uint16_t* packet_id,
                         PACKET_PROGRESS_CB progress) {
    const bool is_file = !source.path.empty();
    if (!is_file && progress) {
        PR_ERR("param is invalid.");
        return OPRT_INVALID_PARM;
    }
    if (!is_file && (source.data.empty() || source.data.size() > MEMORY_MAX_BYTES)) {
        PR_ERR("len[%d] is invalid.", int(source.data.size()));
        return OPRT_COM_ERROR;
    }
    PACKET_TRANSFER_S transfer = {.key = {to.eui64, packet_next_id()},
                                  .head = {0, to.clusterId, to.cmdType > Z3_CMD_GLOBAL, to.cmdId},
                                  .is_file = is_file,
                                  .progress = std::move(progress)};
    if (!is_file) transfer.data.assign(source.data.begin(), source.data.end());
    if (packet_id) *packet_id = transfer.key.id;
    return post([transfer, path = source.path](PacketTransfers& transfers) mutable {
        if (transfer.is_file && image_file_read(path, transfer.data) != 0)
            PR_ERR("file check error.");
        transfers.send(std::move(transfer));
    });
}

int rori_svc_packet_recv(const TY_APS_FRAME_S& frame) {
    return post([frame](PacketTransfers& transfers) { transfers.receive(frame); });
}

int rori_svc_packet_cancel(std::string_view dev_id, uint16_t packet_id) {
    const std::optional<EUI64> device = z3_eui64_parse(dev_id);
    if (!device) return OPRT_INVALID_PARM;
    return post([key = PACKET_KEY_S{*device, packet_id}](PacketTransfers& transfers) {
        transfers.cancel(key);
    });
}
