/*
 * Turns a phone's actions on the LAN into prompt commands. Each run builds a Visit, which takes a
 * copy of the home, performs one method and is then destroyed along with its phone. Commands that
 * need a connection pick their gateway with reach or last_gateway and pass it to connect, which
 * also sets the gateway id that later output uses. Arguments and answers are checked through
 * helpers that end the command on failure; the code behind those calls relies on their not
 * returning.
 */
#include "tools/phone/phone_commands.h"

#include <algorithm>
#include <chrono>
#include <fstream>
#include <thread>

#include "runtime/plat_clock.h"
#include "runtime/uni_text.h"
#include "tools/cloud/cloud_commands.h"
#include "tools/cloud/cloud_lines.h"
#include "tools/phone/stand_in_phone.h"

namespace {

constexpr int FIND_MS = 16000;  // three broadcasts
// Kept short because a stale address costs this time before the search by broadcast even begins.
constexpr int KNOWN_ADDRESS_MS = 2000;
constexpr int LISTEN_STEP_MS = 100;
constexpr int CLOUD_HEARS_MS = 2000;
constexpr int CLOUD_LOOK_MS = 10;
constexpr int DAY_S = 86400;
// For these types send puts the JSON into the phone's envelope; other types carry it as typed.
constexpr uint32_t COMMAND_TYPES[] = {7, 13};

// Holds the state of one command. The place is kept by reference and must outlive the visit; the
// home is a snapshot that does not follow later changes of the cloud.
class Visit final {
public:
    Visit(const PHONE_PLACE_S& place, std::ostream& out)
        : place_(place), home_(place.home()), phone_(place.netns), out_(out) {}

    // A gateway that stays silent ends the command inside hear, while a silent panel is only told
    // as such. The two searches run one after the other, so the command can take 2 * 16 = 32 s.
    void find(const WORDS&) {
        const CLOUD_GATEWAY_S* gw = cloud_find_named(home_, "gw");
        tell_found(hear(gw ? gw->uuid : ""));
        const CLOUD_GATEWAY_S* panel = cloud_find_named(home_, "panel");
        if (!panel) return;
        if (const JSON_PTR found = phone_.find(panel->uuid, FIND_MS))
            tell_found(found);
        else
            tell("silent", "panel");
    }

    // The arguments become a typed value before reach opens a connection. What is told as the
    // report, and then looked for in the cloud, is the value that came back and not the one that
    // was sent.
    void set(const WORDS& args) {
        const TYPED_DP_S dp = command_dp(home_, place_.cloud_dir, args[0], args[1], args[2]);
        const std::string cid = reach(args[0]);
        const std::string name = name_of(cid) + ' ' + std::to_string(dp.id) + " = ";
        tell("command", name + dp.value);
        need(phone_.set(cid, dp.id, dp.value));
        const JSON_PTR value = command_answer(dp, PHONE_WAIT_MS, [&](int left_ms) {
            return phone_.wait_report(cid, dp.id, left_ms);
        });
        tell("report", name + json_text(value));
        let_cloud_hear(command_device(home_, args[0]), dp.id, json_text(value));
    }

    void get(const WORDS& args) {
        const PHONE_ANSWER_S answer = phone_.query(reach(args[0]));
        // Tested before need, which would otherwise treat the answer like any other and not give
        // this explanation.
        if (answer.text == PHONE_NO_VALUES)
            command_fail("the gateway has heard no value of it yet");
        const JSON_PTR values = json_parse_whole(need(answer));
        tell_values("values", values.get());
    }

    void permit(const WORDS& args) {
        const int seconds = int(command_number(args[0], "SECONDS", 0, DAY_S));
        connect(last_gateway());
        need(phone_.permit(seconds));
        tell("answer", seconds > 0 ? "devices may join" : "no more devices join");
    }

