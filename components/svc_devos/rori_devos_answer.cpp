#include "svc_devos/rori_devos_answer.h"

#include <string>

#include "gw_cntl/gw_cntl.h"
#include "network_link/events.h"
#include "runtime/json_find.h"
#include "runtime/tal_log.h"
#include "smart_frame/dp_model.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/dynamic_cfg.h"
#include "svc_devos/rori_devos_records.h"
#include "svc_devos/rori_devos_reset.h"

namespace {

constexpr size_t KEY_MAX = 16;
constexpr size_t SCHEMA_ID_MAX = 16;
constexpr size_t TIME_ZONE_MAX = 10;

struct ANSWER_S {
    std::string key;
    std::string local_key;
    std::string id;
    std::string schema_id;  // may be empty: a gateway without data points
    std::string schema;
    std::string time_zone;    // empty: the cloud says nothing about it
    std::string summer_time;  // JSON text
    int32_t capability = -1;
};

// False when the member is missing or too long.
bool read_text(const cJSON* answer, const char* name, size_t max, std::string& out) {
    const char* text = json_find_text(answer, name);
    if (!text || std::string_view(text).size() > max) return false;
    out = text;
    return true;
}

std::string print(const cJSON* item) {
    return cJSON_IsString(item) ? item->valuestring : json_text(item);
}

int parse(const cJSON* json, ANSWER_S& out) {
    if (!json) {
        PR_ERR("result is null");
        return OPRT_INVALID_PARM;
    }
    const bool whole = read_text(json, "secKey", KEY_MAX, out.key) && !out.key.empty() &&
                       read_text(json, "localKey", KEY_MAX, out.local_key) &&
                       out.local_key.size() == KEY_MAX &&
                       read_text(json, "devId", DEV_ID_LEN, out.id) && !out.id.empty() &&
                       read_text(json, "schemaId", SCHEMA_ID_MAX, out.schema_id);
    if (!whole) return OPRT_INVALID_PARM;
    // A schema that the gateway has already may be left out.
    if (!read_text(json, "schema", std::string::npos, out.schema) && !out.schema_id.empty() &&
        wd_gw_schema_read(out.schema_id, out.schema) != 0)
        return OPRT_INVALID_PARM;

    (void)read_text(json, "stdTimeZone", TIME_ZONE_MAX, out.time_zone);  // optional
    out.summer_time = print(cJSON_GetObjectItem(json, "dstIntervals"));
    if (out.summer_time.size() > SUMMER_TIME_MAX) out.summer_time.clear();
    const cJSON* capability = cJSON_GetObjectItem(json, "capability");
    if (cJSON_IsNumber(capability)) out.capability = capability->valueint;
    return 0;
}

// The cloud knows of a factory reset that this gateway has missed.
void obey_cloud_reset(const cJSON* answer) {
    const cJSON* reset = cJSON_GetObjectItem(answer, "resetFactory");
    if (!reset) return;
    const auto gw = get_gw_cntl();
    PR_NOTICE("cloud_reset:%d local_reset:%d", cJSON_IsTrue(reset), gw->gw_wsm.stat);
    if (!cJSON_IsTrue(reset) || gw->gw_wsm.stat == GW_STAT_FACTORY) return;
    devos_reset_tell(GW_RESET_CLOUD_FACTORY);
    if (gw->cbs.reset_cb) gw->cbs.reset_cb(GW_RESET_DATA_FACTORY);
}

void take_keys(const ANSWER_S& answer, GW_AI& ai) {
    ai.key = answer.key;
    ai.lckey = answer.local_key;
    ai.s_time_z = answer.summer_time;
    if (!answer.time_zone.empty()) ai.time_z = answer.time_zone;
    if (answer.capability >= 0) ai.cloud_cap = answer.capability;
}

// The records of a member change one after the other. Until the last one is
// written it has no id, so that after a power cut it asks the cloud who it is.
int forget_id(const GW_CNTL_S& gw) {
    if (gw.gw_wsm.stat != GW_STAT_ACTIVE) return 0;
    GW_DI di = gw.gw_if;
    di.id.clear();
    return wd_gw_desc_if_write(di);
}

// `gw` is a copy that counts when gw_wsm is written, as the last record.
int store(const ANSWER_S& answer, uint8_t stat, GW_CNTL_S& gw) {
    std::shared_ptr<DEV_CNTL_S> dev;
    int ret = 0;
    if (!answer.schema_id.empty()) {
        ret = gw_create_dev_cntl(answer.id, answer.schema, dev);
        if (ret == 0) ret = wd_gw_schema_write(answer.schema_id, answer.schema);
        if (ret != 0) return ret;
    }
    take_keys(answer, gw.gw_ai);
    ret = forget_id(gw);
    if (ret == 0) ret = wd_gw_actv_if_write(gw.gw_ai);
    if (ret != 0) return ret;

    gw.gw_if.id = answer.id;
    gw.gw_if.s_id = answer.schema_id;
    const auto keys = rori_devos_stride_get_info();
    if (gw.is_stride && keys) {
        PR_NOTICE("<__tmm_gw_actv_work> after active, update product_key:%s, firmware_key:%s",
                  keys->product_key.c_str(), keys->firmware_key.c_str());
        gw.gw_if.pk = keys->product_key;
        gw.gw_if.firmk = keys->firmware_key;
    }
    ret = wd_gw_desc_if_write(gw.gw_if);
    if (ret == 0 && gw.is_stride) ret = wd_common_write(DEVOS_STRIDE_KEY, with_nul("0"));
    if (ret != 0) return ret;

    gw.dev_cntl = std::move(dev);
    gw.is_stride = false;
    gw.is_data_lost = false;
    gw.gw_wsm.stat = stat;
    return 0;
}

}  // namespace

int devos_answer_store(const cJSON* json, uint8_t stat) {
    ANSWER_S answer;
    int ret = parse(json, answer);
    if (ret != 0) return ret;
    obey_cloud_reset(json);

    std::string old_schema;
    const auto change = [&](GW_CNTL_S& gw) {
        old_schema = gw.gw_if.s_id;
        return store(answer, stat, gw);
    };
    ret = gw_cntl_update(change, GW_STORE_WSM);
    if (ret != 0) {
        PR_ERR("ret:%d", ret);
        return ret;
    }
    rori_devos_stride_free_info();
    set_gw_active_stat(stat);  // tells the application
    (void)EVENT_ACTIVATE_POST.tell(*json);
    rori_devos_free_active_attr();
    if (!old_schema.empty() && old_schema != answer.schema_id)
        (void)wd_gw_schema_delete(old_schema);  // logs its failure
    return 0;
}
