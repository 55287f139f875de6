#include "ravlo_cxx/xlog.h"

#include <cstdarg>
#include <cstdio>
#include <ctime>

#include "ravlo_cxx/console.h"
#include "ravlo_cxx/sqlite3_cli.h"

namespace {

constexpr size_t C_MESSAGE_SIZE = 4095;  // with the final NUL

tm local_time() {
    const time_t now = time(nullptr);
    tm at{};
    localtime_r(&now, &at);
    return at;
}

std::string table_name() {
    const tm at = local_time();
    char name[32];
    strftime(name, sizeof(name), "%Y%m%d_%H%M%S", &at);
    return name;
}

}  // namespace

namespace ravlo {

Xlog* Xlog::inst = nullptr;

Xlog::Xlog(LEVEL_E level, const std::string& database_path)
    : level2color{{0, "\33[35;1m"}, {1, "\33[31;1m"}, {2, "\33[33;1m"},
                  {3, ""},          {4, "\33[90;1m"}, {5, "\33[90m"}},
      curLevel(level) {
    if (!database_path.empty()) open_table(database_path);
}

void Xlog::setup(LEVEL_E level, const std::string& database_path) {
    KIT_ASSERT(!inst);
    inst = new Xlog(level, database_path);
    KIT_ASSERT(inst->level2color.count(inst->curLevel) == 1);
}

void Xlog::setSeparator(const std::string& text) {
    KIT_ASSERT(inst);
    const std::lock_guard lock(inst->mtx_);
    inst->separator_ = text;
}

std::string Xlog::separator() {
    const std::lock_guard lock(inst->mtx_);
    return inst->separator_;
}

bool Xlog::enabled(LEVEL_E level) {
    KIT_ASSERT(inst);
    return level <= inst->curLevel;
}

std::string Xlog::timestamp() {
    const tm at = local_time();
    char text[64];
    snprintf(text, sizeof(text), "%d/%d/%d %d:%d:%d", at.tm_year + 1900, at.tm_mon + 1, at.tm_mday,
             at.tm_hour, at.tm_min, at.tm_sec);
    return text;
}

void Xlog::emit(LEVEL_E level, const std::string& module, const std::string& message) {
    const char* colour = inst->level2color.at(level);
    FILE* stream = level <= 1 ? stderr : stdout;

    const std::lock_guard lock(inst->mtx_);
    const std::string stamp = timestamp();
    const std::string line = std::to_string(++inst->sequence_) + "> " + stamp + " [" + module +
                             "] " + colour + message + "\33[0m";
    fwrite(line.data(), 1, line.size(), stream);
    fflush(stream);
    if (inst->sql3_cli) inst->store(stamp, level, module, message);
}

// Without its table the logger goes on with the console alone.
void Xlog::open_table(const std::string& database_path) {
    sql3_cli = sqlite3_cli_init(database_path);
    table_ = table_name();
    const std::string create = "CREATE TABLE \"" + table_ +
                               "\" ("
                               "\"timestamp\"\tTEXT NOT NULL,"
                               "\"sequece\"\tINTEGER NOT NULL DEFAULT 0 UNIQUE,"
                               "\"module\"\tTEXT NOT NULL,"
                               "\"level\"\tINTEGER NOT NULL,"
                               "\"message\"\tTEXT NOT NULL,"
                               "PRIMARY KEY(\"sequece\" AUTOINCREMENT))";
    if (!sqlite3_cli_execute(*sql3_cli, create)) sql3_cli.reset();
}

void Xlog::store(const std::string& stamp, LEVEL_E level, const std::string& module,
                 const std::string& message) {
    const std::string insert =
        "INSERT INTO \"" + table_ +
        "\"(\"timestamp\",\"sequece\",\"module\",\"level\",\"message\") VALUES (?,?,?,?,?);";
    sqlite3_cli_execute(*sql3_cli, insert,
                        {stamp, std::to_string(sequence_), module, std::to_string(level), message});
}

}  // namespace ravlo

void xlog_setup(int level, const char* database_path) {
    ravlo::Xlog::setup(level, database_path ? database_path : "");
}

void xlog_setSeparator(const char* text) {
    ravlo::Xlog::setSeparator(text ? text : "");
}

void xlog_printf(int level, const char* format, ...) {
    char message[C_MESSAGE_SIZE] = "";
    va_list args;
    va_start(args, format);
    vsnprintf(message, sizeof(message), format, args);
    va_end(args);
    ravlo::Xlog::print(level, "-", message);
}
