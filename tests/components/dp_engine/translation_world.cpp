#include "components/dp_engine/translation_world.h"

#include <sstream>

#include "dp_engine/file/transition_engine_file_map.h"
#include "dp_engine/store/gw_matter_check_task.h"
#include "gw_cntl/dev_if.h"
#include "gw_cntl/gw_cntl.h"
#include "gw_cntl/gw_event.h"
#include "rori_z3/hooks/scripts.h"
#include "rori_z3/host_link.h"
#include "rori_z3/ids.h"
#include "rori_z3/report/dp_report.h"
#include "rori_z3/z3_cmd.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_reliable.h"
#include "smart_frame/dp_value.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/protocol_mgr.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tal_zigbee_host_slabs/host_message.h"
#include "tests/eventually.h"
#include "tests/test_cloud.h"

namespace {

using std::to_string;

constexpr std::string_view TYPE_LETTERS = "bvtemr";  // by DP_PROP_TP_E, and raw
constexpr DP_PROP_TP_E RAW = PROP_STRUCT;

std::shared_ptr<DEV_CNTL_S> known_dps;
std::atomic<bool> has_checked = false;

int tell(const std::string& line) {
    const std::lock_guard lock(trans_world().mtx);
    trans_world().told.push_back(line);
    return 0;
}

std::string hex(uint32_t number, size_t bytes) {
    return uni_hex_to_ascs(ByteWriter().be(number, bytes).view());
}

TEXTS words_of(const std::string& text) {
    std::istringstream in(text);
    return {std::istream_iterator<std::string>(in), {}};
}

std::string digest_of(std::string_view content) {
    return cloud_file_digest("", cloud_sha256(content));
}

std::string format_of(const std::string& fields) {
    TEXTS items;
    for (const std::string& field : words_of(fields))
        items.push_back(R"({"T":)" + to_string(stoi(field)) + R"(,"L":)" +
                        to_string(stoi(field.substr(field.find(':') + 1))) +
                        (field.ends_with('*') ? R"(,"F":1})" : "}"));
    return fields.empty() ? "" : '[' + uni_join(items, ',') + ']';
}

ANSWER_S answer_request(const std::string&, const std::string& body) {
    TRANS_WORLD_S& world = trans_world();
    const std::lock_guard lock(world.mtx);
    world.requests.push_back(body);
    return {world.cloud_result == 0 ? world.answer : "", world.cloud_result};
}

}  // namespace

TRANS_WORLD_S& trans_world() {
    static auto* world = new TRANS_WORLD_S;
    return *world;
}

void open_stores(const TempDir& dir) {
    clock_stop();
    test_cloud().usual_answer = answer_request;
    trans_world().folder = dir / "trans_files/";
    tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 1024, [](std::string_view line) {
        const std::lock_guard lock(trans_world().mtx);
        trans_world().log += line;
    });
    ASSERT_EQ(ws_db_init(dir.path()) + rcd_db_init(dir.path()) + subdev_core_init(), 0);
    gw_cntl_update([](GW_CNTL_S& gw) {
        gw.is_init = true;
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        return 0;
    });
    gw_cntl_set_subdev_adapter_cb([](std::string_view) { return known_dps; });
}

void start_engine(int files_max) {
    gw_event_subscribe(GW_EVT_DP_ENGINE_FILE_CHECK, "test",
                       [](const TRANS_FILE_CHECK_EVENT_S&) { return has_checked = true, 0; });
    ASSERT_EQ(gw_dp_engine_start(trans_world().folder, files_max, 1, 0), 0);
    ASSERT_TRUE(eventually([] { return has_checked && gw_matter_engine_is_ready(); }));
    settle();
}

void settle() {
    wait_behind(gw_matter_check_task_post);
}

TEXTS take_requests() {
    const std::lock_guard lock(trans_world().mtx);
    return std::exchange(trans_world().requests, {});
}

TEXTS files_in_store() {
    TEXTS names;
    for (const auto& entry : std::filesystem::directory_iterator(trans_world().folder))
        names.push_back(entry.path().filename());
    std::ranges::sort(names);
    return names;
}

