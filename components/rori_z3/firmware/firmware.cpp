#include "rori_z3/firmware/firmware.h"

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "gw_cntl/dev_if.h"
#include "gw_cntl/gw_event.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/command/device_commands.h"
#include "rori_z3/command/status_query.h"
#include "rori_z3/firmware/firmware_download.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/host_link.h"
#include "rori_z3/models/identify.h"
#include "rori_z3/needs/bridges.h"
#include "rori_z3/needs/mcu.h"
#include "rori_z3/network_state.h"
#include "rori_z3/z3_work.h"
#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "subdev/services/subdev_meta.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/rori_iot_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr uint8_t FIRMWARE_ZIGBEE = 3;
constexpr uint8_t FIRMWARE_MCU = 9;

constexpr int64_t DOWNLOAD_TICK_MS = 10'000;
constexpr int64_t START_RETRY_MS = 5000;
constexpr unsigned START_RETRIES = 11;
constexpr int64_t MCU_START_MS = 30'000;
constexpr int64_t NO_PROGRESS_MS = 60'000;
constexpr int64_t RESTART_WAIT_MS = 30'000;

constexpr uint32_t PERCENT_DOWNLOADED = 5;
constexpr uint32_t PERCENT_RESTARTING = 98;

void rori_z3_ota_progress_cb();
void rori_z3_ota_start_retry_cb();
void rori_z3_ota_noprogress_cb();
void rori_z3_ota_restart_wait_cb();

struct STATE_S {
    std::mutex mtx;  // guards everything below
    std::function<void(int)> tell_ncp_result;
    bool ncp_ver_accepted = false;
    bool mac_checked = false;

    Z3_UPDATE_S update;
    bool is_downloading = false;
    uint32_t size_bytes = 0;
    uint32_t download_percent = 0;  // of the whole update
    unsigned start_retries = 0;
    std::string restarting_id;

