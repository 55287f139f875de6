#include "cloud_storage/cloud_httpc.h"

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr char STORAGE_CONFIG[] = "rori.device.storage.config.get";

int ask(std::string_view api, std::string_view version, std::string_view body, JSON_PTR& result) {
    return iot_httpc_common_post_simple(api, version, body, {}, &result);
}

std::string type_body(std::string_view type) {
    return "{\"type\":" + json_quoted(type) + "}";
}

std::string node_body(std::string_view node_id) {
    return "{\"nodeId\":" + json_quoted(node_id) + "}";
}

}  // namespace

int cloud_httpc_get_ipc_storage_config(std::string_view body, JSON_PTR& result) {
    return ask("rori.device.ipc.storage.config.get", "1.0", body, result);
}

int cloud_httpc_get_storage_config_without_video(JSON_PTR& result) {
    return ask(STORAGE_CONFIG, "1.0", R"({"withVideoDataStorage":"false"})", result);
}

int cloud_httpc_get_media_storage_config(JSON_PTR& result, CLOUD_MEDIA_TYPE_E type) {
    return ask(STORAGE_CONFIG, "3.0", type_body(type == CLOUD_MEDIA_STOR ? "MediaStor" : "Motion"),
               result);
}

int cloud_httpc_get_common_storage_config(JSON_PTR& result) {
    return ask(STORAGE_CONFIG, "2.0", type_body("Common"), result);
}

int cloud_httpc_get_common_storage_config_size(size_t size, JSON_PTR& result) {
    return ask(STORAGE_CONFIG, "4.0", R"({"type":"Common","size":")" + std::to_string(size) + "\"}",
               result);
}

int cloud_httpc_get_storage_config_by_type(JSON_PTR& result) {
    return ask(STORAGE_CONFIG, "2.0", type_body("FaceDetect"), result);
}

int cloud_httpc_get_unify_token(JSON_PTR& result) {
    return ask("rori.device.unify.token.get", "1.0", {}, result);
}

int cloud_httpc_get_storage_secret(JSON_PTR& result) {
    return ask("rori.device.ipc.storage.secret.get", "1.0", {}, result);
}

int cloud_httpc_get_restriction_config_by_id(std::string_view gw_id, JSON_PTR& result) {
    if (gw_id.empty()) {
        PR_ERR("%s is null", "gw_id");
        return OPRT_INVALID_PARM;
    }
    return iot_httpc_common_post("rori.device.restriction.config.get", "1.0", {}, gw_id, {}, {},
                                 &result);
}

int cloud_httpc_get_restriction_config(JSON_PTR& result) {
    return cloud_httpc_get_restriction_config_by_id(get_gw_dev_id(), result);
}

int cloud_httpc_get_sub_storage_secret(std::string_view node_id, JSON_PTR& result) {
    return ask("rori.device.ipc.ty.sub.storage.secret.get", "1.0", node_body(node_id), result);
}

int cloud_httpc_get_sub_storage_config(std::string_view node_id, JSON_PTR& result,
                                       CLOUD_MEDIA_TYPE_E type) {
    const std::string body = type == CLOUD_MEDIA_STOR ? "{\"nodeIds\":[" + json_quoted(node_id) +
                                                            R"(],"type":"MediaStor"})"
                                                      : type_body("Motion");
    return ask("rori.device.ty.sub.stor.config.get", "2.0", body, result);
}

int cloud_httpc_get_sub_unify_config(std::string_view node_id, JSON_PTR& result) {
    return ask("rori.device.ty.sub.unify.config.get", "1.0", node_body(node_id), result);
}

int cloud_httpc_upload_complete(TIME_S time, std::string_view filetype, std::string_view extend,
                                std::string_view bucket, std::string_view file) {
    const std::string body =
        "{\"time\":" + std::to_string(time) + ",\"fileType\":" + json_quoted(filetype) +
        ",\"extend\":" + json_quoted(extend) + ",\"bucket\":" + json_quoted(bucket) +
        ",\"file\":" + json_quoted(file) + "}";
    return iot_httpc_common_post_simple("rori.device.common.file.upload.complete", "1.0", body, {},
                                        nullptr);
}

int cloud_httpc_common_post(std::string_view api, std::string_view version, std::string_view body,
                            JSON_PTR& result) {
    if (!api.empty() && !version.empty() && !body.empty()) return ask(api, version, body, result);
    PR_ERR("NULL input");
    return OPRT_INVALID_PARM;
}
