/*
 * Turns the cloud's messages into calls of home security. A security command is copied and queued,
 * as its handler may have to ask the rules. On the queue it is acknowledged by its "tid", found in
 * a table by its "type" and run; the handler reads the members it needs and mostly begins a turn,
 * in which answers are sent. How a queued command went is seen in the log alone. A request for the
 * net mode is answered directly in its callback.
 */
#include "home_security/home_security_mq.h"

#include <algorithm>
#include <array>
#include <string>

#include "home_security/delay_times.h"
#include "home_security/security_report.h"
#include "home_security/security_turn.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/log_call.h"
#include "runtime/uni_text.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t PRO_SECURITY_CMD = 701;
constexpr int NO_MEMBER = -9;

// The index is the number of the net mode: 1 is "wifi".
constexpr std::array NET_MODES = {"wired", "wifi", "cellular"};
// Outside NET_MODES, so __home_security_net_mode_report() stops at the name and sends nothing.
constexpr int NET_MODE = -1;  // no program says which it has

int missing(const char* text) {
    PR_ERR("%s", text);
    return NO_MEMBER;
}

// Members that a command can do without.
std::string optional_text(const cJSON* data, const char* member) {
    // The lack is logged, and the command goes on with what json_string() gives.
    if (!json_find_text(data, member)) PR_WARN("%s is error.", member);
    return json_string(data, member);
}

TIME_S optional_time(const cJSON* data, const char* member) {
    if (!cJSON_IsNumber(cJSON_GetObjectItem(data, member))) PR_WARN("enabletime is error.");
    // Clamped as a double, because converting one that doesn't fit the integer is undefined: -5
    // becomes 0, and 5000000000 becomes 4294967295.
    return TIME_S(std::clamp<double>(json_number(data, member), 0, UINT32_MAX));
}

// --- the commands

int __home_security_mode_handle(const cJSON* data, const std::string& tid) {
    const char* mode = json_find_text(data, "value");
    if (!mode) return missing("value is null.");
    // `from` and `delay_s` keep their defaults: the command counts as the cloud's, and the arm
    // delay is this gateway's own setting.
    return home_security_mode_set({.mode = mode,
                                   .origin = optional_text(data, "uid"),
                                   .tid = tid,
                                   .sid = optional_text(data, "sid"),
                                   .trigger_time = optional_time(data, "enableTime")});
}

int __home_security_time_handle(const cJSON* data, const std::string&) {
    const cJSON* delays = cJSON_GetObjectItem(data, "delayTimes");
    if (!cJSON_IsObject(delays)) return missing("json_delay is null.");
    return home_security_time_set(delays, SECURITY_FROM_CLOUD);
}

// Who would be ignored if the home were armed in that mode now.
int __home_security_ignore_device_handle(const cJSON* data, const std::string& tid) {
    const char* mode = json_find_text(data, "value");
    if (!mode) return missing("value is null.");
    std::vector<std::string> dev_ids;
    // Asked before the turn, since the rules must not be waited for under its lock. If they fail,
    // the cloud gets the acknowledgement but no list.
    if (const int ret = security_ask_rules(mode, dev_ids); ret != 0) return ret;
    const int ret =
        security_turn([&](SecurityEvent& event) { event.tell_ignorable(dev_ids, tid); });
    if (ret != 0) PR_ERR("__home_security_ignore_devcie_report error, ret:%d.", ret);
    // The failed report is logged above; 0 keeps __home_security_cmd_handle() from logging the
    // command as failed too.
    return 0;
}

int __home_security_state_query_handle(const cJSON*, const std::string& tid) {
    // Answered within a turn, so the answer fits one state and keeps its place among the reports
    // of changes.
    return security_turn([&](SecurityEvent& event) { event.query_state(tid); });
}

int __home_security_bypass_device_query(const cJSON*, const std::string& tid) {
    return security_turn([&](SecurityEvent& event) { event.query_bypassed(tid); });
}

int __home_security_cancel_alarm(const cJSON* data, const std::string& tid) {
    const char* uid = json_find_text(data, "uid");
    // `uid` points into `data`. That is enough, as security_turn() has run the event by the time
    // it returns.
    if (uid) return security_turn([&](SecurityEvent& event) { event.cancel_alarm(uid, tid); });
    PR_ERR("uid is null.");
    return OPRT_INVALID_PARM;
}

int __home_security_enter_alarm(const cJSON* data, const std::string&) {
    const cJSON* info = cJSON_GetObjectItem(data, "info");
    // Checked before anything changes: without the list no alarm is entered. An empty array
    // passes.
    if (!cJSON_IsArray(info)) {
        PR_ERR("get alarm info is error.");
        return OPRT_COM_ERROR;
    }
    // `info` is handed on as JSON text; its entries aren't looked at here.
    SECURITY_ENTER_CMD_S cmd = {.uid = optional_text(data, "uid"),
                                .sid = optional_text(data, "sid"),
                                .info = json_text(info),
                                .enter_time = optional_time(data, "enterTime")};
    // Without this member `is_sync` keeps its default, and the alarm is entered all the same.
    if (const char* is_sync = json_find_text(data, "isSync")) {
        PR_DEBUG("isSync:%s.", uni_printable(is_sync).c_str());
        cmd.is_sync = is_sync;
    } else {
        PR_WARN("json_isSync is error.");
    }
    // The alarm stands, whether the cloud hears of it or not.
    (void)security_turn([&](SecurityEvent& event) { event.enter_alarm(cmd); });
    return 0;
}

