// What the user does in the app to couple devices: with each other, and with a gateway
// that has no radio for them.
#include <algorithm>

#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/cloud_state.h"

namespace {

constexpr int TOPOLOGY = 33;
constexpr int GATEWAY_REQUEST = 55;
constexpr int EXT_REQUEST = 64;
constexpr int EXT_ANSWER = 65;
constexpr int OPERATE_DELETE = 0;
constexpr int OPERATE_ADD = 1;

// A mirror group is no device, so a word such as "gid_5" passes as it is, without a lookup; all
// else must name a device, or the result is empty.
std::string target_id(const StandInCloud& cloud, const std::string& word) {
    return word.starts_with(CLOUD_MIRROR_GROUP) ? word : cloud.device_id(word);
}

// The gateway's "ack".
int ask(StandInCloud& cloud, CLOUD_STATE_S& st, int operate, const std::string& from,
        const JSON_PTR& rule) {
    const CLOUD_HOME_S home = cloud.home();
    if (!home.devices.contains(from)) return -2;
    // The remainder keeps the number within a positive int: a serial of 2147483648 gives 1. The
    // answer is recognised by this number.
    const int number = int(cloud_next_serial(st) % INT32_MAX);
    cJSON_AddStringToObject(rule.get(), "reqType", "device_dp_bind");
    cJSON_AddNumberToObject(rule.get(), "ackNo", number);
    cJSON_AddNumberToObject(rule.get(), "operate", operate);
    // release() hands the array to the rule, which frees it from then on.
    cJSON_AddItemToObject(rule.get(), "fromDevId", json_array_of({&from, 1}).release());
    if (const int ret = cloud.send(from, EXT_REQUEST, json_text(rule))) return ret;

    const std::string& gw = home.devices.at(from).gw;
    // Answers with another number are taken and dropped, and the wait starts again with its full
    // time. When no message comes, the result is -1.
    while (const JSON_PTR answer = cloud.wait_message(gw, EXT_ANSWER, 3 * CLOUD_WAIT_MS)) {
        const cJSON* data = cJSON_GetObjectItem(answer.get(), "data");
        if (json_int(data, "ack_no", -1) == number) return json_int(data, "ack", -1);
    }
    return -1;
}

// Edits the home under the lock and leaves the block before saving, so the lock is free again when
// cloud_save runs. If saving fails, the edit stays in memory and the error is returned.
int change(CLOUD_STATE_S& st, const std::function<void(CLOUD_HOME_S&)>& edit) {
    {
        const std::lock_guard lock(st.mtx);
        edit(st.home);
    }
    return cloud_save(st);
}

}  // namespace

// With `tell` the gateway must acknowledge with 0 before the pair is recorded; any other answer is
// returned and the home stays as it was. A pair equal in all its members is not stored twice, but
// the same ends with another `way` are a new pair.
int StandInCloud::mirror_add(CLOUD_MIRROR_S pair, bool tell) {
    pair.from = device_id(pair.from);
    pair.to = target_id(*this, pair.to);
    if (pair.from.empty() || pair.to.empty()) return -2;
    if (tell)
        if (const int ack = ask(*this, *st_, OPERATE_ADD, pair.from, cloud_mirror_rule({&pair, 1})))
            return ack;
    return change(*st_, [&](CLOUD_HOME_S& home) {
        if (std::ranges::count(home.mirrors, pair) == 0) home.mirrors.push_back(pair);
    });
}

// Works the other way round than mirror_add: the record goes first, and stays gone when the
// gateway then refuses. An empty `to_device` means all pairs that start at the device.
int StandInCloud::mirror_remove(const std::string& from_device, const std::string& to_device,
                                bool tell) {
    const std::string from = device_id(from_device);
    const std::string to = to_device.empty() ? "" : target_id(*this, to_device);
    // A target that was given but not found must stop here, as an empty `to` would remove every
    // pair of the device below.
    if (from.empty() || to.empty() != to_device.empty()) return -2;
    const int ret = change(*st_, [&](CLOUD_HOME_S& home) {
        std::erase_if(home.mirrors, [&](const CLOUD_MIRROR_S& pair) {
            return pair.from == from && (to.empty() || pair.to == to);
        });
    });
    if (ret != 0 || !tell) return ret;
    const JSON_PTR rule(cJSON_CreateObject());
    // Without a target the length is 0, which makes "toResId" an empty array.
    cJSON_AddItemToObject(rule.get(), "toResId",
                          json_array_of({&to, to.empty() ? 0u : 1u}).release());
    return ask(*this, *st_, OPERATE_DELETE, from, rule);
}

int StandInCloud::mirror_sync(std::string* line) {
    return send("gw", GATEWAY_REQUEST, R"({"reqType":"ng_dp_sync_cmd","data":{"cmd":1}})", "",
                line);
}

// The id must be a fit name and new to the home, or an existing device would be overwritten. The
// device is recorded and saved before its gateway is told, so it stays in the home when sending
// fails.
int StandInCloud::adopt(int type, const std::string& id, std::string* line) {
    const std::string gw = device_id();
    if (gw.empty() || !cloud_is_name(id) || home().devices.contains(id)) return -2;
    const bool is_matter = type == CLOUD_MATTER_DEVICE;
    const std::string pid = is_matter ? "homematter000001" : "homemesh00000001";
    const int ret = change(*st_, [&](CLOUD_HOME_S& home) {
        home.devices[id] = {
            .gw = gw, .name = id, .pid = pid, .schema_id = cloud_schema_id(pid), .type = type};
    });
    if (ret != 0) return ret;
    return send(gw, TOPOLOGY, R"({"nodeIds":[)" + json_quoted(id) + "]}",
                is_matter ? R"({"type":"add","auto":1})" : R"({"type":"add"})", line);
}

int StandInCloud::grant(int capability) {
    const CLOUD_HOME_S known = home();
    // This points into the copy, where a change would be lost, so the entry is looked up again by
    // its uuid under the lock.
    const CLOUD_GATEWAY_S* gw = cloud_find_named(known, "gw");
    if (!gw) return -2;
    return change(*st_,
                  [&](auto& home) { cloud_find_uuid(home, gw->uuid)->capability = capability; });
}
