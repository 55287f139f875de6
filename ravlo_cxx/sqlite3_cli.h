// One-row SQLite tables that hold a JSON value in each column.
//
// A table has the column `uuid`, a TEXT column for each item, and exactly one
// row. Names may hold any characters; SQLite ignores their letter case. SQL
// errors are printed and told by the result.
// No lock: the caller lets one thread at a time use a record.
#pragma once

#include <initializer_list>
#include <memory>
#include <span>
#include <string>

#include "runtime/json_ptr.h"

struct sqlite3;

struct SQLITE3_CLOSE {
    void operator()(sqlite3* db) const;
};

struct sqlite3_cli_t {
    std::unique_ptr<sqlite3, SQLITE3_CLOSE> db;
    bool is_new;  // there was no file before
    std::string _db_file;
};

struct sqlite3_cli_item_t {
    std::string name;
    const cJSON* dft;  // the column's default, or null
};

// A file that can't be opened ends the process.
std::unique_ptr<sqlite3_cli_t> sqlite3_cli_init(const std::string& path);

// Starts again with an empty file.
int sqlite3_cli_reinit(sqlite3_cli_t& cli);

// Runs one statement that gives no rows, with the values in place of its `?`.
bool sqlite3_cli_execute(sqlite3_cli_t& cli, const std::string& statement,
                         std::initializer_list<std::string> values = {});

// The table and its row, or neither.
bool sqlite3_cli_create_table(sqlite3_cli_t& cli, const std::string& table,
                              std::span<const sqlite3_cli_item_t> items);
bool sqlite3_cli_has_table(sqlite3_cli_t& cli, const std::string& table);
bool sqlite3_cli_has_column(sqlite3_cli_t& cli, const std::string& table, const std::string& item);

// Null: no such column, no row, or no JSON in it.
JSON_PTR sqlite3_cli_read(sqlite3_cli_t& cli, const std::string& table, const std::string& item);

// `add_column` makes the column first, and fails when there is one; column
// and value are then both stored, or neither. A missing row is added.
bool sqlite3_cli_write(sqlite3_cli_t& cli, const std::string& table, const std::string& item,
                       const cJSON* value, bool add_column);
