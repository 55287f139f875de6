#include "svc_devos/rori_devos_records.h"

#include <algorithm>
#include <cstdlib>

#include "runtime/event_bus.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_model.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_devos/rori_svc_devos_activate.h"
#include "svc_devos/rori_svc_devos_daemons.h"
#include "svc_devos/timer_task.h"
#include "svc_devos/ty_meta_report.h"

namespace {

constexpr const char* PROTOCOL_VER = "2.3";
constexpr const char* LAN_PROTOCOL_VER = "3.5";
constexpr const char* BASELINE_VER = "40.00";
constexpr const char* STORED_DATA_VER = "1.0.5";
constexpr const char* CD_VER = "1.0.0";
constexpr uint8_t TLS_BY_CERT = 4;
constexpr uint8_t MCU_CHANNEL = 9;

bool is_member(const GW_CNTL_S& gw) {
    return gw.gw_wsm.stat > GW_STAT_UNACTIVE;
}

DEVOS_RECORDS_E lost(GW_CNTL_S& gw) {
    gw.is_data_lost = true;
    return is_member(gw) ? DEVOS_RECORDS_E::RESTORE : DEVOS_RECORDS_E::CLEAR;
}

// --- identity and network state

DEVOS_RECORDS_E load_identity(GW_CNTL_S& gw) {
    gw.ext_stat = GW_EXT_INVALID;
    const int ret = wd_gw_base_if_read(gw.gw_bi);
    if (ret != 0) {
        PR_ERR("base read fail:%d", ret);
        return DEVOS_RECORDS_E::NO_IDENTITY;
    }
    if (gw.gw_bi.uuid.empty() || gw.gw_bi.auth_key.empty()) {
        if (!devos_auth_info_is_set()) {
            PR_ERR("uuid authkey invalid");
            return DEVOS_RECORDS_E::NO_IDENTITY;
        }
        PR_NOTICE("uuid authkey not set, use one pid one secret");
    }
    gw.gw_bi.prod_test = false;
    gw.ext_stat = GW_EXT_NORMAL;
    return DEVOS_RECORDS_E::FIT;
}

// Without this record nobody knows whether the gateway has a home. One that
// can't be read may be readable at the next start.
DEVOS_RECORDS_E load_network_state(GW_CNTL_S& gw) {
    const int ret = wd_gw_wsm_read(gw.gw_wsm);
    PR_DEBUG("gw_cntl->gw_wsm.stat:%d", gw.gw_wsm.stat);
    if (ret == 0) return DEVOS_RECORDS_E::FIT;
    PR_ERR("wsm read err:%d", ret);
    return ret == OPRT_NOT_FOUND ? DEVOS_RECORDS_E::CLEAR : DEVOS_RECORDS_E::UNREADABLE;
}

// --- description

// The others bring their data up to date while the store still has the old version.
// False: they have failed, and the next start has to ask them again.
bool announce_migration() {
    GW_DI di;
    if (wd_gw_desc_if_read(di) != 0 || uni_same_text(di.cadv, STORED_DATA_VER)) return true;
    return ty_publish_event("cad.update") == 0;
}

void migrate(GW_DI& di, const DEVOS_INIT_PARAM_S& firmware, bool others_done) {
    PR_NOTICE("cad ver update:%s->%s", di.cadv.c_str(), STORED_DATA_VER);
    int ret = ver_update(di, di.cadv, STORED_DATA_VER, firmware.tp, firmware.attrs);
    if (ret != 0) PR_ERR("ver_update fail:%d", ret);
    if (others_done) di.cadv = STORED_DATA_VER;
    di.sync = 1;
    ret = wd_gw_desc_if_write(di);
    if (ret != 0) PR_ERR("desc write err:%d", ret);  // the next start migrates again
}

bool firmware_changed(const GW_DI& di, const DEVOS_INIT_PARAM_S& firmware) {
    const bool sw = di.pv != PROTOCOL_VER || di.bv != BASELINE_VER || di.lpv != LAN_PROTOCOL_VER ||
                    di.swv != firmware.sw_ver;
    if (sw) PR_DEBUG("sw_ver:%s->%s", di.swv.c_str(), firmware.sw_ver.c_str());
    const bool cd = di.cdv != CD_VER;
    if (cd) PR_DEBUG("CD_VER:%s -> %s", di.cdv.c_str(), CD_VER);
    const bool cad = di.cadv != STORED_DATA_VER;
    if (cad) PR_DEBUG("CAD_VER:%s -> %s", di.cadv.c_str(), STORED_DATA_VER);
    return sw || cd || cad;
}

bool keys_changed(const GW_DI& di, const DEVOS_INIT_PARAM_S& firmware) {
    const bool product = !uni_same_text(firmware.product_key, di.pk);
    if (product) PR_DEBUG("product_key %s -> %s", di.pk.c_str(), firmware.product_key.c_str());
    const bool key = !uni_same_text(firmware.firmware_key, di.firmk);
    const char* next = firmware.firmware_key.empty() ? "NULL" : firmware.firmware_key.c_str();
    if (key) PR_DEBUG("firmkey %s -> %s", di.firmk.c_str(), next);
    return product || key;
}

void forget(std::string_view key) {
    const int ret = wd_common_delete(key);
    if (ret != 0) PR_ERR("delete %.*s err:%d", int(key.size()), key.data(), ret);
}

// Other keys are taken over only when they come with a new firmware.
bool decide_stride(const GW_CNTL_S& gw, const DEVOS_INIT_PARAM_S& firmware) {
    if (!is_member(gw)) {
        PR_DEBUG("no actived, no upgrade:%d", gw.gw_wsm.stat);
        forget(DEVOS_STRIDE_KEY);  // a power cut may leave the mark of the last home
        return false;
    }
    std::string text;
    const bool marked =
        wd_common_read(DEVOS_STRIDE_KEY, text) == 0 && strtol(text.c_str(), nullptr, 10) != 0;
    PR_DEBUG("stride from flash: %d.", marked);
    if (marked) return true;
    if (!firmware_changed(gw.gw_if, firmware)) {
        PR_DEBUG("ver no change.");
        return false;
    }
    const bool stride = keys_changed(gw.gw_if, firmware);
    if (stride) PR_NOTICE("need stride pid/key upgrade");
    PR_DEBUG("write stride to flash:%d", stride);
    const int ret = wd_common_write(DEVOS_STRIDE_KEY, with_nul(stride ? "1" : "0"));
    if (ret != 0) PR_ERR("write stride err:%d", ret);
    return stride;
}

bool fits(const GW_CNTL_S& gw, const DEVOS_INIT_PARAM_S& firmware) {
    const GW_DI& di = gw.gw_if;
    PR_DEBUG("abi:%d-%d pk:%s-%s tp:%d-%d firmk:%s-%s", di.abi, firmware.abi, di.pk.c_str(),
             firmware.product_key.c_str(), di.dtp, firmware.tp, di.firmk.c_str(),
             firmware.firmware_key.c_str());
    if (!gw.is_stride && !uni_same_text(firmware.firmware_key, di.firmk)) {
        PR_ERR("firmware key:%s->%s. Reset Factory", di.firmk.c_str(),
               firmware.firmware_key.c_str());
        return false;
    }
    const bool product = gw.is_stride || uni_same_text(firmware.product_key, di.pk);
    if (di.abi == firmware.abi && di.dtp == firmware.tp && product) return true;
    PR_ERR("abi/pid/tp invalid");
    return false;
}

DEVOS_RECORDS_E load_description(GW_CNTL_S& gw, const DEVOS_INIT_PARAM_S& firmware,
                                 bool others_done) {
    const int ret = wd_gw_desc_if_read(gw.gw_if);
    if (ret != 0) {
        PR_AT_LEVEL(ret == OPRT_NOT_FOUND ? LOG_LEVEL_NOTICE : LOG_LEVEL_ERR, "desc read err:%d",
                    ret);
        return lost(gw);
    }
    // The cloud gives every member an id.
    if (is_member(gw) && gw.gw_if.id.empty()) return lost(gw);

    if (!uni_same_text(gw.gw_if.cadv, STORED_DATA_VER)) migrate(gw.gw_if, firmware, others_done);
    gw.is_stride = decide_stride(gw, firmware);
    if (gw.is_stride) (void)rori_devos_stride_set_info(firmware.product_key, firmware.firmware_key);
    return fits(gw, firmware) ? DEVOS_RECORDS_E::FIT : DEVOS_RECORDS_E::CLEAR;
}

// --- activation and schema

DEVOS_RECORDS_E load_activation(GW_CNTL_S& gw) {
    const int ret = wd_gw_actv_if_read(gw.gw_ai);
    gw.gw_ai.dy_tls_m = TLS_BY_CERT;
    if (ret == OPRT_NOT_FOUND) {
        PR_ERR("device not find");
        return lost(gw);
    }
    if (!is_member(gw)) {
        // Nothing in it counts before the activation, and no key outlives a factory reset.
        const bool has_old_keys = gw.gw_wsm.stat == GW_STAT_FACTORY && !gw.gw_ai.lckey.empty();
        if (has_old_keys) gw.gw_ai = {.dy_tls_m = TLS_BY_CERT};
        int written = ret == 0 && !has_old_keys ? 0 : wd_gw_actv_if_write(gw.gw_ai);
        if (written == 0 && has_old_keys) written = wd_common_rebuild();
        if (written != 0) PR_ERR("actv write err:%d", written);
        return DEVOS_RECORDS_E::FIT;
    }
    const GW_AI& ai = gw.gw_ai;
    if (ret == 0 && !ai.key.empty() && !ai.lckey.empty() && !ai.h_url.empty() && !ai.mq_url.empty())
        return DEVOS_RECORDS_E::FIT;
    PR_ERR("key/url invalid");
    return lost(gw);
}

// What the cloud has to be told, by the daemon that reports versions.
void take_versions(GW_CNTL_S& gw, const DEVOS_INIT_PARAM_S& firmware) {
    GW_DI& di = gw.gw_if;
    const bool told = is_member(gw);
    if (di.pv != PROTOCOL_VER || di.bv != BASELINE_VER || di.swv != firmware.sw_ver ||
        di.lpv != LAN_PROTOCOL_VER) {
        di.pv = PROTOCOL_VER;
        di.bv = BASELINE_VER;
        di.swv = firmware.sw_ver;
        di.lpv = LAN_PROTOCOL_VER;
        if (told) di.sync = 1;
        if (told) PR_NOTICE("pv/lpv/bv/sw changed");
    }
    if (di.cdv != CD_VER) {
        di.cdv = CD_VER;
        if (told) di.sync = 1;
        if (told) PR_NOTICE("cd/cad changed");
    }
    if (!rori_svc_devos_attach_update_enabled()) return;
    const char* change = told ? devos_attach_change(di, firmware.attrs) : nullptr;
    if (change) di.sync = 1;
    if (change) PR_NOTICE("%s", change);
    devos_attach_store(di, firmware.attrs);
}

DEVOS_RECORDS_E load_schema(GW_CNTL_S& gw) {
    gw.dev_cntl.reset();
    if (gw.gw_if.s_id.empty()) {
        PR_DEBUG("no schema_id");
        return DEVOS_RECORDS_E::FIT;
    }
    std::string schema;
    int ret = wd_gw_schema_read(gw.gw_if.s_id, schema);
    if (ret != 0) {
        PR_ERR("get schema err:%d", ret);
        return lost(gw);
    }
    ret = gw_create_dev_cntl(gw.gw_if.id, schema, gw.dev_cntl);
    if (ret == 0) return DEVOS_RECORDS_E::FIT;
    PR_ERR("create dev cntl fail:%d", ret);
    return lost(gw);
}

DEVOS_RECORDS_E load(GW_CNTL_S& gw, const DEVOS_INIT_PARAM_S& firmware, bool others_done) {
    using enum DEVOS_RECORDS_E;
    gw.is_stride = false;
    gw.is_data_lost = false;
    if (const auto found = load_identity(gw); found != FIT) return found;
    if (const auto found = load_network_state(gw); found != FIT) return found;
    if (const auto found = load_description(gw, firmware, others_done); found != FIT) return found;
    if (const auto found = load_activation(gw); found != FIT) return found;
    take_versions(gw, firmware);
    return is_member(gw) ? load_schema(gw) : FIT;
}

// --- clearing

GW_DI new_description(const DEVOS_INIT_PARAM_S& firmware) {
    GW_DI di;
    di.abi = firmware.abi;
    di.pk = firmware.product_key;
    di.firmk = firmware.firmware_key;
    di.swv = firmware.sw_ver;
    di.pv = PROTOCOL_VER;
    di.lpv = LAN_PROTOCOL_VER;
    di.bv = BASELINE_VER;
    di.cadv = STORED_DATA_VER;
    di.cdv = CD_VER;
    devos_attach_store(di, firmware.attrs);
    if (firmware.abi >= 2) return di;

    di.dtp = firmware.tp;
    di.dev_swv = firmware.sw_ver;
    const auto mcu = std::ranges::find(firmware.attrs, MCU_CHANNEL, &GW_ATTACH_ATTR_S::tp);
    if (firmware.tp == MCU_CHANNEL && mcu != firmware.attrs.end()) di.dev_swv = mcu->ver;
    return di;
}

void clear_activation(GW_CNTL_S& gw, const DEVOS_INIT_PARAM_S& firmware) {
    gw.gw_wsm = devos_without_home(gw.gw_wsm);
    gw.gw_if = new_description(firmware);
    gw.gw_ai = {};
    gw.gw_ai.dy_tls_m = TLS_BY_CERT;
    gw.is_stride = false;
    gw.dev_cntl.reset();
}

int store_description() {
    GW_AI ai;
    const bool has_ai = wd_gw_actv_if_read(ai) != OPRT_NOT_FOUND;
    const int ret = gw_cntl_update([](GW_CNTL_S&) { return 0; },
                                   GW_STORE_DI | (has_ai ? 0 : uint32_t{GW_STORE_AI}));
    if (ret != 0) PR_ERR("desc write err:%d", ret);
    return ret;
}

}  // namespace

