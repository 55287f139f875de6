/*
 * Carries out group and scene operations as blocking sequences of frames. The entry points parse
 * the ids into a target, take the turn, and walk the endpoints, with each frame sent and awaited
 * through rori_z3_grp_sce_confirm. Plain joins and scene stores work from what scene commands have
 * booked, while operations by index ask for the device's endpoints and group indexes. A store may
 * have an aftermath: if the device is still moving, the stored values are corrected at once, and a
 * queued look comes back until it has arrived. Running a scene takes no turn and awaits no answer.
 */
#include "rori_z3/groups/confirmed.h"

#include <algorithm>
#include <mutex>

#include "group_scene/group_scene.h"
#include "group_scene/group_scene_cmd.h"
#include "rori_z3/clusters.h"
#include "rori_z3/groups/arrival.h"
#include "rori_z3/groups/awaited.h"
#include "rori_z3/groups/frames.h"
#include "rori_z3/groups/group_file.h"
#include "rori_z3/groups/light_family.h"
#include "rori_z3/groups/membership.h"
#include "rori_z3/groups/scene_fields.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/ids.h"
#include "rori_z3/models/endpoints.h"
#include "rori_z3/network_state.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_command.h"
#include "subdev/subdev_core.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"

namespace {

constexpr uint32_t ANSWER_MS = 4000;
constexpr uint32_t BRIEF_ANSWER_MS = 1500;  // of one that has just answered
constexpr uint32_t SLOW_ANSWER_MS = 10000;  // by index, and of a panel

// One operation's turn. The bookings last while it waits for it, too.
class Turn final {
    // Left on the heap for good, so that a thread still busy at process exit doesn't meet a
    // destroyed mutex.
    static std::mutex& mutex() {
        static auto* mtx = new std::mutex;
        return *mtx;
    }
    // Members are built in this order and destroyed in reverse: the hold begins before the wait
    // for the mutex and ends after its release. Swapped, the bookings would be unheld during the
    // wait.
    SceneListHold hold_;
    std::lock_guard<std::mutex> lock_{mutex()};
};

// Owns its text, because queued work copies it and runs after the caller's views are gone.
struct TARGET_S {
    std::string dev_id;
    uint16_t group = 0;
    uint8_t scene = 0;
};

// Writes `out` only on success. "12" and "3" become group 12 and scene 3.
int parse(std::string_view dev_id, std::string_view grp_id, std::string_view sce_id,
          TARGET_S& out) {
    const std::optional<uint16_t> group = rori_z3_group_id_parse(grp_id);
    const std::optional<uint8_t> scene = rori_z3_scene_id_parse(sce_id);
    if (!group || !scene) return OPRT_INVALID_PARM;
    if (rori_z3_id_is_child(dev_id)) {  // its bridge would join
        PR_ERR("%s is behind a bridge and joins no group", uni_printable(dev_id).c_str());
        return OPRT_NOT_SUPPORTED;
    }
    out = {std::string(dev_id), *group, *scene};
    return 0;
}

// Runs `operation` with the target in its turn.
int in_turn(std::string_view dev_id, std::string_view grp_id, std::string_view sce_id,
            int (*operation)(const TARGET_S&)) {
    // Parsed before the turn is taken, so a bad id fails at once instead of waiting behind another
    // operation.
    TARGET_S target;
    if (const int ret = parse(dev_id, grp_id, sce_id, target)) return ret;
    const Turn turn;
    return operation(target);
}

// --- one frame

int join_group(const std::string& dev_id, uint16_t group, uint8_t endpoint, uint32_t timeout_ms) {
    const int ret =
        rori_z3_grp_sce_confirm({dev_id, Z3_CLUSTER_GROUPS, GROUPS_ADD, group}, timeout_ms,
                                [&] { return __gw_adapter_grp_add(dev_id, group, endpoint); });
    PR_DEBUG("gw_adapter_grp_add gid %d ep %d ret %d", group, endpoint, ret);
    // The device's outcomes are positive, so the sign tells a refusal or timeout from a failure
    // before the answer.
    if (ret != 0)
        PR_ERR(ret < 0 ? "__gw_adapter_grp_add err:%d" : "gw_adapter_grp_add err:%d", ret);
    return ret;
}

int leave_group(const std::string& dev_id, uint16_t group, uint8_t endpoint, uint32_t timeout_ms) {
    const int ret =
        rori_z3_grp_sce_confirm({dev_id, Z3_CLUSTER_GROUPS, GROUPS_REMOVE, group}, timeout_ms,
                                [&] { return __gw_adapter_grp_del(dev_id, group, endpoint); });
    PR_DEBUG("gw_adapter_grp_del gid %d ret %d", group, ret);
    // A positive outcome, such as a timeout, shows up in the debug line alone.
    if (ret < 0) PR_ERR("__gw_adapter_grp_del err:%d", ret);
    return ret;
}

int store_scene(const DEV_IF_S& dev, const TARGET_S& t, uint8_t endpoint,
                const Z3_SCENE_DEV_S& booked) {
    // The same function picks the command inside __gw_adapter_sce_add. Both must agree, for an
    // answer to any other command wouldn't match and the wait would run out.
    const uint8_t cmd_id = rori_z3_sce_add_command(dev.uddd, endpoint, booked);
    const int ret = rori_z3_grp_sce_confirm(
        {dev.id, Z3_CLUSTER_SCENES, cmd_id, t.group, t.scene}, ANSWER_MS,
        [&] { return __gw_adapter_sce_add(dev, t.group, t.scene, endpoint, booked); });
    PR_DEBUG("gw_adapter_sce_add gid %d sid %d ep %d ret %d", t.group, t.scene, endpoint, ret);
    if (ret != 0) PR_ERR("__gw_adapter_sce_add err:%d", ret);
    return ret;
}

// One frame goes to all endpoints, and the first matching answer ends the wait. A scene that the
// device doesn't know counts as removed.
int remove_scene(const TARGET_S& t) {
    const int ret = rori_z3_grp_sce_confirm(
        {t.dev_id, Z3_CLUSTER_SCENES, SCENES_REMOVE, t.group, t.scene}, ANSWER_MS,
        [&] { return __gw_adapter_sce_del(t.dev_id, t.group, t.scene, Z3_ENDPOINT_ALL); });
    PR_DEBUG("gw_adapter_sce_del gid %d sid %d ret %d", t.group, t.scene, ret);
    if (ret != 0) PR_ERR("__gw_adapter_sce_del err:%d", ret);
    return ret;
}

// Some panels have an endpoint for each button. The others are told the button
// behind the name.
int bind_button(const DEV_IF_S& dev, const TARGET_S& t, const Z3_PANEL_SCENE_S& entry) {
    constexpr uint32_t HAS_ONE_ENDPOINT = 1U << 4;
    constexpr uint32_t WANTS_RANDOM_IDS = 0x01000A18;
    ByteWriter extension;
    // Button 3 of a panel with this bit goes to endpoint 1 with the extension 03 00; without the
    // bit it goes to endpoint 3 with no extension. WANTS_RANDOM_IDS has the bit set itself, so
    // such a panel gets here and is sent the id drawn for the button instead.
    if (dev.uddd & HAS_ONE_ENDPOINT)
        extension.le16(dev.uddd == WANTS_RANDOM_IDS ? rori_z3_rand_grp_id(entry.button)
                                                    : uint16_t(entry.button));
    // The cast loses nothing, since gw_adapter_sce_panel_set has refused buttons above 255.
    const uint8_t endpoint = dev.uddd & HAS_ONE_ENDPOINT ? 1 : uint8_t(entry.button);

    const std::string name = uni_printable(entry.sce_name);
    PR_DEBUG("devId:%s,button:%u,grpId:%d,sceId:%d,sceName:%s", dev.id.c_str(),
             unsigned(entry.button), t.group, t.scene, name.c_str());
    // The frame carries the name as it was given; the printable copy is for the log.
    const int ret = rori_z3_grp_sce_confirm(
        {dev.id, Z3_CLUSTER_SCENES, SCENES_ADD, t.group, t.scene, true}, SLOW_ANSWER_MS, [&] {
            return __gw_adapter_sce_send(dev.id, SCENES_ADD, t.group, t.scene, 0, entry.sce_name,
                                         extension.view(), endpoint);
        });
    PR_DEBUG("sce panel devId:%s,button:%u,grpId:%d,sceId:%d,sceName:%s ret %d", dev.id.c_str(),
             unsigned(entry.button), t.group, t.scene, name.c_str(), ret);
    if (ret != 0) PR_ERR("sce panel err:%d", ret);
    return ret;
}

// --- by what scene commands have booked

// Those commands may still wait for the air, 100 ms each.
std::optional<Z3_SCENE_DEV_S> booked_of(std::string_view dev_id) {
    LOG_CALL(sf_subdev_cmd_flush());
    std::optional<Z3_SCENE_DEV_S> booked = __get_sce_dev_ep(dev_id);
    // A booking without endpoints counts as none. Otherwise the loops over it would send nothing
    // and still report success.
    if (booked && !booked->endpoints.empty()) return booked;
    PR_ERR("__get_sce_dev_ep err:%d", OPRT_NOT_FOUND);
    return std::nullopt;
}

int join_booked(const TARGET_S& t) {
    const std::optional<Z3_SCENE_DEV_S> booked = booked_of(t.dev_id);
    int ret = booked ? 0 : OPRT_NOT_FOUND;
    // `ret` is tested first, so an empty `booked` is not dereferenced. On success the booking
    // stays, as store_booked needs the same endpoints.
    for (size_t i = 0; ret == 0 && i < booked->endpoints.size(); ++i)
        ret = join_group(t.dev_id, t.group, booked->endpoints[i], ANSWER_MS);
    if (ret != 0) rori_z3_sce_dev_del(t.dev_id);  // else its scene comes next
    return ret;
}

int store_scenes(const DEV_IF_S& dev, const TARGET_S& t, const Z3_SCENE_DEV_S& booked) {
    for (const uint8_t endpoint : booked.endpoints)
        if (const int ret = store_scene(dev, t, endpoint, booked)) return ret;
    return 0;
}

// Asks for the members index by index until the call fails. An error therefore looks like the end
// of the list, and the device counts as not in the scene.
bool is_in_scene(const TARGET_S& t) {
    std::string member;
    for (size_t i = 0; rori_iot_get_one_dev_by_group_scene(t.group, t.scene, i, member) == 0; ++i)
        if (member == t.dev_id) return true;
    return false;
}

// It holds how far a curtain had come, and gets where it was sent. The device may be told
// something else, or the scene may be run, before that is reached. True: it had that already.
bool correct_scene(const TARGET_S& t, uint8_t endpoint, const Z3_SCENE_DEV_S& booked) {
    // Without commands there are no values to put in. False lets store_again_when_there fall back
    // to a new store.
    if (booked.commands.empty()) return false;
    const auto request = [&](uint8_t cmd_id) {
        return Z3_GRP_SCE_REQUEST_S{t.dev_id, Z3_CLUSTER_SCENES, cmd_id, t.group, t.scene};
    };
    Z3_GRP_SCE_REQUEST_S view = request(SCENES_VIEW);
    // Set before the request is handed over, because the pending slot holds a copy; both copies
    // share this vector, and the answer fills it.
    view.rest = std::make_shared<std::vector<uint8_t>>();
    int ret = rori_z3_grp_sce_confirm(view, BRIEF_ANSWER_MS, [&] {
        return __gw_adapter_sce_send(t.dev_id, SCENES_VIEW, t.group, t.scene, 0, {}, {}, endpoint);
    });
    if (ret != 0) return false;

    // After status, group and scene the answer holds the transition time, the name with its length
    // in front, and the field sets. The views point into view.rest, which lives until the function
    // returns.
    ByteReader in(*view.rest);
    const uint16_t transition = in.le16();
    const std::string_view name = in.text(in.u8());
    const auto stored = in.rest();
    // A copy to be patched, so that it can be compared with what the device has stored.
    std::vector<uint8_t> fields(stored.begin(), stored.end());
    if (!in.ok()) return false;
    const bool has_place_for_all = rori_z3_scene_fields_put(fields, booked.commands, endpoint);
    // Nothing has changed, so no frame is needed. It is true only if there was also a place for
    // each value.
    if (std::ranges::equal(fields, stored)) return has_place_for_all;
    // Adding replaces the scene, so the transition and name just read are sent back with the
    // patched fields.
    ret = rori_z3_grp_sce_confirm(request(SCENES_ADD), ANSWER_MS, [&] {
        return __gw_adapter_sce_send(t.dev_id, SCENES_ADD, t.group, t.scene, transition, name,
                                     fields, endpoint);
    });
    PR_DEBUG("gid %d sid %d ep %d gets the chosen values: %d", t.group, t.scene, endpoint, ret);
    // False even if the add was accepted. Whether the values were kept shows in a later view,
    // which then finds nothing to change.
    return false;
}

// For a device that takes no correction. Where one has worked the scene stays as it is, for by
// now somebody may have switched the device by hand.
void store_again_when_there(const TARGET_S& t, const Z3_SCENE_DEV_S& booked, const Z3_WAY_S& way) {
    constexpr uint32_t LOOK_S = 1;
    // Captures copies, since the look runs after this function and its caller's variables are
    // gone.
    const auto look = [=] {
        const Z3_ARRIVAL_E arrival = rori_z3_way_look(way);
        // Queues the next look and returns without having taken a turn, so other operations can
        // run while the device moves.
        if (arrival == Z3_ARRIVAL_E::moving) return store_again_when_there(t, booked, way);
        const DEV_IF_PTR dev = rori_z3_dev_find(t.dev_id);
        // The device is looked up afresh for each look. If it got another command, was removed or
        // is no longer in the scene, nothing is stored.
        if (arrival == Z3_ARRIVAL_E::over || !dev || !is_in_scene(t)) return;
        const Turn turn;
        // Decided per endpoint: one that already holds the chosen values is left alone, and
        // another is stored again from its present state.
        for (const uint8_t endpoint : booked.endpoints)
            if (!correct_scene(t, endpoint, booked))
                (void)store_scene(*dev, t, endpoint, booked);  // logged
    };
    LOG_CALL(group_scene_cmd_queue(look, LOOK_S));
}

int store_booked(const TARGET_S& t) {
    const std::optional<Z3_SCENE_DEV_S> booked = booked_of(t.dev_id);
    rori_z3_sce_dev_del(t.dev_id);  // what is booked from now on is the next scene's
    if (!booked) return OPRT_NOT_FOUND;
    const DEV_IF_PTR dev = rori_z3_dev_find(t.dev_id);
    if (!dev) return OPRT_COM_ERROR;
    // Begun before the first frame, so that a command that reaches the device during the store
    // counts as another one.
    const Z3_WAY_S way = rori_z3_way_begin(t.dev_id, booked->told);
    const int ret = store_scenes(*dev, t, *booked);
    // A failed store ends here with its code. A device that has arrived needs no correction, and
    // one with a newer command must not get any.
    if (ret != 0 || rori_z3_way_look(way) != Z3_ARRIVAL_E::moving) return ret;
    bool stores_what_it_shows = false;  // others are told the values themselves
    for (const uint8_t endpoint : booked->endpoints) {
        // Only an endpoint that is told to store takes over its present state, which may be
        // halfway. One that gets SCENES_ADD was sent the values.
        if (rori_z3_sce_add_command(dev->uddd, endpoint, *booked) != SCENES_STORE) continue;
        stores_what_it_shows = true;
        (void)correct_scene(t, endpoint, *booked);
    }
    if (stores_what_it_shows) store_again_when_there(t, *booked, way);
    // The store itself has succeeded; failed corrections don't change the result.
    return 0;
}

// Dimmer switches want to be told gang by gang.
int leave_plain(const TARGET_S& t) {
    // One frame to all endpoints is the default; the lookup for a dimmable switch fills in its own
    // list. If that fails, it is logged and the loop runs over what the vector holds.
    std::vector<uint8_t> endpoints = {Z3_ENDPOINT_ALL};
    if (rori_z3_dev_is_dimmable_switch(t.dev_id) &&
        rori_z3_get_dev_default_grp_eps(t.dev_id, endpoints) != 0)
        PR_WARN("can't find endpoints by devid");
    for (const uint8_t endpoint : endpoints)
        if (const int ret = leave_group(t.dev_id, t.group, endpoint, ANSWER_MS)) return ret;
    return 0;
}

// --- by index

struct MEMBERSHIP_S {
    uint8_t endpoint;
    // What is added to the base id: base 10000 with index 1 is group 10001.
    int index;
};

int memberships_of(const TARGET_S& t, std::vector<MEMBERSHIP_S>& out) {
    std::vector<uint8_t> endpoints;
    if (const int ret = rori_z3_get_dev_default_grp_eps(t.dev_id, endpoints)) {
        PR_ERR("can't find endpoints by devid");
        return ret;
    }
    for (const uint8_t endpoint : endpoints) {
        std::vector<int> indexes = {0};
        const int ret = get_grpindexs_by_enpoint(t.dev_id, endpoint, indexes);
        // A device whose sole endpoint is 1 may fail to tell its indexes. It goes on with what
        // `indexes` holds, which starts as 0, the base group itself.
        if (ret != 0 && (endpoints.size() != 1 || endpoint != 1)) {
            PR_ERR("get_grpindexs_by_enpoint err:%d", ret);
            return ret;
        }
        PR_DEBUG("grp_ep_cnt:%zu   grp_indexs_cnt:%zu ", endpoints.size(), indexes.size());
        for (const int index : indexes) out.push_back({endpoint, index});
    }
    if (const std::optional<int> index = rori_z3_grp_family_index(t.dev_id, t.group))
        out.push_back({1, *index});
    // All sums are checked before the first frame, so one that doesn't fit leaves the device as it
    // was. change_all relies on this when it narrows the sum to 16 bits.
    for (const MEMBERSHIP_S& membership : out)
        if (!rori_z3_group_id_add(t.group, membership.index)) return OPRT_INVALID_PARM;
    return 0;
}

// `change` is join_group or leave_group, which share a signature. Memberships changed before a
// failure stay changed.
int change_all(const TARGET_S& t, std::span<const MEMBERSHIP_S> memberships,
               decltype(join_group)& change) {
    for (const auto [endpoint, index] : memberships) {
        const auto group = uint16_t(t.group + index);
        PR_DEBUG("DEV_ID:%s grp_ID:%d grp_baseid:%d grp_index:%d endpoint:%d", t.dev_id.c_str(),
                 group, t.group, index, endpoint);
        if (const int ret = change(t.dev_id, group, endpoint, SLOW_ANSWER_MS)) return ret;
    }
    return 0;
}

int join_by_index(const TARGET_S& t) {
    const DEV_IF_PTR dev = rori_z3_dev_find(t.dev_id);
    if (!dev) return Z3_GRP_SCE_TIMEOUT;
    // These count as done without any frame, so the caller sees success.
    if (rori_z3_uddd_category(dev->uddd) == Z3_CAT_REMOTE && rori_z3_uddd_subtype(dev->uddd) == 2) {
        PR_DEBUG("Is 8 scence dimmable switch, not to add gid. uddd:0x%08x , gid:%d",
                 unsigned(dev->uddd), t.group);
        return 0;
    }
    std::vector<MEMBERSHIP_S> memberships;
    if (const int ret = memberships_of(t, memberships)) return ret;
    // A join with no membership is an error here, whereas leave_by_index goes on and deletes the
    // record.
    return memberships.empty() ? OPRT_NOT_FOUND : change_all(t, memberships, join_group);
}

int leave_by_index(const TARGET_S& t) {
    std::vector<MEMBERSHIP_S> memberships;
    if (const int ret = memberships_of(t, memberships)) return ret;
    if (const int ret = change_all(t, memberships, leave_group)) return ret;
    // The record goes last, after each leave has been confirmed, so a failed leave keeps it.
    const int ret = rori_z3_grp_file_del_dev(t.dev_id, t.group);
    if (ret != 0) PR_ERR("delete grp id failed. opt:%d", ret);
    return ret;
}

}  // namespace

