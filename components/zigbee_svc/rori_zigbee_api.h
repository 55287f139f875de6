// The Zigbee service as an application sees it.
//
//   rori_zigbee_lc_cbs_register(cbs), ...
//   rori_zigbee_svc_init(zigbee);   // before rori_iot_sdk_init
//   ... rori_iot_sdk_start() ...
//   rori_zigbee_svc_start();
#pragma once

#include <cjson/cJSON.h>

#include <functional>
#include <string>
#include <string_view>

#include "rori_z3/hooks/local_control.h"
#include "rori_z3/hooks/user_devices.h"

struct FW_UG_S;

// --- the start

// `config` is the object "rori"."zigbee"; a member of another type counts as absent:
//
//   "dev_name"       the radio's serial port; required, else -2
//   "cts"            1: the line has hardware flow control
//   "thread_mode"    1: the host is a thread; 0: a process, see host_child.h
//   "dev_txt_sta"    1: device tables of the old form are converted
//   "safe_mode_key"  32 hexadecimal digits; without it no device joins in safe mode
//   "lock_salt", "rex_lock_salt", "lock_dynamic_salt"
//                    see locks/lock_keys.h; without them no lock gets a new key
//   "rcp"            {"enable":1,"dev_name":PORT}: the radio is updated as an RCP
//   "storage_path", "cache_path"   count only when the gateway has no configuration
//
// Waits for nothing: the usual result is OPRT_ZIGBEE_DEFERRED of zigbee_mgr.h.
int rori_zigbee_svc_init(const cJSON* config);
int rori_zigbee_svc_init_complete();  // called by the manager, once the host has answered
int rori_zigbee_svc_start();

// The radio's firmware; -1 while it has not told. The first answer sleeps, since
// it tells the host what this firmware can do.
int rori_zigbee_ncp_ver_get(std::string& version);

// --- callbacks; they may be registered at any time, and must not wait

// Joining was opened or closed. An empty one clears it.
using ZIGBEE_PERMIT_JOIN_CB = std::function<void(bool permit, uint32_t timeout_s)>;
int rori_zigbee_reg_permit_join_cb(ZIGBEE_PERMIT_JOIN_CB tell);
// The radio has told of its network. -2: empty.
int rori_zigbee_reg_nwk_info_cb(std::function<void(std::string_view ncp_version)> tell);

struct TY_ZIGBEE_NCP_CBS_S {
    std::function<void()> ncp_hard_reset_cb = {};
    std::function<void()> ncp_enter_bootloader_cb = {};
};
int rori_zigbee_reg_ncp_cbs(const TY_ZIGBEE_NCP_CBS_S& cbs);

int rori_zigbee_custom_dev_register(const Z3_USER_POLICY& policy,
                                    const TY_Z3_CUSTOM_DEV_CBS_S& cbs);

// --- devices; these sleep, see rori_z3/host_link.h. -2: no device's id

int rori_zigbee_send_data(const TY_ZIGBEE_ZCL_FRAME_S& frame);
int rori_zigbee_del_dev(std::string_view dev_id);
int rori_zigbee_upgrade_dev(std::string_view dev_id, const FW_UG_S& fw);
