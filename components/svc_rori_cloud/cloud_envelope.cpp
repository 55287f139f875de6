/*
 * Packs messages into the payloads of the cloud and the LAN, and opens them again. A payload is a
 * head with version, serial and source, followed by the message in the form that FORMATS lists for
 * its command type and version: sealed, encrypted in blocks, or clear. The packing functions all
 * end in rori_pack_special_protocol_data, and the parsing ones in the rori_parse_protocol_data
 * that takes a command type. ReplayWindow stands apart: parsing doesn't consult it, so a caller
 * has to pass it the source and serial of the head.
 */
#include "svc_rori_cloud/cloud_envelope.h"

#include <algorithm>

#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/types.h"
#include "runtime/uni_time.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

constexpr size_t VERSION_SIZE = 3;
// The version is filled up to 7 bytes, so the serial takes bytes 7 to 10 and the source 11 to 14.
constexpr size_t SERIAL_AT = 7;

// Views of the caller's texts, valid only while the packing call runs.
struct MESSAGE_S {
    uint32_t protocol;
    std::string_view data;
    std::string_view extra;
};

using PACK = int (*)(const PROTOCOL_HEAD_S& head, std::string_view key, const MESSAGE_S& message,
                     std::string& out);
using OPEN = int (*)(std::string_view payload, std::string_view key, std::string& text);

std::string print(const MESSAGE_S& message) {
    return protocol_text(message.protocol, uni_time_get_posix(), message.data, message.extra);
}

// The head stays readable but goes into the tag as `extra`. If its version, serial or source is
// changed on the way, the payload no longer opens.
int pack_sealed(const PROTOCOL_HEAD_S& head, std::string_view key, const MESSAGE_S& message,
                std::string& out) {
    const std::string front = protocol_head(head);
    const std::string sealed = cloud_seal(key, front, print(message));
    // Sealing gives an empty text only on failure, for example for a key that is not 16 bytes
    // long.
    if (sealed.empty()) return OPRT_INVALID_PARM;
    out = front + sealed;
    return OPRT_OK;
}

// The payload must hold a whole head, or substr throws; rori_parse_protocol_data checks that
// before it calls an opener.
int open_sealed(std::string_view payload, std::string_view key, std::string& text) {
    return cloud_open(key, payload.substr(0, PROTOCOL_HEAD_SIZE),
                      payload.substr(PROTOCOL_HEAD_SIZE), text);
}

int pack_clear(const PROTOCOL_HEAD_S& head, std::string_view /*key*/, const MESSAGE_S& message,
               std::string& out) {
    // The source is written as 1 here, whatever the caller passed.
    out = protocol_head({head.version, head.serial, 1}) + print(message);
    return OPRT_OK;
}

int open_clear(std::string_view payload, std::string_view /*key*/, std::string& text) {
    text = payload.substr(PROTOCOL_HEAD_SIZE);
    return OPRT_OK;
}

// This format has no "protocol" and "data" around the message: the object in `data` is sent
// itself, with the time added. `extra` and the protocol number are not used.
int pack_block(const PROTOCOL_HEAD_S& head, std::string_view key, const MESSAGE_S& message,
               std::string& out) {
    const std::string text = protocol_with_time(message.data, uni_time_get_posix());
    if (text.empty()) return OPRT_COM_ERROR;
    // first<AES128_BLOCK>() below has no check of its own, so a shorter key must be turned away
    // here.
    if (key.size() != AES128_BLOCK) return OPRT_INVALID_PARM;
    std::vector<uint8_t> sealed;
    const int ret = aes128_ecb_encode(bytes_of(text), sealed, bytes_of(key).first<AES128_BLOCK>());
    if (ret == OPRT_OK) out = protocol_head(head) + std::string(text_of(sealed));
    return ret;
}

int open_block(std::string_view payload, std::string_view key, std::string& text) {
    if (key.size() != AES128_BLOCK) return OPRT_INVALID_PARM;
    std::vector<uint8_t> opened;
    const int ret = aes128_ecb_decode(bytes_of(payload.substr(PROTOCOL_HEAD_SIZE)), opened,
                                      bytes_of(key).first<AES128_BLOCK>());
    if (ret != OPRT_OK) return ret;
    // Devices pad in their own ways: the object is what counts.
    const std::string_view all = text_of(opened);
    // Skips blanks and control bytes in front. As uint8_t, bytes from 0x80 on count as large and
    // not as negative, so they are not skipped and fail the test for '{'.
    const size_t first =
        std::ranges::find_if(all, [](uint8_t c) { return c >= '!'; }) - all.begin();
    // Cuts off what follows the object. With one control byte and a blank before {"a":1} and two
    // padding bytes after it, first is 2 and last is 8, so 7 characters remain. That they are
    // valid JSON is not checked.
    const size_t last = all.rfind('}');
    if (first >= all.size() || all[first] != '{' || last == std::string_view::npos || last < first)
        return OPRT_COM_ERROR;
    text = all.substr(first, last - first + 1);
    return OPRT_OK;
}

