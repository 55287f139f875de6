// Other makers' devices behind a bridge.
#pragma once

#include <string_view>

// Takes the cloud's bind result. 0: the device is no such child.
int rori_reliable_trd_dev_match(std::string_view dev_id, int result);
void rori_reliable_trd_father_online_update(std::string_view parent_id, bool online);
