#include "gateway_replacement/gateway/handlers.h"

#include <vector>

#include "gateway_replacement/archive/staged.h"
#include "gateway_replacement/device/job_groups.h"
#include "gateway_replacement/states.h"
#include "gw_cntl/rori_iot_config.h"
#include "runtime/callback.h"
#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "svc_devos/rori_devos_reset.h"
#include "tal_zigbee_host_slabs/files/host_paths.h"

namespace {

constexpr size_t HANDLERS_MAX = 5;

struct GW_FLT_RPL_HANDLERS_S {
    std::mutex mtx;  // guards the next: a restore may be running when the second one comes
    std::vector<GW_FLT_RPL_CBS_S> handlers;
};

// Never destroyed: threads may still use it while the process exits.
GW_FLT_RPL_HANDLERS_S& registry() {
    static auto* st = new GW_FLT_RPL_HANDLERS_S;
    return *st;
}

template <class... ARGS>
std::function<int(ARGS...)> dispatcher(std::function<int(ARGS...)> GW_FLT_RPL_CBS_S::*slot,
                                       const char* name) {
    return [slot, name](ARGS... args) {
        std::unique_lock lock(registry().mtx);
        const std::vector<GW_FLT_RPL_CBS_S> handlers = registry().handlers;
        lock.unlock();
        int sum = 0;
        for (const GW_FLT_RPL_CBS_S& handler : handlers) {
            if (!(handler.*slot)) continue;
            const int ret = (handler.*slot)(args...);
            PR_DEBUG("%s addr: %p, ret: %d", name, callback_address(handler.*slot), ret);
            sum += ret;
        }
        return sum;
    };
}

GW_FLT_RPL_CBS_S dispatchers() {
    using CBS = GW_FLT_RPL_CBS_S;
    return {dispatcher(&CBS::gw_flt_rpl_back_cb, "fr backup"),
            dispatcher(&CBS::gw_flt_rpl_back_up_done_notify_cb, "fr backup done"),
            dispatcher(&CBS::gw_flt_rpl_restore_notify_cb, "fr restore stage1"),
            dispatcher(&CBS::gw_flt_rpl_restore_stage2_cb, "fr restore stage2"),
            dispatcher(&CBS::gw_flt_rpl_restore_done_cb, "fr restore done")};
}

// The archives go first: without a state, the next start would install some of them.
void forget_home() {
    using enum STAGED_E;
    for (const STAGED_E which : {backup, other_network, own_files, new_device})
        LOG_CALL(staged_remove(which));
    LOG_CALL(job_groups_forget());
    LOG_CALL(dev_replace_new_dev_set({}));
    LOG_CALL(dev_rpl_stat().set(DEV_RPL_STAT_NORMAL));
    LOG_CALL(fault_replace_stat_clear());
    if (flt_last_stat().set(E_LAST_STAT_NORMAL) != 0)
        PR_ERR("Error __gw_flt_rpl_last_status_set E_LAST_STAT_NORMAL.");
}

void __gw_flt_rpl_dev_reset_cb(GW_RESET_TYPE_E type) {
    if (reset_kind(type).to_factory) {
        forget_home();
        return;
    }
    // The devices stay, so B needs its network back: the next start's time-out sees to it.
    LOG_CALL(dev_rpl_stat().change(
        [](int stat) { return dev_replace_has_other_network(stat) ? DEV_RPL_STAT_B : stat; }));
}

}  // namespace

void rori_gw_fault_replace_info_reset() {
    {
        const std::lock_guard lock(registry().mtx);
        registry().handlers.clear();
    }
    fault_replace_enable();

    const RORI_IOT_CONFIG_S& config = rori_get_config();
    host_paths_set({config.bin_path, config.storage_path, config.cache_path, config.backup_path});
    staged_install();
    LOG_CALL(reset_listen("gw_flt_rpl", __gw_flt_rpl_dev_reset_cb));
}

int rori_gw_fault_replace_handler_reg(const GW_FLT_RPL_CBS_S& handler) {
    std::unique_lock lock(registry().mtx);
    const size_t count = registry().handlers.size() + 1;
    if (count <= HANDLERS_MAX) registry().handlers.push_back(handler);
    lock.unlock();
    if (count > HANDLERS_MAX) {
        PR_ERR("out of max handler, max: %d", int(HANDLERS_MAX));
        return OPRT_COM_ERROR;
    }
    // Only now: a restore that the start goes on with must find the handler.
    if (const int ret = rori_gw_flt_rpl_init(dispatchers()); ret != 0) {
        lock.lock();
        registry().handlers.pop_back();
        return ret;
    }
    PR_INFO("gateway replacement handler num: %d, %p", int(count), &handler);
    return 0;
}
