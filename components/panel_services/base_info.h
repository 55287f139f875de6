// The panel's own name, model and radio approval, as the cloud has them.
//
// They are stored, and fetched anew at each sync of the home. A reset forgets them. Call from
// any thread; nothing waits for the cloud.
#pragma once

#include <functional>
#include <string>

constexpr int OPRT_DEV_INFO_NOT_INITED = -23;

struct RORI_DEV_BASE_INFO_S {
    std::string name;
    std::string model;
    std::string cmiitId;
    bool operator==(const RORI_DEV_BASE_INFO_S&) const = default;
};
// Carries the new info, also the stored one when that is loaded.
constexpr char RORI_DEV_INFO_EVENT[] = "dev_info_updating_notification";

int rori_dev_base_info_init();

// Each of these three loads the stored info first, if that is still to be done.
int rori_dev_info_async();  // starts a fetch
int rori_dev_info_init();   // the same, unless there is an info
// Hears that event, on a thread of the pool with no lock held. It replaces the one before.
using RORI_DEV_INFO_NOTIFY_CB = std::function<void(const RORI_DEV_BASE_INFO_S&)>;
int rori_dev_info_reg_notify(RORI_DEV_INFO_NOTIFY_CB notify_cb);

// -6: there is none yet, and a fetch is started; -23: before any of the three above.
int rori_dev_info_get(RORI_DEV_BASE_INFO_S& info);
