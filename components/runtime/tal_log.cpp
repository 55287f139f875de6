#include "runtime/tal_log.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>
#include <vector>

#include "runtime/uni_time.h"

namespace {

constexpr int NO_MANAGER = -1;  // a level below all: nothing is wanted
constexpr size_t MIN_BUFFER_BYTES = 64;
constexpr uint8_t MIN_DUMP_WIDTH = 64;
constexpr char LEVEL_LETTERS[] = "EWNIDT";

struct OUTPUT_S {
    std::string name;
    LOG_OUTPUT_CB write;
};

struct STATE_S {
    // Read without the lock, so that a filtered line costs nothing.
    std::atomic<int> level{NO_MANAGER};
    std::atomic<bool> ms_format{false};

    std::mutex mtx;  // guards everything below, and is held during output
    std::vector<char> buffer;
    std::vector<OUTPUT_S> outputs;  // newest first
};

// Never destroyed: threads may still log while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

thread_local bool silent = false;

bool is_level(int level) {
    return level >= LOG_LEVEL_ERR && level <= LOG_LEVEL_TRACE;
}

bool exists(const STATE_S& st) {
    return st.level != NO_MANAGER;
}

std::string_view base_name(const char* file) {
    if (!file) return "Null";
    const std::string_view path(file);
    size_t cut = path.rfind('/');
    if (cut == path.npos) cut = path.rfind('\\');
    return cut == path.npos ? path : path.substr(cut + 1);
}

// What a line's prefix shows, collected before the lock is taken.
struct PREFIX_S {
    UNI_TM_S time;
    int ms = 0;
    uintptr_t thread = 0;
    char level = 0;
    std::string_view file;
    int line = 0;
};

PREFIX_S make_prefix(int level, const char* file, int line, bool ms_format) {
    PREFIX_S prefix;
    TIME_S seconds = 0;  // now
    if (ms_format) {
        const int64_t now_ms = uni_time_get_posix_ms();
        seconds = static_cast<TIME_S>(now_ms / 1000);
        prefix.ms = static_cast<int>(now_ms % 1000);
    }
    (void)uni_sum_time_get(seconds, prefix.time);  // cannot fail with an output given
    prefix.thread = (uintptr_t)pthread_self();
    prefix.level = LEVEL_LETTERS[level];
    prefix.file = base_name(file);
    prefix.line = line;
    return prefix;
}

// Returns what snprintf does: the length that was wanted.
int write_prefix(std::span<char> out, const PREFIX_S& prefix, bool ms_format) {
    const UNI_TM_S& tm = prefix.time;
    const int file_length = static_cast<int>(prefix.file.size());
    if (ms_format)
        return snprintf(
            out.data(), out.size(), "[%02d-%02d %02d:%02d:%02d:%d RORI %c][%p][%.*s:%d] ",
            tm.tm_mon + 1, tm.tm_mday, tm.tm_hour, tm.tm_min, tm.tm_sec, prefix.ms, prefix.level,
            reinterpret_cast<void*>(prefix.thread), file_length, prefix.file.data(), prefix.line);
    return snprintf(out.data(), out.size(), "[%02d-%02d %02d:%02d:%02d RORI %c][%x][%.*s:%d] ",
                    tm.tm_mon + 1, tm.tm_mday, tm.tm_hour, tm.tm_min, tm.tm_sec, prefix.level,
                    static_cast<unsigned>(prefix.thread >> 8 & 0xFFFF), file_length,
                    prefix.file.data(), prefix.line);
}

void hand_out(const STATE_S& st, std::string_view text) {
    for (const OUTPUT_S& output : st.outputs) output.write(text);
}

}  // namespace

LogSilence::LogSilence() : before_(silent) {
    silent = true;
}

LogSilence::~LogSilence() {
    silent = before_;
}

int tal_log_create_manage_and_init(int level, size_t buffer_size, LOG_OUTPUT_CB output) {
    if (!is_level(level) || buffer_size < MIN_BUFFER_BYTES || !output) return OPRT_INVALID_PARM;

    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!exists(st)) {
        st.buffer.resize(buffer_size);
        st.outputs.push_back({"def_output", std::move(output)});
    }
    st.level = level;
    return 0;
}

int tal_log_add_output_term(std::string_view name, LOG_OUTPUT_CB output) {
    STATE_S& st = state();
    if (name.empty() || !output || !exists(st)) return OPRT_INVALID_PARM;

    const std::lock_guard lock(st.mtx);
    const auto it = std::ranges::find(st.outputs, name, &OUTPUT_S::name);
    if (it != st.outputs.end())
        std::swap(it->write, output);
    else
        st.outputs.insert(st.outputs.begin(), {std::string(name), std::move(output)});
    return 0;
}

