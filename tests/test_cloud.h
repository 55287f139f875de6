// The cloud as a module's test plays it: whether the broker is there, and what the API
// answers. `USES test_cloud` puts this in the place of the real requests, by whichever
// function they go. Where the cloud's own behaviour counts, the stand-in cloud plays it.
//
//   cloud_answer("rori.device.group.get", {R"({"total":0})"});
//   ...
//   EXPECT_THAT(take_requests("rori.device.group.get"), ElementsAre(R"({"id":"7"})"));
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <string>

#include "notes.h"
#include "runtime/json_ptr.h"

struct ANSWER_S {
    std::string result = {};  // JSON; empty: none
    int ret = 0;
};

// Set the answers only while nothing is under way.
struct TEST_CLOUD_S {
    std::atomic<bool> connected = false;
    std::map<std::string, std::function<ANSWER_S(const cJSON* body)>> answers;  // by API
    // Of all others, which succeed without it.
    std::function<ANSWER_S(const std::string& api, const std::string& body)> usual_answer;
};
TEST_CLOUD_S& test_cloud();

void cloud_answer(const std::string& api, const ANSWER_S& always);
TEXTS take_requests(const std::string& api);  // their bodies
