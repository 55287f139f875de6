#include "components/svc_devos/devos_world.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <map>
#include <mutex>

#include "runtime/event_bus.h"
#include "runtime/plat_clock.h"
#include "runtime/workq.h"
#include "storage/gw_records.h"
#include "storage/rori_ws_db.h"
#include "svc_devos/needs.h"
#include "svc_devos/timer_task.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_log.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/fw_upgrade.h"
#include "svc_rori_cloud/https_client.h"
#include "svc_rori_cloud/mqc_app.h"

WORLD_S world;

WORLD_S::WORLD_S() {
    test_cloud().usual_answer = [](const std::string& api, const std::string& body) {
        note("api " + api);
        return world.cloud ? world.cloud(api, body) : ANSWER_S{.ret = -1};
    };
}

namespace {

void watch(const char* event, bool with_number = false) {
    (void)ty_subscribe_event(event, "world", [=](void* data) {
        const auto number = reinterpret_cast<intptr_t>(data);
        return noted(std::string("event ") + event +
                     (with_number ? " " + std::to_string(number) : ""));
    });
}

}  // namespace

std::string local_key(const std::string& name) {
    return ("loc" + name + std::string(16, '_')).substr(0, 16);
}

std::string activation_answer(const std::string& name) {
    return R"({"devId":"id)" + name + R"(","secKey":"sec)" + name + R"(","localKey":")" +
           local_key(name) + R"(","schemaId":"schema)" + name +
           R"(","schema":"[]","stdTimeZone":"+01:00","dstIntervals":[[1711846800,1729990800]]})";
}

void settle() {
    // An activation hops between the queues some ten times.
    for (int hop = 0; hop < 16; ++hop)
        for (const WORKQ_TYPE_E queue : {WORKQ_HIGHPRI, WORKQ_SYSTEM}) {
            std::promise<void> done;
            ASSERT_EQ(tal_workq_schedule(queue, [&] { done.set_value(); }), 0);
            ASSERT_EQ(done.get_future().wait_for(std::chrono::minutes(1)),
                      std::future_status::ready);
        }
}

DEVOS_INIT_PARAM_S this_firmware() {
    DEVOS_INIT_PARAM_S firmware;
    firmware.product_key = "product1";
    firmware.sw_ver = "1.0.0";
    return firmware;
}

void power_on(const std::string& folder) {
    (void)rori_svc_netmgr_linkage_register(&world.link);  // tokens pass the real registry
    ASSERT_EQ(ws_db_init(folder), 0);
    GW_BI identity;
    identity.uuid = "uuid1";
    identity.auth_key = "auth1";
    ASSERT_EQ(rori_iot_set_gw_prod_info(identity), 0);

    GW_IOT_CBS_S cbs;
    cbs.active_stat_cb = [](uint8_t status) { note("status " + std::to_string(status)); };
    cbs.reset_cb = [](int type) { note("reset_cb " + std::to_string(type)); };
    set_gw_iot_cbs(cbs);
    watch("devos.stat.chg", true);
    watch("dev.reset", true);
    watch("dev.reset.gw", true);
    for (const char* event :
         {"dev.init", "dev.run", "activate.post", "dev.recover.db", "cad.update"})
        watch(event);
    (void)ty_subscribe_event("link.activate", "world", [](void* data) {
        const auto* record = static_cast<const LINK_ACTIVATE_S*>(data);
        return record->stage == 0 ? 0 : noted("result " + std::to_string(record->stage));
    });
}

void boot(const std::string& folder, const DEVOS_INIT_PARAM_S& firmware) {
    power_on(folder);
    EXPECT_EQ(rori_svc_devos_init(firmware), 0);
    settle();
}

void bind(const std::string& token, uint32_t attempts) {
    LINK_ACTIVATE_S request;
    if (!token.empty()) request.data = std::make_shared<const std::string>(token);
    request.timeout = attempts;
    (void)ty_publish_event("link.activate", &request);
}

// --- timers

