/*
 * Compares what a gateway tells a phone, what the cloud holds and what a simulated device has in
 * its radio attributes, and returns the first difference as a sentence for a test's failure
 * message. Values go from the cloud's list to the gateway's answer, and then from the table of
 * TRUTHS to the device itself. Membership is compared for each gateway apart, first device by
 * device and then by groups. The lookups for both gateways start from one address each, a phone
 * and a radio, so the same helpers serve the near and the far one.
 */
#include "tests/home/bad_day/agreement.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "lan/lan_frame_types.h"
#include "runtime/bytes.h"
#include "tests/home/bad_day/habits.h"
#include "tools/radio/clusters.h"

namespace {

constexpr int PATIENCE_MS = 500;

// Where a device has the value of a data point.
struct TRUTH_S {
    // Words with single spaces between them, which is_of_kind matches whole.
    std::string_view kinds;
    int dp;
    RADIO_ATTR_S at;
    // Otherwise the raw number is divided by this: 100 makes 21 of 2150.
    int per_unit = 0;                                      // 0: its lowest bit
    std::array<const char*, 2> texts = {"false", "true"};  // of that bit
};
// A kind may have several rows, one for each data point that is compared. A data point without a
// row is compared between cloud and gateway only.
constexpr TRUTH_S TRUTHS[] = {
    {"light switch plug bulb colour relay thermostat valve", 1, RADIO_ON},
    {"switch", 2, {RADIO_ON.cluster, RADIO_ON.id, 2}},
    {"door", 1, RADIO_ZONE_STATUS},
    {"motion", 1, RADIO_ZONE_STATUS, 0, {R"("none")", R"("pir")"}},
    {"smoke", 1, RADIO_ZONE_STATUS, 0, {R"("normal")", R"("alarm")"}},
    {"siren", 13, RADIO_ZONE_STATUS},
    {"curtain", 2, RADIO_POSITION, 1},
    {"curtain", 5, {RADIO_POSITION.cluster, RADIO_POSITION.id, 2}, 1},
    {"thermostat", 2, {0x0201, 0x0012}, 100},
    {"thermometer", 1, {0x0402, 0x0000}, 10},
    {"thermometer", 2, {0x0405, 0x0000}, 10},
};

// Gives the value in the text form that json_text yields for the gateway's answer, which is why
// the texts of motion and smoke carry their own quotes. A number is little-endian and signed over
// all its bytes, and the division drops the fraction: the bytes 66 08 are 2150, which gives "21"
// at 100 per unit.
std::string truth_of(const RADIO_BYTES& bytes, const TRUTH_S& truth) {
    if (truth.per_unit == 0) return truth.texts[bytes[0] & 1];
    ByteReader in(bytes);
    return std::to_string(in.le_signed(bytes.size()) / truth.per_unit);
}

bool is_of_kind(const TRUTH_S& truth, const std::string& kind) {
    // The added spaces let the first and last word match like the others, and keep a part of a
    // word from matching.
    return (' ' + std::string(truth.kinds) + ' ').find(' ' + kind + ' ') != std::string::npos;
}

using VALUES = std::map<int, std::string>;

// An answer without "dps" gives an empty map, so that each value the cloud has then counts as a
// difference. The keys must be numbers, since std::stoi throws on others.
VALUES ask_phone(StandInPhone& phone, const std::string& id) {
    const JSON_PTR answer = json_parse_whole(phone.query(id).text);
    VALUES values;
    const cJSON* dp = nullptr;
    cJSON_ArrayForEach(dp, cJSON_GetObjectItem(answer.get(), "dps"))
        values[std::stoi(dp->string)] = json_text(dp);
    return values;
}

std::string differs(const RADIO_DEVICE_STATE_S& device, int dp, const char* who,
                    const std::string& value, const char* other, const std::string& others) {
    return device.kind + ' ' + device.id + ", DP " + std::to_string(dp) + ": " + who + " has " +
           value + ", " + other + ' ' + others;
}

// The cloud's values lead: one that only the gateway has is no difference in the first loop, but
// may still be held against the device in the second.
std::string find_other_value(DAY_S& day, const RADIO_DEVICE_STATE_S& device, const VALUES& in_cloud,
                             StandInPhone& phone) {
    const VALUES at_gateway = ask_phone(phone, device.id);
    // A gateway that has started knows the values of sleepers too.
    for (const auto& [dp, value] : in_cloud) {
        const auto found = at_gateway.find(dp);
        const std::string other = found == at_gateway.end() ? "nothing" : found->second;
        if (other != value) return differs(device, dp, "the cloud", value, "the gateway", other);
    }
    // For such a device the agreement of cloud and gateway is all that is asked.
    if (tells_nothing(day, device.id)) return "";
    for (const TRUTH_S& truth : TRUTHS) {
        if (!is_of_kind(truth, device.kind)) continue;
        const auto bytes = radio_of(day, device.id).get(device.id, truth.at);
        const std::string real = truth_of(*bytes, truth);
        // A data point that the gateway lacks is passed over here; if the cloud had it, the loop
        // above has already returned.
        const auto value = at_gateway.find(truth.dp);
        if (value != at_gateway.end() && value->second != real)
            return differs(device, truth.dp, "it", real, "the gateway", value->second);
    }
    return "";
}

std::string find_other_value(DAY_S& day, const StandInRadio& radio, StandInPhone& phone) {
    // One snapshot serves the whole pass. It is not const because operator[] below adds an empty
    // entry for a device the cloud doesn't list, which leaves only gateway and device to compare.
    CLOUD_HOME_S known = day.home.cloud.home();
    for (const RADIO_DEVICE_STATE_S& device : radio.state().devices) {
        if (!device.heard) continue;
        const VALUES& in_cloud = known.devices[device.id].dps;
        if (const std::string found = find_other_value(day, device, in_cloud, phone);
            !found.empty())
            return found;
    }
    return "";
}

// By their numbers on the air, which are others than the home's.
using GROUPS = std::multiset<std::set<std::string>>;

// Devices keep a scene for a group that the cloud doesn't count.
bool has_scene(const RADIO_DEVICE_STATE_S& device, const RADIO_MEMBER_S& member) {
    return std::ranges::count(device.scenes, member, &RADIO_SCENE_S::of) > 0;
}

// The numbers serve only to collect the members and are then dropped. If groups 5 and 9 both hold
// a and b, the result has {a, b} twice, which a plain set would merge into one. A group without a
// counted member doesn't appear.
GROUPS groups_on_air(const RADIO_STATE_S& radio) {
    std::map<uint16_t, std::set<std::string>> members;
    for (const RADIO_DEVICE_STATE_S& device : radio.devices)
        for (const RADIO_MEMBER_S& member : device.groups)
            if (device.joined && !has_scene(device, member))
                members[member.group].insert(device.id);
    GROUPS groups;
    for (const auto& [number, ids] : members) groups.insert(ids);
    return groups;
}

// Counts only the devices of this gateway, so a group that spans two gateways shows up at each
// with its own part, as it does on that gateway's radio.
GROUPS groups_at_home(const CLOUD_HOME_S& known, const std::string& gw) {
    std::map<std::string, std::set<std::string>> members;
    for (const auto& [id, device] : known.devices)
        for (const std::string& gid : device.groups)
            if (device.gw == gw) members[gid].insert(id);
    GROUPS groups;
    for (const auto& [gid, ids] : members) groups.insert(ids);
    return groups;
}

std::string find_other_member(const CLOUD_HOME_S& known, const RADIO_STATE_S& radio,
                              const std::string& gw) {
    for (const RADIO_DEVICE_STATE_S& device : radio.devices) {
        const auto found = known.devices.find(device.id);
        // A device that the cloud has under another gateway counts as absent here, so it must not
        // be joined to this radio either.
        const bool is_at_home = found != known.devices.end() && found->second.gw == gw;
        if (device.joined != is_at_home)
            return device.kind + ' ' + device.id +
                   (is_at_home ? " is in the home, and not in the network"
                               : " is in the network, and not in the home");
    }
    // Reached only when the membership of each device on this radio agrees, so a difference here
    // lies in the groups themselves.
    const GROUPS on_air = groups_on_air(radio), at_home = groups_at_home(known, gw);
    return on_air == at_home ? ""
                             : "groups on the air and at home:\n" + testing::PrintToString(on_air) +
                                   '\n' + testing::PrintToString(at_home);
}

}  // namespace

