// The devices of the home.
//
//   if (const RORI_DEV_PTR dev = rori_ctrl_get_dev_unlock(id)) show(dev->name);
//   rori_ctrl_dev_update(id, [](RORI_DEV_DATA_S& dev) { ++dev.sc_cnt; });
//
// A record never changes: a change puts a new one in its place. Call from any thread. All
// calls lock by themselves, also those named _unlock, and -6 is an id that isn't there.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "svc_ctrl_center/std_dp.h"

// What is longer is not taken; only names are cut (TY_CTRL_NAME_LEN).
constexpr size_t TY_CTRL_NODE_ID_LEN = 53;
constexpr size_t TY_CTRL_PID_LEN = 16;
constexpr size_t TY_CTRL_CATEGORY_LEN = 16;
constexpr size_t TY_CTRL_KEY_LEN = 16;
constexpr size_t TY_CTRL_VERSION_LEN = 10;
constexpr size_t TY_CTRL_MAC_LEN = 25;
constexpr size_t TY_CTRL_ICON_PATH_LEN = 125;

constexpr std::string_view TY_CTRL_IR_AIR = "kt";  // the IR category of air conditioners

constexpr int32_t TY_CTRL_DEV_TYPE_DEV = 0;
constexpr int32_t TY_CTRL_DEV_TYPE_GROUP = 1;

constexpr int32_t TY_CTRL_SHOW_NONE = 0;
constexpr int32_t TY_CTRL_SHOW_SHOWN = 1;
constexpr int32_t TY_CTRL_SHOW_HIDDEN = 2;

// In `comm_modes`: the device doesn't report, so its commands count as its state.
constexpr uint32_t TY_CTRL_COMM_NO_REPORT = 0x40;

// Members that end in _at hold the ctrl_frame_count of the message that last set their value;
// a fetch that was asked for before that leaves them alone.
constexpr uint64_t TY_CTRL_AHEAD = UINT64_MAX;  // so does any: the cloud is yet to hear of it
struct TY_CTRL_DEV_DP_S {
    uint8_t dp_id = 0;
    TY_CTRL_PROP_TP type = PROP_BOOL;
    TY_CTRL_DP_VALUE value;  // always of that type; its zero until `valid`
    std::string name;        // the user's, or empty; stored
    bool valid = false;
    uint64_t value_at = 0;
    uint64_t name_at = 0;
};

struct TY_CTRL_IR_S {
    bool is_ir = false;
    bool ir_got_code = false;
    bool support_wind = false;  // not stored
    bool has_shortcut = false;
    std::string category;  // "kt", or "ir_" and the cloud's name
};

struct RORI_DEV_DATA_S {
    // --- stored
    struct {
        std::string id;
        std::string node_id;  // of a sub-device, on its gateway
    } dev_if;
    std::string name;
    std::string mac;
    std::string pid;
    std::string icon_path;
    std::string communicate;  // who carries its traffic: its gateway, or the device itself
    std::string local_key;    // a secret
    std::string pv;           // version of its envelopes
    int32_t p2p_type = 0;
    bool is_sub = false;
    int32_t type = TY_CTRL_DEV_TYPE_DEV;
    int32_t show_stat = TY_CTRL_SHOW_NONE;
    int32_t sc_cnt = 0;  // uses of its shortcut switch
    TY_CTRL_IR_S ir_ctrl;
    std::string mb_id;  // this and the next two: of groups
    int32_t group_type = 0;
    bool is_sigmesh_normal_group = false;
    struct {
        int32_t seq = 0;  // its place on the screen
    } info;
    std::vector<TY_CTRL_DEV_DP_S> dp;  // those of the product's schema, in its order

    // --- in memory only
    std::string icon_url;
    std::string cad_ver;
    uint32_t comm_modes = 0;  // bit n: the cloud lists the mode of type n
    uint32_t online_st = 0;   // a code for each channel, see traffic/online.h
    bool online = false;
    uint64_t cloud_code_at = 0;
    uint64_t name_at = 0;

    const TY_CTRL_DEV_DP_S* find_dp(uint32_t dp_id) const;  // or null
    TY_CTRL_DEV_DP_S* find_dp(uint32_t dp_id);
    bool is_ir_air() const { return ir_ctrl.is_ir && ir_ctrl.category == TY_CTRL_IR_AIR; }
};
using RORI_DEV_PTR = std::shared_ptr<const RORI_DEV_DATA_S>;

// --- reading

// By its id; with a node id, the sub-device behind the gateway `id`. Null for none.
RORI_DEV_PTR rori_ctrl_get_dev_unlock(std::string_view id, std::string_view node_id = {});
std::vector<RORI_DEV_PTR> rori_ctrl_get_devs();  // in the order in which they came
std::vector<RORI_DEV_PTR> rori_ctrl_get_devs_behind(std::string_view communicate);  // itself too
std::vector<RORI_DEV_PTR> __get_internal_dev_list_sorted_by_seq();
std::vector<std::string> __get_dev_set_by_pid(std::string_view pid);
// Over a snapshot, with no lock held, until a result is not 0: that one.
int rori_ctrl_traversal_dev(const std::function<int(const RORI_DEV_DATA_S&)>& visit);

int rori_ctrl_get_dev_online_stat(std::string_view id, std::string_view node_id = {});  // 1 or 0
int rori_ctrl_get_dev_id_by_node_id(std::string_view communicate, std::string_view node_id,
                                    std::string& id);  // -1: none
int rori_get_dev_dp(uint32_t dp_id, const RORI_DEV_DATA_S& dev, size_t& index);
int rori_ctrl_get_key(std::string_view id, std::string& local_key, std::string& pv);
int rori_ctrl_get_key_and_cardver(std::string_view id, std::string& local_key,
                                  std::string& cad_ver);

// The panel itself; never an empty id, which is what it has before its binding.
bool rori_ctrl_is_local_gw(std::string_view id);

// --- changing

// Runs with the mirror's lock held: it touches only its argument, and keeps the id.
using TY_CTRL_DEV_CHANGE_CB = std::function<void(RORI_DEV_DATA_S&)>;

// Changes a copy and shows it; stores it if a stored member differs, and `store` is set.
int rori_ctrl_dev_update(std::string_view id, const TY_CTRL_DEV_CHANGE_CB& change,
                         bool store = true);
int rori_ctrl_hide_dev(std::string_view id);
int rori_ctrl_update_dev_pid(std::string_view id, std::string_view pid);
int _gw_cc_update_dev_version(std::string_view id, std::string_view pv,
                              std::string_view cad);  // an empty one stays as it is

// --- for the mirror's own files; cloud/fetch.h adds and deletes with all that follows

// The same as an update, and makes the record if need be: then true. `change` finds the
// DP entries of that product.
bool ctrl_dev_put(std::string_view id, std::string_view pid, const TY_CTRL_DEV_CHANGE_CB& change);
int ctrl_dev_erase(std::string_view id);
// After a change of its schema or configuration: gives the product's devices their entries.
void ctrl_devs_fit(std::string_view pid);
int __load_dev_cb(const RORI_DEV_DATA_S& stored);  // of its entries only the names count
