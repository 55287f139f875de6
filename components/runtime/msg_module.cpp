#include "runtime/msg_module.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "runtime/callback.h"
#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/workq_item.h"

namespace {

using REGISTRATION = std::shared_ptr<const MESSAGE_CB>;

// Callbacks by message id.
class MessageTable final {
public:
    int add(MESSAGE_CB callback, uint16_t& id) {
        if (!callback) return OPRT_INVALID_PARM;
        const std::lock_guard lock(mtx_);
        const size_t free = std::ranges::find(callbacks_, nullptr) - callbacks_.begin();
        if (free >= NO_ID) return OPRT_MALLOC_FAILED;
        if (free == callbacks_.size()) callbacks_.emplace_back();
        callbacks_[free] = std::make_shared<const MESSAGE_CB>(std::move(callback));
        id = static_cast<uint16_t>(free);
        return 0;
    }

    int remove(uint16_t id) {
        REGISTRATION removed;  // destroyed after the lock is released
        const std::lock_guard lock(mtx_);
        if (id >= callbacks_.size()) return OPRT_INVALID_PARM;
        removed.swap(callbacks_[id]);
        return 0;
    }

    REGISTRATION find(uint16_t id) const {
        const std::lock_guard lock(mtx_);
        return id < callbacks_.size() ? callbacks_[id] : nullptr;
    }

private:
    static constexpr size_t NO_ID = 0xFFFF;  // callers keep it for "none"

    mutable std::mutex mtx_;  // guards callbacks_
    std::vector<REGISTRATION> callbacks_;
};

// The waiting message only borrows the registration: when that ends, nobody
// is called, even if the id has a new owner by then.
WORK_S make_work(const REGISTRATION& registration, MESSAGE_S message) {
    WORK_S work;
    if (registration) work.callback = callback_address(*registration);
    work.run = [borrowed = std::weak_ptr(registration), message = std::move(message)]() mutable {
        if (const auto callback = borrowed.lock()) (*callback)(message);
    };
    return work;
}

std::any copy(std::span<const uint8_t> bytes) {
    return std::vector<uint8_t>(bytes.begin(), bytes.end());
}

}  // namespace

struct MODULE_HDL_S {
    WORKQUEUE_HANDLE queue;
    MessageTable table;
};

namespace {

int report_full(const WORKQUEUE_HANDLE& queue, uint16_t id) {
    const WORKQUEUE_STAT_S stat = workqueue_stat(queue);
    MSG_QUEUE_LIMIT_S limit{static_cast<uint32_t>(stat.waiting), stat.callback};
    PR_ERR("msg queue out of limit[%u], msgID: %hu", limit.count, id);
    (void)ty_publish_event("gw.msgque.limit", &limit);
    return OPRT_MSG_QUEUE_FULL;
}

int post_work(const WORKQUEUE_HANDLE& queue, uint16_t id, WORK_S work, PLACE place) {
    const int ret = workqueue_post(queue, std::move(work), place);
    return ret == OPRT_QUEUE_FULL ? report_full(queue, id) : ret;
}

int post_message(const MODULE_HANDLE& module, MESSAGE_S message, PLACE place) {
    if (!module) return OPRT_INVALID_PARM;
    const uint16_t id = message.id;
    return post_work(module->queue, id, make_work(module->table.find(id), std::move(message)),
                     place);
}

}  // namespace

int CreateModuleAndStart(MODULE_HANDLE& out, std::function<void()> enter,
                         std::function<void()> exit, const THREAD_CFG_S& cfg, uint16_t capacity) {
    if (const int ret = tal_sw_timer_init(); ret != 0) return ret;
    const auto module = std::make_shared<MODULE_HDL_S>();
    const int ret =
        workqueue_create(capacity, cfg, std::move(enter), std::move(exit), module->queue);
    if (ret == 0) out = module;
    return ret;
}

int ModuleRegisterMsgCb(const MODULE_HANDLE& module, MESSAGE_CB callback, uint16_t& id) {
    return module ? module->table.add(std::move(callback), id) : OPRT_INVALID_PARM;
}

int ModuleUnregisterMsgCb(const MODULE_HANDLE& module, uint16_t id) {
    return module ? module->table.remove(id) : OPRT_INVALID_PARM;
}

int ModulePostMessage(const MODULE_HANDLE& module, uint16_t id, std::any data) {
    return post_message(module, {id, std::move(data)}, PLACE::BACK);
}

