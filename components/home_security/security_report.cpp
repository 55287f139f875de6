/*
 * Turns the state of home security into JSON reports and sends them to the cloud. The Fields
 * builder strings members together in the order of its calls, and a report function closes them
 * with a type; security_report_send then adds the device id and the outer braces. Building reads
 * only what it is passed, so a report can be built at one point and sent at another, but its
 * countdowns are those of the moment of building.
 */
#include "home_security/security_report.h"

#include "gw_cntl/gw_cntl.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "svc_rori_cloud/mqc_app.h"

namespace {

constexpr uint32_t PRO_SECURITY_REPORT = 702;

// JSON members, one after the other.
class Fields final {
public:
    // The value must be JSON already, as it goes in unquoted. The comma is written when the next
    // member comes and then falls back to the plain one, so blank() works for one member: number
    // a, blank(), number b, number c gives "a":1, "b":2,"c":3.
    Fields& json(std::string_view name, std::string_view value) {
        if (!text_.empty()) text_ += comma_;
        comma_ = ",";
        text_.append(json_quoted(name)).append(":").append(value);
        return *this;
    }
    Fields& text(std::string_view name, std::string_view value) {
        return json(name, json_quoted(value));
    }
    Fields& number(std::string_view name, uint32_t value) {
        return json(name, std::to_string(value));
    }
    Fields& blank() {  // before the next one
        comma_ = ", ";
        return *this;
    }
    // For an empty tid blank() isn't called either, so the member after it keeps its plain comma.
    Fields& tid(std::string_view tid) { return tid.empty() ? *this : blank().text("tid", tid); }

    SECURITY_REPORT_S as(const char* type) const { return {type, text_}; }
    std::string object() const { return "{" + text_ + "}"; }

private:
    std::string text_;
    const char* comma_ = ",";
};

Fields countdown_fields(const SECURITY_S& st, uint32_t left_s) {
    return Fields().text("sid", st.sid).text("state", st.mode).number("value", left_s);
}

// No device gives null, not an empty array. A device without a dp_name gets no "dps", and one with
// a name but no value gets "dps":{}. The value goes in as raw JSON, such as
// {"node_id":"n1","dps":{"1":true}}.
std::string alarm_list_of(std::span<const ALARM_DEV_S> devs) {
    std::string list;
    for (const ALARM_DEV_S& dev : devs) {
        Fields element = Fields().text("node_id", dev.node_id);
        if (dev.dp_name)
            element.json("dps", dev.dp_value.empty()
                                    ? "{}"
                                    : Fields().json(*dev.dp_name, dev.dp_value).object());
        list += (list.empty() ? "[" : ",") + element.object();
    }
    return list.empty() ? "null" : list + "]";
}

}  // namespace

SECURITY_REPORT_S report_ack(std::string_view tid, bool is_init) {
    // Written with text(), not tid(), so the member is there even when the tid is empty.
    Fields fields = Fields().text("tid", tid).number("ret", is_init ? 0 : 1);
    if (!is_init) fields.text("msg", "No init");
    return fields.as("TID");
}

SECURITY_REPORT_S report_mode(const SECURITY_S& st, SECURITY_TIME_S now, std::string_view tid) {
    const uint32_t left_s = countdown_left_s(st.arm_countdown, now.ms);
    const bool by_rule = st.from == SECURITY_FROM_RULE;
    // The gateway is master of a mode that came to itself from a known sender; a mode from the
    // cluster, or without an origin, makes it a slave.
    const bool is_own = st.from != SECURITY_FROM_CLUSTER && !st.origin.empty();
    Fields fields;
    // Both members share the origin: for a rule it goes into nodeId, otherwise into uid, and the
    // other one stays empty.
    fields.text("uid", by_rule ? "" : st.origin).text("nodeId", by_rule ? st.origin : "");
    fields.text("sid", st.sid).text("state", st.mode).number("countdown", left_s).tid(tid);
    fields.blank().number("enterTime", now.posix + left_s);
    fields.blank().text("devType", is_own ? "master" : "slave");
    // Goes by the countdown being there, not by its seconds: one that has run out but isn't taken
    // yet still says "start", with a countdown of 0.
    fields.blank().text("stage", st.arm_countdown ? "start" : "done");
    return fields.as("STATE_REPORT");
}

SECURITY_REPORT_S report_query(const SECURITY_S& st, SECURITY_TIME_S now, std::string_view tid) {
    return Fields()
        .text("state", st.mode)
        .number("enableCountdown", countdown_left_s(st.arm_countdown, now.ms))
        .number("alarmCountdown", countdown_left_s(st.alarm_countdown, now.ms))
        .tid(tid)
        .as("STATE_QUERY");
}

SECURITY_REPORT_S report_enable_countdown(const SECURITY_S& st, SECURITY_TIME_S now) {
    const uint32_t left_s = countdown_left_s(st.arm_countdown, now.ms);
    // Carries the tid of the command that began the countdown, as long as arm_tid holds it.
    return countdown_fields(st, left_s).tid(st.arm_tid).as("ENABLE_COUNTDOWN");
}

SECURITY_REPORT_S report_alarm_countdown(const SECURITY_S& st, SECURITY_TIME_S now) {
    // Taken once, so that value and enterTime agree; after a stop they are 0 and now.
    const uint32_t left_s = countdown_left_s(st.alarm_countdown, now.ms);
    return countdown_fields(st, left_s)
        .number("enterTime", now.posix + left_s)
        .as("ALARM_COUNTDOWN");
}

SECURITY_REPORT_S report_alarm_state(const SECURITY_S& st, std::string_view uid,
                                     std::string_view tid) {
    return Fields()
        .text("uid", uid)
        .text("sid", st.sid)
        .text("state", std::to_string(st.alarm_status))
        .tid(tid)
        .as("ALARM_STATE");
}

// Must be built before the state's devices and info are cleared. The devType goes by who raised
// this alarm, not by who set the mode.
SECURITY_REPORT_S report_cause(const SECURITY_S& st, SECURITY_FROM_E from) {
    Fields fields;
    fields.text("devType", from == SECURITY_FROM_CLUSTER ? "slave" : "master");
    fields.blank().text("sid", st.sid).json("alarm_list", alarm_list_of(st.alarm_devs));
    // Not added with tid(), which would put a blank before it.
    if (!st.arm_tid.empty()) fields.text("tid", st.arm_tid);
    if (!st.alarm_info.empty()) fields.blank().json("alarmInfo", st.alarm_info);
    return fields.as("ALARM_CAUSE");
}

SECURITY_REPORT_S report_devices(const char* type, std::span<const std::string> dev_ids,
                                 std::string_view tid) {
    return Fields().json("value", json_text(json_array_of(dev_ids))).tid(tid).as(type);
}

int security_report_send(const SECURITY_REPORT_S& report) {
    // The fields follow a comma, so a report needs at least one. The type goes in without escaping
    // and must be plain text.
    const std::string text = R"({"devId":)" + json_quoted(get_gw_dev_id()) + R"(,"type":")" +
                             report.type + "\"," + report.fields + "}";
    PR_DEBUG("home security report resp:%s", text.c_str());
    const int ret = mqc_prot_data_rept(PRO_SECURITY_REPORT, text, 0, 0);
    if (ret != 0) PR_ERR("mqc_prot_data_rept fails %d", ret);
    return ret;
}
