/*
 * Gives the prompt a set of commands, each one visit to a gateway that runs without a cloud. A
 * handler builds a fresh object for its command, so what one visit learns reaches the next through
 * the gateway itself or the stored broadcast. Except for the first binding and raw frames, a visit
 * starts with enter(), which connects and fills in the devices that later lookups need. Refusals
 * and missing answers leave through command_fail() or command_mistake(), and the code behind such
 * a call counts on it not returning.
 */
#include "tools/phone/installer_commands.h"

#include <algorithm>
#include <ctime>
#include <fstream>
#include <thread>

#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_commands.h"
#include "tools/cloud/cloud_lines.h"
#include "tools/phone/stand_in_installer.h"

namespace {

constexpr int FIND_MS = 16000;  // three broadcasts
constexpr int KNOWN_ADDRESS_MS = 2000;
constexpr int PERMIT_S = 60;
constexpr int INSTALL_MS = 120'000;
constexpr std::chrono::milliseconds ASK_AGAIN{100};

// Passes on the text of an answer or ends the command. A negative word means that nothing came,
// and a positive one is an error of the gateway. PHONE_NO_VALUES is compared before the positive
// case, or its clearer message would be lost.
std::string need(const PHONE_ANSWER_S& answer) {
    if (answer.word < 0) command_fail("no answer");
    if (answer.text == PHONE_NO_VALUES) command_fail("the gateway has heard no value of it yet");
    if (answer.word > 0) command_fail("the gateway says: " + uni_printable(answer.text));
    return answer.text;
}

std::string cid_text(const std::string& cid) {
    return R"({"cid":)" + json_quoted(cid) + '}';
}

// Good for one command: enter() appends a gateway to site_ at each call, so a second run on the
// same object would leave two entries for it.
class SiteVisit final {
public:
    SiteVisit(const INSTALLER_PLACE_S& place, std::ostream& out)
        : place_(place), tool_(place.netns), out_(out) {}

    // Listens first, so that connect() tries an address just heard instead of the stored one. It
    // can't use enter(), which turns an unbound gateway away.
    void begin(const WORDS&) {
        hear();
        connect();
        // Comes before the bind, so that a gateway whose engine doesn't start is left unbound.
        wait_for_translation();
        need(tool_.request(ENGR_FRM_TIME, R"({"stdTimeZone":"+00:00","timeStamp":)" +
                                              std::to_string(std::time(nullptr)) + '}'));
        const JSON_PTR reply = ask(FRM_USER_BIND_REQ_ENGR, products());
        send_translations();
        tell("bound", "gw, on channel " + std::to_string(json_int(reply.get(), "channel")));
    }

    void pair(const WORDS& args) {
        enter();
        const auto permit = [&] {
            (void)tool_.request(ENGR_FRM_PERMIT,  // the radio shows whether it is open
                                R"({"type":0,"time":)" + std::to_string(PERMIT_S) + '}');
        };
        // Takes in the reports that have already arrived, without waiting, then looks the id up.
        // enter() has listed the older devices, so one of those counts as bound at once.
        const auto is_bound = [&](const std::string& id) {
            while (take_bound(0)) continue;
            return site_.devices.contains(id);
        };
        // Both callbacks refer to this visit, so they may not be kept beyond the call.
        if (place_.pair) return place_.pair(args, {permit, is_bound}, out_);
        permit();
        if (!take_bound(PERMIT_S * 1000)) command_fail("no " + args[0] + " has joined");
        list_site();
    }

    void list(const WORDS&) {
        enter();
        list_site();
    }

    void set(const WORDS& args) {
        enter();
        const TYPED_DP_S dp = command_dp(site_, place_.cloud_dir, args[0], args[1], args[2]);
        const std::string cid = cid_of(args[0]);
        const std::string name = name_of(cid) + ' ' + std::to_string(dp.id) + " = ";
        tell("command", name + dp.value);
        need(tool_.set(cid, dp.id, dp.value));
        // The accepted command alone proves no change, so success needs a report as well. The
        // value printed last is the reported one, not the one sent.
        const JSON_PTR value = tool_.wait_report(cid, dp.id);
        if (!value) command_fail("no report");
        tell("report", name + json_text(value));
    }