    // An empty cid stands for the gateway itself, which can't be asked about here. The question
    // names one device, so the first list with an entry decides; if both are empty, the gateway
    // does not know it.
    void online(const WORDS& args) {
        const std::string cid = reach(args[0]);
        if (cid.empty()) command_mistake(args[0] + " is a gateway");
        const JSON_PTR lists = phone_.online({&cid, 1});
        if (!lists) command_fail("no answer");
        for (const char* state : {"online", "offline"})
            if (cJSON_GetArraySize(cJSON_GetObjectItem(lists.get(), state)) > 0)
                return tell(state, name_of(cid));
        command_fail("the gateway doesn't know " + args[0]);
    }

    // The time starts once the connection stands. The wait is cut into steps of 100 ms, so a quiet
    // gateway delays the end by about one step at most. A hang-up is looked for only when no
    // report came, so reports already waiting are shown first.
    void listen(const WORDS& args) {
        const int64_t time_ms = command_number(args[0], "SECONDS", 0, DAY_S) * 1000;
        connect(last_gateway());
        for (const int64_t until_ms = plat_now_ms() + time_ms; plat_now_ms() < until_ms;) {
            if (const JSON_PTR report = phone_.wait_any_report(LISTEN_STEP_MS))
                tell_values("report", report.get());
            else if (phone_.wait_closed(0))
                command_fail("the gateway has hung up");
        }
    }

    // The JSON is parsed only to check it before connecting; the text goes out as it was typed.
    // For example, type 18 is sent bare and type 7 in the envelope. An empty answer is shown as
    // "done".
    void send(const WORDS& args) {
        const auto type = uint32_t(command_number(args[0], "TYPE", 0, UINT32_MAX));
        if (!json_parse_whole(args[1])) command_mistake("JSON is no JSON");
        connect(last_gateway());
        tell("request", args[0] + ' ' + args[1]);
        const bool is_command = std::ranges::count(COMMAND_TYPES, type) > 0;
        const std::string text =
            need(phone_.request(type, is_command ? phone_.envelope(args[1]) : args[1]));
        tell("answer", args[0] + ' ' + (text.empty() ? "done" : uni_printable(text)));
    }

private:
    // Flushes each line, so that the command line of set is visible while it still waits for the
    // report.
    void tell(const char* word, const std::string& text) {
        out_ << cloud_line(word, text) << std::endl;
    }

    void tell_found(const JSON_PTR& found) {
        const std::string name = cloud_short_name(home_, json_string(found.get(), "gwId"));
        tell("found", name + " at " + json_string(found.get(), "ip") + ' ' + json_text(found));
    }

    void tell_values(const char* word, const cJSON* message) {
        tell(word, name_of(json_string(message, "cid")) + ' ' +
                       cloud_dps_text(cJSON_GetObjectItem(message, "dps")));
    }

    // Looks up to 2000 / 10 = 200 times and fetches the home anew each time, since home_ is a
    // snapshot. The time spent fetching is not counted. Running out is no error: the command
    // simply goes on.
    void let_cloud_hear(const std::string& id, int dp, const std::string& value) const {
        if (!place_.cloud_is_on || !place_.cloud_is_on()) return;
        for (int waited_ms = 0; waited_ms < CLOUD_HEARS_MS; waited_ms += CLOUD_LOOK_MS) {
            if (place_.home().devices[id].dps[dp] == value) return;
            std::this_thread::sleep_for(std::chrono::milliseconds(CLOUD_LOOK_MS));
        }
    }

    // For an empty cid this needs an earlier connect, which sets gateway_id_.
    std::string name_of(const std::string& cid) const {
        return cloud_short_name(home_, cid.empty() ? gateway_id_ : cid);
    }

    // Below 0 no answer came, 0 is success, and above 0 the text is the gateway's own complaint.
    static std::string need(const PHONE_ANSWER_S& answer) {
        if (answer.word < 0) command_fail("no answer");
        if (answer.word > 0) command_fail("the gateway says: " + uni_printable(answer.text));
        return answer.text;
    }

