// The arm delays of home security.
#include "tools/cloud/cloud_answers.h"

namespace {

CLOUD_ANSWER_S on_config(CLOUD_HOME_S& home, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    const JSON_PTR answer(cJSON_CreateObject());
    if (!home.delay_times.empty()) json_add(answer.get(), "delayTimes", home.delay_times);
    return cloud_result(answer);
}

void save(const CLOUD_HOME_S& home, cJSON* root) {
    if (!home.delay_times.empty()) json_add(root, "delayTimes", home.delay_times);
}

void load(const cJSON* root, CLOUD_HOME_S& home) {
    if (const cJSON* delays = cJSON_GetObjectItem(root, "delayTimes"))
        home.delay_times = json_text(delays);
}

constexpr CLOUD_API_S APIS[] = {
    {"rori.device.h.s.boot.config.get", on_config},
    {"rori.device.security.delay.time.save", cloud_says_true},
};

}  // namespace

const CLOUD_FAMILY_S CLOUD_SECURITY = {.apis = APIS, .save = save, .load = load};