    void get(const WORDS& args) {
        enter();
        const std::string cid = cid_of(args[0]);
        const JSON_PTR values = ask(ENGR_FRM_QUERY, cid_text(cid));
        tell("values",
             name_of(cid) + ' ' + cloud_dps_text(cJSON_GetObjectItem(values.get(), "dps")));
    }

    void remove(const WORDS& args) {
        enter();
        const std::string cid = cid_of(args[0]);
        if (cid.empty()) command_mistake(args[0] + " is the gateway");
        need(tool_.request(ENGR_FRM_DEV_DELETE, cid_text(cid)));
        tell("removed", cid);
    }

    // Reads the site's whole list, changes it and sends it back whole. An old rule with the same
    // ID is left out, so the command also replaces a rule.
    void add_rule(const WORDS& args) {
        enter();
        JSON_PTR rule = json_parse_whole(command_rule(site_, place_.cloud_dir, args));
        const JSON_PTR old = site_config();
        // The gateway takes only a list with another time.
        const double modified =
            std::max(json_number(old.get(), "gmtModified") + 1, double(std::time(nullptr)) * 1000);
        cJSON_AddNumberToObject(rule.get(), "gmtModified", modified);
        WORDS rules;
        const cJSON* other = nullptr;
        cJSON_ArrayForEach(other, cJSON_GetObjectItem(old.get(), "rules"))
            if (json_string(other, "id") != args[0]) rules.push_back(json_text(other));
        rules.push_back(json_text(rule));
        // The cast matters: std::to_string() of the double would write 1700000005001.000000.
        const std::string config = R"({"totalCount":)" + std::to_string(rules.size()) +
                                   R"(,"gmtModified":)" + std::to_string(int64_t(modified)) +
                                   R"(,"rules":[)" + uni_join(rules, ',') + "]}";
        // The same text goes out twice. The second request puts back what site_config() fetches
        // for the next rule and for finish(); it isn't sent if the first one is refused.
        need(tool_.request(ENGR_FRM_RULES, config));
        need(tool_.request(ENGR_FRM_APP_CONFIG_PUT, config));
        tell("rules", std::to_string(rules.size()) + " on the site");
    }

    void upgrade(const WORDS& args) {
        const std::string image = cloud_read_file(args[1]);
        if (image.empty()) command_mistake(args[1] + " is no file, or empty");
        enter();
        // The full id even for the gateway, unlike cid_of(): it selects the kind of firmware and
        // is matched with the reports below.
        const std::string id = command_device(site_, args[0]);
        need(tool_.upgrade(id, image, args[2],
                           id == tool_.gateway_id() ? INSTALLER_FW_GATEWAY : INSTALLER_FW_DEVICE));
        // Reports of other devices are skipped but use up the same time; a wait that brings none
        // ends the command in need().
        for (const Deadline deadline(INSTALL_MS);;) {
            const JSON_PTR report =
                json_parse_whole(need(tool_.wait_frame(ENGR_FRM_UG_VERSION, deadline.left_ms())));
            if (json_string(report.get(), "cid") == id)
                return tell("version", id + ' ' + json_string(report.get(), "softVer"));
        }
    }

    void finish(const WORDS&) {
        enter();
        // The object from site_config() lives until the end of this statement, so its rules must
        // become text here; a pointer kept to them would dangle. Without a config the text is
        // empty and an empty list is sent.
        const std::string rules = json_text(cJSON_GetObjectItem(site_config().get(), "rules"));
        need(tool_.request(ENGR_FRM_CLOUD_CONFIG,
                           R"({"rules":)" + (rules.empty() ? "[]" : rules) + '}'));
        if (!place_.wait_for_normal_mode()) command_fail("the gateway does not come back");
        tell("finished", "the gateway waits for its home");
    }

