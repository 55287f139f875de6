// The scenes with real stores and threads on a clock that stands, in a home that the test makes up.
//
// It replaces the mirror, the cloud, the broker and the image service.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "panel_services/img_service.h"

using TEXTS = std::vector<std::string>;

constexpr uint32_t WORLD_TIME = 1700000000;

struct WORLD_S {
    std::mutex mtx;  // for who changes the rest while jobs run

    std::set<std::string> offline;                                      // devices
    std::set<std::string> not_local;                                    // who carries their traffic
    std::map<std::string, std::pair<std::string, std::string>> behind;  // id: gateway and node id
    std::map<std::string, std::string> shown;                           // id: category
    int net_stat = 2;

    std::map<std::string, std::string> rules, hidden_rules, buttons;  // JSON by id
    std::map<std::string, std::string> answers;  // by API, in place of those; "": it fails
    std::function<void(std::string_view api)> on_request;  // once the answer is made; no lock
    int post_result = 0;                                   // of hiding and showing

    TEXTS sent, requests, events, image_urls;
    RORI_IMG_RESULT_CB deliver_images;
};
WORLD_S& world();
TEXTS take(TEXTS& noted);  // what has come since the last time

void world_start(const std::string& dir);
void world_connect(uint32_t time = WORLD_TIME);  // and a second passes; 0: the cloud tells no time
void world_pass(int64_t ms);                     // returns when all that was due is done
void world_settle();
int world_message(uint32_t protocol, const std::string& json);  // the first failure of a handler
int world_notice(const char* type, const char* source, const std::string& id);  // and settles
std::string world_record(const char* set, const std::string& key);              // "none" for none

// The JSON of rules, and of their actions.
std::string rule(const std::string& id, const TEXTS& actions, const std::string& members = "");
std::string action(const std::string& id, const char* executor, const std::string& entity,
                   const std::string& property, const std::string& members = "");
std::string turn(const std::string& id, const std::string& device, bool on);
std::string delay(const std::string& id, int seconds);
std::string turned(const std::string& device, bool on);  // as `sent` has it
