// Names that every module of the core uses: results, aliases of types.
#pragma once

#include <cstdint>

// Results are 0 or a negative code. The first ones mean the same everywhere;
// the modules' own codes stand in their headers.
constexpr int OPRT_OK = 0;
constexpr int OPRT_COM_ERROR = -1;
constexpr int OPRT_INVALID_PARM = -2;
constexpr int OPRT_MALLOC_FAILED = -3;
constexpr int OPRT_NOT_SUPPORTED = -4;
constexpr int OPRT_NOT_FOUND = -6;
constexpr int OPRT_BAD_JSON = -8;  // no JSON, or none of the form that is wanted

using CHAR_T = char;
using BYTE_T = uint8_t;
using INT_T = int;
using UINT_T = unsigned;
using BOOL_T = bool;
using TIME_S = uint32_t;  // POSIX seconds, good until 2106
