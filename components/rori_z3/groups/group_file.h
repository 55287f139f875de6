// The file that says which remote controls which group.
//
// Only earlier installations have written it: here it shrinks, and is replaced
// whole. Call from any thread that may wait for the disk. -1: it can't be read or
// replaced, and is as it was.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Its tokens, such as "a001000000000001_1007": a device and a group. They end at a
// stray character; no file has none.
int rori_z3_grp_file_read(std::vector<std::string>& tokens);
int rori_z3_grp_file_find(std::string_view dev_id, uint16_t group_id, bool& found);

int rori_z3_grp_file_del_dev(std::string_view dev_id, uint16_t group_id);  // 0 also when absent
// With `broadcast` the device's groups end, those of the file and the local ones:
// all devices are told to leave them, which sleeps. -2: no id.
int __gw_grpid_delete_by_devid(std::string_view dev_id, bool broadcast);

int rori_z3_reset_files_clear();  // and the user devices and scripts
