#include "panel_svc/protected_string_supreme.h"

#include <malloc.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "runtime/tal_log.h"

namespace {

constexpr uint32_t MARK = 0x2200;

struct GUARD_S {
    uint32_t mark;
    uint32_t capacity;
    bool operator==(const GUARD_S&) const = default;
};
constexpr size_t GUARDS_BYTES = 2 * sizeof(GUARD_S);

GUARD_S guard_at(const char* place) {  // the trailer is not aligned
    GUARD_S guard;
    std::memcpy(&guard, place, sizeof guard);
    return guard;
}

// Whether the header may be believed: else its capacity leads anywhere.
bool has_sound_header(const char* string) {
    const char* block = string - sizeof(GUARD_S);
    const GUARD_S header = guard_at(block);
    return header.mark == MARK && header.capacity != 0 &&
           header.capacity <= malloc_usable_size(const_cast<char*>(block)) - GUARDS_BYTES;
}

}  // namespace

PROTECTED_STRING_S protected_string_new(uint32_t capacity, std::string_view text) {
    if (capacity == 0) {
        PR_WARN("user_len can't be 0.");
        return nullptr;
    }
    const bool fits = capacity <= UINT32_MAX - GUARDS_BYTES;
    auto* block = static_cast<char*>(fits ? std::calloc(1, capacity + GUARDS_BYTES) : nullptr);
    if (!block) {
        PR_ERR("Malloc FAILED: item_size %u.", capacity);
        return nullptr;
    }
    const GUARD_S guard = {MARK, capacity};
    char* string = block + sizeof guard;
    std::memcpy(block, &guard, sizeof guard);
    std::memcpy(string + capacity, &guard, sizeof guard);

    const int ret = protected_string_copy(string, text);
    if (ret == OPRT_OK) return string;
    PR_ERR("ret:%d", ret);
    std::free(block);
    return nullptr;
}

int protected_string_copy(PROTECTED_STRING_S string, std::string_view text) {
    if (!string) {
        PR_ERR("%s null", "dst");
        return OPRT_INVALID_PARM;
    }
    if (!has_sound_header(string)) return OPRT_INVALID_PARM;
    const uint32_t room = guard_at(string - sizeof(GUARD_S)).capacity - 1;
    string[text.copy(string, room)] = '\0';
    if (text.size() <= room) return OPRT_OK;
    PR_WARN("__string_copy: trunked: len OUT OF RANGE: %u(%u): SRC %s.", unsigned(text.size()),
            room, std::string(text).c_str());
    return OPRT_STRING_CUT;
}

int protected_string_check(const char* string) {
    if (!string) {
        PR_ERR("%s null", "str");
        return 0;
    }
    if (!has_sound_header(string)) return 1;
    const GUARD_S header = guard_at(string - sizeof(GUARD_S));
    return guard_at(string + header.capacity) != header;
}

void protected_string_free(PROTECTED_STRING_S string) {
    if (string)
        std::free(string - sizeof(GUARD_S));
    else
        PR_ERR("%s is null!", "str");
}
