// Meta items of sub-devices, sent by the reliable report: no call waits.
#pragma once

#include <span>
#include <string>
#include <string_view>

// For 1 to 8 devices at once. `metas` is a JSON object, also with backslashes
// before its quotes.
int gw_http_report_subdev_meta(std::span<const std::string> ids, std::string_view metas);
int gw_http_report_sdk_version_meta(std::span<const std::string> ids, std::string_view version);
