#include "components/svc_ctrl_center/played_home.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <utility>

#include "eventually.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "panel_services/base_info.h"
#include "panel_svc/rori_base_event.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_command.h"
#include "storage/rcd_db.h"
#include "subdev/subdev_api.h"
#include "svc_ctrl_center/cloud/ability.h"
#include "svc_ctrl_center/cloud/sync.h"
#include "svc_ctrl_center/ctrl_center.h"
#include "svc_ctrl_center/ctrl_events.h"
#include "svc_ctrl_center/lanes.h"
#include "svc_ctrl_center/members.h"
#include "svc_ctrl_center/mirror/dp_strategy.h"
#include "svc_ctrl_center/needs.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_api.h"
#include "svc_rori_cloud/cloud_envelope.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tests/eventually.h"

PLAYED_S& played = *new PLAYED_S;

namespace {

constexpr std::string_view SCREEN = "rori.device.screen.";

struct STATE_S {
    std::atomic<bool> connected = true;
    std::mutex mtx;  // guards everything below
    std::condition_variable changed;
    LINES events, requests, sends;
    std::map<std::string, std::string> answers, bodies;
    std::string to_hold;
    bool is_held = false;
    int syncs_ended = 0;
    bool sync_finished = false;
    std::map<uint32_t, MQC_PROTOCOL_CB> handlers;
    std::map<std::string, MQC_TOPIC_CB> topics;
    std::string log;
}& st = *new STATE_S;

void must(int ret) {
    if (ret != 0) abort();
}

int note(LINES& lines, std::string line) {
    const std::lock_guard lock(st.mtx);
    lines.push_back(std::move(line));
    return 0;
}

LINES take(LINES& lines) {
    const std::lock_guard lock(st.mtx);
    return std::exchange(lines, {});
}

// --- events as lines

std::string text(const TY_CTRL_DP_VALUE& value) {
    if (const auto* on = std::get_if<bool>(&value)) return *on ? "true" : "false";
    if (const auto* number = std::get_if<int32_t>(&value)) return std::to_string(*number);
    return std::holds_alternative<std::string>(value) ? std::get<std::string>(value) : "?";
}

template <class Data>
void listen(const char* name, std::function<std::string(const Data&)> show) {
    must(ty_subscribe_event(name, "played", [name, show](void* data) {
        return note(st.events, name + (data ? ' ' + show(*static_cast<const Data*>(data)) : ""));
    }));
}

void listen_to_all() {
    using std::to_string;
    for (const char* name : {TY_EVENT_CC_SYNC, TY_EVENT_ALL_INFO_SYNC})
        listen<uint8_t>(name, [](uint8_t kind) { return to_string(kind); });
    for (const char* name : {TY_EVENT_CC_DP_SYNC, TY_EVENT_SUB_DEV_ADD_SYNC})
        listen<std::string>(name, [](const std::string& id) { return id; });
    for (const char* name : {TY_EVENT_FAMILY_INIT_OK, TY_EVENT_CC_IR_DIY_UPDATE, "cc_group_change",
                             "cc_card_clicked", "cc_screen_talk_back", "cc_screen_unknown_type"})
        listen<cJSON>(name, [](const cJSON& json) { return json_string(&json, "type"); });
    listen<TY_CTRL_MQTT_EVENT_S>("mqtt-99", [](auto& e) { return e.id + ' ' + json_text(e.data); });
    listen<TY_CTRL_DEV_CHANGE_S>(TY_EVENT_CC_DEV_CHANGE, [](auto& e) {
        return to_string(e.kind) + (e.dev_id.empty() ? "" : ' ' + e.dev_id);
    });
    listen<TY_CTRL_ROOM_CHANGE_S>(TY_EVENT_CC_ROOM_CHANGE, [](auto& e) {
        return to_string(e.type) + " room " + to_string(e.room_id) + ' ' + to_string(e.old_num) +
               '>' + to_string(e.new_num);
    });
    listen<TY_CTRL_DPS_CHANGE_S>(TY_EVENT_CC_DPS_CHANGE, [](auto& e) {
        return e.dev_id + ' ' + text(e.is_category_changed) + ' ' + text(e.is_has_shortcut);
    });
    listen<TY_CTRL_DP_EVENT_S>(TY_EVENT_CC_DP, [](auto& e) {
        std::string line = e.dev_id;
        for (const auto& dp : e.dps) line += ' ' + dp.std_code + '=' + text(dp.value);
        return e.action ? line + " asked" : line;
    });
    listen<TY_CTRL_CST_DP_EVENT_S>(TY_EVENT_CC_CST_DP, [](auto& e) {
        std::string line = e.dev_id;
        for (const auto& dp : e.dps) line += ' ' + to_string(dp.dp_id) + '=' + text(dp.value);
        return line;
    });
    listen<TY_CTRL_RAW_DP_EVENT_S>(TY_EVENT_CC_RAW_DP, [](auto& e) {
        return e.dev_id + ' ' + e.dps.at(0).code + '=' + e.dps.at(0).data;
    });
    listen<TY_CTRL_SHORTCUT_EVENT_S>(TY_EVENT_DEV_SHORTCUT_REPORT,
                                     [](auto& e) { return e.dev_id + ' ' + text(e.state); });
    listen<TY_CTRL_ONLINE_EVENT_S>(TY_EVENT_DEV_ONLINE_UPDATE,
                                   [](auto& e) { return e.dev_id + ' ' + text(e.online); });
    listen<TY_CTRL_DEV_NAME_EVENT_S>(TY_EVENT_DEV_NAME_UPDATE,
                                     [](auto& e) { return e.dev_id + ' ' + e.name; });
    listen<TY_CTRL_DP_NAME_EVENT_S>(TY_EVENT_DEV_DP_NAME_UPDATE, [](auto& e) {
        return e.dev_id + ' ' + e.std_code + ' ' + e.name;
    });
    must(ty_subscribe_event(TY_EVENT_CC_SYNC, "played_end", [](void* data) {
        const uint8_t stage = *static_cast<uint8_t*>(data);
        const std::lock_guard lock(st.mtx);
        st.syncs_ended += stage != TY_CTRL_SYNC_START;
        st.sync_finished = stage == TY_CTRL_SYNC_FINISH;
        st.changed.notify_all();
        return 0;
    }));
}

// --- the home

void write_answers() {
    const std::string range = R"({"min":0,"max":1000,"scale":0,"step":1})";
    const std::vector<ITEM_JSON_S> light = {{"switch_led", 1}};
    const std::vector<ITEM_JSON_S> pair = {{"switch_1", 1}, {"switch_2", 2}, {"bytes", 6, "Raw"}};
    const std::vector<ITEM_JSON_S> all = {{"switch", 1},
                                          {"level", 2, "Integer", range},
                                          {"text", 3, "String", R"({"maxlen":9})"},
                                          {"speed", 4, "Enum", R"({"range":["low","high"]})"},
                                          {"flags", 5, "Bitmap"},
                                          {"bytes", 6, "Raw"}};
    const std::string products = list_json(
        {product_json("gateway", "other", {}, {}), product_json("light", "dj", light, light),
         product_json("pair", "kg", pair, pair), product_json("all", "kg", all, all)});
    const auto dp = [](int id, const std::string& property) {
        return R"({"id":)" + std::to_string(id) +
               R"(,"mode":"rw","type":"obj","property":{"type":)" + property + "}}";
    };
    const std::string on = dp(1, R"("bool")");
    const std::string raw = R"({"id":6,"mode":"rw","type":"raw"})";
    st.answers = {
        {"standard.config.all", products},
        {"prod.standard.config.list", products},
        {"rori.device.linux.product.get",
         R"({"light":{"shortcut":{"switchDp":[1]}},"pair":{"shortcut":{"switchDp":[1,2]}},"all":{}})"},
        {"product.schema.config",
         R"({"gateway":[],"light":)" + list_json({on}) + R"(,"pair":)" +
             list_json({on, dp(2, R"("bool")"), raw}) + R"(,"all":)" +
             list_json({on, dp(2, R"("value","min":0,"max":1000,"scale":0)"),
                        dp(3, R"("string","maxlen":9)"), dp(4, R"("enum","range":["low","high"])"),
                        dp(5, R"("bitmap")"), raw}) +
             '}'},
        {"home.device.all",
         list_json({device_json("PANEL", "all"), device_json("GW", "gateway"),
                    device_json("LAMP", "light", "n1", R"({"1":false})"),
                    device_json("PAIR", "pair", "n2"), device_json("WIFI", "all")})},
        {"device.all", shown_json({"WIFI", "PAIR", "LAMP"})},
        {"device.hide.all", "[]"},
        {"room.device.all",
         R"([{"id":1,"name":"Study","devIds":["LAMP","PAIR"],"groupIds":["10010"]}])"},
        {"device.ability.report", "true"},
        {"linux.get.mesh.data.list", "[]"},
    };
}

template <class Callback>
auto keeper(Callback& slot) {
    return [&slot](Callback callback) {
        slot = std::move(callback);
        return 0;
    };
}

void play_lan() {
    must(rori_lan_dev_intf_register({
        .list_find =
            [](std::string_view id) { return played.lan_list.contains(std::string(id)) ? 0 : -6; },
        .reg_dev_online_cb = keeper(played.lan_available),
        .dp_query =
            [](std::string_view id, std::string_view cid) {
                return note(played.lan_queries, std::string(id) + '/' + std::string(cid));
            },
        .reg_dp_query_rsp_cb = keeper(played.lan_answer),
        .watch_dev_dp_set = keeper(played.lan_watched),
        .reg_dp_report_cb = keeper(played.lan_report),
        .dp_send =
            [](std::string_view id, std::string_view json) {
                note(st.sends, "lan " + std::string(id) + ' ' + std::string(json));
                return played.on_lan_send();
            },
        .reg_subdev_online_cb = keeper(played.lan_sub_devices),
    }));
}

std::string items_json(const std::vector<ITEM_JSON_S>& items) {
    LINES texts;
    for (const ITEM_JSON_S& item : items) {
        const std::string code = json_quoted("dp" + std::to_string(item.dp_id));
        const std::string dp_type = json_quoted(item.dp_type.empty() ? item.type : item.dp_type);
        texts.push_back(R"({"standardCode":)" + json_quoted(item.code) + R"(,"standardType":)" +
                        json_quoted(item.type) + R"(,"mainDpCode":)" + code + R"(,"dpCode":)" +
                        code + R"(,"mainDpType":)" + dp_type + R"(,"dpType":)" + dp_type +
                        R"(,"valueRange":)" + json_quoted(item.range) + R"(,"strategyCode":)" +
                        json_quoted(item.strategy_code) + R"(,"strategyValue":)" +
                        json_quoted(item.strategy_value) + R"(,"relationDpIdMaps":{)" + code + ':' +
                        std::to_string(item.dp_id) + item.related + "}}");
    }
    return list_json(texts);
}

}  // namespace

