#include "rori_z3/basic_commands.h"

#include <atomic>

#include "rori_z3/clusters.h"
#include "rori_z3/host_link.h"
#include "rori_z3/query_type.h"
#include "runtime/bytes.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint8_t IDENTIFY_CMD = 0x00;

std::atomic<uint8_t> wakeup_seq = 0;

}  // namespace

int rori_z3_read_attrs(uint16_t cluster, uint8_t endpoint, std::vector<uint16_t> attrs,
                       const TY_APS_FRAME_S& to) {
    if (to.queryFlag != NONE_QUERY_TYPE)
        attrs.push_back(to.queryFlag == GATEWAY_QUERY_TYPE ? Z3_ATTR_GATEWAY_QUERY
                                                           : Z3_ATTR_CLOUD_QUERY);
    ByteWriter ids;
    for (const uint16_t attr : attrs) ids.le16(attr);
    TY_APS_FRAME_S frame =
        rori_z3_frame_like(to, cluster, Z3_CMD_GLOBAL, ZCL_READ_ATTRIBUTES, ids.take());
    frame.dstEp = endpoint;
    frame.sendMode = Z3_SEND_UNICAST;
    const int ret = rori_z3_send_zcl(frame);
    if (ret != 0) PR_ERR("Read attr failed:%d.", ret);
    return ret;
}

int rori_z3_identify(uint8_t endpoint, uint8_t type, uint16_t time_s, const TY_APS_FRAME_S& to) {
    if (type != Z3_IDENTIFY_SWITCH && type != Z3_IDENTIFY_TIMED) {
        PR_ERR("error IdentifyType : %d", type);
        return OPRT_NOT_SUPPORTED;
    }
    if (type == Z3_IDENTIFY_SWITCH && time_s != 0) time_s = 0xFFFF;
    if (type == Z3_IDENTIFY_TIMED && time_s == 0) time_s = 3;
    TY_APS_FRAME_S frame = rori_z3_frame_like(to, Z3_CLUSTER_IDENTIFY, Z3_CMD_CLUSTER, IDENTIFY_CMD,
                                              ByteWriter().le16(time_s).take());
    frame.dstEp = endpoint;
    return rori_z3_send_zcl(frame);
}

int rori_z3_dev_wakeup(std::string_view dev_id) {
    const std::optional<EUI64> eui64 = z3_eui64_parse(dev_id);
    if (!eui64) return OPRT_INVALID_PARM;
    return rori_z3_send_zcl(
        rori_z3_frame_to(*eui64, Z3_CLUSTER_WAKE, Z3_CMD_CLUSTER, Z3_WAKE_CMD,
                         {0x01, 0x01, ++wakeup_seq, 0x04, 0x01, 0xF4, 0x00, 0x0A}));
}
