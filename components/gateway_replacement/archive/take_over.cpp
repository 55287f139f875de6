#include "gateway_replacement/archive/take_over.h"

#include <algorithm>
#include <cstdio>

#include "gateway_replacement/archive/contents.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network/start.h"
#include "rori_z3/network_state.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "tal_zigbee_host_slabs/files/network_file.h"

namespace {

constexpr int64_t WAIT_MAX_MS = 60'000;
constexpr uint32_t NETWORK_UP = 3;
constexpr uint32_t ASK_EVERY_MS = 1000;
constexpr uint32_t RECOVERY_MS = 10'000;  // the host restores twice

bool within_a_minute(const std::function<bool()>& ready) {
    const int64_t until_ms = plat_now_ms() + plat_peer_ms(WAIT_MAX_MS);
    while (!ready()) {
        if (plat_now_ms() >= until_ms) return false;
        tal_system_sleep(ASK_EVERY_MS);
    }
    return true;
}

const std::string* valid_copy(const ARCHIVE& archive) {
    const std::string* flag = archive_find(archive, FILE_NETWORK_FLAG);
    if (!flag || flag->empty()) return nullptr;
    return archive_find(archive, flag->front() != 0 ? FILE_NETWORK_1 : FILE_NETWORK_0);
}

// Devices ignore a frame counter that they have seen. The old gateway has raised its own by
// 0x1000000 with each restore since the backup: this covers eight of them.
constexpr uint32_t COUNTER_AHEAD = 0x8000000;
constexpr uint32_t COUNTER_TOP = 0xFE000000;  // from where restores can't go on as usual

TAL_ZG_NWK_DATA_S far_ahead(TAL_ZG_NWK_DATA_S network) {
    const uint64_t counter = uint64_t{network.network_fc} + COUNTER_AHEAD;
    if (network.network_fc < COUNTER_TOP)
        network.network_fc = uint32_t(std::min<uint64_t>(counter, COUNTER_TOP));
    return network;
}

// The network in the files, if it is the same and newer: that of an earlier try, or of a
// gateway that goes back to its own backup.
std::optional<TAL_ZG_NWK_DATA_S> newer_than(const TAL_ZG_NWK_DATA_S& network) {
    TAL_ZG_NWK_DATA_S stored;
    const bool is_newer =
        host_network_file_read(stored) == 0 && stored.extended_pan_id == network.extended_pan_id &&
        stored.network_key == network.network_key && stored.network_fc >= network.network_fc;
    return is_newer ? std::optional(stored) : std::nullopt;
}

bool radio_comes_up_with(const TAL_ZG_NWK_DATA_S& network) {
    const uint32_t answers_before = rori_z3_get_globals().net_answers;
    return within_a_minute([&] {
        const TY_Z3_GLOBALS_S now = rori_z3_get_globals();
        if (now.net_answers != answers_before && now.net.netStatus == NETWORK_UP &&
            now.net.panId == network.pan_id && now.net.nwk_key == network.network_key)
            return true;
        LOG_CALL(rori_z3_net_info_req());
        return false;
    });
}

int recover(const TAL_ZG_NWK_DATA_S& network) {
    if (const int ret = rori_z3_fault_replace_notify(); ret != 0) return ret;
    tal_system_sleep(RECOVERY_MS);
    if (!radio_comes_up_with(network)) return OPRT_COM_ERROR;
    PR_DEBUG("ncp_mac_cur:%s", rori_z3_get_user_cfg_str().c_str());
    return 0;
}

}  // namespace

std::optional<TAL_ZG_NWK_DATA_S> archive_network(const ARCHIVE& archive) {
    const std::string* text = valid_copy(archive);
    const auto network = text ? host_network_text_parse(*text) : std::nullopt;
    if (!network) PR_ERR("open zigbee_net_info_file failed.");
    return network;
}

void NcpMinimum::set(std::string_view version) {
    std::sscanf(std::string(version).c_str(), "%d.%d.%d", &numbers_[0], &numbers_[1], &numbers_[2]);
    PR_NOTICE("zigbee ncp version that support gateway fault replace:%s", text().c_str());
}

std::string NcpMinimum::text() const {
    return std::to_string(numbers_[0]) + '.' + std::to_string(numbers_[1]) + '.' +
           std::to_string(numbers_[2]);
}

NCP_CHECK_E __ncp_version_check(const NcpMinimum& minimum) {
    within_a_minute(rori_z3_is_started);
    std::string version;
    if (rori_z3_get_coo_ver(version) != 0) {
        PR_ERR("COO version get fail.");
        return NCP_VERSION_UNKNOWN;
    }
    return rori_z3_coo_ver_check(version, minimum.text()) ? NCP_FIT : NCP_TOO_OLD;
}

TAKE_OVER_S take_over(const ARCHIVE& archive, TAKE_OVER_E how) {
    const std::optional<TAL_ZG_NWK_DATA_S> archived = archive_network(archive);
    if (!archived) return {OPRT_INVALID_PARM};
    if (!within_a_minute(rori_z3_is_started)) {
        PR_ERR("the zigbee device layer has not started");
        return {OPRT_COM_ERROR};
    }

    std::optional<TAL_ZG_NWK_DATA_S> network = newer_than(*archived);
    TAKE_OVER_S outcome;
    if (!network) {
        network = how == TAKE_OVER_E::for_good ? far_ahead(*archived) : *archived;
        outcome.ret = contents_install({CONTENTS_GP_SWITCHES}, archive);
        if (outcome.ret == 0) outcome.ret = host_network_file_install(*network);
        outcome.replaced = outcome.ret == 0;
    }
    if (outcome.ret == 0) outcome.ret = recover(*network);
    if (outcome.ret != 0) PR_ERR("the radio has not taken the network over: %d", outcome.ret);
    return outcome;
}