struct COMMAND_S {
    std::string_view type;
    int (*run)(const cJSON* data, const std::string& tid);
    const char* name;  // in the log
};

// Types are compared exactly, upper and lower case included. A new command needs a handler and a
// line here. "ERR_DEFINE_UPD" is accepted and does nothing; without its line it would end as not
// supported, with an error in the log.
constexpr COMMAND_S COMMANDS[] = {
    {"MODE", __home_security_mode_handle, "__home_security_mode_handle"},
    {"DELAY_TIMES", __home_security_time_handle, "__home_security_time_handle"},
    {"IGNORE_DEVICE_QUERY", __home_security_ignore_device_handle,
     "__home_security_ignore_device_handle"},
    {"STATE_QUERY", __home_security_state_query_handle, "__home_security_state_query_handle"},
    {"ERR_DEFINE_UPD", [](const cJSON*, const std::string&) { return 0; }, ""},
    {"BYPASS_DEVICE_QUERY", __home_security_bypass_device_query,
     "__home_security_bypass_device_query"},
    {"CANCEL_ALARM", __home_security_cancel_alarm, "__home_security_cancel_alarm"},
    {"ENTER_ALARM", __home_security_enter_alarm, "__home_security_cancel_alarm"},
};

// --- the ways in

int queue_command(cJSON* message) {
    // A deep copy, because the work runs after this callback has returned. It is shared because
    // std::function must be copyable; the last owner deletes it. If the copy fails, the null
    // pointer ends in __home_security_mq_cb() as missing "data".
    const std::shared_ptr<cJSON> own(cJSON_Duplicate(message, true), cJSON_Delete);
    return security_post([own] { (void)__home_security_mq_cb(own.get()); });  // logs
}

int __home_security_net_mode_req_cb(cJSON*) {
    PR_DEBUG("Rev netMode Req");
    return __home_security_net_mode_report();
}

int __home_security_get_net_mode(int net_mode, std::string& name) {
    if (net_mode < 0 || size_t(net_mode) >= NET_MODES.size()) {
        PR_DEBUG("net_mode is error:%d.", net_mode);
        return OPRT_INVALID_PARM;
    }
    name = NET_MODES[net_mode];
    return 0;
}

}  // namespace

int home_security_mq_init() {
    LOG_CALL(iot_mqc_app_register_cb(PRO_SECURITY_CMD, queue_command));
    return mqc_app_reg_cmd_proto("netMode", __home_security_net_mode_req_cb);
}

int __home_security_mq_cb(const cJSON* message) {
    PR_DEBUG("REV alarm data");
    const cJSON* data = cJSON_GetObjectItem(message, "data");
    if (!cJSON_IsObject(data)) return missing("data null");
    const char* tid = json_find_text(data, "tid");
    if (!tid) return missing("tid null");
    // Sent before the command runs: it says that the command has arrived and whether home security
    // is started, not how the command ends. If it can't be sent, the command is run nevertheless.
    if (const int ret = security_report_send(report_ack(tid, home_security_is_init())); ret != 0)
        PR_ERR("mqc_prot_data_rept_seq err:%d", ret);
    return __home_security_cmd_handle(data);
}

int __home_security_cmd_handle(const cJSON* data) {
    if (!data) {
        PR_ERR("Param is null.");
        return OPRT_INVALID_PARM;
    }
    const cJSON* type = cJSON_GetObjectItem(data, "type");
    if (!type) return missing("alarm cmd can not get type or value");
    // A missing type gives -9, one that isn't text counts as not supported; past this point
    // `valuestring` can be read.
    if (!cJSON_IsString(type)) {
        PR_ERR("json_type->type is error:type:%d.", type->type);
        return OPRT_NOT_SUPPORTED;
    }
    const std::string_view name = type->valuestring;
    PR_DEBUG("alarm cmd:%s.", uni_printable(name).c_str());
    const auto* command = std::ranges::find(COMMANDS, name, &COMMAND_S::type);
    if (command == std::end(COMMANDS)) {
        PR_ERR("Don't support alarm cmd:%s.", uni_printable(name).c_str());
        return OPRT_NOT_SUPPORTED;
    }
    // The "tid" is read again, as this function is given `data` alone.
    const int ret = command->run(data, json_string(data, "tid"));
    if (ret != 0) PR_ERR("%s fails %d", command->name, ret);
    return ret;
}

int __home_security_net_mode_report() {
    std::string name;
    if (const int ret = __home_security_get_net_mode(NET_MODE, name); ret != 0) return ret;
    // Put together by hand, which will do as the names are plain words without anything to escape:
    // "wifi" gives {"reqType":"netMode","data":{"netMode":"wifi"}}.
    return mqc_app_cmd_proto_report(R"({"reqType":"netMode","data":{"netMode":")" + name + "\"}}");
}
