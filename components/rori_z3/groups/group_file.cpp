#include "rori_z3/groups/group_file.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <set>

#include "group_scene/group_scene.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/clusters.h"
#include "rori_z3/groups/frames.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/hooks/user_devices.h"
#include "rori_z3/ids.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "storage/store_file.h"

namespace {

constexpr size_t TOKEN_MAX = 40;
constexpr std::string_view TOKEN_LETTERS =
    "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_";

// Held over all work on the file, and over what that logs.
std::mutex& file_mutex() {
    static auto* mtx = new std::mutex;
    return *mtx;
}

std::string file_path() {
    return rori_get_config().storage_path + "grpIds.txt";
}

std::vector<std::string> tokens_of(std::string_view text) {
    std::vector<std::string> tokens;
    while (!text.empty()) {
        const size_t size = std::min(text.find_first_not_of(TOKEN_LETTERS), text.size());
        if (size == 0 || size > TOKEN_MAX) break;
        tokens.emplace_back(text.substr(0, size));
        text.remove_prefix(size);
        if (text.starts_with(',')) text.remove_prefix(1);
    }
    return tokens;
}

int read_tokens(std::vector<std::string>& tokens) {
    const std::string path = file_path();
    StoreFile file;
    std::vector<uint8_t> bytes;
    const int opened = open_file(path, file);
    if (opened != OPRT_NOT_FOUND) {
        PR_DEBUG("open %s", path.c_str());
        if (opened != 0 || read_file(file, bytes) != 0) {
            PR_DEBUG("%s failed.\r\n", path.c_str());
            return OPRT_COM_ERROR;
        }
    }
    tokens = tokens_of(text_of(bytes));
    return 0;
}

std::string token_of(std::string_view dev_id, uint16_t group_id) {
    return std::string(dev_id) + '_' + std::to_string(group_id);
}

int drop_tokens(const std::function<bool(const std::string&)>& is_meant,
                std::vector<std::string>& dropped) {
    const std::lock_guard lock(file_mutex());
    std::vector<std::string> tokens, meant;
    if (const int ret = read_tokens(tokens)) return ret;
    std::string kept;
    for (const std::string& token : tokens) {
        if (is_meant(token))
            meant.push_back(token);
        else
            kept += token + ',';
    }
    if (!meant.empty() && replace_file(file_path(), bytes_of(kept)) != 0) {
        PR_ERR("open %s failed.\r\n", file_path().c_str());
        return OPRT_COM_ERROR;
    }
    dropped = std::move(meant);
    return 0;
}

// --- ending groups

void broadcast_removal(uint16_t group_id) {
    (void)__gw_adapter_grp_send({}, GROUPS_REMOVE, {&group_id, 1}, {}, Z3_ENDPOINT_ALL);  // logged
}

void end_group_of_token(std::string_view token) {
    const std::string_view digits = token.substr(token.find('_') + 1);
    const auto group_id =
        digits.size() >= 2 && digits.size() <= 5 ? rori_z3_group_id_parse(digits) : std::nullopt;
    if (!group_id) {
        PR_ERR("gid err.");
        return;
    }
    broadcast_removal(*group_id);
    tal_system_sleep(200);
}

// With the two further ids of the other families of lamps, if it owns them.
void end_local_group(uint16_t group_id) {
    PR_DEBUG("Broadcast del gid = %d", group_id);
    broadcast_removal(group_id);
    LOG_CALL(rori_iot_group_del(group_id));
    if (group_id > Z3_PLAIN_GROUP_MAX)
        for (const int index : {1, 9})
            if (const auto id = rori_z3_group_id_add(group_id, index)) broadcast_removal(*id);
    tal_system_sleep(150);
}

void end_local_groups(std::string_view dev_id) {
    for (std::set<uint16_t> seen;;) {
        uint16_t group_id = 0, scene_id = 0;
        (void)rori_iot_get_group_scene_by_dev(group_id, scene_id, 0, dev_id);  // else it stays 0
        if (group_id == 0 || !seen.insert(group_id).second) return;
        end_local_group(group_id);
    }
}

}  // namespace

int rori_z3_grp_file_read(std::vector<std::string>& tokens) {
    const std::lock_guard lock(file_mutex());
    return read_tokens(tokens);
}

int rori_z3_grp_file_find(std::string_view dev_id, uint16_t group_id, bool& found) {
    std::vector<std::string> tokens;
    if (const int ret = rori_z3_grp_file_read(tokens)) return ret;
    const std::string token = token_of(dev_id, group_id);
    found = std::ranges::count(tokens, token) > 0;
    PR_DEBUG(found ? "find grp info:%s" : "can not find grp info:%s", token.c_str());
    return 0;
}

int rori_z3_grp_file_del_dev(std::string_view dev_id, uint16_t group_id) {
    const std::string id(dev_id), wanted = token_of(dev_id, group_id);
    PR_DEBUG("dev_id:%s grp_id:%d", id.c_str(), group_id);
    std::vector<std::string> dropped;
    const int ret = drop_tokens([&](const std::string& token) { return token == wanted; }, dropped);
    if (ret == 0 && dropped.empty())
        PR_DEBUG("Device is not in grp, device_id:%s grp:%d", id.c_str(), group_id);
    return ret;
}

int __gw_grpid_delete_by_devid(std::string_view dev_id, bool broadcast) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    PR_DEBUG(" dev_id:%s .", std::string(dev_id).c_str());
    std::vector<std::string> dropped;
    const int ret = drop_tokens(
        [&](const std::string& token) { return token.find(dev_id) != token.npos; }, dropped);
    if (ret != 0 || !broadcast) return ret;
    std::ranges::for_each(dropped, end_group_of_token);
    end_local_groups(dev_id);
    return 0;
}

int rori_z3_reset_files_clear() {
    LOG_CALL(rori_z3_user_dev_db_clear());
    std::unique_lock lock(file_mutex());
    const int ret = remove_file(file_path());
    lock.unlock();
    LOG_CALL(rori_z3_lua_reset());
    return ret;
}
