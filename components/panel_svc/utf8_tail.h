// Texts that are cut to a number of bytes, and must not end inside a character.
#pragma once

#include <string>
#include <string_view>

// Drops a last character that is not whole. -1: the last bytes belong to none, and stay.
int rori_ctrl_utils_fix_utf8_tail(std::string& text);
std::string rori_ctrl_utils_cut_utf8(std::string_view text, size_t size_max);
