/*
 * Plays the cloud and the radio for the gateway code by defining the functions it calls to reach
 * them. They share one WORLD_S behind a lock: a test sets its fields, the code under test runs
 * into them, and the test reads back what was recorded. Messages go in through cloud_sends(),
 * which calls the handler registered for their type; requests come out in answer_request(), which
 * records them and then fails or answers. start() must come first, since it installs the answers,
 * opens the stores in the test's folder and starts the modules that register handlers. What has to
 * outlast a restart goes through that folder, as life() gives each run a fresh world.
 */
#include "tests/components/gateway_replacement/replacement_world.h"

#include "gateway_replacement/device/zigbee_steps.h"
#include "gateway_replacement/gateway/handlers.h"
#include "gateway_replacement/gateway/rebind.h"
#include "gateway_replacement/zigbee_handler.h"
#include "group_scene/group_scene_sto.h"
#include "gw_cntl/gw_event.h"
#include "gw_cntl/rori_iot_config.h"
#include "rori_z3/firmware/firmware.h"
#include "rori_z3/groups/confirmed.h"
#include "rori_z3/groups/scene_list.h"
#include "rori_z3/models/endpoints.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network/start.h"
#include "rori_z3/network_state.h"
#include "rori_z3/report/dp_report.h"
#include "runtime/bytes.h"
#include "runtime/tal_log.h"
#include "runtime/uni_time.h"
#include "storage/rcd_db.h"
#include "storage/rori_ws_db.h"
#include "subdev/cloud/subdev_bind.h"
#include "subdev/mesh/rori_gw_mesh_mgmt.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/rori_iot_api.h"
#include "svc_rori_cloud/https_client.h"
#include "svc_rori_cloud/mqc_app.h"
#include "tal_zigbee_host_slabs/files/network_file.h"
#include "tal_zigbee_host_slabs/files/table_text.h"
#include "tal_zigbee_host_slabs/z3_dev_if.h"
#include "tests/eventually.h"
#include "tests/test_cloud.h"

using TEXT = std::string_view;

namespace {

// Used by add_device() and as the cloud's answer alike, so a device has the same schema whichever
// way it is bound.
constexpr char SCHEMA_TEXT[] = R"([{"id":1,"mode":"rw","property":{"type":"bool"}}])";

// These three are never destroyed, so a thread that is still at work when the process ends finds
// them intact. The mutex is recursive so that a thread may call world() again while it holds one.
auto& mutex = *new std::recursive_mutex;
auto& the_world = *new WORLD_S;
auto& handlers = *new std::map<std::string, MQC_REQUEST_CB>;

// Repeats the last hex digit of the PAN id everywhere: 0x1111 % 16 = 1 gives "Pan ID:0x1111" and
// an EUI64 of sixteen 1s. The text fits the number only if its four digits are the same and not
// above 9.
std::string network_text(uint16_t pan_id) {
    const std::string digit(1, char('0' + pan_id % 16));
    const auto digits = [&](size_t count) { return std::string(count, digit[0]) + '\n'; };
    return "Node ID:0\nPan ID:0x" + digits(4) + "Radio Channel:15\nRadio Power:6\n" +
           "Extended Pan Id: " + digits(16) + "EUI64: " + digits(16) + "Global Key: " + digits(32) +
           "Global FC:0x1\nNetwork Key: " + digits(32) +
           "Network FC:0x1000\nNetwork Sequence Number:0x00\n";
}

// `ids` must not be empty: the first one gets zone 0. The "1" in devflag.ini goes with the name
// devices1.txt, and the network flag is a byte of value 1, not the digit.
ARCHIVE host_files(uint16_t pan_id, const TEXTS& ids) {
    std::vector<TAL_ZG_DEVICE_TABLE_S> entries;
    for (const std::string& id : ids) entries.push_back(table_entry(id));
    return {{"dev_version_flag_file", "3"},
            {"devflag.ini", "1"},
            {"devices1.txt", device_table_text(entries)},
            {"iaszone.txt", zone_table_text(std::vector{zone_entry(ids[0], 0)})},
            {"zigbee_net_valid_flag", "\1"},
            {"zigbeeNetInfo.txt", network_text(pan_id)}};
}

// "nodes" is a string that holds JSON, so the body is parsed twice. The schema number is the code
// of the last character modulo 5: '1' is 49 and gives s4, '2' gives s0. Many devices thus share
// five schemas.
std::string details_of(TEXT body) {
    const JSON_PTR request(cJSON_ParseWithLength(body.data(), body.size()));
    const JSON_PTR ids(cJSON_Parse(json_string(request.get(), "nodes").c_str()));
    std::string entries;
    for (const std::string& id : json_strings(ids.get()))
        if (id != the_world.omitted)
            entries += R"(,{"cid":")" + id + R"(","pid":"p","devId":"v","schemaId":"s)" +
                       std::to_string(id.back() % 5) + "\"}";
    // Each entry starts with a comma and the first comma is cut off here. With no entries the
    // erase does nothing and the answer is "[]".
    return '[' + entries.erase(0, 1) + ']';
}

