// What older firmware left of sub-devices, brought into today's tables.
//
// Nothing old is deleted before the new is on disk, so each step may be cut off
// by a power failure and is finished at the next start.
#pragma once

#include <cstdint>

// The gateway's own schema, when only the sub-devices' table has it. Always 0.
int subdev_sto_gw_schema_restore();

// Device types as firmware up to data version 1.0.2 numbered them. Once for a
// store, before the devices are loaded; a failure changes nothing.
int subdev_sto_old_type_upgrade();

// --- for the store itself, with its tables open

void subdev_sto_migrate(uint32_t table_bytes);  // records among the keys, or in a plain table
int subdev_sto_drop_old(uint32_t table_bytes);  // forgets what could not be moved
