// What the gateway makes of the frames of an installer's tool, and of a stranger's.
#include "hex_bytes.h"
#include "lan/gw_ty_lan_frame.h"
#include "runtime/bytes.h"
#include "runtime/uni_codec.h"
#include "tests/home/installer_fixture.h"
#include "tests/mutator.h"
#include "tools/cloud/cloud_answers.h"
#include "tools/cloud/mister_file.h"

namespace {

using testing::HasSubstr;

constexpr char FORMAT[] = "data format error";
constexpr char INNER[] = "inner process failed";
constexpr char REFUSED[] = "engr lan ext cmd return failed";

std::string products(const std::string& pid, const std::string& schema_id = "own",
                     const std::string& schema = CLOUD_DEFAULT_SCHEMA) {
    return R"({"products":[{"pid":)" + json_quoted(pid) + R"(,"schemaId":)" +
           json_quoted(schema_id) + R"(,"schema":)" + json_quoted(schema) + "}]}";
}

struct ROW_S {
    uint32_t type;
    std::string text;
    int word;
    std::string reply = {};  // a part of it
};

class InstallerAgent : public InstallerTest {
protected:
    void SetUp() override { ASSERT_TRUE(open() && start_site()); }

    void expect(const std::vector<ROW_S>& rows) {
        for (const auto& [type, text, word, reply] : rows) {
            const PHONE_ANSWER_S answer = tool_.request(type, text, HOME_WAIT_MS);
            EXPECT_EQ(answer.word, word) << type << ' ' << text.substr(0, 200);
            EXPECT_THAT(answer.text, HasSubstr(reply)) << type << ' ' << text.substr(0, 200);
        }
    }
    bool obeys_tool(int value) {
        return tool_.set("", 2, std::to_string(value)) == TOOL_DONE &&
               cJSON_GetNumberValue(tool_.wait_report("", 2).get()) == value;
    }
    // Whether it is done; the gateway must go on in any case.
    bool survives(uint32_t type, const std::string& text) {
        (void)tool_.send(type, text);  // no envelope takes what is no JSON
        EXPECT_EQ(tool_.request(ENGR_FRM_DEV_LIST, {}, HOME_WAIT_MS).word, 0) << "after " << type;
        return tool_.wait_reply(type, 0).word == 0;
    }
    static std::map<std::string, std::string> files_in(const char* folder, const char* ending) {
        std::map<std::string, std::string> files;
        std::error_code error;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, error))
            if (entry.path().string().ends_with(ending))
                files[entry.path()] = file_text(entry.path());
        return files;
    }
};

TEST_F(InstallerAgent, SpeaksTheBytesOfTheProtocol) {
    const JSON_PTR heard = phone_hear_broadcast(LAN_NAMESPACE, HOME_WAIT_MS, [](auto bytes) {
        std::string text;
        return JSON_PTR(gw_ty_lan_frame_unpack(bytes, text) == 0 ? cJSON_Parse(text.c_str())
                                                                 : nullptr);
    });
    EXPECT_EQ(json_string(heard.get(), "gwId"), GATEWAY_UUID);
    EXPECT_EQ(json_string(heard.get(), "productKey"), "homeinstaller001");

    PhoneLink link(LAN_FORM_CRC, LAN_FORM_CODE_CRC, "");
    ASSERT_EQ(link.connect(LAN_NAMESPACE, GATEWAY_IP), 0);
    link.send_raw(
        from_hex("000055aa 00000001 0000000a 00000018 8a3eaef22f5054360b3a900e19e2016c "
                 "da35207f 0000aa55"));
    std::string reply;
    ASSERT_EQ(lan_ecb_decrypt(from_hex("cf7e4d28ee2ba27a99d9943e1c550604"),
                              link.take(ENGR_FRM_QUERY).value().payload, reply),
              0);
    EXPECT_THAT(reply, HasSubstr("devid not found"));

    ASSERT_TRUE(begin());
    tool_.send_unsealed(
        ENGR_FRM_COMMAND,
        from_hex("332e33 00000000 00000003 00000001 d51b465c181813652508d00a47997fb5"
                 "c66290ec9f9b8fbb709a24cd164d5f70 3623b9955ddc2115b373427ec601963b"));
    EXPECT_TRUE(cJSON_IsTrue(tool_.wait_report("", 1).get()));
    EXPECT_THAT(tool_.fetch_log().value_or(""), testing::StartsWith("\x1f\x8b"));
}

