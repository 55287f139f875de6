#include "tal_zigbee_host_slabs/ops/custom_frame.h"

#include <algorithm>

#include "platform/zigbee/ezsp_commands.h"
#include "runtime/bytes.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/host_message.h"

namespace {

constexpr uint8_t SET_EUI = 0x02;
constexpr uint8_t SET_CCA = 0x03;

// An overheard command: 0, length, APS control, group, cluster, profile, endpoint, counter, ZCL.
constexpr size_t HEADER_SIZE = 11;
constexpr size_t MAX_ZCL_SIZE = 32;
constexpr uint8_t SCENES_CLUSTER = 0x05;
constexpr uint8_t RECALL_SCENE = 0x05;

// A Recall Scene; group and scene follow the command. A broadcast's header is a byte shorter.
struct RECALL_FORM_S {
    uint8_t length;
    uint8_t control;
    size_t cluster_at;
    size_t command_at;
};
constexpr RECALL_FORM_S RECALL_FORMS[] = {{0x0F, 0x0C, 5, 13}, {0x0E, 0x08, 4, 12}};

int send(uint8_t command, std::span<const uint8_t> value) {
    const auto frame = ByteWriter().u8(command).u8(uint8_t(value.size())).bytes(value).take();
    PR_DEBUG("Custom cmd:%s", z3_spaced_hex(frame).c_str());
    std::vector<uint8_t> reply;
    if (ezspCustomFrame(frame, reply) != ZB_OK || reply.size() != 3) {
        PR_ERR("ezspCustomFrame error.");
        return OPRT_COM_ERROR;
    }
    const uint8_t status = reply[2];
    PR_AT_LEVEL(status == 0 ? LOG_LEVEL_DEBUG : LOG_LEVEL_ERR,
                "ezspCustomFrame cmd:%d status:%02x.", command, status);
    return status == 0 ? OPRT_OK : OPRT_COM_ERROR;
}

std::optional<Z3_GROUP_SCENE_S> overheard_command(std::span<const uint8_t> payload) {
    for (const RECALL_FORM_S& form : RECALL_FORMS) {
        if (payload[1] != form.length || payload[2] != form.control ||
            payload[form.cluster_at] != SCENES_CLUSTER)
            continue;
        ByteReader in(payload);
        in.skip(form.command_at);
        const uint8_t command = in.u8();
        const Z3_GROUP_SCENE_S recall{in.le16(), in.u8()};
        if (!in.ok()) {
            PR_WARN("a scene command of %zu bytes is cut off", payload.size());
            return std::nullopt;
        }
        if (command == RECALL_SCENE) return recall;
    }
    if (payload[5] == SCENES_CLUSTER) return std::nullopt;

    const auto zcl = payload.subspan(HEADER_SIZE);
    if (zcl.size() > MAX_ZCL_SIZE) {
        PR_ERR("[%s:%d] error zcl_len:%d.", "ezspCustomFrameHandler", __LINE__, int(zcl.size()));
        return std::nullopt;
    }
    ByteReader in(payload.subspan(3));
    return Z3_GROUP_SCENE_S{in.le16(), 0, in.le16(), {zcl.begin(), zcl.end()}};
}

}  // namespace

int z3_custom_frame_set_eui(const EUI64& eui64) {
    return send(SET_EUI, eui64);
}

int z3_custom_frame_set_cca(uint8_t threshold) {
    return send(SET_CCA, {&threshold, 1});
}

void ezspCustomFrameHandler(std::span<const uint8_t> payload) {
    PR_DEBUG("custom frame of %zu bytes", payload.size());
    if (payload.size() < HEADER_SIZE) {
        PR_WARN("a custom frame of %zu bytes is too short", payload.size());
        return;
    }
    if (std::ranges::count(payload.subspan(2, 4), 0xFF) == 4) {
        PR_DEBUG("Is green power.return.payload: %.127s", z3_spaced_hex(payload).c_str());
        return;
    }
    if (payload[0] != 0) return;
    if (const auto command = overheard_command(payload))
        zb_call(host_report_cbs().grp_scene_report, *command);
}

std::string z3_spaced_hex(std::span<const uint8_t> bytes) {
    std::string text;
    for (const uint8_t byte : bytes) text += uni_format("%02x ", byte);
    return text;
}
