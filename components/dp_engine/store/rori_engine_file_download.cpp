#include "dp_engine/store/rori_engine_file_download.h"

#include "dp_engine/failure.h"
#include "dp_engine/file/members.h"
#include "dp_engine/store/device_file.h"
#include "runtime/hex_text.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr int TLS_MODE = 4;
constexpr size_t URL_MAX = 256, VERSION_MAX = 16, FILE_NAME_MAX = 50, HMAC_DIGITS = 64;
constexpr int FILE_BYTES_MAX = 1 << 20;
constexpr size_t BLOCK_BYTES = 51200;

// What the cloud needs to choose the bridge file of a Zigbee device.
std::string bridge_options(const DEV_IF_S& dev, const HTTP_GET_FILE_PARAM_T& request) {
    std::string options;
    if (!request.version.empty() || !rori_z3_uddd_is_ty_pro(dev.uddd)) {
        int32_t code = -1;
        if (const int ret = gw_matter_engine_get_dev_type(dev.id, dev.tp, code); ret != 0)
            PR_ERR("Error: dev type got ret:%d", ret);
        options = R"(,"deviceType":)" + std::to_string(code);
    }
    options += R"(,"protocolType":"zigbee")";
    if (request.version.empty()) return options;
    const bool by_product = gw_matter_trans_file_key_exist(dev.pk, dev.s_id, PRO_TYPE_BRIDGE) != 0;
    return options + R"(,"fileSource":)" + json_quoted(by_product ? "product" : "device");
}

std::string body_of(const DEV_IF_S& dev, const HTTP_GET_FILE_PARAM_T& request) {
    std::string options = R"({"tlsMode":)" + std::to_string(TLS_MODE);
    if (request.type == PRO_TYPE_BRIDGE && dev.tp == DEV_TYPE_ZIGBEE)
        options += bridge_options(dev, request);
    std::string body =
        R"({"nodeId":)" + json_quoted(dev.id) + R"(, "type":)" + std::to_string(request.type);
    if (!request.version.empty()) body += R"(,"version":)" + json_quoted(request.version);
    return body + R"(, "engineVersion":)" + json_quoted(request.engineVersion) + R"(, "options":)" +
           json_quoted(options + '}') + '}';
}

void log_info(const TRANS_FILE_INFO_S& info, int tls_mode) {
    PR_DEBUG("===================print all file info START=================");
    PR_DEBUG("url:%s. type:%d. size:%d. hmac:%s.", uni_printable(info.url).c_str(), info.type,
             info.size, uni_printable(info.hmac).c_str());
    PR_DEBUG("latestVersion:%s. needUpgrade:%s. name:%s. device_type:%d. tlsMode:%d.",
             uni_printable(info.latestVersion).c_str(), info.needUpgrade ? "true" : "false",
             uni_printable(info.name).c_str(), info.deviceType, tls_mode);
    PR_DEBUG("===================print all file info STOP=================");
}

int read_answer(const cJSON* answer, TRANS_FILE_INFO_S& out) {
    if (cJSON_IsFalse(cJSON_GetObjectItem(answer, "file_exists"))) {
        PR_DEBUG("----->Cloud file not exist<-----");
        return OPRT_TRANS_FILE_NOT_IN_CLOUD;
    }
    TRANS_FILE_INFO_S info;
    const cJSON* need_upgrade = nullptr;
    int64_t size = 0;
    int tls_mode = 0;
    Members members(answer);
    members.text("url", info.url).text("latestVersion", info.latestVersion);
    members.number("type", info.type).any("needUpgrade", need_upgrade).text("name", info.name);
    members.text("hmac", info.hmac).number("size", size).number("tlsMode", tls_mode);
    if (const char* key = members.missing())
        return DP_ENG_FAIL("Get %s from http json failed.", key);
    if (Members(answer).number("deviceType", info.deviceType).missing())
        PR_DEBUG("Get deviceType from cloud failed.");
    info.needUpgrade = !cJSON_IsFalse(need_upgrade);
    info.size = std::in_range<int>(size) ? int(size) : -1;

    if (info.url.size() > URL_MAX || info.latestVersion.size() > VERSION_MAX ||
        info.name.size() > FILE_NAME_MAX || info.hmac.size() > HMAC_DIGITS)
        return DP_ENG_FAIL("Get file_info success but out buffer is too short.");
    log_info(info, tls_mode);
    if (tls_mode != TLS_MODE)
        return DP_ENG_FAIL("The tleMode returned is incorrect.%d != %d", tls_mode, TLS_MODE);
    out = std::move(info);
    return 0;
}

}  // namespace

