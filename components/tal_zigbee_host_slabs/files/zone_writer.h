// The zone table on its way to the disk.
//
// Each movement changes it, and a slow flash must not hold up the radio's thread. So a
// thread of its own writes it: at once, and what changes during a write together in the
// next. What the disk refuses is tried again after a minute.
#pragma once

#include <span>
#include <vector>

#include "platform/zigbee/ias_zone.h"

// Both give 0 at once, and log what fails.
int zone_writer_save(std::span<const TAL_ZG_IAS_TABLE_S> entries);
int zone_writer_clear();

std::vector<TAL_ZG_IAS_TABLE_S> zone_writer_load();  // with all that was saved before
