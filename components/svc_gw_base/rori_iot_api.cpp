#include "svc_gw_base/rori_iot_api.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"
#include "smart_frame/dp_report.h"
#include "svc_rori_cloud/cloud_requests.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

constexpr uint8_t FIRMWARE_TYPE_MAX = 50;

std::atomic<uint32_t> protocol_attr = 0;

}  // namespace

int rori_iot_httpc_common_post_raw(std::string_view api, std::string_view version,
                                   std::string_view uuid, std::string_view device_id,
                                   std::string_view json, std::string_view extra,
                                   JSON_PTR* result) {
    return iot_httpc_common_post_raw(api, version, uuid, device_id, json, extra, result);
}

int rori_iot_httpc_common_post(std::string_view api, std::string_view version,
                               std::string_view uuid, std::string_view device_id,
                               std::string_view json, std::string_view extra, JSON_PTR* result) {
    return iot_httpc_common_post(api, version, uuid, device_id, json, extra, result);
}

int rori_iot_httpc_gw_common_post(std::string_view api, std::string_view version,
                                  std::string_view json, std::string_view extra, JSON_PTR* result) {
    return iot_httpc_common_post(api, version, {}, get_gw_dev_id(), json, extra, result);
}

int rori_iot_httpc_download_file(std::string_view url, size_t max_block, const HTTPS_BLOCK_CB& take,
                                 int64_t total, std::string& digest) {
    return iot_httpc_download_file(url, max_block, take, total, get_gw_cntl()->gw_ai.key, digest);
}

int rori_iot_upload_construction_config(std::string_view json) {
    return iot_httpc_construction_config_upload(json);
}

std::shared_ptr<DP_CNTL_S> rori_iot_get_dp_cntl(std::string_view dev_id, uint8_t dpid) {
    return get_dev_dp_cntl(dev_id, dpid);
}

std::shared_ptr<const DP_SCHEMA_S> rori_iot_get_dp_prop(std::string_view dev_id, uint8_t dpid) {
    const auto dp = get_dev_dp_cntl(dev_id, dpid);
    if (!dp) return nullptr;
    return {dp, dp->schema};  // keeps the device's record, which holds the schema
}

int rori_iot_regist_dp_rept_cb(const SF_DP_REPT_CBS_S& hooks) {
    return sf_regist_dp_rept_cb(hooks);
}

uint8_t rori_iot_get_active_stat() {
    return get_gw_active_stat();
}

int rori_gw_dev_protocol_attr_set(uint32_t bits) {
    const uint32_t all = protocol_attr |= bits;
    PR_DEBUG("g_gw_protocol_attr: 0x%08x", unsigned(all));
    return OPRT_OK;
}

int rori_iot_gw_cap_report() {
    const uint32_t attr = protocol_attr;
    if (attr == 0) return OPRT_OK;
    const std::string member = "\"protocolAttr\":" + std::to_string(attr);
    if (const int ret = gw_http_report_meta_delay("protocolAttr", member); ret != OPRT_OK)
        PR_ERR("call gw_http_report_meta_delay return %d", ret);
    PR_DEBUG("meta buf:%s,offset:%zu", member.c_str(), member.size() + 1);
    rori_devos_add_active_attr(member);
    return OPRT_OK;
}

int rori_iot_set_log_bool_time(bool with_ms) {
    return tal_log_set_ms_format(with_ms);
}

int rori_iot_gw_log_persist_trigger() {
    PR_DEBUG("gw app log save trigger.");
    const int ret = gw_event_publish(GW_EVT_LOG_PERSIST, 0);
    if (ret != OPRT_OK) PR_ERR("ret:%d", ret);
    return ret;
}

int rori_iot_upgrade_dev_fw(const FW_UG_S& info, GET_FILE_CB get_file, UPGRADE_NOTIFY_CB notify,
                            bool report_progress, uint32_t max_block) {
    const auto hooks = rori_iot_api_pre_handle_get();
    if (hooks && hooks->upgrade_start) {
        bool handled = true;
        const int ret =
            hooks->upgrade_start({}, info, get_file, notify, report_progress, max_block, handled);
        if (handled) return ret;
    }
    return rori_svc_upgrade_start({}, info, std::move(get_file), std::move(notify), report_progress,
                                  max_block);
}

int rori_iot_dev_upgd_progress_rept(uint32_t percent, std::string_view dev_id, uint8_t type,
                                    uint32_t remain_time_s) {
    if (type > FIRMWARE_TYPE_MAX) {
        PR_ERR("tp is invalid %d", type);
        return OPRT_INVALID_PARM;
    }
    const auto hooks = rori_iot_api_pre_handle_get();
    if (hooks && hooks->upgrade_progress) {
        bool handled = true;
        const int ret = hooks->upgrade_progress(percent, dev_id, type, remain_time_s, handled);
        if (handled) return ret;
    }
    return mqc_upgd_progress_rept(percent, dev_id, type, remain_time_s);
}

int rori_iot_str_equal(std::optional<std::string_view> a, std::optional<std::string_view> b) {
    return a == b;
}
