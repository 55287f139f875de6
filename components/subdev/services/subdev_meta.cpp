/*
 * Builds the body of a meta report and gives the reliable sender a function that posts it. The
 * version report goes the same way, with an object of one member. In the body both the metas and
 * the ids are strings that contain JSON text, hence the double quoting.
 */
#include "subdev/services/subdev_meta.h"

#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/reli_http.h"

namespace {

constexpr size_t IDS_MAX = 8;
constexpr uint32_t ATTEMPTS = 5;

// The escaped form is what stands between the quotes of a JSON text. The plain
// form has bare quotes, and so is none.
std::string plain(std::string_view metas) {
    const std::string quoted = '"' + std::string(metas) + '"';
    // The last argument refuses leftover text. For {"a":1} the string would end after the brace,
    // so parsing fails and the input is kept; {\"a\":1} parses and loses its backslashes.
    const JSON_PTR text(cJSON_ParseWithOpts(quoted.c_str(), nullptr, true));
    return text ? text->valuestring : std::string(metas);
}

}  // namespace

int gw_http_report_subdev_meta(std::span<const std::string> ids, std::string_view metas) {
    if (ids.empty() || metas.empty()) {
        PR_ERR("param is invalid.");
        return OPRT_INVALID_PARM;
    }
    if (ids.size() > IDS_MAX) {
        PR_ERR("max id num %d param is %d.", int(IDS_MAX), int(ids.size()));
        return OPRT_INVALID_PARM;
    }
    const std::string body = R"({"metas":)" + json_quoted(plain(metas)) + R"(, "nodeIds":)" +
                             json_quoted(json_text(json_array_of(ids))) + '}';
    PR_DEBUG("report subdev meta %d %s", int(ids.size()), body.c_str());
    // Holds its own copy of the body, since attempts may come after this call has returned.
    const auto send = [body](uint32_t attempt) {
        const int ret =
            rori_iot_httpc_gw_common_post("rori.device.meta.sub.save", "1.0", body, {}, nullptr);
        PR_DEBUG("meta rpt %s ret %d cnt %d", body.c_str(), ret, int(attempt));
        return ret;
    };
    return gw_reli_http_report_data(send, ATTEMPTS, body.size());
}

int gw_http_report_sdk_version_meta(std::span<const std::string> ids, std::string_view version) {
    if (version.empty()) return OPRT_INVALID_PARM;
    return gw_http_report_subdev_meta(
        ids, R"({"main_network_sdk_full_version":)" + json_quoted(version) + '}');
}
