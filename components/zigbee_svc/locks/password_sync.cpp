#include "zigbee_svc/locks/password_sync.h"

#include "rori_z3/needs/locks.h"
#include "runtime/json_find.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "zigbee_svc/locks/lock_session.h"
#include "zigbee_svc/locks/rori_encrypt.h"

namespace {

constexpr size_t ID_CHARS = 16;
constexpr uint8_t PASSWORD_SENDS = 3;

// False: it is malformed.
bool queue_item(ENCRYPT_CTX_E ctx, const cJSON* item) {
    const int dpid = json_int(item, "operate", -1);
    const char* mac = json_find_text(item, "mac");
    const char* text = json_find_text(item, "result");
    std::vector<uint8_t> value;
    if (dpid < 0 || dpid > UINT8_MAX || !mac || !text || uni_base64_decode(text, value) != 0) {
        PR_ERR("get child error");
        return false;
    }
    LOCK_CMD_S cmd =
        lock_raw_command(ctx, std::string_view(mac).substr(0, ID_CHARS), uint8_t(dpid), value);
    cmd.max_send = PASSWORD_SENDS;
    cmd.ack_type = ACK_TO_CLOUD;
    if (cmd.data.size() > lock_session(ctx).dialect.data_max_bytes)
        PR_ERR("len:%d too big", int(value.size()));
    else if (const int ret = gw_process_cmd(cmd, ctx))
        PR_ERR("gw_process_cmd err:%d", ret);
    return true;
}

int rori_lock_temppwd_confirm_list_req(JSON_PTR& list) {
    return lock_cloud_request("rori.device.zigbee.lock.temppwd.confirm.list", {}, &list);
}

}  // namespace

int encrypt_sync_config(ENCRYPT_CTX_E ctx) {
    if (!gw_encrypt_has_devices(ctx)) {
        PR_DEBUG("gw don't have encrypt dev, don't need sync");
        return 0;
    }
    JSON_PTR list;
    if (const int ret = rori_lock_temppwd_confirm_list_req(list)) {
        PR_ERR("ret:%d", ret);
        return OPRT_ENCRYPT_SYNC_CLOUD;
    }
    PR_DEBUG("list size:%d", cJSON_GetArraySize(list.get()));
    int ret = 0;
    for (const cJSON* item = list ? list->child : nullptr; item; item = item->next)
        if (!queue_item(ctx, item)) ret = OPRT_ENCRYPT_SYNC_ITEM;
    return ret;
}

uint32_t gw_encrypt_adjust_sync_time(ENCRYPT_CTX_E ctx, uint32_t period_s) {
    static auto* schedules = new SyncSchedule[2];
    return schedules[ctx].next_delay_s(period_s);
}

uint32_t SyncSchedule::next_delay_s(uint32_t period_s) {
    const int64_t now_s = plat_now_ms() / 1000;
    std::unique_lock lock(mtx_);
    const bool is_off_grid = !base_s_ || *base_s_ > now_s || now_s - *base_s_ > period_s;
    base_s_ = (is_off_grid ? now_s : *base_s_) + period_s;
    const auto to_grid_s = uint32_t(*base_s_ - now_s);
    lock.unlock();

    const uint32_t delay_s = to_grid_s + uni_random_range(period_s / 2);
    if (is_off_grid) PR_DEBUG("adjust sync_normal_time");
    PR_DEBUG("now sync_normal_time:+%us time:+%us", unsigned(to_grid_s), unsigned(delay_s));
    return delay_s;
}
