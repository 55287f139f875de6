#include "engineering/agent/engr_protocol.h"

#include "engineering/agent/upgrade.h"
#include "gw_cntl/gw_cntl.h"
#include "svc_rori_cloud/cloud_envelope.h"

namespace {

constexpr char VERSION[] = "3.3";
constexpr uint32_t PROTOCOL_REPORT = 4;
constexpr uint32_t SOURCE = 1;

int engr_api_upgrade_dev_fw_hook(std::string_view dev_id, const FW_UG_S& info, GET_FILE_CB get_file,
                                 UPGRADE_NOTIFY_CB notify, bool report_progress, uint32_t max_block,
                                 bool& handled) {
    handled = true;
    return engr_lan_ug_start_download(dev_id, info, std::move(get_file), std::move(notify),
                                      report_progress, max_block);
}

int engr_api_upgd_progress_hook(uint32_t percent, std::string_view dev_id, uint8_t /*type*/,
                                uint32_t /*remain_time_s*/, bool& handled) {
    handled = true;
    return engr_lan_ug_progress_report(percent, dev_id);
}

}  // namespace

int com_protocol_engr_init() {
    return rori_iot_api_pre_handle_set({engr_api_upgrade_dev_fw_hook, engr_api_upgd_progress_hook});
}

int com_protocol_engr_pack(std::string_view json, uint32_t serial, std::string& payload) {
    return rori_pack_protocol_data(VERSION, json, PROTOCOL_REPORT, serial, SOURCE,
                                   get_gw_cntl()->gw_ai.lckey, payload);
}

int com_protocol_engr_unpack(std::string_view payload, std::string& json) {
    return rori_parse_protocol_data(VERSION, payload, get_gw_cntl()->gw_ai.lckey, json);
}
