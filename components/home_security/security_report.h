// What home security tells the cloud, as protocol 702:
//
//   {"devId":"gw1","type":"STATE_QUERY","state":"1","enableCountdown":0,"alarmCountdown":0,
//   "tid":"t2"}
//
// The blanks after some commas are part of the form. An empty tid is left out.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "home_security/security_state.h"

// --- the texts; pure

SECURITY_REPORT_S report_ack(std::string_view tid, bool is_init);
SECURITY_REPORT_S report_mode(const SECURITY_S& st, SECURITY_TIME_S now, std::string_view tid);
SECURITY_REPORT_S report_query(const SECURITY_S& st, SECURITY_TIME_S now, std::string_view tid);
SECURITY_REPORT_S report_enable_countdown(const SECURITY_S& st, SECURITY_TIME_S now);
SECURITY_REPORT_S report_alarm_countdown(const SECURITY_S& st, SECURITY_TIME_S now);
SECURITY_REPORT_S report_alarm_state(const SECURITY_S& st, std::string_view uid,
                                     std::string_view tid);
SECURITY_REPORT_S report_cause(const SECURITY_S& st, SECURITY_FROM_E from);
SECURITY_REPORT_S report_devices(const char* type, std::span<const std::string> dev_ids,
                                 std::string_view tid);

// Doesn't wait. What the cloud misses is not repeated.
int security_report_send(const SECURITY_REPORT_S& report);
