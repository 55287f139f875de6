// What the stand-in cloud answers: one file in answers/ for each family of
// APIs, with one function for each API, over the records of the home.
//
// A new family is such a file, its line below, and its row in cloud_answers.cpp.
// The functions run with the home locked; it is saved after them.
#pragma once

#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tools/cloud/cloud_home.h"

// All that an answer depends on beside the home.
struct CLOUD_CALL_S {
    std::string_view api;
    std::string version;  // of the API, such as "2.0"
    const cJSON* body;
    std::string schema;  // of the gateway's product, the text of an array
    std::string url;     // "https://HOST:PORT"
    std::string dir;     // the cloud's
    int64_t now_s;       // its time of day
};

struct CLOUD_ANSWER_S {
    std::string result;      // JSON text; "null": success without a result
    std::string error_code;  // not empty: this instead of a result
    int protocol = 0;        // not 0: the gateway also gets a message with this "data"
    std::string data = {};
};

struct CLOUD_API_S {
    std::string_view name;
    CLOUD_ANSWER_S (*answer)(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call);
};

// What the home takes over from a gateway's message, before anybody's wait sees it.
struct CLOUD_HEARS_S {
    int protocol;
    void (*keep)(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const cJSON* data);
};

struct CLOUD_FAMILY_S {
    std::span<const CLOUD_API_S> apis = {};
    std::span<const CLOUD_HEARS_S> messages = {};
    // The family's own members of the home, to and from "cloud.json".
    void (*save)(const CLOUD_HOME_S& home, cJSON* root) = nullptr;
    void (*load)(const cJSON* root, CLOUD_HOME_S& home) = nullptr;
};

extern const CLOUD_FAMILY_S CLOUD_ACTIVATION;
extern const CLOUD_FAMILY_S CLOUD_CLOCKS;
extern const CLOUD_FAMILY_S CLOUD_CLUSTER;
extern const CLOUD_FAMILY_S CLOUD_DATA_POINTS;
extern const CLOUD_FAMILY_S CLOUD_GROUPS;
extern const CLOUD_FAMILY_S CLOUD_LOCKS;
extern const CLOUD_FAMILY_S CLOUD_MESH;
extern const CLOUD_FAMILY_S CLOUD_MIRROR;
extern const CLOUD_FAMILY_S CLOUD_REMOTES;
extern const CLOUD_FAMILY_S CLOUD_REPLACEMENT;
extern const CLOUD_FAMILY_S CLOUD_RULES;
extern const CLOUD_FAMILY_S CLOUD_SCENES;
extern const CLOUD_FAMILY_S CLOUD_SCHEDULES;
extern const CLOUD_FAMILY_S CLOUD_SCREENS;
extern const CLOUD_FAMILY_S CLOUD_SCREEN_PRODUCTS;
extern const CLOUD_FAMILY_S CLOUD_SCREEN_SERVICES;
extern const CLOUD_FAMILY_S CLOUD_SECURITY;
extern const CLOUD_FAMILY_S CLOUD_SETTINGS;
extern const CLOUD_FAMILY_S CLOUD_SUB_DEVICES;
extern const CLOUD_FAMILY_S CLOUD_TRANSLATION;
extern const CLOUD_FAMILY_S CLOUD_UPLOADS;
extern const CLOUD_FAMILY_S CLOUD_ZIGBEE;

std::span<const CLOUD_FAMILY_S* const> cloud_families();

// False for an API without built-in answer.
bool cloud_answer(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call,
                  CLOUD_ANSWER_S& answer);
// False when no family keeps anything of this protocol.
bool cloud_hear(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, int protocol, const cJSON* data);

// For the families.
// The device that a request is about: its "subId", else the gateway.
std::string cloud_subject(const CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call);
CLOUD_ANSWER_S cloud_result(const JSON_PTR& json);
CLOUD_ANSWER_S cloud_failure(const char* error_code);
CLOUD_ANSWER_S cloud_says_true(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&);
CLOUD_ANSWER_S cloud_says_nothing(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&);

// A product's schema: "products/PID.json" of the cloud's directory, or the default.
std::string cloud_schema(const std::string& dir, const std::string& pid);
std::string cloud_schema_id(const std::string& pid);
std::set<std::string> cloud_product_ids(const std::string& dir);  // all that it has heard of

// A product's translation file, and a new one for the product that its text names.
// -2: "TPID" or "FVer" is missing, or unfit for a file's name.
std::string cloud_trans_path(const std::string& dir, const std::string& pid);
int cloud_trans_put(const std::string& dir, const std::string& text);

struct CLOUD_TRANS_S {
    std::string pid;
    std::string name;  // as a gateway keeps it
    std::string text;
    std::vector<std::string> models = {};  // the keys by which a gateway asks for the product
};
std::vector<CLOUD_TRANS_S> cloud_trans_files(const std::string& dir);

// A new rule or a new version of one; `rule` says whose it is, and `tree` gets its time.
void cloud_rule_keep(CLOUD_HOME_S& home, cJSON* tree, CLOUD_RULE_S rule, int64_t now_s);
constexpr int CLOUD_RULE_NOTICE = 49;  // the protocol that tells a gateway

// "toResId", "dpMapping" and "devMapping" for the pairs of one source.
JSON_PTR cloud_mirror_rule(std::span<const CLOUD_MIRROR_S> pairs);
std::string cloud_mesh_key(const std::string& seed);  // 32 hex digits

// The schema of unknown products: a switch (1) and a value (2).
extern const char* const CLOUD_DEFAULT_SCHEMA;

// Names of uploaded files begin so; gateways may write no other.
constexpr const char* CLOUD_UPLOAD_PREFIX = "up-";
constexpr const char* CLOUD_UPLOAD_HEADER = "X-Upload-Token";

// The members "url" and "encryption" of somebody's archive, without braces; empty: none.
std::string cloud_archive_source(const CLOUD_HOME_S& home, const std::string& owner,
                                 const std::string& url);
// Of a restore's report; 0 for one of a failure.
enum { CLOUD_RESTORED = 2, CLOUD_INSTALLED = 3 };
int cloud_transfer_status(const cJSON* report);

std::string cloud_random_text(size_t size);  // letters and digits, 5 bits each
