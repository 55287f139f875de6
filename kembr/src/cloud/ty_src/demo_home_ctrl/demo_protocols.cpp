/*
 * Answers a client's JSON requests to home control, one per line. The entry point at the end
 * parses a line, picks a handler by its "protocol" number and sends what the handler left in
 * REQUEST_S::data; if that is empty, the client hears nothing and only the caller gets the code.
 * Opened devices are kept in the session under a number, "devDes", which later requests quote.
 * Changes of their data points are sent unasked as protocol 101, through the callback given at the
 * opening.
 */
#include "kembr/src/cloud/ty_src/demo_home_ctrl/demo_protocols.h"

#include <algorithm>
#include <cstdio>

#include "home_control/dev_dp.h"
#include "panel_scenes/scene_lists.h"
#include "panel_scenes/scene_trigger.h"
#include "runtime/json_ptr.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "svc_ctrl_center/api/lists.h"

// The answers are put together as texts, because their blanks are part of the form.
namespace {

using std::to_string;

constexpr int PROTOCOL_DEV_LIST = 1;
constexpr int PROTOCOL_REPORT = 101;

// Used in both directions: type to name for answers, name to type for a set request. A kind that
// isn't listed is left out of answers and refused when set.
constexpr struct KIND_S {
    TY_CTRL_PROP_TP type;
    std::string_view name;
} KINDS[] = {{PROP_BOOL, "bool"},
             {PROP_VALUE, "value"},
             {PROP_STR, "str"},
             {PROP_ENUM, "enum"},
             {RORI_HOME_CTRL_PROP_COLOUR, "light_color"}};

// --- writing

std::string line_of(int protocol, const std::string& data) {
    const char* key = protocol == PROTOCOL_DEV_LIST ? R"(, "data" :)" : R"(, "data":)";
    return R"({"protocol":)" + to_string(protocol) + key + data + '}';
}

// `text_of` gives an empty text for an element that is left out.
std::string array_of(const auto& elements, const auto& text_of, const char* separator = ",") {
    // The separator depends on the text so far and not on the position, so a left-out element
    // leaves no stray comma: "", "b", "c" give [b,c].
    std::string texts;
    for (const auto& element : elements)
        if (const std::string text = text_of(element); !text.empty())
            texts += (texts.empty() ? "" : separator) + text;
    return '[' + texts + ']';
}

// Empty for a DP of a kind that the server doesn't know.
std::string value_text(const RORI_HOME_CTRL_DP_S& dp) {
    if (std::ranges::count(KINDS, dp.dp_type, &KIND_S::type) == 0) return {};
    // A bool is written as 0 or 1, though a set request must spell it "true" or "false". A colour
    // of 120, 50 and 80 becomes "h:120-s:50-v:80". Texts get their quotes here, so even an empty
    // string DP gives a text that isn't empty and stays in the answer.
    if (const auto* on = std::get_if<bool>(&dp.value)) return to_string(int(*on));
    if (const auto* number = std::get_if<int32_t>(&dp.value)) return to_string(*number);
    if (const auto* text = std::get_if<std::string>(&dp.value)) return json_quoted(*text);
    if (const auto* c = std::get_if<RORI_HOME_CTRL_COLOUR_S>(&dp.value))
        return "\"h:" + to_string(c->h) + "-s:" + to_string(c->s) + "-v:" + to_string(c->v) + '"';
    return {};
}

std::string range_text(const RORI_HOME_CTRL_DP_S& dp) {
    const TY_CTRL_VALUE_RANGE_S& range = dp.prop.range;
    if (dp.dp_type == RORI_HOME_CTRL_PROP_COLOUR) return {};
    if (dp.dp_type == PROP_BOOL) return R"(, "range":["true", "false"])";
    // Strings take this way as well as enums, and list whatever `pp_enum` holds.
    if (dp.dp_type != PROP_VALUE)
        return R"(, "range":)" + array_of(dp.prop.pp_enum, json_quoted, ", ");
    return R"(, "min":)" + to_string(range.min) + R"(, "max":)" + to_string(range.max) +
           R"(, "scale":)" + to_string(range.scale) + R"(, "step":)" + to_string(range.step);
}

// `before`: members that come first.
std::string dp_object(const RORI_HOME_CTRL_DP_S& dp, const std::string& before = "") {
    const std::string value = value_text(dp);
    if (value.empty()) return {};
    // Can't miss: value_text gives an empty text for every type that isn't in KINDS, and those
    // have returned above.
    const KIND_S* kind = std::ranges::find(KINDS, dp.dp_type, &KIND_S::type);
    return '{' + before + R"("code":)" + json_quoted(dp.dp_code) + R"(, "mode":)" +
           to_string(dp.mode) + R"(, "type":)" + json_quoted(kind->name) + R"(, "value":)" + value +
           range_text(dp) + '}';
}

// The first two arguments are bound when the device is opened. The shared pointer keeps the client
// object alive as long as the callback exists; after its close, send_line drops the text.
void __server_dp_report(const std::shared_ptr<DemoClient>& client, int64_t number,
                        const RORI_HOME_CTRL_DP_S& dp) {
    PR_DEBUG("__server_dp_report, dev_des = %ld, connectid = %d", long(number), client->id());
    const std::string data = dp_object(dp, R"("devDes": )" + to_string(number) + ',');
    if (!data.empty()) client->send_line(line_of(PROTOCOL_REPORT, data));
}

void __server_dev_online_update(const TY_CTRL_ONLINE_EVENT_S&) {
    PR_DEBUG("__server_dev_online_update");
}

void __server_dp_name_update(const TY_CTRL_DP_NAME_EVENT_S&) {
    PR_DEBUG("__server_dp_name_update");
}

// --- reading

struct REQUEST_S {
    // A request only borrows the session and the parsed JSON, so it must not outlive the call that
    // made it.
    DEMO_SESSION_S& session;
    const cJSON* json;
    std::string data = {};  // of the answer; empty: there is none

