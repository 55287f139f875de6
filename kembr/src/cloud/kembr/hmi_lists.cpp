#include "kembr/src/cloud/kembr/hmi_lists.h"

#include <algorithm>
#include <set>

#include "gw_cntl/gw_cntl.h"
#include "kembr/src/cloud/kembr/hmi_output.h"
#include "kembr/src/cloud/kembr/kembr_callbacks.h"
#include "panel_scenes/scene_lists.h"
#include "ravlo_cxx/console.h"
#include "runtime/types.h"
#include "runtime/uni_text.h"

namespace app {
namespace {

constexpr char DASHES[] = "------------------------------";

// Home control takes a list without members for a failure.
int empty_is_fine(int ret) {
    return ret == OPRT_NOT_FOUND || ret == OPRT_HOME_CTRL_EMPTY_LIST ? OPRT_OK : ret;
}

void close(RORI_HOME_CTRL_DEV_DES_S& handle) {
    if (handle) (void)rori_home_ctrl_dev_close(handle);  // fails only for one that isn't open
    handle = {};
}

template <class DP>
int read_dps(int (*get_all)(RORI_HOME_CTRL_DEV_DES_S, std::vector<DP>&),
             RORI_HOME_CTRL_DEV_DES_S handle, const char* complaint, std::vector<HmiDp>& dps) {
    std::vector<DP> all;
    const int ret = get_all(handle, all);
    if (ret != OPRT_OK && ret != OPRT_HOME_CTRL_EMPTY_LIST) {
        KIT_FAIL("%s %d", complaint, ret);
        return ret;
    }
    for (const DP& dp : all) dps.emplace_back(dp);
    return OPRT_OK;
}

// None when they can't be read, or no entry could have one.
std::optional<std::vector<RORI_HOME_CTRL_DP_NAME_S>> read_dp_names(
    RORI_HOME_CTRL_DEV_DES_S handle, std::span<const std::shared_ptr<HmiDevice>> entries) {
    if (std::ranges::none_of(entries, &HmiDevice::split_codes)) return std::nullopt;
    std::vector<RORI_HOME_CTRL_DP_NAME_S> names;
    const int ret = rori_home_ctrl_get_dp_name_list(handle, names);
    if (ret == OPRT_OK || ret == OPRT_HOME_CTRL_EMPTY_LIST) return names;
    KIT_FAIL("rori_home_ctrl_get_dp_name_list err:%d", ret);
    return std::nullopt;
}

HmiDevice* first_of(std::span<const std::shared_ptr<HmiDevice>> entries, const auto& fits) {
    for (const auto& entry : entries)
        if (fits(*entry)) return entry.get();
    return nullptr;
}

HmiDevice* found_as(const char* what, HmiDevice* entry) {
    if (entry) KIT_LINE("%s", what);
    return entry;
}

void log_rooms(std::span<const HmiRoom> rooms) {
    for (int position = 0; const HmiRoom& room : rooms) {
        const std::string name = uni_printable(room.room_name);
        const int dev_count = int(room.devs.size());
        KIT_LINE("%s", DASHES);
        if (&room == &rooms.back())
            KIT_LINE("注册其他房间->[%d] [%s] 存在[%d]个设备", room.room_id, name.c_str(),
                     dev_count);
        else
            KIT_LINE("注册第%d个房间->[%d] [%s] 存在[%d]个设备", ++position, room.room_id,
                     name.c_str(), dev_count);
    }
}

}  // namespace

// --- the start

void HmiLists::init_hmi_lists() {
    reg_homectrl();
    devLIst_int();
    rooms_.clear();  // so that they count as changed
    update_hmi_roomList();
    load_scene_list();
    report_scene_list();
    reflash_List_to_local(HMI_SCENE_LIST);
}

// A new panel has no id, and is in its own mirror only after a sync.
void HmiLists::reg_homectrl() {
    const std::string id = get_gw_dev_id();
    if (own_handle_ && id == own_id_) return;
    close(own_handle_);
    own_id_ = id;
    KIT_LINE("reg homectrl vid is [%s]", uni_printable(id).c_str());
    if (!id.empty()) own_handle_ = rori_home_ctrl_dev_open(id, own_device_callbacks());
}

void HmiLists::devLIst_int() {
    std::vector<RORI_DEV_BRIEF_INFO_S> briefs;
    const int ret = empty_is_fine(rori_get_dev_brief_info_list(briefs));
    KIT_LINE("dev_count :%d", int(briefs.size()));
    if (ret != OPRT_OK) {
        KIT_FAIL("get dv failed %d", ret);
        return;
    }
    for (auto& [id, device] : devices_) close(device.handle);
    devices_.clear();
    for (int index = 0; const RORI_DEV_BRIEF_INFO_S& brief : briefs) {
        KIT_LINE("%s", DASHES);
        KIT_LINE("注册第%d个设备->[%s] [%s] [%s] [%d]", index + 1,
                 uni_printable(brief.dev_id).c_str(), uni_printable(brief.name).c_str(),
                 uni_printable(brief.category).c_str(), index);
        reg_rori_device(brief);
        ++index;
    }
}

void HmiLists::unreg_all_rori_device() {
    close(own_handle_);
    for (auto& [id, device] : devices_) {
        KIT_LINE("unreg dev->%s", uni_printable(id).c_str());
        close(device.handle);
    }
}

// --- devices

void HmiLists::update_hmi_devList() {
    reg_homectrl();
    std::vector<RORI_DEV_BRIEF_INFO_S> briefs;
    if (const int ret = empty_is_fine(rori_get_dev_brief_info_list(briefs)))
        KIT_FAIL("get dev failed %d", ret);
    else
        for (const HmiDevOp& pending_op : compare(briefs)) apply(pending_op);

    // A sync may also have brought these, without an event.
    for (const RORI_DEV_BRIEF_INFO_S& brief : briefs) {
        Device& device = devices_.at(brief.dev_id);
        if (device.entries.empty() || !device.handle) continue;
        if (device.entries[0]->offline == brief.online) set_dev_offline(device, !brief.online);
        update_dp_names(device);
    }
    update_hmi_roomList();
}

std::vector<HmiDevOp> HmiLists::compare(std::span<const RORI_DEV_BRIEF_INFO_S> briefs) const {
    std::set<std::string_view> listed;
    for (const RORI_DEV_BRIEF_INFO_S& brief : briefs) listed.insert(brief.dev_id);
    std::vector<HmiDevOp> ops;
    for (const auto& [id, device] : devices_)
        if (!listed.contains(id)) ops.push_back({HmiDevOp::DELETE, device.brief});
    for (const RORI_DEV_BRIEF_INFO_S& brief : briefs) {
        if (!get_fd_by_id(brief.dev_id))
            ops.push_back({HmiDevOp::ADD, brief});
        else if (devices_.at(brief.dev_id).brief.name != brief.name)
            ops.push_back({HmiDevOp::RENAME, brief});
    }
    return ops;
}

void HmiLists::apply(const HmiDevOp& pending_op) {
    const auto& [op, brief] = pending_op;
    KIT_LINE("dev opr type[%d]", op);
    if (op == HmiDevOp::ADD) reg_rori_device(brief);
    if (op == HmiDevOp::DELETE) unreg_rori_device(brief.dev_id);
    if (op == HmiDevOp::RENAME) update_dev_name(devices_.at(brief.dev_id), brief.name);
}

// Opens before it reads, so that no report falls in between.
void HmiLists::reg_rori_device(const RORI_DEV_BRIEF_INFO_S& brief) {
    if (get_fd_by_id(brief.dev_id)) return;
    KIT_LINE("start reg new device");
    const bool is_new = !has_dev(brief.dev_id);
    Device& device = devices_[brief.dev_id];
    device.brief = brief;
    device.opening = ++openings_;
    if (is_new) device.place = device.opening;
    device.entries.clear();
    const bool is_thermostat = brief.category == CATEGORY_THERMOSTAT;
    device.handle = rori_home_ctrl_dev_open(
        brief.dev_id, device_callbacks({brief.dev_id, device.opening}, is_thermostat));
    if (device.handle && read_entries(device, device.entries) != OPRT_OK) close(device.handle);
}

void HmiLists::unreg_rori_device(const std::string& dev_id) {
    KIT_LINE("unreg id[%s]", uni_printable(dev_id).c_str());
    close(devices_.at(dev_id).handle);
    devices_.erase(dev_id);
}

int HmiLists::read_entries(Device& device, std::vector<std::shared_ptr<HmiDevice>>& entries) const {
    RORI_HOME_CTRL_DEV_BRIEF_S brief;
    if (const int ret = rori_home_ctrl_get_dev_brief(device.handle, brief)) {
        KIT_FAIL("rori_home_ctrl_get_dev_brief err:%d", ret);
        return ret;
    }
    const bool is_thermostat = device.brief.category == CATEGORY_THERMOSTAT;
    std::vector<HmiDp> dps;
    const int ret = is_thermostat ? read_dps(rori_home_ctrl_dev_get_all_custom_dp, device.handle,
                                             "rori_home_ctrl_dev_get_all_custom_ap err", dps)
                                  : read_dps(rori_home_ctrl_dev_get_all_dp, device.handle,
                                             "rori_home_ctrl_dev_get_all_dp err", dps);
    if (ret != OPRT_OK) return ret;

    brief.dev_name = device.brief.name;  // the one that the next comparison knows
    device.slots = products_.slots_of(brief.pid);
    const auto make = is_thermostat ? get_wk_devs_info : get_devs_info;
    for (HmiDevice& entry : make(brief, device.slots, dps))
        entries.push_back(std::make_shared<HmiDevice>(std::move(entry)));
    if (const auto names = read_dp_names(device.handle, entries))
        for (const auto& entry : entries) {
            entry->dp_name = hmi_dp_name(*entry, *names);
            entry->name = hmi_entry_name(*entry, brief.dev_name);
        }
    return OPRT_OK;
}

// Values aren't stored, so after a start it is a report that tells which zones there are.
void HmiLists::reshape(Device& device) {
    std::vector<std::shared_ptr<HmiDevice>> entries;
    if (read_entries(device, entries) != OPRT_OK ||
        std::ranges::equal(entries, device.entries, {}, &HmiDevice::id, &HmiDevice::id))
        return;
    device.entries = std::move(entries);
    update_hmi_roomList();
}

void HmiLists::close_handle(const HmiSource& source) {
    if (Device* device = find(source)) close(device->handle);
}

// --- values and names

void HmiLists::apply_report(const HmiSource& source, const HmiDp& dp) {
    Device* device = find(source);
    if (!device) return;
    if (hmi_dp_shapes_entries(device->slots, dp)) reshape(*device);
    HmiDevice* entry = dp.is_custom() ? get_dev_by_customer_dpID(source.dev_id, dp)
                                      : get_dev_by_devID_in_rooms(source.dev_id, dp.code);
    if (!entry) {
        KIT_LINE("%s", dp.is_custom() ? "dpid not exist" : "not exist dev");
        return;
    }
    if (dp.is_custom()) KIT_LINE("show customer dp------------------------------[%d]", int(dp.id));
    if (const auto attr = hmi_apply_dp(*entry, dp)) send_(hmi_report_item(*entry, *attr));
}

void HmiLists::set_dev_offline(const HmiSource& source, bool offline) {
    if (Device* device = find(source)) set_dev_offline(*device, offline);
}

void HmiLists::set_dev_offline(Device& device, bool offline) {
    for (const auto& entry : device.entries) entry->offline = offline;
    send_(hmi_offline_item(device.entries));
}

void HmiLists::update_dev_name(Device& device, const std::string& name) {
    device.brief.name = name;
    for (const auto& entry : device.entries) {
        const bool is_forced = (device.slots & PIDS_RENAME_FIRST_ENTRY) && !entry->three_zone &&
                               entry == device.entries[0];
        rename(*entry, is_forced ? name : hmi_entry_name(*entry, name));
    }
}

void HmiLists::update_dp_names(const HmiSource& source) {
    if (Device* device = find(source)) update_dp_names(*device);
    write_dev_list_if_stale();
}

void HmiLists::update_dp_names(Device& device) {
    const auto names = read_dp_names(device.handle, device.entries);
    if (!names) return;
    for (const auto& entry : device.entries) {
        std::string dp_name = hmi_dp_name(*entry, *names);
        if (dp_name == entry->dp_name) continue;
        entry->dp_name = std::move(dp_name);
        rename(*entry, hmi_entry_name(*entry, device.brief.name));
    }
}

void HmiLists::rename(HmiDevice& entry, std::string name) {
    if (name == entry.name) return;
    KIT_LINE("devid[%s]", uni_printable(entry.id).c_str());
    entry.name = std::move(name);
    send_(hmi_name_item(entry));
    file_is_stale_ = true;
}

// --- rooms

void HmiLists::update_hmi_roomList() {
    std::vector<RORI_ROOM_INFO_S> list;
    if (const int ret = empty_is_fine(rori_get_room_list(list)))
        KIT_FAIL("rori_get_room_info_list failed %d", ret);
    else
        home_rooms_ = std::move(list);

    if (std::vector<HmiRoom> rooms = place_entries(); rooms != rooms_) {
        rooms_ = std::move(rooms);
        log_rooms(rooms_);
        report_dev_list();
        file_is_stale_ = true;
    }
    write_dev_list_if_stale();
}

std::vector<HmiRoom> HmiLists::place_entries() {
    std::vector<HmiRoom> rooms;
    std::set<std::string_view> placed;
    for (const RORI_ROOM_INFO_S& info : home_rooms_) {
        HmiRoom& room = rooms.emplace_back(HmiRoom{info.room_id, info.room_name, {}});
        for (const std::string& id : info.dev_ids) {
            placed.insert(id);
            for (const auto& entry : get_devs_by_suffix(id)) room.devs.push_back(entry);
        }
    }
    std::map<uint64_t, const Device*> others;
    for (const auto& [id, device] : devices_)
        if (!placed.contains(id)) others[device.place] = &device;
    rooms.emplace_back();
    for (const auto& [place, device] : others) add_new_dev_to_dft_room(rooms.back(), *device);
    for (auto& [id, device] : devices_) device.in_room = true;
    return rooms;
}

void HmiLists::add_new_dev_to_dft_room(HmiRoom& room, const Device& device) {
    for (const auto& entry : device.entries) {
        if (!device.in_room)
            KIT_LINE("add new dev[%s] to dft room", uni_printable(entry->id).c_str());
        room.devs.push_back(entry);
    }
}

// --- scenes

bool HmiLists::load_scene_list() {
    RORI_SCENE_LIST list;
    if (const int ret = empty_is_fine(rori_iot_scene_get_list(list))) {
        KIT_FAIL("rori_iot_scene_get_list failed %d", ret);
        return false;
    }
    scenes_.clear();
    for (const RORI_SCENE_INFO_S& scene : list) {
        KIT_LINE("sceid[%s], scenm[%s]", uni_printable(scene.id).c_str(),
                 uni_printable(scene.name).c_str());
        scenes_.emplace_back(scene.id, scene.name);
    }
    return true;
}

void HmiLists::update_hmi_sceneList() {
    if (!load_scene_list()) return;
    report_scene_list();
    reflash_List_to_local(HMI_SCENE_LIST);
}

// --- to the screen

void HmiLists::report_dev_list() {
    send_(hmi_dev_list_item(rooms_, HmiUse::MESSAGE));
}

void HmiLists::report_scene_list() {
    send_(hmi_scene_list_item(scenes_));
}

int HmiLists::reflash_List_to_local(std::string_view name) {
    const bool is_devices = name == HMI_DEV_LIST;
    const char* path = is_devices ? HMI_DEV_LIST_FILE : HMI_SCENE_LIST_FILE;
    const JSON_PTR list =
        is_devices ? hmi_dev_list_item(rooms_, HmiUse::FILE) : hmi_scene_list_item(scenes_);
    KIT_LINE("reflash file [%s]", path);
    KIT_LINE("buf=%s", json_text(list).c_str());
    return hmi_write_file(path, hmi_text(list.get()));
}

// After a failure the next sync tries again.
void HmiLists::write_dev_list_if_stale() {
    if (file_is_stale_) file_is_stale_ = reflash_List_to_local(HMI_DEV_LIST) != OPRT_OK;
}

// --- lookups

HmiLists::Device* HmiLists::find(const HmiSource& source) {
    const auto found = devices_.find(source.dev_id);
    if (found == devices_.end()) return nullptr;
    Device& device = found->second;
    return device.handle && device.opening == source.opening ? &device : nullptr;
}

std::span<const std::shared_ptr<HmiDevice>> HmiLists::get_devs_by_suffix(
    const std::string& dev_id) const {
    const auto found = devices_.find(dev_id);
    if (found == devices_.end()) return {};
    return found->second.entries;
}

RORI_HOME_CTRL_DEV_DES_S HmiLists::get_fd_by_id(const std::string& dev_id) const {
    const auto found = devices_.find(dev_id);
    return found == devices_.end() ? RORI_HOME_CTRL_DEV_DES_S{} : found->second.handle;
}

HmiDevice* HmiLists::get_devs_by_devID(const std::string& entry_id) const {
    const auto fits = [&](const HmiDevice& entry) { return entry.id == entry_id; };
    for (const auto& [id, device] : devices_)
        if (HmiDevice* entry = first_of(device.entries, fits)) return found_as("find it", entry);
    return nullptr;
}

HmiDevice* HmiLists::getDevsByDevID_ForSingleDev(const std::string& dev_id) const {
    const auto entries = get_devs_by_suffix(dev_id);
    return entries.empty() ? nullptr : found_as("find it", entries[0].get());
}

HmiDevice* HmiLists::get_dev_by_customer_dpID(const std::string& dev_id, const HmiDp& dp) const {
    HmiDevice* entry = first_of(get_devs_by_suffix(dev_id),
                                [&](const HmiDevice& one) { return hmi_takes_custom_dp(one, dp); });
    if (entry) KIT_LINE("find it [%s]", uni_printable(entry->id).c_str());
    return entry;
}

HmiDevice* HmiLists::get_dev_by_devID_in_rooms(const std::string& dev_id,
                                               std::string_view code) const {
    return first_of(get_devs_by_suffix(dev_id),
                    [&](const HmiDevice& entry) { return entry.has_code(code); });
}

HmiDevice* HmiLists::get_dev_by_devID_in_devs(const std::string& dev_id,
                                              std::string_view code) const {
    if (HmiDevice* entry = get_dev_by_devID_indevs(dev_id, code)) return entry;
    return found_as("find general dev", get_dev_by_devID_in_rooms(dev_id, code));
}

HmiDevice* HmiLists::get_dev_by_devID_indevs(const std::string& dev_id,
                                             std::string_view code) const {
    HmiDevice* entry = get_dev_by_devID_in_rooms(dev_id, code);
    if (!entry || !entry->split_codes) return nullptr;
    return found_as(entry->type == HMI_DIMMER ? "find light dim" : "find light.curtain dev", entry);
}

}  // namespace app
