// New firmware for the radio and for devices, once it is downloaded, and the
// versions that they tell.
//
// One device at a time:
//
//   rori_z3_ota_timer_start   the image comes: 0 to 5 %
//   rori_z3_dev_update_req    the device is asked every 5 s, twelve times at most
//   its first block           5 to 97 %; 60 s of silence end it
//   its result                98 %; after 30 s it is asked for its new version
//
// rori_z3_get_is_ug is 1 from the first step until any end. Call from any thread;
// what sends sleeps, see host_link.h.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "tal_zigbee_host_slabs/host_message.h"

// --- the radio

// `done` gets 1 or 0, on "z3_work"; without one the last one stays. After a
// success the gateway restarts.
int rori_z3_coo_update_req(std::function<void(int success)> done = {});

int rori_z3_get_coo_ver(std::string& version);  // -1: not known yet
// Both have three numbers, and `current` is not older than `minimum`.
bool rori_z3_coo_ver_check(std::string_view current, std::string_view minimum);
// A radio that is new enough may have its address written; else -1.
int rori_z3_ncp_ver_set(std::string_view current, std::string_view minimum);
// Has a radio that lost its address get it back: once, when its version is
// accepted and the network is up.
void rori_z3_ncp_mac_check();
int rori_z3_set_ncp_mac(std::string_view mac);

// --- a device

int rori_z3_get_is_ug();
void rori_z3_set_is_ug(int is_ug);

void rori_z3_ota_timer_start(std::string_view dev_id);
void rori_z3_ota_timer_stop();
int rori_z3_dev_update_req(std::string_view dev_id, uint32_t size_bytes);  // 0 or -1

// --- a device's MCU, whose blocks somebody else serves

struct Z3_UPDATE_S {
    std::string curUgId;
    bool isUg = false;
    bool isMcuUg = false;
};
Z3_UPDATE_S rori_z3_update_get();

// 30 s without a first block, or 60 s without the next, end the update by
// rori_reliable_mcu_ug_reset.
void rori_z3_mcu_ug_begin(std::string_view dev_id);
void rori_z3_mcu_ug_block_served();
void rori_z3_mcu_ug_end();

// --- the host's messages

void rori_z3_coo_update_result(uint8_t result);
int rori_z3_dev_update_progress(const Z3_OTA_PROGRESS_S& block);
void rori_z3_dev_update_result(const Z3_OTA_END_S& end);
int rori_z3_mcu_ver_report(const Z3_MCU_VERSION_S& mcu);
void rori_z3_sdk_ver_report(const Z3_SDK_VERSION_S& sdk);
