#include "cloud_storage/cloud_storage.h"

#include <mbedtls/md.h>

#include <algorithm>
#include <array>

#include "cloud_storage/cloud_httpc.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_random.h"
#include "runtime/uni_text.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "svc_rori_cloud/https_client.h"

namespace {

constexpr uint32_t VALID_S = 60;
constexpr size_t UNIQUE_DIGITS = 8;

int take_config(int ret, const JSON_PTR& answer, STORAGE_CONFIG_S& out) {
    if (ret != OPRT_OK) return ret;
    const auto text = [&](const char* member) { return json_string(answer.get(), member); };
    STORAGE_CONFIG_S cfg = {
        .provider = text("provider"),
        .endpoint = text("endpoint"),
        .region = text("region"),
        .bucket = text("bucket"),
        .path = text("path"),
        .access_id = text("accessId"),
        .secret = text("secret"),
        .token = text("token"),
        .encrypt_key = text("encryptKey"),
        .keep_s = uint32_t(std::max(json_int(answer.get(), "keepSeconds"), 0)),
    };
    if (cfg.provider.empty() || cfg.endpoint.empty() || cfg.bucket.empty())
        return OPRT_STORAGE_BAD_ANSWER;
    out = std::move(cfg);
    return OPRT_OK;
}

int ask_config(int kind, std::string_view node_id, size_t size, JSON_PTR& answer) {
    const auto type = kind == STORAGE_KIND_MEDIA ? CLOUD_MEDIA_STOR : CLOUD_MEDIA_MOTION;
    if (!node_id.empty()) return cloud_httpc_get_sub_storage_config(node_id, answer, type);
    switch (kind) {
        case STORAGE_KIND_MOTION:
        case STORAGE_KIND_MEDIA:
            return cloud_httpc_get_media_storage_config(answer, type);
        case STORAGE_KIND_COMMON:
            return cloud_httpc_get_common_storage_config(answer);
        case STORAGE_KIND_COMMON_SIZE:
            return cloud_httpc_get_common_storage_config_size(size, answer);
        default:
            return OPRT_INVALID_PARM;
    }
}

// All but the unreserved characters of an address, and those in `also`, as %XX.
std::string escaped(std::string_view text, std::string_view also = {}) {
    std::string out;
    for (const char c : text) {
        const char lower = uni_tolower(c);
        const bool plain = (lower >= 'a' && lower <= 'z') || (c >= '0' && c <= '9') ||
                           std::string_view("-_.~").find(c) != text.npos ||
                           also.find(c) != text.npos;
        out += plain ? std::string(1, c) : "%" + uni_hex_to_ascs(bytes_of({&c, 1}));
    }
    return out;
}

std::string resource_of(const STORAGE_CONFIG_S& cfg, std::string_view object) {
    return "/" + cfg.bucket + "/" + std::string(object);
}

std::string s3_query(const STORAGE_CONFIG_S& cfg, std::string_view method, std::string_view object,
                     TIME_S now) {
    const UNI_TM_S utc = uni_gmtime_r(now);
    const std::string stamp =
        uni_format("%04d%02d%02dT%02d%02d%02dZ", utc.tm_year + 1900, utc.tm_mon + 1, utc.tm_mday,
                   utc.tm_hour, utc.tm_min, utc.tm_sec);
    const std::string scope_parts[] = {stamp.substr(0, 8), cfg.region, "s3", "aws4_request"};
    const std::string scope = uni_join(scope_parts, '/');

    // In the order of their names, in which they are signed.
    std::string query = "X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Credential=" +
                        escaped(cfg.access_id + "/" + scope) + "&X-Amz-Date=" + stamp +
                        "&X-Amz-Expires=" + std::to_string(VALID_S);
    if (!cfg.token.empty()) query += "&X-Amz-Security-Token=" + escaped(cfg.token);
    query += "&X-Amz-SignedHeaders=host";
    if (method == "GET") query += "&bucket=" + escaped(cfg.bucket) + "&v=1.0";

    const std::string request = std::string(method) + "\n" +
                                escaped(resource_of(cfg, object), "/") + "\n" + query +
                                "\nhost:" + cfg.endpoint + "\n\nhost\nUNSIGNED-PAYLOAD";
    const std::string to_sign = "AWS4-HMAC-SHA256\n" + std::string(stamp) + "\n" + scope + "\n" +
                                cloud_hex(cloud_sha256(request));
    std::string key = "AWS4" + cfg.secret;
    for (const std::string& part : scope_parts) key = cloud_hmac(key, part);
    return query + "&X-Amz-Signature=" + cloud_hex(cloud_hmac(key, to_sign));
}

// Its token is a query that is signed already.
std::string azure_query(const STORAGE_CONFIG_S& cfg, std::string_view object) {
    return cfg.token + "&v=1.0&bucket=" + escaped(cfg.bucket) + "&typath=" + escaped(object, "/");
}

std::string oss_query(const STORAGE_CONFIG_S& cfg, std::string_view method, std::string_view object,
                      TIME_S now) {
    const std::string expires = std::to_string(int64_t{now} + VALID_S);
    const std::string to_sign =
        std::string(method) + "\n\n\n" + expires + "\n" + resource_of(cfg, object);
    std::array<uint8_t, 20> signature{};
    mbedtls_md_hmac(mbedtls_md_info_from_type(MBEDTLS_MD_SHA1), bytes_of(cfg.secret).data(),
                    cfg.secret.size(), bytes_of(to_sign).data(), to_sign.size(), signature.data());
    return "Expires=" + expires + "&OSSAccessKeyId=" + escaped(cfg.access_id) +
           "&Signature=" + escaped(uni_base64_encode(signature)) +
           "&v=1.0&bucket=" + escaped(cfg.bucket) + "&security-token=" + escaped(cfg.token);
}

bool has_no_control(std::string_view text) {
    return std::ranges::none_of(text, [](uint8_t c) { return c < ' ' || c == 0x7F; });
}

bool is_file_name(std::string_view name) {
    return !name.empty() && name != "." && name != ".." && name.find_first_of("/\\") == name.npos &&
           has_no_control(name);
}

}  // namespace