    // Groups, scenes and panels answer with a report.
    void send(const WORDS& args) {
        // Two digits behind 0x are read as one byte: 0xFD is type 253. Other forms go to
        // command_number() as a whole, with the full 32-bit range.
        const bool is_hex = args[0].size() == 4 && args[0].starts_with("0x");
        const auto digits = uni_ascs_to_hex(is_hex ? args[0].substr(2) : "");
        const auto type =
            uint32_t(digits.empty() ? command_number(args[0], "TYPE", 0, UINT32_MAX) : digits[0]);
        if (!json_parse_whole(args[1])) command_mistake("JSON is no JSON");
        connect();
        tell("request", args[0] + ' ' + args[1]);
        PHONE_ANSWER_S answer = tool_.request(type, args[1], 0);
        // The answer can come as a reply or as a frame of the same type, so each round waits 100
        // ms for the first and then looks for the second without waiting. All rounds share
        // PHONE_WAIT_MS.
        for (const Deadline deadline(PHONE_WAIT_MS); answer.word < 0 && deadline.left_ms() > 0;) {
            answer = tool_.wait_reply(type, int(ASK_AGAIN.count()));
            if (answer.word < 0) answer = tool_.wait_frame(type, 0);
        }
        const std::string text = need(answer);
        tell("answer", args[0] + ' ' + (text.empty() ? "done" : uni_printable(text)));
    }

private:
    void tell(const char* word, const std::string& text) {
        out_ << cloud_line(word, text) << std::endl;
    }

    JSON_PTR ask(uint32_t type, const std::string& text = "") {
        return json_parse_whole(need(tool_.request(type, text)));
    }

    std::string site_file() const { return place_.cloud_dir + "/address-site"; }

    void hear() {
        heard_ = tool_.find(FIND_MS);
        if (!heard_) command_fail("no gateway in the installer's mode is heard on the LAN");
        std::ofstream(site_file()) << json_text(heard_);
    }

    // Where it was the last time first: a broadcast can be 5 s away.
    void connect() {
        if (!heard_) heard_ = json_parse_whole(cloud_read_file(site_file()));
        if (heard_ && tool_.connect(json_string(heard_.get(), "ip"), KNOWN_ADDRESS_MS) == 0) return;
        hear();
        if (tool_.connect(json_string(heard_.get(), "ip")) != 0)
            command_fail("the gateway takes no connection");
    }

    // Learns the site, in the form that the cloud's commands understand.
    void enter() {
        connect();
        if (!tool_.is_bound()) command_fail("the site is new; try: installer begin");
        CLOUD_GATEWAY_S& gw = site_.gateways.emplace_back();
        gw.dev_id = tool_.gateway_id();
        // The gateway is listed as a device of its own, and named, so that commands can call it
        // gw. connect() has set heard_ by now, from the file or from a broadcast.
        site_.devices[gw.dev_id] = {gw.dev_id, "gw", json_string(heard_.get(), "productKey"), ""};
        add_devices(ask(ENGR_FRM_DEV_LIST));
    }

    // Serves the full list and the reports of newly bound devices. Entries are keyed by cid, so a
    // repeated device overwrites its own; a null list adds nothing.
    void add_devices(const JSON_PTR& list) {
        const cJSON* entry = nullptr;
        cJSON_ArrayForEach(entry, cJSON_GetObjectItem(list.get(), "products"))
            site_.devices[json_string(entry, "cid")] = {tool_.gateway_id(), "",
                                                        json_string(entry, "pid"), ""};
    }

    bool take_bound(int timeout_ms) {
        const PHONE_ANSWER_S report = tool_.wait_frame(ENGR_FRM_DEV_BOUND, timeout_ms);
        add_devices(json_parse_whole(report.text));
        return report.word == 0;
    }

    void list_site() {
        const JSON_PTR lists = json_parse_whole(tool_.request(ENGR_FRM_ONLINE_QUERY).text);
        const WORDS offline = json_strings(cJSON_GetObjectItem(lists.get(), "offline"));
        for (const auto& [id, device] : site_.devices)
            out_ << id << "  " << device.pid << (device.name.empty() ? "" : "  ") << device.name
                 << (std::ranges::count(offline, id) > 0 ? "  offline\n" : "\n");
    }

    // Frames name the gateway by an empty cid, so its id becomes one here; name_of() turns that
    // back into gw for the output.
    std::string cid_of(const std::string& word) const {
        const std::string id = command_device(site_, word);
        return id == tool_.gateway_id() ? "" : id;
    }
    static std::string name_of(const std::string& cid) { return cid.empty() ? "gw" : cid; }

