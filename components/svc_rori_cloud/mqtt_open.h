// The publishes whose end is not known yet, of all MQTT clients of the process.
//
// A publish may end by its acknowledgement, by the loss of its session or by
// its deadline, in three different threads. Whoever takes the entry out calls
// `finish`, so that happens once. Used by mqtt_client.cpp only.
#pragma once

#include <cstdint>
#include <functional>

// Called with no lock of this module held, but perhaps with one of the MQTT
// library: it may only hand the result on.
using MQTT_FINISH_CB = std::function<void(int result)>;

// Enters a publish and returns its mark, which fits a `void*` and is never null.
void* mqtt_open_add(const void* owner, int64_t timeout_ms, MQTT_FINISH_CB finish);
void mqtt_open_end(void* mark, int result);             // nothing when it is over already
void mqtt_open_end_all(const void* owner, int result);  // of one client
bool mqtt_open_forget(void* mark);                      // false: it is over already
