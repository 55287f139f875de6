// Product ids of other makers' devices, which bring none of their own.
//
// The table "PID_TABLE_V2" maps a `pid_key`, maker and model joined by '_', to the
// id under which the cloud binds the device. Call from any thread. Results: 0, -1,
// or those of the record store.
#pragma once

#include <string>
#include <string_view>

// Also takes over "PID_TABLE" of earlier installations.
int dp_eng_pid_table_init(int count);

// Asks the cloud when the table has none, and keeps the answer.
int dp_eng_pid_table_get(std::string_view manu_name, std::string_view model, std::string& pid);
int dp_eng_pid_table_set(std::string_view pid_key, std::string_view pid);
int dp_eng_pid_table_remove(std::string_view pid_key);  // 0 also when there is none
int dp_eng_pid_table_reopen();                          // empties it

// A key of any length as one that the record store takes.
constexpr size_t RCD_KEY_LEN = 31;
std::string __change_pidKey_to_rcdKey(std::string_view pid_key);
