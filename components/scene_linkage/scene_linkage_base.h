// The rule worker, "lkg_rule_exe": the one thread that judges and runs rules, so
// all that run/ keeps needs no lock. It never asks the cloud and waits for no other
// thread; between two actions it sleeps a moment.
//
// Call from any thread, after the init.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "runtime/queue_timer.h"

int scene_linkage_base_init();
GW_THRD_POOL_HDL scene_linkage_base_pool_get();  // null before the init
bool scene_linkage_is_worker();                  // the calling thread

// Both fail when 1000 jobs wait.
int scene_linkage_post(std::function<void()> job);
int scene_linkage_post_first(std::function<void()> job);

// Runs `expire` on the worker, once, unless the timer is dropped before. None: failed.
using RULE_TIMER = std::optional<QueueTimer>;
RULE_TIMER scene_linkage_timer_start(int64_t delay_ms, std::function<void()> expire);
