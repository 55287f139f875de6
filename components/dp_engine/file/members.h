// Reads the members of a JSON object one after the other, and remembers the first
// that is missing or of the wrong type. Names match in any case of their letters.
//
//   if (const char* key = Members(item).number("EPID", ep).text("AName", name).missing()) ...
#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <string>

#include "runtime/json_ptr.h"

// Without its fraction. Not cJSON's `valueint`: that ends at 2^31 - 1, and a cluster
// word may be greater.
inline std::optional<int64_t> trans_number(const cJSON* item) {
    if (!cJSON_IsNumber(item) || !(std::fabs(item->valuedouble) < 0x1p63)) return std::nullopt;
    return int64_t(item->valuedouble);
}
inline std::optional<int64_t> trans_number(const cJSON* object, const char* key) {
    return trans_number(cJSON_GetObjectItem(object, key));
}

class Members final {
public:
    explicit Members(const cJSON* object) : object_(object) {}

    // Cut to the width of `out`.
    template <class T>
    Members& number(const char* key, T& out) {
        const std::optional<int64_t> found = trans_number(object_, key);
        if (found) out = T(*found);
        return note(key, found.has_value());
    }
    Members& text(const char* key, std::string& out, size_t max_size = std::string::npos) {
        const char* found = cJSON_GetStringValue(cJSON_GetObjectItem(object_, key));
        if (found) out = std::string_view(found).substr(0, max_size);
        return note(key, found != nullptr);
    }
    Members& array(const char* key, const cJSON*& out) {
        out = cJSON_GetObjectItem(object_, key);
        return note(key, cJSON_IsArray(out));
    }
    Members& any(const char* key, const cJSON*& out) {
        out = cJSON_GetObjectItem(object_, key);
        return note(key, out != nullptr);
    }

    const char* missing() const { return missing_; }  // null: none

private:
    Members& note(const char* key, bool found) {
        if (!found && !missing_) missing_ = key;
        return *this;
    }

    const cJSON* object_;
    const char* missing_ = nullptr;
};

// One record for each element of an array, up to the first that `read` refuses.
template <class T, class READ>
int trans_read_all(const cJSON* array, std::vector<T>& out, READ read) {
    std::vector<T> all;
    for (const cJSON* item = array->child; item; item = item->next)
        if (const int ret = read(item, all.emplace_back()); ret != 0) return ret;
    out = std::move(all);
    return 0;
}