void played_start(const std::string& dir) {
    must(tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 4096, [](std::string_view line) {
        const std::lock_guard lock(st.mtx);
        st.log += line;
    }));
    write_answers();
    play_lan();
    must(rcd_db_init(dir));
    must(rori_base_event_init());
    must(rori_strategy_code_convert_init());
    listen_to_all();
    must(rori_ctrl_center_init(""));
    (void)GW_EVT_GW_BASE_RUN.tell();  // the broadcasts find no service
}

bool played_sync() {
    must(rori_ctrl_set_active(true));
    std::unique_lock lock(st.mtx);
    const int before = st.syncs_ended;
    lock.unlock();
    must(rori_ctrl_sync_all_info(1, 3));  // without retries
    lock.lock();
    const bool has_ended =
        st.changed.wait_for(lock, std::chrono::minutes(1), [&] { return st.syncs_ended > before; });
    const bool finished = has_ended && st.sync_finished;
    lock.unlock();
    played_settle();
    return finished;
}

void played_settle_frames() {
    wait_behind(ctrl_frame_post);
}

void played_settle() {
    for (int round = 0; round < 3; round++) {
        wait_behind(ctrl_job_post);
        played_settle_frames();
    }
}

LINES played_events() {
    return take(st.events);
}

LINES played_requests() {
    return take(st.requests);
}

