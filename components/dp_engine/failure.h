// Most failures of the engine are one line in the log and the result -1.
#pragma once

#include "runtime/tal_log.h"

// A macro, because the line names the place where it stands.
#define DP_ENG_FAIL(...) (log_print_error(__FILE__, __LINE__, __VA_ARGS__), OPRT_COM_ERROR)