std::string made_answer(const std::string& api, TEXT body) {
    const std::string key = json_quoted(KEY);
    // Must come before the test for "filepath.get", because PLACE ends with that too and needs the
    // longer answer.
    if (api == PLACE)
        return R"({"url":"https://s/up","headers":{"A":"b"},"allocateId":"1","localKey":)" + key +
               '}';
    if (api.ends_with("filepath.get"))
        return R"({"url":"https://s/down","encryption":{"key":)" + key + "}}";
    if (api == LIST) return R"({"nodes":)" + json_text(json_array_of(the_world.listed)) + '}';
    if (api == DETAILS) return details_of(body);
    return api == SCHEMA ? json_quoted(SCHEMA_TEXT) : "true";
}

ANSWER_S answer_request(const std::string& api, const std::string& body) {
    const WorldAccess w;
    // Recorded before the failure is decided, so requests_to() counts failed tries as well.
    w->requests[api].push_back(body);
    if (w->failures[api] > 0) return --w->failures[api], ANSWER_S{"", -1};
    return {w->answers.contains(api) ? w->answers[api] : made_answer(api, body)};
}

// Keeps the first four characters of the id, as in "add a003 3". A call for the failing group is
// recorded too, then answered with 2.
int group_call(const char* what, TEXT dev_id, TEXT group) {
    const WorldAccess w;
    w->group_calls.push_back(what + (' ' + std::string(dev_id.substr(0, 4))) + ' ' +
                             std::string(group));
    return group == w->failing_group ? 2 : 0;
}

}  // namespace

// --- the cloud

int get_gw_nw_stat() {
    return world()->online ? NET_CLOUD : NET_OFFLINE;
}

int http_inf_put_file(TEXT, const TEXTS&, TEXT data, int& status) {
    // Taken out before it is called, so it runs once even if it leads to another upload. The lock
    // is free by then, and the hook may wait for other threads.
    const auto during = std::exchange(world()->during_put, {});
    if (during) during();
    const WorldAccess w;
    w->puts.emplace_back(data);
    // A bad upload shows in the status alone; the call itself still returns 0.
    status = w->put_status;
    return 0;
}

int rori_iot_httpc_download_file(TEXT, size_t, const HTTPS_BLOCK_CB& take, int64_t, std::string&) {
    // Copied first, so that the lock is not held while the receiver works. It gets the whole file
    // as one block at offset 0; an empty download means that the request failed.
    const std::string file = world()->download;
    size_t remain = 0;
    return file.empty() ? -1 : take(int64_t(file.size()), 0, file, remain);
}

int mqc_app_reg_cmd_proto(TEXT type, MQC_REQUEST_CB handler) {
    handlers[std::string(type)] = handler;
    return 0;
}

int mqc_ng_reg_ext_proto(TEXT type, MQC_REQUEST_CB handler) {
    // Both ways of registering end in one map, so cloud_sends() need not know which one a handler
    // took.
    return mqc_app_reg_cmd_proto(type, handler);
}

