#include "storage/gw_records.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "runtime/bytes.h"
#include "runtime/event_bus.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "storage/rori_ws_db.h"

namespace {

using FIELDS = std::vector<TY_DB_RW_S>;

// --- the stored records, member by member

FIELDS fields_of(GW_BI& bi) {
    return {
        {"uuid", &bi.uuid, 26},           {"psk_key", &bi.psk_key, 65},
        {"auth_key", &bi.auth_key, 33},   {"ap_ssid", &bi.ap_ssid, 33},
        {"ap_passwd", &bi.ap_passwd, 65}, {"country_code", &bi.country_code, 8},
        {"bt_mac", &bi.bt_mac, 13},       {"bt_hid", &bi.bt_hid, 20},
        {"prod_test", &bi.prod_test},     {"fac_pin", &bi.fac_pin, 21},
    };
}

// `wfb64` 1: the Wi-Fi name and password are stored as base64.
FIELDS fields_of(GW_WSM& wsm, uint8_t& wfb64) {
    return {
        {"nc_tp", &wsm.nc_tp},
        {"ssid", &wsm.ssid, 60},
        {"passwd", &wsm.passwd, 100},
        {"md", &wsm.md},
        {"wfb64", &wfb64},
        {"stat", &wsm.stat},
        {"token", &wsm.token, 9},
        {"region", &wsm.region, 3},
        {"reg_key", &wsm.reg_key, 5},
        {"dns_prio", &wsm.dns_prio},
        {"is_auto_recover", &wsm.is_auto_recover},
        {"is_auto_connect", &wsm.is_auto_connect},
    };
}

// The names of the attach modules' members, which the field table points at.
struct ATTACH_NAMES_S {
    std::string tp, ver, md5;
};
const std::array<ATTACH_NAMES_S, GW_ATTACH_MAX>& attach_names() {
    static const auto* names = [] {
        auto* made = new std::array<ATTACH_NAMES_S, GW_ATTACH_MAX>;
        for (size_t i = 0; i < made->size(); i++) {
            const std::string n = std::to_string(i);
            (*made)[i] = {"mst_tp_" + n, "mst_ver_" + n, "mst_md5_" + n};
        }
        return made;
    }();
    return *names;
}

FIELDS fields_of(GW_DI& di) {
    FIELDS fields = {
        {"abi", &di.abi},     {"id", &di.id, 26},           {"swv", &di.swv, 11},
        {"bv", &di.bv, 11},   {"pv", &di.pv, 11},           {"lpv", &di.lpv, 11},
        {"pk", &di.pk, 17},   {"firmk", &di.firmk, 17},     {"cadv", &di.cadv, 11},
        {"cdv", &di.cdv, 11}, {"dev_swv", &di.dev_swv, 11}, {"s_id", &di.s_id, 17},
        {"dtp", &di.dtp},     {"sync", &di.sync},           {"attr_num", &di.attr_num},
    };
    for (size_t i = 0; i < di.attach.size(); i++) {
        const ATTACH_NAMES_S& names = attach_names()[i];
        fields.push_back({names.tp.c_str(), &di.attach[i].tp});
        fields.push_back({names.ver.c_str(), &di.attach[i].ver, 11});
        fields.push_back({names.md5.c_str(), &di.attach[i].md5, 33});
    }
    return fields;
}

FIELDS fields_of(GW_AI& ai) {
    return {
        {"key", &ai.key, 17},
        {"lckey", &ai.lckey, 17},
        {"h_url", &ai.h_url, 129},
        {"h_ip", &ai.h_ip, 129},
        {"hs_url", &ai.hs_url, 129},
        {"hs_ip", &ai.hs_ip, 129},
        {"hs_psk", &ai.hs_psk, 129},
        {"hs_psk_ip", &ai.hs_psk_ip, 129},
        {"mqs_url", &ai.mqs_url, 129},
        {"mqs_ip", &ai.mqs_ip, 129},
        {"mq_url", &ai.mq_url, 129},
        {"mq_ip", &ai.mq_ip, 129},
        {"ai_sp", &ai.ai_sp, 129},
        {"ai_sp_ip", &ai.ai_sp_ip, 129},
        {"mq_psk", &ai.mq_psk, 129},
        {"mq_psk_ip", &ai.mq_psk_ip, 129},
        {"lp_url", &ai.lp_url, 129},
        {"lp_ip", &ai.lp_ip, 129},
        {"time_z", &ai.time_z, 11},
        {"s_time_z", &ai.s_time_z, 257},
        {"wx_app_id", &ai.wx_app_id, 33},
        {"wx_uuid", &ai.wx_uuid, 33},
        {"dy_tls_m", &ai.dy_tls_m},
        {"cloud_cap", &ai.cloud_cap},
        {"psk21_key", &ai.psk21_key, 45},
    };
}

// --- reading and writing them

int logged(const char* record, const char* what, int ret) {
    PR_DEBUG("%s %s ret:%d", record, what, ret);
    return ret;
}

// As wd_fields_write and wd_fields_read, through the protected calls.
int write_protected(std::string_view key, const FIELDS& fields) {
    std::string text;
    const int ret = wd_utils_serialize(fields, text);
    return ret == 0 ? wd_protected_write(key, text) : ret;
}

int read_protected(std::string_view key, const FIELDS& fields) {
    std::string text;
    const int ret = wd_protected_read(key, text);
    return ret == 0 ? wd_utils_deserialize(text, fields) : ret;
}

constexpr size_t SSID_MAX = 32;
constexpr size_t PASSWD_MAX = 64;

// A Wi-Fi name or password as it was stored, decoded when it is base64.
int decode_wifi(std::string& text, bool base64, size_t longest) {
    if (!base64) {
        text.resize(std::min(text.size(), longest));
        return 0;
    }
    std::vector<uint8_t> plain;
    if (!text.empty() && uni_base64_decode(text, plain) != 0) return OPRT_COM_ERROR;
    if (plain.size() > longest) return OPRT_COM_ERROR;
    text = text_of(plain);
    return 0;
}

// Stored keys are cut at 25 characters, except where nothing would be left to
// tell the version's key from the schema's.
std::string version_key(std::string_view schema_id) {
    const std::string key = std::string(schema_id) + "_ver";
    return schema_id.size() < 25 ? key.substr(0, 25) : key;
}

// Schema ids come from outside, and schemas lie beside the gateway's records and
// all that other modules keep. Only a schema is a JSON array.
bool is_taken(std::string_view schema_id) {
    constexpr std::string_view OWN[] = {"gw_bi", "gw_wsm",    "gw_di",
                                        "gw_ai", "is_stride", GW_PROD_CHG_KEY};
    if (std::ranges::find(OWN, schema_id) != std::end(OWN)) return true;
    std::string kept;
    if (wd_common_read(schema_id, kept) != 0) return false;
    up_to_nul(kept);
    const size_t begin = kept.find_first_not_of(" \t\r\n");
    return begin != std::string::npos && kept[begin] != '[';
}

int schema_failed(const char* what, std::string_view schema_id, int ret) {
    PR_ERR("%s fails %.*s %d", what, int(schema_id.size()), schema_id.data(), ret);
    return GW_SCHEMA_FAILED;
}

// The texts that `from` has, cut to the width of the record, over those of `into`.
void take_texts(GW_BI from, GW_BI& into) {
    const FIELDS given = fields_of(from);
    const FIELDS taken = fields_of(into);
    for (size_t i = 0; i < given.size(); i++) {
        const auto* text = std::get_if<std::string*>(&given[i].value);
        if (!text || (*text)->empty()) continue;
        *std::get<std::string*>(taken[i].value) = (*text)->substr(0, given[i].length - 1);
    }
}

// The next activation would claim the old gateway's place in the cloud.
int forget_device_id() {
    GW_DI di;
    if (wd_gw_desc_if_read(di) != 0) return 0;  // the device OS makes a new one
    di.id.clear();
    di.s_id.clear();
    return wd_gw_desc_if_write(di);
}

}  // namespace

