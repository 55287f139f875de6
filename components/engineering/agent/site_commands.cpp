#include "engineering/agent/site_commands.h"

#include <atomic>

#include "engineering/agent/commands.h"
#include "engineering/agent/engr_lan.h"
#include "engineering/engr_callbacks.h"
#include "engineering/engr_site.h"
#include "engineering/hand_over.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "scene_linkage/rule/rule.h"
#include "storage/live_file.h"
#include "storage/store_file.h"
#include "subdev/subdev_bind_engr.h"
#include "svc_devos/rori_devos_reset.h"
#include "wifi_provisioning/control/wifi_netcfg.h"

namespace {

constexpr char INNER_ERROR[] = "inner process failed";
constexpr char LOG_ERROR[] = "read log error";

std::string channel_text(int channel) {
    return R"({"channel":)" + std::to_string(channel) + '}';
}

// A list by which the gateway can't be bound must not take the place of one by which it can.
int check_own_product(const cJSON* list) {
    JSON_PTR product;
    std::shared_ptr<DEV_CNTL_S> cntl;
    const int ret = engr_product_find(list, get_gw_cntl()->gw_if.pk, product);
    return ret == 0 ? engr_gw_dev_cntl_of(product.get(), cntl) : ret;
}

ENGR_REPLY_S bind_gateway(const ENGR_REQUEST_S& request) {
    if (!cJSON_IsArray(cJSON_GetObjectItem(request.json.get(), "products"))) {
        PR_ERR("Json Parse Fails");
        return engr_error("Json Parse Fails");
    }
    app_agent_engr_bind_notify(ENGR_BIND_HAS_PRODUCTS);
    const STEP_S steps[] = {
        {"engr_gw_get_schema error:", [&] { return check_own_product(request.json.get()); }},
        {"gw_engineer_add_sub_dev_to_list error:",
         [&] { return gw_engineer_add_sub_dev_to_list(request.text); }},
        {"engr_gw_cntl_init_local error:", engr_gw_cntl_init_local},
        {"util_engr_set_active error:", [] { return util_engr_set_active(GW_STAT_ACTIVE); }},
    };
    if (run_steps(steps) != 0) return engr_error(INNER_ERROR);
    int channel = 0;
    if (util_engr_get_channel(channel) != 0) channel = 0;  // the radio has no network yet
    return engr_data(channel_text(channel));
}

void __lan_get_rori_log(const ENGR_REQUEST_S& request) {
    const auto& fetch = gw_engineer_cbs_get().infra.fetch_log;
    std::string path, bytes;
    if (!fetch || fetch(path) != 0 || rori_iot_read_file(path, bytes) != 0) {
        (void)request.reply(engr_error(LOG_ERROR));  // logs
        return;
    }
    LOG_CALL(remove_file(path));
    PR_DEBUG("begin to send log,file len:%zu", bytes.size());
    LOG_CALL(__mlp_gw_tcp_large_send(request.socket, request.sequence, request.type, ENGR_CODE_OK,
                                     bytes));
}

}  // namespace

ENGR_RESULT engr_on_bind(ENGR_REQUEST_S& request) {
    PR_DEBUG("FRM_USER_BIND_REQ_ENGR");
    app_agent_engr_bind_notify(ENGR_BIND_RECEIVED);
    const ENGR_REPLY_S reply = bind_gateway(request);
    PR_DEBUG("result:%s", reply.text.c_str());
    app_agent_engr_bind_notify(reply.code == ENGR_CODE_OK ? ENGR_BIND_DONE : ENGR_BIND_FAILED);
    return reply;
}

ENGR_RESULT engr_on_token(ENGR_REQUEST_S&) {
    return engr_error("engineer mode cannot bind");
}

ENGR_RESULT engr_on_unactive(ENGR_REQUEST_S& request) {
    (void)request.reply(ENGR_DONE);  // first, since the reset ends the process
    const int ret = gw_unactive({});
    if (ret == 0) return std::nullopt;
    PR_ERR("gw_unactive error:%d", ret);
    return engr_error("gw unactive failed");
}

