// How the gateway sees joining; it opens and closes nothing. Host thread only.
#pragma once

constexpr int Z3_PERMIT_CLOSED = 0;
constexpr int Z3_PERMIT_LONG = 2;           // see join/long_permit_join.h
int z3_slabs_SetNetworkStatus(int status);  // returns it
int z3_slabs_GetPermitNetStatus();
