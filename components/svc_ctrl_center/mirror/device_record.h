// A device as it is stored: one JSON text. Pure.
#pragma once

#include <string>

#include "svc_ctrl_center/mirror/devices.h"

// Names of DPs are stored as far as 770 characters go.
int __dev_data_2_json(const RORI_DEV_DATA_S& dev, std::string& text);
// `dev` gets an entry for each DP with a name, which has nothing but that and its id.
int ctrl_dev_from_json(const std::string& text, RORI_DEV_DATA_S& dev);

bool ctrl_dev_same_stored(const RORI_DEV_DATA_S& a, const RORI_DEV_DATA_S& b);
