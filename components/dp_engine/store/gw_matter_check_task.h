// Keeps the translation files of the bound devices present and current: at the
// start, and every 12 hours.
//
// Checks run on the temporary pool, one after the other, and ask once for each
// product. A gateway that isn't activated asks nothing. Call from any thread.
#pragma once

#include <functional>
#include <string_view>

int gw_matter_check_task_init(bool enable_zigbee, bool enable_matter);
int gw_matter_check_task_start_once();

// Other work that may take long, in turn with the checks.
int gw_matter_check_task_post(std::function<void()> work);

// The check of one device, in the caller's thread: it waits for the cloud.
void gw_matter_check_device(std::string_view dev_id, int pro_type);
