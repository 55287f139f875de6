/*
 * Plays the neighbours of home security so that its real code runs in a test. The functions that
 * the module calls for rules, network, messages and cluster are defined here: they ask the hooks
 * in world or write down through noted what they were given. open_store prepares a life with a
 * stopped clock at 1700000000, the played cloud and an open store; command and set_mode then drive
 * the module, and stored reads back what it wrote.
 */
#include "components/home_security/security_world.h"

#include "gw_cntl/gw_cntl.h"
#include "home_security/home_security_mq.h"
#include "home_security/needs.h"
#include "runtime/uni_time.h"
#include "storage/rori_ws_db.h"
#include "svc_rori_cloud/mqc_app.h"
#include "test_clock.h"
#include "test_cloud.h"

// Never destroyed: the pools go on while the process exits.
SECURITY_WORLD_S& world = *new SECURITY_WORLD_S;

void open_store(const std::string& folder) {
    clock_stop();
    test_cloud().usual_answer = [](const std::string& api, const std::string& body) -> ANSWER_S {
        const std::string result = world.cloud(api);
        noted("post", api, body);
        return {result, result.empty() ? OPRT_COM_ERROR : 0};
    };
    ASSERT_EQ(ws_db_init(folder) + uni_time_set(1700000000, true), 0);
    (void)gw_cntl_update([](GW_CNTL_S& gw) { return gw.gw_if.id = "gw1", 0; });
}

int command(const std::string& data) {
    const JSON_PTR message(cJSON_Parse((R"({"data":)" + data + '}').c_str()));
    return __home_security_mq_cb(message.get());
}

int set_mode(const std::string& mode) {
    return home_security_mode_set({.mode = mode, .origin = "u1"});
}

std::string stored(const char* key) {
    std::string value;
    return wd_common_read(key, value) == 0 ? value : "";
}

// --- the neighbours

int secne_linkage_parse_alarm(std::string_view mode, std::vector<std::string>& dev_ids) {
    if (world.rules) return world.rules(mode, dev_ids);
    dev_ids = {"door" + std::string(mode)};
    return 0;
}

// Tied to the same hook that answers the posts, so without a cloud function the module is told
// that it is offline.
int get_gw_nw_stat() {
    return world.cloud ? NET_CLOUD : NET_OFFLINE;
}

int mqc_prot_data_rept(uint32_t protocol, std::string_view json, int, uint32_t, MQC_DONE_CB) {
    return noted(protocol, json);
}

int lan_security_pub_sub_init(LAN_SECURITY_CBS_S cbs) {
    world.cluster = std::move(cbs);
    return 0;
}

int lan_security_mode_set(const LAN_SECURITY_MODE_S& mode) {
    return noted("share mode", mode.mode);
}

int lan_alarm_state_set(const LAN_SECURITY_ALARM_S& alarm) {
    return noted("share alarm " + std::to_string(alarm.alarm));
}
