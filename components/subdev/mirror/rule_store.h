// A table of rules on disk: one text under the id of each source.
//
// It is opened at its first use. Results are those of the record store.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

struct RULE_STORE_S {
    std::string_view name;
    uint32_t max_bytes;
    const char* log;  // how its lines begin

    int open() const;
    int write(const std::string& rule_id, std::string_view text) const;
    int read(const std::string& rule_id, std::string& text) const;
    int remove(const std::string& rule_id) const;

    // `take` may write and delete, and ends the walk with a result that is not 0. A record
    // that can't be read comes as an empty text.
    using TAKE_CB = std::function<int(const std::string& rule_id, const std::string& text)>;
    int read_all(const TAKE_CB& take) const;
};
