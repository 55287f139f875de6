/*
 * Routes the requests and messages of gateways to the families, and holds helpers that the
 * families share. A request goes to the first family that lists its API, while a message goes to
 * every row for its protocol. The families are constant tables; what they remember lives in the
 * home and gateway passed through to them. The helpers build answers, find product schemas and
 * make random text.
 */
#include "tools/cloud/cloud_answers.h"

#include <algorithm>
#include <filesystem>

#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_products.h"

const char* const CLOUD_DEFAULT_SCHEMA =
    R"([{"id":1,"mode":"rw","type":"obj","property":{"type":"bool"}},)"
    R"({"id":2,"mode":"rw","type":"obj","property":{"type":"value","min":0,"max":1000,"scale":0}}])";

// The table is static, so the returned span stays valid. Its order decides which family answers if
// two list the same API.
std::span<const CLOUD_FAMILY_S* const> cloud_families() {
    static constexpr const CLOUD_FAMILY_S* FAMILIES[] = {
        &CLOUD_ACTIVATION,       //
        &CLOUD_CLOCKS,           //
        &CLOUD_CLUSTER,          //
        &CLOUD_DATA_POINTS,      //
        &CLOUD_GROUPS,           //
        &CLOUD_LOCKS,            //
        &CLOUD_MESH,             //
        &CLOUD_MIRROR,           //
        &CLOUD_REMOTES,          //
        &CLOUD_REPLACEMENT,      //
        &CLOUD_RULES,            //
        &CLOUD_SCENES,           //
        &CLOUD_SCHEDULES,        //
        &CLOUD_SCREENS,          //
        &CLOUD_SCREEN_PRODUCTS,  //
        &CLOUD_SCREEN_SERVICES,  //
        &CLOUD_SECURITY,         //
        &CLOUD_SETTINGS,         //
        &CLOUD_SUB_DEVICES,      //
        &CLOUD_TRANSLATION,      //
        &CLOUD_UPLOADS,          //
        &CLOUD_ZIGBEE,           //
    };
    return FAMILIES;
}

// When no family knows the API, `answer` is left untouched.
bool cloud_answer(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call,
                  CLOUD_ANSWER_S& answer) {
    for (const CLOUD_FAMILY_S* family : cloud_families()) {
        const auto row = std::ranges::find(family->apis, call.api, &CLOUD_API_S::name);
        if (row == family->apis.end()) continue;
        answer = row->answer(home, gw, call);
        return true;
    }
    return false;
}

// Unlike cloud_answer this does not stop at the first match: several families may keep something
// from one message, in the order of the table.
bool cloud_hear(CLOUD_HOME_S& home, CLOUD_GATEWAY_S& gw, int protocol, const cJSON* data) {
    bool heard = false;
    for (const CLOUD_FAMILY_S* family : cloud_families()) {
        for (const CLOUD_HEARS_S& row : family->messages) {
            if (row.protocol != protocol) continue;
            row.keep(home, gw, data);
            heard = true;
        }
    }
    return heard;
}

std::string cloud_subject(const CLOUD_GATEWAY_S& gw, const CLOUD_CALL_S& call) {
    const std::string id = json_string(call.body, "subId");
    return id.empty() ? gw.dev_id : id;
}

CLOUD_ANSWER_S cloud_result(const JSON_PTR& json) {
    return {json_text(json), ""};
}

// The code must not be empty, since an empty one marks a success.
CLOUD_ANSWER_S cloud_failure(const char* error_code) {
    return {"", error_code};
}

CLOUD_ANSWER_S cloud_says_true(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {"true", ""};
}

CLOUD_ANSWER_S cloud_says_nothing(CLOUD_HOME_S&, CLOUD_GATEWAY_S&, const CLOUD_CALL_S&) {
    return {"null", ""};
}

// Tries the product's file, then the built-in schema, then the default; an empty text counts as
// missing. The id becomes part of a path only if cloud_is_name accepts it.
std::string cloud_schema(const std::string& dir, const std::string& pid) {
    std::string text =
        cloud_is_name(pid) ? cloud_read_file(dir + "/products/" + pid + ".json") : "";
    if (text.empty()) text = cloud_product_schema(pid);
    return text.empty() ? CLOUD_DEFAULT_SCHEMA : text;
}

std::set<std::string> cloud_product_ids(const std::string& dir) {
    std::set<std::string> pids = cloud_built_in_products();
    for (const CLOUD_TRANS_S& file : cloud_trans_files(dir)) pids.insert(file.pid);
    std::error_code error;  // then there are no more
    for (const auto& entry : std::filesystem::directory_iterator(dir + "/products", error))
        if (const auto pid = entry.path().stem(); !pid.has_extension()) pids.insert(pid);
    return pids;
}

// Products whose ids share their first 16 characters get the same schema id; a shorter id stays
// whole.
std::string cloud_schema_id(const std::string& pid) {
    return pid.substr(0, 16);
}

std::string cloud_random_text(size_t size) {
    constexpr std::string_view LETTERS = "abcdefghijklmnopqrstuvwxyz234567";
    std::string text(size, '\0');
    rori_tls_random_get(std::span(reinterpret_cast<uint8_t*>(text.data()), size));
    // 256 is a multiple of the 32 letters, so each is equally likely: byte 200 gives 200 % 32 = 8,
    // an "i".
    for (char& c : text) c = LETTERS[static_cast<uint8_t>(c) % LETTERS.size()];
    return text;
}
