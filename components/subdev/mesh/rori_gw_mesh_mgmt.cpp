#include "subdev/mesh/rori_gw_mesh_mgmt.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "subdev/heartbeat/hb_settings.h"
#include "subdev/heartbeat/subdev_hb.h"
#include "subdev/mesh/group_manage.h"
#include "subdev/mesh/mesh_adapter.h"
#include "subdev/subdev_events.h"
#include "svc_gw_base/needs.h"

namespace {

constexpr size_t REMOVALS_MAX = 2;

struct ADDITION_S {
    uint16_t node = 0;
    uint16_t group = 0;
    unsigned unbinds = 0;  // before it: a device's successor may get its address
    bool operator==(const ADDITION_S&) const = default;
};

struct STATE_S {
    STATE_S() {
        LOG_CALL(ty_subscribe_event(SUBDEV_EVT_UNBIND, "mesh_mgmt", [this](void*) {
            ++unbinds;
            return 0;
        }));
    }

    std::atomic<unsigned> unbinds = 0;

    std::mutex mtx;                   // held over an action; guards the next
    std::optional<ADDITION_S> added;  // the last one, if it succeeded
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

struct RESULT_S {
    int sent = 0;
    int result = MESH_GRP_NO_ANSWER;
    uint32_t refused_model = 0;
};

RESULT_S set(GROUP_MANAGE_OP_E op, uint16_t node, uint16_t group) {
    RESULT_S out;
    out.sent = group_manage_sub_set(op, node, group, [&](int result, uint16_t, uint32_t model) {
        PR_DEBUG("grp manage report result: %d", result);
        out.result = result;
        out.refused_model = model;
    });
    if (out.sent != 0) out.result = out.sent;
    return out;
}

// Those of `groups` that the cloud doesn't know; none unless it has said so.
std::vector<uint16_t> unknown_to_cloud(uint16_t node, std::vector<uint16_t> groups) {
    const std::string id = mesh_dev_id(mesh_node_of(node));
    if (!rori_iot_get_dev_if(id)) {
        PR_ERR("not find dev:%s", id.c_str());
        return {};
    }
    PR_DEBUG("get group list.");
    std::vector<uint16_t> known;
    if (rori_gw_bt_get_local_group_relation(id, known) != 0) return {};
    std::erase_if(groups, [&](uint16_t group) { return std::ranges::count(known, group) > 0; });
    return groups;
}

// 0 when there is room now, else what the addition ends with.
int make_room(uint16_t node, uint32_t model) {
    std::vector<uint16_t> groups;
    const auto take = [&](auto listed) { groups.assign(listed.begin(), listed.end()); };
    if (const int ret = group_manage_sub_get(node, model, take); ret != 0) return ret;
    if (groups.empty()) {
        PR_NOTICE("Dev subscription list is null, do not sync.");
        return MESH_GRP_REFUSED;
    }
    groups = unknown_to_cloud(node, std::move(groups));
    groups.resize(std::min(groups.size(), REMOVALS_MAX));

    bool removed = false;
    for (const uint16_t group : groups) {
        PR_NOTICE("Del group:0x%04x which not exist in cloud.", group);
        const RESULT_S removal = set(GROUP_MANAGE_DELETE, node, group);
        if (removal.result != 0) PR_ERR("dev 0x%4x group 0x%4x sync del err!", node, group);
        if (removal.sent != 0) return removal.sent;
        removed |= removal.result == 0;
    }
    return removed ? 0 : MESH_GRP_REFUSED;
}

int add(STATE_S& st, const ADDITION_S& wanted) {
    if (st.added == wanted) {
        PR_DEBUG("dev_addr:%x,group_addr:%x already added.", wanted.node, wanted.group);
        return 0;
    }
    const RESULT_S first = set(GROUP_MANAGE_ADD, wanted.node, wanted.group);
    int ret = first.result;
    PR_DEBUG("#1 send finish. op_ret:%d", ret);
    if (first.sent == 0 && ret == MESH_GRP_REFUSED) {
        PR_NOTICE("try to sync sub list.");
        ret = make_room(wanted.node, first.refused_model);
        if (ret == 0) ret = set(GROUP_MANAGE_ADD, wanted.node, wanted.group).result;
    }
    PR_DEBUG("#2 send finish. op_ret:%d", ret);
    st.added = ret == 0 ? std::optional(wanted) : std::nullopt;
    return ret;
}

int remove(STATE_S& st, const ADDITION_S& unwanted) {
    if (st.added == unwanted) st.added.reset();
    return group_manage_sub_set_async(GROUP_MANAGE_DELETE, unwanted.node, unwanted.group);
}

// It fails only when there is no heartbeat to pause.
void pause_heartbeat(bool pause) {
    (void)(rori_gw_bt_comm_is_flag_set() ? subdev_hb_ol_set_hb_stat(pause)
                                         : rori_gw_subdev_hb_stop(pause));
}

}  // namespace

int rori_gw_mesh_grp_action(int action, std::string_view dev_id, std::string_view grp_id) {
    const std::optional<uint16_t> node = mesh_address_parse(dev_id);
    const std::optional<uint16_t> group = mesh_address_parse(grp_id);
    if (!node || !group) {
        PR_ERR("invalid param");
        return OPRT_INVALID_PARM;
    }
    STATE_S& st = state();
    const std::lock_guard turn(st.mtx);
    PR_DEBUG("grp action:%d dev_id:%s, grp_id:%s, cache grp=%x", action,
             std::string(dev_id).c_str(), std::string(grp_id).c_str(),
             st.added.value_or(ADDITION_S()).group);
    const ADDITION_S pair = {*node, *group, st.unbinds};
    pause_heartbeat(true);
    const int ret = action == 0 ? add(st, pair) : remove(st, pair);
    pause_heartbeat(false);
    return ret;
}
