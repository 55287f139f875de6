// JSON text, written without a tree: reports are composed by appending.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// With quotes, and with whatever needs it escaped.
void dp_json_text(std::string_view text, std::string& out);
void dp_json_number(int64_t number, std::string& out);
