// Making, removing and running automation rules.
#include <algorithm>
#include <set>
#include <span>
#include <utility>

#include "runtime/uni_text.h"
#include "tools/cloud/cloud_commands.h"

namespace {

constexpr int DAY_S = 86400;
constexpr int TAKEOVER_MS = 3 * CLOUD_WAIT_MS;
constexpr std::string_view OPERATORS[] = {"==", "<", "<=", ">", ">="};
constexpr char WHILE_ARMED[] =
    R"({"condType":1,"entityType":12,"trigger":1,"expr":[["$mode","==","1"]]})";

// Takes the words of a rule one after the other.
class RuleWriter final {
public:
    RuleWriter(const CLOUD_HOME_S& home, const std::string& dir, const WORDS& words)
        : home_(home), dir_(dir), words_(words) {}

    // Whether devices name their gateway shows only at the last word.
    std::string rule() {
        const std::string plain = write();
        return gateways_.size() > 1 ? write() : plain;
    }
    const std::set<std::string>& gateways() const { return gateways_; }  // after `rule`

private:
    std::string write() {
        rest_ = words_;
        const std::string id = json_quoted(next("ID"));
        const bool is_armed = take("armed");
        const bool is_alarm = is_armed || take("alarm");
        WORDS conditions;
        while (take("when")) conditions.push_back(condition());
        if (is_armed) conditions.push_back(WHILE_ARMED);
        if (!take("then")) command_mistake("\"then\" is missing");
        WORDS actions;
        do {
            actions.push_back(action());
        } while (!rest_.empty());

        std::string json = R"({"id":)" + id + R"(,"name":)" + id + R"(,"enabled":true,)";
        if (is_alarm) json += R"("ruleType":4,)";
        if (!conditions.empty())
            json += R"("matchType":)" + std::string(conditions.size() == 1 ? "1" : "2") +
                    R"(,"conditions":[)" + uni_join(conditions, ',') + "],";
        return json + R"("actions":[)" + uni_join(actions, ',') + "]}";
    }

    bool take(std::string_view word) {
        if (rest_.empty() || rest_.front() != word) return false;
        rest_ = rest_.subspan(1);
        return true;
    }

    std::string next(const std::string& what) {
        if (rest_.empty()) command_mistake(what + " is missing");
        return std::exchange(rest_, rest_.subspan(1)).front();
    }

    // Beside a sub-device, the gateway's id would win.
    std::string entity(const std::string& device) {
        const std::string id = command_device(home_, device);
        const std::string& gw = home_.devices.at(id).gw;
        gateways_.insert(gw);
        return (gateways_.size() > 1 ? R"("parentDevId":)" + json_quoted(gw) + ',' : "") +
               (gw == id ? R"("nodeId":"","entityId":)" : R"("nodeId":)") + json_quoted(id);
    }

    std::string condition() {
        const std::string device = next("DEVICE");
        const std::string dp = next("DP");
        const std::string oper = next("OP");
        if (std::ranges::count(OPERATORS, oper) == 0)
            command_mistake("OP is one of == < <= > >=, not \"" + oper + '"');
        const TYPED_DP_S value = command_dp_value(home_, dir_, device, dp, next("VALUE"));
        if (oper != "==" && !cJSON_IsNumber(json_parse_whole(value.value).get()))
            command_mistake("only numbers go with " + oper);
        return R"({"condType":1,"entityType":1,)" + entity(device) + R"(,"trigger":)" +
               (value.type.is_event ? '1' : '0') + R"(,"expr":[["$dp)" + dp + "\",\"" + oper +
               "\"," + value.value + "]]}";
    }

    std::string action() {
        if (take("wait")) {
            const int64_t seconds = command_number(next("SECONDS"), "SECONDS", 0, DAY_S);
            return R"({"actionExecutor":"delay","executorProperty":{"minutes":")" +
                   std::to_string(seconds / 60) + R"(","seconds":")" +
                   std::to_string(seconds % 60) + "\"}}";
        }
        const std::string device = next("ACTION");
        const std::string dp = next("DP");
        const TYPED_DP_S value = command_dp(home_, dir_, device, dp, next("VALUE"));
        return R"({"actionExecutor":"dpIssue",)" + entity(device) + R"(,"executorProperty":{")" +
               dp + "\":" + value.value + "}}";
    }

    const CLOUD_HOME_S& home_;
    const std::string& dir_;
    const WORDS& words_;
    std::span<const std::string> rest_;
    std::set<std::string> gateways_;
};

