#include "rori_z3/host_link.h"

#include "gw_cntl/dev_if.h"
#include "rori_z3/clusters.h"
#include "rori_z3/ids.h"
#include "rori_z3/needs/block_transfer.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/network_state.h"
#include "rori_z3/z3_work.h"
#include "runtime/tal_os.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr uint32_t PAUSE_MS = 100;
constexpr uint32_t BLOCK_PAUSE_MS = 20;
constexpr uint32_t FLOOD_PAUSE_MS = 180;  // more, for a frame that every router repeats

int send_to(uint16_t port, const TY_Z3_MSG_S& msg) {
    if (host_channel_send(port, msg) == 0) return 0;
    PR_ERR("umw send to  error.");
    return OPRT_COM_ERROR;
}

int send_frame(const TY_APS_FRAME_S& frame) {
    if (frame.data.size() > Z3_FRAME_DOWN_MAX) {
        PR_ERR("frame of %zu bytes is too long", frame.data.size());
        return OPRT_COM_ERROR;
    }
    // What fails later is logged there.
    if (Z3NoPause::is_held()) return z3_work_post([frame] { (void)send_frame(frame); });
    const int interval_ms = rori_zigbee_smb_get_sce_interval();
    TY_Z3_MSG_S msg = host_msg(TO_HOST_E::send_frame, frame);
    if (frame.clusterId == Z3_CLUSTER_BLOCK_TRANSFER) msg.delay = BLOCK_PAUSE_MS;
    if (interval_ms > 0) msg.delay = uint32_t(interval_ms);
    const int ret = rori_z3_MsgSendTo(msg);

    if (rori_z3_frame_floods(frame) && interval_ms <= 0) tal_system_sleep(FLOOD_PAUSE_MS);
    return ret;
}

}  // namespace

int rori_z3_MsgSendTo(const TY_Z3_MSG_S& msg) {
    if (Z3NoPause::is_held()) return z3_work_post([msg] { (void)rori_z3_MsgSendTo(msg); });
    const int ret = rori_z3_msg_send_unpaced(msg);
    if (ret == 0) tal_system_sleep(msg.delay ? msg.delay : PAUSE_MS);
    return ret;
}

int rori_z3_msg_send_unpaced(const TY_Z3_MSG_S& msg) {
    return send_to(Z3_HOST_PORT, msg);
}

int rori_z3_MsgSendToDbg(const TY_Z3_MSG_S& msg) {
    return send_to(Z3_DEBUG_PORT, msg);
}

int rori_z3_send_zcl(const TY_APS_FRAME_S& frame) {
    // It would wait in the host's socket, and switch a lamp hours later.
    if (!rori_z3_host_is_connected()) {
        PR_WARN("zigbee host is not connected, frame dropped");
        return OPRT_COM_ERROR;
    }
    Z3SentFrames::note(frame);
    if (frame.data.size() <= Z3_ONE_FRAME_BYTES) return send_frame(frame);

    const std::string id = zb_eui64_text(frame.eui64);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) {
        PR_ERR("don't found device! dev_id: %s.", id.c_str());
        return OPRT_COM_ERROR;
    }
    return rori_z3_uddd2_is_big_data(dev->uddd2) ? rori_svc_packet_send(frame) : send_frame(frame);
}

int rori_z3_host_counter_print() {
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::print_counters));
}

TY_APS_FRAME_S rori_z3_frame_to(const EUI64& eui64, uint16_t cluster, uint8_t cmd_type,
                                uint8_t cmd_id, std::vector<uint8_t> data) {
    return rori_z3_frame_like({.eui64 = eui64, .profileId = Z3_PROFILE_HA}, cluster, cmd_type,
                              cmd_id, std::move(data));
}

TY_APS_FRAME_S rori_z3_frame_like(const TY_APS_FRAME_S& to, uint16_t cluster, uint8_t cmd_type,
                                  uint8_t cmd_id, std::vector<uint8_t> data) {
    TY_APS_FRAME_S frame = to;
    frame.clusterId = cluster;
    frame.srcEp = frame.dstEp = 1;
    frame.cmdType = cmd_type;
    frame.cmdId = cmd_id;
    frame.data = std::move(data);
    return frame;
}
