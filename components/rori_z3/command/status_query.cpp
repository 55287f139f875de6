#include "rori_z3/command/status_query.h"

#include <algorithm>
#include <atomic>

#include "rori_z3/basic_commands.h"
#include "rori_z3/clusters.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/encoders/temp_ctrl.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/models/status_reads.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/own_cluster/send.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

std::atomic<uint8_t> report_ctr_seq = 0;

int read_all(std::span<const Z3_STATUS_READ_S> reads, uint32_t uddd, const TY_APS_FRAME_S& to) {
    if (reads.empty()) {
        PR_ERR("Waring: don't susport ty usTyDevId :0x%x.\n", rori_z3_uddd_category(uddd));
        return OPRT_NOT_SUPPORTED;
    }
    int ret = 0;
    for (const Z3_STATUS_READ_S& read : reads)
        if (read.applies(uddd) && rori_z3_read_attrs(read.cluster, read.endpoint, read.attrs, to))
            ret = OPRT_COM_ERROR;
    return ret;
}

// These tell all they know when this flag of theirs is set.
int ask_qandor_thermostat(const TY_APS_FRAME_S& to) {
    return rori_z3_send_zcl(rori_z3_frame_like(to, Z3_CLUSTER_BASIC, Z3_CMD_GLOBAL,
                                               ZCL_WRITE_ATTRIBUTES, {0x0D, 0x80, 0x10, 0x01}));
}

int ask_private(std::string_view dev_id, uint32_t uddd, const TY_APS_FRAME_S& to) {
    if (rori_z3_uddd_is_encrypt(uddd)) {
        PR_DEBUG("encrypt device daily sync status");
        return 0;
    }
    const int ret = rori_z3_com_pro_query(to);
    if (rori_z3_uddd_category(uddd) == Z3_CAT_SCENE_PANEL) rori_z3_dev_hb_query(dev_id);
    return ret;
}

int ask_by_profile(uint32_t uddd, TY_APS_FRAME_S to) {
    switch (const uint8_t kind = rori_z3_uddd_kind(uddd)) {
        case Z3_KIND_HA:
            to.profileId = Z3_PROFILE_HA;
            return rori_z3_ha_status_query(uddd, to);
        case Z3_KIND_ZLL:
            to.profileId = Z3_PROFILE_ZLL;
            return rori_z3_zll_status_query(uddd, to);
        case Z3_KIND_GREEN_POWER:
            PR_DEBUG("Green power device don't get tDevStatus");
            return 0;
        default:
            PR_ERR("Waring: don't susport ty profileid :0x%x.\n", kind);
            return OPRT_NOT_SUPPORTED;
    }
}

bool is_ha(uint32_t uddd) {
    const uint8_t kind = rori_z3_uddd_kind(uddd);
    if (kind != Z3_KIND_HA) PR_WARN("Waring:Don't Support profiled: 0x%x.\n", kind);
    return kind == Z3_KIND_HA;
}

int read_plainly(std::string_view dev_id, uint16_t cluster, std::vector<uint16_t> attrs) {
    const std::optional<EUI64> eui64 = rori_z3_eui64_of(dev_id);
    if (!eui64) return OPRT_INVALID_PARM;
    return rori_z3_read_attrs(cluster, 1, std::move(attrs),
                              {.eui64 = *eui64, .profileId = Z3_PROFILE_HA});
}

}  // namespace

int rori_Z3_GetDevStatusPro_process(std::string_view dev_id, uint32_t uddd) {
    if (rori_z3_uddd_is_bridge_child(uddd)) return 0;
    const std::optional<EUI64> eui64 = rori_z3_eui64_of(dev_id);
    if (!eui64) return OPRT_INVALID_PARM;
    const TY_APS_FRAME_S to = {.eui64 = *eui64,
                               .noApsRetry = rori_z3_uddd_is_sleepy(uddd),
                               .queryFlag = GATEWAY_QUERY_TYPE};
    if (rori_z3_uddd_is_ty_pro(uddd)) return ask_private(dev_id, uddd, to);
    if (!rori_z3_uddd_is_std_reliable(uddd)) return ask_by_profile(uddd, to);

    PR_DEBUG("StdReliabe dataQuery");
    const int asked = rori_z3_std_reliable_query(to);
    const int ret = ask_by_profile(uddd, to);
    return ret != 0 ? ret : asked;
}

