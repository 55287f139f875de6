#include "rori_z3/own_cluster/send.h"

#include <atomic>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/dp_types.h"
#include "rori_z3/clusters.h"
#include "rori_z3/dp_record.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/needs/acknowledged.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/payload_log.h"
#include "rori_z3/report/link_filter.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr size_t SEQ_BYTES = 2;
constexpr size_t QUEUED_MAX_BYTES = 120;  // of records in an acknowledged command
constexpr size_t CHILD_MAX_BYTES = 117;   // the same behind a child's address

std::atomic<uint16_t> std_reliable_seq = 0;
std::atomic<uint16_t> group_seq = 0;

// Only an acknowledged command to one device is encrypted.
bool would_be_in_the_clear(uint32_t uddd, const TY_APS_FRAME_S& to) {
    if (!rori_z3_uddd_is_encrypt(uddd)) return false;
    if (!rori_z3_frame_floods(to) && rori_z3_uddd_reliable_ver(uddd) != 0) return false;
    PR_ERR("uddd: 0x%x is encrypted, and this command would not be", unsigned(uddd));
    return true;
}

int send_numbered(const TY_APS_FRAME_S& to, uint16_t seq, std::span<const uint8_t> records,
                  uint8_t cmd_id) {
    return rori_z3_com_pro_send(to, ByteWriter().be16(seq).bytes(records).view(), cmd_id);
}

int std_reliable_send(uint32_t uddd, const TY_APS_FRAME_S& to, const auto& dp) {
    if (!rori_z3_uddd_is_std_reliable(uddd)) {
        PR_DEBUG("uddd: 0x%x not support std reliabe ability.", unsigned(uddd));
        return OPRT_NOT_SUPPORTED;
    }
    if (would_be_in_the_clear(uddd, to)) return OPRT_NOT_SUPPORTED;
    ByteWriter record;
    if (const int ret = __buildTyComProOneDpData(dp, record))
        return ret == OPRT_INVALID_PARM ? ret : OPRT_COM_ERROR;
    return send_numbered(to, std_reliable_seq++, record.view(), COM_PRO_CMD_STD_DATA);
}

int book_scene(std::string_view dev_id, const Z3_CMD_S& cmd) {
    int ret = __update_sce_list(dev_id, 1);
    if (ret == 0) ret = rori_z3_sce_dp_store(dev_id, cmd);
    if (ret != 0) PR_ERR("__update_sce_list err:%d", ret);
    return ret;
}

// The most bytes of records that reach the device in one command.
size_t room_of(uint32_t uddd) {
    if (rori_z3_uddd_reliable_ver(uddd) == 0) return Z3_DP_RECORDS_MAX_BYTES;
    if (rori_z3_uddd_is_bridge_child(uddd)) return CHILD_MAX_BYTES;
    return rori_z3_uddd_is_encrypt(uddd) ? QUEUED_MAX_BYTES : Z3_DP_RECORDS_MAX_BYTES;
}

int send_reliably(uint32_t uddd, std::span<const uint8_t> records, const TY_APS_FRAME_S& to,
                  std::string_view dev_id) {
    if (rori_z3_uddd_is_bridge_child(uddd)) {
        PR_DEBUG("rori trd dev data down");
        return rori_reliable_trd_dp_down(dev_id, records);
    }
    if (rori_z3_frame_floods(to)) return send_numbered(to, group_seq++, records, COM_PRO_CMD_DATA);
    if (records.size() <= QUEUED_MAX_BYTES) return rori_reliable_dp_data_down(uddd, records, to);
    return send_numbered(to, rori_encrypt_get_seq(), records, COM_PRO_CMD_DATA);
}

}  // namespace