int rori_iot_gw_bind_dev_ex(uint8_t, uint32_t uddd, uint32_t, TEXT id, TEXT, TEXT,
                            std::span<const SUBDEV_ATTR_S>, bool, TEXT, int) {
    // The cloud agrees at once: the device is in the registry and bound when this returns. Of the
    // arguments only the id and `uddd` count.
    add_device(std::string(id), uddd);
    return 0;
}

// --- the radio

int rori_z3_is_started() {
    return 1;
}

int rori_z3_get_coo_ver(std::string& version) {
    version = world()->version;
    return version.empty() ? -1 : 0;
}

TY_Z3_GLOBALS_S rori_z3_get_globals() {
    // Counts up with each call, from whatever thread, so no two answers carry the same number.
    static std::atomic<uint32_t> answers;
    const TAL_ZG_NWK_DATA_S network = world()->network;
    return {TY_Z3_INIT_END,
            {.panId = network.pan_id, .nwk_key = network.network_key, .netStatus = 3},
            ++answers};
}

std::string rori_z3_get_user_cfg_str() {
    return zb_eui64_text(world()->network.eui64);
}

int rori_z3_net_info_req() {
    return 0;
}

int rori_z3_fault_replace_notify() {
    TAL_ZG_NWK_DATA_S network;
    // Returns 0 also when nothing is taken over; the caller has to look at the network to find
    // out.
    if (!world()->takes_over || host_network_file_read(network) != 0) return 0;
    // The counter moves on with each take-over: 0x1000 in the file becomes 0x1001000. The radio's
    // network changes only after the host has saved it.
    network.network_fc += 0x1000000;
    if (rori_gw_host_nwk_info_save_cb(network) == 0) world()->network = network;
    return 0;
}

int rori_z3_get_dev_default_grp_eps(TEXT, std::vector<uint8_t>& endpoints) {
    endpoints = {1};
    return 0;
}

int gw_adapter_grp_add(TEXT dev_id, TEXT group) {
    // A device without a known endpoint is refused before anything is recorded, so it leaves no
    // trace in group_calls. The other three calls have no such check.
    return __get_sce_dev_ep(dev_id) ? group_call("add", dev_id, group) : OPRT_NOT_FOUND;
}
int gw_adapter_grp_del(TEXT dev_id, TEXT group) {
    return group_call("del", dev_id, group);
}
int gw_adapter_grp_add_by_index(TEXT dev_id, TEXT group) {
    return group_call("add by index", dev_id, group);
}
int gw_adapter_grp_del_by_index(TEXT dev_id, TEXT group) {
    return group_call("del by index", dev_id, group);
}
int rori_gw_mesh_grp_action(int, TEXT dev_id, TEXT group) {
    return group_call("mesh", dev_id, group);
}

// --- for the tests

WorldAccess::WorldAccess() : lock_(mutex) {}

WORLD_S* WorldAccess::operator->() const {
    return &the_world;
}

TEXTS requests_to(const char* api) {
    // A copy. An API that was not called gives an empty list.
    return world()->requests[api];
}

int cloud_sends(const std::string& type, const std::string& members) {
    // `members` is JSON without its braces and must not be empty, since a comma follows it. Text
    // that does not parse aborts the run, so a slip in a test cannot pass for a refusal by the
    // handler; a type without a handler throws.
    const JSON_PTR request(cJSON_Parse(('{' + members + R"(,"reqType":")" + type + "\"}").c_str()));
    return request ? handlers.at(type)(request.get()) : (abort(), 0);
}

bool pass_until(const std::function<bool()>& ready) {
    return clock_pass_until(ready, 1000);
}

bool wait_restart() {
    // True at once if a restart has already been counted, so it cannot wait for a second one in
    // the same run.
    return pass_until([] { return world()->restarts > 0; });
}

void settle_backup_lane() {
    // Queues one more piece of work and waits for it, so what the lane had before is done.
    wait_behind([](THREAD_POOL_RUN_CB work) { fault_replace_inf().lane.post(work); });
}

