/*
 * Carries two kinds of message, a mode and an alarm, between gateways over one publish/subscribe
 * topic, as JSON text. The init gives the topic's service the functions that write and parse a
 * message, pass a received one to the callbacks and ask about its sid. The topic that comes back
 * is kept under a mutex. Publishing copies it out of the lock and is refused while it has no
 * func_serail, so the init has to come first.
 */
#include "home_security/lan_security.h"

#include <cstdint>
#include <mutex>
#include <variant>

#include "lan_cluster/messages/pub_sub.h"
#include "runtime/json_find.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_text.h"

namespace {

constexpr char TOPIC[] = "LAN_SECURITY";
constexpr int BAD_FORMAT = -9;
constexpr int TYPE_MODE = 0;
constexpr int TYPE_ALARM = 1;

using MESSAGE = std::variant<LAN_SECURITY_MODE_S, LAN_SECURITY_ALARM_S>;

struct STATE_S {
    std::mutex mtx;                      // guards the topic
    LAN_PUB_SUB_TOPIC_S<MESSAGE> topic;  // can't serialise before the init
};

// Made at first use and not deleted, so a thread that still runs at exit finds the mutex and the
// topic alive.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// A copy, so the lock is free again before anybody publishes with the topic.
LAN_PUB_SUB_TOPIC_S<MESSAGE> current_topic() {
    const std::lock_guard lock(state().mtx);
    return state().topic;
}

int __lan_security_serail(const MESSAGE& message, std::string& text) {
    using std::to_string;
    text = R"({"type":)";
    if (const auto* mode = std::get_if<LAN_SECURITY_MODE_S>(&message)) {
        text += to_string(TYPE_MODE) + R"(, "mode":)" + json_quoted(mode->mode) + R"(, "delay":)" +
                to_string(mode->delay) + R"(, "trig_time":)" + to_string(mode->trig_time) +
                R"(, "sid":)" + json_quoted(mode->sid) + "}";
    } else {
        const auto& alarm = std::get<LAN_SECURITY_ALARM_S>(message);
        text += to_string(TYPE_ALARM) + R"(, "alarm":)" + to_string(alarm.alarm) + R"(, "delay":)" +
                to_string(alarm.delay) + "}";
    }
    return 0;
}

// All four members are checked before the message is touched, so a refusal leaves it as it was.
bool read_mode(const cJSON* root, MESSAGE& message) {
    if (!json_find_text(root, "mode") || !json_has_number(root, "delay") ||
        !json_has_number(root, "trig_time") || !json_find_text(root, "sid"))
        return false;
    // A double holds each 32-bit number exactly, so the range can be checked before the
    // conversion: -5 and 4294967296 both become 0, which counts as not told.
    const double time = json_number(root, "trig_time");
    message = LAN_SECURITY_MODE_S{.mode = json_string(root, "mode"),
                                  .sid = json_string(root, "sid"),
                                  .delay = json_int(root, "delay"),
                                  .trig_time = time > 0 && time <= UINT32_MAX ? TIME_S(time) : 0};
    return true;
}

bool read_alarm(const cJSON* root, MESSAGE& message) {
    // The fallback of -1 fails the test below, like other values than 0 and 1. Comparing the
    // double also refuses 0.5, which a cast to int would turn into a valid 0.
    const double alarm = json_number(root, "alarm", -1);
    if ((alarm != 0 && alarm != 1) || !json_has_number(root, "delay")) return false;
    message = LAN_SECURITY_ALARM_S{.alarm = int(alarm), .delay = json_int(root, "delay")};
    return true;
}

// Fails in three ways: the text doesn't parse, the type is a number but neither 0 nor 1, or the
// type or a member is missing. The message is written only on success.
int __lan_security_unserail(const std::string& text, MESSAGE& message) {
    const JSON_PTR root(cJSON_Parse(text.c_str()));
    if (!root) {
        PR_ERR("ty_cJSON_Parse error:%s", uni_printable(text).c_str());
        return OPRT_BAD_JSON;
    }
    if (json_has_number(root.get(), "type")) {
        const int type = json_int(root.get(), "type");
        if (type != TYPE_MODE && type != TYPE_ALARM) {
            PR_ERR("type:%d is invalid", type);
            return OPRT_INVALID_PARM;
        }
        if ((type == TYPE_MODE ? read_mode : read_alarm)(root.get(), message)) return 0;
    }
    PR_ERR("data format error:%s", uni_printable(text).c_str());
    return BAD_FORMAT;
}

int __lan_security_from_remote(const LAN_SECURITY_CBS_S& cbs, const MESSAGE& message) {
    if (const auto* mode = std::get_if<LAN_SECURITY_MODE_S>(&message)) return cbs.mode(*mode);
    return cbs.alarm(std::get<LAN_SECURITY_ALARM_S>(message));
}

// Turns a question about a sid into one about a message's text. Alarms and text that doesn't parse
// give false without asking. The unnamed pack takes whatever else the service passes, so one
// wrapper serves both the filter and the holds question.
auto if_mode(std::function<bool(const std::string& sid)> ask) {
    return [ask = std::move(ask)](const std::string& text, const auto&...) {
        MESSAGE message;
        if (__lan_security_unserail(text, message) != 0) return false;
        const auto* mode = std::get_if<LAN_SECURITY_MODE_S>(&message);
        return mode && ask(mode->sid);
    };
}

int publish(const MESSAGE& message) {
    // The check and the publishing use the same copy, so an init that ends in between can't change
    // the topic halfway.
    const auto topic = current_topic();
    if (topic.func_serail) return lan_pub_sub_mq_topic_publish(topic, message);
    PR_ERR("module not init yet");
    return OPRT_INVALID_PARM;
}

}  // namespace

