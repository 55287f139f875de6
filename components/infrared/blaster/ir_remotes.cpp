#include "infrared/blaster/ir_remotes.h"

#include <algorithm>
#include <map>
#include <utility>

#include "infrared/blaster/ir_storage.h"
#include "infrared/library_record.h"
#include "rori_z3/ids.h"
#include "runtime/log_call.h"
#include "runtime/own_queue.h"
#include "storage/rori_ws_db.h"
#include "svc_gw_base/needs.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr char LIST_KEY[] = "ir_info_list";
constexpr uint32_t UDDD_BLASTER = 1;

// One of its own, since each frame to a blaster sleeps.
OwnQueue& queue() {
    static auto* own = new OwnQueue("ir_remote_ctrl");
    return *own;
}

struct STATE_S {
    std::list<IR_REMOTE_S> remotes;
    uint64_t last_number = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

IR_REMOTE_STATE_E stored_state(const IR_REMOTE_S& remote) {
    const bool lacks_keys = remote.key_list || (remote.has_database() && remote.has_few_keys);
    return lacks_keys || remote.state == IR_DOWNLOADING ? IR_WAITING : remote.state;
}

void load_remote(const std::string& dev_id, const cJSON* item) {
    IR_REMOTE_S remote = {dev_id, json_string(item, "vir_id"), json_string(item, "lang"),
                          json_string(item, "name")};
    if (!ir_is_sound_id(dev_id) || !ir_is_sound_id(remote.vir_id) ||
        ir_remote_find(dev_id, remote.vir_id)) {
        PR_ERR("cJSON is parse error.");
        return;
    }
    const int stored = json_int(item, "state");
    if (stored > IR_DOWNLOADING && stored <= IR_SEND_FAILED)
        remote.state = IR_REMOTE_STATE_E(stored);
    remote.rcd_len =
        uint32_t(std::clamp<int>(json_int(item, "rcd_len", IR_RCD_KIB), 1, IR_RCD_MAX_KIB));

    const bool is_open = ir_storage_exist(remote.vir_id) == OPRT_OK &&
                         ir_storage_open(remote.vir_id, remote.rcd_len) == OPRT_OK;
    if (remote.has_database() && !is_open) remote.state = IR_WAITING;
    ir_remote_add(std::move(remote));
}

}  // namespace

int ir_service_post(WORKQ_CB job) {
    return queue().post(std::move(job));
}

IrTimer::IrTimer(WORKQ_CB run) : QueueTimer(queue().handle(), std::move(run)) {}

std::list<IR_REMOTE_S>& ir_remotes() {
    return state().remotes;
}

IR_REMOTE_S* ir_remote_find(std::string_view dev_id, std::string_view vir_id) {
    for (IR_REMOTE_S& remote : ir_remotes())
        if (remote.dev_id == dev_id && remote.vir_id == vir_id) return &remote;
    return nullptr;
}

IR_REMOTE_S& ir_remote_add(IR_REMOTE_S remote) {
    remote.number = ++state().last_number;
    return ir_remotes().emplace_back(std::move(remote));
}

void ir_remotes_load() {
    std::string text;
    if (const int ret = wd_common_read(LIST_KEY, text)) {
        PR_DEBUG("read %s err. %d", LIST_KEY, ret);
        return;
    }
    const JSON_PTR blasters(cJSON_Parse(text.c_str()));
    if (!cJSON_IsArray(blasters.get())) PR_ERR("cJSON is parse error.");
    const cJSON *blaster = nullptr, *item = nullptr;
    cJSON_ArrayForEach(blaster, blasters.get()) {
        cJSON_ArrayForEach(item, cJSON_GetObjectItem(blaster, "vir_dev"))
            load_remote(json_string(blaster, "dev_id"), item);
    }
}

void ir_remotes_save() {
    const JSON_PTR blasters(cJSON_CreateArray());
    std::map<std::string, cJSON*> lists;
    for (const IR_REMOTE_S& remote : ir_remotes()) {
        cJSON*& list = lists[remote.dev_id];
        if (!list) {
            cJSON* blaster = cJSON_CreateObject();
            cJSON_AddItemToArray(blasters.get(), blaster);
            cJSON_AddStringToObject(blaster, "dev_id", remote.dev_id.c_str());
            list = cJSON_AddArrayToObject(blaster, "vir_dev");
        }
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(list, item);
        cJSON_AddStringToObject(item, "vir_id", remote.vir_id.c_str());
        cJSON_AddStringToObject(item, "lang", remote.lang.c_str());
        cJSON_AddStringToObject(item, "name", remote.name.c_str());
        cJSON_AddNumberToObject(item, "state", stored_state(remote));
        cJSON_AddNumberToObject(item, "rcd_len", remote.rcd_len);
    }
    LOG_CALL(wd_common_write(LIST_KEY, with_nul(json_text(blasters))));
}

void ir_remotes_reply(int operate, const std::string& dev_id,
                      std::span<const IR_REMOTE_S> remotes) {
    const JSON_PTR reply(cJSON_CreateObject());
    cJSON_AddStringToObject(reply.get(), "reqType", "ir_control");
    cJSON_AddNumberToObject(reply.get(), "operate", operate);
    cJSON_AddStringToObject(reply.get(), "dev_id", dev_id.c_str());
    cJSON* result = remotes.empty() ? nullptr : cJSON_AddArrayToObject(reply.get(), "result");
    for (const IR_REMOTE_S& remote : remotes) {
        cJSON* item = cJSON_CreateObject();
        cJSON_AddItemToArray(result, item);
        cJSON_AddStringToObject(item, "vir_dev_id", remote.vir_id.c_str());
        if (operate == IR_OPERATE_ADD) cJSON_AddNumberToObject(item, "status", remote.state);
    }
    LOG_CALL(mqc_app_ext_proto_report(json_text(reply)));
}

bool ir_blaster_exists(std::string_view dev_id) {
    const DEV_IF_PTR dev = rori_z3_eui64_of(dev_id) ? rori_iot_get_dev_if(dev_id) : nullptr;
    return dev && dev->bind && (dev->uddd & UDDD_BLASTER);
}