void add_device(const std::string& id, uint32_t uddd) {
    const DEV_IF_S dev = {
        .id = id, .tp = 3, .sw_ver = "1.0.5", .s_id = "s", .pk = "homelight0000001", .uddd = uddd};
    EXPECT_EQ(subdev_core_renew_node(dev), 0);
    EXPECT_EQ(gw_bind_device_with_schema(subdev_core_find_node(id), SCHEMA_TEXT), 0);
}

TEXTS members_of(uint16_t group) {
    TEXTS ids;
    for (const GRP_SCE_MEMBER_S& member : group_scene_sto_members(group))
        ids.push_back(member.dev_id);
    return ids;
}

TAL_ZG_DEVICE_TABLE_S table_entry(const std::string& id, uint8_t endpoint) {
    // The id must be a valid EUI64, as the result of the parse is used unchecked. The 2 splits the
    // clusters: 0 and 6 stand before the client ones, 0x19 is the first of them.
    TAL_ZG_DEVICE_TABLE_S entry = {.endpoint = endpoint,
                                   .device_id = 0x100,
                                   .node_id = 0x1a2b,
                                   .eui64 = *z3_eui64_parse(id),
                                   .client_start = 2};
    std::ranges::copy(std::array{0, 6, 0x19}, entry.clusters.begin());
    return entry;
}

TAL_ZG_IAS_TABLE_S zone_entry(const std::string& id, uint8_t zone) {
    return {.eui64 = *z3_eui64_parse(id), .zone_id = zone};
}

std::string device_list_of(const TEXTS& ids) {
    // An id other than LOCK gets the lamp's `uddd` and an empty key.
    std::string entries;
    for (const std::string& id : ids)
        entries += R"(,{"id":")" + id + R"(","tp":3,"uddd":)" +
                   std::to_string(id == LOCK ? LOCK_UDDD : LAMP_UDDD) +
                   R"(,"uddd2":0,"lock_key":")" + (id == LOCK ? LOCK_KEY : "") +
                   R"(","sw_ver":"1.0.5"})";
    return with_nul(R"({"version":2,"devlist":[)" + entries.erase(0, 1) + "]}");
}

ARCHIVE other_home() {
    ARCHIVE archive = host_files(OTHER_PAN, {LAMP, LOCK});
    ByteWriter dump;
    // The 12 is the number of bytes after it: 4 for a length, 3 for "key", 4 for a length and 1
    // for "v".
    dump.le32(256).le32(12).le32(3).text("key").le32(1).text("v");
    archive.push_back({"zig_smb_set_fileFile", std::string(text_of(dump.view()))});
    archive.push_back({"zig_user_dev_file", "[]"});
    archive.push_back({"grp_sce_flag_file", std::string(1, '\0')});
    archive.push_back({"grp_sce_save_file", grp_sce_list_print({{5, 0, {{LAMP, {0}}}}})});
    archive.push_back({"dev_inf_extra", device_list_of({LAMP, LOCK})});
    return archive;
}

ARCHIVE with(ARCHIVE archive, const std::string& name, std::optional<std::string> bytes) {
    // The old file goes first, so a name is in the archive once at most. Without bytes it is just
    // removed.
    std::erase_if(archive, [&](const ARCHIVE_FILE_S& file) { return file.name == name; });
    if (bytes) archive.push_back({name, *bytes});
    return archive;
}

std::string sealed(const ARCHIVE& archive, std::optional<FLT_RPL_META_DATA_S> meta) {
    std::string packed, file;
    EXPECT_EQ(backup_file_pack(archive, packed), 0);
    EXPECT_EQ(backup_file_seal(packed, KEY, meta, file), 0);
    return file;
}

Replacement::Replacement() {
    // The device in these tables is not in other_home(), so a replaced table cannot look like an
    // untouched one.
    for (const auto& [name, bytes] : host_files(OWN_PAN, {"b001000000000001"}))
        put_file(dir_ / name, bytes);
}

