// The start of the engine for data points: commands from the cloud, the repetition of
// commands, the DP sync, and the check of new schemas.
#pragma once

// Once, before all other calls of this folder that send or receive.
int sf_init();
