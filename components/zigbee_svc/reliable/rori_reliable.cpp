#include "zigbee_svc/reliable/rori_reliable.h"

#include <mutex>
#include <set>

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/dp_record.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/needs/mcu.h"
#include "rori_z3/payload_log.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_work.h"
#include "runtime/log_call.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_report.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/locks/auth_key.h"
#include "zigbee_svc/locks/rori_encrypt.h"
#include "zigbee_svc/locks/rori_reliable_fingerprint.h"
#include "zigbee_svc/reliable/reports.h"
#include "zigbee_svc/reliable/rori_reliable_mcu.h"
#include "zigbee_svc/reliable/rori_reliable_trd_dev.h"

namespace {

constexpr size_t PAYLOAD_MAX_BYTES = 1198;
constexpr uint8_t NET_STAT_SENDS = 5;

struct STATE_S {
    std::mutex mtx;                                     // guards the set
    std::set<std::pair<std::string, uint8_t>> waiting;  // whose command has yet to be answered
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

LOCK_ENCRYPT_E encrypt_of(uint32_t uddd) {
    return rori_z3_uddd_is_encrypt(uddd) ? LOCK_ENCRYPTED : LOCK_PLAIN;
}

// --- the data points of locks

enum FAMILY_E : uint8_t { COMMON = 1, FINGER = 2, SUBTYPE_4 = 4, ALL = 7 };
constexpr uint8_t DP_FINGER_TASK = 44;

struct DP_CLASS_S {
    uint8_t families;
    uint8_t first_dp, last_dp;
    uint8_t cmd;
    bool priority;
    uint8_t max_send;
    LOCK_ACK_E ack_type;  // unless ACK_DROP, the lock sends this DP only as a result
};

constexpr DP_CLASS_S PLAIN_DP = {ALL, 0, 255, RELIABLE_DP_SET, true, 0, ACK_DROP};
constexpr DP_CLASS_S LOCK_DPS[] = {
    {ALL, 91, 100, RELIABLE_DP_SEND, false, 2, ACK_DROP},
    {FINGER | SUBTYPE_4, 8, 8, RELIABLE_DP_SEND, false, 0, ACK_DROP},
    {FINGER, 2, 7, RELIABLE_DP_SET, false, 3, ACK_TO_CLOUD},
    {COMMON, 21, 21, RELIABLE_DP_SET, true, 2, ACK_HAND_BACK},
    {COMMON, 40, 40, RELIABLE_DP_SET, true, 2, ACK_HAND_BACK},
    {COMMON, 22, 22, RELIABLE_DP_SET, false, 3, ACK_TO_CLOUD},
    {COMMON, 24, 28, RELIABLE_DP_SET, false, 3, ACK_TO_CLOUD},
    {COMMON, 39, 39, RELIABLE_DP_SET, false, 3, ACK_TO_CLOUD},
};

// 0: no encrypted lock.
uint8_t family_of(uint32_t uddd) {
    if (!rori_z3_uddd_is_encrypt_lock(uddd)) return 0;
    const uint8_t subtype = rori_z3_uddd_subtype(uddd);
    return subtype == 3 ? FINGER : subtype == 4 ? SUBTYPE_4 : COMMON;
}

const DP_CLASS_S& class_of(uint32_t uddd, uint8_t dpid) {
    for (const DP_CLASS_S& row : LOCK_DPS)
        if (row.families & family_of(uddd) && dpid >= row.first_dp && dpid <= row.last_dp)
            return row;
    return PLAIN_DP;
}

// A lock opens each time, though the value stays the same.
bool is_event(std::string_view dev_id, uint8_t dpid) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(dev_id);
    return dev && class_of(dev->uddd, dpid).ack_type == ACK_HAND_BACK;
}

// Each repeat of the engine would be a new command here, and open a door again.
void take_from_engine(std::string_view dev_id, std::span<const uint8_t> records) {
    for (ByteReader in(records); in.left() >= Z3_DP_HEAD_BYTES;)
        (void)rori_iot_ext_dp_cntl_clear_flag(dev_id, rori_z3_dp_record_read(in).dpid);  // or none
}

// --- handlers

using HANDLER = int (*)(const DEV_IF_S& dev, TY_APS_FRAME_S& frame);
using PAYLOAD_HANDLER = int (*)(const DEV_IF_S& dev, std::span<const uint8_t> payload);

template <PAYLOAD_HANDLER handle>
int here(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    return handle(dev, frame.data);
}

bool start_waiting(const std::string& id, uint8_t cmd) {
    const std::lock_guard lock(state().mtx);
    return state().waiting.emplace(id, cmd).second;
}

void stop_waiting(const std::string& id, uint8_t cmd) {
    const std::lock_guard lock(state().mtx);
    state().waiting.erase({id, cmd});
}

// For what sends or writes. All devices share the thread, and an unlock may wait behind: so
// what a device asks again before its turn is dropped.
template <PAYLOAD_HANDLER handle>
int later(const DEV_IF_S& sender, TY_APS_FRAME_S& frame) {
    if (!start_waiting(sender.id, frame.cmdId)) return 0;
    const auto answer = [id = sender.id, cmd = frame.cmdId, payload = frame.data] {
        stop_waiting(id, cmd);
        const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
        if (const int ret = dev ? handle(*dev, payload) : OPRT_NOT_FOUND)
            PR_ERR("command 0x%02x of %s, ret:%d", cmd, id.c_str(), ret);
    };
    const int ret = z3_work_post(answer);
    if (ret != 0) stop_waiting(sender.id, frame.cmdId);
    return ret;
}

int pass(const DEV_IF_S&, TY_APS_FRAME_S& frame) {
    frame.data.erase(frame.data.begin(), frame.data.begin() + RELIABLE_SEQ_BYTES);
    return OPRT_RELIABLE_PASS;
}

int to_session(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    if (frame.data.size() > PAYLOAD_MAX_BYTES) {
        PR_ERR("p_len:%d error", int(frame.data.size()));
        return OPRT_INVALID_PARM;
    }
    const int ret = rori_encrypt_recv(dev, frame.cmdId, frame.data);
    if (frame.cmdId == RELIABLE_DP_QUERIED) frame.queryFlag = GATEWAY_QUERY_TYPE;
    return ret == OPRT_RELIABLE_PASS ? pass(dev, frame) : ret;
}

int dp_data(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    const uint8_t dpid = frame.data[RELIABLE_SEQ_BYTES];
    const bool is_result = class_of(dev.uddd, dpid).ack_type != ACK_DROP;
    PR_DEBUG("uddd:%x, dp:%d, %d", unsigned(dev.uddd), dpid, is_result);
    return is_result ? to_session(dev, frame) : pass(dev, frame);
}

int report(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    return rori_reliable_dp_rept_process(frame, dev);
}

// --- who may send a command

bool anybody(const DEV_IF_S&) {
    return true;
}
bool has_auth_key(const DEV_IF_S& dev) {
    return rori_z3_uddd_is_encrypt(dev.uddd) && rori_z3_uddd_has_authkey(dev.uddd);
}
bool keyed(const DEV_IF_S& dev) {
    return rori_z3_uddd_is_encrypt(dev.uddd) && gw_encrypt_is_keyed(ENCRYPT_CTX_RORI, dev.id);
}
bool bridge(const DEV_IF_S& dev) {
    return rori_z3_uddd_is_bridge(dev.uddd);
}

struct COMMAND_S {
    uint8_t id;
    uint8_t least_bytes;  // with the sequence number
    bool (*may_send)(const DEV_IF_S& dev);
    HANDLER handle;
    int too_short = OPRT_INVALID_PARM;
};

constexpr COMMAND_S dp_command(uint8_t id) {
    return {id, RELIABLE_SEQ_BYTES + Z3_DP_HEAD_BYTES, anybody, dp_data, OPRT_COM_ERROR};
}

constexpr COMMAND_S COMMANDS[] = {
    dp_command(0x01),
    dp_command(0x02),
    dp_command(RELIABLE_DP_QUERIED),
    dp_command(0x06),
    dp_command(0x0A),
    dp_command(0x0B),
    {RELIABLE_MCU_VERSION, 3, anybody, later<rori_reliable_mcu_ver_update>},
    {RELIABLE_MCU_BLOCK_REQ, 16, anybody, later<rori_reliable_mcu_ug_block_req>},
    {RELIABLE_MCU_RESULT, 3, anybody, later<rori_reliable_mcu_ug_result>},
    {RELIABLE_DYNAMIC_KEY, 2, anybody, to_session},
    {RELIABLE_BASE_KEY, 2, anybody, to_session},
    {RELIABLE_RANDOM, 2, anybody, to_session},
    {RELIABLE_REPORT, 7, anybody, report},
    {RELIABLE_TIME, 2, anybody, later<rori_reliable_sync_time>},
    {RELIABLE_NET_STAT, 2, anybody, later<rori_send_reliable_net_stat>},
    {RELIABLE_ANSWER, 2, anybody, to_session},
    {RELIABLE_CHILD_ADDED, 3, bridge, here<rori_reliable_trd_dev_add>},
    {RELIABLE_CHILD_DELETED, 3, bridge, here<rori_reliable_trd_dev_del>},
    {RELIABLE_CHILD_DATA, 6, bridge, pass, OPRT_COM_ERROR},
    {RELIABLE_AUTH_REQ, 4, has_auth_key, here<rori_encrypt_authkey_get>},
    {RELIABLE_AUTH_CHECK, 2, has_auth_key, here<rori_encrypt_authkey_check>},
    {RELIABLE_DYNAMIC_KEY_REQ, 2, anybody, to_session},
    {RELIABLE_REMOTE_PWD, 2, keyed, here<rori_reliable_remote_pwd_create>},
    {RELIABLE_FINGER_BLOCK_REQ, 12, keyed, later<rori_reliable_finger_block_data_rep>},
    {RELIABLE_FINGER_RESULT, 4, keyed, here<rori_reliable_finger_send_result>},
    {RELIABLE_WEATHER_REQ, 2, anybody, pass},
};

}  // namespace