void Replacement::start() {
    // The clock and the answers come before the modules, which may sleep or send as soon as they
    // start.
    clock_stop();
    test_cloud().usual_answer = answer_request;
    ASSERT_EQ(rori_base_utilities_init(), 0);
    (void)tal_log_set_level(LOG_LEVEL_ERR);
    const JSON_PTR config(cJSON_CreateObject());
    cJSON_AddStringToObject(config.get(), "storage_path", dir_.path().c_str());
    ASSERT_EQ(rori_set_config(config.get()), 0);
    ASSERT_EQ(ws_db_init(dir_.path()), 0);
    ASSERT_EQ(rcd_db_init(dir_.path()), 0);

    rori_gw_fault_replace_info_reset();
    ASSERT_EQ(rori_zigbee_replace_init(""), 0);
    (void)host_network_file_read(world()->network);
    (void)gw_cntl_update([](GW_CNTL_S& gw) {
        gw.is_init = true;
        gw.ext_stat = GW_EXT_NORMAL;
        gw.gw_wsm.stat = GW_STAT_ACTIVE;
        return 0;
    });
    for (const auto step : {subdev_core_init, subdev_fault_replace_init, subdev_bind_load_devices})
        ASSERT_EQ(step(), 0);
    (void)gw_event_subscribe(GW_EVT_CTL_REBOOT, "test", [] {
        (void)rcd_db_save_all();
        // Nothing really restarts: the stores are saved, the count goes up and the process runs on
        // until the work of its life() returns. The subscription stands before the last init, so a
        // restart asked for in there is counted.
        return ++world()->restarts, 0;
    });
    ASSERT_EQ(rori_gw_fault_replace_zigbee_init("1.0.0"), 0);
}

bool Replacement::life(const std::function<void()>& work) {
    // Variables and world() changed by `work` are lost with its process, so what a test wants to
    // know must be checked inside or read from the folder.
    return one_life([&] {
        start();
        work();
    });
}

FILES Replacement::files() const {
    FILES found;
    // Folders and names that end in "_bak_new" are left out too, so comparing two results says
    // nothing about them.
    for (const auto& entry : std::filesystem::directory_iterator(dir_.path()))
        if (const std::string name = entry.path().filename();
            entry.is_regular_file() && !name.starts_with("rori_") && !name.ends_with("_bak_new"))
            found[name] = file_text(entry.path());
    return found;
}

void Replacement::stage_1(const ARCHIVE& backup) {
    world()->download = sealed(backup);
    EXPECT_EQ(cloud_sends("gwCfgRestore", R"("message":"restoreNotify")"), 0);
    EXPECT_TRUE(wait_restart());
}

void Replacement::stage_2(const TEXTS& listed) {
    world()->listed = listed;
    // The second notice is sent only after the gateway has reported the first stage. A failed
    // report ends this wait as well.
    EXPECT_TRUE(pass_until([] { return !requests_to(INITED).empty(); }));
    EXPECT_EQ(cloud_sends("gwCfgRestore", R"("message":"initNotify")"), 0);
    EXPECT_TRUE(wait_restart());
}

void job_step(const std::string& event, int job_id, const std::string& more) {
    (void)cloud_sends(
        "zigbee_diff_gateway",
        more + R"("event":"d_)" + event + R"(","jobId":)" + std::to_string(job_id) +
            R"(,"newSubDevMac":"A003000000000003","newSubDevDevId":"v3","gwId":"B",)"
            R"("existFaultSubDevGwId":"A","message":{"action":0,"groupIds":"10001,3"})");
    EXPECT_TRUE(eventually([] { return dev_replace_steps() == 0; }));
}

std::string last_result() {
    // Takes the whole list, so an older report cannot pass for the result of the next step.
    const TEXTS reports = std::exchange(world()->requests[STEP_DONE], {});
    if (reports.empty()) return "-";
    return json_string(JSON_PTR(cJSON_Parse(reports.back().c_str())).get(), "eventResult");
}
