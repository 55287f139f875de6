// Binding in the installer's mode, without the cloud.
#pragma once

#include <functional>
#include <span>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "runtime/json_ptr.h"
#include "svc_rori_cloud/fw_upgrade.h"

struct ENGR_SUBDEV_CBS_S {
    // The result has "schemaId" and "schema".
    std::function<int(std::string_view pk, JSON_PTR& result)> engr_gw_get_schema;
    // In the place of rori_svc_upgrade_start.
    std::function<int(std::string_view id, const FW_UG_S& info, GET_FILE_CB get_file,
                      UPGRADE_NOTIFY_CB notify, bool report_progress, uint32_t max_block)>
        engr_upgrade_cb;
    std::function<void(std::string_view id, std::string_view ver,
                       std::span<const SUBDEV_ATTR_S> attrs, bool force)>
        engr_ver_notify_cb;
};
ENGR_SUBDEV_CBS_S subdev_bind_engr_get_cbs();  // all empty until they are registered
