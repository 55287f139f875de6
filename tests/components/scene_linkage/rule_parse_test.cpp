/*
 * Feeds rule texts to scene_linkage_parse_rule and compares the returned code or the built rule
 * with what is expected. Small builders put one fragment into an otherwise sound rule, so that a
 * case differs from an accepted text in one place. Parsing also records scene names, which one
 * test follows through find and delete. The expression parser is called directly, with a set of
 * conditions that hold. The last test damages sound rules at random and runs whatever the parser
 * still accepts.
 */
#include "scene_linkage/rule/rule_parse.h"

#include "components/scene_linkage/rule_world.h"
#include "runtime/uni_time.h"
#include "scene_linkage/rule/rule_gateways.h"
#include "scene_linkage/rule/scene_name.h"
#include "scene_linkage/run/rule_manager.h"
#include "tests/mutator.h"

namespace {

using RuleParse = Rules;

int code_of(const std::string& text, int linkage_type = LINKAGE_OWN,
            RULE_FROM_E from = RULE_FROM_E::store) {
    PARSED_RULE_S parsed;
    return scene_linkage_parse_rule(text, linkage_type, false, from, parsed);
}

// A disabled rule parses with code 0 but leaves out.rule null, so an empty SCENE_LINKAGE_S stands
// in and a test sees empty fields instead of a crash. EXPECT is used because ASSERT cannot leave a
// function that returns a value.
SCENE_LINKAGE_S parsed(const std::string& text) {
    PARSED_RULE_S out;
    EXPECT_EQ(scene_linkage_parse_rule(text, LINKAGE_OWN, false, RULE_FROM_E::store, out), 0)
        << text;
    return out.rule ? *out.rule : SCENE_LINKAGE_S();
}

// Cases such as hall("'id':7") rely on a member in `more` taking precedence over the builder's own
// member of that name.
std::string hall(const std::string& more) {
    return rule("hall", {DOOR_OPENS}, {LIGHT_ON}, more);
}
std::string with_condition(const std::string& more, const std::string& expr = "'$dp1','==',true") {
    return rule("hall", {when("a", expr, more)}, {LIGHT_ON});
}
std::string with_action(const std::string& executor, const std::string& property,
                        const std::string& more = "") {
    return rule("hall", {}, {act(executor, "b", property, more)});
}
// The 'expr' array given here takes the place of the default comparison of with_condition, as
// entityType 6 carries a point in time and no DP.
std::string at_time(const std::string& point) {
    return with_condition("'entityType':6,'expr':[{" + point + "}]");
}
std::string with_precondition(const std::string& expr) {
    return hall("'preConditions':[{'condType':'timeCheck','expr':{" + expr + "}}]");
}
// The hall rule has one condition, so c1 is the sole valid reference; c0 and c2 fall outside on
// either side.
std::string with_expression(const std::string& expr) {
    return hall("'matchType':3,'expr':'" + expr + "'");
}
std::string nested(size_t depth) {
    return with_expression(std::string(depth, '(') + "c1" + std::string(depth, ')'));
}
std::string member(const std::string& more) {
    return with_action("multiContrilGroup", "{}", "'dpId':1,'parentDevId':'gw2'," + more);
}

// Code 0 means accepted, and many cases sit at a limit. An id may have 20 characters but not 21, a
// rule 255 conditions but not 256, and brackets may nest 32 deep but not 33. The reference
// c18446744073709551617 is 2^64 + 1: a 64-bit counter that wrapped would read it as the valid c1,
// so the case demands that overflow is noticed.
TEST_F(RuleParse, RefusesWhatItCannotRun) {
    // Ends in a comma because each case adds its own 'end'. There '24:00' is a valid end of a day,
    // while at_time refuses it as a moment.
    const std::string custom = "'timeInterval':'custom','loops':'1111111','start':'08:00',";
    const std::string step = "{'dpId':3,'min':0,'max':9,'step':1,";
    const std::pair<std::string, int> cases[] = {
        {'[' + hall("") + ']', 0},
        {"no JSON", -8},
        {"[]", -1},
        {"7", -9},
        {hall("'id':7"), -9},
        {hall("'id':'12345678901234567890'"), 0},
        {hall("'id':'123456789012345678901'"), -3},
        {hall("'actions':{}"), -9},
        {hall("'actions':[]"), -8},
        {hall("'matchType':4"), -9},
        {hall("'matchType':3"), -1},
        {hall("'subMatchType':3"), -9},
        {hall("'subMatchType':1,'statusConditions':[]"), 0},
        {hall("'subMatchType':1,'statusConditions':[" + when("a", "'$dp1'", "'condType':2") + ']'),
         -1},
        {rule("many", TEXTS(255, DOOR_OPENS), {LIGHT_ON}), 0},
        {rule("many", TEXTS(256, DOOR_OPENS), {LIGHT_ON}), -1},

        {with_condition("'condType':7"), -1},
        {with_condition("'entityType':'1'"), -1},
        {with_condition("'trigger':null"), -1},
        {with_condition("'trigger':null,'condType':2", "'$dp1'"), 0},
        {with_condition("'nodeId':null,'entityId':'gw1'"), -1},
        {with_condition("'nodeId':''"), -1},
        {with_condition("", "'$dp0','==',true"), -1},
        {with_condition("", "'$dp256','==',true"), -1},
        {with_condition("", "'$d','==',true"), -1},
        {with_condition("", "'$dp1','!=',true"), -1},
        {with_condition("", "'$dp1',3,true"), -1},
        {with_condition("", "'$dp1','=='"), -1},
        {with_condition("'entityType':13"), -1},
        {with_condition("'entityType':13,'extraInfo':{'timeWindow':-1}"), -1},
        {with_condition("'entityType':13,'extraInfo':{'timeWindow':1,'isNewPIR':false}"), -1},
        {with_condition("'entityType':7,'extraInfo':{'delayTime':5}"), -1},
        {with_condition("'entityType':7,'extraInfo':{'delayTime':'-5'}"), -1},
        {with_condition("'entityType':7,'extraInfo':{'delayTime':'five'}"), -1},

        {at_time("'loops':'0100000','time':'07:30'"), 0},
        {at_time("'loops':'0000000','time':'07:30'"), -1},
        {at_time("'loops':'0000000','time':'07:30','date':'20251301'"), -1},
        {at_time("'loops':'0200000','time':'07:30'"), -1},
        {at_time("'loops':'01','time':'07:30'"), -1},
        {at_time("'loops':'0100000','time':'7:30'"), -1},
        {at_time("'loops':'0100000','time':'07:60'"), -1},
        {at_time("'loops':'0100000','time':'24:00'"), -1},
        {hall("'timeCond':{'loops':1,'sTm':'08:00'}"), -1},
        {hall("'timeCond':{'loops':0,'sTms':1}"), -1},
        {hall("'preConditions':[{'condType':'weather'}]"), 0},
        {hall("'preConditions':{}"), -2},
        {with_precondition(""), -1},
        {with_precondition("'timeInterval':'night'"), -4},
        {with_precondition(custom + "'end':'24:00'"), 0},
        {with_precondition(custom + "'end':900"), -1},
        {with_precondition(custom + "'end':'09:00','monthScope':'11111111111x'"), -1},
        {with_precondition(custom + "'end':'09:00','dateTriggers':[7]"), -1},

        {with_expression(" ( ( C1 ) ) "), 0},
        {with_expression("c1 & c1"), -1},
        {with_expression("&& c1"), -1},
        {with_expression("c1 ||"), -1},
        {with_expression("(c1"), -1},
        {with_expression("c1)"), -1},
        {with_expression("c0"), -1},
        {with_expression("c2"), -1},
        {with_expression("c18446744073709551617"), -1},
        {nested(32), 0},
        {nested(33), -1},

        {with_action("irIssue", "{}"), -1},
        {with_action("dpIssue", "[]"), -1},
        {with_action("dpIssue", "{'300':true}"), -1},
        {with_action("ruleTrigger", "{}"), -1},
        {with_action("delay", "{'minutes':1}"), -1},
        {with_action("delay", "{'minutes':'1','seconds':'-1'}"), -1},
        {with_action("delay", "{'minutes':'','seconds':'ten'}"), -1},
        {with_action("toggle", "{}"), -1},
        {with_action("armedState", "{'mode':'1'}"), -1},
        {with_action("dpStepping", step + "'type':'lower'}"), 0},
        {with_action("dpStep", step + "'type':'up'}"), -1},
        {with_action("deviceGroupDpIssue", "{'cid':'b','ctype':2,'dps':{}}"), -1},
        {member("'dpId':257,'dpProperty':{'type':'bool'}"), -1},
        {member("'dpProperty':7"), -9},
        {member("'dpProperty':{'type':'enum','range':['on',1]}"), -9},
        {member("'dpProperty':{'type':'raw'}"), -920},
    };
    for (const auto& [text, code] : cases) EXPECT_EQ(code_of(text), code) << text;

    // A rule ends with its closing brace, so no proper prefix is complete JSON. The loop stops one
    // short of the full size, since the whole text would return 0; size 0 covers the empty text.
    const std::string whole = hall("");
    for (size_t size = 0; size < whole.size(); ++size)
        EXPECT_EQ(code_of(whole.substr(0, size)), -8) << size;
}

TEST_F(RuleParse, KeepsLargeNumbersWhole) {
    EXPECT_EQ(parsed(hall("")).gmtModified, 1750000000000);
    // 1e300 fits no 64-bit integer, and converting such a double directly is undefined in C++. The
    // test asks just for a positive result, not for a particular limit.
    EXPECT_GT(parsed(hall("'gmtModified':1e300")).gmtModified, 0);
    const auto delay = parsed(with_action("delay", "{'minutes':'100000','seconds':'30'}"));
    // 100000 minutes are 6,000,000,000 ms and 30 seconds add 30,000. The sum exceeds 2^32, so a
    // 32-bit step anywhere in the calculation would show.
    EXPECT_EQ(delay.action_set.at(0).delay_ms, 6'000'030'000);
}

// The matchType 9 would get an enabled rule refused, so code 0 shows that the body of a disabled
// one is not judged. The id and time are kept in PARSED_RULE_S itself and stay readable while
// `rule` is null.
TEST_F(RuleParse, ADisabledRuleHasOnlyItsIdAndTime) {
    PARSED_RULE_S out;
    ASSERT_EQ(scene_linkage_parse_rule(hall("'enabled':false,'matchType':9"), 0, false,
                                       RULE_FROM_E::store, out),
              0);
    EXPECT_EQ(out.id, "hall");
    EXPECT_EQ(out.gmtModified, 1750000000000);
    EXPECT_FALSE(out.rule);
    // The number 0 is not the JSON value false, so this rule counts as enabled. Were it disabled,
    // parsed() would return an empty id.
    EXPECT_EQ(parsed(hall("'enabled':0")).id, "hall");
}

TEST_F(RuleParse, AGatewayWinsOverTheNodeId) {
    // The condition comes with nodeId "a". The entityId replaces it when it names a gateway, as
    // gw1, gw2 and gw4 do, or when nodeId is empty; 'far-away' is neither case, so "a" stays.
    const std::pair<const char*, const char*> cases[] = {
        {"'entityId':'far-away'", "a"}, {"'entityId':'x','nodeId':''", "x"},
        {"'entityId':'gw1'", "gw1"},    {"'entityId':'gw2'", "gw2"},
        {"'entityId':'gw4'", "gw4"},
    };
    for (const auto& [more, cid] : cases)
        EXPECT_EQ(parsed(with_condition(more)).cond_set->conditions[0].dp_exp.cid, cid) << more;
}

// The membership check needs both a cluster rule and the cloud as its source. Each text is
// therefore parsed three times: strictly with its own code, then as an own rule and as a stored
// cluster rule, both of which must give 0.
TEST_F(RuleParse, StrictlyARuleOfTheClusterNamesOnlyMembers) {
    const auto status = [](const std::string& gw) {
        return hall("'subMatchType':2,'statusConditions':[" +
                    when("x", "'$dp1','==',true", "'parentDevId':'" + gw + "'") + ']');
    };
    const std::pair<std::string, int> cases[] = {
        {with_condition("'parentDevId':'gw2'"), 0},
        {with_condition("'parentDevId':'gw4'"), -1},
        {with_action("toggle", "{'1':0}", "'parentDevId':'gw4'"), -8},
        {status("gw1"), 0},
        {status("gw2"), 0},
        {status("gw3"), -4},
        {status("gw4"), -1},
    };
    for (const auto& [text, code] : cases) {
        EXPECT_EQ(code_of(text, LINKAGE_CLUSTER, RULE_FROM_E::cloud), code) << text;
        EXPECT_EQ(code_of(text, LINKAGE_OWN, RULE_FROM_E::cloud), 0) << text;
        EXPECT_EQ(code_of(text, LINKAGE_CLUSTER), 0) << text;
    }
}

TEST_F(RuleParse, ANameStandsForTheNewestScene) {
    // Until the app is marked as inited, a name check returns -4 and parsing a scene records no
    // name, so "early" is not found.
    EXPECT_EQ(scene_linkage_name_check("good-night"), -4);
    parsed(rule("early", {}, {LIGHT_ON}, "'name':'early'"));
    EXPECT_EQ(scene_linkage_name_find("early"), "");

    scene_linkage_set_app_inited(1);
    EXPECT_EQ(scene_linkage_name_check("good-night"), 0);
    EXPECT_EQ(scene_linkage_name_check(std::string(128, 'x')), -2);
    parsed(rule("s1", {}, {LIGHT_ON}, "'name':'Movie Time'"));
    parsed(rule("s2", {}, {LIGHT_ON}, "'name':'movietime'"));
    // Neither of the next two may take the name: hall has a condition and so is no plain scene,
    // and s3 belongs to the cluster. Otherwise the search below would not give s2.
    parsed(hall("'name':'movietime'"));
    code_of(rule("s3", {}, {LIGHT_ON}, "'name':'movietime'"), LINKAGE_CLUSTER);
    // Names are compared without regard to case and spaces, so "Movie Time" and "movietime" are
    // one name, and s2 took it over from s1. Deleting s2 does not bring s1 back.
    EXPECT_EQ(scene_linkage_name_find("Movie Time"), "s2");
    EXPECT_EQ(scene_linkage_name_del(LINKAGE_OWN, "s2"), 0);
    EXPECT_EQ(scene_linkage_name_find("movietime"), "");
}

// Precedence differs from C++. Within one bracket level, the operands joined by && go into a
// single list that must hold as a whole, even across an ||. So "c1 && c2 || c3 && c4" fails with
// just c1 and c2 ready and needs all four, while "(c1&&c2)||(c3&&c4)" holds with c3 and c4,
// because each bracket is a level with its own list.
TEST(RuleExpression, ALevelHasOneListOfWhatMustAllHold) {
    const struct {
        const char* text;
        std::string_view ready;
        bool holds;
    } cases[] = {
        {"c1 && (c2 || c3)", "13", true},       {"c1 && (c2 || c3)", "23", false},
        {"c1 || c2 && c3", "1", true},          {"c1 || c2 && c3", "2", false},
        {"c1 || c2 && c3", "23", true},         {"c1 && c2 || c3 && c4", "12", false},
        {"c1 && c2 || c3 && c4", "1234", true}, {"(c1&&c2)||(c3&&c4)", "34", true},
        {"(c1) && (c2)", "1", false},           {"((C2))", "2", true},
    };
    for (const auto& c : cases) {
        EXEP_S exep;
        ASSERT_EQ(scene_linkage_exep_parse(c.text, 4, exep), 0) << c.text;
        // Conditions are indexed from 0 but written from 1: index 0 looks for '1', which stands
        // for c1.
        const auto is_ready = [&](size_t i) { return c.ready.find(char('1' + i)) != c.ready.npos; };
        EXPECT_EQ(scene_linkage_exep_holds(exep, is_ready), c.holds) << c.text << ' ' << c.ready;
    }
}

// What is taken also runs.
TEST_F(RuleParse, SurvivesSpoiltInput) {
    const TEXTS conditions = {
        DOOR_OPENS,
        when("a", "'$dp3','>',5"),
        when("a", "'$dp4','==','pir'", "'entityType':13,'extraInfo':{'timeWindow':1}"),
        when("a", "'$dp1','==',true", "'entityType':7,'extraInfo':{'delayTime':'5'}"),
        when("a", "'$dp5'", "'condType':2"),
        when("a", "",
             "'entityType':6,'expr':[{'loops':'0000000','time':'12:01','date':'20250615'}]"),
    };
    const TEXTS actions = {
        set("b", "{'1':true,'3':7,'5':'text'}"),
        act("delay", "", "{'minutes':'0','seconds':'1'}"),
        act("toggle", "b", "{'1':'toggle'}"),
        act("dpStepping", "b", "{'dpId':3,'min':0,'max':9,'step':1,'type':'lower'}"),
        act("deviceGroupDpIssue", "b", "{'cid':'b','ctype':2,'mbid':'7','dps':{'1':true}}"),
        act("ruleTrigger", "b", "{}", "'entityId':'other'"),
        act("multiContrilGroup", "b", "{}",
            "'dpId':4,'parentDevId':'gw1','dpProperty':{'type':'enum','range':['none','pir']}"),
    };
    // The last entry consists of two adjacent literals that the compiler joins, so a comma between
    // them would split one precondition into two broken texts.
    const TEXTS more = {
        "'matchType':1,'name':'hall'",
        "'matchType':3,'expr':'(c1 || c2) && c1'",
        "'subMatchType':1,'statusConditions':[" + when("c", "'$dp3','<',5") + ']',
        "'timeCond':{'loops':127,'sTm':'08:00','eTm':'20:00'}",
        "'preConditions':[{'condType':'timeCheck','expr':{'timeInterval':'custom',"
        "'loops':'1111111','start':'08:00','end':'24:00','monthScope':'111111111111'}}]",
    };
    uni_time_set(SUNDAY_NOON, true);
    report("b", "{'1':false,'3':5}");
    fuzz(
        [&](Mutator& mutate) {
            // Two conditions are needed, because one of the extras refers to both c1 and c2. The
            // text is sound before mutate.json damages it.
            const std::string sound =
                rule("hall", {mutate.pick(conditions), mutate.pick(conditions)},
                     {mutate.pick(actions), mutate.pick(actions)}, mutate.pick(more));
            PARSED_RULE_S out;
            if (scene_linkage_parse_rule(mutate.json(sound), LINKAGE_OWN, false, RULE_FROM_E::store,
                                         out) != 0 ||
                !out.rule)
                return false;
            (void)scene_linkage_rule_update_single(out.rule, LINKAGE_OWN);
            // The first report sets values that the second one changes, so that conditions waiting
            // for a change get one.
            report_only("a", "{'1':false,'3':0,'4':'none'}");
            report_only("a", "{'1':true,'3':9,'4':'pir','5':'x'}");
            (void)scene_linkage_rule_scene_execute(out.id);
            settle();
            // Six seconds outlast the one-second delay action, even when it was picked twice, so
            // later actions run within this round.
            pass(6000, 6000);
            (void)scene_linkage_rule_delete_all(LINKAGE_OWN);
            // Tells fuzz whether the round had any effect, since a refused or disabled rule
            // returned false above. The rules were deleted just before, so the next round starts
            // without them.
            return !take_notes().empty();
        },
        200);
}

}  // namespace