    // Null before the first rule.
    JSON_PTR site_config() {
        // A positive word is read as no list yet, while a missing answer still ends the command in
        // need().
        const PHONE_ANSWER_S answer = tool_.request(ENGR_FRM_APP_CONFIG_GET);
        return answer.word > 0 ? nullptr : json_parse_whole(need(answer));
    }

    std::string products() const {
        std::set<std::string> pids = cloud_product_ids(place_.cloud_dir);
        pids.insert(json_string(heard_.get(), "productKey"));
        WORDS entries;
        for (const std::string& pid : pids)
            entries.push_back(R"({"pid":)" + json_quoted(pid) + R"(,"schemaId":)" +
                              json_quoted(cloud_schema_id(pid)) + R"(,"schema":)" +
                              json_quoted(cloud_schema(place_.cloud_dir, pid)) + '}');
        return R"({"products":[)" + uni_join(entries, ',') + "]}";
    }

    // The engine is the last to start.
    void wait_for_translation() {
        for (const Deadline deadline(PHONE_WAIT_MS); tool_.ext("engr_get_lua_ability").word != 0;) {
            if (deadline.left_ms() == 0) command_fail("the gateway takes no translation files");
            std::this_thread::sleep_for(ASK_AGAIN);
        }
    }

    // Sends the files first and then one table over all of them: a file with two models adds two
    // entries with the same pid. ext() gets bare members here, without the braces that request()
    // is given.
    void send_translations() {
        WORDS table;
        for (const CLOUD_TRANS_S& file : cloud_trans_files(place_.cloud_dir)) {
            need(tool_.ext("engr_lua_dev_file_download",
                           R"("fileName":)" + json_quoted(file.name) + R"(,"fileSize":)" +
                               std::to_string(file.text.size()) + R"(,"luaFileData":)" +
                               json_quoted(file.text)));
            for (const std::string& key : file.models)
                table.push_back(R"({"pidKey":)" + json_quoted(key) + R"(,"pid":)" +
                                json_quoted(file.pid) + '}');
        }
        need(tool_.ext("engr_trd_pid_table", R"("pidTable":[)" + uni_join(table, ',') + ']'));
    }

    const INSTALLER_PLACE_S& place_;
    StandInInstaller tool_;
    std::ostream& out_;
    JSON_PTR heard_;  // the gateway's broadcast
    CLOUD_HOME_S site_;
};

}  // namespace

TOPIC_S installer_commands(const INSTALLER_PLACE_S& place) {
    const auto row = [&](const std::string& name, const char* arguments, const char* help,
                         const char* example, void (SiteVisit::*run)(const WORDS&)) {
        // Captures place by value, since the command may run after a temporary given by the caller
        // is gone, as with the one in main().
        return COMMAND_S{"installer " + name, arguments, help, "installer " + name + example,
                         [place, run](const WORDS& args, std::ostream& out) {
                             (SiteVisit(place, out).*run)(args);
                         }};
    };
    return {
        "installer: a tool for a site without a cloud",
        {
            row("begin", "", "bind the gateway, and give it time and products", "",
                &SiteVisit::begin),
            row("pair", "KIND", "let a new device join the site", " light", &SiteVisit::pair),
            row("list", "", "the devices of the site", "", &SiteVisit::list),
            row("set", "DEVICE DP VALUE", "switch something and wait for its report", " gw 1 true",
                &SiteVisit::set),
            row("get", "DEVICE", "the values that the gateway knows", " gw", &SiteVisit::get),
            row("remove", "DEVICE", "send a device away", " a001", &SiteVisit::remove),
            row("rule add", "ID [when DEVICE DP OP VALUE]... then ACTION...",
                "give the site one more rule", " hall when a001 1 == true then a002 1 true",
                &SiteVisit::add_rule),
            row("upgrade", "DEVICE FILE VERSION", "send new firmware, and wait until it runs",
                " a001 lamp.ota 1.3.7", &SiteVisit::upgrade),
            row("finish", "", "hand the site over; then: bind", "", &SiteVisit::finish),
            row("send", "TYPE JSON", "send any frame, unchecked", " 0xFD {}", &SiteVisit::send),
        },
    };
}