    // The reference points into home_ and is valid as long as the visit.
    const CLOUD_GATEWAY_S& last_gateway() const {
        const CLOUD_GATEWAY_S* gw = cloud_find_named(home_, "gw");
        if (!gw) command_fail("the cloud knows no gateway");
        return *gw;
    }

    std::string address_file(const std::string& uuid) const {
        return place_.cloud_dir + "/address-" + uuid;
    }

    // Notes the address in a file per uuid, where the next visit's connect finds it. Without a
    // uuid there is no file to name, so nothing is noted.
    JSON_PTR hear(const std::string& uuid) {
        JSON_PTR found = phone_.find(uuid, FIND_MS);
        if (!found) command_fail("the gateway for it is not heard on the LAN");
        if (!uuid.empty()) std::ofstream(address_file(uuid)) << json_string(found.get(), "ip");
        return found;
    }

    // Where it was the last time first: a broadcast can be 5 s away.
    void connect(const CLOUD_GATEWAY_S& gw) {
        // A bound gateway is greeted with its local key, an unbound one with its uuid and auth
        // key.
        const auto at = [&](const std::string& ip, int timeout_ms) {
            return gw.bound ? phone_.connect(ip, gw.local_key, timeout_ms)
                            : phone_.connect_unbound(ip, gw.uuid, gw.auth_key, timeout_ms);
        };
        gateway_id_ = gw.dev_id;
        // If the noted address fails, hear finds the present one and overwrites the note, so the
        // next visit connects directly again. The time-outs passed on the long way add up to 2 +
        // 16 + 10 = 28 s.
        const std::string known = cloud_read_file(address_file(gw.uuid));
        if (!known.empty() && at(known, KNOWN_ADDRESS_MS) == 0) return;
        const std::string ip = json_string(hear(gw.uuid).get(), "ip");
        if (at(ip, PHONE_WAIT_MS) != 0)
            command_fail("the gateway at " + ip + " takes no connection");
    }

    // Connects with the gateway of that device, and gives the device's "cid".
    std::string reach(const std::string& device) {
        const std::string id = command_device(home_, device);
        const CLOUD_GATEWAY_S* gw = cloud_find_gateway(home_, home_.devices.at(id).gw);
        if (!gw) command_fail(device + " has no gateway");
        connect(*gw);
        return id == gw->dev_id ? "" : id;
    }

    const PHONE_PLACE_S& place_;
    CLOUD_HOME_S home_;
    StandInPhone phone_;
    std::ostream& out_;
    std::string gateway_id_;
};

// The methods index args without looking at its size, so the words in arguments must match the
// indices that the method uses.
constexpr struct {
    const char* name;
    const char* arguments;
    const char* help;
    const char* example;
    void (Visit::*run)(const WORDS& args);
} COMMANDS[] = {
    {"find", "", "wait for the broadcasts of gateway and panel", "find", &Visit::find},
    {"set", "DEVICE DP VALUE", "switch something and wait for its report", "set gw 1 true",
     &Visit::set},
    {"get", "DEVICE", "the values that the gateway knows", "get gw", &Visit::get},
    {"online", "DEVICE", "whether the gateway reaches a device", "online a001", &Visit::online},
    {"permit", "SECONDS", "let devices join the home; 0 ends it", "permit 60", &Visit::permit},
    {"listen", "SECONDS", "show the reports that come", "listen 5", &Visit::listen},
    {"send", "TYPE JSON", "send any frame, unchecked", R"(send 18 {"dpId":[1]})", &Visit::send},
};

}  // namespace

// Each command captures its own copy of the place, so the caller's may go away, and the reference
// inside Visit stays valid during the run.
TOPIC_S phone_commands(const PHONE_PLACE_S& place) {
    TOPIC_S topic = {"phone: on the LAN, without the cloud", {}};
    for (const auto& row : COMMANDS)
        topic.commands.push_back({place.prefix + row.name, row.arguments, row.help,
                                  place.prefix + row.example,
                                  [place, run = row.run](const WORDS& args, std::ostream& out) {
                                      (Visit(place, out).*run)(args);
                                  }});
    return topic;
}
