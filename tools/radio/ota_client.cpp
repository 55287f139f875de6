/*
 * Simulates the device's side of a Zigbee OTA upgrade as handlers for four commands. A notify
 * leads to a query, the answer to that starts the fetch, and go_on picks the next request after
 * each block until the file is whole. The state lies in node.download, whose one timer repeats the
 * latest request until an answer comes or the tries are used up. The new version takes effect only
 * in on_upgrade, which compares the file once more.
 */
#include "tools/radio/ota_client.h"

#include "tools/radio/air.h"
#include "tools/radio/clusters.h"

namespace {

using enum RADIO_ZCL_E;

constexpr uint16_t OTA = 0x0019;
constexpr uint8_t NOTIFY = 0x00, QUERY = 0x01, IMAGE = 0x02, GET_BLOCK = 0x03, BLOCK = 0x05,
                  END = 0x06, UPGRADE = 0x07;
constexpr uint32_t MAGIC = 0x0BEEF11E;
constexpr size_t HEADER_SIZE = 56, BEFORE_ELEMENT = HEADER_SIZE + 6, FILE_MAX = 1 << 20;
constexpr uint8_t BLOCK_MAX = 64;
constexpr int TRIES = 4;
constexpr int64_t REPEAT_MS = 30000;

// Sends at once and again every 30 s: with four tries at 0, 30, 60 and 90 s. The next request
// restarts the same timer, so it ends the repeats of the one before.
void ask(RADIO_NODE_S& node, uint8_t endpoint, uint8_t command, RADIO_BYTES payload,
         int tries = TRIES) {
    air_send(node, radio_zcl_command(node, {OTA, 0, endpoint}, command, payload));
    if (tries == 1) return node.air->time.cancel(node.download.repeat);
    node.air->time.restart(node.download.repeat, REPEAT_MS,
                           [=, &node] { ask(node, endpoint, command, payload, tries - 1); });
}

// A request begins with one byte of its own and names an image.
ByteWriter request(uint8_t first, uint32_t version) {
    return ByteWriter().u8(first).le16(RADIO_MAKER_CODE).le16(RADIO_IMAGE_TYPE).le32(version);
}

bool names_own_type(ByteReader& in) {
    const uint16_t maker = in.le16();
    return in.le16() == RADIO_IMAGE_TYPE && maker == RADIO_MAKER_CODE;
}

void end_download(RADIO_NODE_S& node) {
    // Cancelled first, since the line below overwrites the timer's handle.
    node.air->time.cancel(node.download.repeat);
    node.download = {};
}

bool is_sound(const RADIO_DOWNLOAD_S& download) {
    // The size test comes first: a size under 62 would make the subtraction wrap round.
    return download.size >= BEFORE_ELEMENT &&
           download.file == radio_device_image(download.version, download.size - BEFORE_ELEMENT);
}

void go_on(RADIO_CALL_S& call) {
    RADIO_NODE_S& node = call.node;
    const RADIO_DOWNLOAD_S& download = node.download;
    if (const auto offset = uint32_t(download.file.size()); offset < download.size)
        return ask(node, call.endpoint, GET_BLOCK,
                   request(0, download.version).le32(offset).u8(BLOCK_MAX).take());
    if (is_sound(download))
        return ask(node, call.endpoint, END, request(0, download.version).take());
    // Sent once, without repeats, because the download is dropped right after.
    ask(node, call.endpoint, END, request(uint8_t(invalid_image), download.version).take(), 1);
    end_download(node);
}

RADIO_ZCL_E on_notify(RADIO_CALL_S& call) {
    end_download(call.node);
    ask(call.node, call.endpoint, QUERY, request(0, call.node.version).take());
    call.answered = true;
    return ok;
}

RADIO_ZCL_E on_image(RADIO_CALL_S& call) {
    RADIO_DOWNLOAD_S& download = call.node.download;
    end_download(call.node);
    call.answered = true;
    if (call.in.u8() != 0 || !names_own_type(call.in)) return ok;
    download.version = call.in.le32();
    download.size = call.in.le32();
    // A cut-off message or a file above 1 MiB starts nothing.
    if (call.in.ok() && download.size <= FILE_MAX) go_on(call);
    return ok;
}

RADIO_ZCL_E on_block(RADIO_CALL_S& call) {
    ByteReader& in = call.in;
    RADIO_DOWNLOAD_S& download = call.node.download;
    call.answered = true;
    if (in.u8() != 0) {
        end_download(call.node);
        return ok;
    }
    if (!names_own_type(in) || in.le32() != download.version) return ok;
    // Requests are repeated, so a block may come twice; only the one at the end of the held bytes
    // is added.
    if (in.le32() != download.file.size() || download.file.size() >= download.size) return ok;
    download.file += in.text(in.u8());
    if (in.ok()) go_on(call);
    return ok;
}

RADIO_ZCL_E on_upgrade(RADIO_CALL_S& call) {
    RADIO_NODE_S& node = call.node;
    call.answered = true;
    // The command may come before the file is whole or after it was dropped.
    if (!is_sound(node.download)) return ok;
    node.version = node.download.version;
    device_store(node, radio_basic(node, RADIO_BASIC_VERSION), node.version & 0xFF);
    node.air->tell(node.name + " has new firmware");
    device_restart(node);
    return ok;
}

constexpr RADIO_CLUSTER_COMMAND_S COMMANDS[] = {
    {OTA, NOTIFY, 2, on_notify},
    {OTA, IMAGE, 1, on_image},
    {OTA, BLOCK, 1, on_block},
    {OTA, UPGRADE, 16, on_upgrade},
};

}  // namespace

std::string radio_ota_file(uint16_t image_type, uint32_t version,
                           std::span<const uint8_t> element) {
    constexpr uint16_t HEADER_VERSION = 0x0100, STACK_PRO = 2, UPGRADE_IMAGE = 0x0000;
    ByteWriter file;
    // The header adds up to 56 bytes: 10 on this line, 10 on the next, 32 of text and 4 for the
    // whole size. An element of 100 bytes gives 162 there and 100 in its own tag.
    file.le32(MAGIC).le16(HEADER_VERSION).le16(HEADER_SIZE).le16(0);
    file.le16(RADIO_MAKER_CODE).le16(image_type).le32(version).le16(STACK_PRO);
    file.padded_text("made by the stand-in radio", 32).le(BEFORE_ELEMENT + element.size(), 4);
    file.le16(UPGRADE_IMAGE).le(element.size(), 4).bytes(element);
    return std::string(text_of(file.view()));
}

std::string radio_device_image(uint32_t version, size_t size) {
    // The standard fixes this generator's sequence, so a version and size give the same bytes in
    // any process; is_sound needs that.
    std::minstd_rand random(version);
    RADIO_BYTES element(size);
    for (uint8_t& byte : element) byte = uint8_t(random() >> 8);
    return radio_ota_file(RADIO_IMAGE_TYPE, version, element);
}

std::span<const RADIO_CLUSTER_COMMAND_S> ota_client_commands() {
    return COMMANDS;
}