// Takes the first row that fits both the kind and the data point. An id that the radio doesn't
// know gives the empty string too.
std::string value_at_device(DAY_S& day, const std::string& id, int dp) {
    const StandInRadio& radio = radio_of(day, id);
    const std::optional<RADIO_DEVICE_STATE_S> device = radio.state(id);
    for (const TRUTH_S& truth : TRUTHS)
        if (device && truth.dp == dp && is_of_kind(truth, device->kind))
            return truth_of(*radio.get(id, truth.at), truth);
    return "";
}

std::string find_other_value(DAY_S& day, const std::string& id) {
    // A missing connection is told like a difference, so a caller that retries until the text is
    // empty waits for the phone as well.
    if (!phone_is_connected(day, day.phones[0])) return "no phone is connected";
    const VALUES in_cloud = day.home.cloud.home().devices[id].dps;
    return find_other_value(day, *day.home.radio.state(id), in_cloud, day.phones[0]);
}

std::string find_other_value(DAY_S& day) {
    if (!phone_is_connected(day, day.phones[0])) return "no phone is connected";
    StandInPhone& far = day.far.phone;
    // The heartbeat finds out whether the old connection still works; only if it fails is a new
    // one made, with the second gateway's key as the cloud has it now.
    if (far.request(LAN_TYPE_HEARTBEAT, "{}", PATIENCE_MS).word != 0 &&
        far.connect(day.second->place.ip, day.home.cloud.local_key("second"), PATIENCE_MS) != 0)
        return "no phone is connected to the second gateway";
    const std::string found = find_other_value(day, day.home.radio, day.phones[0]);
    // The second gateway is looked at only when the first has no difference.
    return found.empty() ? find_other_value(day, day.second->radio, far) : found;
}

std::string find_other_member(DAY_S& day) {
    // Both gateways are held against the same snapshot, so a device can't seem to be at both or at
    // neither because it moved between two calls.
    const CLOUD_HOME_S known = day.home.cloud.home();
    const std::string found =
        find_other_member(known, day.home.radio.state(), day.home.cloud.device_id("gw"));
    return found.empty() ? find_other_member(known, day.second->radio.state(),
                                             day.home.cloud.device_id("second"))
                         : found;
}
