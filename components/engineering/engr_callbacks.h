// What the installer's mode asks of the application and of the Zigbee service.
#pragma once

#include <functional>
#include <string>

#include "svc_rori_cloud/fw_upgrade.h"
#include "zigbee_svc/needs.h"

// The application's part. Each may be empty. All but the first run on "lpc_task" or,
// for a reset, on "wq_system".
struct ENG_INFRA_CBS_S {
    // Makes a file of the log for the tool, which is removed afterwards. On a temporary thread.
    std::function<int(std::string& path)> fetch_log = {};
    std::function<int()> sync_config = {};  // in the place of util_engr_sync_config_files
    std::function<void()> finished = {};    // the site is copied: go back to normal mode
    std::function<int()> reset_files = {};  // in the place of util_engr_rm_config_files
    std::function<int(const FW_UG_S& fw)> gw_upgrade = {};
};

struct GW_ENGR_CBS_S {
    ENG_INFRA_CBS_S infra;
    ENG_ZIG_CBS_S zigbee;
};

// Set from the start thread, before the device OS starts; from then on any thread
// may read them. In normal mode all are empty.
void gw_engineer_cbs_set(GW_ENGR_CBS_S cbs);
const GW_ENGR_CBS_S& gw_engineer_cbs_get();

// The gateway's own firmware to the application, a radio's to the Zigbee service. -4:
// nobody takes it.
int engineer_gw_upgrade_dispatch(const FW_UG_S& fw);

// What the Zigbee service has offered by rori_engineer_reg_zig_cb; -4: nothing.
bool rori_engineer_get_rori_zigbee_used();
int rori_engineer_get_zig_cbs(ENG_ZIG_CBS_S& out);