int gw_matter_trans_file_req_fill(HTTP_GET_FILE_PARAM_T& request, std::string_view dev_id,
                                  std::string_view version, int pro_type) {
    request = {std::string(dev_id), pro_type};
    if (std::string key;
        !version.empty() && gw_matter_engine_get_file_key(dev_id, pro_type, key) != 0)
        return OPRT_COM_ERROR;
    request.version = version.substr(0, VERSION_MAX);
    request.engineVersion = DP_ENGINE_VERSION;
    return 0;
}

int rori_engine_file_info_get(const HTTP_GET_FILE_PARAM_T& request, TRANS_FILE_INFO_S& info) {
    const DEV_IF_PTR dev = gw_matter_engine_bound_dev(request.nodeId);
    if (!dev) return OPRT_COM_ERROR;
    if (request.type == PRO_TYPE_BRIDGE && dev->tp == DEV_TYPE_BT)
        return DP_ENG_FAIL("dp_engine not enable ENABLE_BT_MATTER_BRIDGE.");

    const std::string body = body_of(*dev, request);
    PR_DEBUG("Get file info from cloud, post_data:%s", body.c_str());
    JSON_PTR answer;
    int ret = rori_iot_httpc_gw_common_post("rori.device.file.pk.get", "1.0", body, {}, &answer);
    if (ret != 0) {
        PR_ERR("Http get file info fail, ret:%d.", ret);
        return ret;
    }
    PR_DEBUG("Analysis json data.");
    ret = read_answer(answer.get(), info);
    if (ret != 0 || info.deviceType == -1) return ret;
    if (gw_matter_engine_set_dev_type(dev->id, dev->tp, info.deviceType) == 0)
        PR_DEBUG("set dev type form cloud. dev_type :%d", info.deviceType);
    else
        PR_DEBUG("need not updata ty_dev_type, dev_id:%s ", dev->id.c_str());
    return 0;
}

int rori_engine_file_download(const TRANS_FILE_INFO_S& info, std::string& content) {
    if (info.size < 1 || info.size > FILE_BYTES_MAX)
        return DP_ENG_FAIL("dp_engine takes no file of %d bytes", info.size);
    if (info.hmac.size() != HMAC_DIGITS || !is_hex_text(info.hmac))
        return DP_ENG_FAIL("dp_engine takes no file without a digest");

    std::string received, digest;
    const auto take = [&](int64_t total, int64_t offset, std::string_view data, size_t&) {
        PR_DEBUG("Receive File Data, Name:%s Total_len:%d Offset:%d Len:%zu",
                 uni_printable(info.name).c_str(), int(total), int(offset), data.size());
        received += data;
        return 0;
    };
    if (const int ret =
            rori_iot_httpc_download_file(info.url, BLOCK_BYTES, take, info.size, digest))
        return DP_ENG_FAIL("Download file fail, ret:%d url:%s", ret,
                           uni_printable(info.url).c_str());
    PR_DEBUG("Target file hmac:%s", info.hmac.c_str());
    PR_DEBUG("SDK calc file hmac:%s", uni_hex_to_ascs(bytes_of(digest)).c_str());
    if (!cloud_equal(digest, text_of(uni_ascs_to_hex(info.hmac))))
        return DP_ENG_FAIL("file hmac check fail");
    PR_DEBUG("file hmac check success");
    content = std::move(received);
    return 0;
}