int wd_gw_base_if_write(const GW_BI& bi) {
    GW_BI copy = bi;
    return logged("gw_bi", "write", write_protected("gw_bi", fields_of(copy)));
}

int wd_gw_base_if_read(GW_BI& bi) {
    GW_BI stored;
    const int ret = read_protected("gw_bi", fields_of(stored));
    if (ret == 0) bi = std::move(stored);
    return logged("gw_bi", "read", ret);
}

int wd_gw_wsm_write(const GW_WSM& wsm) {
    if (wsm.ssid.size() > SSID_MAX || wsm.passwd.size() > PASSWD_MAX)
        return logged("gw_wsm", "write", OPRT_COM_ERROR);
    GW_WSM copy = wsm;
    copy.ssid = uni_base64_encode(bytes_of(wsm.ssid));
    copy.passwd = uni_base64_encode(bytes_of(wsm.passwd));
    uint8_t wfb64 = 1;
    return logged("gw_wsm", "write", write_protected("gw_wsm", fields_of(copy, wfb64)));
}

int wd_gw_wsm_read(GW_WSM& wsm) {
    GW_WSM stored;
    uint8_t wfb64 = 0;
    int ret = read_protected("gw_wsm", fields_of(stored, wfb64));
    if (ret == 0) ret = decode_wifi(stored.ssid, wfb64 == 1, SSID_MAX);
    if (ret == 0) ret = decode_wifi(stored.passwd, wfb64 == 1, PASSWD_MAX);
    if (ret == 0) wsm = std::move(stored);
    return logged("gw_wsm", "read", ret);
}

