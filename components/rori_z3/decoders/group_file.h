// The file that says which remote controls which group.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Its tokens, such as "a001000000000001_1007": a device and a group. They end at a
// stray character; no file has none. -1: it can't be read.
int rori_z3_grp_file_read(std::vector<std::string>& tokens);

int __gw_grpid_delete_by_devid(std::string_view dev_id, bool broadcast);
int rori_z3_grp_file_del_dev(std::string_view dev_id, uint16_t group_id);
int rori_z3_reset_files_clear();  // and the user devices and scripts