// The family callback isn't registered if the restore fails.
int rori_z3_sce_init() {
    const int ret = rori_z3_grp_restore_init();
    return ret != 0 ? ret : rori_z3_grp_family_cb_reg();
}

int gw_adapter_grp_add(std::string_view dev_id, std::string_view grp_id) {
    // Group operations have no scene; "0" merely satisfies the shared parser.
    return in_turn(dev_id, grp_id, "0", join_booked);
}

int gw_adapter_grp_del(std::string_view dev_id, std::string_view grp_id) {
    return in_turn(dev_id, grp_id, "0", leave_plain);
}

int gw_adapter_grp_add_by_index(std::string_view dev_id, std::string_view grp_id) {
    return in_turn(dev_id, grp_id, "0", join_by_index);
}

int gw_adapter_grp_del_by_index(std::string_view dev_id, std::string_view grp_id) {
    return in_turn(dev_id, grp_id, "0", leave_by_index);
}

// Uses up the device's booking, whatever the result of the store. A join that needs the same
// booking has to come before it.
int gw_adapter_sce_add(std::string_view dev_id, std::string_view grp_id, std::string_view sce_id) {
    return in_turn(dev_id, grp_id, sce_id, store_booked);
}

int gw_adapter_sce_del(std::string_view dev_id, std::string_view grp_id, std::string_view sce_id) {
    return in_turn(dev_id, grp_id, sce_id, remove_scene);
}

