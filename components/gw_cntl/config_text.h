// Texts of the configuration (rori_iot_config.h) that have a default. Any thread.
#pragma once

#include <string>

#include "gw_cntl/rori_iot_config.h"

// That of "rori": {section: {name: ...}}; `otherwise` when it is missing or empty.
inline std::string rori_config_text(const char* section, const char* name, const char* otherwise) {
    const cJSON* rori = cJSON_GetObjectItem(rori_get_config().root.get(), "rori");
    const std::string text = json_string(cJSON_GetObjectItem(rori, section), name);
    return text.empty() ? otherwise : text;
}
