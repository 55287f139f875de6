#include "zigbee_svc/zigbee_cloud.h"

#include <algorithm>
#include <atomic>
#include <optional>

#include "rori_z3/needs/start.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/radio/radio.h"
#include "runtime/bytes.h"
#include "runtime/gw_thread_pool_temp.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/mqc_app.h"
#include "svc_rori_cloud/reli_http.h"
#include "zigbee_svc/master_only/rori_z3_force_param_set.h"

namespace {

int malformed() {
    PR_ERR("cJSON is parse error.");
    return OPRT_BAD_JSON;
}

std::optional<int> integer(const cJSON* object, const char* name) {
    const cJSON* item = cJSON_GetObjectItem(object, name);
    return cJSON_IsNumber(item) ? std::optional(item->valueint) : std::nullopt;
}

int carry_out(THREAD_POOL_RUN_CB work) {
    static const auto* jobs = [] {
        auto* handle = new GW_THRD_TEMP_HDL;
        LOG_CALL(gw_thread_pool_temp_get(*handle));
        return handle;
    }();
    return gw_thread_pool_temp_add(*jobs, std::move(work));
}

// --- the channel

constexpr char CHANNEL_KEY[] = "zig_channel_key";
constexpr int CHANNEL_READS = 6;
constexpr uint32_t CHANNEL_READ_MS = 1000;
enum RET_CODE_E { CHANNEL_SET = 0, HAS_DEVICES = 1, CHANGE_FAILED = 2, NO_CHANNEL = 3 };

bool reaches_channel(uint8_t wanted) {
    const int64_t until_ms = plat_now_ms() + plat_peer_ms(CHANNEL_READS * CHANNEL_READ_MS);
    while (plat_now_ms() < until_ms) {
        tal_system_sleep(CHANNEL_READ_MS);
        if (uint8_t channel = 0; rori_z3_get_channel(channel) == 0 && channel == wanted)
            return true;
    }
    return false;
}

RET_CODE_E change_channel(int channel) {
    if (!rori_z3_is_channel(channel)) {
        PR_ERR("zigbee channel:%d error", channel);
        return NO_CHANNEL;
    }
    uint32_t bound = 0, not_bound = 0;
    if (gw_subdev_get_num(bound, not_bound) != 0 || bound + not_bound > 0) {
        PR_ERR("gw subdev list not null, bind_num:%u, unbind_num:%u", bound, not_bound);
        return HAS_DEVICES;
    }
    if (const int ret = rori_z3_set_channel_limited(uint8_t(channel)); ret != 0) {
        PR_ERR("create zigbee net err:%d", ret);
        return CHANGE_FAILED;
    }
    if (!reaches_channel(uint8_t(channel))) {
        PR_ERR("mq set zigbee channel fail, retry_cnt:%d", CHANNEL_READS);
        return CHANGE_FAILED;
    }
    PR_DEBUG("write app set zigbee channel:%d.", channel);
    // Unstored, it would be lost with the next start, which forms the network anew.
    if (const int ret = wd_common_write(CHANNEL_KEY, text_of(ByteWriter().le32(channel).view()));
        ret != 0) {
        PR_ERR("ret:%d", ret);
        return CHANGE_FAILED;
    }
    PR_NOTICE("mq set zigbee channel succ, new_channel:%d", channel);
    return CHANNEL_SET;
}

void answer_channel(const std::string& tid, int channel, RET_CODE_E code) {
    const JSON_PTR reply(cJSON_CreateObject());
    cJSON_AddStringToObject(reply.get(), "reqType", "set_zig_channel");
    cJSON_AddStringToObject(reply.get(), "tId", tid.c_str());
    cJSON_AddNumberToObject(reply.get(), "channel", channel);
    cJSON_AddNumberToObject(reply.get(), "retCode", code);
    const std::string text = json_text(reply);
    PR_DEBUG("mqc rept buf:%s", text.c_str());
    if (const int ret = mqc_app_ext_proto_report(text); ret != 0) PR_ERR("ret:%d", ret);
}

int on_set_channel(cJSON* request) {
    const auto channel = integer(request, "channel");
    if (!channel || !cJSON_IsString(cJSON_GetObjectItem(request, "tId"))) return malformed();
    return carry_out([tid = json_string(request, "tId"), wanted = *channel] {
        answer_channel(tid, wanted, change_channel(wanted));
    });
}

// --- restarting devices

constexpr int REBOOT_MAX = 8;

int __mqc_obj_handle_subdev_reboot_req(cJSON* request) {
    const cJSON* zigbee = cJSON_GetObjectItem(cJSON_GetObjectItem(request, "data"), "zigbee");
    if (!cJSON_IsObject(zigbee)) return OPRT_OK;  // it is for another radio
    const int num = integer(zigbee, "num").value_or(-1);
    if (num > REBOOT_MAX) {
        PR_ERR("__mqc_obj_handle_subdev_reboot_req too many mac. %d", num);
        return -1;
    }
    const cJSON* macs = cJSON_GetObjectItem(zigbee, "mac");
    if (num < 0 || !cJSON_IsArray(macs)) return malformed();
    std::vector<std::string> ids;
    for (const cJSON* mac = macs->child; mac && std::ssize(ids) < num; mac = mac->next) {
        if (!cJSON_IsString(mac) || !z3_eui64_parse(mac->valuestring)) return malformed();
        ids.emplace_back(mac->valuestring);
    }
    return carry_out([ids] { LOG_CALL(rori_z3_subdev_reboot(ids)); });
}

// --- forced parameters

void force_radio(const cJSON* data) {
    if (const auto level = integer(data, "cca_level")) {
        PR_NOTICE("mqtt55 set cca_level %d", *level);
        LOG_CALL(rori_z3_force_cca_set(*level));
    }
    if (const auto power = integer(data, "tx_power")) {
        PR_NOTICE("mqtt55 set tx_power %d", *power);
        LOG_CALL(rori_z3_force_tx_power_set(*power));
    }
    const auto channel = integer(data, "channel_force"), store = integer(data, "channel_flash_set");
    if (channel && store) {
        PR_NOTICE("mqtt55 set channel_force %d, channel_flash_set %d", *channel, *store);
        LOG_CALL(rori_z3_force_channel_set(*channel, *store));
    }
}

// A counter or a sequence number without its key would cut all devices off.
int force_network(const cJSON* data) {
    const cJSON* key = cJSON_GetObjectItem(data, "networkKey_force");
    const cJSON* counter = cJSON_GetObjectItem(data, "networkFC_force");
    const auto sequence = integer(data, "networkSeq_force");
    if (key) {
        PR_NOTICE("mqtt55 set networkKey_force %s", "***");
        if (!cJSON_IsString(key)) return malformed();
        if (const int ret = rori_z3_force_nwk_key_set(key->valuestring); ret != 0) return ret;
    }
    if (cJSON_IsNumber(counter)) {  // the cloud may count with or without sign
        const auto value =
            uint32_t(int64_t(std::clamp<double>(counter->valuedouble, INT32_MIN, UINT32_MAX)));
        PR_NOTICE("mqtt55 set networkFc_force 0x%08X", value);
        LOG_CALL(rori_z3_force_nwk_fc_set(value));
    }
    if (sequence) {
        PR_NOTICE("mqtt55 set networkSeq_force %d", *sequence);
        LOG_CALL(rori_z3_force_nwk_seq_set(*sequence));
    }
    return key || cJSON_IsNumber(counter) || sequence ? rori_z3_force_nwk_param_apply() : OPRT_OK;
}

int on_param_set(cJSON* request) {
    const std::shared_ptr<cJSON> data(cJSON_Duplicate(cJSON_GetObjectItem(request, "data"), true),
                                      JSON_FREE());
    return carry_out([data] {
        force_radio(data.get());
        LOG_CALL(force_network(data.get()));
    });
}

// --- asking the cloud

int ask(const char* who, const char* api, JSON_PTR& result) {
    const int ret = rori_iot_httpc_gw_common_post(api, "1.0", {}, {}, &result);
    if (ret != 0) PR_ERR("%s %s fail, ret:%d.", who, api, ret);
    return ret;
}

}  // namespace