int rori_z3_com_pro_data_down(uint32_t uddd, const Z3_CMD_S& cmd, const TY_APS_FRAME_S& to,
                              std::string_view dev_id) {
    if (would_be_in_the_clear(uddd, to)) return OPRT_NOT_SUPPORTED;
    std::vector<uint8_t> records;
    if (const int ret = rori_z3_com_pro_build_dps(cmd, records)) return ret;
    if (records.size() > room_of(uddd)) {
        PR_ERR("data is too long, %zu", records.size());
        return OPRT_INVALID_PARM;
    }
    if (cmd.is_scene() && book_scene(dev_id, cmd) != 0) return OPRT_COM_ERROR;
    if (rori_z3_is_lock_in_scene(uddd, cmd)) return 0;

    const bool is_numbered = rori_z3_uddd_reliable_ver(uddd) != 0;
    rori_z3_bigdata_retrans_cancel(records.size() + (is_numbered ? SEQ_BYTES : 0), cmd, dev_id);
    return is_numbered ? send_reliably(uddd, records, to, dev_id)
                       : rori_z3_com_pro_send(to, records, COM_PRO_CMD_DATA);
}

int rori_z3_std_reliable_dp_send(uint32_t uddd, const TY_APS_FRAME_S& to, const OBJ_DP_S& dp) {
    return std_reliable_send(uddd, to, dp);
}

int rori_z3_std_reliable_dp_send(uint32_t uddd, const TY_APS_FRAME_S& to, const DP_RAW_CMD_S& raw) {
    return std_reliable_send(uddd, to, raw);
}

int rori_z3_com_pro_send(const TY_APS_FRAME_S& to, std::span<const uint8_t> payload,
                         uint8_t cmd_id) {
    if (cmd_id == COM_PRO_CMD_QUERY || cmd_id == COM_PRO_CMD_STD_QUERY ||
        cmd_id == COM_PRO_CMD_LIST_QUERY)
        (void)rori_z3_dev_dp_refresh_add(to.eui64);  // it can't fail
    if (!payload.empty()) rori_z3_print_payload(zb_eui64_text(to.eui64), payload, "ComdataSend");

    TY_APS_FRAME_S frame = rori_z3_frame_like(to, Z3_CLUSTER_PRIVATE, Z3_CMD_CLUSTER, cmd_id,
                                              {payload.begin(), payload.end()});
    frame.noApsRetry = true;
    return rori_z3_send_zcl(frame);
}

void rori_z3_bigdata_retrans_cancel(size_t frame_bytes, const Z3_CMD_S& cmd,
                                    std::string_view dev_id) {
    if (frame_bytes <= Z3_ONE_FRAME_BYTES || !cmd.obj) return;
    const std::string id(dev_id);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) PR_ERR("Don't found device: %s. Fail to cancle retrans.", id.c_str());
    if (!dev || !rori_z3_uddd2_is_big_data(dev->uddd2)) return;
    for (const OBJ_DP_S& dp : cmd.obj->dps) {
        if (rori_iot_ext_dp_cntl_clear_flag(id, dp.dpid) != 0)
            PR_ERR("Fail to clear dev_id: %s dp%d retrans flag.", id.c_str(), dp.dpid);
        else
            PR_DEBUG(
                "Successful cancel retrans when bigdata subpackage send.(dev_id:%s, dp:%d, "
                "msglen:%zu).",
                id.c_str(), dp.dpid, frame_bytes);
    }
}

int rori_z3_DevDataDown_Send(std::string_view dev_id, std::span<const uint8_t> payload,
                             uint16_t cluster, uint8_t cmd_id, uint8_t cmd_type, uint16_t keep_ms) {
    const std::optional<EUI64> eui64 = rori_z3_eui64_of(dev_id);
    if (!eui64) return OPRT_INVALID_PARM;
    const bool is_bulk = cmd_id == 0x14 || cmd_id == 0x52;  // too many to log
    if (cluster == Z3_CLUSTER_PRIVATE && !is_bulk)
        rori_z3_print_payload(dev_id, payload, "ComdataSend");
    PR_DEBUG("clusterId:0x%x command:0x%02x", cluster, cmd_id);
    return rori_z3_send_zcl(rori_z3_frame_like({.eui64 = *eui64, .keepMs = keep_ms}, cluster,
                                               cmd_type, cmd_id, {payload.begin(), payload.end()}));
}
