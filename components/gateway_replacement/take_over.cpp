#include "gateway_replacement/take_over.h"

#include <cstdio>

#include "gateway_replacement/archive/contents.h"
#include "rori_z3/network/firmware.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network/start.h"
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

// Then their frame counter is the newer one: an earlier try has raised it.
bool files_hold(const TAL_ZG_NWK_DATA_S& network) {
    TAL_ZG_NWK_DATA_S stored;
    return host_network_file_read(stored) == 0 && stored.pan_id == network.pan_id &&
           stored.eui64 == network.eui64 && stored.network_key == network.network_key;
}

// Both copies get the valid text, so that after a cut the old flag names no stale one.
int replace_files(const ARCHIVE& archive) {
    const std::string& text = *valid_copy(archive);
    const int ret = contents_install({CONTENTS_NETWORK.subspan(1)},
                                     {{FILE_NETWORK_1, text}, {FILE_NETWORK_0, text}});
    return ret != 0 ? ret : contents_install({CONTENTS_NETWORK.first(1)}, archive);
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

TAKE_OVER_S take_over(const ARCHIVE& archive) {
    const std::optional<TAL_ZG_NWK_DATA_S> network = archive_network(archive);
    if (!network) return {OPRT_INVALID_PARM};
    if (!within_a_minute(rori_z3_is_started)) {
        PR_ERR("the zigbee device layer has not started");
        return {OPRT_COM_ERROR};
    }

    TAKE_OVER_S outcome = {.replaced = !files_hold(*network)};
    if (outcome.replaced) outcome.ret = replace_files(archive);
    if (outcome.ret == 0) outcome.ret = recover(*network);
    if (outcome.ret != 0) PR_ERR("the radio has not taken the network over: %d", outcome.ret);
    return outcome;
}
