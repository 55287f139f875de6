#include "svc_rori_cloud/cloud_log.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <deque>
#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "gw_cntl/gw_cntl.h"
#include "runtime/bytes.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "storage/store_file.h"
#include "svc_rori_cloud/cloud_upload.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr std::string_view FILE_PREFIX = "log_seq_";
constexpr size_t NAME_MAX_SIZE = 15;
constexpr uint32_t RECORDS_MIN = 10;
constexpr uint32_t STACK_SIZE = 64 << 10;

using LINES = std::deque<std::string>;  // "ID KIND VALUE", the newest last

struct STATE_S {
    // Held while the file of a sequence is written, so that it shows the records
    // that came last. Taken before `mtx`.
    std::mutex file_mtx;

    std::mutex mtx;  // guards everything below
    std::string directory;
    uint32_t max_count = RECORDS_MIN;
    std::map<std::string, LINES, std::less<>> sequences;
    std::function<std::string()> log_path;

    std::atomic<bool> is_uploading = false;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- sequences

// The name becomes part of a file's name.
bool is_name(std::string_view name) {
    const auto fits = [](unsigned char c) {
        return isalnum(c) || c == '_' || c == '.' || c == '-';
    };
    return !name.empty() && name.size() <= NAME_MAX_SIZE && name.front() != '.' &&
           std::ranges::all_of(name, fits);
}

std::string join(const LINES& lines) {
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    return text;
}

void drop_oldest(LINES& lines, uint32_t max_count) {
    while (lines.size() > max_count) lines.pop_front();
}

LINES read_lines(const std::filesystem::path& path) {
    LINES lines;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line);) lines.push_back(line);
    return lines;
}

int write_sequence(std::string_view name) {
    STATE_S& st = state();
    const std::lock_guard file_lock(st.file_mtx);
    std::string path;
    std::string text;
    {
        const std::lock_guard lock(st.mtx);
        if (st.directory.empty()) return OPRT_COM_ERROR;
        path = st.directory + std::string(FILE_PREFIX) + std::string(name);
        const auto found = st.sequences.find(name);
        if (found == st.sequences.end()) return OPRT_NOT_FOUND;
        text = join(found->second);
    }
    return replace_file(path, bytes_of(text));
}

std::string all_sequences() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    std::string text;
    for (const auto& [name, lines] : st.sequences) text += "[" + name + "]\n" + join(lines);
    return text;
}

// --- files

// A log that nobody cuts may be larger than the memory. Of a long one only the last lines count.
std::optional<std::string> read_end(const std::string& path) {
    constexpr std::streamoff UPLOAD_MAX = 4 << 20;
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    const std::streamoff size = file.tellg();
    if (size < 0) return std::nullopt;
    std::string text(std::min(size, UPLOAD_MAX), '\0');
    file.seekg(size - std::streamoff(text.size()));
    if (!file.read(text.data(), std::streamsize(text.size()))) return std::nullopt;
    if (size > UPLOAD_MAX) text.erase(0, text.find('\n') + 1);
    return text;
}

int upload(const std::string& name, std::string_view data) {
    CLOUD_UPLOAD_S place = {name};
    int ret = cloud_upload_place_get(place);
    if (ret != OPRT_OK) return ret;
    if (place.url.empty() || place.allocate_id.empty()) {
        PR_ERR("no place to upload %s", name.c_str());
        return OPRT_COM_ERROR;
    }

    int status = 0;
    ret = cloud_upload_put(place, data, status);
    if (ret != OPRT_OK) return ret;
    if (status < 200 || status > 299) {
        PR_ERR("upload of %s: status %d", name.c_str(), status);
        return OPRT_COM_ERROR;
    }
    return cloud_upload_save(place);
}

// --- "logQry"

void upload_logs() {
    STATE_S& st = state();
    std::function<std::string()> log_path;
    {
        const std::lock_guard lock(st.mtx);
        log_path = st.log_path;
    }
    if (const std::string path = log_path ? log_path() : ""; !path.empty())
        if (const int ret = rori_file_storage_upd_start(path); ret != OPRT_OK)
            PR_ERR("upload of the log err:%d", ret);
    if (const std::string text = all_sequences(); !text.empty())
        if (const int ret = upload("log_seq.txt", text); ret != OPRT_OK)
            PR_ERR("upload of log sequences err:%d", ret);
    st.is_uploading = false;
}