    const cJSON* member(const char* name) const { return cJSON_GetObjectItem(json, name); }
    const char* text(const char* name) const { return cJSON_GetStringValue(member(name)); }
    bool has_number() const { return cJSON_IsNumber(member("devDes")); }
    int number() const { return json_int(json, "devDes"); }
    // Leaves the object open: the caller adds further members and the closing brace. The number is
    // repeated from the request itself.
    std::string number_member() const { return R"({"devDes":)" + json_text(member("devDes")); }

    // None for a number that this connection wasn't given, which home control refuses.
    RORI_HOME_CTRL_DEV_DES_S handle() const {
        const auto found = session.handles.find(number());
        // Comparing with the full number refuses 3.5, which as an integer would pass for device 3.
        const bool is_known =
            found != session.handles.end() && json_number(json, "devDes") == double(found->first);
        return is_known ? found->second : RORI_HOME_CTRL_DEV_DES_S{};
    }
    // Puts the code into the answer and also returns it. Handlers that return a code without this
    // leave `data` empty, so the client isn't told of the failure.
    int answer_code(int ret) {
        data = number_member() + R"(, "retCode":)" + to_string(ret) + '}';
        return ret;
    }
};

std::optional<RORI_HOME_CTRL_VALUE> value_of(TY_CTRL_PROP_TP type, const cJSON* value) {
    if (type == PROP_VALUE) {
        // cJSON cuts fractions and clamps large numbers in `valueint`, so 2.5 (2) and 3000000000
        // (2147483647) both differ from the double and are refused.
        if (!cJSON_IsNumber(value) || value->valuedouble != value->valueint) return std::nullopt;
        return int32_t{value->valueint};
    }
    if (!cJSON_IsString(value)) return std::nullopt;
    const std::string text = value->valuestring;
    if (type == PROP_BOOL) {
        if (text != "true" && text != "false") return std::nullopt;
        return text == "true";
    }
    // Strings and enums go on as they are; whether an enum's text is in its range is not checked
    // here.
    if (type != RORI_HOME_CTRL_PROP_COLOUR) return text;
    RORI_HOME_CTRL_COLOUR_S c;
    char more = 0;
    // Nine digits at most keep each number within an int. The final %c catches anything left over:
    // "h:1-s:2-v:3" fills 3 fields and passes, "h:1-s:2-v:3x" fills 4 and is refused.
    if (std::sscanf(text.c_str(), "h:%9d-s:%9d-v:%9d%c", &c.h, &c.s, &c.v, &more) != 3)
        return std::nullopt;
    return c;
}

// --- the protocols

int __server_get_dev_list(REQUEST_S& request) {
    std::vector<RORI_DEV_BRIEF_INFO_S> list;
    if (rori_get_dev_brief_info_list(list) != OPRT_OK) return OPRT_NOT_FOUND;
    request.data = array_of(list, [](const RORI_DEV_BRIEF_INFO_S& dev) {
        return R"({"id":)" + json_quoted(dev.dev_id) + R"(, "name":)" + json_quoted(dev.name) +
               R"(, "category":)" + json_quoted(dev.category) + R"(, "icon_path":)" +
               json_quoted(dev.icon_path) + R"(, "online_stat":)" + to_string(dev.online) + '}';
    });
    return OPRT_OK;
}

int __server_open_dev(REQUEST_S& request) {
    const char* dev_id = request.text("devID");
    if (!dev_id) return OPRT_NOT_FOUND;
    DEMO_SESSION_S& session = request.session;
    // Chosen before the opening, because the report callback carries it and may run before the
    // handle is stored.
    const int64_t number = session.last_number + 1;
    const RORI_HOME_CTRL_DEV_DES_S handle = rori_home_ctrl_dev_open(
        dev_id, {.report_cb = std::bind_front(__server_dp_report, session.client, number),
                 .dev_online_cb = __server_dev_online_update,
                 .dp_name_update_cb = __server_dp_name_update});
    if (!handle) {
        PR_WARN("__server_open_dev failed dev_id = %s", uni_printable(dev_id).c_str());
        return OPRT_NOT_FOUND;
    }
    // The counter moves only on success, so a failed opening uses up no number: after 3, the next
    // device that opens gets 4. Closing doesn't turn it back, so a number isn't given to a second
    // device of the session.
    session.handles[session.last_number = number] = handle;
    request.data =
        R"({"devID":)" + json_quoted(dev_id) + R"(,"devDes": )" + to_string(number) + '}';
    return OPRT_OK;
}

int __server_close_dev(REQUEST_S& request) {
    if (!request.has_number()) return OPRT_NOT_FOUND;
    const RORI_HOME_CTRL_DEV_DES_S handle = request.handle();
    // An unknown number is answered with an error code, while a request without any number gets no
    // answer.
    if (!handle) return request.answer_code(OPRT_INVALID_PARM);
    // Forgotten before the close, so the number is invalid afterwards even if the close fails.
    request.session.handles.erase(request.number());
    return request.answer_code(rori_home_ctrl_dev_close(handle));
}

int __server_get_all_dp(REQUEST_S& request) {
    std::vector<RORI_HOME_CTRL_DP_S> dps;
    if (!request.has_number() || rori_home_ctrl_dev_get_all_dp(request.handle(), dps) != OPRT_OK)
        return OPRT_NOT_FOUND;
    // The lambda is needed because dp_object's default argument is lost when the function itself
    // is passed. DPs of unknown kinds give empty texts and drop out of the list.
    request.data = array_of(dps, [](const RORI_HOME_CTRL_DP_S& dp) { return dp_object(dp); });
    return OPRT_OK;
}

int __server_get_dp_value(REQUEST_S& request) {
    const char* code = request.text("code");
    if (!request.has_number() || !code) return OPRT_NOT_FOUND;
    RORI_HOME_CTRL_DP_S dp;
    if (const int ret = rori_home_ctrl_dev_get_dp_value(request.handle(), code, dp)) {
        PR_WARN("rori_home_ctrl_dev_get_dp_value return %d", ret);
        return ret;
    }
    const std::string value = value_text(dp);
    // A DP of a kind that can't be written counts as not found, and nothing is sent.
    if (value.empty()) return OPRT_NOT_FOUND;
    request.data = request.number_member() + R"(, "code":)" + json_quoted(code) + R"(, "value":)" +
                   value + '}';
    return OPRT_OK;
}

int __server_set_single_dp(REQUEST_S& request) {
    const char* code = request.text("code");
    // A missing member ends the request without an answer. Members that are there but don't fit,
    // such as an unknown type, are answered with OPRT_INVALID_PARM below.
    if (!request.has_number() || !code || !request.member("type") || !request.member("value")) {
        PR_WARN("__server_set_single_dp parse request failed");
        return OPRT_BAD_JSON;
    }
    const KIND_S* kind = std::ranges::find(KINDS, json_string(request.json, "type"), &KIND_S::name);
    // The kind decides how the value is read: for "value" it must be a JSON number, for all others
    // a string. A bool sent as a plain JSON true is therefore refused.
    const auto value =
        kind == std::end(KINDS) ? std::nullopt : value_of(kind->type, request.member("value"));
    if (!value) return request.answer_code(OPRT_INVALID_PARM);
    return request.answer_code(
        rori_home_ctrl_dev_set_dp_value(request.handle(), code, kind->type, *value));
}

int __server_get_scene_list(REQUEST_S& request) {
    RORI_SCENE_LIST list;
    const int ret = rori_iot_scene_get_list(list);
    // Filled in even if the call failed, so the client gets a list in any case, "[]" when there
    // are no scenes; the code goes only to the caller. The name is sent in Base64, which needs no
    // escaping and so stands directly between quotes: "Hi" becomes "SGk=".
    request.data = array_of(list, [](const RORI_SCENE_INFO_S& scene) {
        return R"({"id":)" + json_quoted(scene.id) + R"(, "name":")" +
               uni_base64_encode(bytes_of(scene.name)) + R"(", "icon_path":)" +
               json_quoted(scene.icon_path) + '}';
    });
    return ret;
}

