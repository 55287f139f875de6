// The panel's language: "zh" until another is set.
//
// A reset of the types 0 to 3 deletes the stored one; that in memory stays until the restart.
// Call from any thread.
#pragma once

#include <string>
#include <string_view>

constexpr char TY_EVENT_CC_LANG_CHANGE[] = "cc_lang_change";  // a std::string: the new one

int gw_cc_lang_init();
// Stores it, then publishes in the caller's thread. The code of the first that failed.
int gw_cc_lang_set(std::string_view lang);
int gw_cc_lang_get(std::string& lang);  // always 0
