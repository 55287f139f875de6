// Binding in the installer's mode, without the cloud: schemas come from the installer's
// tool, and the tool hears what the cloud would. A device whose product the tool doesn't
// know is tried three times, and then stays as it is, not bound.
//
// Call from any thread. Events are published with no lock held.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "gw_cntl/dev_if.h"
#include "runtime/json_ptr.h"
#include "svc_rori_cloud/fw_upgrade.h"

struct DEV_CNTL_S;

constexpr char ENGR_EVT_DEV_BIND[] = "eng.dev.bind";      // DEV_IF_S
constexpr char ENGR_EVT_DEV_UNBIND[] = "eng.dev.unbind";  // std::string: its id
constexpr char ENGR_EVT_DATA_REPORT[] = "eng.da.report";  // who has come or gone:
struct ENGR_DATA_REPORT_S {
    uint32_t frame_type;
    std::string_view text;
};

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
int engineer_subdev_cbs_init(ENGR_SUBDEV_CBS_S cbs);  // -2: all are needed
ENGR_SUBDEV_CBS_S subdev_bind_engr_get_cbs();         // all empty until they are registered

// Makes the gateway an active one, with its uuid as id, the schema of its product and
// the keys of the settings. After a failure it is as before.
int engr_gw_cntl_init_local();
// The gateway's data points by this product; fails for one that the call above refuses.
int engr_gw_dev_cntl_of(const cJSON* product, std::shared_ptr<DEV_CNTL_S>& cntl);

// A text of the configuration's object "rori"."installer".
std::string engr_setting(const char* name, const char* otherwise);