int lan_security_pub_sub_init(LAN_SECURITY_CBS_S cbs) {
    // A later call succeeds without a look at its callbacks; the first set stays in use.
    if (current_topic().func_serail) return 0;
    // Calling an empty std::function throws, and these are called later from the service, so all
    // four are demanded here.
    if (!cbs.mode || !cbs.alarm || !cbs.holds || !cbs.is_over) {
        PR_ERR("paran in invalid");
        return OPRT_INVALID_PARM;
    }
    const LAN_PUB_SUB_SVC_PARAM_S<MESSAGE> param = {
        .name = TOPIC,
        .func_from_remote = std::bind_front(__lan_security_from_remote, cbs),
        .func_serail = __lan_security_serail,
        .func_unserail = __lan_security_unserail,
        .ignore_own = true,
        // Older programs would take the mode that a gateway was given before it was away.
        .filter = if_mode(cbs.is_over),
        .holds = if_mode(cbs.holds),  // nobody wants to hear of an alarm that is over
    };
    LAN_PUB_SUB_TOPIC_S<MESSAGE> topic;
    // On failure the stored topic stays empty: publishing is still refused, and the init can be
    // tried again.
    if (const int ret = lan_pub_sub_mq_svc_add(param, topic); ret != 0) {
        PR_ERR("lan_pub_sub_mq_svc_add:%d", ret);
        return ret;
    }
    PR_DEBUG("lan_security_pub_sub_init OK");
    const std::lock_guard lock(state().mtx);
    state().topic = std::move(topic);
    return 0;
}

int lan_security_mode_set(const LAN_SECURITY_MODE_S& mode) {
    PR_DEBUG("lan_security_mode_set %s %d", uni_printable(mode.mode).c_str(), mode.delay);
    return publish(mode);
}

int lan_alarm_state_set(const LAN_SECURITY_ALARM_S& alarm) {
    PR_DEBUG("lan_alarm_state_set %d %d", alarm.alarm, alarm.delay);
    return publish(alarm);
}
