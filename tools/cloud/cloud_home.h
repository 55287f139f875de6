// What the stand-in cloud knows of its home, and its state file "cloud.json".
//
// Plain values without a lock; the cloud guards them. JSON values are kept as
// their text.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/json_ptr.h"

constexpr char CLOUD_CAD_VERSION[] = "1.0.5";

struct CLOUD_GATEWAY_S {
    std::string uuid;
    std::string auth_key;
    std::string pid;
    std::string home;        // its name; empty: the one that all others are in
    std::string token;       // the one that the next activation must bring
    std::string used_token;  // of the last activation, which may be repeated
    // From the activation. They stay after a removal, so that the gateway can
    // still be told about it.
    std::string dev_id;
    std::string sec_key;
    std::string local_key;
    std::string cad_version = CLOUD_CAD_VERSION;  // empty: an older device
    bool wifi = false;   // a Wi-Fi device, which has a local key too and never calls
    bool panel = false;  // a wall panel, which the cloud treats as a gateway
    bool bound = false;
    bool reset_factory = false;  // its activation says that its old home was reset
    int capability = 0;          // that its activation grants
};

struct CLOUD_REPORT_S {
    int64_t time_ms = 0;
    std::string value;  // a text without its quotes
};

struct CLOUD_BUTTON_S {
    int dp = 0;
    std::string rule;
    bool operator==(const CLOUD_BUTTON_S&) const = default;
};

constexpr int CLOUD_CAPABILITY_MESH = 0x8000;

// Types of sub-devices. The last two are types of firmware too.
constexpr int CLOUD_MESH_DEVICE = 1;
constexpr int CLOUD_MATTER_DEVICE = 6;
constexpr int CLOUD_ZIGBEE_DEVICE = 3;
constexpr int CLOUD_MCU = 9;

struct CLOUD_DEVICE_S {
    std::string gw;    // device id of its gateway; its own for a gateway
    std::string name;  // as the people of the home call it
    std::string pid;   // its product, which has the schema
    std::string schema_id;
    std::string first_name = {};          // leads to it too, whatever it is called later
    std::map<int, std::string> dps = {};  // last reported value
    int type = 0;                         // of a sub-device, as its gateway numbers them
    bool online = true;                   // as its gateway has told; a gateway by its session
    std::string mcu_version = {};         // as told; empty: it has none, or has not told
    std::string zigbee_version = {};      // the same; of a gateway: that of its radio
    std::set<std::string> groups = {};    // as told too
    int joined = 0;                       // a newer device has a higher number; 0: just now
    bool hidden = false;                  // on wall panels
    std::map<int, std::string> dp_names = {};
    std::map<int, std::vector<CLOUD_REPORT_S>> history = {};  // the last two, newest first
    std::map<int, CLOUD_BUTTON_S> buttons = {};               // of a scene switch, by their numbers
};

struct CLOUD_ROOM_S {
    std::string name;
    std::vector<std::string> devices = {};
    std::vector<std::string> groups = {};
    bool operator==(const CLOUD_ROOM_S&) const = default;
};

// What a device is to have.
struct CLOUD_VALUE_S {
    std::string device;
    int dp = 0;
    std::string json;
};

// A password or a fingerprint that waits for its lock.
struct CLOUD_LOCK_ITEM_S {
    std::string lock;
    int number = 0;          // of the DP, or of the finger
    std::string value = {};  // of the DP, in base64
};

// An appliance behind an infrared blaster. It is among the devices too.
struct CLOUD_REMOTE_S {
    std::string blaster;
    std::string category;  // "tv", "air", ...
    std::string library;   // see answers/remotes.cpp
    int64_t changed = 0;   // its time

    bool is_air() const { return category == "air"; }
};

// The last node report of a home.
struct CLOUD_CLUSTER_S {
    std::string master;
    std::vector<std::string> members = {};
};

constexpr char CLOUD_RULE_TAKEN[] = "200";

struct CLOUD_RULE_S {
    std::string gw;        // device id of the gateway that is told of it
    int linkage_type = 1;  // 1: that gateway's own; 2: of all gateways of its home
    int64_t modified = 0;  // "gmtModified"
    std::string json = {};
    std::string code = {};   // of the takeover; empty: no word yet
    int64_t created = 0;     // "gmtCreate"
    bool hidden = false;     // on wall panels
    std::string taker = {};  // device id of the gateway that has told the code
};

struct CLOUD_CLOCK_S {
    std::string panel;   // its device id
    std::string time;    // "07:30"
    std::string loops;   // "0111110": Monday to Friday
    std::string date;    // of its first ring
    int64_t over_s = 0;  // from when on it is not listed; 0: it repeats
};

