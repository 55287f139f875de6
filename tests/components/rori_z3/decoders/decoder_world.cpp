#include "components/rori_z3/decoders/decoder_world.h"

#include <set>
#include <sstream>

#include "components/smart_frame/engine_world.h"
#include "gw_cntl/gw_cntl.h"
#include "rori_z3/decoders/battery.h"
#include "rori_z3/decoders/ir_control.h"
#include "rori_z3/encoders/temp_ctrl.h"
#include "rori_z3/frames/dispatch.h"
#include "rori_z3/groups/remote_groups.h"
#include "rori_z3/hooks/local_control.h"
#include "rori_z3/needs/locks.h"
#include "rori_z3/network/requests.h"
#include "rori_z3/network_state.h"
#include "rori_z3/z3_work.h"
#include "runtime/tal_log.h"
#include "runtime/uni_codec.h"
#include "runtime/uni_text.h"
#include "smart_frame/dp_report.h"
#include "subdev/subdev_api.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tests/eventually.h"
#include "tests/mutator.h"
#include "tests/test_clock.h"

DECODER_WORLD_S decoder_world;

namespace {

using TEXT = std::string_view;
using std::to_string;

struct SEEN_S {
    std::mutex mtx;  // guards everything below
    TEXTS reports, calls;
    std::string log;
};

SEEN_S& seen() {
    static auto* st = new SEEN_S;
    return *st;
}

template <class T>
T take(T SEEN_S::*what) {
    const std::lock_guard lock(seen().mtx);
    return std::exchange(seen().*what, {});
}

std::string text_of_dp(const OBJ_DP_S& dp) {
    constexpr const char* MARKS[] = {"b", "", "", "e", "m"};
    const std::string value =
        dp.type == PROP_STR ? "'" + dp.value.dp_str + "'" : to_string(dp_number(dp));
    return to_string(dp.dpid) + '=' + MARKS[dp.type] + value;
}

int see_report(const SF_DP_REPT_S& report) {
    TEXTS words;
    if (report.form != 0) words.push_back(report.form == 1 ? "query" : "sync");
    if (report.type == T_RAW_REPT)
        words.push_back(to_string(report.raw_dpid) + "=#" +
                        uni_hex_to_ascs(bytes_of(report.raw_data)));
    std::set<int> ids = {0};
    for (const OBJ_DP_S& dp : std::span(report.dps, report.cnt)) {
        EXPECT_TRUE(ids.insert(dp.dpid).second) << "DP " << int{dp.dpid};
        words.push_back(text_of_dp(dp));
    }
    const bool has_schema = get_dev_cntl(report.dev_id) != nullptr;
    const std::lock_guard lock(seen().mtx);
    seen().reports.push_back(uni_join(words, ' '));
    return has_schema ? 0 : DP_HOOK_HANDLED;
}

}  // namespace

void note(const std::string& call) {
    const std::lock_guard lock(seen().mtx);
    seen().calls.push_back(call);
}

TY_APS_FRAME_S frame_of(const std::string& text) {
    std::istringstream words(text);
    int endpoint = 0;
    uint16_t cluster = 0;
    std::string kind, payload;
    words >> endpoint >> std::hex >> cluster >> kind;
    for (std::string word; words >> word;) payload += word;

    const std::map<std::string, uint8_t> global = {{"report", 10}, {"answer", 1}, {"default", 11}};
    TY_APS_FRAME_S frame = {.eui64 = *z3_eui64_parse(DEVICE),
                            .clusterId = cluster,
                            .srcEp = uint8_t(endpoint),
                            .data = uni_ascs_to_hex(payload)};
    frame.cmdType = global.contains(kind) ? 1 : kind == "raw" ? 3 : 2;
    frame.cmdId = global.contains(kind) ? global.at(kind) : uni_ascs_to_hex(kind)[0];
    return frame;
}

Decoders::Decoders() {
    clock_stop();
    tal_log_create_manage_and_init(LOG_LEVEL_DEBUG, 1024, tkl_log_output);
    tal_log_add_output_term("def_output", [](TEXT line) {
        const std::lock_guard lock(seen().mtx);
        seen().log += line;
    });
    world_start("");
    sf_regist_dp_rept_cb({.dp_rept_pre_cb = see_report});
    world_.devices[DEVICE] = {.id = DEVICE};
}

void Decoders::TearDown() {
    if (sound_.empty() || HasFailure()) return;
    world().on_publish = [](TEXT, const auto& done) { done(0); };
    fuzz([&](Mutator& mutate) {
        auto [uddd, frame] = mutate.pick(sound_);
        if (mutate.one_in(4)) uddd = mutate.pick(sound_).first;
        if (mutate.one_in(8)) uddd ^= uint32_t(mutate.one_in(4) ? STD : mutate.below(256));
        if (mutate.one_in(8)) frame.srcEp = uint8_t(mutate.below(mutate.one_in(2) ? 10 : 256));
        if (mutate.one_in(8)) frame.cmdId = uint8_t(mutate.below(256));
        if (mutate.one_in(4))
            std::ranges::copy(mutate.pick(sound_).second.data, std::back_inserter(frame.data));
        frame.data = mutate.bytes(frame.data);
        calls();
        return !hear(uddd, frame).empty();
    });
    settle();
}

