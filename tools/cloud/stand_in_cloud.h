// The stand-in cloud: one home's cloud on this machine, to run gateways
// against at home and in tests.
//
// It speaks what a gateway speaks: signed and sealed HTTPS requests, one MQTT
// session over TLS, and plain HTTPS transfers of files. The broker is a real
// one, a child process that ends with this one. All that the cloud knows lies
// in its directory, so a cloud started again there goes on where it stopped,
// with the same ports, certificate and devices.
//
// Call from any thread. A device is named by its name, by the start of its id,
// or by "gw" and "panel" for the gateway and the wall panel that were added last.
// A call that waits returns what it saw, or none when the time is over. What was
// waited for once is not returned again, so two waits find two different requests.
//
//     StandInCloud cloud;
//     ASSERT_EQ(cloud.start(dir), 0);
//     cloud.add("uuid-of-the-gateway", auth_key, product_id);
//     ... start the gateway with cloud.config() ...
//     ASSERT_EQ(cloud.bind(), 0);
//     cloud.set("gw", 1, "true");
//     EXPECT_TRUE(cJSON_IsTrue(cloud.wait_report("gw", 1).get()));
//
// A test that links it belongs to `if(TARGET stand_in_cloud)`, since the
// library is not built for the devices.
//
// In its directory lie, for who wants to change its answers:
//   products/PRODUCT.json   schema of a product
//   products/PRODUCT.screen.json   what it is to a wall panel, see answers/screen_products.cpp
//   trans/PRODUCT.json      its translation file
//   answers/API.json        result of an API that it does not know itself
//   ca/HOST-PORT.pem        certificate that it hands out for another host
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "runtime/json_ptr.h"
#include "tools/cloud/cloud_home.h"

struct CLOUD_OPTIONS_S {
    std::string listen = "127.0.0.1";  // address of both servers, also in the certificate
    uint16_t api_port = 0;             // wanted at the first start; 0 or taken: any free one
    uint16_t mqtt_port = 0;
    int clock_s = 0;  // what it tells gateways as the time is ahead by this much
    std::function<void(std::string_view line)> tell;  // each request, command and report, one line
    // Answers "/admin", for the user of this machine who started the cloud.
    std::function<std::string(const std::string& body)> admin;
};

// What a certificate of the cloud claims.
struct CLOUD_CERT_S {
    std::string host = "localhost";
    std::string address = "127.0.0.1";
    int64_t valid_s = 3650LL * 86400;  // from now on; negative: expired since then
};

// How the cloud misbehaves while it serves a file.
struct CLOUD_FILE_S {
    int cuts = 0;        // so many transfers end halfway
    bool ranges = true;  // false: always sends the whole file
};

// How an API answer gets spoilt on its way.
enum class CLOUD_SPOIL_E {
    CUT,      // the last 10 bytes are missing
    FOREIGN,  // sealed for another request
};

struct CLOUD_RULE_OPTIONS_S {
    bool tell = true;      // false: as if the gateway were offline
    int linkage_type = 1;  // see CLOUD_RULE_S
    std::string gateway = "gw";
};

struct CLOUD_UPGRADE_S {
    int type = 0;         // a gateway's own; or CLOUD_ZIGBEE_DEVICE, CLOUD_MCU
    bool spoilt = false;  // one byte is changed on the server
};

using CLOUD_TELL_CB = std::function<void(const std::string& line)>;

constexpr int CLOUD_WAIT_MS = 10000;

// Protocols of the gateway's messages.
constexpr int CLOUD_PERMIT_ANSWER = 201;
constexpr int CLOUD_GROUP_ANSWER = 203;
constexpr int CLOUD_SCENE_ANSWER = 205;
constexpr int CLOUD_SECURITY_REPORT = 702;

// What is wrong with the JSON for `script`, in one line; empty: nothing.
std::string cloud_script_mistake(std::string_view json);

struct CLOUD_STATE_S;