int on_log_query(cJSON* /*request*/) {
    if (!cloud_operation_pull_log_enabled()) return OPRT_NOT_SUPPORTED;
    STATE_S& st = state();
    if (st.is_uploading.exchange(true)) return OPRT_OK;  // they are on their way
    const int ret = tal_thread_start({STACK_SIZE, 1, "log_upload"}, upload_logs);
    if (ret != OPRT_OK) st.is_uploading = false;
    return ret;
}

int publish_line(const char* topic, std::string_view text) {
    return mqc_custom_pub_async(text, topic + get_gw_dev_id(), 0);
}

}  // namespace

int log_seq_init(const std::string& directory) {
    // What was written before the last restart often explains it.
    std::map<std::string, LINES, std::less<>> stored;
    std::error_code err;
    for (const auto& entry : std::filesystem::directory_iterator(directory, err)) {
        const std::string file = entry.path().filename();
        if (!file.starts_with(FILE_PREFIX)) continue;
        const std::string name = file.substr(FILE_PREFIX.size());
        if (is_name(name)) stored[name] = read_lines(entry.path());
    }
    if (err) {
        PR_ERR("log sequences: %s", err.message().c_str());
        return OPRT_COM_ERROR;
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.directory = directory.ends_with('/') ? directory : directory + "/";
    st.sequences.merge(stored);
    return OPRT_OK;
}

int log_seq_set_max_cnt(uint32_t count) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.max_count = std::max(count, RECORDS_MIN);
    return OPRT_OK;
}

int log_seq_add_str(std::string_view name, uint8_t id, uint8_t kind, std::string_view value) {
    if (!is_name(name)) return OPRT_LOG_SEQ_NAME;
    std::string line = std::to_string(id) + " " + std::to_string(kind) + " " + std::string(value);
    std::ranges::replace(line, '\n', ' ');
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    LINES& lines = st.sequences[std::string(name)];
    lines.push_back(std::move(line));
    drop_oldest(lines, st.max_count);
    return OPRT_OK;
}

int log_seq_add_str_flush(std::string_view name, uint8_t id, uint8_t kind, std::string_view value) {
    const int ret = log_seq_add_str(name, id, kind, value);
    return ret == OPRT_OK ? write_sequence(name) : ret;
}

int log_seq_add_num(std::string_view name, uint8_t id, uint8_t kind, int64_t value) {
    return log_seq_add_str(
        name, id, kind,
        uni_format(kind == LOG_SEQ_HEX ? "%llx" : "%lld", static_cast<long long>(value)));
}

int log_seq_add_num_flush(std::string_view name, uint8_t id, uint8_t kind, int64_t value) {
    const int ret = log_seq_add_num(name, id, kind, value);
    return ret == OPRT_OK ? write_sequence(name) : ret;
}

int log_seq_flush(std::string_view name) {
    return write_sequence(name);
}

int online_log_runstat_pub(std::string_view text) {
    return publish_line("log/runstat/", text);
}

int online_log_realtime_pub(std::string_view text) {
    return publish_line("log/realtime/", text);
}

int cloud_operation_reg_app_log_path_cb(std::function<std::string()> log_path) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.log_path = std::move(log_path);
    return OPRT_OK;
}

int cloud_operation_init() {
    const int ret = mqc_app_reg_ext_proto("logQry", on_log_query);
    return ret == OPRT_MQC_KNOWN ? OPRT_OK : ret;
}

int cloud_operation_pull_log_enabled() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    return st.log_path ? 1 : 0;
}

int rori_file_storage_upd_start(const std::string& path, int /*flag*/) {
    if (!get_mqc_conn_stat()) return OPRT_MQTT_OFFLINE;
    const std::optional<std::string> text = read_end(path);
    if (!text) {
        PR_ERR("read %s fail", path.c_str());
        return OPRT_COM_ERROR;
    }
    return upload(std::filesystem::path(path).filename(), *text);
}
