#include "zigbee_svc/locks/lock_timers.h"

#include "gw_cntl/gw_cntl.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/z3_work.h"
#include "runtime/steps.h"
#include "zigbee_svc/locks/lock_session.h"
#include "zigbee_svc/locks/password_sync.h"
#include "zigbee_svc/locks/rex_lock_encrypt.h"
#include "zigbee_svc/locks/rori_reliable_fingerprint.h"

namespace {

constexpr int64_t COMMANDS_MS = 3000;
constexpr uint32_t SYNC_PERIOD_S = 3600;
constexpr int64_t SYNC_RETRY_MS = 60'000;

void walk_commands();
void rori_z3_encrypt_sync_cb();

struct STATE_S {
    Z3Timer commands{walk_commands};
    Z3Timer sync{[] { (void)z3_cloud_post(rori_z3_encrypt_sync_cb); }};  // that logs
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void walk_commands() {
    gw_lock_cmd_timer_cb(rori_encrypt_get_ctx());
    state().commands.start(COMMANDS_MS);
}

void plan_sync() {
    const int64_t delay_s = gw_encrypt_adjust_sync_time(rori_encrypt_get_ctx(), SYNC_PERIOD_S);
    state().sync.start(delay_s * 1000);
}

void rori_z3_encrypt_sync_cb() {
    if (const int stat = get_gw_nw_stat(); stat != NET_CLOUD) {
        PR_DEBUG("nw_stat error:%d", stat);
        return state().sync.start(SYNC_RETRY_MS);
    }
    const int ret = encrypt_sync_config(rori_encrypt_get_ctx());
    if (ret != 0) PR_ERR("encrypt_sync_config err:%d", ret);
    if (ret == OPRT_ENCRYPT_SYNC_CLOUD) return state().sync.start(SYNC_RETRY_MS);
    plan_sync();
}

}  // namespace

int rori_encrypt_init() {
    state().commands.start(COMMANDS_MS);
    plan_sync();
    const STEP_S steps[] = {
        {"gw_encrypt_init err:", [] { return gw_encrypt_init(rori_encrypt_get_ctx()); }},
        {"rex_lock_encrypt_init err:", [] { return rex_lock_encrypt_init(rex_encrypt_get_ctx()); }},
        {"rori_reliable_finger_init err:", rori_reliable_finger_init},
    };
    return run_steps(steps);
}

void rori_z3_encrypt_sync_timer_restart(uint32_t delay_s) {
    Z3Timer& sync = state().sync;
    if (sync.is_running()) sync.start(int64_t(delay_s) * 1000);
}
