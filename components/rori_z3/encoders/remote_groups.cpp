#include "rori_z3/encoders/remote_groups.h"

#include <charconv>
#include <map>
#include <mutex>
#include <optional>

#include "group_scene/group_scene.h"
#include "rori_z3/groups/group_file.h"
#include "runtime/tal_log.h"
#include "runtime/types.h"

namespace {

struct STATE_S {
    std::mutex mtx;
    std::map<std::string, uint16_t, std::less<>> announced;  // by device id
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

std::optional<uint16_t> announced_group(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto found = st.announced.find(dev_id);
    return found == st.announced.end() ? std::nullopt : std::optional(found->second);
}

// 0: the token is another device's, or names no group.
uint16_t group_of(std::string_view token, std::string_view dev_id) {
    uint16_t group_id = 0;
    if (token.starts_with(dev_id) && token.size() > dev_id.size())
        std::from_chars(token.data() + dev_id.size() + 1, token.data() + token.size(), group_id);
    return group_id;
}

}  // namespace

int remote_grp_info_read(std::string_view dev_id, uint16_t& group_id) {
    std::vector<std::string> tokens;
    if (rori_z3_grp_file_read(tokens) != 0) return OPRT_COM_ERROR;
    for (const std::string& token : tokens)
        if ((group_id = group_of(token, dev_id)) != 0) return 0;

    const std::string id(dev_id);
    PR_DEBUG("can not find grp info:%s", id.c_str());
    group_id = 0;
    uint16_t scene_id = 0;
    (void)rori_iot_get_group_scene_by_dev(group_id, scene_id, 0, dev_id);  // then it stays 0
    if (group_id == 0) PR_DEBUG("can not find grp info:%s", id.c_str());
    return 0;
}

int remote_dimmable_scene_save_group(std::string_view dev_id, uint16_t group_id) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.announced[std::string(dev_id)] = group_id;
    return 0;
}

int remote_dimmable_scene_get_gid(std::string_view dev_id, uint16_t& group_id) {
    if (dev_id.empty()) {
        PR_ERR("remote_dimmable_scene_get_gid INVALID_PARM");
        return OPRT_INVALID_PARM;
    }
    const std::optional<uint16_t> announced = announced_group(dev_id);
    if (!announced) {
        PR_ERR("remote_dimmable_scene_get_giderror: %d", OPRT_NOT_FOUND);
        return OPRT_NOT_FOUND;
    }
    group_id = *announced;
    return 0;
}
