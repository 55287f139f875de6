#include "infrared/blaster/gw_svc_ir.h"

#include <atomic>
#include <mutex>

#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "infrared/blaster/ir_changes.h"
#include "infrared/blaster/ir_commands.h"
#include "infrared/blaster/ir_download.h"
#include "infrared/blaster/ir_fetch.h"
#include "infrared/blaster/ir_transfer.h"
#include "infrared/library_record.h"
#include "network_link/network_link.h"
#include "panel_svc/utf8_tail.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "svc_gw_base/needs.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr int REMOTES_MAX = 10;  // in one request
constexpr size_t TEXT_MAX_SIZE = 25;
constexpr int64_t FIRST_CHECK_MS = 100;
constexpr int64_t NEXT_CHECK_MS = 3000;
constexpr int64_t ACTIVE_MS = 5000;

void check_network();

struct STATE_S {
    IrTimer activation{check_network};
    std::atomic<bool> is_active = false;

    std::mutex init_mtx;  // held during the start; guards the flag
    bool is_inited = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int refuse(int code, const char* why) {
    PR_ERR("%s", why);
    return code;
}

// --- the cloud's requests, on "mqc"

int malformed() {
    return refuse(OPRT_BAD_JSON, "cJSON is parse error.");
}

int wrong_operate(int operate) {
    PR_ERR("operate type[%d] is wrong.", operate);
    return OPRT_INVALID_PARM;
}

int check_blaster(const std::string& dev_id) {
    if (dev_id.empty() || !rori_iot_get_dev_if(dev_id))
        return refuse(OPRT_NOT_FOUND, "device is not exsit.");
    if (!ir_blaster_exists(dev_id))
        return refuse(OPRT_NOT_SUPPORTED, "device is not infrared remote control.");
    return OPRT_OK;
}

int check_count(const cJSON* array) {
    const int count = cJSON_IsArray(array) ? cJSON_GetArraySize(array) : 0;
    if (count >= 1 && count <= REMOTES_MAX) return OPRT_OK;
    PR_ERR("vir_id num[%d] error.", count);
    return OPRT_INVALID_PARM;
}

std::string short_text(const cJSON* object, const char* member) {
    return rori_ctrl_utils_cut_utf8(json_string(object, member), TEXT_MAX_SIZE);
}

int on_add(const std::string& dev_id, const cJSON* request) {
    const cJSON* items = cJSON_GetObjectItem(request, "vir_dev");
    if (const int ret = check_count(items)) return ret;
    std::vector<IR_REMOTE_S> remotes;
    for (const cJSON* item = items->child; item; item = item->next) {
        remotes.push_back({dev_id, json_string(item, "id"), short_text(request, "lang"),
                           short_text(item, "name")});
        if (!ir_is_sound_id(remotes.back().vir_id) ||
            !cJSON_IsString(cJSON_GetObjectItem(item, "name")))
            return malformed();
    }
    return ir_service_post([dev_id, remotes] { ir_change_add(dev_id, remotes); });
}

int on_delete(const std::string& dev_id, const cJSON* request) {
    const cJSON* items = cJSON_GetObjectItem(request, "vir_dev_id");
    if (const int ret = check_count(items)) return ret;
    return ir_service_post([dev_id, ids = json_strings(items)] { ir_change_delete(dev_id, ids); });
}

int on_ir_control(cJSON* request) {
    const std::string dev_id = json_string(request, "dev_id");
    if (const int ret = check_blaster(dev_id)) return ret;
    if (!cJSON_IsNumber(cJSON_GetObjectItem(request, "operate"))) return malformed();
    const int operate = json_int(request, "operate");
    if (operate == IR_OPERATE_ADD) return on_add(dev_id, request);
    return operate == IR_OPERATE_DELETE ? on_delete(dev_id, request) : wrong_operate(operate);
}

int on_ir_code_copy(cJSON* request) {
    const std::string dev_id = json_string(request, "dev_id");
    if (const int ret = check_blaster(dev_id)) return ret;
    const int operate = json_int(request, "operate", IR_KEYS_COPY);
    if (operate != IR_KEYS_COPY && operate != IR_KEYS_TO_LEARN) return wrong_operate(operate);
    const std::string vir_id = json_string(request, "vir_dev_id");
    const std::string lang = short_text(request, "lang");
    IR_KEY_LIST_S list = {IR_KEY_MODE_E(operate)};
    if (!ir_is_sound_id(vir_id) || lang.empty() || !ir_key_list_read(request, list) ||
        list.keys.empty())
        return malformed();
    return ir_service_post([=] { ir_change_keys(dev_id, vir_id, lang, list); });
}

// --- the start

int on_sub_device(const GW_SUB_OPT_S& change) {
    const bool is_gone =
        change.operation == GW_SUB_DELETED || change.operation == GW_SUB_DELETED_BY_SYNC;
    return is_gone ? gw_svc_ir_dev_del(change.dev_id) : OPRT_OK;
}

// A post or a command that fails is logged, and there is nobody to tell.
int take_control_dp() {
    const auto study = [](IR_STUDY_E mode, const IR_DEV_PAIR_S& pair) {
        (void)ir_service_post([mode, pair] { (void)ir_command_study(pair.devid, mode); });
    };
    const auto send = [](std::span<const TY_IR_SEND_KEY_S> keys, const IR_DEV_PAIR_S& pair) {
        (void)ir_service_post([keys = std::vector(keys.begin(), keys.end()), pair] {
            (void)__rori_ir_send(keys, pair);
        });
    };
    return rori_ir_control_sever_init({study, send});
}

void check_network() {
    const int net = get_gw_nw_stat();
    if (net < NET_CLOUD) PR_DEBUG("NetWork Unavailable. schedule again, %d", net);
    if (net < NET_CLOUD || gw_svc_ir_active() != OPRT_OK) state().activation.within(NEXT_CHECK_MS);
}

void load() {
    if (ir_remotes().empty()) ir_remotes_load();
    state().activation.within(FIRST_CHECK_MS);
}

int take_request(const char* name, MQC_REQUEST_CB handler) {
    const int ret = mqc_app_reg_ext_proto(name, std::move(handler));
    return ret == OPRT_MQC_KNOWN ? OPRT_OK : ret;
}

}  // namespace

