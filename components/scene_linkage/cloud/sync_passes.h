// Private to the rule sync: what its files share.
#pragma once

#include <cstdint>

#include "gw_cntl/cloud_worker.h"

// rule_sync.cpp
const CLOUD_PLACE_S& rule_sync_place();  // "lkg_rule_up", and the handle of all passes
bool rule_sync_is_up();                  // logs when it isn't

// rule_notices.cpp
uint32_t rule_notice_count(int linkage_type);

// full_sync.cpp: one pass, and when the next is needed.
CLOUD_DELAY rule_full_sync(int linkage_type);
