#include "cloud_storage/notification_message.h"

#include "runtime/bytes.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "smart_frame/dp_report.h"
#include "svc_rori_cloud/cloud_log.h"

namespace {

struct FORM_S {
    const char* name;  // for the log
    const char* version;
    bool has_command;
    bool has_time;
    bool bucket_by_file;
};
constexpr FORM_S FILES_ONLY = {"notification_message_upload", "3.0", false, false, false};
constexpr FORM_S WITH_COMMAND = {"notification_message_upload", "3.0", true, false, false};
constexpr FORM_S V4 = {"notification_message_upload", "4.0", true, true, false};
constexpr FORM_S V5 = {"rori_notify_message_upload", "5.0", true, true, true};

JSON_PTR files_of(const FORM_S& form, const NOTIFICATION_MSG_S& msg) {
    JSON_PTR files(cJSON_CreateArray());
    for (const NOTIFICATION_FILE_S& file : msg.files) {
        std::vector<std::string> texts = {file.file, file.key};
        if (form.bucket_by_file) {
            texts.insert(texts.begin(), file.storage->bucket);
            texts.push_back(std::to_string(int64_t{uni_time_get_posix()} + file.storage->keep_s));
        }
        cJSON_AddItemToArray(files.get(), json_array_of(texts).release());
    }
    return files;
}

std::string text_in(const FORM_S& form, const NOTIFICATION_MSG_S& msg,
                    const NOTIFICATION_INFO_S& info) {
    std::string text = "{\"v\":" + json_quoted(form.version);
    if (!form.bucket_by_file) text += ",\"bucket\":" + json_quoted(msg.bucket);
    if (!info.extra.empty()) text += "," + info.extra;
    if (form.has_command)
        text += ",\"cmd\":" + json_quoted(info.cmd) + ",\"type\":" + json_quoted(info.type) +
                ",\"with\":" + json_quoted(info.with);
    if (form.has_time)
        text += std::string(",\"alarm\":") + (info.alarm ? "true" : "false") +
                ",\"time\":" + std::to_string(info.time);
    if (!form.has_time || info.type != "text")
        text += ",\"files\":" + json_text(files_of(form, msg));
    return text + "}";
}

int report(const char* name, const NOTIFICATION_DP_S& to, std::string_view text) {
    const int ret = dev_report_dp_raw_sync(to.dev_id, to.dp, bytes_of(text), to.timeout_s, false);
    if (ret != OPRT_OK) PR_ERR("%s failed:%d", name, ret);
    return ret;
}

int report_in(const FORM_S& form, const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg,
              const NOTIFICATION_INFO_S& info) {
    const std::string text = text_in(form, msg, info);
    if (!JSON_PTR(cJSON_ParseWithOpts(text.c_str(), nullptr, true)))
        return notification_failed("param_err", OPRT_INVALID_PARM);
    return report(form.name, to, text);
}

}  // namespace

int notification_message_upload(const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg) {
    return report_in(FILES_ONLY, to, msg, {});
}

int notification_message_upload_with_cmd(const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg,
                                         const NOTIFICATION_INFO_S& info) {
    return report_in(WITH_COMMAND, to, msg, info);
}

int notification_message_upload_v4(const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg,
                                   const NOTIFICATION_INFO_S& info) {
    return report_in(V4, to, msg, info);
}

int rori_notify_message_upload(const NOTIFICATION_DP_S& to, const NOTIFICATION_MSG_S& msg,
                               const NOTIFICATION_INFO_S& info) {
    return report_in(V5, to, msg, info);
}

int __notification_snapshot_message_upload(const NOTIFICATION_DP_S& to,
                                           const NOTIFICATION_MSG_S& msg) {
    if (msg.files.empty()) {
        PR_ERR("notification_message_upload hava nothing to report");
        return notification_failed("msg_null", OPRT_COM_ERROR);
    }
    const NOTIFICATION_FILE_S& first = msg.files.front();
    return report("snapshot_message_upload", to,
                  cloud_storage_url(*first.storage, "GET", first.file, uni_time_get_posix()));
}

int notification_failed(const char* step, int code) {
    (void)log_seq_add_str("notify", 0, LOG_SEQ_TEXT,
                          step);  // the caller has a worse failure to tell
    return code;
}
