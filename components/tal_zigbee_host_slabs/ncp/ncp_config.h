// What the co-processor is told after each reset: its configuration values, policies and
// limits. Host loop only.
#pragma once

#include <cstdint>

// A refusal is logged, and the rest is set all the same; it ends when the link does.
void ncpConfigure();
// How long the co-processor keeps a frame that a sleeper has yet to fetch: one time for all
// frames. 0: the usual 30 s, as after a reset. A refusal is logged.
void ncpKeepFrames(uint16_t ms);
void ncpConfigPrint();  // the sizes that hold
