// The gateway's key-value store: small named values that survive a restart.
//
// A value is any 1 to 65,519 bytes under a key of 1 to 32 characters. A typed
// record is a table of fields stored as one JSON text. A write returns after
// the value is on disk; writing the stored value again costs no write. After a
// power cut each key has its whole old or its whole new value.
//
// Call from any thread. The calls work on the disk, and log, with the store's
// lock held.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "runtime/types.h"
#include "storage/store_file.h"

// Results of all calls below, beside OPRT_NOT_FOUND (no such key),
// OPRT_INVALID_PARM and OPRT_COM_ERROR.
constexpr int KVS_WRITE_FAILED = -7;  // the disk; the stored value is as before
constexpr int KVS_DAMAGED = -19;      // the value's bytes on disk are damaged
constexpr int KVS_NOT_INIT = -23;     // before ws_db_init
constexpr int KVS_FULL = -100;        // all slots hold values: delete keys
constexpr int WD_BAD_TEXT = -8;       // a typed record that is no JSON object
constexpr int WD_BAD_MEMBER = -9;     // ... with a member of the wrong kind
constexpr int WD_READ_FAILED = -18;   // a typed record whose key exists, unreadable

// Opens the store in the folder `path` (ends with "/") and publishes "db.init".
// `data_key` is the setting for stores whose key file was never written: the
// key that their values are encrypted with. Without it, a built-in value.
int ws_db_init(const std::string& path, const STORE_KEY* data_key = nullptr);

int wd_common_write(std::string_view key, std::string_view value);
int wd_common_read(std::string_view key, std::string& value);
int wd_common_exist(std::string_view key, bool& exists);
int wd_common_delete(std::string_view key);  // 0 also when there is none

// The values whose keys start with `prefix`, in any case: begin with index 1,
// call until OPRT_NOT_FOUND. Each success moves `index` on.
int wd_common_fuzzy_read(std::string_view prefix, int& index, std::string& value);
int wd_common_fuzzy_delete(std::string_view prefix);  // an empty one: all keys

// Gives the room of deleted values back. They leave the disk, also the store's copy.
int wd_common_rebuild();
std::string wd_common_get_path();  // the folder; empty before ws_db_init

// Many stored texts include their closing NUL. Write such a value as
// `with_nul(text)`, and cut a read one with `up_to_nul`.
std::string with_nul(std::string_view text);
void up_to_nul(std::string& text);

// The identity records go through these, so that a product with a protected
// area of its own can keep a second copy there. Here they are the calls above.
inline int wd_protected_write(std::string_view key, std::string_view value) {
    return wd_common_write(key, value);
}
inline int wd_protected_read(std::string_view key, std::string& value) {
    return wd_common_read(key, value);
}

// One field of a typed record. The type of `value` decides the JSON form:
// numbers, true/false, a text, or base64 of raw bytes; an empty text or vector
// is null.
struct TY_DB_RW_S {
    const char* name;
    std::variant<int8_t*, uint8_t*, int16_t*, uint16_t*, int32_t*, bool*, std::string*,
                 std::vector<uint8_t>*>
        value;
    uint16_t length = 0;  // text: its width, longest length plus one; raw bytes: most bytes
};

// {"a":5,"b":"x" }: members in table order, a blank before the closing brace.
// OPRT_COM_ERROR for a text or raw field longer than its length.
int wd_utils_serialize(std::span<const TY_DB_RW_S> fields, std::string& text);

// Members are found by name in any case. A missing one empties its field. On
// failure the fields before the bad one are filled already. OPRT_COM_ERROR for
// a number out of the field's range or a text longer than its length.
int wd_utils_deserialize(const std::string& text, std::span<const TY_DB_RW_S> fields);

int wd_fields_write(std::string_view key, std::span<const TY_DB_RW_S> fields);
int wd_fields_read(std::string_view key, std::span<const TY_DB_RW_S> fields);

// The names by which some modules know the same calls.
int kvs_init(const std::string& path, const STORE_KEY& data_key);  // publishes nothing
inline int kvs_write(std::string_view key, std::string_view value) {
    return wd_common_write(key, value);
}
inline int kvs_read(std::string_view key, std::string& value) {
    return wd_common_read(key, value);
}
inline int kvs_delete(std::string_view key) {
    return wd_common_delete(key);
}
inline int kvs_fuzzy_read(std::string_view prefix, int& index, std::string& value) {
    return wd_common_fuzzy_read(prefix, index, value);
}
inline int kvs_fuzzy_delete(std::string_view prefix) {
    return wd_common_fuzzy_delete(prefix);
}
inline int kvs_rebuild() {
    return wd_common_rebuild();
}
inline std::string kvs_get_path() {
    return wd_common_get_path();
}
