// Reads a file that its owner may be saving at this moment.
//
// `open_file` is for the owner: it removes the temporary file of a running
// `replace_file`. This call disturbs nothing. Call from any thread.
#pragma once

#include <string>

// The whole file; -2 without a path, -1 when it is missing or can't be read.
int rori_iot_read_file(const std::string& path, std::string& bytes);
