// Requests that must reach the cloud sooner or later, and the gateway's meta
// items, which travel that way.
//
// One thread, "reli_http", sends them one after another, and only while the
// MQTT session is up. Nothing survives a restart. Call from any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>

int gw_reli_http_report_init();

// `attempt` counts from 1; not 0 is a failure. A failed one goes to the end of
// the queue until its tries are used up. The data lives in the callback;
// `data_bytes` says how much, where it is more than a few ids. -2 before the init,
// OPRT_QUEUE_FULL when reports of 1 MiB wait.
using RELI_HTTP_SEND_CB = std::function<int(uint32_t attempt)>;
int gw_reli_http_report_data(RELI_HTTP_SEND_CB send, uint32_t max_attempts, size_t data_bytes = 0);

// One entry for each name, the last text counts. `json` is an object or its
// members, also with backslashes before the quotes. -2 before the init or for
// an empty argument. The delayed form gathers for 3 s what goes in one request.
int gw_http_report_meta(std::string_view name, std::string_view json);
int gw_http_report_meta_delay(std::string_view name, std::string_view json);

// "gwCapability": bits are added, and read when the report is sent.
void gw_meta_cap_set(uint32_t bits);
int gw_meta_cap_report();

// Nothing to do.
inline int gw_async_task_init() {
    return 0;
}
inline int gw_http_report_meta_init() {
    return 0;
}
inline int gw_http_report_meta_delay_init() {
    return 0;
}
