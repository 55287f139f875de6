// Compressed tar archives, by the system's busybox. Paths may be any texts.
// Results as of tkl_cmd_run_words; -2 without an archive or without paths.
#pragma once

#include <span>
#include <string>

int tkl_tar_pack(const std::string& archive, std::span<const std::string> paths);
int tkl_tar_unpack(const std::string& archive, const std::string& directory = "");
