// The log: one line buffer, one level, any number of outputs.
//
//   PR_ERR("open %s: %d", path, ret);
//   [03-01 08:00:00 RORI E][a1][rcd_file.cpp:42] open /tmp/x: -29
//
// Log from any thread. Until the manager exists nothing is printed. A line
// above the level costs one comparison: its arguments are not even evaluated,
// so they must not do work that is needed.
//
// An output is called with the log's lock held, one line at a time, and must
// only store or write the text: what it logs itself is dropped, and it must
// publish no event. A queue that it uses must run before it is added. For the
// same reason never log while you hold a lock that an output could want; the
// runtime logs with none of its own held.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include "runtime/types.h"

// Levels are plain ints in all calls, since they also come from settings and
// from the cloud. A line is printed when its level is at most the log's.
enum LOG_LEVEL : int {
    LOG_LEVEL_ERR = 0,
    LOG_LEVEL_WARN = 1,
    LOG_LEVEL_NOTICE = 2,
    LOG_LEVEL_INFO = 3,
    LOG_LEVEL_DEBUG = 4,
    LOG_LEVEL_TRACE = 5,
};

constexpr int OPRT_LOG_FILTERED = -1025;  // above the level
constexpr int OPRT_LOG_EMPTY = -1026;     // formatted to nothing

#define PR_AT_LEVEL(level, ...)                                                                 \
    do {                                                                                        \
        if (tal_log_wanted(level)) (void)tal_log_print(level, __FILE__, __LINE__, __VA_ARGS__); \
    } while (0)
#define PR_ERR(...) PR_AT_LEVEL(LOG_LEVEL_ERR, __VA_ARGS__)
#define PR_WARN(...) PR_AT_LEVEL(LOG_LEVEL_WARN, __VA_ARGS__)
#define PR_NOTICE(...) PR_AT_LEVEL(LOG_LEVEL_NOTICE, __VA_ARGS__)
#define PR_INFO(...) PR_AT_LEVEL(LOG_LEVEL_INFO, __VA_ARGS__)
#define PR_DEBUG(...) PR_AT_LEVEL(LOG_LEVEL_DEBUG, __VA_ARGS__)
#define PR_TRACE(...) PR_AT_LEVEL(LOG_LEVEL_TRACE, __VA_ARGS__)

// The finished text; a NUL follows it.
using LOG_OUTPUT_CB = std::function<void(std::string_view text)>;

// Creates the manager with its first output, "def_output". A later call only
// sets the level. `buffer_size` bytes, at least 64, hold the longest line.
int tal_log_create_manage_and_init(int level, size_t buffer_size, LOG_OUTPUT_CB output);

// A second output of one name replaces the first.
int tal_log_add_output_term(std::string_view name, LOG_OUTPUT_CB output);
int tal_log_del_output_term(std::string_view name);

int tal_log_set_level(int level);
int tal_log_get_level(int& level);
bool tal_log_wanted(int level);
int tal_log_set_ms_format(bool on);  // milliseconds and whole thread ids in the prefix

// `file` may be a whole path, its last part is printed.
[[gnu::format(printf, 4, 5)]] int tal_log_print(int level, const char* file, int line,
                                                const char* fmt, ...);
[[gnu::format(printf, 4, 0)]] int tal_log_vprint(int level, const char* file, int line,
                                                 const char* fmt, va_list args);
[[gnu::format(printf, 3, 4)]] int log_print_error(const char* file, int line, const char* fmt, ...);
[[gnu::format(printf, 3, 4)]] int log_print_warn(const char* file, int line, const char* fmt, ...);
[[gnu::format(printf, 3, 4)]] int log_print_notice(const char* file, int line, const char* fmt,
                                                   ...);
[[gnu::format(printf, 3, 4)]] int log_print_info(const char* file, int line, const char* fmt, ...);
[[gnu::format(printf, 3, 4)]] int log_print_debug(const char* file, int line, const char* fmt, ...);
[[gnu::format(printf, 3, 4)]] int log_print_trace(const char* file, int line, const char* fmt, ...);

// No prefix, no line end, no level.
[[gnu::format(printf, 1, 2)]] int tal_log_print_raw(const char* fmt, ...);
// A title line, then the bytes in rows of `width`, at least 64.
void tal_log_hex_dump(int level, const char* file, int line, const char* title, uint8_t width,
                      std::span<const uint8_t> data);

// The console: standard output, flushed.
void tkl_log_output(std::string_view text);

// While one exists, its thread logs nothing. For whoever sends log lines away:
// the lines that the sending causes would be sent as well, without end.
class LogSilence final {
public:
    LogSilence();
    ~LogSilence();
    LogSilence(const LogSilence&) = delete;
    LogSilence& operator=(const LogSilence&) = delete;

private:
    const bool before_;
};
