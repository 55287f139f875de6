#include "cloud_storage/user_log.h"

#include <fcntl.h>

#include <filesystem>
#include <fstream>
#include <mutex>
#include <sstream>

#include "gw_cntl/rori_iot_config.h"
#include "panel_port/tkl_cmd.h"
#include "panel_port/tkl_tar.h"
#include "rori_z3/host_link.h"
#include "runtime/log_call.h"
#include "runtime/sw_timer.h"
#include "runtime/tal_file.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "storage/store_file.h"

namespace {

constexpr char START_RECORD[] = "start_record_file";
constexpr const char* STORED[] = {"pro_mon_save_file", START_RECORD, "crash", "thread_dump"};
constexpr uint32_t RADIO_WAIT_MS = 1000;
constexpr uint64_t ARCHIVE_KEPT_MS = 120'000;

struct STATE_S {
    std::mutex mtx;  // held over a whole packing
    TIMER_ID clear_timer = 0;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::string in_folder(const std::string& folder, const char* name) {
    return std::filesystem::path(folder) / name;
}

std::string archive() {
    return in_folder(rori_get_config().cache_path, "rori_log.tar.gz");
}

void clear_archive() {
    if (uf_delete(archive()) == 0) PR_DEBUG("clear log:%s.", archive().c_str());
}

void log_the_system() {
    std::string output;
    LOG_CALL(tkl_cmd_run_shell("ps;free;df;ifconfig;uptime;cat /proc/uptime;cat /proc/meminfo",
                               &output));
    std::istringstream lines(output);
    for (std::string line; std::getline(lines, line);) PR_NOTICE("%s", uni_printable(line).c_str());

    LOG_CALL(rori_z3_host_counter_print());
    tal_system_sleep(RADIO_WAIT_MS);
}

std::vector<std::string> what_to_pack() {
    const RORI_IOT_CONFIG_S& config = rori_get_config();
    std::vector<std::string> paths = {in_folder(config.cache_path, "rori.log"), config.log_path};
    for (const char* name : STORED) paths.push_back(in_folder(config.storage_path, name));
    std::erase_if(paths, [](const std::string& path) { return !uni_fs_is_exist(path); });
    return paths;
}

// Made here, because tar keeps the rights of a file that is there.
int create_private(const std::string& path) {
    const StoreFile file(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    return file.is_open() ? OPRT_OK : OPRT_COM_ERROR;
}

}  // namespace

int user_log_pack(std::string& archive_path) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    if (st.clear_timer != 0) {
        LOG_CALL(sys_stop_timer(st.clear_timer));
    } else if (const int ret = sys_add_timer(clear_archive, st.clear_timer)) {
        PR_ERR("sys_add_timer error.");
        return ret;
    }
    log_the_system();

    clear_archive();
    int ret = create_private(archive());
    if (ret == OPRT_OK) ret = tkl_tar_pack(archive(), what_to_pack());
    if (ret != OPRT_OK) {
        PR_ERR("%s can't be packed: %d", archive().c_str(), ret);
        clear_archive();
        return ret;
    }
    if (sys_start_timer(st.clear_timer, ARCHIVE_KEPT_MS, TIMER_ONCE) != OPRT_OK)
        PR_ERR("sys_start_timer error.");
    archive_path = archive();
    return OPRT_OK;
}

int user_log_start_record() {
    std::string uptime;
    if (const int ret = tkl_cmd_run_shell("cat /proc/uptime;uptime", &uptime)) return ret;
    std::ofstream record(in_folder(rori_get_config().storage_path, START_RECORD), std::ios::app);
    return record << uptime << std::flush ? OPRT_OK : OPRT_COM_ERROR;
}