int get_storage_config(int kind, std::string_view node_id, size_t size, STORAGE_CONFIG_S& out) {
    JSON_PTR answer;
    const int ret = ask_config(kind, node_id, size, answer);
    return take_config(ret, answer, out);
}

int get_unify_storage_config(std::string_view node_id, STORAGE_CONFIG_S& out) {
    JSON_PTR answer;
    const int ret = node_id.empty() ? cloud_httpc_get_unify_token(answer)
                                    : cloud_httpc_get_sub_unify_config(node_id, answer);
    return take_config(ret, answer, out);
}

std::string cloud_storage_url(const STORAGE_CONFIG_S& cfg, std::string_view method,
                              std::string_view object, TIME_S now) {
    const std::string address =
        "https://" + cfg.endpoint + escaped(resource_of(cfg, object), "/") + "?";
    if (cfg.provider == "s3") return address + s3_query(cfg, method, object, now);
    if (cfg.provider == "azure") return address + azure_query(cfg, object);
    return address + oss_query(cfg, method, object, now);
}

int cloud_storage_put(const STORAGE_CONFIG_S& cfg, std::string_view name,
                      std::string_view content_type, std::string_view data, std::string& object) {
    if (!is_file_name(name) || content_type.empty() || !has_no_control(content_type))
        return OPRT_INVALID_PARM;
    if (cfg.provider != "s3") return OPRT_NOT_SUPPORTED;

    const std::string unique = (cfg.path.empty() ? "" : cfg.path + "/") +
                               uni_random_string(UNIQUE_DIGITS) + "-" + std::string(name);
    const std::string url = cloud_storage_url(cfg, "PUT", unique, uni_time_get_posix());
    int status = 0;
    if (int ret =
            http_inf_put_file(url, {"Content-Type: " + std::string(content_type)}, data, status))
        return ret;
    if (status < 200 || status > 299) {
        PR_ERR("the storage refuses %s: status %d", uni_printable(unique).c_str(), status);
        return OPRT_COM_ERROR;
    }
    object = unique;
    return OPRT_OK;
}