    Z3Timer download{rori_z3_ota_progress_cb};
    Z3Timer start_retry{rori_z3_ota_start_retry_cb};
    Z3Timer no_progress{rori_z3_ota_noprogress_cb};
    Z3Timer restart_wait{rori_z3_ota_restart_wait_cb};
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- the radio

using VERSION = std::array<int, 3>;

// What follows the third number doesn't count.
std::optional<VERSION> parse_version(std::string_view text) {
    VERSION version{};
    for (int& number : version) {
        if (text.empty()) return std::nullopt;
        const std::string_view part = text.substr(0, text.find('.'));
        if (std::from_chars(part.begin(), part.end(), number).ec != std::errc())
            return std::nullopt;
        text.remove_prefix(std::min(part.size() + 1, text.size()));
    }
    return version;
}

void remove_ncp_image() {
    const auto image =
        std::filesystem::path(rori_get_config().cache_path) / "ota-files" / "NcpUpgrade.ota";
    std::error_code error;
    std::filesystem::remove(image, error);
    if (error) PR_ERR("remove %s: %s", image.c_str(), error.message().c_str());
}

// --- a device

// The next report tells the same, so a failure needs no answer.
void report_progress(uint32_t percent, std::string_view dev_id, uint8_t type) {
    (void)rori_iot_dev_upgd_progress_rept(percent, dev_id, type, 0);
}

void end_update(STATE_S& st) {
    st.update.isUg = st.update.isMcuUg = false;
    st.start_retry.stop();
    st.no_progress.stop();
}

// The cloud learns that the old version is still there.
void abandon(const Z3_UPDATE_S& update, const char* mcu_reason) {
    std::unique_lock lock(state().mtx);
    end_update(state());
    lock.unlock();
    if (!update.isMcuUg) return rori_iot_gw_subdev_update_local(update.curUgId);
    PR_ERR("%s", mcu_reason);
    rori_reliable_mcu_ug_reset();
    (void)rori_reliable_mcu_ver_query(update.curUgId);  // asked again at the next start
}

int ask_device_to_update(const std::string& dev_id) {
    const int ret = rori_z3_host_is_connected()
                        ? rori_z3_MsgSendTo(host_msg(TO_HOST_E::update_device, Z3_ID_S{dev_id}))
                        : OPRT_COM_ERROR;
    if (ret != 0) PR_ERR("rori_z3_MsgSendTo error.");
    return ret;
}

void rori_z3_ota_progress_cb() {
    const Z3_UPGRADE_CTX_S download = rori_z3_upgrade_get_ctx();
    const uint32_t percent = std::min(download.percent / 20, PERCENT_DOWNLOADED);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const Z3_UPDATE_S update = st.update;
    const bool goes_on = update.isUg && st.is_downloading;
    if (goes_on) {
        st.download_percent = percent;
        st.download.start(DOWNLOAD_TICK_MS);
    }
    lock.unlock();
    if (!goes_on) {
        PR_DEBUG("stop.");
        return;
    }
    PR_DEBUG("Dev %s updating, percent: %d%%.", update.curUgId.c_str(), int(percent));
    report_progress(percent, update.curUgId,
                    download.type == FIRMWARE_MCU ? FIRMWARE_MCU : FIRMWARE_ZIGBEE);
}

void rori_z3_ota_start_retry_cb() {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    const Z3_UPDATE_S update = st.update;
    const bool resends = update.isUg && !update.isMcuUg;
    const bool is_last = ++st.start_retries >= START_RETRIES;
    if (resends) st.start_retry.start(START_RETRY_MS);
    lock.unlock();

    if (resends) (void)ask_device_to_update(update.curUgId);  // logged, and counts as a try
    if (resends && !is_last) return;
    if (resends) PR_ERR("start update error.");
    abandon(update, "start dev mcu update error.");
}

void rori_z3_ota_noprogress_cb() {
    const Z3_UPDATE_S update = rori_z3_update_get();
    abandon(update, "dev mcu update timeout.");
    rori_z3_dev_hb_query(update.curUgId);
}

// The answer to the heartbeat query carries the new version.
void rori_z3_ota_restart_wait_cb() {
    std::unique_lock lock(state().mtx);
    const std::string id = state().restarting_id;
    lock.unlock();
    rori_iot_gw_subdev_update_local(id);
    rori_z3_dev_hb_query(id);
    tal_system_sleep(500);
    rori_z3_dev_hb_query(id);

    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) {
        PR_ERR("not found device, devid:%s", id.c_str());
        return;
    }
    PR_DEBUG("subdev ota finish, query lpdev heartbeat");
    (void)rori_z3_basic_ffcf_read(id, dev->uddd);  // else the old interval stays
}

uint32_t block_percent(uint32_t base, uint32_t offset, uint32_t size_bytes) {
    const uint64_t sent = uint64_t(offset) * 100 / size_bytes;
    return uint32_t(std::clamp<uint64_t>(base + sent * (100 - base) / 100, 2, 97));
}

void wait_for_restart(const std::string& id, uint8_t version) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.restarting_id = id;
    st.restart_wait.start(RESTART_WAIT_MS);
    const uint32_t size_bytes = st.size_bytes;
    lock.unlock();
    PR_DEBUG("update success, dev:%s, ver:%s.", id.c_str(), rori_z3_ver_text(version).c_str());
    report_progress(PERCENT_RESTARTING, id, FIRMWARE_ZIGBEE);
    PR_NOTICE("Dev %s updating, offset: %d, percent: %d%%, waiting dev restart.", id.c_str(),
              int(size_bytes), int(PERCENT_RESTARTING));
}

}  // namespace

int rori_z3_coo_update_req(std::function<void(int success)> done) {
    if (done) {
        const std::lock_guard lock(state().mtx);
        state().tell_ncp_result.swap(done);
    }
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::update_ncp));
}

void rori_z3_coo_update_result(uint8_t result) {
    std::unique_lock lock(state().mtx);
    const auto tell = state().tell_ncp_result;
    lock.unlock();
    if (result != 1) {
        PR_ERR("Zigbee COO update err.");
        if (tell) tell(0);
        return;
    }
    PR_DEBUG("Zigbee COO update success, will reboot.");
    if (tell) tell(1);
    remove_ncp_image();
    (void)gw_event_publish(GW_EVT_CTL_REBOOT);  // the application's to do
}

