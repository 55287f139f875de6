// The installer's mode: a site is set up by a tool on the LAN, without the cloud, and
// then handed over to a home. docs/installer.md tells the whole story.
//
//   rori_load_config(file)
//   rori_engr_mode_enable()                    only in the mode
//   rori_iot_init(engr_folder())               in normal mode the storage path
//   rori_iot_sdk_gw_enable(1)
//   rori_engineer_set_rori_zigbee_enable()     in both modes
//   rori_user_iot_engineer_register(pid, cbs)  in both modes
//   rori_iot_sdk_engr_init(...)                in normal mode rori_iot_sdk_init
//
// All from the start thread.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "engineering/engr_callbacks.h"
#include "gw_cntl/dp_types.h"
#include "storage/gw_records.h"

int rori_engr_mode_enable();  // for the life of the process
int rori_engr_is_engineer_mode();

// In the mode it opens the access point, whose failure it gives and which the mode can do
// without; -1: nobody serves the radio. `zigbee` counts only when the Zigbee service has
// not offered itself.
//
// In normal mode it goes on with a hand-over (hand_over.h); -6: there is none.
int rori_user_iot_engineer_register(std::string_view normal_pid, ENG_INFRA_CBS_S infra,
                                    std::optional<ENG_ZIG_CBS_S> zigbee = {});

// --- for the SDK and the gateway manager

int rori_engr_gw_entity_init(uint8_t net_mode, const GW_IOT_CBS_S& cbs,
                             std::string_view firmware_key, std::string_view product_id,
                             std::string_view version, std::span<const GW_ATTACH_ATTR_S> attrs);
int gw_engineer_init_pre();
int gw_engineer_upgrade_allow();  // from any thread; 1: yes
