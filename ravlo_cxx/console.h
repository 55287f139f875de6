// Console lines of the application kit, and the ways to end a program.
//
// A line tells when, where and what, the message in the colour of its kind:
//   [2026/5/3 07:04:09] dataSync.cpp:120 write #       message
// Call from any thread. A line waits for standard output only, never for
// another stream that some thread may be reading.
#pragma once

#include <iostream>
#include <string>

#define KIT_FAIL(...) KIT_CONSOLE("\33[31;1m", __VA_ARGS__)  // red: a failure
#define KIT_WARN(...) KIT_CONSOLE("\33[33;1m", __VA_ARGS__)  // yellow: a warning, an action
#define KIT_GOOD(...) KIT_CONSOLE("\33[34;1m", __VA_ARGS__)  // blue: progress, success
#define KIT_LINE(...) KIT_CONSOLE("", __VA_ARGS__)
#define KIT_CONSOLE(colour, ...) \
    ravlo::console_line(colour, __FILE__, __LINE__, __func__, __VA_ARGS__)

// Always evaluated, in release builds too: the expression may do the work.
#define KIT_ASSERT(expression) \
    ((expression) ? void() : ravlo::assert_failed(#expression, __FILE__, __LINE__, __func__))

// Prints an expression with its value to standard error, to look into a run.
#define KIT_SHOW(expression)                                                                  \
    (std::cerr << "[" << __FILE__ << ":" << __LINE__ << " (" << __func__ << ")] " #expression \
               << " = " << (expression) << std::endl)

namespace ravlo {

[[gnu::format(printf, 5, 6)]] void console_line(const char* colour, const char* file, int line,
                                                const char* function, const char* format, ...);

[[noreturn]] void assert_failed(const char* expression, const char* file, int line,
                                const char* function);

// Ends the process with `code`; the first form prints the reason before.
// Static objects are destroyed while other threads still run, so what the
// whole process uses must never be destroyed.
[[noreturn]] void exit(const std::string& reason, int code);
[[noreturn]] void exit(int code);

}  // namespace ravlo
