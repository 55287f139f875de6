#include "zigbee_svc/master_only/rori_zigbee_smb_set.h"

#include <atomic>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "rori_z3/needs/settings.h"
#include "rori_z3/radio/radio.h"
#include "rori_z3/z3_work.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "storage/rcd_db.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char TABLE[] = "zig_smb_set_file";
constexpr uint32_t TABLE_BYTES = 256;
constexpr char KEY[] = "zig_smb_param";
constexpr int NONE = -1;
constexpr int INTERVALS_MS[] = {NONE, 50, 100, 150, 200};
constexpr int SKIPS_LOGGED = 3;
constexpr int OPRT_NO_VALUE = -9;

std::atomic<int> current_ms = NONE;
std::atomic<bool> is_open = false;
std::atomic<bool> is_subscribed = false;
std::atomic<bool> is_unreported = false;
std::atomic<int> skipped = 0;

bool is_valid(double interval_ms) {
    return std::ranges::count(INTERVALS_MS, interval_ms) != 0;
}

int post_interval() {
    if (get_gw_nw_stat() != NET_CLOUD) {
        if (skipped++ < SKIPS_LOGGED)
            PR_NOTICE("Not have WAN internet, so don't post intervalTimeInfo");
        return OPRT_Z3_NO_INTERNET;
    }
    skipped = 0;
    const std::string info = R"({"availableValues":[-1,50,100,150,200],"currentValue":)" +
                             std::to_string(rori_zigbee_smb_get_sce_interval()) + '}';
    const std::string body = R"({"ruleIntervalTimeInfo":)" + json_quoted(info) + '}';
    const int ret = rori_iot_httpc_gw_common_post(
        "thing.light.smb.gw.rule.interval.time.setting.report", "1.0", body, {}, nullptr);
    if (ret == 0) {
        is_unreported = false;
        PR_DEBUG("Report scene interval time setting success, data:%s", body.c_str());
    } else {
        PR_ERR("Report scene interval time setting error:%d, data:%s", ret, body.c_str());
    }
    return ret;
}

int on_net_stat(const uint32_t& is_connected) {
    return is_connected == 1 && is_unreported ? z3_cloud_post(post_interval) : 0;
}

int take_request(const cJSON* request) {
    if (!request) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    PR_DEBUG("data: %s", json_text(request).c_str());
    const cJSON* value = cJSON_GetObjectItem(request, "currentValue");
    if (!cJSON_IsNumber(value)) {
        PR_ERR("currentValue error");
        return OPRT_NO_VALUE;
    }
    if (!is_valid(value->valuedouble)) {
        PR_ERR("currentValue invalid param");
        return OPRT_INVALID_PARM;
    }
    const int ret = rori_zigbee_smb_set_save(value->valueint);
    if (ret != 0) PR_ERR("zigbee save smb_scene_interval_time failed.");
    return ret;
}

}  // namespace

int rori_zigbee_smb_get_sce_interval() {
    const int interval_ms = current_ms;
    return is_valid(interval_ms) ? interval_ms : NONE;
}

void rori_zigbee_smb_sce_interval_change(int interval_ms) {
    const int before_ms = current_ms.exchange(interval_ms);
    if (before_ms != interval_ms)
        PR_NOTICE("change sce interval time form %d to %d (ms)", before_ms, interval_ms);
}

int rori_zigbee_smb_set_init() {
    if (is_open) return 0;
    const int ret = rcd_db_create(TABLE, TABLE_BYTES);
    is_open = ret == 0;
    if (ret != 0)
        PR_ERR("rcd_db_create fail, ret:%d", ret);
    else
        PR_DEBUG("create smb set rcd file success.");
    return ret;
}

int rori_zigbee_smb_set_save(int interval_ms) {
    if (const int ret = rori_zigbee_smb_set_init()) return ret;
    if (!is_valid(interval_ms)) {
        PR_ERR("sce_inter_time is invalid: %d", interval_ms);
        return OPRT_INVALID_PARM;
    }
    const int ret =
        rcd_entry_kv_write(TABLE, KEY, text_of(ByteWriter().le32(uint32_t(interval_ms)).view()));
    if (ret != 0)
        PR_ERR("rcd_entry_kv_write fail, ret:%d", ret);
    else
        rori_zigbee_smb_sce_interval_change(interval_ms);
    return ret;
}

int rori_zigbee_smb_set_load(int& interval_ms) {
    if (const int ret = rori_zigbee_smb_set_init()) return ret;
    std::string value;
    if (const int ret = rcd_entry_kv_read(TABLE, KEY, value)) {
        PR_DEBUG("rcd_entry_kv_read fail, %d", ret);
        return ret;
    }
    const auto stored_ms = int32_t(ByteReader(value).le32());
    if (!is_valid(stored_ms)) PR_ERR("sce_inter_time is invalid: %d", int(stored_ms));
    interval_ms = is_valid(stored_ms) ? stored_ms : NONE;
    return 0;
}

int rori_zigbee_smb_set_del() {
    rori_zigbee_smb_sce_interval_change(NONE);
    if (const int ret = rori_zigbee_smb_set_init()) return ret;
    if (const int ret = rcd_entry_kv_delete(TABLE, KEY); ret != 0 && ret != OPRT_NOT_FOUND) {
        PR_ERR("rcd_entry_kv_delete fail, ret:%d", ret);
        return ret;
    }
    PR_DEBUG("delete gw smb setting success.");
    return 0;
}

int rori_zigbee_smb_interval_report() {
    int stored_ms = NONE;
    (void)rori_zigbee_smb_set_load(stored_ms);  // else there is none
    rori_zigbee_smb_sce_interval_change(stored_ms);
    is_unreported = true;
    if (!is_subscribed.exchange(true))
        LOG_CALL(gw_event_subscribe(GW_EVT_NET_STAT, "zigbee_smb", on_net_stat));
    return post_interval();
}

int rori_zigbee_smb_interval_handler(cJSON* request) {
    const int ret = take_request(request);
    const std::string answer = R"({"reqType":"ruleExecuteTimeInterval","currentValue":)" +
                               std::to_string(rori_zigbee_smb_get_sce_interval()) +
                               R"(,"errcode":)" + (ret == 0 ? "0}" : "1}");
    LOG_CALL(mqc_app_ext_proto_report(answer));
    return ret;
}
