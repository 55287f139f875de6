#include "tests/test_cloud.h"

#include <utility>

#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

struct REQUESTS_S {
    std::mutex mtx;  // guards the bodies
    std::map<std::string, TEXTS> by_api;
};

// Never destroyed, nor is the cloud: threads may still ask while the process exits.
REQUESTS_S& requests() {
    static auto* all = new REQUESTS_S;
    return *all;
}

}  // namespace

TEST_CLOUD_S& test_cloud() {
    static auto* cloud = new TEST_CLOUD_S;
    return *cloud;
}

void cloud_answer(const std::string& api, const ANSWER_S& always) {
    test_cloud().answers[api] = [always](const cJSON*) { return always; };
}

TEXTS take_requests(const std::string& api) {
    const std::lock_guard lock(requests().mtx);
    return std::exchange(requests().by_api[api], {});
}

// --- what is replaced

int get_mqc_conn_stat() {
    return test_cloud().connected;
}

int iot_httpc_common_post(std::string_view api_name, std::string_view, std::string_view,
                          std::string_view, std::string_view json, std::string_view,
                          JSON_PTR* result) {
    const std::string api(api_name), body(json);
    {
        const std::lock_guard lock(requests().mtx);
        requests().by_api[api].push_back(body);
    }
    const TEST_CLOUD_S& cloud = test_cloud();
    ANSWER_S answer;
    if (const auto known = cloud.answers.find(api); known != cloud.answers.end())
        answer = known->second(JSON_PTR(cJSON_Parse(body.c_str())).get());
    else if (cloud.usual_answer)
        answer = cloud.usual_answer(api, body);
    if (result) result->reset(cJSON_Parse(answer.result.c_str()));
    return answer.ret;
}

int iot_httpc_common_post_raw(std::string_view api, std::string_view version, std::string_view uuid,
                              std::string_view device_id, std::string_view json,
                              std::string_view extra, JSON_PTR* result) {
    return iot_httpc_common_post(api, version, uuid, device_id, json, extra, result);
}

int iot_httpc_common_post_simple(std::string_view api, std::string_view version,
                                 std::string_view json, std::string_view extra, JSON_PTR* result) {
    return iot_httpc_common_post(api, version, {}, {}, json, extra, result);
}
