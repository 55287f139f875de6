// Door locks that speak the standard cluster, and the answers of those with the
// second kind of session encryption. No digit of a PIN is logged.
#pragma once

#include "rori_z3/decoders/decode.h"

void DevDataReport_HaDoorLock(const Z3_INPUT_S& in);
void DevDataReport_HaDoorLockCmd(const Z3_INPUT_S& in);
void DevDataReport_RexLock(const Z3_INPUT_S& in);

// Adds DP 105: the local time, and the number of what is wrong.
void rori_z3_lock_alert(z3_decode::DECODING_S& d, int code);