namespace {

struct TIMER_S {
    P_TIMER_FUNC callback;
    uint64_t period_ms = 0;
    bool running = false;
};
struct TIMERS_S {
    std::mutex mtx;
    std::map<TIMER_ID, TIMER_S> all;
    TIMER_ID last = 0;
};
TIMERS_S& timers() {
    static auto* all = new TIMERS_S;
    return *all;
}

std::atomic<int64_t> passed_ms = 0;  // by the timers that have fired, beside real time

int with_timer(TIMER_ID id, const std::function<void(TIMER_S&)>& change) {
    const std::lock_guard lock(timers().mtx);
    const auto it = timers().all.find(id);
    if (it == timers().all.end()) return OPRT_INVALID_PARM;
    change(it->second);
    return 0;
}

}  // namespace

std::vector<uint64_t> fire_timers() {
    std::vector<uint64_t> periods;
    std::vector<P_TIMER_FUNC> due;
    {
        const std::lock_guard lock(timers().mtx);
        for (auto& [id, timer] : timers().all) {
            if (!std::exchange(timer.running, false)) continue;
            periods.push_back(timer.period_ms);
            due.push_back(timer.callback);
        }
    }
    std::ranges::sort(periods);
    if (!periods.empty()) passed_ms += int64_t(periods.back());
    for (const auto& fire : due) fire();
    return periods;
}

int64_t plat_now_ms() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count() + passed_ms;
}

int tal_sw_timer_init() {
    return 0;
}
int sys_add_timer(P_TIMER_FUNC callback, TIMER_ID& id) {
    const std::lock_guard lock(timers().mtx);
    id = ++timers().last;
    timers().all[id].callback = std::move(callback);
    return 0;
}
int sys_start_timer(TIMER_ID id, uint64_t period_ms, TIMER_TYPE_E) {
    return with_timer(id, [&](TIMER_S& timer) {
        timer.running = true;
        timer.period_ms = period_ms;
    });
}
int sys_stop_timer(TIMER_ID id) {
    return with_timer(id, [](TIMER_S& timer) { timer.running = false; });
}
int sys_timer_is_running(TIMER_ID id) {
    bool running = false;
    (void)with_timer(id, [&](TIMER_S& timer) { running = timer.running; });
    return running;
}
int sys_start_idle_timer(TIMER_ID id, uint64_t delay_ms) {
    return sys_start_timer(id, delay_ms, TIMER_ONCE);
}
int sys_trigger_timer(TIMER_ID) {
    return 0;
}
int sys_delete_timer(TIMER_ID id) {
    const std::lock_guard lock(timers().mtx);
    return timers().all.erase(id) ? 0 : OPRT_INVALID_PARM;
}
int tal_sw_timer_get_num() {
    return 0;
}

// --- the cloud's API

// Stores the URLs of a gateway that has a home, as the real one does.
int http_iot_dns_get_cloud_url() {
    const bool member = get_gw_cntl()->gw_wsm.stat == GW_STAT_ACTIVE;
    return gw_cntl_update(
        [](GW_CNTL_S& gw) {
            gw.gw_ai.h_url = "http://cloud";
            gw.gw_ai.mq_url = "cloud:1883";
            return 0;
        },
        member ? uint32_t{GW_STORE_AI} : 0);
}
int iot_httpc_err_code_parse(std::string_view) {
    return OPRT_API_FAILED;
}
void cloud_urls_refresh() {}
int http_get_url_ca(JSON_PTR&, std::string_view) {
    return -1;
}
std::string iot_httpc_get_url() {
    return {};
}
int rori_iot_api_pre_handle_set(RORI_IOT_API_PRE_HANDLE_S) {
    return 0;
}
std::shared_ptr<const RORI_IOT_API_PRE_HANDLE_S> rori_iot_api_pre_handle_get() {
    return nullptr;
}

// --- services of the cloud connection