TEST_F(InstallerAgent, AnswersEachRequestBeforeAndAfterTheBind) {
    const std::string own = "homeinstaller001";
    const std::vector<ROW_S> always = {
        {0x0C, R"({"token":"x"})", 1, "engineer mode cannot bind"},
        {0x0A, R"({"cid":"nobody"})", 1, "devid not found"},
        {0x0A, "[}", 1, FORMAT},
        {0x0E, R"({"type":0,"time":-1})", 1, FORMAT},
        {0x0E, R"({"type":"0","time":1})", 1, FORMAT},
        {0x0F, R"({"ssid":"home","passwd":)" + json_quoted(SITE_PASSWORD) + '}', 0},
        {0x0F, R"({"ssid":7})", 1, FORMAT},
        {0x11, R"({"gid":"7"})", 1, FORMAT},
        {0x13, "{}", 1, FORMAT},
        {0x20, R"({"stdTimeZone":"+01:00","timeStamp":1750000000})", 0},
        {0x20, R"({"stdTimeZone":"east","timeStamp":1750000000})", 1, "sync time errror"},
        {0x22, R"({"data":{"reqType":"other"}})", 1, "reqType is not register"},
        {0x22, R"({"data":7})", 1, "json data error"},
        {0x22, R"({"data":{"reqType":"bind_panel_scene","dp_id":1}})", 1, REFUSED},
        {0x40, R"({"reqType":"other"})", 1, "reqType is not support"},
        {0xE0, "", 1, "online_dev and offline_dev is null"},
        {0xE2, "{}", 1, "do not have totalCount"},
        {0xE2, R"({"totalCount":1})", 1, "do not have lastGmtModified"},
        {0xE2, R"({"totalCount":1,"gmtModified":5,"rules":[{}]})", 1, "update scene error"},
        {0xE5, R"({"cid":"x","firmwareType":10,)" + installer_describe("a", "1.0.0") + '}', 1,
         "device not found"},
        {0xE6, R"({"cid":"x","firmwareType":19})", 1, "file_size is zero"},
        {0xFA, '{' + installer_describe("a", "1.0.0") + '}', 0, R"("softVer":"1.0.0")"},
        {0xFA, '{' + installer_describe("", "1.0.0") + '}', 1, FORMAT},
        {0xFA, '{' + installer_describe("a", "1.0.0.0.0.0") + '}', 1, FORMAT},
        {0xFA, R"({"swVer":"1.0.0","fileSize":1,"fileMd5":"00"})", 1, FORMAT},
        {0xF0, "{}", 1, "Json Parse Fails"},
        {0xF0, products("other"), 1, INNER},
        {0xF0, products(own, ""), 1, INNER},
        {0xF0, products(own, "0123456789abcdefg"), 1, INNER},
        {0xF0, products(own, "own", "[{"), 1, INNER},
        {0xF1, "", 0, R"({"products":[]})"},
        {0xF2, "{}", 1, FORMAT},
        {0xF2, R"({"cid":"a\"b"})", 0, R"("a\"b")"},
        {0xF5, "[}", 1, "parse data error"},
        {0xF6, R"({"a":")" + std::string(1 << 20, 'x') + R"("})", 0},
        {0xF7, "", 0, R"(xx"})"},
        {0xF8, "{}", 1, R"("cid":"xxxxxx")"},
        {0xFC, R"({"channel":27})", 1, "set channel error"},
        {0xFD, "", 0, R"({"channel":)"},
    };
    expect(always);
    ASSERT_TRUE(connect() && !tool_.is_bound());
    expect({{0xF0, products(own), 0, R"({"channel":)"}});
    expect(always);
    expect({{0x07, R"({"dps":7})", 1, FORMAT},
            {0xF0, products(own, "second"), 0},
            {0xE2, R"({"totalCount":0})", 0},
            {0xFC, R"({"channel":20})", 0}});
    EXPECT_TRUE(eventually([&] { return tool_.request(0xFD).text == R"({"channel":20})"; }));
    EXPECT_TRUE(home_.power_cut() && connect() && obeys_tool(5));

    EXPECT_EQ(tool_.request(ENGR_FRM_UNACTIVE), TOOL_DONE);
    EXPECT_TRUE(tool_.wait_closed(HOME_WAIT_MS));
    EXPECT_TRUE(eventually([&] { return connect() && !tool_.is_bound(); }));
    EXPECT_TRUE(files_in(SITE_FOLDER, ".config").empty());
}

