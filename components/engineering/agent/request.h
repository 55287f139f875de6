// One request of the tool, as its handler on "lpc_task" sees it.
#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <string>

#include "engineering/agent/frame_types.h"
#include "runtime/json_ptr.h"

struct ENGR_REPLY_S {
    uint32_t code = ENGR_CODE_OK;
    std::string text = {};
};
// None: the tool gets nothing now, or has its reply already.
using ENGR_RESULT = std::optional<ENGR_REPLY_S>;

inline const ENGR_REPLY_S ENGR_DONE = {};
inline ENGR_REPLY_S engr_data(std::string text) {
    return {ENGR_CODE_OK, std::move(text)};
}
inline ENGR_REPLY_S engr_error(std::string text) {
    return {ENGR_CODE_ERROR, std::move(text)};
}
constexpr char ENGR_FORMAT_ERROR[] = "data format error";

// A member that is a whole number in this range.
inline std::optional<int64_t> engr_number(const cJSON* object, const char* member, int64_t least,
                                          int64_t most) {
    const double value = json_number(object, member, double(least) - 1);
    const bool fits = value >= double(least) && value <= double(most) && value == std::trunc(value);
    return fits ? std::optional(int64_t(value)) : std::nullopt;
}

// Its text may hold passwords and keys, so none of it is for the log.
struct ENGR_REQUEST_S {
    int socket = 0;
    uint32_t sequence = 0;
    uint32_t type = 0;
    std::string text = {};  // decrypted; of a firmware's piece: its bytes
    JSON_PTR json = {};     // null: the text is no JSON object

    int reply(const ENGR_REPLY_S& reply) const;  // for who has more to do after it

    // A member of the wrong kind counts as missing, and so does an empty text.
    std::string string(const char* member) const { return json_string(json.get(), member); }
    std::optional<int64_t> number(const char* member, int64_t least, int64_t most) const {
        return engr_number(json.get(), member, least, most);
    }
};
