// The hand-over: how a site becomes a home. The key "engineer_stat" says how far it is.
//
//   1     the tool has finished, and the stores are copied over those of normal mode
//   2     the first start in normal mode has made them those of a gateway that has
//         yet to join a home, with devices that have yet to be bound
//   3     all are bound, and the cloud has the installer's configuration
//   none  the installer's folder is gone
//
// The power may fail anywhere: each step can be done again.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

constexpr char ENGR_STAT_KEY[] = "engineer_stat";
constexpr int OPRT_ENGR_NO_FILE = -30;

std::string engr_folder();  // "engineer/" under the configured storage path

// --- in the installer's mode, on "lpc_task"

int engr_hand_over_begin();         // up to state 1, by the application's copy or the next
int util_engr_sync_config_files();  // of the home that was there, nothing stays

// --- in normal mode

// From 1 to 2, in the start thread before the device OS. 0 in any other state; -6
// without one.
int gw_engineer_normal_sync(std::string_view pid, uint8_t abi);
bool engr_hand_over_is_unconverted();  // state 1: the device OS would clear the site

// From 2 on, as far as it can go now; call it again when a device was bound. The work
// is done on a temporary thread, which also calls `done` to remove the folder. A failed
// upload is tried three times in all, 30 s apart, and then at the next start.
using ENGR_DONE_CB = std::function<int(const std::string& folder)>;
int gw_engineer_check(const std::string& folder, ENGR_DONE_CB done);
int engineer_dir_remove(const std::string& folder);

int gw_get_bind_status(bool& all_bound);
int gw_put_cloud_config(const std::string& folder);  // waits for the cloud; -30: there is none
