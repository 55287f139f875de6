// The folders of dumps. A stack holds keys, so only the owner may look into them.
#pragma once

#include <sys/types.h>

#include <string>

constexpr mode_t DUMP_FILE_MODE = 0600;

// Makes the folder, or removes all but the newest files of one that is there.
int dump_folder_prepare(const std::string& path, size_t keep);
