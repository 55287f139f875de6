#include "dp_engine/store/gw_matter_trans_file_download.h"

#include <mutex>
#include <set>

#include "dp_engine/failure.h"
#include "dp_engine/store/device_file.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "gw_cntl/gw_event.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

constexpr uint32_t RETRIES = 5;

struct ORDER_S {
    std::string dev_id;
    std::string version;
    int pro_type;

    const char* version_text() const { return version.empty() ? "NULL" : version.c_str(); }
};

struct STATE_S {
    std::mutex mtx;
    std::set<std::string> retried;  // the file keys that wait in the reliable queue
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool is_wanted(const ORDER_S& order, const std::string& name, TRANS_FILE_NAME_S& parts) {
    if (_trans_file_name_parse(name, order.pro_type, parts) != 0) {
        PR_ERR("dp_engine check trans_file format fail, %s", uni_printable(name).c_str());
        return false;
    }
    if (std::string stored; gw_matter_trans_file_version_get(parts.file_key, stored) != 0)
        return gw_matter_trans_file_has_room();
    // A record whose file isn't loaded has a damaged one.
    if (!order.version.empty() || !transition_eng_file_check_exist(parts.file_key)) return true;
    PR_DEBUG("dp_engine loacl check need not download. %s", name.c_str());
    return false;
}

int fetch(const TRANS_FILE_INFO_S& info, int pro_type) {
    const char* name = info.name.c_str();
    std::string content;
    if (const int ret = rori_engine_file_download(info, content); ret != 0)
        return DP_ENG_FAIL("Download matter_dp trans file fail %s. ret:%d.", name, ret);
    PR_DEBUG("Download matter_dp trans file success %s.", name);
    if (rori_matter_trans_file_storage(name, content) != 0)
        return DP_ENG_FAIL("rori_matter_trans_file_storage fail.%s", name);
    if (gw_matter_trans_file_add(name, pro_type) == 0) return 0;
    LOG_CALL(gw_matter_trans_file_discard(name));
    return DP_ENG_FAIL("dp_engine file download success but insert fail remove %s", name);
}

int attempt(const ORDER_S& order, std::string& name, TRANS_FILE_NAME_S& parts) {
    HTTP_GET_FILE_PARAM_T request;
    // When its file has gone meanwhile, it asks as if it never had one.
    (void)gw_matter_trans_file_req_fill(request, order.dev_id, order.version, order.pro_type);
    TRANS_FILE_INFO_S info;
    if (const int ret = rori_engine_file_info_get(request, info); ret != 0) {
        if (ret != OPRT_TRANS_FILE_NOT_IN_CLOUD)
            PR_ERR("Get matter trans file info fail, ret:%d", ret);
        return ret;
    }
    name = info.name;
    if (!info.needUpgrade) return TRANS_FILE_IS_CURRENT;
    if (!is_wanted(order, name, parts)) return TRANS_FILE_NOT_WANTED;
    const int ret = fetch(info, order.pro_type);
    if (ret != 0) PR_ERR("Download file from cloud fail, ret:%d.", ret);
    return ret;
}

// False: it has failed. Every other answer is final.
bool log_outcome(int ret, const std::string& name) {
    if (ret == 0)
        PR_NOTICE("dp_engine trans_file download success.file_name[%s].", name.c_str());
    else if (ret == TRANS_FILE_IS_CURRENT)
        PR_DEBUG("dp_engine trans_file cloud return need not upgrade.");
    else if (ret == TRANS_FILE_NOT_WANTED)
        PR_DEBUG("dp_engine trans_file local check need not download.");
    else if (ret == OPRT_TRANS_FILE_NOT_IN_CLOUD)
        PR_DEBUG("dp_engine trans_file cloud return file not exist.");
    else
        return false;
    return true;
}

// Each failure pauses the whole queue, so only what may go better next time is one.
int retry(const ORDER_S& order, uint32_t count) {
    PR_DEBUG("dp_engine Retry download: nodeId[%s] version[%s] pro_type[%d]. retry cnt[%u]",
             order.dev_id.c_str(), order.version_text(), order.pro_type, count);
    if (!gw_matter_engine_bound_dev(order.dev_id)) return 0;
    std::string name;
    TRANS_FILE_NAME_S parts;
    const int ret = attempt(order, name, parts);
    if (ret == 0) PR_DEBUG("File download success, retry success.");
    if (ret == TRANS_FILE_IS_CURRENT)
        PR_DEBUG("File need not upgrade. %s", uni_printable(name).c_str());
    if (ret == OPRT_TRANS_FILE_NOT_IN_CLOUD) PR_DEBUG("Cloud return file not exist.");
    if (log_outcome(ret, name)) return 0;
    PR_ERR("Retry download fail, %s ret:%d.", order.dev_id.c_str(), ret);
    return ret;
}

bool begin_retries(const std::string& key) {
    const std::lock_guard lock(state().mtx);
    return state().retried.insert(key).second;
}

void end_retries(const std::string& key) {
    const std::lock_guard lock(state().mtx);
    state().retried.erase(key);
}

void retry_later(const ORDER_S& order) {
    const DEV_IF_PTR dev = gw_matter_engine_bound_dev(order.dev_id);
    if (!dev) return;
    const std::string key = gw_matter_engine_product_key(*dev, order.pro_type);
    if (!begin_retries(key)) return;
    PR_ERR("Matter_dp_trans_file download fail, start download again.");
    const auto send = [order, key](uint32_t count) {
        const int ret = retry(order, count);
        if (ret == 0 || count >= RETRIES) end_retries(key);
        return ret;
    };
    if (const int ret = gw_reli_http_report_data(send, RETRIES); ret != 0) {
        PR_ERR("gw_reli_http_report_data err:%d", ret);
        end_retries(key);
    }
}

}  // namespace

int gw_matter_trans_file_download(std::string_view dev_id, std::string_view version,
                                  std::string& name, int pro_type) {
    const ORDER_S order = {std::string(dev_id), std::string(version), pro_type};
    PR_DEBUG("dp_engine get file from cloud by:nodeId[%s] version[%s] pro_type[%d].",
             order.dev_id.c_str(), order.version_text(), pro_type);
    TRANS_FILE_NAME_S parts;
    const int ret = attempt(order, name, parts);
    if (!log_outcome(ret, name)) retry_later(order);
    if (ret != 0) return ret;
    PR_DEBUG("dp_engine file_download finish %s", name.c_str());
    const TRANS_FILE_CHECK_EVENT_S event = {parts.file_key, version.empty()};
    LOG_CALL(gw_event_publish(GW_EVT_DP_ENGINE_FILE_CHECK, event));
    return 0;
}
