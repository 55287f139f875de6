// Reads a product's standard configuration from the cloud's item. Pure.
//
// The item has a list of functions (commands) and one of statuses (reports). Each function
// is an entry; a status joins the entry of its DP, or is one of its own.
#pragma once

#include <cjson/cJSON.h>

#include "svc_ctrl_center/mirror/products.h"

// An item of the lists that lacks something is passed over. -2: no product; -8: the range
// of a number, a text or an enum can't be read.
int ctrl_prod_parse(const cJSON* item, RORI_CTRL_PROD_STD_S& prod);
