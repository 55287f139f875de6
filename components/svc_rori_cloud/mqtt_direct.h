// The connection of a gateway that belongs to no home yet: under its uuid it
// waits for the activation text that binds it.
//
// Events: "mqtt.dir.con" and "mqtt.dir.disc". Call from any thread.
#pragma once

#include <functional>
#include <string_view>

// Gets region (2 characters), token (8) and environment (up to 4) as one text.
// Runs on the connection's own queue. A secret: not for the log.
using MQTT_DIRECT_CB = std::function<void(std::string_view activation)>;

// 3 places: -24 when they are taken, -2 for none, 0 also for one that is known.
int rori_svc_mqtt_direct_reg_cb(MQTT_DIRECT_CB on_activation);
// Asks the cloud for its URLs, then connects: waits for that answer, as HTTPS
// requests do. 0 at once when it is started; else the request's code.
int rori_svc_mqtt_direct_start();
void rori_svc_mqtt_direct_stop();  // does not wait for the session to end
int rori_svc_mqtt_direct_is_connected();
