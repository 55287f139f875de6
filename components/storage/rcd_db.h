// The record store: named databases of keys and values, one file for each.
//
// Call from any thread. A write is on disk one second later at the latest; a
// power cut before that brings back the old value, never half a one. Who ends
// the process, reboots or copies the directory calls rcd_db_save_all first.
//
// A value is any bytes, read back as written. Most owners store a text with
// its NUL (`with_nul` of rori_ws_db.h), because the files travel to programs that
// read them as C strings.
//
// A database's lock is held over its file work and its logs, so an output of
// the log must not use the record store.
//
// Names have 1 to 63 characters and no '/', keys 1 to 31. Every function
// returns 0 or a negative code: -1 for a database that is not open, -2 for an
// argument out of its limits. Outputs are written on success only.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/types.h"

constexpr int OPRT_RCD_NOT_INITED = -25;
constexpr int OPRT_RCD_OPEN_FAILED = -27;
constexpr int OPRT_RCD_WRITE_FAILED = -29;      // nothing has changed
constexpr int OPRT_RCD_END = -10100;            // behind the last record
constexpr int OPRT_RCD_FULL = -10105;           // the data area cannot take the value
constexpr int OPRT_RCD_NO_RECORD = -10107;      // none at the cursor
constexpr int OPRT_RCD_DAMAGED = -10108;        // checksum of a value or of a file
constexpr int OPRT_RCD_CUT = -10109;            // file shorter than its table
constexpr int OPRT_RCD_CREATE_FAILED = -10113;  // a damaged file cannot be replaced
constexpr int OPRT_RCD_BAD_WHENCE = -10114;
constexpr int OPRT_RCD_NO_CURSOR = -10115;
constexpr int OPRT_RCD_BEGIN = -10116;  // before the first record
constexpr int OPRT_RCD_OUT_OF_RANGE = -10117;

struct RCD_DB_EXT_S {
    bool need_backup = true;
    bool enable_encrypt = false;
};

// The databases lie in `path`/rcdDb/, which is created. 0 when done before.
int rcd_db_init(std::string_view path);

// Opens a database or creates it. `rawdata_max` limits the bytes of all its
// values; an existing database takes the new limit unless it holds more. A
// damaged file is repaired from its backup, value by value. 0 when open
// already, whatever `ext` says.
int rcd_db_create(std::string_view name, uint32_t rawdata_max);
int rcd_db_create_ext(std::string_view name, uint32_t rawdata_max, const RCD_DB_EXT_S& ext);

// Closes an open database and deletes its files for good.
int rcd_db_drop(std::string_view name);

int rcd_db_names_get(std::vector<std::string>& names);     // of all on disk, open or not
int rcd_db_is_exist(std::string_view name, bool& exists);  // on disk, open or not
int rcd_db_rawdata_max_get(std::string_view name, uint32_t& rawdata_max);  // -6: not open

// Writes all changes to disk now.
int rcd_db_save_all();

// By key. Reading and deleting: -6 without such a key. Writing an equal value
// costs no write.
int rcd_entry_kv_is_exist(std::string_view name, std::string_view key, bool& exists);
int rcd_entry_kv_read(std::string_view name, std::string_view key, std::string& value);
int rcd_entry_kv_write(std::string_view name, std::string_view key, std::string_view value);
int rcd_entry_kv_delete(std::string_view name, std::string_view key);

int rcd_entry_num_get(std::string_view name, uint32_t& num);

// All keys, oldest value first. To walk a database take them and read each by
// its key.
int rcd_entry_keys_get(std::string_view name, std::vector<std::string>& keys);

// The cursor: one for each database, shared by all threads and moved by writes
// and deletes, so it serves only who has the database to himself. A walk ends
// with OPRT_RCD_END.
enum RCD_WHENCE_E {
    RCD_SET = 0,  // from the first record
    RCD_CUR = 1,  // from the cursor
    RCD_END = 2,  // from the last record
};
int rcd_entry_lseek(std::string_view name, int offset, RCD_WHENCE_E whence);
int rcd_entry_read(std::string_view name, std::string& value);
int rcd_entry_read_next(std::string_view name, std::string& value);
int rcd_entry_read_with_key(std::string_view name, std::string& key, std::string& value);
int rcd_entry_read_next_with_key(std::string_view name, std::string& key, std::string& value);

// A temporary copy makes an update of several records whole:
//   if (rcd_file_backup_check(db) == 0) rcd_file_recovery(db);  // was cut short
//   else rcd_file_backup(db);
//   ... the writes ...
//   rcd_file_backup_remove(db);
int rcd_file_backup(std::string_view name);
int rcd_file_recovery(std::string_view name);
int rcd_file_backup_remove(std::string_view name);  // once all writes are on disk
int rcd_file_backup_check(std::string_view name);   // 0: there is a whole copy, else -1
