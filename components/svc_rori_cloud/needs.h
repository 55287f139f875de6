// What the cloud connection calls in higher folders, which include this header and define
// the functions. They go by name because their results are needed: to build or take a
// message, or to know that a reset or a health check is under way.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

// --- data points (smart_frame)

// The next message serial. Callable from any thread, also with locks held.
uint32_t sf_get_serial_no();

// --- device OS (svc_devos)

// Who wants the gateway out of its home.
struct GW_RESET_REQ_S {
    uint8_t remote = 0;  // 0 the gateway itself, 1 the cloud, 2 the installer's tool
    uint8_t lazy = 0;    // 1: network data stays
};
int gw_unactive(const GW_RESET_REQ_S& request);  // queues it

// 1: cloud commands are taken while the gateway's firmware is being replaced.
int rori_devos_get_upgrade_cmd_allow();

// Adds an item to the health monitor: `alarm` runs when `check` found a problem
// `threshold` times in a row. The item's number, or a negative code.
int rori_devos_health_add_node(uint32_t threshold, uint32_t period_s, std::function<bool()> check,
                               std::function<void()> alarm);

// Keys of the product that the gateway is about to become.
struct STRIDE_INFO_S {
    std::string product_key;   // 16 characters
    std::string firmware_key;  // 16, may be empty
};
std::optional<STRIDE_INFO_S> rori_devos_stride_get_info();

// The activation request that replaces the usual one, if any was set.
struct DEVOS_ACTIVE_API_S {
    std::string name;
    std::string version;
};
std::optional<DEVOS_ACTIVE_API_S> rori_devos_get_active_api();

// The region before the last local factory reset; not 0 when there was none.
int get_last_reset_region(std::string& region);
