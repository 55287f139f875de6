// Messages: callbacks with a number, called in a thread that they share.
//
// A module registers a callback and gets its message id; whoever knows the id
// posts data to it, and the callback runs in the table's thread, in the order
// of posting. MODULE_HDL_S has a thread of its own (the thread pools are made
// of them), cmmod_* runs on the queue "wq_highpri".
//
// An id is used again after it was unregistered; what was posted to its former
// owner is dropped. A timer message is delayed work (workq.h) of that thread:
// tal_workqueue_delayed_is_running tells whether it is running.
#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "runtime/tal_os.h"
#include "runtime/types.h"
#include "runtime/workq.h"

constexpr int OPRT_MSG_QUEUE_FULL = -923;

struct MESSAGE_S {
    uint16_t id;
    std::any data;  // the message's own copy; the callback may move it out
};
using MESSAGE_CB = std::function<void(MESSAGE_S& message)>;

using TM_MSG_HANDLE = DELAYED_WORK_HANDLE;

// What "gw.msgque.limit" carries.
struct MSG_QUEUE_LIMIT_S {
    uint32_t count;
    const void* callback;  // running now, null for none
};

struct MODULE_HDL_S;
using MODULE_HANDLE = std::shared_ptr<MODULE_HDL_S>;
constexpr uint16_t MODULE_QUEUE_SIZE = 1000;

// Modules live as long as the process.
int CreateModuleAndStart(MODULE_HANDLE& out, std::function<void()> enter,
                         std::function<void()> exit, const THREAD_CFG_S& cfg,
                         uint16_t capacity = MODULE_QUEUE_SIZE);
int ModuleRegisterMsgCb(const MODULE_HANDLE& module, MESSAGE_CB callback, uint16_t& id);
int ModuleUnregisterMsgCb(const MODULE_HANDLE& module, uint16_t id);

// A full queue answers OPRT_MSG_QUEUE_FULL and publishes "gw.msgque.limit".
int ModulePostMessage(const MODULE_HANDLE& module, uint16_t id, std::any data = {});
int ModulePostMessageCopy(const MODULE_HANDLE& module, uint16_t id,
                          std::span<const uint8_t> bytes);  // data: std::vector<uint8_t>
int ModulePostUrgentMessage(const MODULE_HANDLE& module, uint16_t id, std::any data = {});

int ModuleGetMsgNum(const MODULE_HANDLE& module, uint32_t& count);
const void* ModuleGetCurCb(const MODULE_HANDLE& module);  // null when idle

int ModuleCreateTimerMsgHandle(const MODULE_HANDLE& module, WORKQ_CB callback, TM_MSG_HANDLE& out);
int ModuleStartTimerMsg(const TM_MSG_HANDLE& timer, uint64_t ms, TIMER_TYPE_E type);
int ModuleStopTimerMsg(const TM_MSG_HANDLE& timer);
int ModuleReleaseTimerMsg(const TM_MSG_HANDLE& timer);

// The same on "wq_highpri", for modules without a thread.
int cmmod_init();  // the first registration does it too
int cmmod_reg_msgcb(MESSAGE_CB callback, uint16_t& id);
int cmmod_unreg_msgcb(uint16_t id);
int cmmod_post_msg(uint16_t id, std::any data = {});  // OPRT_QUEUE_FULL when full
int cmmod_post_msg_malloc(uint16_t id, std::span<const uint8_t> bytes);
int cmmod_post_instancy_msg(uint16_t id, std::any data = {});  // before all others
int cmmod_get_msg_num();
int cmmod_cr_tm_msg_hand(WORKQ_CB callback, TM_MSG_HANDLE& out);
int cmmod_start_tm_msg(const TM_MSG_HANDLE& timer, uint64_t ms, TIMER_TYPE_E type);
int cmmod_release_tm_msg(const TM_MSG_HANDLE& timer);
