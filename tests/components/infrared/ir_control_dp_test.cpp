#include "infrared/ir_control_dp.h"

#include <gmock/gmock.h>

#include "infrared/rf_control.h"
#include "runtime/json_ptr.h"
#include "smart_frame/dp_command.h"
#include "tests/mutator.h"

namespace {

using testing::ElementsAre;

std::vector<std::string> told;

void tell_pulses(std::span<const TY_IR_TIMECODE_S> keys) {
    for (const TY_IR_TIMECODE_S& key : keys) {
        std::string line = std::to_string(key.send_count) + "x at " + std::to_string(key.feq) + ':';
        for (const uint16_t timing : key.timings) line += ' ' + std::to_string(timing);
        told.push_back(line);
    }
}

class ControlDp : public testing::Test {
protected:
    void SetUp() override {
        const auto study = [](IR_STUDY_E mode, const IR_DEV_PAIR_S& pair) {
            told.push_back("study " + std::to_string(mode) + ' ' + pair.devid + ' ' +
                           pair.vir_devid);
        };
        const auto send = [](std::span<const TY_IR_SEND_KEY_S> keys, const IR_DEV_PAIR_S&) {
            told.push_back("send " + std::to_string(keys.size()));
        };
        ASSERT_EQ(rori_ir_control_sever_init({study, send}), 0);
        ASSERT_EQ(rori_ir_timecode_sever_init(
                      {[](IR_STUDY_E mode) { told.push_back("here " + std::to_string(mode)); },
                       tell_pulses, [](const std::string& command) { told.push_back(command); },
                       [](auto keys, const std::string&) { tell_pulses(keys); }}),
                  0);
        ASSERT_EQ(rori_rf_control_sever_init(
                      {[](RF_STUDY_E mode) { told.push_back("rf " + std::to_string(mode)); },
                       [](const std::string& command, RF_INFO_E kind) {
                           told.push_back(std::to_string(kind) + command);
                       }}),
                  0);
    }

    static std::vector<std::string> command(const std::string& text) {
        EXPECT_EQ(rori_ir_control_dp_hook(201, JSON_PTR(cJSON_CreateString(text.c_str())).get()),
                  DP_SPECIAL_DONE);
        return std::exchange(told, {});
    }
};

const std::string CODES = R"({"control":"send_ir","ver":"3","delay":300,"head":"h",)";
constexpr char BITS[] = R"({"cnt":2,"data":"A0"})";

std::string by_rule(const std::string& rule, const std::string& key = BITS, int size = 1) {
    return R"({"control":"send_ir","ver":"4","feq":40000,"delay":5,"size":)" +
           std::to_string(size) + R"(,"rule":)" +
           json_quoted(R"({"log0":[1,2],"log1":[1,3],)" + rule + '}') + R"(,"key1":)" + key + '}';
}

TEST_F(ControlDp, ReachesTheCallbacksOfItsVersion) {
    std::string twelve = CODES + R"("key_num":12)";
    for (int i = 1; i <= 12; i++)
        twelve += ",\"key" + std::to_string(i) + R"(":{"data_type":0,"data":"01@"})";
    const std::pair<std::string, const char*> cases[] = {
        {R"({"control":"study","ver":"3","devid":"b","vir_devid":"v"})", "study 0 b v"},
        {R"({"control":"study_exit"})", "here 1"},
        {R"({"control":"irlib_download","ver":"9"})", R"({"control":"irlib_download","ver":"9"})"},
        {twelve + '}', "send 10"},
        {R"({"control":"send_ir","type":0,"key2":"1KCOU Ef//"})", "1x at 38000: 9000 4500 65000"},
        {by_rule(R"("tl":9,"dl":6,"fl":[{"o":0,"v":[90,45]},{"o":8,"v":[7]}])"),
         "2x at 40000: 90 45 1 3 1 2 1 3 7"},
        {by_rule(R"("tl":3,"dl":6)"), "2x at 40000: 1 3 0"},
        {by_rule(R"("tl":9,"dl":6)", R"({"stu":true,"data":"KCOUEQ=="})"),
         "1x at 38000: 9000 4500"},
        {R"({"rf_type":1,"control":"rf_shortstudy"})", "rf 2"},
        {R"({"rf_type":1,"control":"send_pair"})", R"(1{"control":"send_pair"})"},
    };
    for (const auto& [text, heard] : cases) EXPECT_THAT(command(text), ElementsAre(heard)) << text;
    EXPECT_EQ(rori_ir_control_dp_hook(205, nullptr), 0);
}

TEST_F(ControlDp, CallsNobodyForWhatIsUnsound) {
    const std::string cases[] = {
        "",
        "[1]",
        R"({"control":7})",
        R"({"control":"study","ver":"4"})",
        R"({"rf_type":1})",
        CODES + R"("key_num":0})",
        CODES + R"("key_num":-3})",
        CODES + R"("key_num":2,"key1":{"data_type":0,"data":"01@"}})",
        CODES + R"("key_num":1,"key1":{"data_type":"0","data":"01@"}})",
        CODES + R"("key_num":1,"key1":{"data_type":2,"data":"!"}})",
        CODES + R"("key_num":1,"key1":{"data_type":2,"data":")" + std::string(2732, 'A') + "\"}}",
        R"({"control":"send_ir","type":1,"key1":"1KCOUEQ=="})",
        R"({"control":"send_ir","type":0,"key1":"001@"})",
        R"({"control":"send_ir","type":0,"key1":7})",
        by_rule(R"("tl":9,"dl":6)", BITS, 0),
        by_rule(R"("tl":9,"dl":6)", BITS, INT32_MAX),
        by_rule(R"("tl":1025,"dl":6)"),
        by_rule(R"("tl":-1,"dl":6)"),
        by_rule(R"("tl":99,"dl":18)"),
        by_rule(R"("tl":9,"dl":6,"fl":[{"o":8,"v":[1,2]}])"),
        by_rule(R"("tl":9,"dl":6,"fl":[{"o":-1,"v":[1]}])"),
        by_rule(R"("tl":9,"dl":6,"fl":[{"o":2147483647,"v":[1]}])"),
        by_rule(R"("tl":9,"dl":6)", R"({"data":"A0"})"),
    };
    for (const std::string& text : cases) EXPECT_THAT(command(text), testing::IsEmpty()) << text;
}

