// A gateway whose only radio is a manager that plays three lamps. They join when the
// home is opened. On the standard input "mute ID" silences one, "wake ID" lets it speak.
#include <unistd.h>

#include <iostream>
#include <mutex>
#include <set>

#include "master/src/gateway.h"
#include "smart_frame/dp_report.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

constexpr uint8_t TYPE = 10;

std::mutex mtx;  // guards the set
std::set<std::string, std::less<>> muted;

bool on_permit(uint8_t, bool permit, uint32_t) {
    for (const char* id : {"lamp-a", "lamp-b", "lamp-c"})
        if (permit && !rori_iot_subdev_exist(id))
            (void)rori_iot_gw_bind_dev_attr(TYPE, 0, 0, id, "lamp", "1.0.0");
    return true;
}

void on_query(std::string_view id) {
    std::unique_lock lock(mtx);
    if (muted.contains(id)) return;
    lock.unlock();
    (void)rori_iot_fresh_dev_hb(id);
}

}  // namespace

int main() {
    GW_USER_DEV_CBS_S lamps;
    lamps.dev_add_permit = on_permit;
    lamps.dev_bind_ifm = [](std::string_view id, int) {
        (void)rori_iot_set_dev_hb_cfg(id, 60, 2, false);
    };
    lamps.dev_obj_cmd = [](const SF_OBJ_CMD_S& cmd) {
        (void)dev_report_dp_json_async(cmd.cid, cmd.dps);
    };
    lamps.dev_hb_query = on_query;

    OwnDataPoints data_points;
    Gateway gateway("/appconfigs/config_nbx.json", data_points);
    if (rori_subdev_user_dev_type_reg(lamps, TYPE) != 0 || gateway.start() != 0) _exit(1);

    for (std::string what, id; std::cin >> what >> id;) {
        std::unique_lock lock(mtx);
        if (what == "mute") muted.insert(id);
        if (what == "wake") muted.erase(id);
        lock.unlock();
        if (what == "wake") (void)rori_iot_fresh_dev_hb(id);
    }
    for (;;) pause();
}