ENGR_RESULT engr_on_cloud_config(ENGR_REQUEST_S& request) {
    if (engr_config_write(ENGR_CLOUD_CONFIG, request.text) != 0)
        return engr_error("download cloud config error");
    if (engr_hand_over_begin() != 0) return engr_error("sync config error");
    // A tool that can't be told would not know of the end; it repeats the request.
    if (request.reply(ENGR_DONE) != 0) return std::nullopt;
    PR_NOTICE("notify user the end of engineer");
    if (const auto& tell = gw_engineer_cbs_get().infra.finished) tell();
    return std::nullopt;
}

ENGR_RESULT engr_on_wifi(ENGR_REQUEST_S& request) {
    const std::string ssid = request.string("ssid");
    if (ssid.empty()) return engr_error(ENGR_FORMAT_ERROR);
    const int ret = rori_wifi_netcfg_set_ap(ssid, request.string("passwd"));
    return ret == 0 ? ENGR_DONE : engr_error(INNER_ERROR);
}

ENGR_RESULT engr_on_time(ENGR_REQUEST_S& request) {
    const std::string zone = request.string("stdTimeZone");
    const auto posix = request.number("timeStamp", 0, UINT32_MAX);
    if (!posix || uni_set_time_zone(zone) != 0 || uni_time_set(TIME_S(*posix), true) != 0)
        return engr_error("sync time errror");
    PR_DEBUG("stdTimeZone: %s", uni_printable(zone).c_str());
    PR_DEBUG("timeStamp: %u", unsigned(*posix));
    PR_DEBUG("sync time from APP.");
    return ENGR_DONE;
}

ENGR_RESULT engr_on_channel_set(ENGR_REQUEST_S& request) {
    return util_engr_set_channel(request.json.get()) == 0 ? ENGR_DONE
                                                          : engr_error("set channel error");
}

ENGR_RESULT engr_on_channel_get(ENGR_REQUEST_S&) {
    int channel = 0;
    return util_engr_get_channel(channel) == 0 ? engr_data(channel_text(channel))
                                               : engr_error("get channel error");
}

ENGR_RESULT engr_on_rules(ENGR_REQUEST_S& request) {
    std::string error;
    if (request.json && util_engr_linkage_update(LINKAGE_OWN, request.json.get(), error) == 0)
        return ENGR_DONE;
    if (error.empty()) error = "unknow error";
    PR_ERR("error result: %s", error.c_str());
    return engr_error(error);
}

ENGR_RESULT engr_on_app_config_put(ENGR_REQUEST_S& request) {
    return engr_config_write(ENGR_APP_CONFIG, request.text) == 0
               ? ENGR_DONE
               : engr_error("download app config error");
}

ENGR_RESULT engr_on_app_config_get(ENGR_REQUEST_S&) {
    std::string text;
    const int ret = rori_iot_read_file(util_engr_get_config_path() + ENGR_APP_CONFIG, text);
    return ret == 0 ? engr_data(std::move(text)) : engr_error("read config error");
}

// It needs no key, so a stranger must not be able to heap up transfers.
ENGR_RESULT engr_on_log(ENGR_REQUEST_S& request) {
    static std::atomic<bool> is_busy = false;
    PR_DEBUG("FRM_GET_RORI_LOG: %d, %u", request.socket, unsigned(request.sequence));
    if (is_busy.exchange(true)) return engr_error(LOG_ERROR);
    const auto transfer = [socket = request.socket, sequence = request.sequence] {
        __lan_get_rori_log({socket, sequence, FRM_GET_RORI_LOG});
        PR_DEBUG("FRM_GET_RORI_LOG END");
        is_busy = false;
    };
    GW_THRD_TEMP_HDL pool;
    if (gw_thread_pool_temp_get(pool) == 0 && gw_thread_pool_temp_add(pool, transfer) == 0)
        return std::nullopt;
    is_busy = false;
    return engr_error(LOG_ERROR);
}
