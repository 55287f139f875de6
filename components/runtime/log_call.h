// Steps of a start whose failure is told but stops nothing.
#pragma once

#include "runtime/tal_log.h"

// A macro, because it logs the text of the call.
#define LOG_CALL(call)                                                           \
    do {                                                                         \
        const int log_call_ret = (call);                                         \
        if (log_call_ret != 0) PR_ERR("call %s return %d", #call, log_call_ret); \
    } while (0)