// Its "retCode" is the scene's status, so 0 says that it did not run.
int __server_trigger_single_scene(REQUEST_S& request) {
    const char* id = request.text("id");
    if (!id) {
        PR_WARN("__server_trigger_single_scene parse request failed");
        return OPRT_BAD_JSON;
    }
    // Starts as "cannot run", so a call that fails without setting the status is still answered as
    // a failure.
    RORI_SCENE_STATUS_E status = RORI_SCENE_CANNOT_RUN;
    (void)rori_scene_triggle(id, status);  // the status tells of a failure too
    request.data = R"({"id":)" + json_quoted(id) + R"(, "retCode":)" + to_string(status) + '}';
    return OPRT_OK;
}

int __server_get_room_list(REQUEST_S& request) {
    std::vector<RORI_ROOM_INFO_S> list;
    const int ret = rori_get_room_list(list);
    // As with the scenes, a list is sent whatever the call returned. Each room's device ids form
    // an array inside its object, made by the same array_of.
    request.data = array_of(list, [](const RORI_ROOM_INFO_S& room) {
        return R"({"id":)" + to_string(room.room_id) + R"(, "name":)" +
               json_quoted(room.room_name) + R"(, "dev_list":)" +
               array_of(room.dev_ids, json_quoted) + '}';
    });
    return ret;
}