TEST_F(ControlDp, ACodeOfABadLengthEndsTheLearning) {
    EXPECT_EQ(rori_ir_study_code_report("b", std::vector<uint8_t>(2048)), -1);
    EXPECT_EQ(rori_ir_study_timings_report({}), -1);
    EXPECT_EQ(rori_rf_study_code_report(std::vector<uint8_t>(8), 8), -1);
    EXPECT_THAT(told, ElementsAre("study 1 b ", "here 1", "rf 1"));
}

TEST(RfControl, ReadsTheKeysOfACommand) {
    std::vector<TY_RF_KEY_S> keys;
    ASSERT_EQ(rori_rf_data_analysis(R"({"control":"send_cmd","feq":433,"rate":9,"key3":{},)"
                                    R"("key1":{"code":"A1b2","times":3,"delay":4,"intervals":5}})",
                                    keys),
              0);
    EXPECT_THAT(keys, ElementsAre(testing::FieldsAre(ElementsAre(0xA1, 0xB2), 3, 433, 9, 4, 5)));
    ASSERT_EQ(rori_rf_data_analysis(R"({"control":"rfstudy_send","key1":{"code":"AQI="}})", keys),
              0);
    EXPECT_THAT(keys.at(0).code, ElementsAre(1, 2));
    EXPECT_EQ(rori_rf_data_analysis(R"({"control":"send_cmd"})", keys), RF_NO_KEY);
    EXPECT_EQ(rori_rf_data_analysis(R"({"control":"send_cmd","key1":{}})", keys), RF_NO_MEMBER);
}

TEST_F(ControlDp, SurvivesSpoiltInput) {
    const std::string rule = R"("tl":9,"dl":6,"fl":[{"o":0,"v":[90,45]},{"o":8,"v":[7]}])";
    const std::string commands[] = {
        R"({"control":"study","ver":"3","devid":"b","vir_devid":"v"})",
        CODES + R"("key_num":2,"key1":{"data_type":0,"data":"01@"},)"
                R"("key2":{"data_type":2,"data":"KCOUEQ=="}})",
        R"({"control":"send_ir","type":0,"head":"020ED800000000000500140014003C00961130",)"
        R"("delay":300,"key1":"001%$0003A0@^","key2":"1KCOUEf//"})",
        by_rule(rule),
        by_rule(rule, R"({"stu":true,"data":"KCOUEQ=="})"),
        R"({"rf_type":1,"control":"send_cmd","feq":433,"rate":9,)"
        R"("key1":{"code":"A1b2","times":3,"delay":4,"intervals":5}})",
    };
    fuzz([&](Mutator& mutate) {
        const std::string text = mutate.json(mutate.pick(commands));
        std::vector<TY_RF_KEY_S> keys;
        (void)rori_rf_data_analysis(text, keys);
        return !command(text).empty();
    });
}

}  // namespace