TEST_F(InstallerAgent, AStrangerChangesNothing) {
    ASSERT_TRUE(begin() && does("installer pair light"));
    const auto before = files_in(SITE_FOLDER, ".config");
    std::string other_key;
    ASSERT_EQ(lan_ecb_encrypt("0123456789abcdef", R"({"channel":20})", other_key), 0);
    PhoneLink stranger(LAN_FORM_CRC, LAN_FORM_CODE_CRC, ""),
        slow(LAN_FORM_CRC, LAN_FORM_CODE_CRC, "");
    ASSERT_EQ(stranger.connect(LAN_NAMESPACE, GATEWAY_IP) + slow.connect(LAN_NAMESPACE, GATEWAY_IP),
              0);
    slow.send_raw(from_hex("000055aa 00000001 000000f5 00000018 8a3e"));
    for (uint32_t type = 0; type < 0x100; type++)
        for (const std::string& payload : {std::string(), std::string(32, '}'), other_key})
            if (type != ENGR_FRM_UNACTIVE && type != FRM_GET_RORI_LOG && type != ENGR_FRM_HEARTBEAT)
                stranger.send(type, payload);
    stranger.send(ENGR_FRM_HEARTBEAT, {});
    ASSERT_TRUE(stranger.take(ENGR_FRM_HEARTBEAT, HOME_WAIT_MS));

    EXPECT_TRUE(obeys_tool(7) && does("installer set a001 1 true"));
    EXPECT_TRUE(files_in(SITE_FOLDER, ".config") == before);
    EXPECT_TRUE(std::filesystem::exists(INSTALLER_FLAG));
}

TEST_F(InstallerAgent, ReportsNewsAndAnswersAndRunsARuleOnlyForNews) {
    ASSERT_TRUE(begin() && does("installer pair light") && obeys_tool(1));
    const std::string light = id_of("light1");
    expect({{0xE2,
             R"({"totalCount":1,"gmtModified":5,"rules":[{"id":"r","enabled":true,"matchType":1,)"
             R"("conditions":[{"condType":1,"entityType":1,"nodeId":"","entityId":)" +
                 json_quoted(GATEWAY_UUID) +
                 R"(,"trigger":1,"expr":[["$dp2","==",2]]}],"actions":[{"actionExecutor":"toggle",)"
                 R"("nodeId":)" +
                 json_quoted(light) + R"(,"executorProperty":{"1":"toggle"}}]}]})",
             0},
            {0xE2, R"({"totalCount":1,"gmtModified":6,"rules":[{"id":""}]})", 1}});
    ASSERT_TRUE(does("installer set a001 1 true"));
    // The rule toggles the value that was reported.
    ASSERT_TRUE(eventually([&] { return cJSON_IsTrue(tool_.wait_report(light, 1, 500).get()); }));
    ASSERT_TRUE(obeys_tool(2));
    ASSERT_TRUE(eventually([&] { return !is_on("light1"); }));

    while (tool_.wait_report("", 2, 0)) continue;
    expect({{0x12, R"({"dpId":[2]})", 0}});
    EXPECT_EQ(cJSON_GetNumberValue(tool_.wait_report("", 2).get()), 2);
    EXPECT_TRUE(obeys_tool(3) && !is_on("light1"));
}