int gw_svc_ir_init() {
    STATE_S& st = state();
    const std::lock_guard lock(st.init_mtx);
    if (st.is_inited) {
        PR_DEBUG("already init");
        return OPRT_OK;
    }
    const STEP_S steps[] = {
        {"ret:", ir_transfer_init},
        {"ret:", [] { return ir_service_post(load); }},
        {"ret:", take_control_dp},
        {"ret:",
         [] { return gw_event_subscribe(GW_EVT_SUB_OPT_STAT, "gw_infrared", on_sub_device); }},
    };
    st.is_inited = run_steps(steps) == OPRT_OK;
    if (st.is_inited) PR_NOTICE("rori svc infrared init success!");
    return st.is_inited ? OPRT_OK : OPRT_COM_ERROR;
}

int gw_svc_ir_active() {
    STATE_S& st = state();
    if (st.is_active) {
        PR_DEBUG("already activated");
        return ir_service_post([] { ir_topology_sync_within(ACTIVE_MS); });
    }
    const auto set_to_work = [] {
        ir_topology_sync_within(ACTIVE_MS);
        ir_download_within(ACTIVE_MS);
        ir_transfer_within(ACTIVE_MS);
    };
    const STEP_S steps[] = {
        {"ret:", gw_svc_ir_init},
        {"ret:", [] { return take_request("ir_control", on_ir_control); }},
        {"ret:", [] { return take_request("ir_code_copy", on_ir_code_copy); }},
        {"ret:", [&] { return ir_service_post(set_to_work); }},
    };
    if (const int ret = run_steps(steps)) return ret;
    st.is_active = true;
    PR_NOTICE("rori svc infrared active success!");
    return OPRT_OK;
}

int gw_svc_ir_post_dev_info(std::string_view dev_id, std::string_view vir_id, int online,
                            int /*num*/) {
    if (!ir_is_sound_id(dev_id) || !(vir_id.empty() || ir_is_sound_id(vir_id)))
        return refuse(OPRT_INVALID_PARM, "param is invalid.");
    return ir_service_post([dev_id = std::string(dev_id), vir_id = std::string(vir_id), online] {
        if (vir_id.empty())
            ir_change_blaster_emptied(dev_id);
        else if (online == 1)
            ir_change_blaster_has(dev_id, vir_id);
    });
}

int gw_svc_ir_dev_del(std::string_view dev_id) {
    if (dev_id.empty()) return refuse(OPRT_INVALID_PARM, "param is invalid.");
    return ir_service_post([dev_id = std::string(dev_id)] { ir_change_blaster_gone(dev_id); });
}
