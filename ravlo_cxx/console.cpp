#include "ravlo_cxx/console.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

namespace {

constexpr size_t PREFIX_WIDTH = 64;

std::string formatted(const char* format, va_list args) {
    va_list again;
    va_copy(again, args);
    const int length = vsnprintf(nullptr, 0, format, again);
    va_end(again);
    if (length < 0) return format;

    std::string text(length, '\0');
    vsnprintf(text.data(), text.size() + 1, format, args);
    return text;
}

std::string format_text(const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = formatted(format, args);
    va_end(args);
    return text;
}

std::string prefix(const char* file, int line, const char* function) {
    const char* slash = strrchr(file, '/');
    const time_t now = time(nullptr);
    tm at{};
    localtime_r(&now, &at);
    std::string text = format_text("[%d/%d/%d %02d:%02d:%02d] %s:%d %s #", at.tm_year + 1900,
                                   at.tm_mon + 1, at.tm_mday, at.tm_hour, at.tm_min, at.tm_sec,
                                   slash ? slash + 1 : file, line, function);
    if (text.size() < PREFIX_WIDTH) text.resize(PREFIX_WIDTH, ' ');
    return text;
}

}  // namespace

namespace ravlo {

void console_line(const char* colour, const char* file, int line, const char* function,
                  const char* format, ...) {
    va_list args;
    va_start(args, format);
    const std::string message = formatted(format, args);
    va_end(args);

    // One write, so that lines of different threads do not mix.
    const std::string text = prefix(file, line, function) + colour + message + "\33[0m\n";
    fwrite(text.data(), 1, text.size(), stdout);
    fflush(stdout);
}

void assert_failed(const char* expression, const char* file, int line, const char* function) {
    console_line("\33[31;1m", file, line, function, "Assertion `%s' failed.", expression);
    abort();
}

void exit(const std::string& reason, int code) {
    KIT_FAIL("exit code %d: %s", code, reason.c_str());
    ::exit(code);
}

void exit(int code) {
    ::exit(code);
}

}  // namespace ravlo