int rori_z3_get_coo_ver(std::string& version) {
    const std::string known = rori_z3_get_globals().net.ver;
    if (known.empty()) {
        PR_WARN("Zigbee COO ver is not get.");
        return OPRT_COM_ERROR;
    }
    version = known.substr(0, 10);
    PR_DEBUG("Zigbee COO ver is: %s.", uni_printable(version).c_str());
    return 0;
}

bool rori_z3_coo_ver_check(std::string_view current, std::string_view minimum) {
    if (current.size() <= 2 || minimum.size() <= 2) {
        PR_ERR("Invalid param,ver len invalid.");
        return false;
    }
    PR_DEBUG("COO cur version %s.", uni_printable(current).c_str());
    PR_DEBUG("COO valid version %s.", uni_printable(minimum).c_str());
    const std::optional<VERSION> has = parse_version(current);
    const std::optional<VERSION> needs = parse_version(minimum);
    if (!has) PR_ERR("COO cur version invaid:%s.", uni_printable(current).c_str());
    if (!needs) PR_ERR("COO valid version invaid:%s.", uni_printable(minimum).c_str());
    if (!has || !needs) return false;
    for (size_t i = 0; i < has->size(); ++i)
        PR_DEBUG("cur_ver[%zu]:%d,valid_ver[%zu]:%d.", i, (*has)[i], i, (*needs)[i]);
    if (*has >= *needs) return true;
    PR_ERR("COO version is less than valid ver:%d.%d.%d", (*needs)[0], (*needs)[1], (*needs)[2]);
    return false;
}

int rori_z3_ncp_ver_set(std::string_view current, std::string_view minimum) {
    if (!rori_z3_coo_ver_check(current, minimum)) {
        PR_ERR("ncp ver invalid.");
        return OPRT_COM_ERROR;
    }
    (void)rori_z3_MsgSendTo(host_msg(TO_HOST_E::mac_writable));  // logs by itself
    std::unique_lock lock(state().mtx);
    state().ncp_ver_accepted = true;
    lock.unlock();
    rori_z3_ncp_mac_check();
    return 0;
}

void rori_z3_ncp_mac_check() {
    const TY_Z3_GLOBALS_S globals = rori_z3_get_globals();
    if (globals.eTyZ3status != TY_Z3_INIT_END) {
        PR_DEBUG("g_tyz3Globals.eTyZ3status is not TY_Z3_INIT_END");
        return;
    }
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    if (!st.ncp_ver_accepted || std::exchange(st.mac_checked, true)) return;
    lock.unlock();
    if (globals.net.nodeEuiStr != "0000000000000000") {
        PR_DEBUG("g_tyz3Globals.address:%s", globals.net.nodeEuiStr.c_str());
        return;
    }
    PR_NOTICE("NCP mac is 0, need recovery");
    (void)rori_z3_MsgSendTo(host_msg(TO_HOST_E::recover_mac));  // logs by itself
}

int rori_z3_set_ncp_mac(std::string_view mac) {
    return rori_z3_MsgSendTo(host_msg(TO_HOST_E::set_ncp_mac, Z3_ID_S{std::string(mac)}));
}

int rori_z3_get_is_ug() {
    return rori_z3_update_get().isUg;
}

void rori_z3_set_is_ug(int is_ug) {
    const std::lock_guard lock(state().mtx);
    state().update.isUg = is_ug != 0;
}

void rori_z3_ota_timer_start(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.update = {.curUgId = std::string(dev_id), .isUg = true};
    st.is_downloading = true;
    st.download_percent = 0;
    st.download.start(DOWNLOAD_TICK_MS);
}

void rori_z3_ota_timer_stop() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.is_downloading = false;  // for a tick that has begun
    st.download.stop();
}

// The first block is asked for during the pause of the send.
int rori_z3_dev_update_req(std::string_view dev_id, uint32_t size_bytes) {
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.update = {.curUgId = std::string(dev_id), .isUg = true};
    st.size_bytes = size_bytes;
    st.start_retries = 0;
    st.start_retry.start(START_RETRY_MS);
    lock.unlock();
    if (ask_device_to_update(std::string(dev_id)) == 0) return 0;
    lock.lock();
    end_update(st);
    return OPRT_COM_ERROR;
}