struct FORMAT_S {
    std::string_view version;
    int cmd_type;
    PACK pack;
    OPEN open;
};

// Looked up by type and version together, so "3.3" is unknown as a cloud message. The 2.x versions
// share their functions and differ only in the version in the head, which the tag covers.
constexpr FORMAT_S FORMATS[] = {
    {"2.0", PROTOCOL_CMD_CLOUD, pack_sealed, open_sealed},
    {"2.1", PROTOCOL_CMD_CLOUD, pack_sealed, open_sealed},
    {"2.2", PROTOCOL_CMD_CLOUD, pack_sealed, open_sealed},
    {"2.3", PROTOCOL_CMD_CLOUD, pack_sealed, open_sealed},
    {"3.3", PROTOCOL_CMD_LAN, pack_block, open_block},
    {"3.4", PROTOCOL_CMD_LAN, pack_clear, open_clear},
    {"3.5", PROTOCOL_CMD_LAN, pack_clear, open_clear},
};

// The result points into the constant table and stays valid; null means that the pair is not
// supported.
const FORMAT_S* find_format(int cmd_type, std::string_view version) {
    const auto* it = std::ranges::find_if(FORMATS, [&](const FORMAT_S& format) {
        return format.cmd_type == cmd_type && format.version == version;
    });
    return it == std::end(FORMATS) ? nullptr : it;
}

constexpr std::string_view BLANKS = " \t\r\n";

// The members of a JSON object, without its braces; false when it is none.
bool members(std::string_view object, std::string_view& inner) {
    const size_t first = object.find_first_not_of(BLANKS);
    const size_t last = object.find_last_not_of(BLANKS);
    // A single character can't be both braces. Without this, the length below would wrap around
    // for it.
    if (first == std::string_view::npos || last == first) return false;
    if (object[first] != '{' || object[last] != '}') return false;
    inner = object.substr(first + 1, last - first - 1);
    // Drops blanks in front, so that "{ }" gives an empty text like "{}" does. Callers decide by
    // that whether a comma is needed.
    inner.remove_prefix(std::min(inner.find_first_not_of(BLANKS), inner.size()));
    return true;
}

}  // namespace

std::string protocol_text(uint32_t protocol, int64_t posix_s, std::string_view data,
                          std::string_view extra) {
    // Protocol 5, time 100, data {"a":1} and extra {"x":2} give
    // {"protocol":5,"t":100,"data":{"a":1},"x":2}. `data` is put in unchecked and must be a JSON
    // value already.
    std::string text = "{\"protocol\":" + std::to_string(protocol) +
                       ",\"t\":" + std::to_string(posix_s) + ",\"data\":";
    text += data;
    // An `extra` that is no object, or has no members, is left out without an error.
    if (std::string_view more; members(extra, more) && !more.empty()) {
        text += ',';
        text += more;
    }
    text += '}';
    return text;
}

// The time goes last: {"a":1} at 100 becomes {"a":1,"t":100}, and {} becomes {"t":100}. An empty
// result means that `object` was none. A "t" already in it is not looked for and would then appear
// twice.
std::string protocol_with_time(std::string_view object, int64_t posix_s) {
    std::string_view inner;
    if (!members(object, inner)) return {};
    std::string text = "{";
    text += inner;
    if (!inner.empty()) text += ',';
    return text + "\"t\":" + std::to_string(posix_s) + "}";
}

std::string protocol_head(const PROTOCOL_HEAD_S& head) {
    ByteWriter out;
    out.padded_text(head.version, SERIAL_AT).be32(head.serial).be32(head.source);
    return std::string(text_of(out.view()));
}

int rori_pack_special_protocol_data(int cmd_type, std::string_view version, std::string_view data,
                                    std::string_view extra, uint32_t protocol, uint32_t serial,
                                    uint32_t source, std::string_view key, std::string& out) {
    // Tested first, because `data` goes into the JSON text as it is and an empty one would leave
    // "data": without a value.
    if (data.empty()) return OPRT_INVALID_PARM;
    const FORMAT_S* format = find_format(cmd_type, version);
    if (!format) return OPRT_COM_ERROR;
    return format->pack({std::string(version), serial, source}, key, {protocol, data, extra}, out);
}

