#include "rori_z3/groups/membership.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "group_scene/group_scene.h"
#include "group_scene/group_scene_cmd.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/ids.h"
#include "rori_z3/models/endpoints.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_events.h"

namespace {

constexpr uint32_t SETTLE_S = 2;  // of a device that has just been paired
constexpr uint32_t RETRY_S = 60;
constexpr int TRIES = 3;

constexpr char OWING_KEY[] = "z3-grp-owing";  // ids of devices

struct STATE_S {
    std::mutex disk_mtx;  // keeps the writes in the order of the changes

    std::mutex mtx;  // guards the set
    std::set<std::string, std::less<>> rebound;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

int join_plain(std::string_view dev_id, std::string_view grp_id) {
    std::vector<uint8_t> endpoints;
    int ret = rori_z3_get_dev_default_grp_eps(dev_id, endpoints);
    if (ret == 0) ret = __update_sce_list(dev_id, endpoints);
    if (ret == 0) ret = gw_adapter_grp_add(dev_id, grp_id);
    rori_z3_sce_dev_del(dev_id);
    return ret;
}

bool goes_by_index(std::string_view grp_id) {
    return rori_z3_group_id_parse(grp_id) > Z3_PLAIN_GROUP_MAX;
}

std::vector<uint16_t> groups_of(std::string_view dev_id) {
    std::vector<uint16_t> groups;
    for (size_t index = 0;; ++index) {
        uint16_t group = 0, scene = 0;
        (void)rori_iot_get_group_scene_by_dev(group, scene, index, dev_id);  // else it stays 0
        if (group == 0) return groups;
        if (std::ranges::count(groups, group) == 0) groups.push_back(group);
    }
}

// --- who is owed its groups. A power cut may come before it has them.

std::vector<std::string> read_owing() {
    std::string text;
    if (wd_common_read(OWING_KEY, text) != 0) return {};  // mostly there is none
    return json_strings(JSON_PTR(cJSON_Parse(text.c_str())).get());
}

void set_owing(std::string_view dev_id, bool owes) {
    const std::lock_guard disk(state().disk_mtx);
    std::vector<std::string> ids = read_owing();
    if ((std::ranges::count(ids, dev_id) > 0) == owes) return;
    if (owes)
        ids.emplace_back(dev_id);
    else
        std::erase(ids, dev_id);
    LOG_CALL(ids.empty() ? wd_common_delete(OWING_KEY)
                         : wd_common_write(OWING_KEY, json_text(json_array_of(ids))));
}

// Whoever is silent for one group is silent for all, and everybody's groups wait meanwhile.
void enter_again(const std::string& dev_id, std::vector<uint16_t> groups, int tries) {
    while (!groups.empty()) {
        const int ret = rori_z3_grp_enter(dev_id, std::to_string(groups.front()));
        PR_NOTICE("%s is put back into group %u: %d", dev_id.c_str(), groups.front(), ret);
        if (ret == Z3_GRP_SCE_TIMEOUT) break;
        groups.erase(groups.begin());
        tries = TRIES;
    }
    if (groups.empty()) return set_owing(dev_id, false);
    if (tries == 1) return;  // the next start tries again
    LOG_CALL(group_scene_cmd_queue([=] { enter_again(dev_id, groups, tries - 1); }, RETRY_S));
}

bool take_rebound(std::string_view dev_id) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    const auto device = st.rebound.find(dev_id);
    if (device == st.rebound.end()) return false;
    st.rebound.erase(device);
    return true;
}

int on_rebind(void* data) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    st.rebound.insert(static_cast<const SUBDEV_EVENT_S*>(data)->id);
    return 0;
}

}  // namespace

int rori_z3_grp_enter(std::string_view dev_id, std::string_view grp_id) {
    return (goes_by_index(grp_id) ? gw_adapter_grp_add_by_index : join_plain)(dev_id, grp_id);
}

int rori_z3_grp_quit(std::string_view dev_id, std::string_view grp_id) {
    return (goes_by_index(grp_id) ? gw_adapter_grp_del_by_index : gw_adapter_grp_del)(dev_id,
                                                                                      grp_id);
}

void rori_z3_grp_note_owing(std::string_view dev_id) {
    if (!groups_of(dev_id).empty()) set_owing(dev_id, true);
}

int rori_z3_grp_restore_init() {
    for (const std::string& id : read_owing())
        LOG_CALL(group_scene_cmd_queue([id] { enter_again(id, groups_of(id), TRIES); }, RETRY_S));
    return ty_subscribe_event(SUBDEV_EVT_REBIND, "z3_groups", on_rebind);
}

void rori_z3_grp_restore(std::string_view dev_id) {
    if (!take_rebound(dev_id)) return;
    const std::vector<uint16_t> groups = groups_of(dev_id);
    if (groups.empty()) return set_owing(dev_id, false);
    LOG_CALL(group_scene_cmd_queue(
        [id = std::string(dev_id), groups] { enter_again(id, groups, TRIES); }, SETTLE_S));
}

void rori_z3_grp_restore_cancel(std::string_view dev_id) {
    (void)take_rebound(dev_id);  // most are not among them
    set_owing(dev_id, false);
}
