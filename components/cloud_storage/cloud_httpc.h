// What the panel asks the cloud about its object storage: where files go, with which keys,
// and that one is complete.
//
// The calls wait for the answer, from any thread. Results are those of
// iot_httpc_common_post, and nothing is repeated. Answers hold secrets: don't log them.
#pragma once

#include <cstddef>
#include <string_view>

#include "runtime/json_ptr.h"
#include "runtime/types.h"

enum CLOUD_MEDIA_TYPE_E { CLOUD_MEDIA_MOTION = 0, CLOUD_MEDIA_STOR = 1 };

int cloud_httpc_get_ipc_storage_config(std::string_view body, JSON_PTR& result);  // may be empty
int cloud_httpc_get_storage_config_without_video(JSON_PTR& result);
int cloud_httpc_get_media_storage_config(JSON_PTR& result, CLOUD_MEDIA_TYPE_E type);
int cloud_httpc_get_common_storage_config(JSON_PTR& result);
int cloud_httpc_get_common_storage_config_size(size_t size, JSON_PTR& result);
int cloud_httpc_get_storage_config_by_type(JSON_PTR& result);  // for face detection
int cloud_httpc_get_unify_token(JSON_PTR& result);
int cloud_httpc_get_storage_secret(JSON_PTR& result);

int cloud_httpc_get_restriction_config_by_id(std::string_view gw_id, JSON_PTR& result);
int cloud_httpc_get_restriction_config(JSON_PTR& result);

int cloud_httpc_get_sub_storage_secret(std::string_view node_id, JSON_PTR& result);
int cloud_httpc_get_sub_storage_config(std::string_view node_id, JSON_PTR& result,
                                       CLOUD_MEDIA_TYPE_E type);
int cloud_httpc_get_sub_unify_config(std::string_view node_id, JSON_PTR& result);

int cloud_httpc_upload_complete(TIME_S time, std::string_view filetype, std::string_view extend,
                                std::string_view bucket, std::string_view file);

// Any other request. -2 when one of the three texts is empty.
int cloud_httpc_common_post(std::string_view api, std::string_view version, std::string_view body,
                            JSON_PTR& result);
