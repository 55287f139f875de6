#include "runtime/job_thread.h"

#include <any>
#include <utility>

#include "runtime/tal_log.h"

namespace {

void run_job(MESSAGE_S& message) {
    std::any_cast<WORKQ_CB&>(message.data)();
}

}  // namespace

JobThread::JobThread(const THREAD_CFG_S& cfg) {
    result_ = gw_thread_pool_get_self(cfg, thread_);
    if (result_ == 0) register_jobs();
}

JobThread::JobThread(THREAD_POOL_TYPE_E type, std::string_view requester) {
    result_ = gw_thread_pool_get(type, requester, thread_);
    if (result_ == 0) register_jobs();
}

int JobThread::post(WORKQ_CB job) const {
    if (!job) return OPRT_INVALID_PARM;
    return gw_thread_pool_post_msg(thread_, job_id_, std::move(job));
}

int JobThread::post_first(WORKQ_CB job) const {
    if (!job) return OPRT_INVALID_PARM;
    return gw_thread_pool_post_instancy_msg(thread_, job_id_, std::move(job));
}

void JobThread::register_jobs() {
    result_ = gw_thread_pool_reg_msgcb(thread_, run_job, job_id_);
    if (result_ == 0) return;
    PR_ERR("gw_thread_pool_reg_msgcb fail %d", result_);
    thread_ = nullptr;  // or its jobs would go to another's message
}
