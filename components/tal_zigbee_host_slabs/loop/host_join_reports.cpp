#include "tal_zigbee_host_slabs/loop/host_join_reports.h"

#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/join/join_table.h"
#include "tal_zigbee_host_slabs/ncp/unsettled.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr int RETRIES = 3;
constexpr uint32_t RETRY_MS = 100;
constexpr uint16_t BASIC_APP_VERSION = 0x0001;
constexpr uint16_t BASIC_POWER_ON = 0xFFE4;
constexpr uint32_t UDDD_HAS_VERSION = 1 << 25;

}  // namespace

int rori_gw_host_send_dev_bind(TY_Z3_TABLE_TEMP_S& entry, bool clear_retries) {
    PR_DEBUG(" send dev to bind.");
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    if (dev.bindMsgState != Z3_BIND_MSG_NOT_SENT) return 0;
    dev.bindMsgState = Z3_BIND_MSG_FAILED;
    if (const int ret = rori_msg_send_now(host_msg(FROM_HOST_E::joined, dev)); ret != 0) return ret;
    dev.bindMsgState = Z3_BIND_MSG_SENT;
    unsettled_announced(entry.eui64);
    dev.stepTime = uint32_t(plat_now_ms() / 1000);
    if (clear_retries) dev.retryCnt = 0;
    return 0;
}

int rori_gw_host_send_dev_desc(const TY_Z3_TABLE_TEMP_S& entry) {
    PR_DEBUG("dev_join send dev desc .");
    return rori_msg_send_now(host_msg(FROM_HOST_E::described, entry.dev_if));
}

int rori_gw_host_send_dev_removed(std::string_view id, uint8_t deleted) {
    const int ret =
        rori_msg_send_now(host_msg(FROM_HOST_E::left, Z3_LEFT_S{std::string(id), deleted}));
    if (ret != 0) PR_ERR(" rori_msg_send_now error:%d.", ret);
    return ret;
}

int rori_gw_host_send_join_report(TY_APS_FRAME_S frame, std::span<const uint8_t> payload,
                                  uint8_t cmd_id) {
    PR_DEBUG("************ nodeEuistr:%s report, data rept ***************",
             zb_eui64_text(frame.eui64).c_str());
    PR_DEBUG(" profileId = 0x%04x.", frame.profileId);
    PR_DEBUG(" clusterId = 0x%04x.", frame.clusterId);
    PR_DEBUG(" sourceEndpoint = 0x%x.", frame.srcEp);
    PR_DEBUG(" destinationEndpoint = 0x%x.", frame.dstEp);
    PR_DEBUG(" groupId = 0x%x.", frame.groupId);
    PR_DEBUG(" messageLength = %zu.", payload.size());
    if (payload.size() > Z3_FRAME_UP_MAX) {
        PR_ERR(" Waring: Data len too big.");
        return OPRT_INVALID_PARM;
    }
    frame.cmdType = Z3_CMD_GLOBAL;
    frame.cmdId = cmd_id;
    frame.data.assign(payload.begin(), payload.end());
    host_send_insisting(host_msg(FROM_HOST_E::frame, frame), " Error: send dev_join_cb_cmd to ty.");
    return 0;
}

void host_send_insisting(const TY_Z3_MSG_S& msg, const char* retry_text) {
    for (int retry = 0; rori_msg_send_now(msg) != 0 && retry < RETRIES; ++retry) {
        PR_ERR("%s", retry_text);
        tal_system_sleep(RETRY_MS);
    }
}

int rori_gw_host_app_version_get(uint8_t& version, std::span<const uint8_t> payload, uint8_t cmd_id,
                                 uint8_t& power_on) {
    if (cmd_id != ZCL_READ_ATTRIBUTES_RESPONSE && cmd_id != ZCL_REPORT_ATTRIBUTES) {
        PR_DEBUG(" basic don't handle cmd:0x%x.", cmd_id);
        return -1;
    }
    const auto found = zcl_attribute_number(payload, BASIC_APP_VERSION, 1, cmd_id);
    if (!found) return -1;
    version = uint8_t(*found);
    if (cmd_id == ZCL_REPORT_ATTRIBUTES)
        power_on =
            uint8_t(zcl_attribute_number(payload, BASIC_POWER_ON, 1, cmd_id).value_or(power_on));
    return 0;
}

std::string rori_gw_host_app_version_text(uint32_t uddd, uint8_t version) {
    if ((uddd & UDDD_HAS_VERSION) == 0) return "1.0.0";
    return std::to_string(version >> 6) + '.' + std::to_string(version >> 4 & 3) + '.' +
           std::to_string(version & 15);
}