int tal_log_del_output_term(std::string_view name) {
    STATE_S& st = state();
    OUTPUT_S removed;  // destroyed after the lock is released: what it captured may log
    const std::lock_guard lock(st.mtx);
    const auto it = std::ranges::find(st.outputs, name, &OUTPUT_S::name);
    if (it == st.outputs.end()) return 0;
    removed = std::move(*it);
    st.outputs.erase(it);
    return 0;
}

int tal_log_set_level(int level) {
    STATE_S& st = state();
    if (!exists(st) || !is_level(level)) return OPRT_INVALID_PARM;
    st.level = level;
    return 0;
}

int tal_log_get_level(int& level) {
    const STATE_S& st = state();
    if (!exists(st)) return OPRT_INVALID_PARM;
    level = st.level;
    return 0;
}

bool tal_log_wanted(int level) {
    return level <= state().level.load(std::memory_order_relaxed);
}

int tal_log_set_ms_format(bool on) {
    STATE_S& st = state();
    if (!exists(st)) return OPRT_INVALID_PARM;
    st.ms_format = on;
    return 0;
}

int tal_log_vprint(int level, const char* file, int line, const char* fmt, va_list args) {
    STATE_S& st = state();
    if (!exists(st) || !is_level(level)) return OPRT_INVALID_PARM;
    if (level > st.level) return OPRT_LOG_FILTERED;
    if (silent) return 0;

    const LogSilence silence;  // an output that logs would wait for itself
    const bool ms_format = st.ms_format;
    const PREFIX_S prefix = make_prefix(level, file, line, ms_format);

    const std::lock_guard lock(st.mtx);
    const std::span<char> buffer(st.buffer);
    const int prefix_length = write_prefix(buffer, prefix, ms_format);
    if (prefix_length <= 0) return OPRT_LOG_EMPTY;
    const size_t begin = std::min<size_t>(prefix_length, buffer.size() - 1);
    const int length = vsnprintf(&buffer[begin], buffer.size() - begin, fmt, args);
    if (length <= 0) return OPRT_LOG_EMPTY;

    // A message that is too long is cut, its line end is not.
    const size_t end = std::min(begin + length, buffer.size() - 3);
    std::ranges::copy(std::string_view("\r\n\0", 3), &buffer[end]);
    hand_out(st, {buffer.data(), end + 2});
    return 0;
}

int tal_log_print(int level, const char* file, int line, const char* fmt, ...) {
    va_list args;
    va_start(args, fmt);
    const int ret = tal_log_vprint(level, file, line, fmt, args);
    va_end(args);
    return ret;
}

// Variable arguments cannot be passed on by a common function.
#define DEFINE_LEVEL_PRINT(name, level)                               \
    int name(const char* file, int line, const char* fmt, ...) {      \
        va_list args;                                                 \
        va_start(args, fmt);                                          \
        const int ret = tal_log_vprint(level, file, line, fmt, args); \
        va_end(args);                                                 \
        return ret;                                                   \
    }
DEFINE_LEVEL_PRINT(log_print_error, LOG_LEVEL_ERR)
DEFINE_LEVEL_PRINT(log_print_warn, LOG_LEVEL_WARN)
DEFINE_LEVEL_PRINT(log_print_notice, LOG_LEVEL_NOTICE)
DEFINE_LEVEL_PRINT(log_print_info, LOG_LEVEL_INFO)
DEFINE_LEVEL_PRINT(log_print_debug, LOG_LEVEL_DEBUG)
DEFINE_LEVEL_PRINT(log_print_trace, LOG_LEVEL_TRACE)

int tal_log_print_raw(const char* fmt, ...) {
    STATE_S& st = state();
    if (!exists(st)) return OPRT_INVALID_PARM;
    if (silent) return 0;

    const LogSilence silence;
    const std::lock_guard lock(st.mtx);
    va_list args;
    va_start(args, fmt);
    const int length = vsnprintf(st.buffer.data(), st.buffer.size(), fmt, args);
    va_end(args);
    if (length <= 0) return OPRT_LOG_EMPTY;
    hand_out(st, {st.buffer.data(), std::min<size_t>(length, st.buffer.size() - 1)});
    return 0;
}

void tal_log_hex_dump(int level, const char* file, int line, const char* title, uint8_t width,
                      std::span<const uint8_t> data) {
    if (tal_log_print(level, file, line, "%s %zu", title, data.size()) != 0 || silent) return;

    std::string rows;
    const size_t row_bytes = std::max(width, MIN_DUMP_WIDTH);
    for (size_t i = 0; i < data.size(); ++i) {
        char text[4];
        snprintf(text, sizeof text, "%02x ", data[i]);
        rows += text;
        if ((i + 1) % row_bytes == 0) rows += "\r\n";
    }
    rows += "\r\n\r\n";

    STATE_S& st = state();
    const LogSilence silence;
    const std::lock_guard lock(st.mtx);
    hand_out(st, rows);
}

void tkl_log_output(std::string_view text) {
    fwrite(text.data(), 1, text.size(), stdout);
    fflush(stdout);
}