int wd_gw_desc_if_write(const GW_DI& di) {
    GW_DI copy = di;
    return logged("gw_di", "write", wd_fields_write("gw_di", fields_of(copy)));
}

int wd_gw_desc_if_read(GW_DI& di) {
    GW_DI stored;
    const int ret = wd_fields_read("gw_di", fields_of(stored));
    if (ret == 0) di = std::move(stored);
    return logged("gw_di", "read", ret);
}

int wd_gw_actv_if_write(const GW_AI& ai) {
    GW_AI copy = ai;
    return logged("gw_ai", "write", wd_fields_write("gw_ai", fields_of(copy)));
}

int wd_gw_actv_if_read(GW_AI& ai) {
    GW_AI stored;
    const int ret = wd_fields_read("gw_ai", fields_of(stored));
    if (ret == 0) ai = std::move(stored);
    return logged("gw_ai", "read", ret);
}

int wd_gw_schema_write(std::string_view schema_id, std::string_view schema) {
    const int ret =
        is_taken(schema_id) ? OPRT_INVALID_PARM : wd_common_write(schema_id, with_nul(schema));
    if (ret != 0) (void)schema_failed("schema write", schema_id, ret);
    return ret;
}

int wd_gw_schema_read(std::string_view schema_id, std::string& schema) {
    const int ret = wd_common_read(schema_id, schema);
    if (ret != 0) return schema_failed("schema read", schema_id, ret);
    up_to_nul(schema);
    return 0;
}

int wd_gw_schema_delete(std::string_view schema_id) {
    int ret = wd_common_delete(schema_id);
    if (ret != 0) return schema_failed("wd_common_delete", schema_id, ret);
    ret = wd_common_delete(version_key(schema_id));
    return ret == 0 ? 0 : schema_failed("wd_common_delete ver", schema_id, ret);
}

int wd_gw_schema_write_ver(std::string_view schema_id, std::string_view version) {
    const int ret = wd_common_write(version_key(schema_id), with_nul(version));
    return ret == 0 ? 0 : schema_failed("schema write ver", schema_id, ret);
}

int wd_gw_schema_read_ver(std::string_view schema_id, std::string& version) {
    const int ret = wd_common_read(version_key(schema_id), version);
    if (ret == 0) up_to_nul(version);
    if (ret != 0 && ret != OPRT_NOT_FOUND) (void)schema_failed("schema read ver", schema_id, ret);
    return ret;
}

void wd_last_reset_info_write(int type, std::string_view region) {
    std::string text;
    (void)wd_common_read(GW_LAST_RESET_KEY, text);  // unreadable is as good as none
    JSON_PTR info(cJSON_Parse(text.c_str()));
    const cJSON* noted = cJSON_GetObjectItem(info.get(), "type");
    if (!noted) {
        if (region.empty()) return;
        info.reset(cJSON_CreateObject());
        cJSON_AddStringToObject(info.get(), "region", std::string(region).c_str());
    } else {
        if (noted->valueint == 0 || type != 0) return;
        cJSON_DeleteItemFromObject(info.get(), "type");
    }
    cJSON_AddNumberToObject(info.get(), "type", type);

    const int ret = wd_common_write(GW_LAST_RESET_KEY, with_nul(json_text(info)));
    if (ret != 0) PR_ERR("last reset info write fails %d", ret);
}

int rori_iot_set_gw_prod_info(const GW_BI& info) {
    if (info.uuid.empty() || info.auth_key.empty()) return OPRT_INVALID_PARM;
    GW_BI stored;
    const int read = wd_gw_base_if_read(stored);
    if (read != 0 && read != OPRT_NOT_FOUND) return read;  // may be the same identity
    GW_BI next = stored;
    take_texts(info, next);
    if (read == 0 && next == stored) return 0;

    // In this order a power cut repeats the change at the next start. The other
    // way round, the new identity would keep the old one's activation.
    const bool other_gateway = !stored.uuid.empty() && stored.uuid != next.uuid;
    int ret = other_gateway ? wd_common_write(GW_PROD_CHG_KEY, "1") : 0;
    if (ret == 0) ret = wd_gw_wsm_write({});
    if (ret == 0 && other_gateway) ret = forget_device_id();
    if (ret == 0) ret = wd_gw_base_if_write(next);
    if (ret != 0) return ret;
    (void)ty_publish_event("prod.chg");  // the identity is stored, whatever subscribers answer
    return 0;
}
