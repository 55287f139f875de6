// What a device reports between its join and its bind, when the gateway has no schema to
// check it by. It is reported again after the bind, in its order, unless the device has
// told a newer value since.
//
// 15 devices at a time, 100 values each, for 300 s. Call from any thread; the table of
// operations stands in rori_z3/needs/dp_cache.h.
#pragma once
