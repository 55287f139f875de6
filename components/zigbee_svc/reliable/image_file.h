// A file that is served to a device in blocks, read once so that it can't change meanwhile.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// -1: it can't be read, is empty, or is larger than any device could take.
int image_file_read(const std::string& path, std::vector<uint8_t>& bytes);
