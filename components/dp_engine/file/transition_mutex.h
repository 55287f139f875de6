// The runtime's mutex under the engine's names.
#pragma once

#include "runtime/tal_os.h"

inline int matter_mutex_intf_init() {  // nothing to do
    return 0;
}
inline constexpr auto& matter_mutex_create_init = tal_mutex_create_init;
inline constexpr auto& matter_mutex_lock = tal_mutex_lock;
inline constexpr auto& matter_mutex_unlock = tal_mutex_unlock;
inline constexpr auto& matter_mutex_release = tal_mutex_release;