LINES played_sends() {
    return take(st.sends);
}

LINES played_topics() {
    const std::lock_guard lock(st.mtx);
    LINES topics;
    for (const auto& entry : st.topics) topics.push_back(entry.first);
    return topics;
}

std::string played_body(const std::string& api) {
    const std::lock_guard lock(st.mtx);
    return st.bodies[api];
}

std::string played_log() {
    const std::lock_guard lock(st.mtx);
    return st.log;
}

std::string played_answer(const std::string& api, const std::string& result) {
    const std::lock_guard lock(st.mtx);
    return std::exchange(st.answers[api], result);
}

void played_hold(const std::string& api) {
    const std::lock_guard lock(st.mtx);
    st.to_hold = api;
}

bool played_is_held() {
    return eventually([] {
        const std::lock_guard lock(st.mtx);
        return st.is_held;
    });
}

void played_release() {
    const std::lock_guard lock(st.mtx);
    st.is_held = false;
    st.changed.notify_all();
}

std::string device_json(const std::string& id, const std::string& pid, const std::string& node,
                        const std::string& dps, const std::string& more) {
    const std::string place =
        node.empty()
            ? R"("localKey":)" + json_quoted(PLAYED_KEY) +
                  R"(,"communication":{"communicationNode":)" + json_quoted(id) +
                  R"(,"communicationModes":[{"type":1,"pv":"2.3"}]})"
            : R"("deviceTopo":{"nodeId":)" + json_quoted(node) +
                  R"(},"communication":{"communicationNode":"GW","communicationModes":[]})";
    // Of two members with one name the first is read.
    return '{' + (more.empty() ? "" : more + ',') + R"("devId":)" + json_quoted(id) +
           R"(,"name":"Old","productId":)" + json_quoted(pid) + R"(,"cloudOnline":true,)" + place +
           R"(,"dataPointInfo":{"dps":)" + dps + "}}";
}

