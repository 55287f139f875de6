// Sends one line of a log to the cloud, and waits for it. Call from any thread.
#pragma once

enum IPC_LOG_TYPE_E {
    IPC_LOG_PLAIN = 0,
    IPC_LOG_IPC = 1,  // time, file and line go before the text
    IPC_LOG_P2P = 2,
};
constexpr int OPRT_IPC_LOG_FORMAT = -4376;

int ipc_log_report_init();
// -2 before the init; -1 when the request would have more than 5120 bytes.
[[gnu::format(printf, 4, 5)]] int ipc_log_report(const char* path, int line, IPC_LOG_TYPE_E type,
                                                 const char* format, ...);
