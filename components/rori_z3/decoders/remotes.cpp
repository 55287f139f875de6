#include "rori_z3/decoders/remotes.h"

#include <algorithm>
#include <string>

#include "rori_z3/decoders/ir_control.h"
#include "rori_z3/groups/remote_groups.h"
#include "rori_z3/z3_work.h"
#include "runtime/hex_text.h"

using namespace z3_decode;

namespace {

constexpr uint16_t INFRARED = 0xE004;

// --- for lights

// It has no state of its own, but answers commands.
bool is_default_response(const DECODING_S& d) {
    return d.frame.cmdId == ZCL_DEFAULT_RESPONSE;
}

void scene_table(DECODING_S& d, BYTES value) {
    constexpr size_t DIGITS = 96;
    std::string digits = lower_hex(value);
    digits.resize(DIGITS, '0');
    d.add_text(14, digits);
}

// Here and below, a failed post and a failed request are logged where they fail.
void wants_relations(DECODING_S& d, BYTES value) {
    if (value[0] != 1) return;
    (void)z3_cloud_post(
        [id = std::string(d.dev_id)] { (void)rori_z3_remote_group_relation_req(id); });
}

constexpr ROW_S ATTRIBUTE_ROWS[] = {
    only(is_default_response, {ON_OFF, 0x0000, U8, ep(), PROP_BOOL, "ucOnOffVal = %u."}),
    {ON_OFF, 0x8004, U8, 11, PROP_ENUM, "uiValTmp = %u."},
    {ON_OFF, 0x8001, U8, 101, PROP_ENUM, "uiValTmp = %u."},
    own(0xE001, 0xD011, scene_table),
    own(0xE002, 0xD011, wants_relations),
};
constexpr FAMILY_S ATTRIBUTES = {
    .rows = ATTRIBUTE_ROWS,
    .cluster = {"HaRemoteDimmableSwitch don't suspport cluster id: 0x%04x.\n"},
    .group_rule = true,
    .default_response = true};

// The group that the remote controls, and the key, counted from 1.
void scene_key(DECODING_S& d, BYTES payload) {
    if (is_too_short(payload, 3)) return;
    if (payload[2] == 0) {
        PR_ERR("remote_dimmable_scene_save_gid report key id error");
        return;
    }
    if (remote_dimmable_scene_save_group(d.dev_id, uint16_t(number_of(payload, U16))) != 0)
        PR_ERR("remote_dimmable_scene_save_gid error");
    const uint8_t key[] = {uint8_t(payload[2] - 1)};
    press<52>(d, key);
}

constexpr ROW_S KEYS[] = {
    only(subtype<2>, own(ANY, 0xFD, scene_key)),
    only(subtype<1>, own(ANY, 0xFD, press<ep()>)),
    only(other_than<1, 2>, own(ANY, 0xFD, press<ep(1, 1)>)),
    only(subtype<1>, own(ANY, 0xFC, press<12>)),
};

// --- infrared

void library_version(DECODING_S& d, BYTES version) {
    constexpr uint8_t ISSUE_TYPE = 2;
    if (const int ret = rori_svc_ir_attribute_report(ISSUE_TYPE, version[0], d.dev_id))
        PR_ERR("rori_svc_ir_attribute_report op_ret:%d", ret);
}

void learned_code(DECODING_S& d, BYTES payload) {
    if (is_too_short(payload, 1)) return;
    (void)z3_cloud_post([id = std::string(d.dev_id), code = d.frame.data] {
        (void)gw_svc_ir_study_report(id, code);
    });
}

constexpr ROW_S INFRARED_ATTRIBUTES[] = {own(INFRARED, 0x0000, library_version)};
constexpr ROW_S INFRARED_COMMANDS[] = {
    own(INFRARED, 0x04, learned_code),
    own(INFRARED, 0x05, [](DECODING_S&, BYTES) {}),  // known, and of no use
};

constexpr COMPLAINT_S UNKNOWN_KEY = {"Don't support cmd:%x.\n", LOG_LEVEL_DEBUG};

}  // namespace

void DevDataReport_HaRemoteDimmableSwitch(const Z3_INPUT_S& in) {
    PR_DEBUG("Remote stwitch on off report");
    decode(ATTRIBUTES, in);
}

void DevDataReport_HaRemoteCmd(const Z3_INPUT_S& in) {
    decode({.rows = KEYS, .id = UNKNOWN_KEY}, in);
}

void DevDataReport_HaIrRemote(const Z3_INPUT_S& in) {
    if (rori_z3_uddd_bit0(in.uddd)) decode({INFRARED_ATTRIBUTES}, in);
}

void DevDataReport_HaIrRemoteCmd(const Z3_INPUT_S& in) {
    constexpr COMPLAINT_S CLUSTER = {"HaIR_REMOTE_CONTROL don't suspport cluster id: 0x%04x.\n"};
    if (rori_z3_uddd_bit0(in.uddd)) decode({INFRARED_COMMANDS, CLUSTER, UNKNOWN_KEY}, in);
}
