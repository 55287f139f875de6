// Small facts about the device OS that the cloud connection asks for while it
// builds or takes messages: see also svc_rori_cloud/needs.h. From any thread.
#pragma once

#include <string_view>

#include "svc_rori_cloud/needs.h"

// Not 0: commands are also taken while the gateway's firmware is replaced.
int rori_devos_set_upgrade_cmd_allow(int allow);

// The keys that the next activation is to go by, instead of the stored ones.
// An empty firmware key leaves the pending one as it is.
int rori_devos_stride_set_info(std::string_view product_key, std::string_view firmware_key);
void rori_devos_stride_free_info();