std::string shown_json(const LINES& ids) {
    LINES items;
    for (const std::string& id : ids)
        items.push_back(R"({"resourceType":0,"deviceDisplayShowDetail":{"devId":")" + id + "\"}}");
    return list_json(items);
}

std::string list_json(const LINES& items) {
    return '[' + uni_join(items, ',') + ']';
}

std::string product_json(const std::string& pid, const std::string& category,
                         const std::vector<ITEM_JSON_S>& functions,
                         const std::vector<ITEM_JSON_S>& statuses) {
    return R"({"productId":")" + pid + R"(","category":")" + category +
           R"(","functionSchemaList":)" + items_json(functions) + R"(,"statusSchemaList":)" +
           items_json(statuses) + '}';
}

void played_connect(bool connected) {
    st.connected = connected;
    must(ty_publish_event(connected ? "mqtt.con" : "mqtt.disc"));
}

int played_notice(uint32_t protocol, const std::string& type, const std::string& data) {
    return st.handlers.at(protocol)(
        ctrl_parse(R"({"type":")" + type + R"(","data":)" + data + '}').get());
}

bool played_message(const std::string& topic, uint32_t protocol, const std::string& data) {
    std::unique_lock lock(st.mtx);
    if (!st.topics.contains(topic)) return false;
    const MQC_TOPIC_CB receive = st.topics[topic];
    lock.unlock();
    std::string payload;
    must(rori_pack_protocol_data(PROTOCOL_CMD_CLOUD, "2.3", data, protocol, 1, 1, PLAYED_KEY,
                                 payload));
    receive(topic, payload);
    return true;
}

// --- what is replaced

int iot_httpc_common_post(std::string_view api, std::string_view, std::string_view,
                          std::string_view, std::string_view json, std::string_view,
                          JSON_PTR* result) {
    const std::string name(api.starts_with(SCREEN) ? api.substr(SCREEN.size()) : api);
    std::unique_lock lock(st.mtx);
    st.requests.push_back(name);
    st.bodies[name] = json;
    const std::string answer = st.answers[name];
    if (name == st.to_hold) {
        st.to_hold.clear();
        st.is_held = true;
        st.changed.wait(lock, [] { return !st.is_held; });
    }
    if (answer == "refused") return OPRT_API_REFUSED;
    if (result && answer != "null") *result = ctrl_parse(answer);
    return answer.empty() ? OPRT_COM_ERROR : OPRT_OK;
}

std::string get_gw_dev_id() {
    return "PANEL";
}

bool gw_is_self_dev_id(std::string_view dev_id) {
    return dev_id.empty() || dev_id == "PANEL";
}

int get_mqc_conn_stat() {
    return st.connected;
}

int iot_mqc_app_register_cb(uint32_t protocol, MQC_PROTOCOL_CB handler) {
    st.handlers[protocol] = std::move(handler);
    return 0;
}

int mqc_subscribe_multi_topics_ext(std::span<const std::string> topics, MQC_TOPIC_CB receiver,
                                   bool) {
    const std::lock_guard lock(st.mtx);
    for (const std::string& topic : topics) st.topics[topic] = receiver;
    return 0;
}

int mqc_unsubscribe_multi_topics_ext(std::span<const std::string> topics) {
    const std::lock_guard lock(st.mtx);
    for (const std::string& topic : topics) st.topics.erase(topic);
    return 0;
}

int gw_mq_ctrl_send_com_cmd(std::string_view gw_id, uint32_t protocol, std::string_view json,
                            std::string_view local_key, std::string_view version) {
    if (protocol != 5 || local_key != PLAYED_KEY || version != "2.3") return OPRT_INVALID_PARM;
    return note(st.sends, "mqtt " + std::string(gw_id) + ' ' + std::string(json));
}

int send_gw_dev_cmd(DP_CMD_TYPE_E, JSON_PTR cmd) {
    return note(st.sends, "local " + json_text(cmd));
}

int rori_iot_regist_dp_rept_cb(const SF_DP_REPT_CBS_S& hooks) {
    played.own_reports = hooks;
    return 0;
}

int rori_iot_get_dev_online_status(std::string_view, bool& online) {
    online = played.own_sub_device == 1;
    return played.own_sub_device < 0 ? -1 : 0;
}

int rori_dev_info_async() {
    return 0;
}

int rori_ctrl_ir_init(std::string_view) {
    return 0;
}

int rori_ir_center_lib_exist(std::string_view) {
    return 0;
}

int rori_ir_center_lib_download(std::string_view) {
    return played.ir_download_ret;
}

int rori_ir_center_del_code_lib(std::string_view) {
    return OPRT_NOT_FOUND;
}
