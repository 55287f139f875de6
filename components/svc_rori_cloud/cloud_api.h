// Signed and sealed requests to the cloud's API.
//
//   JSON_PTR result;
//   int ret = iot_httpc_common_post_simple("rori.device.reset", "1.0", "{}", {}, &result);
//
// Calls wait for the answer, so make them with no lock held and never on the
// MQTT thread. An empty text stands for "none" in all arguments.
//
// Each answer also sets the gateway's clock while that is not set or off by
// more than 5 s. Nothing else does.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"

// Results beside OPRT_COM_ERROR (-1: no answer, or one that can't be trusted).
constexpr int OPRT_API_REFUSED = -6656;  // identity or signature; don't repeat
constexpr int OPRT_API_WRONG = -4372;    // no such API or version
constexpr int OPRT_API_ALREADY_BIND = -4374;
constexpr int OPRT_API_SUB_NODE = -2016;  // the device is a sub-node or in election
constexpr int OPRT_API_FAILED = -4378;    // any other error of the cloud
int iot_httpc_err_code_parse(std::string_view error_code);

// Asks the configured cloud for its URLs, addresses and CA certificates and
// keeps them in the control record. 0; -1 without a configured cloud.
int http_iot_dns_get_cloud_url();
// The same on "wq_system", soon: for a session that can't connect. Then a system clock that is
// an hour behind is set too.
void cloud_urls_refresh();
// The CA of another host: a text item with the certificate in base64.
int http_get_url_ca(JSON_PTR& result, std::string_view url);
std::string iot_httpc_get_url();  // of the API; empty before the URLs are known

// `json` is an object or empty. With a uuid the gateway signs with its auth key
// (before the activation), else with the key of the activation. `extra` is a
// further "name=value" of the request target. `result` may be null; it gets
// the answer's "result", or nothing when the answer has none.
int iot_httpc_common_post(std::string_view api, std::string_view version, std::string_view uuid,
                          std::string_view device_id, std::string_view json, std::string_view extra,
                          JSON_PTR* result);
int iot_httpc_common_post_raw(std::string_view api, std::string_view version, std::string_view uuid,
                              std::string_view device_id, std::string_view json,
                              std::string_view extra, JSON_PTR* result);
int iot_httpc_common_post_simple(std::string_view api, std::string_view version,
                                 std::string_view json, std::string_view extra, JSON_PTR* result);

// Hooks by which the installer mode takes over firmware upgrades. A hook that
// clears `handled` leaves the call to the normal way.
struct FW_UG_S;
using GET_FILE_CB = std::function<int(const FW_UG_S& info, uint32_t total, uint32_t offset,
                                      std::span<const uint8_t> data, uint32_t& remain)>;
using UPGRADE_NOTIFY_CB = std::function<void(const FW_UG_S& info, int result)>;
struct RORI_IOT_API_PRE_HANDLE_S {
    std::function<int(std::string_view dev_id, const FW_UG_S& info, GET_FILE_CB get_file,
                      UPGRADE_NOTIFY_CB notify, bool report_progress, uint32_t max_block,
                      bool& handled)>
        upgrade_start;
    std::function<int(uint32_t percent, std::string_view dev_id, uint8_t type,
                      uint32_t remain_time_s, bool& handled)>
        upgrade_progress;
};
int rori_iot_api_pre_handle_set(RORI_IOT_API_PRE_HANDLE_S hooks);
std::shared_ptr<const RORI_IOT_API_PRE_HANDLE_S> rori_iot_api_pre_handle_get();  // may be null
