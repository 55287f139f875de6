#include "subdev/subdev_bind_engr.h"

#include "gw_cntl/config_text.h"
#include "gw_cntl/gw_cntl.h"
#include "runtime/event_bus.h"
#include "runtime/json_find.h"
#include "runtime/listeners.h"
#include "runtime/log_call.h"
#include "runtime/steps.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"
#include "subdev/cloud/subdev_answer.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/needs.h"
#include "svc_gw_base/protocol_mgr.h"

namespace {

constexpr uint8_t TRIES_MAX = 3;
constexpr int64_t PASS_MS = 1000;
constexpr size_t SCHEMA_ID_LEN = 16;
constexpr size_t KEY_LEN = 16;
constexpr int RESET_AT_BIND = 1;

// Never destroyed: threads may still use it while the process exits.
Listener<ENGR_SUBDEV_CBS_S>& callbacks() {
    static auto* cbs = new Listener<ENGR_SUBDEV_CBS_S>;
    return *cbs;
}

// Null: the product lacks its schema, or an id to store that under.
const char* schema_of(const cJSON* product) {
    const size_t id_size = json_string(product, "schemaId").size();
    if (id_size == 0 || id_size > SCHEMA_ID_LEN) return nullptr;
    return json_find_text(product, "schema");
}

// --- devices

// The tool's product as the cloud would answer a bind. Virtual ids are the cloud's to give.
JSON_PTR as_answer(const cJSON* product) {
    JSON_PTR answer(cJSON_Duplicate(product, true));
    cJSON_DeleteItemFromObject(answer.get(), "devId");
    cJSON_DeleteItemFromObject(answer.get(), "options");
    cJSON_AddItemToObject(answer.get(), "options", cJSON_Duplicate(product, true));
    return answer;
}

int bind_from_product(const SUBDEV_NODE_PTR& node, const cJSON* product) {
    const char* schema = schema_of(product);
    if (!schema) {
        PR_ERR("data null");
        return OPRT_INVALID_PARM;
    }
    subdev_hb_ol_set_online(*node, !subdev_answer_starts_offline(product));
    subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_DONE);
    const JSON_PTR answer = as_answer(product);
    const int ret = gw_bind_device_with_schema(
        node, schema, [&](DEV_IF_S& dev) { subdev_answer_read_bind(answer.get(), dev); });
    if (ret != 0) return ret;

    if (cJSON_IsTrue(cJSON_GetObjectItem(product, "resetFactory"))) {
        PR_NOTICE("cloud_reset:%d sub-devID:%s", 1, node->id.c_str());
        if (const auto reset = get_gw_cntl()->cbs.dev_reset_cb) reset(node->id, RESET_AT_BIND);
    }
    DEV_IF_S dev = *node->dev_if();
    if (const int told = ty_publish_event(ENGR_EVT_DEV_BIND, &dev); told != 0)
        PR_ERR("lan_dev_bind_report error:%d", told);
    return 0;
}

bool is_for_the_tool(const DEV_IF_S& dev) {
    if (dev.tp != DEV_TYPE_BT) return true;
    if (dev.sigmesh_sync)
        PR_DEBUG("dev: %s not need bind", dev.id.c_str());
    else if (dev.sub_tp > SUBDEV_BT_BEACON_2)
        PR_ERR("dev: %s sub type :%d invalid", dev.id.c_str(), dev.sub_tp);
    else
        return true;
    return false;
}

// Whether it is bound. A product that is unknown may yet come with the tool's next list.
bool try_bind(const SUBDEV_NODE_PTR& node, uint8_t& tries) {
    subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_SENT);
    JSON_PTR product;
    int ret = subdev_bind_engr_get_cbs().engr_gw_get_schema(node->dev_if()->pk, product);
    tries = ret == 0 ? TRIES_MAX : tries + 1;
    if (ret == 0) ret = bind_from_product(node, product.get());
    if (ret != 0) {
        PR_ERR("dev bind err:%d", ret);
        subdev_hb_ol_set_rept_stat(*node, SUBDEV_REPT_CHANGED);
    }
    if (tries == TRIES_MAX && !node->is_gone()) subdev_bind_tell_result(*node, product.get(), ret);
    return ret == 0;
}

CLOUD_DELAY __engr_subdev_bind_work() {
    if (get_gw_active_stat() != GW_STAT_ACTIVE) return PASS_MS;
    CLOUD_DELAY next;
    SUBDEV_ITER_S iter;
    while (const SUBDEV_NODE_PTR node = subdev_core_unbind_node_iter(iter)) {
        // Only these passes touch it, one at a time.
        const auto tries =
            std::static_pointer_cast<uint8_t>(subdev_core_extend_data(node, SUBDEV_EXT_ENGR_BIND));
        if (!tries || *tries >= TRIES_MAX || !is_for_the_tool(*node->dev_if())) continue;
        next = PASS_MS;
        if (try_bind(node, *tries)) break;
    }
    return next;
}

int __engr_dev_unbind_sync(std::string_view id) {
    std::string gone(id);
    PR_NOTICE("__engr_dev_unbind_sync sub device:%s", gone.c_str());
    (void)ty_publish_event(ENGR_EVT_DEV_UNBIND, &gone);  // no tool may be there
    LOG_CALL(group_scene_del_store_by_dev(id));
    const int ret = gw_subdev_unbind(id);
    if (ret != 0) PR_ERR("gw_subdev_unbind err:%d", ret);
    return ret;
}

