// What the control record calls in higher folders. The first is a question that any
// module may ask before anything has started; the second is how a callback is registered.
#pragma once

#include <cjson/cJSON.h>

#include <functional>
#include <string_view>

// 1 while the cloud's message broker is connected. Defined by svc_rori_cloud.
int get_mqc_conn_stat();

// A request of the phone apps on the LAN, chosen by its "reqType". The handler
// borrows the request's "data", which may be missing. -4: the name is taken.
// Defined by the LAN service.
using LAN_EXT_PRO_CB = std::function<int(const cJSON* data)>;
int lan_pro_cntl_ext_pro_register(std::string_view name, LAN_EXT_PRO_CB handler);
