#include "panel_svc/rori_gw_subdev_ext_api.h"

#include <string>

#include "runtime/tal_log.h"
#include "subdev/gw_subdev.h"
#include "subdev/heartbeat/hb_settings.h"
#include "subdev/subdev_api.h"

int rori_gw_subdev_ext_init() {
    return ty_gw_subdev_init();
}

int rori_gw_subdev_ext_hb_cfg_set(uint32_t interval_s, uint32_t timeout_s) {
    return ty_gw_subdev_hb_cfg_set(interval_s, timeout_s);
}

int rori_gw_subdev_ext_fake_set(std::string_view dev_id, uint32_t timeout_s, bool fake_online,
                                bool fake_offline, bool query) {
    PR_DEBUG("dev_id:%s,en_fake_online:%d,en_fake_offline:%d, en_query:%d",
             std::string(dev_id).c_str(), fake_online, fake_offline, query);
    return ty_gw_subdev_hb_dev_cfg_set(dev_id, timeout_s, fake_online, fake_offline, query);
}

int rori_gw_subdev_ext_fake_check(std::string_view dev_id) {
    bool online = false;
    const int ret = rori_iot_get_dev_online_status(dev_id, online);
    if (ret == OPRT_OK && online) return ty_gw_subdev_hb_fake_offline_check(dev_id);
    PR_DEBUG("rt:%d, status:%d, do not check.", ret, online);
    return ret;
}