void add(const std::string& id, uint32_t uddd, uint32_t uddd2, const std::string& product) {
    if (rori_iot_subdev_exist(id)) subdev_core_del_node(id);
    std::shared_ptr<DEV_CNTL_S> cntl;
    ASSERT_EQ(gw_create_dev_cntl(id, "", cntl), 0);
    const DEV_IF_S dev = {.id = id,
                          .tp = DEV_TYPE_ZIGBEE,
                          .s_id = product,
                          .pk = product,
                          .uddd = uddd,
                          .uddd2 = uddd2};
    ASSERT_EQ(subdev_core_load_node(dev, cntl), 0);
}

void load(const std::string& file) {
    ASSERT_EQ(transition_file_map_create_node(file, KEY), 0) << file;
}

void offer(const std::string& name, const std::string& file, const std::string& members) {
    const JSON_PTR answer(cJSON_Parse(
        R"({"url":"https://cloud/f","latestVersion":"1","type":3,"needUpgrade":true,"tlsMode":4})"));
    cJSON_AddStringToObject(answer.get(), "name", name.c_str());
    cJSON_AddStringToObject(answer.get(), "hmac",
                            uni_hex_to_ascs(bytes_of(digest_of(file))).c_str());
    cJSON_AddNumberToObject(answer.get(), "size", double(file.size()));
    json_merge(answer.get(), JSON_PTR(cJSON_Parse(members.c_str())));
    trans_world().answer = json_text(answer);
    trans_world().content = file;
}

std::vector<OBJ_DP_S> dps_of(const std::string& text) {
    std::vector<OBJ_DP_S> dps;
    for (const std::string& word : words_of(text)) {
        const size_t at = word.find('=') + 1;
        const auto type = DP_PROP_TP_E(TYPE_LETTERS.find(word[at]));
        const std::string value = word.substr(at + 1);
        const bool is_number = type != PROP_STR && type != RAW && value != "?";
        dps.push_back(dp_make(uint8_t(stoi(word)), type, is_number ? stoi(value) : 0));
        if (!is_number) dps.back().value.dp_str = value;
    }
    return dps;
}

void know(const std::string& reported, const std::string& last_set) {
    constexpr const char* PROPERTIES[] = {
        R"("bool")", R"("value","min":0,"max":1000)", R"("string","maxlen":255)",
        R"("enum","range":["a","b","c","d","e","f","g","h","i"])", R"("bitmap","maxlen":8)"};
    TEXTS schema;
    for (const OBJ_DP_S& dp : dps_of(reported))
        schema.push_back(R"({"id":)" + to_string(dp.dpid) + R"(,"mode":"rw","property":{"type":)" +
                         PROPERTIES[dp.type] + "}}");
    ASSERT_EQ(
        gw_create_dev_cntl(DEV, schema.empty() ? "" : '[' + uni_join(schema, ',') + ']', known_dps),
        0);
    for (const OBJ_DP_S& dp : dps_of(reported)) {
        if (dp.value.dp_str == "?") continue;
        dp_value_store(dp, known_dps->find(dp.dpid)->prop);
        known_dps->find(dp.dpid)->pv_stat = PV_LOCAL;
    }
    for (const OBJ_DP_S& dp : dps_of(last_set))
        dp_reliable_mark(*known_dps, *known_dps->find(dp.dpid), dp, false, 0);
}

std::string out() {
    const std::lock_guard lock(trans_world().mtx);
    std::string text;
    for (const std::string& line : std::exchange(trans_world().told, {}))
        text += (text.empty() ? "" : "; ") + line;
    return text;
}

std::string command(const std::string& dps, DTT_TYPE_E type, const char* group) {
    const DP_OBJ_CMD_S obj = {DP_CMD_MQ, type, DEV, group, dps_of(dps)};
    const OBJ_DP_S& first = obj.dps.at(0);
    const DP_RAW_CMD_S raw = {DP_CMD_MQ,  type,  DEV,
                              first.dpid, group, uni_ascs_to_hex(first.value.dp_str)};
    const Z3_CMD_S cmd = first.type == RAW ? Z3_CMD_S{.raw = &raw} : Z3_CMD_S{.obj = &obj};
    const int ret = rori_z3_lua_data_down(DEV, cmd);
    return out() + (ret == 0 ? "" : DECLINED);
}

std::string hears(uint32_t cluster, uint8_t cmd_id, const std::string& hex, bool is_global) {
    std::string digits = hex;
    std::erase(digits, ' ');
    TY_APS_FRAME_S frame = rori_z3_frame_to(*rori_z3_eui64_of(DEV), uint16_t(cluster),
                                            is_global ? Z3_CMD_GLOBAL : Z3_CMD_CLUSTER, cmd_id,
                                            uni_ascs_to_hex(digits));
    frame.mfrCode = uint16_t(cluster >> 16);
    const int ret = rori_z3_lua_data_report(frame);
    return out() + (ret == 0 ? "" : DECLINED);
}

std::string file_of(const std::vector<RULE_S>& rules, const std::string& pro_data) {
    std::ostringstream text;
    text << R"({"VID":1,"MPID":1,"TPID":"p","FVer":"1","EVer":"1","ProData":)"
         << json_quoted(pro_data) << R"(,"ClusterDP":[{"Direct":3})";
    for (const RULE_S& rule : rules) {
        for (const int direct : {1, 2}) {
            text << R"(,{"Direct":)" << direct << R"(,"DP":{"MType":1,"DPID":)" << rule.dp
                 << R"(,"DPType":)" << rule.type << R"(,"MName":)" << rule.func
                 << R"(},"Cluster":{"MType":1,"EPID":)" << rule.endpoint << R"(,"CID":)"
                 << rule.cluster << R"(,"SType":)" << rule.kind << R"(,"SID":)" << rule.id
                 << R"(,"Act":)" << rule.action << R"(,"MName":)" << rule.func << R"(,"MFmt":)"
                 << json_quoted(format_of(rule.fields)) << '}';
            if (rule.expand)
                text << R"(,"Exp":{"EType":)" << rule.expand << R"(,"Data":)"
                     << json_quoted(rule.data) << '}';
            text << '}';
        }
    }
    return text.str() + "]}";
}

std::string changed(std::string text, const std::string& from, const std::string& to) {
    const size_t at = text.find(from);
    EXPECT_NE(at, text.npos) << from;
    return at == text.npos ? text : text.replace(at, from.size(), to);
}

// --- the cloud

// As the real one, it takes any length unless it is told which.
int iot_httpc_download_file(std::string_view, size_t, const HTTPS_BLOCK_CB& take, int64_t total,
                            std::string_view, std::string& digest) {
    const std::string& content = trans_world().content;
    if (total > 0 && total != std::ssize(content)) return -1;
    size_t remain = 0;
    take(total, 0, content.substr(0, 10), remain);
    take(total, 10, content.substr(10), remain);
    digest = digest_of(content);
    return 0;
}

int gw_reli_http_report_data(RELI_HTTP_SEND_CB send, uint32_t max_attempts, size_t) {
    EXPECT_EQ(max_attempts, 5U);
    trans_world().retries.push_back(std::move(send));
    return 0;
}

// --- the device layer

int rori_z3_send_zcl(const TY_APS_FRAME_S& frame) {
    const std::map<int, std::string> globals = {{0, " read"}, {2, " write"}, {6, " configure"}};
    EXPECT_TRUE(frame.noApsRetry);
    std::string line = zb_eui64_text(frame.eui64) == DEV ? "" : "other ";
    if (frame.sendMode == Z3_SEND_GROUP) line += 'g' + to_string(frame.groupId) + ' ';
    if (frame.dstEp != 1) line += "ep" + to_string(frame.dstEp) + ' ';
    line += (frame.mfrCode ? hex(frame.mfrCode, 2) : "") + hex(frame.clusterId, 2);
    line += frame.cmdType == Z3_CMD_GLOBAL ? globals.at(frame.cmdId) : ':' + hex(frame.cmdId, 1);
    return tell(frame.data.empty() ? line : line + ' ' + uni_hex_to_ascs(frame.data));
}

int rori_z3_dev_report_dp_filter(std::string_view, std::span<const OBJ_DP_S> dps,
                                 uint8_t query_type, bool) {
    TEXTS words;
    for (const OBJ_DP_S& dp : dps)
        words.push_back(to_string(dp.dpid) + '=' + TYPE_LETTERS[dp.type] +
                        (dp.type == PROP_STR ? dp.value.dp_str : to_string(dp_number(dp))));
    if (query_type != NONE_QUERY_TYPE)
        words.push_back(query_type == CLOUD_QUERY_TYPE ? "query" : "sync");
    tell(uni_join(words, ' '));
    return trans_world().report_result;
}

int rori_z3_dev_report_raw_dp(std::string_view, uint8_t dpid, std::span<const uint8_t> data,
                              uint32_t) {
    return tell(to_string(dpid) + "=r" + uni_hex_to_ascs(data));
}