struct CLOUD_UPLOAD_PLACE_S {
    std::string token;  // which the PUT must bring
    std::string key;
};

// A gateway's backup, or a device on its way to another gateway.
struct CLOUD_ARCHIVE_S {
    std::string file;
    std::string key;
};

constexpr char CLOUD_MIRROR_GROUP[] = "gid_";  // and its number, as a target

enum CLOUD_MIRROR_WAY_E : int { CLOUD_MIRROR_FORWARD, CLOUD_MIRROR_BACKWARD, CLOUD_MIRROR_BOTH };

// Two data points that follow each other.
struct CLOUD_MIRROR_S {
    std::string from;
    int from_dp = 0;
    std::string to;
    int to_dp = 0;
    CLOUD_MIRROR_WAY_E way = CLOUD_MIRROR_BOTH;

    bool operator==(const CLOUD_MIRROR_S&) const = default;
};

struct CLOUD_HOME_S {
    uint32_t serial = 0;  // of the last message sent
    std::string listen;   // where the cloud ran the last time
    uint16_t api_port = 0;
    uint16_t mqtt_port = 0;
    std::vector<CLOUD_GATEWAY_S> gateways;  // the last one added is the last
    std::map<std::string, CLOUD_DEVICE_S, std::less<>> devices;
    std::map<std::string, CLOUD_REMOTE_S> remotes;  // by node id
    std::vector<CLOUD_LOCK_ITEM_S> passwords, fingers;
    std::map<std::string, std::vector<CLOUD_VALUE_S>> scenes;  // by cloud_scene_name
    std::string delay_times;  // of home security, as they were last sent; empty: never
    std::vector<CLOUD_MIRROR_S> mirrors;
    std::map<std::string, std::string> offers;  // of firmware, by device; not saved
    int64_t timers_changed = 0;                 // posix seconds
    std::string timers = "[]";
    std::map<int, CLOUD_ROOM_S> rooms;           // by id
    int last_joined = 0;                         // this and the next: only while the cloud runs
    std::map<std::string, int> ability_reports;  // how many, by the panel's id
    std::map<std::string, CLOUD_UPLOAD_PLACE_S> uploads;  // the same; by the file's name
    std::map<std::string, std::string> replaces;      // the same; the dead gateway, by the new one
    std::map<std::string, CLOUD_ARCHIVE_S> archives;  // by whose it is; it outlives them
    std::map<std::string, std::string> metas;
    std::map<std::string, CLOUD_RULE_S> rules;  // by id
    int64_t rules_modified = 0;                 // the newest time given to one
    std::map<std::string, int> triggers;  // how often panels have asked for one, since the start
    std::map<int, CLOUD_CLOCK_S> clocks;  // by id
    int clocks_changed = 0;               // how often
    std::map<std::string, CLOUD_CLUSTER_S> clusters;  // by the name of the home
};

std::string cloud_home_text(const CLOUD_HOME_S& home);
int cloud_home_parse(const std::string& text, CLOUD_HOME_S& home);

CLOUD_GATEWAY_S* cloud_find_uuid(CLOUD_HOME_S& home, std::string_view uuid);
CLOUD_GATEWAY_S* cloud_find_gateway(CLOUD_HOME_S& home, std::string_view dev_id);
// The gateway or panel that a user means, also while it is not bound: by its uuid,
// or as below. Null: none.
const CLOUD_GATEWAY_S* cloud_find_named(const CLOUD_HOME_S& home, std::string_view name);
// The id that a user means: "gw" (the last gateway added, never a panel), "panel"
// (the last of those), a whole id, or the name, the first name or the start of the id
// of exactly one device. Empty: none.
std::string cloud_find_device(const CLOUD_HOME_S& home, std::string_view name);

std::vector<std::string> cloud_group_members(const CLOUD_HOME_S& home, const std::string& gid);
std::string cloud_scene_name(const std::string& gid, const std::string& sid);

// Takes a gateway and its devices out of the home.
void cloud_unbind(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw);

// Helpers of this folder.
bool cloud_is_name(std::string_view name);             // fit for a file or a login
std::string cloud_read_file(const std::string& path);  // empty: none
// What only the owner of the cloud's directory can say, to give it commands.
std::string cloud_admin_proof(const std::string& dir);
JSON_PTR json_parse_whole(std::string_view text);  // null also for "12abc"
// Adds a member from JSON text; text that is no JSON becomes null.
void json_add(cJSON* object, const char* member, std::string_view text);
