#include "svc_rori_cloud/fw_upgrade.h"

#include <algorithm>
#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "runtime/bytes.h"
#include "runtime/json_ptr.h"
#include "runtime/listeners.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_codec.h"
#include "runtime/workq.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/https_client.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t PRO_UPGRADE = 15;
constexpr int UPGRADE_ALLOWED = 1;
constexpr size_t VERSION_MAX = 10;
constexpr size_t HMAC_SIZE = 64;
constexpr uint32_t SILENT_CHECK_MAX_S = 21600;
constexpr uint32_t PROGRESS_STEP = 5;  // percent
constexpr uint32_t STACK_SIZE = 64 << 10;

struct STATE_S {
    std::atomic<bool> listens = false;
    Listener<SVC_UPGRADE_CBS_S> cbs;
    Listener<std::function<int(cJSON*)>> pre;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- offers of the cloud

bool is_sound(const FW_UG_S& info) {
    return info.fw_url.starts_with("https://") && !info.sw_ver.empty() &&
           info.sw_ver.size() <= VERSION_MAX && info.file_size > 0 &&
           info.fw_hmac.size() == HMAC_SIZE;
}

// Asks whoever takes this upgrade, then hands it over.
int offer(const std::string& dev_id, const FW_UG_S& info) {
    const SVC_UPGRADE_CBS_S cbs = state().cbs.get();
    const bool own = gw_is_self_dev_id(dev_id);
    if (own ? !cbs.upgrade : !cbs.dev_upgrade) return OPRT_NOT_SUPPORTED;
    int allowed = UPGRADE_ALLOWED;
    if (own && cbs.pre_upgrade) allowed = cbs.pre_upgrade(info);
    if (!own && cbs.pre_dev_upgrade) allowed = cbs.pre_dev_upgrade(dev_id, info);
    if (allowed != UPGRADE_ALLOWED) {
        PR_NOTICE("upgrade to %s not allowed now:%d", info.sw_ver.c_str(), allowed);
        return OPRT_COM_ERROR;
    }
    const int ret = own ? cbs.upgrade(info) : cbs.dev_upgrade(dev_id, info);
    if (ret != OPRT_OK) PR_ERR("upgrade to %s err:%d", info.sw_ver.c_str(), ret);
    return ret;
}

int on_message(cJSON* message) {
    const auto pre = state().pre.get();
    if (pre && pre(message) == OPRT_OK) return OPRT_OK;

    const cJSON* data = cJSON_GetObjectItem(message, "data");
    FW_UG_S info;
    if (!rori_svc_upgrade_read_info(data, info)) {
        PR_ERR("upgrade information refused");
        return OPRT_INVALID_PARM;
    }
    return tal_workq_schedule(WORKQ_SYSTEM, [cid = json_string(data, "cid"), info] {
        (void)offer(cid, info);  // logged there, and the cloud waits for a version only
    });
}

// --- the download

// The extended state while downloads run: the gateway's own counts first. Who
// asks holds the lock of all updates of the control record.
struct RUNNING_S {
    int gateway = 0;
    int devices = 0;
    uint8_t stat() const {
        if (gateway > 0) return GW_EXT_UPGRADE;
        return devices > 0 ? GW_EXT_DEV_UPGRADE : GW_EXT_NORMAL;
    }
};

void count_download(bool own, int by) {
    (void)gw_cntl_update([&](GW_CNTL_S& gw) {  // stores nothing, so it can't fail
        static RUNNING_S running;
        const uint8_t before = running.stat();
        (own ? running.gateway : running.devices) += by;
        // A state that somebody else has set stays.
        if (gw.ext_stat == before) gw.ext_stat = running.stat();
        return OPRT_OK;
    });
}

struct DOWNLOAD_S {
    std::string dev_id;
    bool own = false;  // for the gateway itself
    FW_UG_S info;
    GET_FILE_CB get_file;
    UPGRADE_NOTIFY_CB notify;
    bool report_progress = false;
    uint32_t max_block = 0;
};

// Tells the cloud every few percent how far it is.
class Progress final {
public:
    explicit Progress(const DOWNLOAD_S& job) : job_(job) {}
    void at(int64_t offset, int64_t total) {
        const auto percent = static_cast<uint32_t>(total > 0 ? offset * 100 / total : 0);
        if (!job_.report_progress || percent < next_) return;
        next_ = percent + PROGRESS_STEP;
        const int64_t passed_ms = plat_now_ms() - start_ms_;
        const int64_t left_ms = offset > 0 ? passed_ms * (total - offset) / offset : 0;
        // One that is lost is made good by the next.
        (void)mqc_upgd_progress_rept(percent, job_.dev_id, job_.info.tp,
                                     static_cast<uint32_t>(left_ms / 1000));
    }

private:
    const DOWNLOAD_S& job_;
    const int64_t start_ms_ = plat_now_ms();
    uint32_t next_ = 0;
};

int download(const DOWNLOAD_S& job) {
    Progress progress(job);
    const auto take = [&](int64_t total, int64_t offset, std::string_view data, size_t& remain) {
        progress.at(offset, total);
        uint32_t left = 0;
        const int ret = job.get_file(job.info, static_cast<uint32_t>(total),
                                     static_cast<uint32_t>(offset), bytes_of(data), left);
        remain = std::min<size_t>(left, data.size());
        return ret;
    };
    std::string digest;
    const int ret = iot_httpc_download_file(job.info.fw_url, job.max_block, take,
                                            job.info.file_size, get_gw_cntl()->gw_ai.key, digest);
    if (ret != OPRT_OK) return ret;
    const std::vector<uint8_t> wanted = uni_ascs_to_hex(job.info.fw_hmac);
    if (cloud_equal(digest, text_of(wanted))) return OPRT_OK;
    PR_ERR("firmware %s has a wrong digest", job.info.sw_ver.c_str());
    return OPRT_COM_ERROR;
}

void run(const DOWNLOAD_S& job) {
    const int ret = download(job);
    PR_NOTICE("download of firmware %s ret:%d", job.info.sw_ver.c_str(), ret);
    job.notify(job.info, ret);
    count_download(job.own, -1);
}

// --- upgrades that nobody confirms

int ask_silent(const std::string& dev_id, JSON_PTR& result) {
    const JSON_PTR body(cJSON_CreateObject());
    cJSON_AddStringToObject(body.get(), "subId", dev_id.c_str());
    return iot_httpc_common_post_simple("rori.device.upgrade.silent.get", "1.0", json_text(body),
                                        {}, &result);
}

void check_silent(const UPGRADE_POST_RESULT_S& cbs) {
    std::string dev_id;
    JSON_PTR result;
    if (cbs.get_id(dev_id) != OPRT_OK || ask_silent(dev_id, result) != OPRT_OK) {
        cbs.next_check(true, false, 0);
        return;
    }
    if (const double wait_s = json_number(result.get(), "waitSecond"); wait_s >= 1) {
        cbs.next_check(false, false,
                       static_cast<uint32_t>(std::min<double>(wait_s, SILENT_CHECK_MAX_S)));
        return;
    }
    if (FW_UG_S info; rori_svc_upgrade_read_info(result.get(), info))
        (void)offer(dev_id, info);  // logged there
    cbs.next_check(false, true, 0);
}

}  // namespace

