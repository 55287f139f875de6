// What the radio kit sees in the network, turned into the host's report callbacks:
// frames with their sender's EUI-64, joins, failed sends, updates, the time.
#pragma once

// Fills in the kit's hooks for all that; before the kit starts. Host thread only.
void z3_stack_events_hook();
