// Tells the cloud where the files of a notification lie, as JSON in a raw DP.
//
// The uploads of upload_notification.h fill the message. The calls wait for the cloud's
// acknowledgement, from any thread, and give the codes of dev_report_dp_raw_sync.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "cloud_storage/cloud_storage.h"

struct NOTIFICATION_FILE_S {
    std::string file;                                 // the object
    std::string key;                                  // that opens it, or empty
    std::shared_ptr<const STORAGE_CONFIG_S> storage;  // where it lies; never null
};
struct NOTIFICATION_MSG_S {
    std::string bucket;  // of the last file
    std::vector<NOTIFICATION_FILE_S> files;
};

struct NOTIFICATION_DP_S {
    std::string dev_id;  // empty: the panel
    uint8_t dp = 0;
    uint32_t timeout_s = 5;
};

// What has happened.
struct NOTIFICATION_INFO_S {
    std::string cmd;
    std::string type;  // "text" has no files, from the form 4.0 on
    std::string with;
    bool alarm = false;  // this and the time: from the form 4.0 on
    TIME_S time = 0;
    std::string extra;  // further members as JSON, without braces; -2 if they are none
};

int notification_message_upload(const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg);
int notification_message_upload_with_cmd(const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg,
                                         const NOTIFICATION_INFO_S& info);  // 3.0
int notification_message_upload_v4(const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg,
                                   const NOTIFICATION_INFO_S& info);
// 5.0: each file with its own bucket, and the time until which it is kept.
int rori_notify_message_upload(const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg,
                               const NOTIFICATION_INFO_S& info);

// In place of JSON, an address from which anybody can get the first file for a minute.
// -1 without a file.
int __notification_snapshot_message_upload(const NOTIFICATION_DP_S& to,
                                           const NOTIFICATION_MSG_S& msg);

// Keeps a failed step in the log sequence "notify", and gives its code back.
int notification_failed(const char* step, int code);
