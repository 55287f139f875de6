// New DP schemas: which devices have one waiting, and the requests for them.
//
// There are two pairs of loops: the gateway's own, which lives here, and one for
// the sub-devices. Their callbacks run on "wq_system", one call every 5 to 10 s
// while the gateway is online: first all updates, then all gets. The gets come
// back every 12 to 24 hours. "schema.update" follows when they found something
// new; the gateway then restarts with it.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"

constexpr int SCHEMA_UPGRADE_AGAIN = 0;  // call me again
constexpr int SCHEMA_UPGRADE_NEXT = 1;   // done; anything else ends the whole loop

using SCHEMA_UPDATE_CB = std::function<int()>;
using SCHEMA_GET_CB = std::function<int(bool& got_new)>;
// Starts the loops. -1: both places are taken.
int ty_schema_upgrade_register(SCHEMA_UPDATE_CB update, SCHEMA_GET_CB get);

// Gives 0 when the engine of the data points can work with a schema. The gateway
// takes a new one for itself only then, and none before this is registered.
using SCHEMA_CHECK_CB = std::function<int(std::string_view schema)>;
void schema_upgrade_reg_check_cb(SCHEMA_CHECK_CB check);

// Publishes "schema.ug.cid" with the id (a const char*) unless it is empty, and
// starts the gets.
constexpr char EVT_DEV_SCHEMA_UPGRADE[] = "schema.ug.cid";
int rori_svc_schema_upgrade_start(std::string_view dev_id);

// One request each; threads and results as in cloud_api.h. The result of the
// first has "schemaId", "version" and "schema" (a text).
int rori_svc_upgrade_http_schema_get(std::string_view schema_id, std::string_view version,
                                     std::string_view dev_id, JSON_PTR& result);
int rori_svc_upgrade_http_schema_update(std::string_view schema_id, std::string_view version,
                                        std::span<const std::string> dev_ids,
                                        std::string_view result = "true",
                                        std::string_view reason = "ok");
