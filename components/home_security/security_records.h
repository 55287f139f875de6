// What home security keeps in the key-value store:
//
//   "home_secu"    {"secu_mode":"1","en_def_time":60,"secu_sid_str":"c17000000000001" }
//   "ignore_list"  ["a001000000000001"], with its NUL; absent when nobody is ignored
//   "secu_arming"  {"arm_delay":30 } during the time to leave, else absent
//
// Whoever calls holds the lock of the state.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct SECURITY_RECORD_S {
    std::string mode;  // empty after a reset
    int32_t default_delay_s = 0;
    std::string sid;
    int32_t arm_delay_s = 0;  // not 0: the time to leave runs
};

// These two leave out the time to leave.
int wd_gw_home_security_if_read(SECURITY_RECORD_S& record);  // -6: never written
int wd_gw_home_security_if_write(SECURITY_RECORD_S record);
int32_t security_arm_delay_read();

std::vector<std::string> security_ignored_read();

// With `ignored` the list is replaced too, in an order in which a power cut leaves
// the old mode or the new one, and no device ignored for another mode.
int security_records_write(const SECURITY_RECORD_S& record,
                           const std::optional<std::vector<std::string>>& ignored);

int security_key_delete(const char* key);  // logs a failure
