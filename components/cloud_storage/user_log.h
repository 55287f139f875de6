// The panel's logs and dumps in one archive, for whoever wants to upload them.
//
// Both calls run other programs and wait for them: not on a thread that others share.
#pragma once

#include <string>

// Logs the state of the system and of the radio first, which takes a second. The archive
// lies in the cache path, for its owner only, until two minutes after the last packing.
int user_log_pack(std::string& archive_path);

int user_log_start_record();  // adds the system's uptime to "start_record_file"
