// The lines in which the cloud and the phone tell what happens:
//
//   12:00:01.219  report   gw 1 = true, 2 = 20
#pragma once

#include <string>

#include "tools/cloud/cloud_home.h"

std::string cloud_line(const char* word, const std::string& text);  // with the time of day
std::string cloud_short_name(const CLOUD_HOME_S& home, const std::string& id);  // "gw" or the id
std::string cloud_dps_text(const cJSON* dps);  // "1 = true, 2 = 20"
