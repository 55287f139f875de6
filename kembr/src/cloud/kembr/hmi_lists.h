// The screen's lists of devices, rooms and scenes, kept in step with home control.
//
// Each device of the home has one open handle, also when it gives no entry. A sync names no
// device, so it is answered by comparing the home's list with the known one; only what
// differs is told and written. A list that can't be had changes nothing.
//
// It belongs to the tick thread and locks nothing: see kembr.h.
#pragma once

#include <functional>
#include <map>

#include "kembr/src/cloud/kembr/hmi_dp_map.h"
#include "kembr/src/cloud/kembr/hmi_templates.h"
#include "runtime/json_ptr.h"
#include "svc_ctrl_center/api/lists.h"

namespace app {

// One opening of a device. What an earlier one still brings is older than the new reading.
struct HmiSource {
    std::string dev_id;
    uint64_t opening = 0;
};

struct HmiDevOp {
    enum Op { ADD = 0, DELETE = 1, RENAME = 2 } op;
    RORI_DEV_BRIEF_INFO_S brief;  // with the id and the new name
};

class HmiLists final {
public:
    // `send` takes the items for the screen.
    HmiLists(HmiProducts products, std::function<void(JSON_PTR item)> send)
        : products_(std::move(products)), send_(std::move(send)) {}

    // --- syncs

    void init_hmi_lists();         // reads all, and tells and writes both lists
    void unreg_all_rori_device();  // the entries stay until they are read anew
    void update_hmi_devList();     // and the rooms, which may have come before their devices
    void update_hmi_roomList();
    void update_hmi_sceneList();

    // --- one device; nothing happens for a source that is closed

    void apply_report(const HmiSource& source, const HmiDp& dp);
    void set_dev_offline(const HmiSource& source, bool offline);
    void update_dp_names(const HmiSource& source);
    void close_handle(const HmiSource& source);  // update_hmi_devList opens it anew

    // --- lookups; ids and codes are compared whole

    const std::vector<HmiRoom>& rooms() const { return rooms_; }
    const std::vector<HmiScene>& scenes() const { return scenes_; }
    std::span<const std::shared_ptr<HmiDevice>> get_devs_by_suffix(const std::string& dev_id) const;
    RORI_HOME_CTRL_DEV_DES_S get_fd_by_id(const std::string& dev_id) const;
    bool has_dev(const std::string& dev_id) const { return devices_.contains(dev_id); }

    // Each gives an entry, or null. The rooms hold the same records as the devices.
    HmiDevice* get_devs_by_devID(const std::string& entry_id) const;
    HmiDevice* getDevsByDevID_ForSingleDev(const std::string& dev_id) const;  // its first
    HmiDevice* get_dev_by_customer_dpID(const std::string& dev_id, const HmiDp& dp) const;
    HmiDevice* get_dev_by_devID_in_devs(const std::string& dev_id, std::string_view code) const;
    HmiDevice* get_dev_by_devID_indevs(const std::string& dev_id,
                                       std::string_view code) const;  // only a gang or a channel
    HmiDevice* get_dev_by_devID_in_rooms(const std::string& dev_id, std::string_view code) const;

private:
    struct Device {
        RORI_DEV_BRIEF_INFO_S brief;
        uint64_t place = 0;  // in the order of their coming
        uint64_t opening = 0;
        RORI_HOME_CTRL_DEV_DES_S handle;  // none: to be opened at the next comparison
        uint32_t slots = 0;
        bool in_room = false;  // it has been listed
        std::vector<std::shared_ptr<HmiDevice>> entries;
    };

    Device* find(const HmiSource& source);

    void reg_homectrl();
    void devLIst_int();
    std::vector<HmiDevOp> compare(std::span<const RORI_DEV_BRIEF_INFO_S> briefs) const;
    void apply(const HmiDevOp& pending_op);
    void reg_rori_device(const RORI_DEV_BRIEF_INFO_S& brief);
    void unreg_rori_device(const std::string& dev_id);
    int read_entries(Device& device, std::vector<std::shared_ptr<HmiDevice>>& entries) const;
    void reshape(Device& device);

    void update_dev_name(Device& device, const std::string& name);
    void update_dp_names(Device& device);
    void rename(HmiDevice& entry, std::string name);
    void set_dev_offline(Device& device, bool offline);

    std::vector<HmiRoom> place_entries();
    static void add_new_dev_to_dft_room(HmiRoom& room, const Device& device);
    bool load_scene_list();
    void report_dev_list();
    void report_scene_list();
    int reflash_List_to_local(std::string_view name);
    void write_dev_list_if_stale();

    const HmiProducts products_;
    const std::function<void(JSON_PTR item)> send_;
    std::string own_id_;
    RORI_HOME_CTRL_DEV_DES_S own_handle_;
    uint64_t openings_ = 0;
    std::map<std::string, Device> devices_;
    std::vector<RORI_ROOM_INFO_S> home_rooms_;  // as last read
    std::vector<HmiRoom> rooms_;                // as last told, with the default room at the end
    std::vector<HmiScene> scenes_;
    bool file_is_stale_ = false;  // by more than values, which alone don't wear the flash
};

}  // namespace app