class StandInCloud final {
public:
    StandInCloud();
    ~StandInCloud();  // stops
    StandInCloud(const StandInCloud&) = delete;
    StandInCloud& operator=(const StandInCloud&) = delete;

    // Makes `dir` at the first start. Returns when both servers answer.
    int start(const std::string& dir, const CLOUD_OPTIONS_S& options = {});
    void stop();
    bool is_on() const;
    int save();  // at once; else reported values reach the directory within a second

    // The object "rori"."cloud" of a gateway's configuration: {"url","ca","env"}.
    std::string config() const;
    std::string url() const;       // "https://localhost:PORT"
    std::string mqtt_url() const;  // "localhost:PORT"
    std::string ca_path() const;
    std::string dir() const;
    int64_t now_s() const;  // the time of day that it tells, posix seconds

    // The home. A gateway with a name for `home` is a neighbour's.
    int add(std::string_view uuid, std::string_view auth_key, std::string_view pid,
            std::string_view home = "", bool panel = false);
    // Adds the gateway of a configuration file, and writes into that what it
    // lacks and the way to this cloud. Gives its uuid; empty: the file is unfit.
    std::string enrol(const std::string& path, std::string_view home = "");
    std::string enrol_panel(const std::string& path);  // the same for a wall panel
    // A Wi-Fi device with an id and a local key of its own; without a cad version it is an
    // older one. These give its id, and the key that replaces its own. Empty: failed.
    std::string add_wifi_device(std::string_view pid, std::string_view cad_version,
                                std::string_view home = "");
    std::string new_key(std::string_view device);
    // Hands the unbound gateway or panel a token, as soon as it listens for one, and
    // waits until it has activated itself. Here and in the next two a uuid names it too.
    int bind(std::string_view device = "gw", int timeout_ms = CLOUD_WAIT_MS);
    // The activation text that `bind` would send, for a phone to bring. It replaces
    // the one before. Empty: no such gateway.
    std::string token(std::string_view device = "gw");
    // Whether it comes as a member of the home; it may have left without the
    // cloud's knowledge.
    bool wait_home(std::string_view device = "gw", int timeout_ms = CLOUD_WAIT_MS);
    // Waits until a gateway that has joined is ready for commands.
    bool wait_session(std::string_view device = "gw", int timeout_ms = CLOUD_WAIT_MS);
    // The same, or until it comes as one that has left its home.
    bool wait_call(std::string_view device = "gw", int timeout_ms = CLOUD_WAIT_MS);
    void forget_session(std::string_view device = "gw");  // so that a wait finds the next one
    // Removes a gateway or a sub-device without a word, as if the gateway had been offline.
    int remove(std::string_view device = "gw");
    int remove_sub_device(std::string_view device, std::string* line = nullptr);  // and tells it
    // Lets devices join for so long; 0 ends it. The gateway answers by protocol 201.
    int permit(int seconds, std::string* line = nullptr);
    // Takes a gateway out of its home's cluster, or lets it take part again.
    int role(std::string_view gateway, bool on, std::string* line = nullptr);
    // The gateway's next activation says "resetFactory". Call it after `remove`.
    int reset_factory();
    int grant(int capability);                                    // at its next activation
    int rename(std::string_view id, std::string_view name);       // -2: no such device
    std::string device_id(std::string_view device = "gw") const;  // whole id; empty: unknown
    // Of the device's gateway, as phones get it. A secret; empty: unknown.
    std::string local_key(std::string_view device = "gw") const;
    // Replaces the schema of a product, the text of a JSON array. Used by the next activation.
    int schema(std::string_view pid, std::string_view text);
    // Adds or replaces the translation file of the product that it names. Gateways find
    // it at their next check. -2: it names no product or no version.
    int trans(const std::string& text);

