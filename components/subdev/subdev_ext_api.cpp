#include "subdev/subdev_ext_api.h"

#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <vector>

#include "gw_cntl/rori_iot_config.h"
#include "runtime/tal_file.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "storage/store_file.h"
#include "subdev/subdev_core.h"
#include "svc_rori_cloud/cloud_log.h"

namespace {

template <class T>
std::shared_ptr<const T> part_of_cntl(T GW_CNTL_S::*part) {
    const auto cntl = get_gw_cntl();
    return {cntl, &((*cntl).*part)};
}

struct FLAG_S {
    const char* file;
    const char* name;  // for the log
};
constexpr FLAG_S ENGINEER = {"engineer_dev_flag.ini", "engineer"};
constexpr FLAG_S NORMAL = {"normal_dev_flag.ini", "normal"};

std::string path_of(const FLAG_S& flag) {
    return std::filesystem::path(rori_get_config().storage_path) / flag.file;
}

int set_flag(const FLAG_S& flag, bool on) {
    const std::string path = path_of(flag);
    if (!on) return remove_file(path);
    if (uni_fs_is_exist(path)) return 0;
    if (replace_file(path, {}) == 0 && chmod(path.c_str(), 0755) == 0) return 0;
    PR_ERR("fail to creat %s dev flag file", flag.name);
    return OPRT_COM_ERROR;
}

int has_flag(const FLAG_S& flag) {
    const std::string path = path_of(flag);
    const bool exists = uni_fs_is_exist(path);
    PR_DEBUG(exists ? " %s is exist" : " %s is not exist", path.c_str());
    return exists;
}

}  // namespace

// --- the control record

std::shared_ptr<const GW_CNTL_S> rori_iot_ext_get_gw_cntl() {
    return get_gw_cntl();
}

std::shared_ptr<const GW_WSM> rori_iot_ext_get_gw_wsm() {
    return part_of_cntl(&GW_CNTL_S::gw_wsm);
}

std::shared_ptr<const GW_DI> rori_iot_ext_get_gw_if() {
    return part_of_cntl(&GW_CNTL_S::gw_if);
}

std::shared_ptr<const GW_AI> rori_iot_ext_get_gw_key() {
    return part_of_cntl(&GW_CNTL_S::gw_ai);
}

std::shared_ptr<const GW_BI> rori_iot_ext_get_gw_dev_id() {
    return part_of_cntl(&GW_CNTL_S::gw_bi);
}

void rori_iot_ext_set_gw_ext_stat(uint8_t stat) {
    set_gw_ext_stat(stat);
}

int rori_iot_ext_get_net_stat() {
    return get_gw_nw_stat();
}

// --- devices

std::shared_ptr<DEV_CNTL_S> rori_iot_ext_get_dev_cntl(std::string_view dev_id) {
    return get_dev_cntl(dev_id);
}

std::shared_ptr<DP_CNTL_S> rori_iot_ext_get_dp_cntl(std::string_view dev_id, uint8_t dpid) {
    return get_dev_dp_cntl(dev_id, dpid);
}

int rori_iot_ext_subdev_limit_set(int count) {
    return subdev_limit_set_max(count);
}

int rori_iot_ext_subdev_num() {
    return subdev_limit_get_cur();
}

int rori_iot_ext_subdev_over_limit() {
    return subdev_limit_over();
}

int rori_iot_ext_engr_dev_flag_create(bool on) {
    return set_flag(ENGINEER, on);
}

int rori_iot_ext_normal_dev_flag_create(bool on) {
    return set_flag(NORMAL, on);
}

int rori_iot_ext_engr_dev_flag_exist() {
    return has_flag(ENGINEER);
}

int rori_iot_ext_normal_dev_flag_exist() {
    return has_flag(NORMAL);
}

// A log that fails has nowhere to say so.
void subdev_log_seq_record(std::string_view dev_id, uint32_t time, int code) {
    constexpr char NAME[] = "sub_dev";
    constexpr uint8_t RECORD_DEVICE = 1, RECORD_TIME = 2, RECORD_CODE = 3;
    if (gw_mgr_get_engr_mode()) return;
    if (time != 0) (void)log_seq_add_str(NAME, RECORD_TIME, LOG_SEQ_TIME, std::to_string(time));
    (void)log_seq_add_str(NAME, RECORD_CODE, LOG_SEQ_DECIMAL, std::to_string(code));
    if (!dev_id.empty()) (void)log_seq_add_str_flush(NAME, RECORD_DEVICE, LOG_SEQ_TEXT, dev_id);
}

void subdev_log_seq_record_err(std::string_view dev_id, int code) {
    constexpr uint8_t RECORD_CODE = 36, RECORD_DEVICE = 0;
    if (dev_id.empty()) {
        PR_ERR("dev_id is NULL");
        return;
    }
    // A log that fails has nowhere to say so.
    (void)log_seq_add_str("subdev", RECORD_CODE, LOG_SEQ_DECIMAL, std::to_string(code));
    (void)log_seq_add_str_flush("subdev", RECORD_DEVICE, LOG_SEQ_TEXT, dev_id);
}

// --- helpers

int rori_iot_ext_exec_cmd(std::span<const std::string> args) {
    if (args.empty()) return OPRT_COM_ERROR;
    printf("exec-> %s\n", uni_join(args, ' ').c_str());
    std::vector<char*> argv;
    for (const std::string& arg : args) argv.push_back(const_cast<char*>(arg.c_str()));
    argv.push_back(nullptr);

    pid_t child = 0;
    if (posix_spawnp(&child, argv[0], nullptr, nullptr, argv.data(), environ) != 0)
        return OPRT_COM_ERROR;
    int status = 0;
    while (waitpid(child, &status, 0) < 0)
        if (errno != EINTR) return OPRT_COM_ERROR;
    return WIFEXITED(status) ? WEXITSTATUS(status) : OPRT_COM_ERROR;
}

int rori_iot_ext_hex_str_reverse(std::string& hex) {
    const size_t pairs = hex.size() / 2;
    for (size_t i = 0; i < pairs / 2; ++i)
        std::swap_ranges(&hex[2 * i], &hex[2 * i + 2], &hex[2 * (pairs - 1 - i)]);
    return int(hex.size());
}