TEST_F(InstallerAgent, StoresASceneInADeviceAndGivesItToAButton) {
    ASSERT_TRUE(begin() && does("installer pair light"));
    const std::string light = json_quoted(id_of("light1")), scene = R"("gid":"10010","sid":"20")";
    const auto report = [&](uint32_t type, const std::string& text) {
        EXPECT_EQ(tool_.send(type, text), 0);
        return tool_.wait_frame(type, HOME_WAIT_MS);
    };
    // The device takes the scene's values on, and stores what it has.
    expect({{0x07, R"({"ctype":3,"dps":{"1":true},"cid":)" + light + '}', 0}});
    EXPECT_THAT(report(0xF4, R"({"action":0,)" + scene + R"(,"cids":[)" + light + "]}").text,
                HasSubstr(R"("rets":[0])"));
    EXPECT_TRUE(does("installer set a001 1 false") && !is_on("light1"));
    expect({{0x11, '{' + scene + '}', 0}});
    EXPECT_TRUE(eventually([&] { return is_on("light1"); }));

    const std::string button = R"(,"binds":[{"btnId":1,"ruleName":"n",)" + scene + "}]}";
    EXPECT_EQ(report(0xF8, R"({"cid":)" + light + button),
              (PHONE_ANSWER_S{0, R"({"cid":)" + light + '}'}));
    EXPECT_EQ(report(0xF8, R"({"cid":"nobody")" + button).word, 1);
}

TEST_F(InstallerAgent, TakesOnlySoundTranslationFilesAndNoUnknownProduct) {
    ASSERT_TRUE(begin());
    const auto before = files_in("/customer", ".Z");
    ASSERT_FALSE(before.empty());
    const std::string rest = R"(,"fileSize":1,"luaFileData":)" + json_quoted(MISTER_FILE);
    for (const std::string& name : {std::string("../a_b_1.0.0.Z"), std::string("a_b_1.0\n.Z"),
                                    "a_b_" + std::string(58, '1') + ".Z", std::string("notes.Z")})
        EXPECT_EQ(
            tool_.ext("engr_lua_dev_file_download", R"("fileName":)" + json_quoted(name) + rest)
                .text,
            REFUSED)
            << name;
    EXPECT_TRUE(files_in("/customer", ".Z") == before);
    EXPECT_EQ(tool_.ext("engr_trd_pid_table", R"("pidTable":[{"pidKey":"a","pid":7}])").text,
              REFUSED);
    EXPECT_TRUE(does("installer pair mister") && shows("installer list", MISTER_PRODUCT));

    expect({{0xF0, products("homeinstaller001"), 0}, {0x0E, R"({"type":0,"time":200})", 0}});
    EXPECT_TRUE(files_in("/customer", ".Z").empty());
    ASSERT_TRUE(radio_.wait_joined(radio_.pair("light")));
    EXPECT_TRUE(gateway_.wait_log("pid: homelight0000001 not found", 3));
}

