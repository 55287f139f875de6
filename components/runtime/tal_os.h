// The operating-system layer: memory, locks, the system, threads.
//
// Inside a module use std::mutex and std::condition_variable; the handles
// here serve callers that pass them on. Every thread of the core starts in
// tal_thread_create_and_start, so that each has a name and shows in the log.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "runtime/types.h"

void* tal_malloc(size_t size);  // null for size 0; a failure is logged
void* tal_calloc(size_t count, size_t size);
void tal_free(void* ptr);

constexpr int OPRT_MUTEX_LOCK_FAILED = -25857;
constexpr int OPRT_MUTEX_UNLOCK_FAILED = -25858;
constexpr int OPRT_SEM_WAIT_FAILED = -26113;  // also: timed out

// The thread that holds one may lock it again.
using TAL_MUTEX_HANDLE = std::shared_ptr<std::recursive_mutex>;
int tal_mutex_create_init(TAL_MUTEX_HANDLE& out);
int tal_mutex_lock(const TAL_MUTEX_HANDLE& mutex);
int tal_mutex_unlock(const TAL_MUTEX_HANDLE& mutex);
int tal_mutex_release(TAL_MUTEX_HANDLE& mutex);

struct SEM_S;
using SEM_HANDLE = std::shared_ptr<SEM_S>;
constexpr uint32_t SEM_WAIT_FOREVER = 0xFFFFFFFF;
int rori_hal_semaphore_create_init(SEM_HANDLE& out, uint32_t count, uint32_t max);  // max: unused
int rori_hal_semaphore_wait(const SEM_HANDLE& sem, uint32_t timeout_ms);  // on the steady clock
int rori_hal_semaphore_post(const SEM_HANDLE& sem);
int rori_hal_semaphore_release(SEM_HANDLE& sem);

void tal_system_sleep(uint32_t ms);
uint64_t tal_system_get_millisecond();           // steady, does not wrap
int tal_system_get_free_heap_size();             // -1: unknown
uint32_t tal_system_get_random(uint32_t range);  // 0 to range - 1
void tal_system_reset();                         // nothing here: the application reboots
int tal_system_get_reset_reason(std::string* text = nullptr);

constexpr int OPRT_THREAD_CREATE_FAILED = -26624;

struct THREAD_CFG_S {
    uint32_t stack_size;  // bytes; this and the priority are only logged
    uint8_t priority;
    std::string name;        // 15 characters count
    bool is_shared = false;  // runs what many modules hand it, so none may wait there
};

enum THREAD_STATE_E {
    THREAD_STATE_CREATED = 0,
    THREAD_STATE_RUNNING = 1,  // also after its function returned, until it is deleted
    THREAD_STATE_STOP = 2,     // asked to stop
    THREAD_STATE_DELETE = 3,   // finished
};

struct TAL_THREAD_S;
using TAL_THREAD_HANDLE = std::shared_ptr<TAL_THREAD_S>;

// Runs enter, body and exit in a new thread; both hooks may be empty. The
// thread does not need the handle to be kept.
int tal_thread_create_and_start(TAL_THREAD_HANDLE& out, std::function<void()> enter,
                                std::function<void()> exit, std::function<void()> body,
                                const THREAD_CFG_S& cfg);
// For one that nobody has to find again: it ends by itself, or with the process.
int tal_thread_start(const THREAD_CFG_S& cfg, std::function<void()> body);
// Asks the thread to stop and does not wait: its function has to look at the
// state and return. -1 before the thread has started its function.
int tal_thread_delete(const TAL_THREAD_HANDLE& thread);
int tal_thread_get_state(const TAL_THREAD_HANDLE& thread);  // THREAD_STATE_E, -1 for no handle
int tal_thread_diagnose(const TAL_THREAD_HANDLE& thread);   // nothing to report on Linux
void tal_thread_dump_watermark();                           // logs every thread
// Say so before a call that waits: on a shared thread that is an error, which is logged.
void tal_thread_waits(std::string_view call);
