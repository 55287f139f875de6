#include "platform/zigbee/zcl.h"

#include "platform/zigbee/framework.h"
#include "runtime/bytes.h"

namespace {

constexpr uint8_t FRAME_TYPE = 0x03;

uint8_t last_sequence = 0;

EmberStatus answer(ZB_COMMAND_S& command, bool cluster_specific, uint8_t id, ZB_BYTES payload) {
    command.answered = true;
    ByteWriter out;
    out.u8(ZB_ZCL_NO_DEFAULT_RESPONSE | (cluster_specific ? ZB_ZCL_CLUSTER_SPECIFIC : 0) |
           (command.maker ? ZB_ZCL_MAKER_SPECIFIC : 0) |
           (command.to_client ? 0 : ZB_ZCL_TO_CLIENT));
    if (command.maker) out.le16(*command.maker);
    out.u8(command.sequence).u8(id).bytes(payload);

    const bool green_power = command.aps.destination_endpoint == ZB_GP_ENDPOINT;
    ZB_APS_S aps{.cluster = command.aps.cluster,
                 .source_endpoint = green_power ? ZB_GP_ENDPOINT : ZB_HOME_ENDPOINT,
                 .destination_endpoint = command.aps.source_endpoint,
                 .options = ZB_APS_USUAL};
    return emberAfSendUnicast(command.sender, aps, out.view());
}

}  // namespace

uint8_t emberAfNextSequence() {
    return last_sequence = (last_sequence + 1) & 0x7F;
}

uint8_t zb_last_sequence() {
    return last_sequence;
}

std::vector<uint8_t> zb_zcl_frame(uint8_t control, uint8_t id, ZB_BYTES payload) {
    return ByteWriter().u8(control).u8(emberAfNextSequence()).u8(id).bytes(payload).take();
}

std::optional<ZB_COMMAND_S> zb_zcl_parse(const ZB_MESSAGE_S& message) {
    ZB_COMMAND_S command{message};
    ByteReader in(message.bytes);
    const uint8_t control = in.u8();
    command.cluster_specific = (control & FRAME_TYPE) == ZB_ZCL_CLUSTER_SPECIFIC;
    command.to_client = control & ZB_ZCL_TO_CLIENT;
    command.no_default_response = control & ZB_ZCL_NO_DEFAULT_RESPONSE;
    if (control & ZB_ZCL_MAKER_SPECIFIC) command.maker = in.le16();
    command.sequence = in.u8();
    command.id = in.u8();
    command.payload = in.rest();
    if (!in.ok()) return {};
    return command;
}

EmberStatus zb_zcl_answer(ZB_COMMAND_S& command, uint8_t id, ZB_BYTES payload) {
    return answer(command, command.cluster_specific, id, payload);
}

void zb_zcl_default_response(ZB_COMMAND_S& command, uint8_t status) {
    if (command.answered || command.cast != ZB_CAST_E::unicast) return;
    if (!command.cluster_specific && command.id == ZB_ZCL_DEFAULT_RESPONSE) return;
    if (status == ZB_ZCL_SUCCESS && command.no_default_response) return;
    const uint8_t payload[] = {command.id, status};
    (void)answer(command, false, ZB_ZCL_DEFAULT_RESPONSE, payload);  // a device asks again
}