TEST_F(InstallerAgent, FlashesOnlyAnImageThatCameWholeFromItsStarter) {
    ASSERT_TRUE(begin() && does("installer pair light"));
    const std::string light = id_of("light1"), image = StandInRadio::device_image(0x77, 200);
    const std::string which = R"({"firmwareType":10,"cid":)" + json_quoted(light);
    const auto piece = [](uint32_t offset, const std::string& bytes) {
        return std::string(text_of(ByteWriter().be32(offset).text(bytes).view()));
    };
    const auto starts = [&] {
        return eventually([&] {
            return connect() &&
                   tool_.request(0xE5, which + ',' + installer_describe(image, "1.3.7") + '}')
                           .word == 0 &&
                   tool_.request(0xE6, which + '}') == TOOL_DONE &&
                   tool_.wait_frame(ENGR_FRM_UG_PIECE).word == 0;
        });
    };
    const std::string head = image.substr(0, 100);
    const std::vector<std::string> failures[] = {
        {piece(0, std::string(image.size(), 'x'))},
        {piece(0, head), piece(0, head)},
        {piece(100, image.substr(100))},
        {piece(0, image + 'x')},
        {piece(0, "")},
        {},  // it hangs up
    };
    int ended = 0;
    for (const auto& pieces : failures) {
        ASSERT_TRUE(starts());
        for (const std::string& one : pieces) tool_.send_unsealed(ENGR_FRM_UG_PIECE, one);
        if (pieces.empty()) tool_.disconnect();
        ASSERT_TRUE(gateway_.wait_log("dev download error", ++ended));
    }
    EXPECT_FALSE(radio_.wait_frame("light1", 0x0019, 0));

    ASSERT_TRUE(starts());
    {
        StandInInstaller other(LAN_NAMESPACE);
        ASSERT_EQ(other.connect(GATEWAY_IP), 0);
        other.send_unsealed(ENGR_FRM_UG_PIECE, piece(0, "x"));
        EXPECT_EQ(other.request(0xE6, which + '}').text, "dev is upgrading");
    }
    tool_.send_unsealed(ENGR_FRM_UG_PIECE, piece(0, head));
    EXPECT_THAT(tool_.wait_frame(ENGR_FRM_UG_PIECE).text, HasSubstr(R"("offset":100,)"));
    tool_.send_unsealed(ENGR_FRM_UG_PIECE, piece(100, image.substr(100)));
    EXPECT_THAT(tool_.wait_frame(ENGR_FRM_UG_PIECE).text, HasSubstr(R"("downloadSize":0)"));
    tool_.disconnect();
    EXPECT_TRUE(eventually([&] { return radio_.state("light1")->version == 0x77; }));
    EXPECT_FALSE(gateway_.logged("dev download error", ended + 1));

    // This program takes none for itself, and goes on.
    ASSERT_TRUE(eventually([&] {
        return connect() && tool_.request(0xFA, '{' + installer_describe("a", "2.0.0") + '}')
                                .text.starts_with(R"({"updateStatus":0)");
    }));
    expect({{0xE6, R"({"firmwareType":0,"cid":)" + json_quoted(GATEWAY_UUID) + '}', 0}});
    EXPECT_EQ(tool_.wait_reply(0xE6).text, "gw_lan_ug_cb error");
    EXPECT_TRUE(obeys_tool(4));
}

TEST_F(InstallerAgent, SurvivesSpoiltInput) {
    ASSERT_TRUE(begin() && does("installer pair light"));
    const std::string light = json_quoted(id_of("light1")), cid = R"({"cid":)" + light;
    const std::string binds = R"(,"binds":[{"btnId":1,"gid":"7","sid":"2","ruleName":"n"}])";
    const std::pair<uint32_t, std::string> requests[] = {
        {0x07, cid + R"(,"dps":{"1":true}})"},
        {0x0A, cid + '}'},
        {0x0E, R"({"type":0,"time":0})"},
        {0x11, R"({"gid":"7","sid":"2"})"},
        {0x12, cid + R"(,"dpId":[1,2]})"},
        {0x13, R"({"sceneId":"r"})"},
        {0x20, R"({"stdTimeZone":"+01:00","timeStamp":1750000000})"},
        {0x22, R"({"data":)" + cid + R"(,"reqType":"bind_panel_scene","dp_id":1)" + binds + "}}"},
        {0x22,
         R"({"data":{"reqType":"engr_trd_pid_table","pidTable":[{"pidKey":"a","pid":"b"}]}})"},
        {0x22, R"({"data":{"reqType":"snd_install_code","mac":"a009000000000009","time":1,)"
               R"("installCode":"000102030405060708090a0b0c0d0e0fe913"}})"},
        {0x40, R"({"reqType":"eng_lan_join","data":{"success":["g"],"fail":["h"],)"
               R"("keyMap":{"g":"0123456789abcdef"}}})"},
        {0xD0, R"({"action":0,"gid":"7","cids":[)" + light + "]}"},
        {0xD1, R"({"mbid":"7","ctype":2,"dps":{"1":false}})"},
        {0xE2, R"({"totalCount":1,"gmtModified":5,"rules":[{"id":"r","matchType":1,"actions":)"
               R"([{"actionExecutor":"toggle","executorProperty":{"1":"toggle"},"nodeId":)" +
                   light + "}]}]}"},
        {0xE5, cid + R"(,"firmwareType":10,)" + installer_describe("a", "1.3.7") + '}'},
        {0xF4, R"({"action":0,"gid":"7","sid":"2","cids":[)" + light + "]}"},
        {0xF8, cid + binds + '}'},
    };
    const auto is_done = [&](Mutator& mutate) {
        const auto& [type, sound] = mutate.pick(requests);
        return survives(type, mutate.json(sound));
    };
    fuzz(is_done, 100);
}

