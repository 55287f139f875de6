#include "panel_svc/diagnostics/thread_health_check.h"

#include <unistd.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "panel_svc/diagnostics/thread_dump.h"
#include "runtime/gw_thread_pool.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr uint32_t ROUND_MS = 20'000;
constexpr uint32_t TIMER_PROBE_MS = 1000;
constexpr size_t MODULES_MAX = 8;
constexpr unsigned POOL_DUMP_CHECKS = 180;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    bool started = false;
    std::vector<THR_HTH_CHK_MOD_S> modules;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::vector<THR_HTH_CHK_MOD_S> modules_now() {
    const std::lock_guard lock(state().mtx);
    return state().modules;
}

[[noreturn]] void check_for_ever() {
    for (;;) {
        tal_system_sleep(ROUND_MS);
        for (const THR_HTH_CHK_MOD_S& module : modules_now())
            module.check() ? module.probe() : module.fail();
    }
}

// --- the ways to the watched threads

struct WAY_S {
    std::function<int()> ask;               // has the thread call `answer`
    std::function<std::string()> complain;  // logs the failure; the heading of a map's dump
};

int way_to_timers(int, const std::function<void()>& answer, WAY_S& way) {
    TIMER_ID timer = 0;
    const int ret = sys_add_timer(answer, timer);
    if (ret != OPRT_OK) PR_ERR("sys_add_timer fails %d", ret);
    way.ask = [timer] { return sys_start_timer(timer, TIMER_PROBE_MS, TIMER_ONCE); };
    way.complain = [] {
        PR_ERR("sys timer check fail, node_num:%d dump thread", tal_sw_timer_get_num());
        return "sys timer check fail";
    };
    return ret;
}

int way_to_messages(int, const std::function<void()>& answer, WAY_S& way) {
    uint16_t id = 0;
    const int ret = cmmod_reg_msgcb([answer](MESSAGE_S&) { answer(); }, id);
    if (ret != OPRT_OK) PR_ERR("cmmod_reg_msgcb fails %d", ret);
    way.ask = [id] { return cmmod_post_msg(id); };
    way.complain = [] {
        PR_ERR("cmmod check fail, node_num:%d dump thread", cmmod_get_msg_num());
        return "cmmod check fail";
    };
    return ret;
}

std::string complain_of_pool(GW_THRD_POOL_HDL thread, int index) {
    PR_ERR("thr_pool check fail, dump thread");
    const std::string text =
        uni_format("thread pool normal last cb %p run too long", gw_thread_pool_get_cur_cb(thread));
    PR_ERR("%s", text.c_str());
    PR_ERR("dump thread pool idx: %d", index);
    gw_thread_pool_dump_all();
    return text;
}

int way_to_pool(int index, const std::function<void()>& answer, WAY_S& way) {
    GW_THRD_POOL_HDL thread = nullptr;
    const std::string requester = "chk_thr_po" + std::to_string(index);
    if (const int ret = gw_thread_pool_get(THREAD_POOL_TYPE_NORMAL, requester, thread)) {
        PR_ERR("gw_thread_pool_get fail %d", ret);
        return ret;
    }
    uint16_t id = 0;
    const int ret = gw_thread_pool_reg_msgcb(
        thread, [answer](MESSAGE_S&) { answer(); }, id);
    if (ret != OPRT_OK) PR_ERR("gw_thread_pool_reg_msgcb fail %d", ret);
    way.ask = [thread, id] {
        static unsigned checks = 0;  // of both threads
        if (++checks % POOL_DUMP_CHECKS == 0) gw_thread_pool_dump_all();
        return gw_thread_pool_post_msg(thread, id);
    };
    way.complain = [thread, index] { return complain_of_pool(thread, index); };
    return ret;
}

struct PROBE_S {
    const char* thread;
    int (*connect)(int index, const std::function<void()>& answer, WAY_S& way);
    int index;            // in its pool
    unsigned ask_every;   // so many rounds
    unsigned silent_max;  // rounds without an answer that are no failure yet
};

constexpr PROBE_S PROBES[] = {
    {"sys_timer", way_to_timers, 0, 1, 2},
    {"wq_highpri", way_to_messages, 0, 6, 29},
    {"gw_pool_nor0", way_to_pool, 0, 1, 2},
    {"gw_pool_nor1", way_to_pool, 1, 1, 2},
};

// --- one thread under watch

class Watch final {
public:
    explicit Watch(const PROBE_S& probe) : probe_(probe) {}

    int connect() {
        return probe_.connect(
            probe_.index, [this] { answer(); }, way_);
    }
    bool check() { return failed_ || ++silent_ <= probe_.silent_max; }
    void probe() {
        // A queue that is too full for the question gives no answer either.
        if (!failed_ && ++rounds_ % probe_.ask_every == 0) (void)way_.ask();
    }
    void fail() {
        failed_ = true;
        const std::string reason = way_.complain();
        const int ret = tid_ != 0 ? thread_dump_by_tid(tid_) : thread_dump_by_name(probe_.thread);
        if (ret != OPRT_OK) (void)thread_dump_process_map(reason);  // logs its failure
    }

private:
    void answer() {
        tid_ = gettid();
        silent_ = 0;
    }

    const PROBE_S& probe_;
    WAY_S way_;
    unsigned rounds_ = 0;
    bool failed_ = false;
    std::atomic<unsigned> silent_ = 0;  // these two are also the watched thread's
    std::atomic<pid_t> tid_ = 0;
};

void start_watch(const PROBE_S& probe) {
    const auto watch = std::make_shared<Watch>(probe);
    if (watch->connect() != OPRT_OK) return;
    const int ret = thread_health_check_core_reg({.probe = [watch] { watch->probe(); },
                                                  .check = [watch] { return watch->check(); },
                                                  .fail = [watch] { watch->fail(); }});
    if (ret != OPRT_OK) PR_ERR("thread_health_check_core_reg fails %d", ret);
}

// What speaks against it, or null.
const char* add_module(THR_HTH_CHK_MOD_S module) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!st.started) return "module is not init";
    if (!module.probe || !module.check || !module.fail) return "param is NULL";
    if (st.modules.size() == MODULES_MAX) return "check num is full";
    st.modules.push_back(std::move(module));
    return nullptr;
}

bool set_started(bool started) {  // gives what it was
    const std::lock_guard lock(state().mtx);
    return std::exchange(state().started, started);
}

}  // namespace

int thread_health_check_core_init() {
    if (set_started(true)) return OPRT_OK;
    const int ret = tal_thread_start({.stack_size = 4096, .priority = 4, .name = "thr_hth_chk"},
                                     check_for_ever);
    if (ret == OPRT_OK) return ret;
    PR_ERR("CreateAndStart error %d", ret);
    set_started(false);
    return ret;
}

int thread_health_check_core_reg(THR_HTH_CHK_MOD_S module) {
    const char* refusal = add_module(std::move(module));
    if (refusal) PR_ERR("%s", refusal);
    return refusal ? OPRT_INVALID_PARM : OPRT_OK;
}

int thread_health_check_init() {
    if (const int ret = thread_health_check_core_init()) {
        PR_ERR("thread_health_check_core_init fail %d", ret);
        return ret;
    }
    for (const PROBE_S& probe : PROBES) start_watch(probe);
    gw_thread_pool_temp_set_long_run_cb(
        [](std::string_view reason) { (void)thread_dump_process_map(reason); });
    return OPRT_OK;
}
