#include "rori_z3/payload_log.h"

#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

void rori_encrypt_print_hex(std::span<const uint8_t> bytes, const char* label) {
    constexpr size_t MAX_BYTES = 128;
    if (bytes.size() > MAX_BYTES)
        PR_DEBUG("%s(len:%zu) too long", label, bytes.size());
    else
        PR_DEBUG("%s(len:%zu): %s", label, bytes.size(), uni_hex_to_ascs(bytes).c_str());
}

void rori_z3_print_payload(std::string_view dev_id, std::span<const uint8_t> bytes,
                           const char* label) {
    if (!tal_log_wanted(LOG_LEVEL_DEBUG)) return;
    const DEV_IF_PTR dev = rori_iot_get_dev_if(dev_id);
    if (!dev || rori_z3_has_secrets(dev->uddd))
        PR_DEBUG("%s(len:%zu)", label, bytes.size());
    else
        rori_encrypt_print_hex(bytes, label);
}

bool rori_z3_has_secrets(uint32_t uddd) {
    return rori_z3_uddd_is_encrypt(uddd) || rori_z3_uddd_category(uddd) == Z3_CAT_LOCK;
}

void rori_z3_print_msg(const TY_APS_FRAME_S& frame, const char* label) {
    if (!label) {
        PR_DEBUG("Param is null.\n");
        return;
    }
    PR_DEBUG("********* Module:%s, EuiStr:%s, proId:0x%04x, clusterId:0x%04x *********", label,
             zb_eui64_text(frame.eui64).c_str(), frame.profileId, frame.clusterId);
    PR_DEBUG("srcEp[0x%02x] dstEp[0x%02x] grpId[0x%04x] cmdType[0x%02x] msgLen[%d] CmdId[0x%02x]",
             frame.srcEp, frame.dstEp, frame.groupId, frame.cmdType, frame.msgLen(), frame.cmdId);
}
