// No category of Zigbee devices has a decoder; a device that is heard is online.
#include "rori_z3/decoders/battery.h"
#include "rori_z3/decoders/dispatch.h"
#include "rori_z3/decoders/group_file.h"
#include "rori_z3/decoders/online.h"
#include "rori_z3/decoders/subscriber_sync.h"
#include "rori_z3/frames/entry.h"
#include "rori_z3/join/join.h"

void rori_z3_dev_report_dispatch(TY_APS_FRAME_S&, std::string_view, uint32_t) {}
void DevDataReport_PowerConfig(TY_APS_FRAME_S&, std::string_view, uint32_t) {}
void rori_z3_battery_dp_init_report(std::string_view, uint32_t) {}
void rori_z3_dp_sync_to_subscriber(std::string_view, std::span<const OBJ_DP_S>) {}

void rori_z3_dev_online_fresh_handle(const TY_APS_FRAME_S& frame, bool) {
    const std::string id = zb_eui64_text(frame.eui64);
    if (rori_z3_dev_del_unknown(id, false, false)) rori_z3_dev_heard(id);
}

int __gw_grpid_delete_by_devid(std::string_view, bool) {
    return 0;
}
int rori_z3_grp_file_del_dev(std::string_view, uint16_t) {
    return 0;
}
int rori_z3_reset_files_clear() {
    return 0;
}
