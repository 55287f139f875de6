#include "subdev/cloud/subdev_upgrade.h"

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "runtime/uni_random.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_worker.h"
#include "svc_rori_cloud/fw_upgrade.h"

namespace {

constexpr uint32_t FIRST_S = 300, FIRST_SPREAD_S = 60;
constexpr uint32_t WALK_S = 21600, WALK_SPREAD_S = 600;
constexpr uint32_t NEXT_DEVICE_S = 5;
constexpr int64_t BUSY_MS = 5000;
constexpr int64_t REPLACEMENT_MS = 60'000;

CLOUD_DELAY wait() {
    const uint8_t stat = get_gw_ext_stat();
    if (get_gw_nw_stat() < NET_CLOUD || stat == GW_EXT_UPGRADE || stat == GW_EXT_DEV_UPGRADE) {
        PR_DEBUG("Dev silent upgrade later, because: %d.", stat);
        return BUSY_MS;
    }
    if (stat != GW_EXT_BACKUP && stat != GW_EXT_RESTORE) return {};
    PR_DEBUG("Gateway stat is %d, return.", stat);
    return REPLACEMENT_MS;
}

CLOUD_DELAY run_pass();

struct STATE_S {
    SubdevWorker worker{wait, run_pass};
    SUBDEV_ITER_S walk = {};  // the passes' own
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

DEV_IF_PTR next_online_device() {
    while (DEV_IF_PTR dev = subdev_core_dev_if_iter(state().walk)) {
        PR_DEBUG("devid:%s UDDD = 0x%08x", dev->id.c_str(), dev->uddd);
        if (bool online = false; subdev_hb_ol_get_online(dev->id, online) == 0 && online) {
            PR_DEBUG("dev:%s check slient upgrade stat", dev->id.c_str());
            return dev;
        }
        PR_DEBUG("Dev:%s do not support update,because is offline.", dev->id.c_str());
    }
    return nullptr;
}

void on_checked(bool error, bool done, uint32_t due_s) {
    const uint32_t next_s = error || done || due_s == 0 ? NEXT_DEVICE_S : due_s;
    PR_DEBUG("next detect timer: %ds", int(next_s));
    (void)state().worker.start(int64_t{next_s} * 1000);  // logged there
}

CLOUD_DELAY run_pass() {
    const int64_t next_walk_ms = int64_t{WALK_S + uni_random_range(WALK_SPREAD_S)} * 1000;
    const DEV_IF_PTR dev = next_online_device();
    if (!dev) {
        PR_DEBUG("silent get firmware finish");
        return next_walk_ms;
    }
    PR_DEBUG("subdev detect %s", dev->id.c_str());
    const auto get_id = [dev](std::string& id) {
        id = dev->id;
        return 0;
    };
    if (rori_svc_upgrade_post_result({get_id, on_checked}) == 0) return {};
    return next_walk_ms;
}

}  // namespace

int subdev_upgrade_init() {
    PR_DEBUG("subdev_upgrade_init");
    return gw_subdev_base_init();
}

int subdev_upgrade_active() {
    PR_DEBUG("subdev_upgrade_active");
    return state().worker.start(int64_t{FIRST_S + uni_random_range(FIRST_SPREAD_S)} * 1000);
}