Z3_UPDATE_S rori_z3_update_get() {
    const std::lock_guard lock(state().mtx);
    return state().update;
}

void rori_z3_mcu_ug_begin(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.update = {.curUgId = std::string(dev_id), .isUg = true, .isMcuUg = true};
    st.start_retry.start(plat_peer_ms(MCU_START_MS));
}

void rori_z3_mcu_ug_block_served() {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.start_retry.stop();
    st.no_progress.start(plat_peer_ms(NO_PROGRESS_MS));
}

void rori_z3_mcu_ug_end() {
    const std::lock_guard lock(state().mtx);
    end_update(state());
}

int rori_z3_dev_update_progress(const Z3_OTA_PROGRESS_S& block) {
    const std::string id = zb_eui64_text(block.eui64);
    STATE_S& st = state();
    std::unique_lock lock(st.mtx);
    st.start_retry.stop();
    st.no_progress.start(NO_PROGRESS_MS);  // also without a size: something must end it
    if (st.download_percent == 0) st.download_percent = PERCENT_DOWNLOADED;
    const uint32_t base = st.download_percent;
    const uint32_t size_bytes = st.size_bytes;
    lock.unlock();

    (void)rori_zigbee_lc_dev_upgrade_progress_notify(id, size_bytes, block.offset);  // always 0
    if (const int ret = rori_iot_fresh_dev_hb(id)) PR_ERR("rori_iot_fresh_dev_hb err:%d", ret);
    if (const auto& hook = rori_reliable_trd_get_ops().upgrade_progress) hook(id);
    if (size_bytes == 0) {
        PR_ERR("subdev ota ug file size = 0.");
        return OPRT_COM_ERROR;
    }
    const uint32_t percent = block_percent(base, block.offset, size_bytes);
    report_progress(percent, id, FIRMWARE_ZIGBEE);
    PR_DEBUG("Dev %s updating, offset: %d, percent: %d%%.", id.c_str(), int(block.offset),
             int(percent));
    return 0;
}

void rori_z3_dev_update_result(const Z3_OTA_END_S& end) {
    const std::string id = zb_eui64_text(end.eui64);
    const auto version = uint8_t(end.version);
    (void)rori_zigbee_lc_dev_upgrade_status_notify(id, end.status);  // always 0
    if (rori_z3_user_dev_find(id)) {
        PR_DEBUG("user device: %s, upgrade status: %d, version: 0x%02x", id.c_str(), end.status,
                 version);
        (void)rori_z3_user_dev_upgrade_end(id, end.status, version);  // always 0
    } else if (end.status != 0) {
        PR_ERR("update fail, dev:%s, status:0x%x.", id.c_str(), end.status);
        rori_iot_gw_subdev_update_local(id);
    } else {
        wait_for_restart(id, version);
    }
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.download_percent = 0;
    end_update(st);
}

int rori_z3_mcu_ver_report(const Z3_MCU_VERSION_S& mcu) {
    const std::string id = zb_eui64_text(mcu.eui64);
    const DEV_IF_PTR dev = rori_iot_get_dev_if(id);
    if (!dev) PR_WARN("Waring:Don't found device dev_id: %s.", id.c_str());
    if (!dev || !rori_z3_uddd_need_mcu_update(dev->uddd)) return OPRT_COM_ERROR;
    PR_DEBUG("MCU version report: %s 0x%02X.", id.c_str(), mcu.version);
    // As the MCU's own answer has it, behind a sequence number.
    const uint8_t payload[] = {mcu.version, mcu.version, mcu.version};
    return rori_reliable_mcu_ver_update(*dev, payload);
}

void rori_z3_sdk_ver_report(const Z3_SDK_VERSION_S& sdk) {
    const std::string ids[] = {zb_eui64_text(sdk.eui64)};
    const std::string text = sdk.text.substr(0, sdk.text.find('\0'));
    PR_DEBUG("nodeEui64 %s dev sdk ver len.%zu.", ids[0].c_str(), sdk.text.size());
    PR_DEBUG("dev sdk ver:%s.", uni_printable(text).c_str());
    (void)gw_http_report_sdk_version_meta(ids, text);  // logs by itself
}
