// The log of the port's own services, apart from the core's: to the console, the
// system's log, a file and a callback.
//
// The first line opens it, for errors on the console. Call from any thread; the
// outputs run with no lock held.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

// Any bit of a mask selects that output.
constexpr uint32_t TKL_LOG_CONSOLE = 0x0000F;
constexpr uint32_t TKL_LOG_SYSLOG = 0x000F0;
constexpr uint32_t TKL_LOG_FILE = 0x00F00;
constexpr uint32_t TKL_LOG_CALLBACK = 0xF0000;

enum TKL_LOG_LEVEL_E {
    TKL_LOG_ERROR = 1,
    TKL_LOG_WARNING = 2,
    TKL_LOG_INFO = 3,
    TKL_LOG_DEBUG = 4,
};

using TKL_LOG_CB = std::function<void(int level, std::string_view text)>;

// Changes nothing while it is open. -1: the file is missing or can't be opened.
int tkl_log_backend_open(uint32_t outputs, int level, const std::string& file = "");
int tkl_log_backend_set_cb(TKL_LOG_CB tell);
[[gnu::format(printf, 3, 4)]] int tkl_log_backend_write(int level, const std::string& module,
                                                        const char* format, ...);
int tkl_log_backend_close();  // also forgets the callback

// A board may define these, to set the level and the one module that is shown
// ("xxx": all). Asked at the opening; -1: nothing is set.
int tkl_log_backend_level_hook(int& level);
int tkl_log_backend_module_hook(std::string& module);

#define TKL_FAIL(module, format, ...)                                              \
    (void)tkl_log_backend_write(TKL_LOG_ERROR, module, "%d,%s: " format, __LINE__, \
                                __func__ __VA_OPT__(, ) __VA_ARGS__)
