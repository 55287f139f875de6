// Puts the files of a notification into the cloud's storage: pictures, clips, maps.
//
//   NOTIFICATION_MSG_S msg;
//   rori_notification_content_upload_from_buffer_generic(0, "jpg", picture, msg);
//   notification_message_upload({.dp = 185}, msg);
//
// Each upload that works adds its file to `msg`. A suffix that begins with "media" is a clip,
// which is never encrypted. What the cloud says about the storage holds for ten minutes.
// The calls wait for the network, from any thread, and repeat nothing. Beside the codes below:
// -2 for input that is missing or too large, and those of picture_cipher.h.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "cloud_storage/notification_message.h"

constexpr int OPRT_UPLOAD_CONFIG = -1100;
constexpr int OPRT_UPLOAD_PUT = -1102;

enum UPLOAD_CFG_TYPE_E {
    UPLOAD_CFG_MOTION = 0,
    UPLOAD_CFG_MEDIA = 1,
    UPLOAD_CFG_COMMON = 2,
    UPLOAD_CFG_COMMON_SIZE = 3,  // is asked for anew with each file
};

// Both by the gateway manager: after "dev.init", and after "dev.run".
int upload_notification_init();
int notification_check_start();  // forgets what the cloud has said about the storage

// --- pictures and clips; the object's name ends with "INDEX.SUFFIX"

// With a new key for this file.
int rori_notification_content_upload_from_buffer(UPLOAD_CFG_TYPE_E cfg_type, int index,
                                                 std::string_view suffix, std::string_view data,
                                                 bool encrypt, NOTIFICATION_MSG_S& msg);
int rori_notification_content_upload_from_buffer_generic(int index, std::string_view suffix,
                                                         std::string_view data,
                                                         NOTIFICATION_MSG_S& msg);
// With the panel's key. `media_key` only goes into the message, beside a clip.
int rori_notification_content_upload_from_buffer_unify(UPLOAD_CFG_TYPE_E cfg_type, int index,
                                                       std::string_view suffix,
                                                       std::string_view data,
                                                       std::string_view media_key,
                                                       NOTIFICATION_MSG_S& msg);

// With the storage and the key of a sub-device, or of the panel.
struct RORI_NOTIFY_CONTENT_S {
    UPLOAD_CFG_TYPE_E cfg_type = UPLOAD_CFG_MOTION;
    bool unify = false;   // the unified storage in place of that type's
    std::string node_id;  // empty: the panel
    int index = 0;        // no other is taken
    std::string suffix;
    std::string_view data;
    bool plain = false;
};
int rori_notify_content_upload(const RORI_NOTIFY_CONTENT_S& content, NOTIFICATION_MSG_S& msg);

// --- anything, as it is

int rori_notification_content_upload_from_file(UPLOAD_CFG_TYPE_E cfg_type, const std::string& local,
                                               std::string_view content_type, std::string_view name,
                                               NOTIFICATION_MSG_S& msg);
int rori_notification_content_upload_from_custom_ctx(const STORAGE_CONFIG_S& ctx,
                                                     std::string_view content_type,
                                                     std::string_view name, std::string_view data,
                                                     NOTIFICATION_MSG_S& msg);

// One file at a time for each type, in fragments. The first call's `total_len` counts, and
// the call that reaches it uploads.
constexpr size_t UPLOAD_SIZE_MAX = 16 << 20;  // also of a local file
int __notification_content_upload_from_buffer_subpack(UPLOAD_CFG_TYPE_E cfg_type,
                                                      std::string_view content_type,
                                                      std::string_view name,
                                                      std::string_view fragment, size_t total_len,
                                                      NOTIFICATION_MSG_S& msg);
int notification_subpack_reset(UPLOAD_CFG_TYPE_E cfg_type);  // drops a file that is not whole

// --- maps of a cleaning robot

struct MAP_UPLOAD_S {
    int id = 0;
    std::string cloud_name;
    int map_type = 0;
    bool tell_mqtt = false;
    bool tell_http = false;
    std::string extend;  // goes with `tell_http`
};
int map_upload_from_buffer(const MAP_UPLOAD_S& map, std::string_view data);
int map_upload_from_file(const MAP_UPLOAD_S& map, const std::string& local_name);
// With the key of the storage, which the cloud knows.
int map_content_upload_encrypted(UPLOAD_CFG_TYPE_E cfg_type, std::string_view name,
                                 std::string_view data, NOTIFICATION_MSG_S& msg);
