#include "components/group_scene/group_world.h"

#include <map>
#include <mutex>
#include <sstream>

#include "group_scene/group_scene_cmd.h"
#include "group_scene/group_scene_relation.h"
#include "group_scene/group_scene_sto.h"
#include "gw_cntl/gw_cntl.h"
#include "lan/rori_svc_lan.h"
#include "runtime/event_bus.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_command.h"
#include "smart_frame/dp_model.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_base.h"
#include "svc_gw_base/needs.h"
#include "svc_rori_cloud/mqc_app.h"
#include "test_clock.h"
#include "test_handlers.h"
#include "tests/eventually.h"

GROUP_WORLD_S world;

namespace {

constexpr char SCHEMA[] = R"([{"id":1,"mode":"rw","property":{"type":"bool"}},)"
                          R"({"id":2,"mode":"rw","property":{"type":"bool"}},)"
                          R"({"id":3,"mode":"ro","property":{"type":"bool"}}])";

// Never destroyed: "grp_sce" goes on while the process exits.
struct STATE_S {
    std::mutex mtx;  // guards the devices
    std::map<std::string, std::shared_ptr<DEV_CNTL_S>> devices;
    std::map<uint8_t, SF_TRANS_TYPE_CB> trans_types;
    GW_SUBDEV_MGR_CBS_S managers;
}& st = *new STATE_S;

std::shared_ptr<DEV_CNTL_S> find_dps(std::string_view id) {
    if (!rori_iot_get_dev_if(id)) return nullptr;
    const std::lock_guard lock(st.mtx);
    std::shared_ptr<DEV_CNTL_S>& dev = st.devices[std::string(id)];
    if (!dev) (void)gw_create_dev_cntl(id, SCHEMA, dev);
    return dev;
}

void on_query(const SF_DP_QUERY_S& query) {
    TEXTS dpids;
    for (const uint8_t dpid : query.dpid) dpids.push_back(std::to_string(dpid));
    noted("ask", query.cid, uni_join(dpids, ','));
}

}  // namespace

void open_store(const std::string& folder) {
    clock_stop();
    ASSERT_EQ(ws_db_init(folder), 0);
    (void)gw_cntl_update([](GW_CNTL_S& gw) {
        gw.is_init = true;
        gw.gw_if.id = "gw1";
        gw.cbs.dp_query_cb = on_query;
        return 0;
    });
    (void)gw_cntl_set_subdev_adapter_cb(find_dps);
    st.managers.gw_dev_grp_cb = [](int action, auto dev_id, auto group) {
        noted("group", action, dev_id, group);
        return world.group_result ? world.group_result(dev_id) : 0;
    };
    st.managers.gw_dev_scene_cb = [](int action, auto dev_id, auto group, auto scene) {
        noted("scene", action, dev_id, group, scene);
        return world.scene_result ? world.scene_result(dev_id) : 0;
    };
    (void)ty_subscribe_event(EVENT_GROUP_SCENE_STO, "world", [](void*) { return noted("saved"); });
    (void)ty_subscribe_event(EVENT_GROUP_DEL, "world", [](void* data) {
        (void)table();  // a subscriber may call back
        return noted("grpdel", static_cast<GROUP_DEL_EVENT_S*>(data)->group_id);
    });
}

int deliver(uint32_t protocol, const std::string& data) {
    const JSON_PTR message(cJSON_Parse((R"({"data":)" + data + '}').c_str()));
    const int ret = test_handlers().protocols.at(protocol)(message.get());
    settle();
    return ret;
}

void deliver_dp(uint8_t trans_type, uint8_t dpid, const std::string& command) {
    st.trans_types.at(trans_type)(dpid, JSON_PTR(cJSON_Parse(command.c_str())).get());
}

void settle() {
    wait_behind([](std::function<void()> work) { return group_scene_relation_queue(work); });
    wait_behind([](std::function<void()> work) { return group_scene_cmd_queue(work); });
}

std::string table() {
    TEXTS entries;
    group_scene_sto_look([&](const GRP_SCE_LIST& list) {
        for (const GRP_SCE_ENTRY_S& entry : list) {
            TEXTS ids;
            for (const GRP_SCE_MEMBER_S& member : entry.members) ids.push_back(member.dev_id);
            entries.push_back(std::to_string(entry.group) + '/' + std::to_string(entry.scene) +
                              ':' + uni_join(ids, ','));
        }
    });
    return uni_join(entries, ' ');
}

void fill_table(const std::string& table) {
    ASSERT_EQ(group_scene_data_clear(), 0);
    std::istringstream entries(table);
    for (std::string entry; entries >> entry;) {
        std::istringstream parts(entry);
        std::string group, scene;
        getline(getline(parts, group, '/'), scene, ':');
        for (std::string id; getline(parts, id, ',');)
            ASSERT_EQ(scene == "0"
                          ? group_add_store(group, false, id)
                          : group_scene_query_list_reset(id, 1) + scene_add_store(group, scene, id),
                      0);
    }
    ASSERT_EQ(group_scene_save_check(), 0);
    take_notes("");
}

// --- the neighbours

DEV_IF_PTR rori_iot_get_dev_if(std::string_view dev_id) {
    if (dev_id.find_first_of("zmwu") != 0) return nullptr;
    DEV_IF_S dev;
    dev.id = dev_id;
    dev.tp = dev_id[0] == 'm' ? DEV_TYPE_BT : dev_id[0] == 'w' ? 0 : DEV_TYPE_ZIGBEE;
    dev.bind = dev_id[0] != 'u';
    return std::make_shared<const DEV_IF_S>(dev);
}

const GW_SUBDEV_MGR_CBS_S& gw_subdev_get_mgr_cbs() {
    return st.managers;
}

int sf_trans_type_register_cb(uint8_t trans_type, SF_TRANS_TYPE_CB tell) {
    st.trans_types[trans_type] = std::move(tell);
    return 0;
}

int mqc_prot_data_rept(uint32_t protocol, std::string_view json, int, uint32_t, MQC_DONE_CB) {
    return noted("mq", protocol, json);
}

int lan_pro_cntl_send_all(uint32_t frame_type, uint32_t result, std::string_view data) {
    return noted("lan", frame_type, result, data);
}
