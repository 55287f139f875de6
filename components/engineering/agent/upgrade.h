// Firmware from the tool, one upgrade at a time.
//
//   idle         the tool describes a file (0xFA, 0xE5) and starts it (0xE6)
//   started      whoever installs it is told, and has 40 s to ask for the download
//   downloading  "gw_lan_upgrade_func" asks the tool that started for piece after piece
//                (0xE7), waits 40 s for each, and checks size and MD5
//   installing   until the device tells its version, or nothing is heard for 120 s
//
// Call from any thread. Callbacks run with no lock held.
#pragma once

#include <span>
#include <string_view>

#include "engineering/agent/request.h"
#include "gw_cntl/dev_if.h"
#include "svc_rori_cloud/fw_upgrade.h"

ENGR_RESULT engr_lan_gw_ug_query(ENGR_REQUEST_S& request);
ENGR_RESULT engr_lan_subdev_ug_query(ENGR_REQUEST_S& request);
ENGR_RESULT __lan_dev_upgrade(ENGR_REQUEST_S& request);
ENGR_RESULT engr_lan_ug_data(ENGR_REQUEST_S& request);
void engr_lan_ug_on_close(int socket);

// As rori_svc_upgrade_start; a failed download is 1. -1: no upgrade has been started.
int engr_lan_ug_start_download(std::string_view dev_id, const FW_UG_S& info, GET_FILE_CB get_file,
                               UPGRADE_NOTIFY_CB notify, bool report_progress, uint32_t max_block);
int engr_lan_ug_progress_report(uint32_t percent, std::string_view dev_id);
// Stores the version, and tells the tools. -6: no such device.
int engr_lan_ug_version_report(std::string_view dev_id, std::string_view version,
                               std::span<const SUBDEV_ATTR_S> parts);
