#include "panel_port/tkl_log_backend.h"

#include <syslog.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <mutex>
#include <utility>

#include "runtime/types.h"

namespace {

constexpr size_t MODULE_MAX = 32;
constexpr char ALL_MODULES[] = "xxx";

struct LEVEL_S {
    const char* name;
    int priority;
};
constexpr LEVEL_S LEVELS[] = {
    {"ERROR", LOG_ERR}, {"WARNING", LOG_WARNING}, {"INFO", LOG_INFO}, {"DEBUG", LOG_DEBUG}};

const LEVEL_S* find_level(int level) {
    return level >= TKL_LOG_ERROR && level <= TKL_LOG_DEBUG ? &LEVELS[level - 1] : nullptr;
}

struct SETTINGS_S {
    uint32_t outputs;
    int level;
    std::string module;
    std::shared_ptr<FILE> file;
};

struct STATE_S {
    std::mutex syslog_mtx;                       // the system's log has one identity at a time
    std::mutex mtx;                              // guards everything below
    std::shared_ptr<const SETTINGS_S> settings;  // null: closed
    TKL_LOG_CB tell;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

template <class T>
T copy_of(T STATE_S::*member) {
    const std::lock_guard lock(state().mtx);
    return state().*member;
}

void to_syslog(int level, const std::string& module, const char* text) {
    const LEVEL_S* known = find_level(level);
    if (!known) return;
    const std::lock_guard lock(state().syslog_mtx);
    openlog(module.c_str(), LOG_CONS | LOG_PID, LOG_USER);
    syslog(known->priority, "%s", text);
    closelog();
}

void to_file(FILE* file, int level, const std::string& module, const char* text) {
    const time_t now = time(nullptr);
    tm utc = {};
    char when[32] = "";
    strftime(when, sizeof when, "%F %T", gmtime_r(&now, &utc));
    const LEVEL_S* known = find_level(level);
    std::fprintf(file, "%s %s %s: %s\n", when, module.c_str(), known ? known->name : "DEBUG", text);
    std::fflush(file);
}

void put_out(const SETTINGS_S& settings, int level, const std::string& module, const char* text) {
    if (settings.outputs & TKL_LOG_CONSOLE)
        std::fputs(text, level >= TKL_LOG_ERROR && level <= TKL_LOG_INFO ? stderr : stdout);
    if (settings.outputs & TKL_LOG_SYSLOG) to_syslog(level, module, text);
    if (settings.outputs & TKL_LOG_FILE) to_file(settings.file.get(), level, module, text);
    if (!(settings.outputs & TKL_LOG_CALLBACK)) return;
    if (const TKL_LOG_CB tell = copy_of(&STATE_S::tell)) tell(level, text);
}

}  // namespace

[[gnu::weak]] int tkl_log_backend_level_hook(int& /*level*/) {
    return OPRT_COM_ERROR;
}

[[gnu::weak]] int tkl_log_backend_module_hook(std::string& /*module*/) {
    return OPRT_COM_ERROR;
}

int tkl_log_backend_open(uint32_t outputs, int level, const std::string& file) {
    if (copy_of(&STATE_S::settings)) return OPRT_OK;
    SETTINGS_S settings = {outputs, level};
    if (int set = 0; tkl_log_backend_level_hook(set) == OPRT_OK) settings.level = set;
    if (std::string set; tkl_log_backend_module_hook(set) == OPRT_OK && set != ALL_MODULES)
        settings.module = set.substr(0, MODULE_MAX);

    if (!file.empty()) {
        FILE* opened = std::fopen(file.c_str(), "a+e");
        if (!opened) {
            std::fprintf(stderr, "%s open fail\n", file.c_str());
            return OPRT_COM_ERROR;
        }
        settings.file.reset(opened, [](FILE* last) { std::fclose(last); });
    } else if (outputs & TKL_LOG_FILE) {
        std::fputs("log file is invalid\n", stderr);
        return OPRT_COM_ERROR;
    }

    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (!st.settings) st.settings = std::make_shared<SETTINGS_S>(settings);
    return OPRT_OK;
}

int tkl_log_backend_set_cb(TKL_LOG_CB tell) {
    const std::lock_guard lock(state().mtx);
    state().tell = std::move(tell);
    return OPRT_OK;
}

int tkl_log_backend_write(int level, const std::string& module, const char* format, ...) {
    (void)tkl_log_backend_open(TKL_LOG_CONSOLE, TKL_LOG_ERROR);  // only a file can fail
    const auto settings = copy_of(&STATE_S::settings);
    if (!settings || level > settings->level) return OPRT_OK;
    if (!settings->module.empty() && settings->module != module) return OPRT_OK;

    char* text = nullptr;
    va_list args;
    va_start(args, format);
    const int length = vasprintf(&text, format, args);
    va_end(args);
    if (length < 0) {
        std::fputs("malloc fail\n", stderr);
        return OPRT_COM_ERROR;
    }
    const std::unique_ptr<char, decltype(&std::free)> owner(text, std::free);
    put_out(*settings, level, module, text);
    return OPRT_OK;
}

int tkl_log_backend_close() {
    STATE_S& st = state();
    std::shared_ptr<const SETTINGS_S> last;  // its file is closed after the lock
    const std::lock_guard lock(st.mtx);
    last.swap(st.settings);
    st.tell = nullptr;
    return OPRT_OK;
}
