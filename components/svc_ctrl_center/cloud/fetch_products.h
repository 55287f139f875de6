// Fetches what the mirror knows of products: configurations, switch lists and schemas.
//
// Without `pids` a call is for all products, and those that the cloud doesn't list go. It
// gives the code of the request, or -9 for an answer of another form, which changes nothing;
// a product in it that can't be read is passed over. All wait for the cloud: make them in a
// job (lanes.h).
#pragma once

#include <set>
#include <span>
#include <string>
#include <vector>

#include "svc_ctrl_center/mirror/products.h"

int rori_ctrl_http_get_prod_std(std::span<const std::string> pids,
                                std::vector<TY_CTRL_PID_CHANGE_S>* changes = nullptr);
int rori_ctrl_http_get_prod_list(std::span<const std::string> pids);
// -6 while the mirror has no product.
int rori_ctrl_http_get_schema_by_pid(std::span<const std::string> pids);

// All three, for those that lack their configuration or their schema.
int __rori_ctrl_get_unkown_pid(const std::set<std::string>& pids);
