// The logger of the application classes.
//
// A message is any number of printable values, written to the console as one
// line with its number, the time and the module:
//   12> 2026/5/3 7:4:9 [dc] unsupported topic: x/y
// Levels run from 0 (fatal) to 5 (trace); 0 and 1 go to standard error. With a
// database path, each run also keeps its messages in a table of its own.
// Call `setup` once, before any thread logs; then log from any thread.
#pragma once

#ifdef __cplusplus

#include <map>
#include <memory>
#include <mutex>
#include <sstream>
#include <string>
#include <utility>

struct sqlite3_cli_t;

using LEVEL_E = int;

namespace ravlo {

class Xlog final {
public:
    static Xlog* inst;  // never destroyed

    // Messages above `level` are left out. An empty path: no database.
    static void setup(LEVEL_E level, const std::string& database_path);

    // Written between the values of a message; empty at first.
    static void setSeparator(const std::string& text);

    template <typename T, typename... Types>
    static void print(LEVEL_E level, const std::string& module, const T& value,
                      const Types&... values) {
        if (!enabled(level)) return;
        const std::string between = separator();
        std::ostringstream message;
        message << value;
        ((message << between << values), ...);
        message << "\n";
        emit(level, module, message.str());
    }

    static std::string timestamp();  // local time without leading zeros: 2026/5/3 7:4:9

private:
    Xlog(LEVEL_E level, const std::string& database_path);
    static bool enabled(LEVEL_E level);
    static std::string separator();
    static void emit(LEVEL_E level, const std::string& module, const std::string& message);
    void open_table(const std::string& database_path);
    void store(const std::string& stamp, LEVEL_E level, const std::string& module,
               const std::string& message);

    const std::map<LEVEL_E, const char*> level2color;
    const LEVEL_E curLevel;

    // Guards what follows, and keeps lines whole and in order: a message is
    // written and stored with it held.
    std::mutex mtx_;
    std::string separator_;
    int32_t sequence_ = 0;
    std::string table_;
    std::unique_ptr<sqlite3_cli_t> sql3_cli;
};

// Base of the application classes: their messages carry their tag.
class XlogIf {
public:
    explicit XlogIf(std::string tag) : tag_(std::move(tag)) {}
    virtual std::string getTag() const { return tag_; }
    virtual ~XlogIf() = default;

    template <typename... Types>
    void fatal(const Types&... values) const {
        Xlog::print(0, getTag(), values...);
    }
    template <typename... Types>
    void error(const Types&... values) const {
        Xlog::print(1, getTag(), values...);
    }
    template <typename... Types>
    void warn(const Types&... values) const {
        Xlog::print(2, getTag(), values...);
    }
    template <typename... Types>
    void info(const Types&... values) const {
        Xlog::print(3, getTag(), values...);
    }
    template <typename... Types>
    void debug(const Types&... values) const {
        Xlog::print(4, getTag(), values...);
    }
    template <typename... Types>
    void trace(const Types&... values) const {
        Xlog::print(5, getTag(), values...);
    }

private:
    std::string tag_;
};

}  // namespace ravlo

extern "C" {
#endif

// The same for C code. A message has at most 4,094 characters.
void xlog_setup(int level, const char* database_path);
void xlog_setSeparator(const char* text);
__attribute__((format(printf, 2, 3))) void xlog_printf(int level, const char* format, ...);

#ifdef __cplusplus
}
#endif
