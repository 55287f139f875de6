#include "kembr/src/cloud/ty_src/user_system.h"

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <thread>
#include <vector>

#include "runtime/log_call.h"
#include "runtime/tal_file.h"
#include "runtime/tal_os.h"
#include "storage/rcd_db.h"
#include "storage/store_file.h"
#include "subdev/subdev_ext_api.h"
#include "svc_devos/rori_devos_reset.h"

namespace fs = std::filesystem;

namespace {

constexpr char HOME_DATA[] = "/customer/qzo/";
constexpr char SET_ASIDE[] = "/customer/qzo/wiping";  // while it is there, a reset isn't done

constexpr uint32_t LAST_MESSAGES_MS = 5000;  // for the cloud that has asked for the reset
constexpr uint32_t REBOOT_MS = 30'000;

// Set before the core's threads start, and never destroyed. Empty for one that
// doesn't lie below HOME_DATA.
std::string& storage_folder() {
    static auto* folder = new std::string;
    return *folder;
}

void remove_tree(const fs::path& path) {
    constexpr int TRIES = 3;  // a thread may just be adding a file
    std::error_code error;
    for (int tries = 0; tries == 0 || (error && tries < TRIES); ++tries)
        fs::remove_all(path, error);
    if (error) PR_ERR("remove %s fails: %s", path.c_str(), error.message().c_str());
}

void empty_home_data() {
    std::vector<fs::path> entries;
    std::error_code error;
    for (fs::directory_iterator entry(HOME_DATA, error), end; entry != end; entry.increment(error))
        if (entry->path() != SET_ASIDE) entries.push_back(entry->path());
    for (const fs::path& entry : entries) remove_tree(entry);
    remove_tree(SET_ASIDE);
    const StoreFile folder(open(HOME_DATA, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    syncfs(folder.fd());
}

}  // namespace

void user_system_init(const std::string& storage_path) {
    const std::string folder = (fs::path(storage_path) / "").lexically_normal().parent_path();
    if (folder.starts_with(HOME_DATA)) storage_folder() = folder;
    if (!uni_fs_is_exist(SET_ASIDE)) return;
    empty_home_data();
    LOG_CALL(uni_fs_mkdir_all(storage_path));
}

void kembr_gw_reset_cb(int type) {
    const bool remote = type == GW_RESET_REMOTE_UNACTIVE || type == GW_RESET_REMOTE_FACTORY;
    if (!remote && type != GW_RESET_LOCAL_FACTORY) return;
    if (remote) tal_system_sleep(LAST_MESSAGES_MS);
    if (!storage_folder().empty()) LOG_CALL(rename_file(storage_folder(), SET_ASIDE));
    empty_home_data();
    _exit(0);  // not exit(): other threads still run
}

void kembr_gw_reboot_cb() {
    PR_DEBUG("gw reboot callback");
    LOG_CALL(rcd_db_save_all());
    sync();
    std::thread([] {  // the command may hang too
        const std::string reboot[] = {"reboot"};
        const int status = rori_iot_ext_exec_cmd(reboot);
        if (status == 0) return;
        PR_ERR("reboot fails: %d", status);
        _exit(0);
    })
        .detach();
    tal_system_sleep(REBOOT_MS);
    _exit(0);
}
