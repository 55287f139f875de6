// Named properties of the gateway ("metas") that the cloud is told when they
// change. What was told is stored, so a restart repeats nothing.
//
// Call from any thread. The report follows 5 s later, once activated.
#pragma once

#include <cjson/cJSON.h>

constexpr char META_REPORT_KEY[] = "kv.meta.report";  // of what was told, in the store

int ty_meta_report_init();  // by the device OS

enum META_REPORT_MODE_E {
    META_REPORT_CHANGED = 0,
    META_REPORT_ALWAYS = 1,
};
// Takes over the members of the object `metas`, which stays the caller's.
int ty_meta_report_update(const cJSON* metas, int mode);
