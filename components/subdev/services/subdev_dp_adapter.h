// The registry as the engine of the data points sees it.
#pragma once

#include <memory>
#include <string_view>

#include "smart_frame/dp_model.h"

int subdev_dp_adapter_init();
std::shared_ptr<DEV_CNTL_S> subdev_dp_adapter_get_dev_cntl(std::string_view id);  // null: not bound