// New versions stay marked, for the cloud that is to come.
CLOUD_DELAY __engr_upd_ver_work() {
    return {};
}

void __engr_hb_rept_sink(std::string_view text) {
    constexpr uint32_t FRAME_ONLINE = 225;
    ENGR_DATA_REPORT_S report = {FRAME_ONLINE, text};
    (void)ty_publish_event(ENGR_EVT_DATA_REPORT, &report);  // no tool may be there
}

// --- the gateway

// No name here resolves. With empty ones the next start would wait for a restore.
GW_AI own_activation() {
    GW_AI ai;
    ai.h_url = "http://installer.invalid/gw.json";
    ai.mq_url = "installer.invalid";
    ai.time_z = "+08:00";
    ai.s_time_z = "[]";
    ai.key = engr_setting("sec_key", "5d1f0b3c9e2a7f64");
    ai.lckey = engr_setting("local_key", "e83b6c05f9d1a247");
    return ai;
}

int take_identity(GW_CNTL_S& gw, const cJSON* product, GW_AI ai) {
    gw.gw_wsm.region = "XX";
    gw.gw_wsm.token = "00000000";
    gw.gw_wsm.reg_key = "engr";
    gw.gw_wsm.stat = GW_STAT_ACTIVE;
    gw.gw_if.id = gw.gw_bi.uuid;
    gw.gw_if.s_id = json_string(product, "schemaId");
    ai.dy_tls_m = gw.gw_ai.dy_tls_m;
    gw.gw_ai = std::move(ai);
    const int ret = wd_gw_schema_write(gw.gw_if.s_id, schema_of(product));
    if (ret != 0) PR_ERR("wd_gw_schema_write error:%d", ret);
    return ret;
}

}  // namespace

int engineer_subdev_cbs_init(ENGR_SUBDEV_CBS_S cbs) {
    if (!cbs.engr_gw_get_schema || !cbs.engr_upgrade_cb || !cbs.engr_ver_notify_cb)
        return OPRT_INVALID_PARM;
    callbacks().set(std::move(cbs));
    const STEP_S steps[] = {
        {"subdev_hb_ol_reg_engr_cb err:",
         [] {
             return subdev_hb_ol_reg_engr_cb({[] { return true; }, __engr_hb_rept_sink});
         }},
        {"subdev_core_reg_extend_data_func err:",
         [] {
             return subdev_core_reg_extend_data_func(
                 SUBDEV_EXT_ENGR_BIND, [](const DEV_IF_S&) { return std::make_shared<uint8_t>(); });
         }},
        {"subdev_bind_reg_engr_cb err:",
         [] {
             return subdev_bind_reg_engr_cb(
                 {__engr_subdev_bind_work, __engr_dev_unbind_sync, __engr_upd_ver_work});
         }},
    };
    return run_steps(steps);
}

ENGR_SUBDEV_CBS_S subdev_bind_engr_get_cbs() {
    return callbacks().get();
}

int engr_gw_dev_cntl_of(const cJSON* product, std::shared_ptr<DEV_CNTL_S>& cntl) {
    const char* schema = schema_of(product);
    if (!schema) {
        PR_ERR("get schemaId or schema error");
        return OPRT_COM_ERROR;
    }
    const int ret = gw_create_dev_cntl(get_gw_cntl()->gw_bi.uuid, schema, cntl);
    if (ret != 0) PR_ERR("gw_create_dev_cntl error:%d", ret);
    return ret;
}

int engr_gw_cntl_init_local() {
    const auto before = get_gw_cntl();
    PR_DEBUG("dev_id:%s", before->gw_bi.uuid.c_str());
    PR_DEBUG("gw abi is %d", before->gw_if.abi);
    PR_DEBUG("gw product key is %s", before->gw_if.pk.c_str());
    const auto get_schema = subdev_bind_engr_get_cbs().engr_gw_get_schema;
    if (!get_schema) {
        PR_ERR("engr_gw_get_schema is null");
        return OPRT_COM_ERROR;
    }
    JSON_PTR product;
    if (const int ret = get_schema(before->gw_if.pk, product); ret != 0) {
        PR_ERR("engr_gw_get_schema error:%d", ret);
        return ret;
    }
    std::shared_ptr<DEV_CNTL_S> cntl;
    if (const int ret = engr_gw_dev_cntl_of(product.get(), cntl); ret != 0) return ret;
    const GW_AI ai = own_activation();
    if (ai.key.size() != KEY_LEN || ai.lckey.size() != KEY_LEN) {
        PR_ERR("the installer's sec_key and local_key need %zu characters", KEY_LEN);
        return OPRT_INVALID_PARM;
    }
    const auto change = [&](GW_CNTL_S& gw) {
        gw.dev_cntl = cntl;
        return take_identity(gw, product.get(), ai);
    };
    return gw_cntl_update(change, GW_STORE_AI | GW_STORE_DI | GW_STORE_WSM);
}

std::string engr_setting(const char* name, const char* otherwise) {
    return rori_config_text("installer", name, otherwise);
}
