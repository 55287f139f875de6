// Which translation file a device has. Most have none.
//
// Call from any thread. Results: 0, -1 for an unknown device, or as noted.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "dp_engine/store/gw_matter_trans_file_mana.h"
#include "gw_cntl/dev_if.h"

// Ready: the stored files are loaded, or it is known that there are none to load.
void gw_matter_engine_set_ready();
bool gw_matter_engine_is_ready();

int gw_matter_engine_clean();  // no file stays, loaded or stored

// --- a device and its file

// Null, logged: there is none, or none that the cloud has bound.
DEV_IF_PTR gw_matter_engine_dev(std::string_view dev_id);
DEV_IF_PTR gw_matter_engine_bound_dev(std::string_view dev_id);

inline std::string gw_matter_engine_product_key(const DEV_IF_S& dev, int pro_type) {
    return trans_file_key(dev.pk, dev.s_id, pro_type);
}

// 0: its file is loaded, under the key of its product or else of its type code.
// -1: none is, and `key` is the product's.
int gw_matter_engine_get_file_key(std::string_view dev_id, int pro_type, std::string& key);

// Fetches its product's file unless that is loaded, and waits for it. After a failure,
// whose code it gives, the same file is not asked for within 300 s: 0 doesn't say that
// there is one.
int gw_matter_engine_bind_trans_file(std::string_view dev_id, int pro_type);

// While it still has its record. The last device takes the file along, and the product id.
int transition_eng_del_device(std::string_view dev_id, int pro_type);

// --- type codes, by which the cloud chooses a bridge file

struct GW_BRIDGE_DEV_TYPE_CBS_S {
    uint32_t tp = 0;  // of the devices that it answers for
    std::function<int(std::string_view dev_id, int32_t& code)> get_dev_type;
    std::function<int(std::string_view dev_id, int32_t code)> set_dev_type;
};
int gw_matter_engine_bridge_cbs_register(const GW_BRIDGE_DEV_TYPE_CBS_S& cbs);  // -2: a sixth
std::optional<GW_BRIDGE_DEV_TYPE_CBS_S> gw_matter_engine_bridge_cbs_find(uint32_t tp);

// 0 whatever the callback says; -2: there is none.
int gw_matter_engine_get_dev_type(std::string_view dev_id, uint32_t tp, int32_t& code);
int gw_matter_engine_set_dev_type(std::string_view dev_id, uint32_t tp, int32_t code);
