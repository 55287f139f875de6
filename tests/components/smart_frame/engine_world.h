// What surrounds the engine of data points, played by the test: cloud, phones,
// sub-devices, and the application that receives commands.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "gw_cntl/dp_types.h"
#include "smart_frame/dp_model.h"

constexpr char GATEWAY[] = "gw01";
constexpr char LAMP[] = "a4c1380000000001";

struct WORLD_S {
    std::atomic<int> cloud_up = 1;
    std::atomic<int> phones = 0;
    std::atomic<int> bluetooth = 0;
    std::atomic<int> publish_ret = 0;
    std::atomic<bool> online = true;  // all sub-devices
    std::atomic<bool> bound = true;
    std::atomic<APPLIANCE_E> appliance = APPLIANCE_E::none;
    std::atomic<bool> keep_texts = true;
    // Called in each publish call, with its end; without it, world_ack ends them.
    std::function<void(std::string_view json, std::function<void(int)> done)> on_publish;

    std::mutex mtx;  // guards everything below
    std::vector<std::string> published;
    std::vector<std::function<void(int)>> open;  // publishes without an end
    std::vector<std::string> on_lan;
    std::map<std::string, std::shared_ptr<DEV_CNTL_S>, std::less<>> devices;
    std::vector<SF_OBJ_CMD_S> commands;
    std::vector<SF_RAW_CMD_S> raw_commands;
    std::vector<SF_DP_QUERY_S> queries;
    std::vector<std::string> timer_log;
};
WORLD_S& world();

// Starts the engine on an activated gateway with these data points.
void world_start(const std::string& gateway_schema);
std::shared_ptr<DEV_CNTL_S> world_add(const std::string& id, const std::string& schema);
// Waits until both queues of the commands are empty.
void world_settle();
void world_command(DP_CMD_TYPE_E from, const std::string& json);
// Ends all open publishes.
void world_ack(int result);
// What was published or posted since the last call.
std::vector<std::string> world_take(std::vector<std::string> WORLD_S::*what);

// Only with hand_clock.cpp.
extern std::atomic<int64_t> hand_now_ms;
