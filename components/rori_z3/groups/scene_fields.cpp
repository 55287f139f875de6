#include "rori_z3/groups/scene_fields.h"

#include <algorithm>
#include <optional>

#include "rori_z3/clusters.h"

namespace {

constexpr int IN_PAYLOAD = -1;

// Colours are left out: a scene holds them in other words than the commands.
constexpr struct {
    uint16_t cluster;
    uint8_t command;
    int value;
} SETTERS[] = {{Z3_CLUSTER_ON_OFF, 0x00, 0},           {Z3_CLUSTER_ON_OFF, 0x01, 1},
               {Z3_CLUSTER_LEVEL, 0x00, IN_PAYLOAD},   {Z3_CLUSTER_LEVEL, 0x04, IN_PAYLOAD},
               {Z3_CLUSTER_COVERING, 0x00, 0},         {Z3_CLUSTER_COVERING, 0x01, 100},
               {Z3_CLUSTER_COVERING, 0x05, IN_PAYLOAD}};

std::optional<uint8_t> value_of(const TY_APS_FRAME_S& frame) {
    if (frame.mfrCode != 0) return std::nullopt;
    const auto* row = std::ranges::find_if(SETTERS, [&](const auto& setter) {
        return setter.cluster == frame.clusterId && setter.command == frame.cmdId;
    });
    if (row == std::end(SETTERS)) return std::nullopt;
    if (row->value != IN_PAYLOAD) return uint8_t(row->value);
    return frame.data.empty() ? std::nullopt : std::optional(frame.data[0]);
}

// The first value of the cluster's set, or null.
uint8_t* find_value(std::span<uint8_t> fields, uint16_t cluster) {
    constexpr size_t HEAD = 3;
    while (fields.size() > HEAD) {
        const size_t size = fields[2];
        if (size > fields.size() - HEAD) return nullptr;
        if (size > 0 && (fields[0] | fields[1] << 8) == cluster) return &fields[HEAD];
        fields = fields.subspan(HEAD + size);
    }
    return nullptr;
}

}  // namespace

bool rori_z3_scene_fields_put(std::span<uint8_t> fields, std::span<const TY_APS_FRAME_S> commands,
                              uint8_t endpoint) {
    bool any = false, all = true;
    for (const TY_APS_FRAME_S& command : commands) {
        if (command.cmdType != Z3_CMD_CLUSTER) continue;  // it only asks
        if (command.dstEp != endpoint && command.dstEp != Z3_ENDPOINT_ALL) continue;
        const std::optional<uint8_t> value = value_of(command);
        uint8_t* field = value ? find_value(fields, command.clusterId) : nullptr;
        if (field) *field = *value;
        (field ? any : all) = field != nullptr;
    }
    return any && all;
}
