/*
 * Hands cmemory_init() and gw_tp_encap_init() to run_steps() in this order and returns its result.
 */
#include "panel_svc/cc_c_utils_init.h"

#include "panel_svc/cmemory.h"
#include "panel_svc/gw_thread_pool_encap.h"
#include "runtime/steps.h"

int rori_ctrl_utils_init() {
    const STEP_S steps[] = {{"ret:", cmemory_init}, {"ret:", gw_tp_encap_init}};
    return run_steps(steps);
}