std::string Decoders::hear(uint32_t uddd, TY_APS_FRAME_S& frame, const std::string& id) {
    if (frame.clusterId == Z3_CLUSTER_POWER_CONFIG)
        DevDataReport_PowerConfig(frame, id, uddd);
    else
        rori_z3_dev_report_dispatch(frame, id, uddd);
    return reports();
}

std::string Decoders::hear(uint32_t uddd, const std::string& text, const std::string& id) {
    TY_APS_FRAME_S frame = frame_of(text);
    return hear(uddd, frame, id);
}

void Decoders::expect_all(std::initializer_list<CASE_S> cases) {
    for (const CASE_S& c : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << c.uddd << ": " << c.frame);
        log();
        EXPECT_EQ(hear(c.uddd, c.frame), c.reports);
        EXPECT_THAT(log(), testing::HasSubstr(c.logged));
    }
    const LogSilence quick;
    for (const CASE_S& c : cases) {
        const TY_APS_FRAME_S whole = frame_of(c.frame);
        sound_.emplace_back(c.uddd, whole);
        for (const uint8_t endpoint : {whole.srcEp, uint8_t{0}, uint8_t{255}}) {
            for (size_t size = 0; size <= whole.data.size(); ++size) {
                TY_APS_FRAME_S cut = whole;
                cut.srcEp = endpoint;
                cut.data = std::vector(whole.data.begin(), whole.data.begin() + ptrdiff_t(size));
                hear(c.uddd, cut);
            }
        }
    }
    settle();
    reports();
    calls();
}

void Decoders::give_schema(const std::map<int, std::string>& dps, const std::string& id) {
    TEXTS entries;
    for (const auto& [dpid, kind] : dps) {
        std::string type = R"("obj","property":{"type":"enum","range":)" + kind + '}';
        if (kind == "raw") type = R"("raw")";
        if (kind == "bool") type = R"("obj","property":{"type":"bool"})";
        if (kind == "value") type = R"("obj","property":{"type":"value","min":-999,"max":999})";
        entries.push_back(R"({"mode":"rw","id":)" + to_string(dpid) + R"(,"type":)" + type + '}');
    }
    ASSERT_TRUE(world_add(id, '[' + uni_join(entries, ',') + ']'));
}

void Decoders::settle() {
    for (const auto post : {z3_work_post, z3_cloud_post}) wait_behind(post);
}

std::string Decoders::reports() {
    std::string all;
    for (const std::string& one : take(&SEEN_S::reports)) all += (all.empty() ? "" : " | ") + one;
    return all;
}

TEXTS Decoders::calls() {
    return take(&SEEN_S::calls);
}

std::string Decoders::log() {
    return take(&SEEN_S::log);
}

// --- the host and the gateway

bool rori_z3_host_is_connected() {
    return true;
}

int host_channel_send(uint16_t, const TY_Z3_MSG_S& msg) {
    const std::lock_guard lock(seen().mtx);
    EXPECT_TRUE(host_decode(msg.payload, decoder_world.sent.emplace_back()));
    return 0;
}

DEV_IF_PTR rori_iot_get_dev_if(TEXT id) {
    const auto found = decoder_world.devices.find(id);
    return found == decoder_world.devices.end() ? nullptr
                                                : std::make_shared<DEV_IF_S>(found->second);
}

int gw_mgr_get_engr_mode() {
    return decoder_world.engr_mode;
}

// --- the services

int rori_z3_remote_group_relation_req(TEXT) {
    note("relations");
    return 0;
}

void temp_ctrl_report_parse(const TY_APS_FRAME_S& frame, TEXT) {
    note("thermostat " + uni_hex_to_ascs(frame.data));
}

int rori_svc_ir_attribute_report(uint8_t type_index, uint8_t version, TEXT) {
    note("infrared " + to_string(type_index) + ' ' + to_string(version));
    return 0;
}

int gw_svc_ir_study_report(TEXT, std::span<const uint8_t> code) {
    note("learned " + uni_hex_to_ascs(code));
    return 0;
}

int rex_encrypt_process_rept(ENCRYPT_CTX_E, TEXT, std::span<const uint8_t> data,
                             REX_LOCK_ANSWER_S& out) {
    note("decrypt " + uni_hex_to_ascs(data));
    out = decoder_world.decrypted;
    return 0;
}

int rori_zigbee_lc_dp_raw_report(TEXT, uint8_t dpid, std::span<const uint8_t>) {
    note("hook " + to_string(dpid));
    return 0;
}
