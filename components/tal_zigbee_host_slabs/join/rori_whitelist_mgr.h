// The cloud's side of the join whitelist: the requests "zigbee_join_whitelist"
// and "zigbee_network_info", and their answers.
//
// It runs in the gateway's process. The host may have a process of its own, so
// each id goes into the whitelist here and, by the device layer, to the host.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

struct TAL_ZG_NWK_INFO_S;
struct TY_APS_FRAME_S;

// Both run on a temporary thread, in the order of the requests, and may sleep.
using WHITELIST_DEV_ADD_CB = std::function<void(const std::string& dev_id, uint32_t timeout_s)>;
// Asks the host, whose answer is to reach rori_whitelist_report_network_info.
using WHITELIST_NETWORK_INFO_CB = std::function<void()>;

int rori_whitelist_mgr_init(WHITELIST_DEV_ADD_CB dev_add, WHITELIST_NETWORK_INFO_CB network_info);

bool rori_whitelist_dev_check(std::string_view dev_id);

enum WHITELIST_ERROR_E : unsigned {
    WHITELIST_ERR_NO_CALLBACK = 0,  // and any code that is not listed here
    WHITELIST_ERR_TOO_MANY_DEVICES = 1,
    WHITELIST_ERR_PARAMETERS = 2,
};
int zigbee_join_whitelist_err_report(unsigned code);
int rori_whitelist_report_network_info(const TAL_ZG_NWK_INFO_S& info);

// A hook that sees the devices' frames. Set it before the device layer starts, if at all.
using WHITELIST_REPORT_CB = std::function<void(const TY_APS_FRAME_S&)>;
WHITELIST_REPORT_CB& rori_whitelist_get_cbs();