void rori_reliable_subscribe() {
    LOG_CALL(sf_event_dp_register_cb(is_event));
}

int rori_reliable_cmd_process(const DEV_IF_S& dev, TY_APS_FRAME_S& frame) {
    if (frame.data.size() < RELIABLE_SEQ_BYTES) return OPRT_INVALID_PARM;
    rori_z3_print_payload(dev.id, frame.data, "p_buffer");
    const auto row = std::ranges::find(COMMANDS, frame.cmdId, &COMMAND_S::id);
    if (row == std::end(COMMANDS)) {
        PR_ERR("unknow command:%d", frame.cmdId);
        return OPRT_NOT_FOUND;
    }
    if (!row->may_send(dev)) {
        PR_ERR("%s may not send command 0x%02x", dev.id.c_str(), frame.cmdId);
        return OPRT_NOT_SUPPORTED;
    }
    if (frame.data.size() >= row->least_bytes) return row->handle(dev, frame);
    PR_ERR("p_len:%d error", int(frame.data.size()));
    return row->too_short;
}

int rori_reliable_dp_data_down(uint32_t uddd, std::span<const uint8_t> records,
                               const TY_APS_FRAME_S& to) {
    if (records.size() < Z3_DP_HEAD_BYTES) return OPRT_INVALID_PARM;
    const std::string dev_id = zb_eui64_text(to.eui64);
    const uint8_t dpid = records[0];
    if (family_of(uddd) == FINGER && dpid == DP_FINGER_TASK)
        return rori_reliable_finger_task_add(dev_id, records);

    const DP_CLASS_S& how = class_of(uddd, dpid);
    if (how.max_send > 0) take_from_engine(dev_id, records);
    return gw_process_cmd({.dev_id = dev_id,
                           .cmd = how.cmd,
                           .data = ByteWriter().be16(0).bytes(records).take(),
                           .dpid = dpid,
                           .encrypt = encrypt_of(uddd),
                           .priority = how.priority,
                           .max_send = how.max_send,
                           .ack_type = how.ack_type});
}

