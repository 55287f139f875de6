#include "rori_z3/network/host_receiver.h"

#include <algorithm>
#include <atomic>

#include "rori_z3/command/status_query.h"
#include "rori_z3/command/window.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/frames/entry.h"
#include "rori_z3/frames/host_reports.h"
#include "rori_z3/frames/online.h"
#include "rori_z3/host_link.h"
#include "rori_z3/join/heartbeat.h"
#include "rori_z3/join/join.h"
#include "rori_z3/needs/replacement.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network/start.h"
#include "rori_z3/network_state.h"
#include "rori_z3/radio/radio.h"
#include "rori_z3/z3_work.h"
#include "runtime/bytes.h"
#include "runtime/tal_net.h"
#include "subdev/services/gw_msg_queue.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/join/rori_whitelist_mgr.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"

namespace {

constexpr unsigned REPEATS_LOGGED = 20;  // of one type in a row
constexpr uint16_t NO_MESSAGE_ID = 0xFFFF;

// Of the delay queue's two callbacks: for frames, and for other work.
std::atomic<uint16_t> frame_message = NO_MESSAGE_ID;
std::atomic<uint16_t> work_message = NO_MESSAGE_ID;

using WORK = std::function<void()>;

// --- handlers that have no other place

void on_frame(TY_APS_FRAME_S& frame) {
    const int ret = delay_queue_msg_report(std::move(frame));
    if (ret != 0) PR_ERR("delay_queue_msg_report op_ret:%d", ret);
}

template <bool NEED_SYNC>
void on_heard(const TY_APS_FRAME_S& frame) {
    rori_z3_dev_online_fresh_handle(frame, NEED_SYNC);
}

void ask_for_network() {
    (void)rori_z3_net_info_req();  // logs by itself; the answer also asks devices for their version
}

void count_backup_as_due() {
    if (fault_replace_is_enabled()) (void)fault_replace_backup_timer_start();  // logs by itself
}

void on_network_saved() {
    count_backup_as_due();
    ask_for_network();
}

void on_replacement_info(const TAL_ZG_NWK_INFO_S& net) {
    (void)rori_whitelist_report_network_info(net);  // the cloud asks again
    count_backup_as_due();
}

void on_radio_test(uint16_t packets) {
    PR_DEBUG("rf test result: %u packets", packets);
}

void on_heartbeat_time(const Z3_HEARTBEAT_TIME_S& told) {
    (void)rori_z3_lpdev_hb_time_handle(told);  // logs by itself
}

void on_echo() {
    (void)rori_z3_MsgSendToDbg(host_msg(FROM_HOST_E::debug_echo));  // logs by itself
}

// --- from a message to the work that it asks for; none: it is cut or out of range

struct RECEIVED_S {
    std::span<const uint8_t> payload;
    bool may_log;
};

template <class PAYLOAD, auto HANDLER>
WORK with(const RECEIVED_S& received) {
    PAYLOAD payload{};
    if (!host_decode(received.payload, payload)) return {};
    return [payload = std::move(payload)]() mutable { HANDLER(payload); };
}

template <auto HANDLER>
WORK bare(const RECEIVED_S&) {
    return HANDLER;
}

WORK time_answer(const RECEIVED_S& received) {
    return std::bind_front(rori_z3_time_sync_handle, received.may_log);
}

WORK frame_from_json(const RECEIVED_S& received) {
    PR_DEBUG("GW_SET_USER_CMD_SEND");
    const std::string json(ByteReader(received.payload).padded_text(received.payload.size()));
    return [json] { gw_user_cmd_send(json); };
}

// --- where it runs; these log a failure

int here(WORK work) {
    work();
    return 0;
}

int decoders(WORK work) {
    const int ret = gw_msg_queue_post_any(work_message, std::move(work));
    if (ret != 0) PR_ERR("gw_msg_queue_post_any err:%d", ret);
    return ret;
}

constexpr auto z3_work = z3_work_post;
constexpr auto cloud = z3_cloud_post;

struct ROW_S {
    FROM_HOST_E type;
    int (*run)(WORK);
    WORK (*read)(const RECEIVED_S&);
    const char* refusal = "Param is null.";
};

using enum FROM_HOST_E;
constexpr char NO_ROUTE_DATA[] = "Param is null or invalid len.";

// Most frequent first.
constexpr ROW_S MESSAGES[] = {
    {frame, here, with<TY_APS_FRAME_S, on_frame>},
    {heard, here, with<TY_APS_FRAME_S, on_heard<false>>},
    {heard_again, here, with<TY_APS_FRAME_S, on_heard<true>>},
    {group_scene, decoders, with<Z3_GROUP_SCENE_S, rori_z3_grp_scene_trigger>},

    {link_check, here, with<Z3_VERSION_S, rori_z3_link_check_recv>},
    {ncp_version, here, with<Z3_NCP_VER_S, rori_z3_coo_ver_recv>},
    {network_info, here, with<TAL_ZG_NWK_INFO_S, rori_z3_net_info_handle>},
    {channel, here, with<uint8_t, rori_z3_channel_recv>, "GET_RADIO_CHANNEL_RSP: invalid data"},
    {stack_up, z3_work, bare<ask_for_network>},
    {network_saved, cloud, bare<on_network_saved>},
    {replacement_info, cloud, with<TAL_ZG_NWK_INFO_S, on_replacement_info>},
    {time_request, z3_work, time_answer},
    {operate, z3_work, with<Z3_OPERATE_S, rori_host_system_operate_handle>,
     "rori_host_system_operate_handle parameter is NULL"},

    {joined, here, with<TY_Z3_DEV_IF_S, rori_z3_dev_join_handle>},
    {described, here, with<TY_Z3_DEV_IF_S, rori_z3_dev_des_read_end>},
    {changed, here, with<TY_Z3_DEV_IF_S, rori_z3_dev_rejoin_update>},
    {identify, z3_work, with<uint16_t, rori_z3_permit_stat_recv>},
    {rejoined, here, with<EUI64, rori_z3_dev_rejoin_recv>},
    {left, here, with<Z3_LEFT_S, rori_z3_user_dev_leave_recv>},
    {leave, cloud, with<TY_APS_FRAME_S, rori_z3_dev_leave_handle>},
    {leave_sent, cloud, with<Z3_LEAVE_SENT_S, rori_z3_leave_sent_recv>},
    {reset_result, z3_work, with<TY_APS_FRAME_S, rori_z3_reset_result_recv>},
    {heartbeat_time, z3_work, with<Z3_HEARTBEAT_TIME_S, on_heartbeat_time>},
    {device_log, cloud, with<Z3_DEVICE_LOG_S, rori_z3_log_seq_recv>},

    {ncp_updated, z3_work, with<uint8_t, rori_z3_coo_update_result>},
    {update_progress, z3_work, with<Z3_OTA_PROGRESS_S, rori_z3_dev_update_progress>},
    {update_end, z3_work, with<Z3_OTA_END_S, rori_z3_dev_update_result>},
    {mcu_version, z3_work, with<Z3_MCU_VERSION_S, rori_z3_mcu_ver_report>, "invalid parm."},
    {sdk_version, cloud, with<Z3_SDK_VERSION_S, rori_z3_sdk_ver_report>, "invalid parm."},

    {link_quality, here, with<Z3_LINK_QUALITY_S, rori_z3_neighbor_info_recv>, NO_ROUTE_DATA},
    {route, here, with<Z3_ROUTE_S, rori_z3_route_path_recv>, NO_ROUTE_DATA},
    {node_list, here, with<Z3_NODE_LIST_S, rori_z3_route_eui_pkg_recv>, NO_ROUTE_DATA},
    {scan, here, with<Z3_SCAN_S, rori_z3_scan_result_handle>, "param is invalid"},
    {radio_test, here, with<uint16_t, on_radio_test>},
    {debug_network_info, cloud, with<TAL_ZG_NWK_INFO_S, rori_z3_net_params_upload>},
    {echo, z3_work, bare<on_echo>},
    {device_limit, cloud, with<uint8_t, rori_z3_dev_limit_recv>},
    {user_command, z3_work, frame_from_json},
};

void dispatch(const TY_Z3_MSG_S& msg, bool may_log) {
    const ROW_S* row = std::ranges::find(MESSAGES, FROM_HOST_E(msg.type), &ROW_S::type);
    if (row == std::end(MESSAGES)) {
        PR_WARN("Waring: type: 0x%04x is ivaild.", unsigned(msg.type));
        return;
    }
    if (WORK work = row->read({msg.payload, may_log}))
        (void)row->run(std::move(work));
    else
        PR_ERR("%s type: 0x%04x, len: %zu", row->refusal, unsigned(msg.type), msg.payload.size());
}

void rori_z3_msg_recv_task(int fd) {
    uint32_t last_type = 0;
    unsigned repeats = 0;
    for (TY_Z3_MSG_S msg;;) {
        if (!host_channel_recv(fd, msg, -1)) continue;
        repeats = msg.type == last_type ? std::min(repeats + 1, REPEATS_LOGGED) : 0;
        last_type = msg.type;
        const bool may_log = repeats < REPEATS_LOGGED;
        if (may_log && msg.type != uint32_t(heard))
            PR_DEBUG("rev msg, type: 0x%04x.", unsigned(msg.type));
        dispatch(msg, may_log);
    }
}

int register_once(std::atomic<uint16_t>& message, MESSAGE_CB callback) {
    if (message != NO_MESSAGE_ID) return 0;
    uint16_t id = 0;
    const int ret = gw_msg_queue_reg_msgcb(std::move(callback), id);
    if (ret != 0) PR_ERR("slow_queue_reg_msgcb %d", ret);
    if (ret == 0) message = id;
    return ret;
}

int rori_z3_buff_module_msg_init() {
    const int ret = register_once(frame_message, [](MESSAGE_S& message) {
        rori_z3_dev_data_report(std::any_cast<TY_APS_FRAME_S&>(message.data));
    });
    if (ret != 0) return ret;
    return register_once(work_message,
                         [](MESSAGE_S& message) { std::any_cast<WORK&>(message.data)(); });
}

}  // namespace

int rori_z3_MsgCommInit() {
    if (const int ret = rori_z3_buff_module_msg_init(); ret != 0) {
        PR_ERR("rori_z3_buff_module_msg_init %d", ret);
        return ret;
    }
    const int fd = host_channel_open(Z3_DEVICE_LAYER_PORT);
    if (fd < 0) {
        PR_ERR("rori_hal_net_bind error.");
        return OPRT_COM_ERROR;
    }
    const int ret = tal_thread_start(
        {.stack_size = 8192, .priority = 5, .name = "ty_z3_msg", .is_shared = true},
        [fd] { rori_z3_msg_recv_task(fd); });
    if (ret == 0) return 0;
    PR_ERR("start thread fails %d", ret);
    (void)tal_net_close(fd);  // the next attempt tells if that has failed
    return ret;
}

int delay_queue_msg_report(TY_APS_FRAME_S received) {
    PR_FLOW(zb_flow::gateway_rcv, 0, " [ nodeId:0x%04x, devId:%s, seqNum:%u ]", received.nodeId,
            zb_eui64_text(received.eui64).c_str(), unsigned(received.seqNum));
    return gw_msg_queue_post_any(frame_message, std::move(received));
}