int mqc_app_start() {
    note("mqtt start");
    if (world.on_mqtt_start) world.on_mqtt_start();
    return 0;
}
int mqc_app_quit() {
    return noted("mqtt quit");
}
int rori_svc_upgrade_init(SVC_UPGRADE_CBS_S) {
    return 0;
}
int rori_svc_upgrade_active() {
    return noted("upgrade");
}
int mqc_app_disconnect() {
    return noted("mqtt quit");
}
int mqc_app_cmd_proto_report(std::string_view json, int) {
    return noted("answer " + std::string(json));
}

namespace {
std::map<uint32_t, MQC_PROTOCOL_CB> protocols;
std::map<std::string, MQC_REQUEST_CB, std::less<>> requests;
}  // namespace

int iot_mqc_app_register_cb(uint32_t protocol, MQC_PROTOCOL_CB handler) {
    protocols[protocol] = std::move(handler);
    return 0;
}
int mqc_app_reg_cmd_proto(std::string_view name, MQC_REQUEST_CB handler) {
    return requests.emplace(name, std::move(handler)).second ? 0 : OPRT_MQC_KNOWN;
}
int deliver(uint32_t protocol, const std::string& message) {
    const JSON_PTR json(cJSON_Parse(message.c_str()));
    const auto it = protocols.find(protocol);
    return json && it != protocols.end() ? it->second(json.get()) : -1;
}
int deliver_request(const std::string& request) {
    const JSON_PTR json(cJSON_Parse(request.c_str()));
    const char* name = cJSON_GetStringValue(cJSON_GetObjectItem(json.get(), "reqType"));
    const auto it = requests.find(name ? name : "");
    return it != requests.end() ? it->second(json.get()) : -1;
}

int online_log_runstat_pub(std::string_view text) {
    return noted("runstat " + std::string(text));
}
int online_log_realtime_pub(std::string_view) {
    return 0;
}
int rori_file_storage_upd_start(const std::string&, int) {
    return 0;
}
int log_seq_add_num_flush(std::string_view, uint8_t, uint8_t, int64_t) {
    return 0;
}
int rori_tls_register_constant(std::string_view, std::string_view, std::string_view) {
    return 0;
}
int rori_tls_load_ca_from_db() {
    return 0;
}
int iot_httpc_dns_cache_update() {
    return 0;
}

// --- the network

int rori_svc_netmgr_linkage_init_all(uint32_t flags) {
    return noted("links opened " + std::to_string(flags));
}
int rori_svc_netmgr_linkage_reset_all(int type) {
    return noted("links reset " + std::to_string(type));
}
const NETMGR_LINKAGE_S* rori_svc_netmgr_linkage_get(uint32_t) {
    return &world.link;
}
// A token may name a link without a network, such as that of a phone nearby.
bool rori_svc_netmgr_linkage_is_up(uint32_t type) {
    return world.link_up && (type == NETMGR_LINK_ACTIVE || type == NETMGR_LINK_WIRED);
}
int rori_svc_netmgr_linkage_get_attr(uint32_t, NETMGR_ATTR_S& out) {
    out.rssi = world.rssi;
    return 0;
}
int rori_svc_netmgr_linkage_switch() {
    return 0;
}
int rori_svc_netmgr_get_net_stat() {
    const int stat = test_cloud().connected ? 2 : int{world.link_up};
    if (world.on_net_stat) world.on_net_stat();
    return stat;
}

int lan_pro_cntl_ext_pro_register(std::string_view, LAN_EXT_PRO_CB) {
    return 0;
}
int lan_pro_cntl_close_all() {
    return noted("lan closed");
}
int lan_pro_cntl_get_ext_cmd_param(LAN_EXT_CMD_PARAM_S&) {
    return -1;
}
int lan_pro_cntl_send_to_socket(int, uint32_t, uint32_t, uint32_t, std::string_view) {
    return -1;
}

// --- the phone app's schedules

int rori_svc_timer_task_init(size_t) {
    return noted("timers");
}
void rori_svc_timer_task_reset() {
    note("timers reset");
}
