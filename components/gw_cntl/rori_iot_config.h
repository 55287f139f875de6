// The application's configuration: one JSON file, read once at the start.
//
// Load it from the start thread before anything else runs. From then on the
// record does not change and any thread may read it.
#pragma once

#include <string>

#include "runtime/json_ptr.h"
#include "runtime/types.h"

struct RORI_IOT_CONFIG_S {
    std::string product_name;
    std::string product_model;
    std::string pid;
    std::string storage_path = "./";
    std::string log_path = "./log_dir/";
    std::string cache_path = "/tmp/";
    std::string bin_path = "./";     // both: the storage path unless set
    std::string backup_path = "./";  //
    bool sync_systime = false;       // the cloud's time also sets the system clock
    JSON_PTR root;                   // the whole file, for members of other modules; null at first
};

constexpr int OPRT_CONFIG_OPEN = -27;
constexpr int OPRT_CONFIG_READ = -28;

// 0 also when a configuration is loaded already: that one stays. -1 for an
// empty file, -2 without a path, OPRT_BAD_JSON or one of the codes above; after a
// failure another file may be tried.
int rori_load_config(const std::string& path);
int rori_set_config(const cJSON* root);  // keeps a copy of the tree
const RORI_IOT_CONFIG_S& rori_get_config();
int rori_config_is_loaded();

// A configuration, or a part of one, for the log: without the texts whose names end
// with "key" or "salt".
std::string rori_config_shown(const cJSON* config);