int __set_zigbee_channel_init() {
    static std::atomic<bool> registered = false;
    if (registered) {
        PR_DEBUG("set zig channel already init");
        return OPRT_OK;
    }
    if (const int ret = mqc_app_reg_ext_proto("set_zig_channel", on_set_channel); ret != 0) {
        PR_ERR("ret:%d", ret);
        return ret;
    }
    registered = true;
    LOG_CALL(gw_http_report_meta("setZigChannel", R"({\"setZigChannel\":true})"));
    PR_DEBUG("__set_zigbee_channel_init succ");
    return OPRT_OK;
}

void zigbee_subdev_reboot_init() {
    LOG_CALL(mqc_ng_reg_ext_proto("subdev_reboot", __mqc_obj_handle_subdev_reboot_req));
}

void zigbee_param_set_init() {
    if (const int ret = rori_z3_force_param_init(); ret != 0)
        PR_ERR("rori_z3_force_param_init fail. %d", ret);
    if (const int ret = mqc_ng_reg_ext_proto("zigbee_param_set", on_param_set); ret != 0)
        PR_ERR("rori_z3_force_param_init mqtt55 init fail, %d", ret);
}

int rori_zigbee_read_app_channel(uint8_t& channel) {
    std::string value;
    if (const int ret = wd_common_read(CHANNEL_KEY, value); ret != 0) {
        PR_DEBUG("ret:%d", ret);
        return ret;
    }
    if (value.size() > sizeof(uint32_t)) {
        PR_ERR("read save zigbee channel len err:%zu", value.size());
        return -1;
    }
    const auto stored = uint32_t(ByteReader(value).le(value.size()));
    if (!rori_z3_is_channel(stored)) {
        PR_ERR("read save zigbee channel ret err:%u", stored);
        return -1;
    }
    PR_DEBUG("read app set zigbee channel:%u.", stored);
    channel = uint8_t(stored);
    return OPRT_OK;
}

int rori_zigbee_delete_zig_channel() {
    PR_DEBUG("rori_zigbee_delete_zig_channel");
    return wd_common_delete(CHANNEL_KEY);
}

int gw_get_reset_reason(int& reason) {
    constexpr char API[] = "thing.device.reset.reason.get";
    JSON_PTR result;
    if (const int ret = ask(__func__, API, result); ret != 0) return ret;
    const auto told = integer(result.get(), "reason");
    if (!told) {
        PR_ERR("gw_get_reset_reason formit error %s", json_text(result).c_str());
        return -1;
    }
    PR_DEBUG("%s result:%s %d", API, json_text(result).c_str(), *told);
    reason = *told;
    return OPRT_OK;
}

int gw_get_transfer_mac(std::string& mac) {
    constexpr char API[] = "thing.device.transfer.gw.mac.get";
    JSON_PTR result;
    if (const int ret = ask(__func__, API, result); ret != 0) return ret;
    const std::string told = json_string(result.get(), "mac");
    if (!z3_eui64_parse(told)) {
        PR_ERR("gw_get_transfer_mac formit error %s", json_text(result).c_str());
        return -1;
    }
    PR_DEBUG("%s result:%s %s", API, json_text(result).c_str(), told.c_str());
    mac = told;
    return OPRT_OK;
}
