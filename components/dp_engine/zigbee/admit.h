// Which Zigbee devices the engine serves: those whose file is loaded.
//
// Every report of every device comes by here, so nothing waits. Call from any thread.
#pragma once

#include <optional>
#include <string_view>

#include "dp_engine/file/trans_file.h"
#include "gw_cntl/dev_if.h"
#include "runtime/tal_log.h"

struct ZG_SERVED_S {
    DEV_IF_PTR dev;
    TRANS_FILE_PTR file;
};
std::optional<ZG_SERVED_S> gw_zigbee_admit(std::string_view dev_id);

// A lock's values are keys and passwords. While this lives, the thread logs nothing
// if the device may be one.
class SecretsGuard final {
public:
    explicit SecretsGuard(const DEV_IF_S& dev);

private:
    std::optional<LogSilence> silence_;
};
