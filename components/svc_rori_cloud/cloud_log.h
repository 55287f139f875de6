// Logs for the cloud: small sequences of records kept on disk, lines sent over
// MQTT, and files that the cloud asks for. Call from any thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

// --- sequences

// Each has a name (15 characters: letters, digits, "_", "." and "-") and keeps
// its newest records. `flush` also writes them to one file a name.
enum LOG_SEQ_KIND_E {
    LOG_SEQ_DECIMAL = 1,
    LOG_SEQ_HEX = 2,
    LOG_SEQ_TIME = 3,
    LOG_SEQ_TEXT = 4,
};
constexpr int OPRT_LOG_SEQ_NAME = -1031;

int log_seq_init(const std::string& directory);
int log_seq_set_max_cnt(uint32_t count);  // records of a sequence, at least 10
int log_seq_add_str(std::string_view name, uint8_t id, uint8_t kind, std::string_view value);
int log_seq_add_num(std::string_view name, uint8_t id, uint8_t kind, int64_t value);
int log_seq_flush(std::string_view name);  // -6: it has no record
int log_seq_add_str_flush(std::string_view name, uint8_t id, uint8_t kind, std::string_view value);
int log_seq_add_num_flush(std::string_view name, uint8_t id, uint8_t kind, int64_t value);
inline int log_seq_add_flush(std::string_view name, uint8_t id, uint8_t kind,
                             std::string_view value) {
    return log_seq_add_str_flush(name, id, kind, value);
}

// --- lines

int online_log_runstat_pub(std::string_view text);
int online_log_realtime_pub(std::string_view text);
inline int rori_svc_online_log_init(std::string_view /*environment*/) {  // nothing to do
    return 0;
}
inline int rori_svc_online_log_active(int /*flag*/) {  // nothing to do
    return 0;
}

// --- files

// The request "logQry" uploads the application's log file, whose path the
// callback gives, and the sequences.
int cloud_operation_reg_app_log_path_cb(std::function<std::string()> log_path);
int cloud_operation_init();
int cloud_operation_pull_log_enabled();  // 1: there is such a callback

// Uploads a log to the cloud's storage and waits for it; -5890 offline. Of a long one
// only the last 4 MB.
int rori_file_storage_upd_start(const std::string& path, int flag = 0);
inline int rori_file_storage_upd_end() {  // nothing to do
    return 0;
}
