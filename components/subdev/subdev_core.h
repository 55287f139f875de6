// The registry: one node for each sub-device, bound or waiting for its bind.
//
//   if (const DEV_IF_PTR dev = rori_iot_get_dev_if(id); dev && dev->bind) ...
//   subdev_core_sto_if_update(id, [&](DEV_IF_S& dev) { dev.uddd = uddd; });
//
// Records never change: a change makes a new one, stores it and only then shows
// it. Changes run one after the other and may wait for the disk; lookups, walks
// and the link data never do. A change that names a node gives -6 and writes
// nothing once that node is gone, even when its id has a new one by then.
//
// Call from any thread. Events and the callbacks of walks run with no lock held
// and may call back in. A `change`, `fill` or `prepare` callback runs under a
// lock: it touches its argument, may log, and calls nothing of this folder.
//
// Results: 0, -6 no such node, -2 before subdev_core_init, or the store's code.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "subdev/subdev_node.h"
#include "svc_gw_base/needs.h"  // rori_iot_get_dev_if

constexpr int OPRT_SUBDEV_EXISTS = -4;
constexpr int OPRT_SUBDEV_FULL = -30466;
constexpr int OPRT_SUBDEV_NO_BOUND_NODE = -952;

using SUBDEV_CHANGE_CB = std::function<void(DEV_IF_S&)>;

int subdev_core_init();  // once; later calls do nothing

// --- finding

SUBDEV_NODE_PTR subdev_core_find_node(std::string_view id);  // bound or not; null: none
int subdev_core_find_node(std::string_view id, SUBDEV_NODE_PTR& out);
// Among the bound ones, in any case of its letters; else OPRT_SUBDEV_NO_BOUND_NODE.
int subdev_core_find_bind_node(std::string_view id, SUBDEV_NODE_PTR& out);
int subdev_core_get_num(uint32_t& bound, uint32_t& not_bound);

// --- walking: over the nodes of that moment, newest first

std::vector<SUBDEV_NODE_PTR> subdev_core_nodes(SUBDEV_STATE_E state);

// These skip what was deleted meanwhile, and end with the first result that is
// not 0. All but the last show bound devices.
using SUBDEV_IF_VISIT_CB = std::function<int(const DEV_IF_S&)>;
int subdev_core_node_traversal(const std::function<int(const SUBDEV_NODE_PTR&)>& visit);
int subdev_core_dev_cntl_traversal(
    const std::function<int(const std::shared_ptr<DEV_CNTL_S>&)>& visit);
int subdev_core_dev_if_traversal(const SUBDEV_IF_VISIT_CB& visit);
inline int gw_subdev_dev_traversal_all(const SUBDEV_IF_VISIT_CB& visit) {
    return subdev_core_dev_if_traversal(visit);
}
int gw_subdev_foreach_unbind(const SUBDEV_IF_VISIT_CB& visit);

// A walk that may be kept for hours. Null at its end; the next call begins anew.
struct SUBDEV_ITER_S {
    bool begun = false;
    std::vector<std::weak_ptr<SUBDEV_NODE_S>> left;  // the next one last
};
SUBDEV_NODE_PTR subdev_core_bind_node_iter(SUBDEV_ITER_S& iter);
SUBDEV_NODE_PTR subdev_core_unbind_node_iter(SUBDEV_ITER_S& iter);
DEV_IF_PTR subdev_core_dev_if_iter(SUBDEV_ITER_S& iter);
inline DEV_IF_PTR rori_iot_dev_if_traversal(SUBDEV_ITER_S& iter) {
    return subdev_core_dev_if_iter(iter);
}

// --- creating

// Each stores the record. -2: the id is empty, too long or the gateway's own;
// OPRT_SUBDEV_EXISTS; OPRT_SUBDEV_FULL. `prepare` sees the node before anybody
// else does.
using SUBDEV_PREPARE_CB = std::function<void(SUBDEV_NODE_S&)>;
int subdev_core_create_node(const DEV_IF_S& dev, const SUBDEV_PREPARE_CB& prepare = {});
// The same in the place of a node of that id, whatever the limit: "dev.unbind" first.
int subdev_core_renew_node(const DEV_IF_S& dev, const SUBDEV_PREPARE_CB& prepare = {});
// Bound from the start, without an event. The schema is the caller's to store.
int subdev_core_create_bind_node(const DEV_IF_S& dev, std::shared_ptr<DEV_CNTL_S> cntl);
// A record that is stored already: no write, no limit. Bound if it has a `cntl`.
int subdev_core_load_node(const DEV_IF_S& dev, std::shared_ptr<DEV_CNTL_S> cntl);

// --- changing

// Changes a copy, writes it if a stored member differs, then shows it. `id` and
// `bind` stay as they are. Without `change` the record is written again.
int subdev_core_sto_if_update(const SUBDEV_NODE_PTR& node, const SUBDEV_CHANGE_CB& change = {});
int subdev_core_sto_if_update(std::string_view id, const SUBDEV_CHANGE_CB& change = {});

// `fill`, the schema that `cntl` was made of, and the bind: all or nothing, and on
// disk before "dev.bind". -2: bound already, or no schema id. Most callers want
// gw_bind_device_with_schema.
int subdev_core_bind_node(const SUBDEV_NODE_PTR& node, std::shared_ptr<DEV_CNTL_S> cntl,
                          std::string_view schema, const SUBDEV_CHANGE_CB& fill = {});

// Stores a schema with its version record and moves the bound device to that id.
// The former schema goes when nobody uses it any more. The DP control stays.
int subdev_core_schema_replace(const SUBDEV_NODE_PTR& node, std::string_view schema_id,
                               std::string_view schema, std::string_view version_record);
// Changes the version record of the device's schema, while it is the `expected` one.
int subdev_core_schema_ver_replace(const SUBDEV_NODE_PTR& node, std::string_view expected,
                                   std::string_view version_record);
int subdev_core_set_dev_cntl(const SUBDEV_NODE_PTR& node, std::shared_ptr<DEV_CNTL_S> cntl);

// --- deleting

// "dev.unbind" comes first, by id also for an unknown one. The schema goes with
// its last bound device.
int subdev_core_del_node(std::string_view id);
int subdev_core_del_node(const SUBDEV_NODE_PTR& node);

// Leaving a home: the store is emptied at once, but the nodes stay readable, so
// that the radios can send their devices away, until GW_EVT_RESET_STAT.
int subdev_core_leave_home();

// --- what is not in the record

int subdev_link_get(std::string_view id, SUBDEV_LINK_S& out);
int subdev_link_update(std::string_view id, const std::function<void(SUBDEV_LINK_S&)>& change);

// A module's own data at each node: made at its first use, freed with the node,
// guarded by that module. A later registration of a slot replaces the earlier.
enum SUBDEV_EXT_SLOT_E : uint8_t {
    SUBDEV_EXT_REPLACE = 3,
    SUBDEV_EXT_ENGR_BIND = 4,
    SUBDEV_EXT_DP_SUBSCRIBE = 5,
};
using SUBDEV_EXT_FUNC_S = std::function<std::shared_ptr<void>(const DEV_IF_S&)>;
int subdev_core_reg_extend_data_func(uint8_t slot, SUBDEV_EXT_FUNC_S create);
// Null without a registration.
std::shared_ptr<void> subdev_core_extend_data(const SUBDEV_NODE_PTR& node, uint8_t slot);

// --- the limit: 200 nodes at first, bound or not

int subdev_limit_set_max(int count);  // 1 to 1024; 1: set, 0: refused
int subdev_limit_get_max();
int subdev_limit_get_cur();
int subdev_limit_over();  // 1: no room for another one