    // What wall panels show; they are told of each change. -2: no such device or room.
    std::string screen_id(std::string_view device) const;  // as they know it; empty: unknown
    // Members are devices, and numbers of groups. Without any the room is deleted.
    int room(const std::string& name, const std::vector<std::string>& members);
    int name_dp(std::string_view device, int dp, std::string_view name);
    int hide(std::string_view device_or_rule, bool hidden = true);
    // Their scenes are the rules without conditions. A scene switch is any device whose product
    // is "cjkg", with the code "scene_NUMBER". No rule frees the button.
    int button(std::string_view device, int number, const std::string& rule);
    // An alarm clock of the last panel, at "HH:MM" of this machine's zone. `loops` has a 1 for
    // each weekday from Sunday on; none: it rings once.
    int clock(const std::string& time, const std::string& loops = "0000000");
    int screen(std::string_view pid, std::string_view text);  // replaces "PID.screen.json"
    // The value that a panel has sent through the broker.
    JSON_PTR wait_command(std::string_view device, int dp, int timeout_ms = CLOUD_WAIT_MS);

    // An infrared remote of a category such as "tv" or "air", which its blaster's gateway is told
    // of. Gives its node id; empty: no such blaster, or a library without "keyCodeList".
    std::string add_remote(std::string_view blaster, const std::string& category,
                           std::string_view library);
    // Lets its blaster learn, and waits until that has seen a key. -1: it has not.
    int learn(std::string_view remote, const std::string& key, int timeout_ms = CLOUD_WAIT_MS);

    // These wait in the lists that the lock's gateway asks for. -2: no such device.
    int add_password(std::string_view lock, int dp, std::span<const uint8_t> value);
    int add_finger(std::string_view lock);

    // Replaces the home's schedules, the text of a JSON array, and tells the gateway.
    int timers(std::string_view list);
    std::string list() const;   // the devices as a text, each with its data points
    CLOUD_HOME_S home() const;  // a copy of all that it knows

    // Automation rules. One that is put replaces that with its "id", and gets a new
    // "gmtModified". -2: it has no id, or there is no such rule.
    int put_rule(std::string_view json, const CLOUD_RULE_OPTIONS_S& options = {});
    int remove_rule(const std::string& id, bool tell = true);
    int run_rule(const std::string& id);  // asks its gateway to
    // The code of the rule as it is now, such as "200"; empty when the time is over.
    std::string wait_takeover(const std::string& id, int timeout_ms = CLOUD_WAIT_MS);

    // Mirrored data points. These give the gateway's "ack"; -1: none came, -2: no such
    // device. Without `tell` it is as if the gateway were offline.
    int mirror_add(CLOUD_MIRROR_S pair, bool tell = true);
    int mirror_remove(const std::string& from, const std::string& to = "", bool tell = true);
    int mirror_sync(std::string* line = nullptr);  // 0: the gateway is asked to fetch all

    // Hands the gateway a CLOUD_MESH_DEVICE or a CLOUD_MATTER_DEVICE. -2: the id is taken.
    int adopt(int type, const std::string& id, std::string* line = nullptr);

    // Messages to a gateway; 0 once the broker has them. `data` is JSON text;
    // `members` is a JSON object whose members stand beside "data". `line`, here
    // and below, takes the line that the cloud told about it.
    int send(std::string_view device, int protocol, std::string_view data,
             std::string_view members = "", std::string* line = nullptr);
    // The value is JSON text; what is none counts as a string. Reports of this DP
    // from before are forgotten, so that a wait finds the answer.
    int set(std::string_view device, int dp, std::string_view value, std::string* line = nullptr);
    // Offers the file as the next firmware of the device (protocol 15), and once more
    // at its next check, unless it has told this version by then.
    int upgrade(std::string_view device, const std::string& path, std::string_view version,
                const CLOUD_UPGRADE_S& how = {});