// A rule of several gateways goes to their master.
CLOUD_RULE_OPTIONS_S addressee(CLOUD_HOME_S home, const std::set<std::string>& gateways) {
    if (gateways.empty()) return {};
    if (gateways.size() == 1) return {.gateway = *gateways.begin()};
    const std::string master =
        home.clusters[cloud_find_gateway(home, *gateways.begin())->home].master;
    if (master.empty()) command_fail("the gateways have no master yet");
    return {.linkage_type = 2, .gateway = master};
}

void put(StandInCloud& cloud, const std::string& json, const CLOUD_RULE_OPTIONS_S& options,
         std::ostream& out) {
    const std::string id = json_string(json_parse_whole(json).get(), "id");
    if (id.empty()) command_mistake("a rule is a JSON object with an \"id\"");
    command_device(cloud.home(), "gw");
    command_needs_cloud(cloud);
    if (cloud.put_rule(json, options) != 0) command_fail("not sent");
    const std::string code = cloud.wait_takeover(id, TAKEOVER_MS);
    if (code.empty()) command_fail("no answer");
    if (code != CLOUD_RULE_TAKEN) command_fail("the gateway refuses it: " + code);
    out << code << '\n';
}

// Of those that the rule names.
bool has_wifi_device(const CLOUD_HOME_S& home, const std::set<std::string>& gateways) {
    return std::ranges::any_of(home.gateways, [&](const CLOUD_GATEWAY_S& gw) {
        return gw.wifi && gateways.contains(gw.dev_id);
    });
}

// Gateways refuse what they can't do themselves.
void put_for_panels(StandInCloud& cloud, const std::string& json, std::ostream& out) {
    if (cJSON_GetArraySize(cJSON_GetObjectItem(json_parse_whole(json).get(), "conditions")) > 0)
        command_mistake("no gateway switches a Wi-Fi device; only a rule without conditions may");
    command_needs_cloud(cloud);
    if (cloud.put_rule(json, {.tell = false}) != 0) command_fail("not stored");
    out << "a scene for wall panels\n";
}

void do_add(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    const CLOUD_HOME_S home = cloud.home();
    const std::string dir = cloud.dir();
    RuleWriter writer(home, dir, args);
    const std::string json = writer.rule();
    if (has_wifi_device(home, writer.gateways())) return put_for_panels(cloud, json, out);
    put(cloud, json, addressee(home, writer.gateways()), out);
}

void do_json(StandInCloud& cloud, const WORDS& args, std::ostream& out) {
    put(cloud, args[0], {}, out);
}

void needs_rule(const StandInCloud& cloud, const std::string& id) {
    if (!cloud.home().rules.contains(id))
        command_mistake("there is no rule \"" + id + "\"; rules shows them");
    command_needs_cloud(cloud);
}

void do_remove(StandInCloud& cloud, const WORDS& args, std::ostream&) {
    needs_rule(cloud, args[0]);
    if (cloud.remove_rule(args[0]) != 0) command_fail("not sent");
}

void do_run(StandInCloud& cloud, const WORDS& args, std::ostream&) {
    needs_rule(cloud, args[0]);
    if (cloud.run_rule(args[0]) != 0) command_fail("not sent");
}

void do_list(StandInCloud& cloud, const WORDS&, std::ostream& out) {
    for (const auto& [id, rule] : cloud.home().rules)
        out << id << "  " << (rule.code.empty() ? "not taken over" : rule.code) << '\n';
}

}  // namespace

std::string command_rule(const CLOUD_HOME_S& home, const std::string& dir, const WORDS& words) {
    return RuleWriter(home, dir, words).rule();
}

TOPIC_S cloud_rule_commands(StandInCloud& cloud) {
    return {
        "rules: an ACTION is DEVICE DP VALUE, or wait SECONDS; alarm: in every mode",
        {
            {"rule add", "ID [armed|alarm] [when DEVICE DP OP VALUE]... then ACTION...",
             "make a rule, and wait until the gateway has it",
             "rule add dim when gw 1 == true then wait 2 gw 2 10", command_on(cloud, do_add)},
            {"rule json", "TEXT", "the same with any rule",
             R"(rule json {"id":"idle","actions":[{}]})", command_on(cloud, do_json)},
            {"rule remove", "ID", "delete a rule", "rule remove dim", command_on(cloud, do_remove)},
            {"rule run", "ID", "run one that has no conditions", "rule run idle",
             command_on(cloud, do_run)},
            {"rules", "", "the rules, and whether the gateway runs them (200)", "rules",
             command_on(cloud, do_list)},
        },
    };
}
