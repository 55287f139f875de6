// The thread health check: finds a shared thread that has stopped answering.
//
// Every 20 s "thr_hth_chk" goes through the modules. The four of the init watch
// "sys_timer", "wq_highpri" and two threads of the normal pool: after a minute
// without an answer (ten for "wq_highpri") they log it and ask for a thread dump.
// Each does so once. Nothing is restarted.
#pragma once

#include <functional>

// All three run on "thr_hth_chk", with no lock held.
struct THR_HTH_CHK_MOD_S {
    std::function<void()> probe;  // after each check that went well
    std::function<bool()> check;  // true: healthy
    std::function<void()> fail;   // after each one that didn't
};

int thread_health_check_init();       // the thread and the four modules; call it once
int thread_health_check_core_init();  // the thread alone; later calls do nothing
// -2 before the init, without one of the functions, and for the ninth module.
int thread_health_check_core_reg(THR_HTH_CHK_MOD_S module);