int gw_adapter_sce_panel_set(std::string_view dev_id, std::span<const Z3_PANEL_SCENE_S> scenes) {
    const DEV_IF_PTR dev = rori_z3_dev_find(dev_id);
    if (!dev) return OPRT_COM_ERROR;
    // All entries are parsed before the turn, so a bad one means that no button is bound. The
    // targets keep the order of `scenes`, which the loop below indexes in parallel.
    std::vector<TARGET_S> targets;
    for (const Z3_PANEL_SCENE_S& entry : scenes) {
        // The button may become the endpoint, which is one byte.
        if (entry.button > UINT8_MAX) return OPRT_INVALID_PARM;
        if (const int ret = parse(dev_id, entry.grp_id, entry.sce_id, targets.emplace_back()))
            return ret;
    }
    const Turn turn;
    for (size_t i = 0; i < scenes.size(); ++i)
        if (const int ret = bind_button(*dev, targets[i], scenes[i])) return ret;
    return 0;
}

int rori_z3_scene_del_all(std::string_view dev_id, std::string_view grp_id,
                          std::string_view sce_id) {
    TARGET_S t;
    if (const int ret = parse(dev_id, grp_id, sce_id, t)) return ret;
    if (!rori_z3_host_is_connected()) return OPRT_COM_ERROR;
    // The target is copied into the queued command. The result tells about the scheduling, not
    // whether the frame went out or a device obeyed.
    return sf_subdev_cmd_schedule([t] {
        (void)__gw_adapter_sce_send(t.dev_id, SCENES_RECALL, t.group, t.scene, 0, {}, {},
                                    Z3_ENDPOINT_ALL);  // logged
    });
}
