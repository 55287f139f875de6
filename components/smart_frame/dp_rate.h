// Rate rules: how often a DP may be reported.
//
// Each DP has a short and a long rule, and one more counts the reports of all
// DPs of all devices. The cloud sets them for the gateway's own DPs; sub-devices
// keep the default, 200 reports a minute. Call from any thread.
#pragma once

#include <cjson/cJSON.h>

#include <cstdint>
#include <string>

#include "smart_frame/dp_model.h"

// The rules as the cloud sends them; a period of 0 is no rule.
struct DP_RATE_CFG_S {
    uint32_t btime = 0;  // the short rule: period in seconds and limit
    uint32_t blimit = 0;
    uint32_t time = 0;  // the long rule
    uint32_t limit = 0;
};

// Replaces all rules by those in the member "rateRule" of the cloud's
// configuration and returns its "ackId". Without that member nothing changes.
std::string rori_devos_set_rate_rule(const cJSON* config);

int reset_dp_rate_rule();
int set_dp_rate_rule(uint8_t dpid, const DP_RATE_CFG_S& cfg);
void set_all_dp_rate_rule(const DP_RATE_CFG_S& cfg);  // its long rule, for all DPs together
DP_RATE_RULE_S get_all_dp_rate_rule();

// For reports; `posix` is the time in seconds. The first two are called with the
// device's mutex held, the last one without.
//
// The rule that holds the DP back now, or none (period 0). `all` is the one for
// all DPs.
DP_RATE_RULE_S dp_rate_held(const DP_CNTL_S& dp, const DP_RATE_RULE_S& all, uint32_t posix);
void dp_rate_count(DP_CNTL_S& dp, uint32_t posix);
void dp_rate_count_all(uint32_t reports, uint32_t posix);