    // Groups and scenes. Answers and reports from before are forgotten, so that a wait
    // finds the new ones. -2: no such device, or a group without members.
    int group(const std::string& gid, std::vector<std::string> devices, bool add = true,
              std::string* line = nullptr);
    int drop_member(const std::string& gid, std::string_view device);  // without a word
    int group_set(const std::string& gid, int dp, const std::string& json);
    int scene_save(const std::string& gid, const std::string& sid,
                   std::vector<CLOUD_VALUE_S> values, std::string* line = nullptr);
    int scene_run(const std::string& gid, const std::string& sid, std::string* line = nullptr);

    // Home security. Each gives the "tid" of its command; empty: not sent. `members`
    // stand beside "type" and "tid", as JSON text without braces.
    std::string security(const std::string& type, const std::string& members = "",
                         std::string* line = nullptr);
    std::string arm(int delay_s, std::string* line = nullptr);  // mode "1"
    std::string disarm(std::string* line = nullptr);
    std::string alarm(int delay_s, std::string* line = nullptr);
    std::string alarm_off(std::string* line = nullptr);

    // Replacing. Each waits for its end, restarts included, and tells the gateways' reports.
    // -1: it has failed; -2: no such device, or no backup.
    int backup(std::string_view gateway = "gw", const CLOUD_TELL_CB& tell = {});
    // `fresh` has just been bound. It gets the devices, groups and rules of `dead`.
    int restore(std::string_view dead, std::string_view fresh, const CLOUD_TELL_CB& tell = {});
    int recover(std::string_view gateway = "gw", const CLOUD_TELL_CB& tell = {});
    // The new device gets the groups of the broken one, which is removed.
    int replace(std::string_view broken, std::string_view fresh, const CLOUD_TELL_CB& tell = {});
    // The same with the next device that joins at another gateway. Gives its id; empty: failed.
    std::string replace_by_way_of(std::string_view broken, std::string_view gateway,
                                  const CLOUD_TELL_CB& tell = {});

    // What gateways sent: the body of a request, the value of a DP, a whole message.
    JSON_PTR wait_request(std::string_view api, int timeout_ms = CLOUD_WAIT_MS,
                          std::string_view gateway = "");  // of any, or of this one
    JSON_PTR wait_report(std::string_view device, int dp, int timeout_ms = CLOUD_WAIT_MS,
                         std::string* line = nullptr);
    JSON_PTR wait_message(std::string_view device, int protocol, int timeout_ms = CLOUD_WAIT_MS);

    // Faults of the API. They count for requests to /api only.
    void fail(int count, int status);                   // the next `count` requests: HTTP status
    void fail(int count, std::string_view error_code);  // ... answered with this "errorCode"
    void spoil(int count, CLOUD_SPOIL_E how, std::string_view api = "");  // of any, or of this one
    void delay(int ms);  // every answer from now on; 0: none
    // Fixed result of one API from now on, JSON text; "null": success without a
    // result; empty: the normal answer again. "url" stands for the whole answer
    // to "/url".
    int answer(std::string_view api, std::string_view result);

    // Files under "/files/". Returns the URL; `fault` says how it is served.
    std::string put_file(std::string_view name, std::string_view bytes, CLOUD_FILE_S fault = {});
    std::string get_file(std::string_view name) const;  // what a gateway uploaded; empty: nothing
    std::string get_object(std::string_view object) const;  // the same in the object storage

    // Faults of the broker.
    int broker_restart();             // drops every session
    void broker_stop();               // stays away until broker_restart
    void broker_freeze(bool frozen);  // connections stay, nothing moves
    // New key pair for the broker, or for both servers. The answers to "/url"
    // hand out its certificate; the file of config() keeps the first one.
    int broker_certificate(const CLOUD_CERT_S& cert = {});
    int api_certificate(const CLOUD_CERT_S& cert = {});

    // The same as JSON, for the command line: {"fail":3}, {"fail":3,"status":503},
    // {"fail":1,"errorCode":"X"}, {"delay":500}, {"drop":true},
    // {"answer":{API:result}}, {"timers":[...]}, {"remove":"gw"}.
    int script(std::string_view json);

private:
    std::unique_ptr<CLOUD_STATE_S> st_;
};
