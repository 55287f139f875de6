// Where the mirror does its work: two lanes, each in the order of arrival.
//
//   "cc_frame"   applies reports, device updates and online commands. It never waits.
//   jobs         all that asks the cloud, one at a time, so that an older answer never
//                follows a newer one. They run on the temporary pool.
//
// A reset ends the home, and what the cloud answers to a job from before is dropped.
// Call from any thread.
#pragma once

#include <cstdint>
#include <functional>

#include "panel_services/home_jobs.h"
#include "runtime/gw_thread_pool.h"

int ctrl_lanes_init();

int ctrl_frame_post(std::function<void()> work);
// The messages that "cc_frame" has begun to apply. What a message sets keeps this count, and
// a fetch notes it before its request: the answer leaves alone what has a higher one.
uint64_t ctrl_frame_count();
GW_THRD_POOL_HDL ctrl_frame_thread();

int ctrl_job_post(std::function<void()> job);
GW_THRD_POOL_HDL ctrl_timer_thread();  // "ctrl_center": its timers only post jobs

// The home for which this thread works: in a job, the one for which it was posted.
HOME_NO ctrl_home();
// Runs `change`, unless that home has ended: then -1. A lock is held that keeps the reset
// away, so `change` may store and log, but neither publishes nor asks the cloud.
int ctrl_home_change(HOME_NO home, const std::function<int()>& change);
void ctrl_home_end(const std::function<void()>& wipe);  // under the same lock
