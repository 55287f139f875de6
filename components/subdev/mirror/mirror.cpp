#include "subdev/mirror/mirror.h"

#include <atomic>

#include "runtime/steps.h"
#include "subdev/mirror/mirror_cloud.h"
#include "subdev/mirror/mirror_run.h"
#include "subdev/mirror/mirror_table.h"
#include "svc_rori_cloud/reli_http.h"

int gw_subdev_dp_sync_transfer_init() {
    constexpr uint32_t CAP_MIRROR = 0x10;
    static std::atomic<bool> inited = false;
    if (inited) return 0;

    const STEP_S steps[] = {
        {"call mirror_table_init() return ", mirror_table_init},
        {"call mirror_cloud_init() return ", mirror_cloud_init},
        {"call mirror_run_init() return ", mirror_run_init},
    };
    if (const int ret = run_steps(steps); ret != 0) return ret;
    gw_meta_cap_set(CAP_MIRROR);
    inited = true;
    return 0;
}
