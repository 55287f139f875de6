// The measure for the stores: the same records in an SQLite table, as safe
// against a power cut as they are.
#pragma once

#include <sqlite3.h>

#include <cstdlib>
#include <string>

class SqliteRecords final {
public:
    explicit SqliteRecords(const std::string& folder) {
        if (sqlite3_open((folder + "records.sqlite").c_str(), &db_) != SQLITE_OK) abort();
        // With WAL, FULL syncs the log at each commit. NORMAL would let a power cut take the
        // latest commits.
        run("PRAGMA journal_mode=WAL");
        run("PRAGMA synchronous=FULL");
        // Fails if the table is there already, so a store needs a fresh folder. The statements
        // below can only be prepared once the table exists.
        run("CREATE TABLE kv(key TEXT PRIMARY KEY, value BLOB)");
        write_ = prepare("INSERT OR REPLACE INTO kv VALUES(?1, ?2)");
        read_ = prepare("SELECT value FROM kv WHERE key = ?1");
    }
    ~SqliteRecords() {
        // Statements first: sqlite3_close refuses while one of them is not finalized.
        sqlite3_finalize(write_);
        sqlite3_finalize(read_);
        sqlite3_close(db_);
    }
    SqliteRecords(const SqliteRecords&) = delete;
    SqliteRecords& operator=(const SqliteRecords&) = delete;

    void write(const std::string& key, const std::string& value) {
        // SQLITE_STATIC makes SQLite keep the pointers without copying. Key and value outlive the
        // step, and the next call binds anew before it steps.
        sqlite3_bind_text(write_, 1, key.data(), int(key.size()), SQLITE_STATIC);
        sqlite3_bind_blob(write_, 2, value.data(), int(value.size()), SQLITE_STATIC);
        // No transaction is open around it, so each write is a commit of its own.
        if (sqlite3_step(write_) != SQLITE_DONE) abort();
        sqlite3_reset(write_);
    }

    std::string read(const std::string& key) {
        sqlite3_bind_text(read_, 1, key.data(), int(key.size()), SQLITE_STATIC);
        if (sqlite3_step(read_) != SQLITE_ROW) abort();
        const auto* data = static_cast<const char*>(sqlite3_column_blob(read_, 0));
        // Copied before the reset, which ends the life of the column's bytes.
        const std::string value(data, size_t(sqlite3_column_bytes(read_, 0)));
        sqlite3_reset(read_);
        return value;
    }

private:
    void run(const char* sql) {
        if (sqlite3_exec(db_, sql, nullptr, nullptr, nullptr) != SQLITE_OK) abort();
    }
    sqlite3_stmt* prepare(const char* sql) {
        sqlite3_stmt* statement = nullptr;
        if (sqlite3_prepare_v2(db_, sql, -1, &statement, nullptr) != SQLITE_OK) abort();
        return statement;
    }

    sqlite3* db_ = nullptr;
    sqlite3_stmt* write_ = nullptr;
    sqlite3_stmt* read_ = nullptr;
};
