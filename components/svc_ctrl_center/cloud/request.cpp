/*
 * Posts to the cloud under the panel's own id, and lets a fetched result reach the mirror only
 * through ctrl_home_change.
 */
#include "svc_ctrl_center/cloud/request.h"

#include "gw_cntl/gw_cntl.h"
#include "runtime/tal_log.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_rori_cloud/cloud_api.h"

namespace {

constexpr int ATTEMPTS = 3;

}  // namespace

int rori_ctrl_http_post(std::string_view api, std::string_view version, std::string_view uuid,
                        std::string_view body, std::string_view extra, JSON_PTR* result) {
    for (int attempt = 1;; ++attempt) {
        const int ret =
            iot_httpc_common_post(api, version, uuid, get_gw_dev_id(), body, extra, result);
        // Success and refusal end the loop at once; any other code is returned after the third
        // attempt, with no pause between attempts.
        if (ret == OPRT_OK || ret == OPRT_API_REFUSED) return ret;
        PR_ERR("%s fail: %d, retry: %d", std::string(api).c_str(), ret, attempt);
        if (attempt == ATTEMPTS) return ret;
    }
}

int ctrl_fetch(const CTRL_REQUEST_S& request, const std::function<int(cJSON* result)>& apply) {
    // Read before the wait, so that ctrl_home_change can judge the result by the home that was
    // current when the request went out.
    const HOME_NO home = ctrl_home();
    JSON_PTR result;
    const int ret =
        rori_ctrl_http_post(request.api, request.version, {}, request.body, {}, &result);
    if (ret == OPRT_OK) return ctrl_home_change(home, [&] { return apply(result.get()); });
    PR_ERR("get dev error: %d", ret);
    return ret;
}