int rori_reliable_sync_time(const DEV_IF_S& dev, std::span<const uint8_t> request) {
    if (uni_time_check_time_zone_sync() != 0) {
        PR_ERR("Time zone is not synchronized");
        return OPRT_COM_ERROR;
    }
    if (uni_time_check_time_sync() != 0) {
        PR_ERR("Time is not synchronized");
        return OPRT_COM_ERROR;
    }
    const int zone_s = uni_get_time_zone_seconds();
    const TIME_S utc = uni_time_get_posix();
    const auto local = TIME_S(int64_t(uni_time_get_sum_posix()) + zone_s);
    PR_DEBUG("time:%u, time_local:%u, time_zone:%d", unsigned(utc), unsigned(local), zone_s);
    return gw_process_cmd(
        {.dev_id = dev.id,
         .cmd = RELIABLE_TIME,
         .data = ByteWriter().be16(ByteReader(request).be16()).be32(utc).be32(local).take(),
         .encrypt = encrypt_of(dev.uddd),
         .priority = true,
         .keep_seq = !request.empty()});
}

int rori_send_reliable_net_stat(const DEV_IF_S& dev, std::span<const uint8_t> request) {
    const bool has_cloud = get_gw_nw_stat() == NET_CLOUD;
    PR_DEBUG("net_stat:%d", has_cloud);
    (void)gw_process_cmd(  // logged, and the device asks again
        {.dev_id = dev.id,
         .cmd = RELIABLE_NET_STAT,
         .data = ByteWriter().be16(ByteReader(request).be16()).u8(has_cloud).take(),
         .encrypt = encrypt_of(dev.uddd),
         .max_send = request.empty() ? NET_STAT_SENDS : uint8_t{0},
         .keep_seq = !request.empty()});
    if (rori_reliable_mcu_ver_is_unknown(dev) &&
        rori_reliable_mcu_need_ver_query(dev.sw_ver, dev.uddd))
        (void)rori_reliable_mcu_ver_query(dev.id);  // it may be queued already
    return 0;
}

void rori_reliable_net_stat_notify_all() {
    (void)subdev_core_dev_if_traversal([](const DEV_IF_S& dev) {  // it ends with 0
        const bool is_lock = dev.tp == DEV_TYPE_ZIGBEE && rori_z3_uddd_is_encrypt_lock(dev.uddd);
        return is_lock && keyed(dev) ? rori_send_reliable_net_stat(dev) : 0;
    });
}
