#include "rori_z3/firmware/firmware_download.h"

#include <algorithm>
#include <filesystem>
#include <mutex>

#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/firmware/upgrade_file.h"
#include "rori_z3/needs/mcu.h"
#include "runtime/log_call.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/rori_iot_api.h"

namespace {

constexpr uint8_t FIRMWARE_ZIGBEE = 3;
constexpr uint8_t FIRMWARE_MCU = 9;
constexpr uint32_t DEV_IMAGE_MAX_BYTES = 1048576;
constexpr uint32_t INSTALL_POLL_MS = 1000;

struct STATE_S {
    std::mutex mtx;  // guards everything below
    bool busy = false;
    Z3_UPGRADE_CTX_S progress;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

bool take_turn(uint8_t type) {
    const bool installs = rori_z3_get_is_ug() == 1;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (installs || st.busy) return false;
    st.busy = true;
    st.progress = {type, 0};
    return true;
}

void end_turn() {
    const std::lock_guard lock(state().mtx);
    state().busy = false;
}

void note_progress(uint32_t offset, uint32_t total) {
    const uint64_t percent = total == 0 ? 0 : uint64_t{offset} * 100 / total;
    const std::lock_guard lock(state().mtx);
    state().progress.percent = uint32_t(std::min<uint64_t>(percent, 100));
}

// --- the two kinds

struct UPDATE_S {
    std::string dev_id;  // empty: the radio
    FW_UG_S fw;
    std::string path = {};
    GW_UG_FILE_PTR file = {};
};

struct KIND_S {
    const char* file_name;
    int (*download)(const UPDATE_S& update, GET_FILE_CB take, UPGRADE_NOTIFY_CB done);
    void (*install)(const UPDATE_S& update);
    void (*fail)(int result);
};

constexpr KIND_S RADIO = {
    .file_name = "NcpUpgrade.ota",
    .download =
        [](const UPDATE_S& update, GET_FILE_CB take, UPGRADE_NOTIFY_CB done) {
            return rori_iot_upgrade_dev_fw(update.fw, std::move(take), std::move(done), true, 0);
        },
    .install =
        [](const UPDATE_S&) {
            PR_NOTICE("Updating ncp...");
            LOG_CALL(rori_z3_coo_update_req());
        },
    .fail = [](int result) { PR_ERR("the gateway upgrade failed, ret:%d", result); },
};

// The timer tells the cloud of the progress. It comes first, since the download may
// have ended before its start returns.
int download_for_device(const UPDATE_S& update, GET_FILE_CB take, UPGRADE_NOTIFY_CB done) {
    rori_z3_ota_timer_start(update.dev_id);
    return rori_iot_gw_subdev_upgrade_start(update.dev_id, update.fw, std::move(take),
                                            std::move(done), false, 0);
}

// While this thread waits, the gateway's state says that a device is being updated.
void install_in_device(const UPDATE_S& update) {
    rori_z3_ota_timer_stop();
    if (update.fw.tp == FIRMWARE_MCU)
        LOG_CALL(rori_reliable_mcu_ug_start(update.dev_id, update.fw, update.path));
    else
        LOG_CALL(rori_z3_dev_update_req(update.dev_id, update.fw.file_size));
    while (rori_z3_get_is_ug() == 1) tal_system_sleep(INSTALL_POLL_MS);
    PR_NOTICE("zigbee %s upgrade complete, ver:%s\r\n", update.dev_id.c_str(),
              uni_printable(update.fw.sw_ver).c_str());
}

void fail_for_device(int result) {
    rori_z3_ota_timer_stop();
    rori_z3_set_is_ug(0);
    PR_ERR("dev download error.download_result = %d.", result);
}

constexpr KIND_S DEVICE = {"ZigbeeDevUpgrade.ota", download_for_device, install_in_device,
                           fail_for_device};

// --- both

void finish(const KIND_S& kind, UPDATE_S& update, int result) {
    const int released = update.file ? release_upgrade_file(update.file, result != 0) : 0;
    if (result == 0 && released == 0)
        kind.install(update);
    else
        kind.fail(result != 0 ? result : released);
    end_turn();
}

int download(const KIND_S& kind, const std::shared_ptr<UPDATE_S>& update) {
    const auto folder = std::filesystem::path(rori_get_config().cache_path) / "ota-files";
    const int ret = create_upgrade_file(folder, kind.file_name, update->fw.file_size, update->file);
    if (ret != 0) return ret;
    update->path = update->file->path;

    const auto take = [update](const FW_UG_S&, uint32_t total, uint32_t offset,
                               std::span<const uint8_t> data, uint32_t&) {
        PR_DEBUG("Rev OTA File Data, Total_len:%d Offset:%d\tLen:%d", int(total), int(offset),
                 int(data.size()));
        note_progress(offset, total);
        return update->file ? write_upgrade_file(offset, data, *update->file) : OPRT_INVALID_PARM;
    };
    const auto done = [&kind, update](const FW_UG_S&, int result) {
        finish(kind, *update, result);
    };
    return kind.download(*update, take, done);
}

int start(const KIND_S& kind, std::string_view dev_id, const FW_UG_S& fw) {
    if (!take_turn(fw.tp)) {
        PR_ERR("Zigbee dev updating, so don't handle.");
        return OPRT_COM_ERROR;
    }
    const auto update = std::make_shared<UPDATE_S>(UPDATE_S{std::string(dev_id), fw});
    const int ret = download(kind, update);
    if (ret != 0) finish(kind, *update, ret);
    return ret;
}

}  // namespace

int rori_z3_gw_ota_start(const FW_UG_S& fw) {
    const std::string version = uni_printable(fw.sw_ver);
    PR_NOTICE("gw will upgrade, tp:%d ver:%s file_size:%d\r\n", fw.tp, version.c_str(),
              int(fw.file_size));
    if (fw.tp != FIRMWARE_ZIGBEE) {
        PR_ERR("Don't support update tp: %d.\r\n", fw.tp);
        return OPRT_NOT_SUPPORTED;
    }
    PR_DEBUG("Zigbee coo update Info.\r\n");
    std::string current;
    if (const int ret = rori_z3_get_coo_ver(current); ret != 0) {
        PR_ERR("ret:%d", ret);
        return ret;
    }
    if (current == fw.sw_ver) {
        PR_ERR("Don't support update, because ver is same.ver:%s.", version.c_str());
        return OPRT_NOT_SUPPORTED;
    }
    const int ret = start(RADIO, {}, fw);
    if (ret == 0)
        PR_NOTICE("gw start upgrade success, tp:%d ver:%s file_size:%d\r\n", fw.tp, version.c_str(),
                  int(fw.file_size));
    return ret;
}

int rori_z3_dev_ota_start(std::string_view dev_id, const FW_UG_S& fw) {
    if (dev_id.empty()) {
        PR_ERR("%s null", "dev_id");
        return OPRT_INVALID_PARM;
    }
    const std::string id = uni_printable(dev_id);
    PR_DEBUG("Zigbee dev %s update Info.\r\n", id.c_str());
    if (fw.tp != FIRMWARE_ZIGBEE && fw.tp != FIRMWARE_MCU) {
        PR_ERR("dont support this sub device upgrade type.%d", fw.tp);
        return OPRT_INVALID_PARM;
    }
    if (fw.file_size > DEV_IMAGE_MAX_BYTES) {
        PR_ERR("total_len:%d,out of range :%d.", int(fw.file_size), int(DEV_IMAGE_MAX_BYTES));
        return OPRT_INVALID_PARM;
    }
    const int ret = start(DEVICE, dev_id, fw);
    if (ret == 0)
        PR_NOTICE("zigbee %s start upgrade... ver:%s file_size:%d\r\n", id.c_str(),
                  uni_printable(fw.sw_ver).c_str(), int(fw.file_size));
    return ret;
}

Z3_UPGRADE_CTX_S rori_z3_upgrade_get_ctx() {
    const std::lock_guard lock(state().mtx);
    return state().progress;
}