int rori_pack_protocol_data(int cmd_type, std::string_view version, std::string_view data,
                            uint32_t protocol, uint32_t serial, uint32_t source,
                            std::string_view key, std::string& out) {
    return rori_pack_special_protocol_data(cmd_type, version, data, {}, protocol, serial, source,
                                           key, out);
}

// Without a command type the LAN formats are meant.
int rori_pack_protocol_data(std::string_view version, std::string_view data, uint32_t protocol,
                            uint32_t serial, uint32_t source, std::string_view key,
                            std::string& out) {
    return rori_pack_protocol_data(PROTOCOL_CMD_LAN, version, data, protocol, serial, source, key,
                                   out);
}

int rori_parse_protocol_data(int cmd_type, std::string_view version, std::string_view payload,
                             std::string_view key, std::string& text, PROTOCOL_HEAD_S* head) {
    // The openers and the reader below cut the payload at fixed places and rely on this.
    if (payload.size() < PROTOCOL_HEAD_SIZE) return OPRT_INVALID_PARM;
    const FORMAT_S* format = find_format(cmd_type, version);
    // The payload must bear the version that the caller expects; one marked "2.2" is not opened as
    // "2.3", even though both use the same opener.
    if (!format || !payload.starts_with(version)) return OPRT_COM_ERROR;
    const int ret = format->open(payload, key, text);
    ByteReader numbers(payload.substr(SERIAL_AT));
    // Filled only when the payload has opened, so that a 2.x head has been checked by the tag.
    // Inside braces the two reads run from left to right, which puts the serial before the source.
    if (ret == OPRT_OK && head)
        *head = {std::string(payload.substr(0, VERSION_SIZE)), numbers.be32(), numbers.be32()};
    return ret;
}

int rori_parse_protocol_data(std::string_view version, std::string_view payload,
                             std::string_view key, std::string& text, PROTOCOL_HEAD_S* head) {
    return rori_parse_protocol_data(PROTOCOL_CMD_LAN, version, payload, key, text, head);
}

// For callers that don't need the head: serial and source are not handed out.
int rori_parse_special_protocol_data(int cmd_type, std::string_view version,
                                     std::string_view payload, std::string_view key,
                                     std::string& text) {
    return rori_parse_protocol_data(cmd_type, version, payload, key, text);
}

// Accepts each serial of a source once, within a window. For each source it keeps the highest
// serial and 64 bits for those below it, where bit n - 1 says that highest - n was seen. It takes
// no lock, so calls from several threads must be kept apart. Ask only after the payload has
// opened, because an accepted serial moves the window.
bool ReplayWindow::accept(uint32_t source, uint32_t serial) {
    constexpr size_t SOURCE_MAX = 5;
    constexpr uint32_t BITS = 64;
    const auto it = std::ranges::find(sources_, source, &SOURCE_S::source);
    if (it == sources_.end()) {
        // The front is the source whose last accepted message is the oldest. If it comes back
        // later, it starts anew with any serial.
        if (sources_.size() == SOURCE_MAX) sources_.erase(sources_.begin());
        // The first serial is taken as it comes. No bit is set, so up to 64 serials below it can
        // still arrive late.
        sources_.push_back({source, serial, 0});
        return true;
    }
    SOURCE_S& known = *it;
    // After its last serial a sender counts on from 0.
    if (int32_t(serial - known.highest) > 0) {
        // With highest 10 and serial 13 the step is 3: the bits move up by 3, and bit 2 now stands
        // for 10. A late 12 then finds bit 0 clear and passes, while another 10 finds bit 2 set
        // and is refused. From 4294967295 to 0 the step is 1, as unsigned numbers wrap.
        const uint32_t step = serial - known.highest;
        // Shifting 64 bits by 64 or more is undefined, so the old bits are dropped explicitly. At
        // a step of exactly 64 the previous highest still fits, as bit 63.
        known.below = step < BITS ? known.below << step : 0;
        if (step <= BITS) known.below |= uint64_t{1} << (step - 1);
        known.highest = serial;
    } else {
        const uint32_t back = known.highest - serial;
        // 0 is the highest serial again. Beyond 64 there is no bit left to tell whether it was
        // seen, so it is refused.
        if (back == 0 || back > BITS) return false;
        const uint64_t bit = uint64_t{1} << (back - 1);
        if (known.below & bit) return false;
        known.below |= bit;
    }
    // Moves this source to the end, which keeps the list in order of use for the removal above.
    // `known` refers to a place in the list and may now be another source.
    std::rotate(it, it + 1, sources_.end());
    return true;
}
