// The Zigbee service as an application sees it.
//
//   rori_zigbee_svc_init(zigbee);   // before rori_iot_sdk_init
//   ... rori_iot_sdk_start() ...
//   rori_zigbee_svc_start();
#pragma once

#include <cjson/cJSON.h>

#include <string>

// `config` is the object "rori"."zigbee"; a member of another type counts as absent:
//
//   "dev_name"       the radio's serial port; required, else -2
//   "cts"            1: the line has hardware flow control
//   "thread_mode"    1: the host is a thread; 0: a process, see host_child.h
//   "dev_txt_sta"    1: device tables of the old form are converted
//   "safe_mode_key"  32 hexadecimal digits; without it no device joins in safe mode
//
// Waits for nothing: the usual result is OPRT_ZIGBEE_DEFERRED of zigbee_mgr.h.
int rori_zigbee_svc_init(const cJSON* config);
int rori_zigbee_svc_init_complete();  // called by the manager, once the host has answered
int rori_zigbee_svc_start();

// The radio's firmware; -1 while it has not told. The first answer sleeps, since
// it tells the host what this firmware can do.
int rori_zigbee_ncp_ver_get(std::string& version);
