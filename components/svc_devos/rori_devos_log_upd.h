// Log upload: a phone app or the cloud fetches the gateway's log, as the file
// that the application names, or else live, line by line, for some seconds. Requests come
// on the MQTT thread or on "lpc_task"; the upload runs on "wq_system".
#pragma once

#include <functional>
#include <string>

struct DEVOS_LOG_UPD_CBS_S {
    std::function<int(std::string& path)> get_file;  // 0: `path` is the file to send
    std::function<void(int status)> end;             // the upload is over; may be empty
};
// Before the first request. Without `get_file` nothing changes.
void rori_devos_log_upd_set_cb(const DEVOS_LOG_UPD_CBS_S& cbs);

int rori_log_upd_init();  // once, while the core starts
