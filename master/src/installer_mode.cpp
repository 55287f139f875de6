#include "master/src/installer_mode.h"

#include <filesystem>

#include "engineering/hand_over.h"
#include "engineering/rori_engr_api.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_iot_sdk/rori_iot_sdk.h"
#include "runtime/log_call.h"
#include "storage/store_file.h"
#include "subdev/subdev_ext_api.h"
#include "zigbee_svc/master_only/rori_engr_zig_api.h"

namespace {

constexpr char FLAG_FILE[] = "/customer/workmode";

// The log may be a link, and grows while it is read, which tar tells by status 1.
int pack_log(std::string& path) {
    path = "/tmp/rori_log.tar.gz";
    const std::string words[] = {"tar", "-czhf", path, "-C", "/tmp", "rori.log"};
    const int status = rori_iot_ext_exec_cmd(words);
    return status == 0 || status == 1 ? 0 : OPRT_COM_ERROR;
}

}  // namespace

std::string installer_mode_choose() {
    std::error_code error;
    if (!std::filesystem::exists(FLAG_FILE, error)) return rori_get_config().storage_path;
    const std::string folder = engr_folder();
    const bool is_ready = rori_engr_mode_enable() == 0 &&
                          make_folder(std::filesystem::path(folder).parent_path()) == 0;
    return is_ready ? folder : "";
}

int installer_mode_register(std::function<void()> end_process) {
    const auto finished = [end_process = std::move(end_process)] {
        LOG_CALL(remove_file(FLAG_FILE));  // else the tool meets the mode again, and repeats
        end_process();
    };
    LOG_CALL(rori_engineer_set_rori_zigbee_enable());
    const int ret = rori_user_iot_engineer_register(rori_get_config().pid,
                                                    {.fetch_log = pack_log, .finished = finished});
    PR_NOTICE("rori_user_iot_engineer_register: %d", ret);  // -6 is normal
    const bool site_in_danger = !rori_engr_is_engineer_mode() && engr_hand_over_is_unconverted();
    return site_in_danger ? OPRT_COM_ERROR : 0;
}

int installer_mode_sdk_init(uint8_t net_mode, const std::string& version) {
    const RORI_IOT_CONFIG_S& config = rori_get_config();
    const std::string pid = json_string(config.root.get(), "pid_engr");
    return rori_iot_sdk_engr_init(net_mode, pid.empty() ? config.pid : pid, version, {});
}
