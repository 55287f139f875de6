// A remote's keys on their way to its blaster: a database "vir_" and its id, with the
// records "lang", "header", "name", "key_num" and one for each key.
//
// Call from any thread. Results are the record store's; -2 for an id that can't name a
// database, and for an empty argument.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

int ir_storage_exist(std::string_view vir_id);                 // -2: it is not on disk
int ir_storage_open(std::string_view vir_id, uint32_t kib);    // -1, and it goes: it is empty
int ir_storage_create(std::string_view vir_id, uint32_t kib);  // anew
int ir_storage_destroy(std::string_view vir_id);               // 0 also without one

int ir_storage_key_exist(std::string_view vir_id, std::string_view key);  // or -2
int ir_storage_read(std::string_view vir_id, std::string_view key, std::string& value);
int ir_storage_write(std::string_view vir_id, std::string_view key, std::string_view value);
int ir_storage_delete(std::string_view vir_id, std::string_view key);
// In the order of their writing, until a result is not 0.
using IR_STORAGE_VISIT_CB = std::function<int(const std::string& key, const std::string& value)>;
int ir_storage_read_all(std::string_view vir_id, const IR_STORAGE_VISIT_CB& visit);

// Whether a key can have its record under this name.
bool ir_storage_takes_key(std::string_view name);
// {"vir_id":"...","key_num":2,"lang":"...","header":"...","name":"...","key1":{...},"key2":{...}}
int ir_storage_code_file(std::string_view vir_id, std::string& text);
