// Translation files as they may come: whole, broken in one place, cut off.
#include "components/dp_engine/translation_world.h"
#include "dp_engine/translate/transition_engine_inf.h"
#include "rori_z3/hooks/scripts.h"
#include "runtime/json_ptr.h"
#include "runtime/uni_codec.h"
#include "tests/mutator.h"

namespace {

using TransFile = Translation;

// The sections that a file has, or why it is refused.
std::string sections_of(const std::string& text) {
    TRANS_FILE_PTR file;
    if (const int ret = trans_file_parse(text, KEY, file); ret != 0) return std::to_string(ret);
    const ZG_PRO_DATA_T& data = file->pro_data;
    return std::to_string(file->down_list.size()) + '/' + std::to_string(file->up_list.size()) +
           (file->mt_des ? " des" : "") + (file->subscribe_list.empty() ? "" : " subs") +
           (file->read_table.empty() ? "" : " names") + ' ' + (data.EPs.error ? "" : "E") +
           (data.RTable.error ? "" : "R") + (data.WTable.error ? "" : "W") +
           (data.CTable.error ? "" : "C");
}

TEST_F(TransFile, IsRefusedOrLosesOnlyWhatIsBroken) {
    const std::string whole = "3/4 des ERWC", head = R"("VID":)";
    const auto groups = [&](int count, int members) {
        std::string list;
        while (count--)
            list += R"({"Min":0,"Max":9,"SType":2,"Member":[{"EPID":1,"CID":6,"SID":0}],"Cnt":)" +
                    std::to_string(members) + (count ? "}," : "}");
        return R"("SList":[)" + list + "]," + head;
    };
    const auto names = [&](int room, const std::string& name) {
        return R"("MTRTNum":)" + std::to_string(room) +
               R"(,"MTRT":[{"EPID":1,"CID":6,"AIDs":[{"AID":0,"AType":4,"AName":"on"},)" +
               R"({"AID":1,"AType":4,"AName":)" + name + "}]}]," + head;
    };
    const struct {
        std::string from, to, sections;
    } cases[] = {
        {R"("FVer")", R"("fver")", whole},
        {R"("VID":43981)", R"("VID":"1")", "-9"},
        {R"("ClusterDP":)", R"("ClusterDP":[{"Direct":3}],"x":)", "-1"},
        {R"("Direct":1,)", "", "2/4 des ERWC"},
        {R"("SType":1)", R"("SType":4)", "-1"},
        {R"("Act":5)", R"("Act":7)", "-1"},
        {R"("Act":5)", R"("Act":6)", whole},
        {R"("MType":1)", R"("MType":2)", "-1"},
        {R"("CID":6)", R"("CID":1e300)", "-1"},
        {R"("EType":1)", R"("EType":7)", "-1"},
        {R"("Exp":)", R"("Exp":"x","y":)", "-1"},
        {R"("MFmt":"[)", R"("MFmt":"[[)", whole},
        {R"("Data":"{)", R"("Data":"{{)", whole},
        {R"("FMap":0)", R"("FMap":0,"AIDs":[{"AID":0,"AType":3,"Adft":1}])", whole},
        {R"("FMap":0)", R"("FMap":null)", "3/4 ERWC"},
        {head, groups(50, 1), "3/4 des subs ERWC"},
        {head, groups(51, 1), whole},
        {head, groups(1, 2), whole},
        {head, names(2'000'000'000, R"("x")"), "3/4 des names ERWC"},
        {head, names(1, R"("x")"), "-1"},
        {head, names(2, "7"), "-1"},
        {R"(\"Num\":1)", R"(\"Num\":2)", "3/4 des EWC"},
        {R"(\"0500\")", "5", "3/4 des ERC"},
        {R"("ProData":"{)", R"("ProData":"{{)", "3/4 des "},
    };
    EXPECT_EQ(sections_of(MISTER_FILE), whole);
    for (const auto& c : cases)
        EXPECT_EQ(sections_of(changed(MISTER_FILE, c.from, c.to)), c.sections) << c.to;
    EXPECT_EQ(sections_of(file_of(std::vector<RULE_S>(100))), "100/100 ");
    EXPECT_EQ(sections_of(file_of(std::vector<RULE_S>(101))), "-1");
}

TEST_F(TransFile, TheBuiltInOneIsLoadedAndNotCounted) {
    const TRANS_FILE_PTR file = transition_file_map_find_by_file_key("scene_local_2");
    ASSERT_TRUE(file);
    EXPECT_EQ(gw_matter_trans_file_count(), 0);
    EXPECT_EQ(file->mt_des->EPs.at(0).clusters.at(0).accepted.size(), 3U);
    EXPECT_TRUE(JSON_PTR(cJSON_Parse(file->mt_des->Basic.c_str())));
    MATTER_FRAMES frames;
    ASSERT_EQ(transition_eng_obj_dp_to_frame(*file, {.dps = dps_of("1=b1")}, frames), 0);
    EXPECT_EQ(frames.at(0).cmd, 1U);
}

TEST_F(TransFile, KeepsDefaultsByTheirTypeAndNamesReportedAttributes) {
    std::string text =
        changed(MISTER_FILE, R"("FMap":0)",
                R"("FMap":0,"AIDs":[{"AID":0,"AType":5,"Adft":70000},)"
                R"({"AID":1,"AType":0,"Adft":255},{"AID":2,"AType":12,"Adft":"ab"}])");
    text =
        changed(text, "{",
                R"({"MTRTNum":2,"MTRT":[{"EPID":1,"CID":8,"AIDs":[{"AID":0,"AType":4,"AName":"l"},)"
                R"({"AID":16,"AType":1,"AName":"t"}]}],)");
    TRANS_FILE_PTR file;
    ASSERT_EQ(trans_file_parse(text, KEY, file), 0);
    const auto& attrs = file->mt_des->EPs.at(0).clusters.at(0).attrs;
    ASSERT_EQ(attrs.size(), 3U);
    EXPECT_EQ(attrs[0].default_number, 70000 & 0xFFFF);
    EXPECT_EQ(attrs[1].default_number, -1);
    EXPECT_EQ(attrs[2].default_text, "ab");

    const MATTER_FRAME_T frame = {
        .cid = 8,
        .ep = 1,
        .subTp = MT_ATTRIBUTE,
        .attrs = {{0, 0, {{127}}}, {16, 0, {{0xFE, 0xFF}}}, {17, 0, {{1}}}}};
    TRANS_DPS_S dps;
    std::string named;
    EXPECT_EQ(transition_eng_frame_to_dp(*file, {&frame, 1}, dps, &named), 0);
    EXPECT_EQ(named, R"({"l":127},{"t":65534})");
}

// The sanitizers judge the second half.
TEST_F(TransFile, NoCutPassesAndNoNumberDoesHarm) {
    tal_log_set_level(LOG_LEVEL_ERR);
    const std::string whole = MISTER_FILE;
    for (size_t size = 0; size < whole.size(); ++size)
        ASSERT_EQ(sections_of(whole.substr(0, size)), "-8") << size;

    int taken = 0;
    for (size_t at = 0; (at = whole.find_first_of(":[", at)) != whole.npos;) {
        const size_t digits = whole.find_first_not_of("0123456789", at + 1) - (at + 1);
        for (const char* number : {"-1", "0", "256", "1e300"}) {
            const std::string text = std::string(whole).replace(at + 1, digits, number);
            if (!digits || transition_file_map_create_node(text, KEY) != 0) continue;
            ++taken;
            rori_z3_lua_dev_config(DEV);
            command("1=b1 2=v500 3=e1", DTT_SCT_MNC, "65535");
            for (const uint32_t cluster : {0x0006U, 0x0008U, 0x0405U})
                report(cluster, "0000 20 01");
            report(0xABCD0008, "0040 30 83");
        }
        ++at;
    }
    EXPECT_GT(taken, 300);
}

// A file with one rule of any kind, or the whole one; then values go through it.
TEST_F(TransFile, SurvivesSpoiltInput) {
    const char* expands[] = {"",
                             R"({"map":[{"dpV":0,"mtV":-1},{"dpV":1,"mtV":70000}]})",
                             R"({"byte":2,"bit":3})",
                             R"({"dp":[{"t":1,"v":5},{"t":1,"v":7}]})",
                             R"({"1":"(num*4-1)/10%7<<2","2":"num*-1.5+0x1f"})",
                             R"({"subMap":[{"dpV":0,"mtV":1}]})",
                             R"({"HEX":{"in":"0000000001","out":"a1B2"}})"};
    const char* formats[] = {"", "4:1*", "4:1 5:2*", "2:4*", "12:0*", "16:-1*"};
    const std::string commands[] = {"b1", "v500", "t016803e803e8", "e1", "m3", "rA1B2"};  // by type
    know("1=b1 2=e1 3=e0 4=e1 5=t000100020064");
    fuzz([&](Mutator& mutate) {
        RULE_S rule = {.dp = int(1 + mutate.below(5)),
                       .type = int(mutate.below(std::size(commands))),
                       .func = int(mutate.below(23) + (mutate.one_in(3) ? 1000 : 0)),
                       .fields = mutate.pick(formats),
                       .kind = int(1 + mutate.below(2))};
        if (mutate.one_in(2)) rule.func = 0, rule.expand = int(mutate.below(std::size(expands)));
        rule.data = mutate.one_in(2) ? mutate.json(expands[rule.expand]) : expands[rule.expand];
        std::string file = mutate.one_in(4) ? MISTER_FILE : file_of({rule});
        if (!mutate.one_in(4)) file = mutate.json(file);
        if (transition_file_map_create_node(file, KEY) != 0) return false;

        const auto spoilt = [&](const char* hex) {
            return uni_hex_to_ascs(mutate.bytes(uni_ascs_to_hex(hex)));
        };
        rori_z3_lua_dev_config(DEV);
        command("1=b1 2=v-2147483648 3=e1");
        command(std::to_string(rule.dp) + '=' + commands[rule.type]);
        command("5=t" + spoilt("05464601016803e801f400000000"));
        hears(6, 1, spoilt("7FFE0000FE"), false);
        report(6, spoilt("01002001010042023061"));
        report(0x0008, spoilt("0000207F"));
        report(0x125DFC01, spoilt("0000410F01010101090002AABB050303616263"));
        return true;
    });
}

}  // namespace
