#include "subdev/mesh/subdev_sigmesh.h"

#include <map>
#include <mutex>

#include "runtime/event_bus.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "subdev/cloud/subdev_answer.h"
#include "subdev/cloud/subdev_list.h"
#include "subdev/cloud/subdev_topo.h"
#include "subdev/mesh/sigmesh_keys.h"
#include "subdev/needs.h"
#include "subdev/subdev_base.h"
#include "subdev/subdev_core.h"
#include "subdev/subdev_events.h"

namespace {

struct STATE_S {
    std::mutex mtx;                              // guards the next
    std::map<std::string, std::string> biz_ext;  // from a device's "add" until its update
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- details

std::string expected_text(const cJSON* entry, const char* member) {
    std::string text = json_string(entry, member);
    if (text.empty()) PR_WARN("not find %s", member);
    return text;
}

void read_ble(const cJSON* entry, DEV_IF_S& dev) {
    dev.sm_mac = expected_text(entry, "mac");
    dev.uddd2 = subdev_answer_hex(entry, "bluetoothCapability").value_or(dev.uddd2);
    dev.sm_sec_key = json_string(entry, "secKey");
}

void read_beacon(const cJSON* entry, SUBDEV_BLE_EXT_S& ble) {
    ble.kind = expected_text(entry, "kind");
    ble.flag = expected_text(entry, "flag");
    ble.pv = expected_text(entry, "pv");
    PR_DEBUG("kind: %s.", uni_printable(ble.kind).c_str());
    PR_DEBUG("flag: %s.", uni_printable(ble.flag).c_str());
    PR_DEBUG("pv: %s", uni_printable(ble.pv).c_str());
}

void fill(const cJSON* entry, DEV_IF_S& dev) {
    dev.tp = DEV_TYPE_BT;
    dev.sigmesh_sync = false;
    subdev_answer_read_product(entry, dev);
    if (!cJSON_IsNumber(cJSON_GetObjectItem(entry, "ability"))) PR_WARN("not find ability!");
    subdev_answer_read_ability(entry, dev);
    dev.sm_mac = json_string(entry, "nodeId");
    dev.sm_dev_key = json_string(entry, "deviceKey");

    if (dev.sub_tp == SUBDEV_BT_BLE) read_ble(entry, dev);
    if (dev.sub_tp == SUBDEV_BT_BEACON) read_beacon(entry, dev.ble);
    if (dev.sub_tp == SUBDEV_BT_MESH) {
        dev.uddd = subdev_answer_hex(entry, "meshCategory").value_or(dev.uddd);
        dev.uddd2 = subdev_answer_hex(entry, "meshCategoryExt").value_or(dev.uddd2);
    }
    PR_DEBUG("sigmesh_mac: %s.", uni_printable(dev.sm_mac).c_str());
    PR_DEBUG("uddd: 0x%08x.", unsigned(dev.uddd));
    PR_DEBUG("uddd2: 0x%08x.", unsigned(dev.uddd2));
    PR_DEBUG("ability: 0x%x.", unsigned(dev.abi));
    PR_DEBUG("beacon_addr:0x%04x.", dev.bc_addr);
}

// --- the topology's manager

std::string take_biz_ext(const std::string& id) {
    const std::lock_guard lock(state().mtx);
    auto taken = state().biz_ext.extract(id);
    return taken ? std::move(taken.mapped()) : "";
}

int keep_biz_ext(std::string_view id, const cJSON* biz_ext) {
    if (gw_subdev_old_topo_api()) {
        PR_DEBUG("No Need Process");
    } else if (cJSON_IsString(biz_ext)) {
        const std::lock_guard lock(state().mtx);
        state().biz_ext[std::string(id)] = biz_ext->valuestring;
    }
    return 0;
}

int sync_to_local(std::string_view id, std::string_view schema, const cJSON* entry) {
    const int ret = subdev_com_topo_bind(id, schema, !subdev_answer_starts_offline(entry),
                                         [&](DEV_IF_S& dev) { fill(entry, dev); });
    // Unlike a Matter device, it has no relation that the cloud would confirm.
    if (ret == 0) (void)subdev_com_topo_set_flag(id, 0);
    return ret;
}

int drop_cache(std::string_view id) {
    if (const auto& moved = gw_subdev_get_mgr_cbs().dev_mesh_moved) (void)moved(id);  // it goes
    return 0;
}

int tell_update(std::string_view id, int /*reset_attr*/, uint8_t /*kind*/) {
    if (const auto& tell = gw_subdev_get_mgr_cbs().topo_address) {
        PR_DEBUG("old topo api notify");
        LOG_CALL(tell(id));
        return 0;
    }
    TOPO_UPDATE_DATA_S data = {std::string(id), take_biz_ext(std::string(id))};
    PR_DEBUG("ty_publish_event TOPO_UPDATE_NOTIFY");
    if (const int ret = ty_publish_event(TOPO_UPDATE_NOTIFY, &data))
        PR_ERR("ty_publish_event TOPO_UPDATE_NOTIFY Error, %d", ret);
    return 0;
}

int sync_groups() {
    PR_DEBUG("sigmesh group relation sync.");
    return group_scene_query_delay_start();
}

int on_unbind(void* data) {
    if (data) take_biz_ext(static_cast<const SUBDEV_EVENT_S*>(data)->id);
    return 0;
}

// --- the cloud's list

// `in_mesh`: the device belongs to the home's mesh itself, and to no gateway.
void take_listed(const std::string& id, bool in_mesh) {
    SUBDEV_NODE_PTR node = subdev_core_find_node(id);
    if (!node) (void)subdev_core_find_bind_node(id, node);  // else it stays null

    if (node && node->dev_if()->tp == DEV_TYPE_BT) {
        if (!in_mesh) {
            // Nothing is stored, so it fails only for a device that has gone.
            (void)subdev_core_sto_if_update(node, [](DEV_IF_S& dev) { dev.list_chk_skip = true; });
            return;
        }
        PR_NOTICE("dev %s is under local mesh", node->id.c_str());
        (void)drop_cache(node->id);
        LOG_CALL(subdev_core_del_node(node));
    } else if (!node && !in_mesh && gw_subdev_sigmesh_node_add(id) == OPRT_SUBDEV_FULL) {
        PR_ERR("sub-devive cnt over max, cur:%d, not permit device sync,devid:%s.",
               subdev_limit_get_cur(), uni_printable(id).c_str());
        LOG_CALL(subdev_com_topo_add_fail_node(id));
    }
}

int subdev_sigmesh_sub_list_cb(const cJSON* nodes) {
    if (!gw_subdev_sigmesh_is_enable()) return 0;
    PR_DEBUG("dev_num:%d", cJSON_GetArraySize(nodes));
    const cJSON* entry = nullptr;
    cJSON_ArrayForEach(entry, nodes) {
        const std::string id = json_string(entry, "node");
        const int type = json_int(entry, "type", -1);
        if (id.empty() || type < 0)
            PR_ERR("para null");
        else if (type == DEV_TYPE_BT)
            take_listed(id, cJSON_IsTrue(cJSON_GetObjectItem(entry, "mesh")));
    }
    (void)subdev_com_topo_sync_start();  // logged there
    return 0;
}

}  // namespace

int subdev_sigmesh_init() {
    sigmesh_keys_load();
    LOG_CALL(subdev_bind_reg_dev_list_cb(subdev_sigmesh_sub_list_cb));
    const int ret = subdev_com_topo_reg_mgr_cbs(
        SUBDEV_TOPO_MESH, {keep_biz_ext, sync_to_local, drop_cache, tell_update, sync_groups});
    if (ret != 0) PR_ERR("topo cbs register failed:%d.", ret);
    return ret != 0 ? ret : ty_subscribe_event(SUBDEV_EVT_UNBIND, "subdev_sigmesh", on_unbind);
}

int gw_subdev_sigmesh_node_add(std::string_view id) {
    const int ret = subdev_core_create_node(gw_subdev_sigmesh_dev_if_init(id));
    if (ret == OPRT_SUBDEV_EXISTS) {
        PR_DEBUG(" dev:%s already exist", uni_printable(id).c_str());
        return 0;
    }
    if (ret != 0) PR_ERR("subdev_core_create_node %s %d", uni_printable(id).c_str(), ret);
    return ret;
}

void subdev_sigmesh_read_details(const cJSON* entry, DEV_IF_S& dev) {
    fill(entry, dev);
}
