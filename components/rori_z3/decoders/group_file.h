// The file that says which remote controls which group.
#pragma once

#include <string_view>

int __gw_grpid_delete_by_devid(std::string_view dev_id, bool broadcast);
int rori_z3_reset_files_clear();  // and the user devices and scripts