int rori_z3_ha_status_query(uint32_t uddd, const TY_APS_FRAME_S& to) {
    const uint8_t category = rori_z3_uddd_category(uddd);
    const uint8_t subtype = rori_z3_uddd_subtype(uddd);
    if (category == Z3_CAT_THERMOSTAT && subtype == 0) return temp_ctrl_send_default(to);
    if (category == Z3_CAT_THERMOSTAT && subtype >= 0x23 && subtype <= 0x26 &&
        rori_z3_is_qandor_thermostat(uddd))
        return ask_qandor_thermostat(to);

    const std::span<const Z3_STATUS_READ_S> reads = rori_z3_ha_status_reads(uddd);
    const bool is_light = category == Z3_CAT_DIMMABLE_LIGHT || category == Z3_CAT_COLOUR_LIGHT;
    if (is_light && std::ranges::none_of(reads, [&](auto& read) { return read.applies(uddd); })) {
        PR_ERR("Don't support dev type: 0x%x.\n", subtype);
        return OPRT_COM_ERROR;
    }
    if (category == Z3_CAT_REMOTE) PR_DEBUG("read 0xD011 in cluster:0xE001");
    const int ret = read_all(reads, uddd, to);
    if (category == Z3_CAT_SCENE_PANEL) rori_z3_dev_hb_query(zb_eui64_text(to.eui64));
    return ret;
}

int rori_z3_zll_status_query(uint32_t uddd, const TY_APS_FRAME_S& to) {
    return read_all(rori_z3_zll_status_reads(uddd), uddd, to);
}

int rori_z3_power_val_read(std::string_view dev_id, uint32_t uddd) {
    if (rori_z3_uddd_is_ty_pro(uddd)) {
        PR_DEBUG("Don't read power val.");
        return 0;
    }
    return is_ha(uddd) ? read_plainly(dev_id, Z3_CLUSTER_POWER_CONFIG, {0x0020, 0x0021}) : 0;
}

int rori_z3_basic_ffcf_read(std::string_view dev_id, uint32_t uddd) {
    return is_ha(uddd) ? read_plainly(dev_id, Z3_CLUSTER_BASIC, {0xFFCF}) : OPRT_COM_ERROR;
}

int rori_z3_version_broadcast_read() {
    return rori_z3_read_attrs(Z3_CLUSTER_BASIC, 1, {0x0001, 0xFFE6},
                              {.noApsRetry = true, .broadcast = true});
}

int rori_z3_sub_report_ctr(std::string_view dev_id, bool on) {
    const std::optional<EUI64> eui64 = dev_id.empty() ? EUI64{} : z3_eui64_parse(dev_id);
    if (!eui64) {
        PR_ERR("rori_z3_sub_report_ctr device id error:%s", uni_printable(dev_id).c_str());
        return OPRT_INVALID_PARM;
    }
    TY_APS_FRAME_S frame = rori_z3_frame_to(*eui64, Z3_CLUSTER_WAKE, Z3_CMD_CLUSTER, Z3_WAKE_CMD,
                                            {0x02, 0x00, ++report_ctr_seq, 0x01, on});
    if (dev_id.empty()) frame.sendMode = Z3_SEND_BROADCAST;
    return rori_z3_send_zcl(frame);
}

int __set_dev_config(const DEV_IF_S& dev) {
    int ret = 0;
    if (rori_z3_uddd_is_encrypt(dev.uddd) && rori_z3_uddd_has_authkey(dev.uddd)) {
        PR_INFO("authkey device join");  // it begins the exchange by itself
    } else if (rori_z3_uddd_is_encrypt(dev.uddd)) {
        ret = gw_encrypt_dev_add(rori_encrypt_get_ctx(), dev);
        if (ret != 0) PR_ERR("gw_lock_add_cmd err:%d", ret);
    } else if (rex_lock_is_encrypt_dev(dev.uddd)) {
        ret = rex_gw_encrypt_dev_add(rex_encrypt_get_ctx(), dev.id);
        if (ret != 0) PR_ERR("rex_gw_encrypt_dev_add err:%d", ret);
    }
    return ret;
}