const char* devos_attach_change(const GW_DI& di, std::span<const GW_ATTACH_ATTR_S> attrs) {
    const auto stored = std::span(di.attach).first(std::min<size_t>(di.attr_num, GW_ATTACH_MAX));
    if (stored.size() != attrs.size()) return "attach count changed";
    for (const GW_ATTACH_ATTR_S& attr : attrs) {
        const auto same = std::ranges::find(stored, attr.tp, &GW_ATTACH_ATTR_S::tp);
        if (same == stored.end()) return "attach channel changed";
        if (*same != attr) return "attach sw changed";
    }
    return nullptr;
}

void devos_attach_store(GW_DI& di, std::span<const GW_ATTACH_ATTR_S> attrs) {
    di.attr_num = uint8_t(attrs.size());
    di.attach = {};
    std::ranges::copy(attrs, di.attach.begin());
}

DEVOS_RECORDS_E devos_records_load(const DEVOS_INIT_PARAM_S& firmware) {
    DEVOS_RECORDS_E found = DEVOS_RECORDS_E::FIT;
    const bool others_done = announce_migration();
    (void)gw_cntl_update([&](GW_CNTL_S& gw) {  // can't fail
        found = load(gw, firmware, others_done);
        return 0;
    });
    return found;
}

// The activation goes first, the new description last: after a power cut in
// between, the next start finds a gateway without a home whose description
// still doesn't fit, and clears it again. So everybody hears of the reset.
int devos_records_clear(const DEVOS_INIT_PARAM_S& firmware) {
    PR_NOTICE("enter reset factory");
    const std::string old_schema = get_gw_cntl()->gw_if.s_id;
    const auto change = [&](GW_CNTL_S& gw) {
        clear_activation(gw, firmware);
        return 0;
    };
    int ret = gw_cntl_update(change, GW_STORE_WSM);
    if (ret != 0) return ret;

    rori_devos_stride_free_info();
    forget(DEVOS_STRIDE_KEY);
    forget(META_REPORT_KEY);  // another product has other properties
    if (!old_schema.empty()) (void)wd_gw_schema_delete(old_schema);  // logs its failure
    rori_svc_timer_task_reset();
    devos_reset_tell(GW_RESET_DATA_FACTORY);

    ret = store_description();
    if (ret != 0) return ret;
    const auto gw = get_gw_cntl();
    if (gw->cbs.active_stat_cb) gw->cbs.active_stat_cb(GW_STATUS_CLEARED);
    return 0;
}

void devos_records_load_schema(GW_CNTL_S& gw) {
    (void)load_schema(gw);
}

void devos_records_await_restore(const DEVOS_INIT_PARAM_S& firmware) {
    PR_NOTICE("data is lost, need update from cloud");
    (void)gw_cntl_update([&](GW_CNTL_S& gw) {           // can't fail
        std::string schema = std::move(gw.gw_if.s_id);  // goes when the cloud sends another one
        gw.gw_if = new_description(firmware);
        gw.gw_if.s_id = std::move(schema);
        gw.gw_if.sync = 1;     // this firmware may be new to the cloud
        gw.is_stride = false;  // its mark stays in the store, for the next start
        gw.dev_cntl.reset();
        return 0;
    });
}