int __server_get_dp_name_list(REQUEST_S& request) {
    if (!request.has_number()) return OPRT_NOT_FOUND;
    std::vector<RORI_HOME_CTRL_DP_NAME_S> list;
    const int ret = rori_home_ctrl_get_dp_name_list(request.handle(), list);
    // A device without names is no failure: the client gets "[]". With any other error it gets
    // nothing.
    if (ret != OPRT_OK && ret != OPRT_HOME_CTRL_EMPTY_LIST) return ret;
    const auto text_of = [](const RORI_HOME_CTRL_DP_NAME_S& dp) {
        return R"({"code":)" + json_quoted(dp.dp_code) + R"(, "name":)" + json_quoted(dp.dp_name) +
               '}';
    };
    request.data = array_of(list, text_of, ", ");
    return OPRT_OK;
}

// Numbers without an entry, such as 7, are not supported. 101 isn't here either, because it is
// only sent and never asked for.
constexpr struct PROTOCOL_S {
    int number;
    int (*run)(REQUEST_S& request);
} PROTOCOLS[] = {
    {PROTOCOL_DEV_LIST, __server_get_dev_list},
    {2, __server_open_dev},
    {3, __server_close_dev},
    {4, __server_get_all_dp},
    {5, __server_get_dp_value},
    {6, __server_set_single_dp},
    {8, __server_get_scene_list},
    {9, __server_trigger_single_scene},
    {10, __server_get_room_list},
    {11, __server_get_dp_name_list},
};

}  // namespace

int home_ctrl_demo_request_handle(DEMO_SESSION_S& session, const std::string& line) {
    const JSON_PTR json(cJSON_Parse(line.c_str()));
    if (!json) {
        PR_WARN("parse client data failed");
        return OPRT_BAD_JSON;
    }
    // Points into the parsed tree, which `json` frees on return, after the answer has been sent.
    REQUEST_S request = {session, json.get()};
    if (!cJSON_IsNumber(request.member("protocol"))) {
        PR_WARN("parse protocol failed");
        return OPRT_BAD_JSON;
    }
    const int number = json_int(json.get(), "protocol");
    const PROTOCOL_S* protocol = std::ranges::find(PROTOCOLS, number, &PROTOCOL_S::number);
    if (protocol == std::end(PROTOCOLS)) return OPRT_NOT_SUPPORTED;
    const int ret = protocol->run(request);
    // The answer repeats the request's protocol number, by which the client can match it. It is
    // sent even when `ret` is an error, as long as the handler has written something.
    if (!request.data.empty()) session.client->send_line(line_of(number, request.data));
    return ret;
}