TEST_F(InstallerAgent, ItsFilesSurviveSpoiltInput) {
    ASSERT_TRUE(begin());
    const std::pair<uint32_t, std::string> requests[] = {
        {0x0F, R"({"ssid":"home","passwd":"secret12"})"},
        {0x22, R"({"data":{"reqType":"engr_lua_dev_file_download","fileSize":1,)"
               R"("fileName":"homemist00000001_s_1.0.0.Z","luaFileData":)" +
                   json_quoted(MISTER_FILE) + "}}"},
        {0xE6, R"({"firmwareType":0,"cid":)" + json_quoted(GATEWAY_UUID) + '}'},
        {0xF0, products("homeinstaller001")},
        {0xF6, R"({"rooms":[{"name":"hall","cids":["a"]}]})"},
        {0xFA, '{' + installer_describe("a", "2.0.0") + '}'},
        {0xFC, R"({"channel":20})"},
    };
    const auto is_done = [&](Mutator& mutate) {
        const auto& [type, sound] = mutate.pick(requests);
        (void)survives(ENGR_FRM_COMMAND, R"({"dps":{"1":true,"2":5}})");  // by the last schema
        return survives(type, mutate.json(sound));
    };
    fuzz(is_done, 30);
}

TEST_F(InstallerAgent, ADownloadSurvivesSpoiltInput) {
    ASSERT_TRUE(begin() && does("installer pair light"));
    const std::string image = StandInRadio::device_image(0x77, 100);
    const std::string which = R"({"firmwareType":10,"cid":)" + json_quoted(id_of("light1"));
    // No image has this digest, so none is flashed and the next can follow at once.
    const std::string described =
        which + ',' + installer_describe(std::string(image.size(), 'x'), "1.3.7") + '}';
    int ended = 0, whole = 0;
    const auto is_written = [&](Mutator& mutate) {
        EXPECT_TRUE(eventually([&] {
            return tool_.request(0xE5, described).word == 0 &&
                   tool_.request(0xE6, which + '}') == TOOL_DONE;
        }));
        EXPECT_EQ(tool_.wait_frame(ENGR_FRM_UG_PIECE, HOME_WAIT_MS).word, 0);
        const auto piece = ByteWriter().be32(0).text(image).take();
        tool_.send_unsealed(ENGR_FRM_UG_PIECE, text_of(mutate.bytes(piece)));
        EXPECT_TRUE(connect());  // ends one that waits for more
        EXPECT_TRUE(gateway_.wait_log("dev download error", ++ended));
        const bool was_whole = gateway_.logged("has a wrong digest", whole + 1);
        whole += was_whole;
        return was_whole;
    };
    fuzz(is_written, 10);
}

}  // namespace
