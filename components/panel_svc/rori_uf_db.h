// Small texts in files of their own, written and read whole.
//
// A power cut leaves the old text or the new one. One call at a time for each file.
#pragma once

#include <string>
#include <string_view>

constexpr int OPRT_UF_READ_FAILED = -18;  // also: no file, or an empty one

int uf_kv_write(const std::string& path, std::string_view text);  // -1, also for an empty text
int uf_kv_read(const std::string& path, std::string& text);       // its first 4096 bytes

// The file "user_param_key" in the working directory. -2: an empty text.
int uf_user_param_write(std::string_view text);
int uf_user_param_read(std::string& text);
