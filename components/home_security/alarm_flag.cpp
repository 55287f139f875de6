// The flag that earlier versions kept in the gateway's identity record.
#include <cstdlib>
#include <string>

#include "home_security/home_security.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "storage/rori_ws_db.h"

namespace {

constexpr char FLAG_KEY[] = "gw_alarm_flag";
constexpr size_t FLAG_BYTES = 16;  // decimal digits, filled up with NULs
constexpr char IDENTITY_KEY[] = "gw_bi";

}  // namespace

// May be called again and again: once the new key can be read, the old record isn't looked at.
int home_security_alarm_flag_migrate() {
    std::string text;
    if (wd_common_read(FLAG_KEY, text) == 0) {
        PR_DEBUG("alarm flag is in new key");
        return 0;
    }
    if (const int ret = wd_common_read(IDENTITY_KEY, text); ret != 0) {
        PR_WARN("wd_common_read fails %s %d", IDENTITY_KEY, ret);
        // Only a missing record keeps its own code; other read errors become WD_READ_FAILED.
        return ret == OPRT_NOT_FOUND ? ret : WD_READ_FAILED;
    }
    const JSON_PTR identity(cJSON_Parse(text.c_str()));
    if (!identity) {
        PR_ERR("json parse fails %s", IDENTITY_KEY);  // its text holds keys
        return OPRT_BAD_JSON;
    }
    const cJSON* flag = cJSON_GetObjectItem(identity.get(), "alarm_flag");
    // A record without the flag is no error, but nothing is written, so the next call looks again.
    if (!cJSON_IsNumber(flag)) return 0;

    PR_DEBUG("find alarm flag in old db:%d", flag->valueint);
    std::string digits = std::to_string(flag->valueint);
    // A flag of 1 becomes the digit and 15 NULs. The longest int takes 11 characters, so at least
    // 5 NULs end the text.
    digits.resize(FLAG_BYTES);
    const int ret = wd_common_write(FLAG_KEY, digits);
    if (ret != 0) PR_ERR("wd_common_write fails %s %d", FLAG_KEY, ret);
    return ret;
}

int home_security_get_alarm_flag() {
    (void)home_security_alarm_flag_migrate();  // logged there; without the key it is 0
    std::string digits;
    if (const int ret = wd_common_read(FLAG_KEY, digits); ret != 0) {
        PR_DEBUG("wd_common_read fails %s %d", FLAG_KEY, ret);
        return 0;
    }
    // Parsing ends at the first NUL; a number other than 0 gives 1, and text without digits gives
    // 0.
    return std::strtol(digits.c_str(), nullptr, 10) != 0;
}
