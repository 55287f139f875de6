// One read or one write, as the files of /sys and /proc want it. Stored data goes
// through storage/store_file.h.
#pragma once

#include <cstdint>
#include <span>
#include <string>

// The count of bytes; -2: the file can't be opened; -1.
int tkl_file_read(const std::string& path, std::span<uint8_t> buffer);
int tkl_file_write(const std::string& path, std::span<const uint8_t> data);  // creates no file

int tkl_file_exists_check(const std::string& path);  // 1 or 0
int tkl_file_size_get(const std::string& path, int64_t& size);
