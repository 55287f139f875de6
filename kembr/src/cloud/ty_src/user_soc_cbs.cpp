#include "kembr/src/cloud/ty_src/user_soc_cbs.h"

#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_report.h"
#include "svc_rori_cloud/fw_upgrade.h"

namespace {

void log_sub_device(const std::string& cid) {
    if (!cid.empty()) PR_DEBUG("soc not have cid.%s", uni_printable(cid).c_str());
}

void log_value(int index, const OBJ_DP_S& dp) {
    switch (dp.type) {
        case PROP_BOOL:
            PR_DEBUG("bool value:%d", dp.value.dp_bool);
            break;
        case PROP_VALUE:
            PR_DEBUG("INT value:%d", dp.value.dp_value);
            break;
        case PROP_STR:
            PR_DEBUG("str value:%s", "***");  // may be a password
            break;
        case PROP_ENUM:
            PR_DEBUG("enum value:%u", dp.value.dp_enum);
            break;
        case PROP_BITMAP:
            PR_DEBUG("bits value:0x%X", dp.value.dp_bitmap);
            break;
        default:
            PR_DEBUG("idx:%d dpid:%d type:%d ts:%u is invalid", index, dp.dpid, dp.type,
                     dp.time_stamp);
    }
}

}  // namespace

int kembr_upgrade_cb(const FW_UG_S& fw) {
    PR_DEBUG("SOC Rev Upgrade Info");
    PR_DEBUG("fw->tp:%d", fw.tp);
    PR_DEBUG("fw->fw_url:%s", uni_printable(fw.fw_url).c_str());
    PR_DEBUG("fw->sw_ver:%s", uni_printable(fw.sw_ver).c_str());
    PR_DEBUG("fw->fw_hmac:%s", uni_printable(fw.fw_hmac).c_str());
    PR_DEBUG("fw->file_size:%u", fw.file_size);
    return OPRT_NOT_SUPPORTED;
}

void kembr_active_stat_cb(uint8_t status) {
    PR_DEBUG("gw active stat callback, registered: %d", status);
}

void kembr_shorturl_cb(std::string_view url) {
    PR_DEBUG("shorturl : %s", uni_printable(url).c_str());
}

void kembr_dp_obj_cmd_cb(const SF_OBJ_CMD_S& cmd) {
    PR_DEBUG("SOC Rev DP Obj Cmd t1:%d t2:%d CNT:%u", cmd.cmd_tp, cmd.dtt_tp,
             unsigned(cmd.dps.size()));
    for (size_t i = 0; i < cmd.dps.size(); ++i) log_value(int(i), cmd.dps[i]);
    const int ret = dev_report_dp_json_async(cmd.cid, cmd.dps);
    if (ret != OPRT_OK) PR_ERR("dev_report_dp_json_async op_ret:%d", ret);
}

void kembr_dp_raw_cmd_cb(const SF_RAW_CMD_S& cmd) {
    PR_DEBUG("SOC Rev DP Raw Cmd t1:%d t2:%d dpid:%d len:%u", cmd.cmd_tp, cmd.dtt_tp, cmd.dpid,
             unsigned(cmd.data.size()));
    log_sub_device(cmd.cid);
}

void kembr_dp_query_cb(const SF_DP_QUERY_S& query) {
    PR_DEBUG("SOC Rev DP Query Cmd");
    log_sub_device(query.cid);
    if (query.dpid.empty())
        PR_DEBUG("soc rev all dp query");
    else
        PR_DEBUG("soc rev dp query cnt:%d", int(query.dpid.size()));
    for (const uint8_t dpid : query.dpid) PR_DEBUG("rev dp query:%d", dpid);
}
