#include "rori_z3/frames/last_states.h"

#include <algorithm>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/gw_cntl.h"
#include "rori_z3/frames/dispatch.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "smart_frame/gw_dp_sync.h"
#include "subdev/services/gw_msg_queue.h"
#include "subdev/subdev_core.h"
#include "svc_gw_base/protocol_mgr.h"
#include "tal_zigbee_host_slabs/files/table_files.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

// Of a movement, a shock or a press, which is over by now.
constexpr uint16_t MOMENTARY_ZONES[] = {0x000D, 0x002C, 0x002D, 0x010F, 0x0115, 0x0226};
constexpr uint16_t ALARM_BITS = 0x0003;

bool is_sleeper(const DEV_IF_S& dev) {
    return dev.bind && dev.tp == DEV_TYPE_ZIGBEE && rori_z3_uddd_is_sleepy(dev.uddd);
}

void load(const TAL_ZG_IAS_TABLE_S& zone) {
    const std::string id = zb_eui64_text(zone.eui64);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev || !is_sleeper(*dev) || zone.zone_status == ZB_ZONE_NOT_HEARD) return;
    const bool is_over = std::ranges::count(MOMENTARY_ZONES, zone.zone_type) > 0;
    const uint16_t status = zone.zone_status & (is_over ? ~ALARM_BITS : 0xFFFF);
    TY_APS_FRAME_S frame = {.eui64 = zone.eui64,
                            .clusterId = Z3_CLUSTER_IAS_ZONE,
                            .srcEp = zone.endpoint,
                            .cmdType = Z3_CMD_CLUSTER,
                            .queryFlag = STORED_QUERY_TYPE};
    frame.data = ByteWriter().le16(status).u8(0).u8(zone.zone_id).le16(0).take();
    if (rori_z3_lua_data_report(frame) != 0) rori_z3_dev_report_dispatch(frame, id, dev->uddd);
}

void load_all() {
    for (const TAL_ZG_IAS_TABLE_S& zone : rori_gw_host_iaszone_table_load_cb()) load(zone);
    if (gw_mgr_get_engr_mode()) return;  // there is no cloud
    (void)subdev_core_dev_if_traversal([](const DEV_IF_S& dev) {
        if (is_sleeper(dev)) LOG_CALL(gw_dp_sync_fill(dev.id));
        return 0;
    });
}

}  // namespace

void rori_z3_last_states_load() {
    static const uint16_t id = [] {
        uint16_t made = 0;
        LOG_CALL(gw_msg_queue_reg_msgcb([](MESSAGE_S&) { load_all(); }, made));
        return made;
    }();
    LOG_CALL(gw_msg_queue_post_msg(id, {}));
}