bool rori_svc_upgrade_read_info(const cJSON* data, FW_UG_S& info) {
    const double type = json_number(data, "firmwareType", -1);
    const double size = json_number(data, "size", -1);
    if (type < 0 || type > UINT8_MAX || size < 0 || size > UINT32_MAX) return false;
    info.tp = static_cast<uint8_t>(type);
    info.file_size = static_cast<uint32_t>(size);
    info.fw_url = json_string(data, "url");
    info.sw_ver = json_string(data, "version");
    info.fw_hmac = json_string(data, "hmac");
    return is_sound(info);
}

int rori_svc_upgrade_init(SVC_UPGRADE_CBS_S cbs) {
    state().cbs.set(std::move(cbs));
    return OPRT_OK;
}

int rori_svc_upgrade_active() {
    STATE_S& st = state();
    if (st.listens.exchange(true)) return OPRT_OK;
    const int ret = iot_mqc_app_register_cb(PRO_UPGRADE, on_message);
    if (ret != OPRT_OK) st.listens = false;
    return ret;
}

void rori_svc_upgrade_reg_pre_cb(std::function<int(cJSON* message)> pre) {
    state().pre.set(std::move(pre));
}

int rori_svc_upgrade_start(std::string_view dev_id, const FW_UG_S& info, GET_FILE_CB get_file,
                           UPGRADE_NOTIFY_CB notify, bool report_progress, uint32_t max_block) {
    if (!get_file || !notify || !is_sound(info)) return OPRT_INVALID_PARM;
    const auto job = std::make_shared<DOWNLOAD_S>();
    job->dev_id = dev_id;
    job->own = gw_is_self_dev_id(dev_id);
    job->info = info;
    job->get_file = std::move(get_file);
    job->notify = std::move(notify);
    job->report_progress = report_progress;
    job->max_block = max_block;

    count_download(job->own, 1);
    const int ret = tal_thread_start({STACK_SIZE, 1, "dev_upgrade_func"}, [job] { run(*job); });
    if (ret != OPRT_OK) count_download(job->own, -1);
    return ret;
}

int rori_svc_upgrade_post_result(UPGRADE_POST_RESULT_S cbs) {
    if (!cbs.get_id || !cbs.next_check) return OPRT_INVALID_PARM;
    return tal_workq_schedule(WORKQ_SYSTEM, [cbs = std::move(cbs)] { check_silent(cbs); });
}
