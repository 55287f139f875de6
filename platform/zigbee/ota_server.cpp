#include "platform/zigbee/ota_server.h"

#include <algorithm>

#include "platform/zigbee/framework.h"
#include "platform/zigbee/local_clusters.h"
#include "platform/zigbee/zcl.h"
#include "runtime/bytes.h"

namespace {

constexpr size_t BLOCK_MAX = 48;
constexpr uint8_t IMAGE_NOTIFY = 0x00, QUERY_RESPONSE = 0x02, BLOCK_RESPONSE = 0x05,
                  END_RESPONSE = 0x07, SPECIFIC_FILE_RESPONSE = 0x09;

struct STATE_S {
    ZB_OTA_FILE_S image;  // without bytes before the first notify
    uint16_t client = ZB_NO_NODE;
};

STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

ZB_OTA_ID_S read_id(ByteReader& in) {
    return {in.le16(), in.le16(), in.le32()};
}

std::vector<uint8_t> id_bytes(const ZB_OTA_ID_S& id) {
    return ByteWriter().le16(id.maker).le16(id.image_type).le32(id.version).take();
}

// The client asks again when an answer is lost.
bool answer(ZB_COMMAND_S& command, uint8_t id, const ByteWriter& payload) {
    return zb_zcl_answer(command, id, payload.view()) == ZB_OK;
}

void on_query(ZB_COMMAND_S& command, ByteReader& in) {
    const ZB_OTA_FILE_S& image = state().image;
    in.skip(1);
    const ZB_OTA_ID_S has = read_id(in);
    ByteWriter out;
    if (image.bytes.empty() || has.maker != image.id.maker ||
        has.image_type != image.id.image_type || has.version == image.id.version) {
        out.u8(ZB_ZCL_NO_IMAGE);
    } else {
        out.u8(ZB_ZCL_SUCCESS).bytes(id_bytes(image.id)).le32(uint32_t(image.bytes.size()));
    }
    answer(command, QUERY_RESPONSE, out);
}

void on_block(ZB_COMMAND_S& command, ByteReader& in) {
    in.skip(1);
    const ZB_OTA_ID_S wanted = read_id(in);
    const uint32_t offset = in.le32();
    const uint8_t max_size = in.u8();
    zb_call(zb_hooks().ota_block_request, wanted, offset, max_size);

    const ZB_OTA_FILE_S& image = state().image;
    if (wanted != image.id || offset >= image.bytes.size()) {
        answer(command, BLOCK_RESPONSE, ByteWriter().u8(ZB_ZCL_ABORT));
        return;
    }
    const size_t size = std::min({BLOCK_MAX, size_t{max_size}, image.bytes.size() - offset});
    ByteWriter out;
    out.u8(ZB_ZCL_SUCCESS).bytes(id_bytes(image.id)).le32(offset).u8(uint8_t(size));
    if (answer(command, BLOCK_RESPONSE, out.bytes(std::span(image.bytes).subspan(offset, size))))
        zb_call(zb_hooks().ota_block_sent, command.sender, offset);
}

void on_page(ZB_COMMAND_S& command, ByteReader&) {
    zb_zcl_default_response(command, ZB_ZCL_UNSUPPORTED_COMMAND);
}

void on_end(ZB_COMMAND_S& command, ByteReader& in) {
    const uint8_t status = in.u8();
    const ZB_OTA_ID_S id = read_id(in);
    zb_call(zb_hooks().ota_end, command.sender, id, status);
    if (status != ZB_ZCL_SUCCESS) return zb_zcl_default_response(command, ZB_ZCL_SUCCESS);
    // The time now and the time of the upgrade: at once.
    answer(command, END_RESPONSE, ByteWriter().bytes(id_bytes(id)).le32(0).le32(0));
}

void on_specific_file(ZB_COMMAND_S& command, ByteReader&) {
    answer(command, SPECIFIC_FILE_RESPONSE, ByteWriter().u8(ZB_ZCL_NO_IMAGE));
}

struct REQUEST_S {
    uint8_t id;
    size_t payload_min;
    void (*run)(ZB_COMMAND_S& command, ByteReader& in);
};

constexpr REQUEST_S REQUESTS[] = {
    {0x01, 9, on_query}, {0x03, 14, on_block},         {0x04, 18, on_page},
    {0x06, 9, on_end},   {0x08, 18, on_specific_file},
};

}  // namespace

EmberStatus zb_ota_notify(ZB_OTA_FILE_S image, uint16_t node, uint8_t endpoint) {
    constexpr uint8_t WITH_MAKER_AND_TYPE = 2, JITTER = 1;
    ByteWriter payload;
    payload.u8(WITH_MAKER_AND_TYPE).u8(JITTER).le16(image.id.maker).le16(image.id.image_type);
    state() = {std::move(image), node};

    ZB_APS_S aps{.cluster = ZB_CLUSTER_OTA,
                 .source_endpoint = ZB_HOME_ENDPOINT,
                 .destination_endpoint = endpoint,
                 .options = ZB_APS_USUAL};
    const uint8_t control = ZB_ZCL_CLUSTER_SPECIFIC | ZB_ZCL_TO_CLIENT | ZB_ZCL_NO_DEFAULT_RESPONSE;
    return emberAfSendUnicast(node, aps, zb_zcl_frame(control, IMAGE_NOTIFY, payload.view()));
}

uint16_t zb_ota_client() {
    return state().client;
}

bool zb_ota_server(ZB_COMMAND_S& command) {
    const auto* request = std::ranges::find(REQUESTS, command.id, &REQUEST_S::id);
    if (request == std::end(REQUESTS) || command.to_client || command.maker) return false;
    if (command.payload.size() < request->payload_min) {
        zb_zcl_default_response(command, ZB_ZCL_MALFORMED);
        return false;
    }
    ByteReader in(command.payload);
    request->run(command, in);
    return true;
}