int ModulePostMessageCopy(const MODULE_HANDLE& module, uint16_t id,
                          std::span<const uint8_t> bytes) {
    return post_message(module, {id, copy(bytes)}, PLACE::BACK);
}

int ModulePostUrgentMessage(const MODULE_HANDLE& module, uint16_t id, std::any data) {
    return post_message(module, {id, std::move(data)}, PLACE::FRONT);
}

int ModuleGetMsgNum(const MODULE_HANDLE& module, uint32_t& count) {
    if (!module) return OPRT_INVALID_PARM;
    const WORKQUEUE_STAT_S stat = workqueue_stat(module->queue);
    if (stat.callback) PR_NOTICE("last_cb:%p", stat.callback);
    count = static_cast<uint32_t>(stat.waiting);
    return 0;
}

const void* ModuleGetCurCb(const MODULE_HANDLE& module) {
    return module ? workqueue_stat(module->queue).callback : nullptr;
}

int ModuleCreateTimerMsgHandle(const MODULE_HANDLE& module, WORKQ_CB callback, TM_MSG_HANDLE& out) {
    if (!module) return OPRT_INVALID_PARM;
    constexpr uint16_t TIMER_MSG_ID = 0xFFFF;  // in the report of a full queue
    const auto post = [queue = module->queue](WORK_S work) {
        return post_work(queue, TIMER_MSG_ID, std::move(work), PLACE::BACK);
    };
    return delayed_work_create(post, std::move(callback), out);
}

int ModuleStartTimerMsg(const TM_MSG_HANDLE& timer, uint64_t ms, TIMER_TYPE_E type) {
    return tal_workqueue_start_delayed(timer, ms, type);
}

int ModuleStopTimerMsg(const TM_MSG_HANDLE& timer) {
    return tal_workqueue_stop_delayed(timer);
}

int ModuleReleaseTimerMsg(const TM_MSG_HANDLE& timer) {
    return tal_workqueue_release_delayed(timer);
}

namespace {

// Never destroyed: the queue runs until the process ends.
MessageTable& common_table() {
    static auto* table = new MessageTable;
    return *table;
}

int post_common(MESSAGE_S message, PLACE place) {
    const REGISTRATION registration = common_table().find(message.id);
    if (!registration) {
        PR_NOTICE("cb is null %d", message.id);
        return OPRT_INVALID_PARM;
    }
    return workqueue_post(tal_workq_get_handle(WORKQ_HIGHPRI),
                          make_work(registration, std::move(message)), place);
}

}  // namespace

int cmmod_init() {
    return tal_workq_init();
}

int cmmod_reg_msgcb(MESSAGE_CB callback, uint16_t& id) {
    const int ret = common_table().add(std::move(callback), id);
    if (ret == 0) PR_DEBUG("reg msgID:%d", id);
    return ret;
}

int cmmod_unreg_msgcb(uint16_t id) {
    PR_DEBUG("unreg msgID:%d", id);
    return common_table().remove(id);
}

int cmmod_post_msg(uint16_t id, std::any data) {
    return post_common({id, std::move(data)}, PLACE::BACK);
}

int cmmod_post_instancy_msg(uint16_t id, std::any data) {
    return post_common({id, std::move(data)}, PLACE::FRONT);
}

int cmmod_post_msg_malloc(uint16_t id, std::span<const uint8_t> bytes) {
    return cmmod_post_msg(id, copy(bytes));
}

int cmmod_get_msg_num() {
    const WORKQUEUE_STAT_S stat = workqueue_stat(tal_workq_get_handle(WORKQ_HIGHPRI));
    if (stat.callback) PR_NOTICE("last_cb %p", stat.callback);
    return static_cast<int>(stat.waiting);
}

int cmmod_cr_tm_msg_hand(WORKQ_CB callback, TM_MSG_HANDLE& out) {
    return tal_workq_init_delayed(WORKQ_HIGHPRI, std::move(callback), out);
}

int cmmod_start_tm_msg(const TM_MSG_HANDLE& timer, uint64_t ms, TIMER_TYPE_E type) {
    return tal_workqueue_start_delayed(timer, ms, type);
}

int cmmod_release_tm_msg(const TM_MSG_HANDLE& timer) {
    return tal_workqueue_release_delayed(timer);
}
