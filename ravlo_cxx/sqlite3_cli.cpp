#include "ravlo_cxx/sqlite3_cli.h"

#include <sqlite3.h>
#include <unistd.h>

#include <cstdarg>
#include <functional>

#include "ravlo_cxx/console.h"
#include "runtime/json_ptr.h"

namespace {

constexpr char UUID[] = "00000000-0000-0000-0000-000000000001";

struct STMT_FREE {
    void operator()(sqlite3_stmt* stmt) const { sqlite3_finalize(stmt); }
};
using STMT_PTR = std::unique_ptr<sqlite3_stmt, STMT_FREE>;

// SQL text with `%w` for names (between double quotes) and `%Q` for texts.
std::string sql(const char* format, ...) {
    va_list args;
    va_start(args, format);
    char* text = sqlite3_vmprintf(format, args);
    va_end(args);
    KIT_ASSERT(text);
    std::string copy(text);
    sqlite3_free(text);
    return copy;
}

STMT_PTR prepare(sqlite3_cli_t& cli, const std::string& statement) {
    sqlite3_stmt* stmt = nullptr;
    if (sqlite3_prepare_v2(cli.db.get(), statement.c_str(), -1, &stmt, nullptr) != SQLITE_OK)
        KIT_FAIL("%s: %s", sqlite3_errmsg(cli.db.get()), statement.c_str());
    return STMT_PTR(stmt);
}

// SQLITE_ROW, SQLITE_DONE, or an error that is printed.
int step(sqlite3_cli_t& cli, const STMT_PTR& stmt) {
    const int ret = sqlite3_step(stmt.get());
    if (ret != SQLITE_ROW && ret != SQLITE_DONE)
        KIT_FAIL("sqlite3_exec: %s", sqlite3_errmsg(cli.db.get()));
    return ret;
}

// Runs `work` so that all of it is stored, or nothing.
bool in_transaction(sqlite3_cli_t& cli, const std::function<bool()>& work) {
    if (!sqlite3_cli_execute(cli, "BEGIN IMMEDIATE")) return false;
    if (work() && sqlite3_cli_execute(cli, "COMMIT")) return true;
    // Some errors have rolled back already.
    if (!sqlite3_get_autocommit(cli.db.get())) sqlite3_cli_execute(cli, "ROLLBACK");
    return false;
}

std::unique_ptr<sqlite3, SQLITE3_CLOSE> open(const std::string& path) {
    sqlite3* db = nullptr;
    KIT_ASSERT(SQLITE_OK == sqlite3_open(path.c_str(), &db));
    return std::unique_ptr<sqlite3, SQLITE3_CLOSE>(db);
}

std::string insert_row(const std::string& table) {
    return sql("INSERT INTO \"%w\"(\"uuid\") VALUES(%Q);", table.c_str(), UUID);
}

bool finds_row(sqlite3_cli_t& cli, const std::string& query) {
    const STMT_PTR stmt = prepare(cli, query);
    return stmt && step(cli, stmt) == SQLITE_ROW;
}

}  // namespace

void SQLITE3_CLOSE::operator()(sqlite3* db) const {
    sqlite3_close(db);
}

std::unique_ptr<sqlite3_cli_t> sqlite3_cli_init(const std::string& path) {
    const bool is_new = access(path.c_str(), F_OK) != 0;
    return std::make_unique<sqlite3_cli_t>(sqlite3_cli_t{open(path), is_new, path});
}

int sqlite3_cli_reinit(sqlite3_cli_t& cli) {
    cli.db.reset();
    unlink(cli._db_file.c_str());
    cli.db = open(cli._db_file);
    cli.is_new = true;
    return 0;
}

bool sqlite3_cli_execute(sqlite3_cli_t& cli, const std::string& statement,
                         std::initializer_list<std::string> values) {
    const STMT_PTR stmt = prepare(cli, statement);
    if (!stmt) return false;
    int at = 0;
    for (const auto& value : values)
        sqlite3_bind_text(stmt.get(), ++at, value.data(), static_cast<int>(value.size()),
                          SQLITE_STATIC);
    if (step(cli, stmt) == SQLITE_DONE) return true;
    KIT_WARN("%s", statement.c_str());
    return false;
}

bool sqlite3_cli_create_table(sqlite3_cli_t& cli, const std::string& table,
                              std::span<const sqlite3_cli_item_t> items) {
    if (table.empty() || items.empty()) return false;
    std::string columns = "\"uuid\" TEXT NOT NULL PRIMARY KEY";
    for (const auto& item : items) {
        columns += sql(", \"%w\" TEXT", item.name.c_str());
        if (item.dft) columns += sql(" DEFAULT %Q", json_text(item.dft).c_str());
    }
    return in_transaction(cli, [&] {
        return sqlite3_cli_execute(
                   cli, sql("CREATE TABLE \"%w\" (%s);", table.c_str(), columns.c_str())) &&
               sqlite3_cli_execute(cli, insert_row(table));
    });
}

bool sqlite3_cli_has_table(sqlite3_cli_t& cli, const std::string& table) {
    return finds_row(cli, sql("SELECT 1 FROM pragma_table_info(%Q);", table.c_str()));
}

bool sqlite3_cli_has_column(sqlite3_cli_t& cli, const std::string& table, const std::string& item) {
    return finds_row(cli, sql("SELECT 1 FROM pragma_table_info(%Q) WHERE name = %Q COLLATE NOCASE;",
                              table.c_str(), item.c_str()));
}

JSON_PTR sqlite3_cli_read(sqlite3_cli_t& cli, const std::string& table, const std::string& item) {
    // With the table's name before it, a missing column is an error; alone it
    // would be taken for a text.
    const STMT_PTR stmt = prepare(
        cli, sql("SELECT \"%w\".\"%w\" FROM \"%w\";", table.c_str(), item.c_str(), table.c_str()));
    if (!stmt || step(cli, stmt) != SQLITE_ROW) return nullptr;
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(stmt.get(), 0));
    return JSON_PTR(text ? cJSON_Parse(text) : nullptr);
}

bool sqlite3_cli_write(sqlite3_cli_t& cli, const std::string& table, const std::string& item,
                       const cJSON* value, bool add_column) {
    const std::string text = json_text(value);
    if (table.empty() || item.empty() || text.empty()) return false;
    KIT_WARN("%s set to [%s]", item.c_str(), text.c_str());

    if (add_column) {
        KIT_GOOD("new column \"%s:%s\"", table.c_str(), item.c_str());
        const std::string alter = sql("ALTER TABLE \"%w\" ADD COLUMN \"%w\" TEXT DEFAULT '';",
                                      table.c_str(), item.c_str());
        return in_transaction(cli, [&] {
            return sqlite3_cli_execute(cli, alter) &&
                   sqlite3_cli_write(cli, table, item, value, false);
        });
    }

    // Without its row, which a power cut may have kept from being made, an
    // update changes nothing and still succeeds.
    const std::string update = sql("UPDATE \"%w\" SET \"%w\" = ?;", table.c_str(), item.c_str());
    if (!sqlite3_cli_execute(cli, update, {text})) return false;
    if (sqlite3_changes(cli.db.get()) > 0) return true;
    return sqlite3_cli_execute(cli, insert_row(table)) && sqlite3_cli_execute(cli, update, {text});
}
