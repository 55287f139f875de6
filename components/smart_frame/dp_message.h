// Messages of data points (DPs), such as
//
//   {"dps":{"1":true,"2":300},"cid":"a4c1380000000001","type":"query"}
//
// Without "cid" they are about the gateway itself. One message goes to the cloud
// and to the phones; it is shared and never changes.
//
// Serials come from sf_get_serial_no, declared in svc_rori_cloud/needs.h.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

struct SF_MSG_S {
    uint32_t serial = 0;
    std::string text;
};
using SF_MSG_PTR = std::shared_ptr<const SF_MSG_S>;

// `dps` and `times` are JSON objects as text, `form` is "query" or "sync"; what
// is empty is left out. Without `dps` the result is empty.
std::string add_devid_time_to_dpstr(std::string_view dev_id, std::string_view dps,
                                    std::string_view times = {}, std::string_view form = {});
// The same in two steps, for a "dps" that is written in place between them.
constexpr std::string_view DP_MESSAGE_START = "{\"dps\":";
void dp_message_end(std::string_view dev_id, std::string_view times, std::string_view form,
                    std::string& out);

// Null for an empty text. The first takes a new serial.
SF_MSG_PTR mk_rfc_msg_data(std::string text);
SF_MSG_PTR mk_rfc_msg_data_seq(std::string text, uint32_t serial);
