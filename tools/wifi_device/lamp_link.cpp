/*
 * Speaks the lamp's side of the LAN protocol over one socket. read feeds the cutter, and next
 * takes whole frames from it, opens them and checks their order. Except in version 3.3, the caller
 * must pass the key frames to on_key_start and then on_key_finish, after which key_ is the
 * session's key for both directions. answer_bytes and report_bytes only build frames; write sends
 * them. A failure shuts the connection down, but the descriptor stays open until the destructor.
 */
#include "tools/wifi_device/lamp_link.h"

#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <ctime>
#include <functional>
#include <utility>

#include "lan/lan_frame_types.h"
#include "runtime/aes128.h"
#include "runtime/bytes.h"
#include "runtime/tal_net.h"
#include "runtime/uni_random.h"
#include "svc_rori_cloud/cloud_cipher.h"

namespace {

constexpr size_t FRAME_MAX_BYTES = 4095;
constexpr size_t HEADER_SIZE = 15;
constexpr size_t RAND_SIZE = 16;
constexpr int WRITE_MS = 10'000;

LAN_FORM_E request_form(const std::string& version) {
    if (version == "3.5") return LAN_FORM_LPV35;
    return version == "3.4" ? LAN_FORM_HMAC : LAN_FORM_CRC;
}

// Answers carry a return code, which the CODE forms have a place for. Version 3.5 uses one form
// both ways, so lamp_wrap puts the code into the payload itself.
LAN_FORM_E answer_form(const std::string& version) {
    if (version == "3.5") return LAN_FORM_LPV35;
    return version == "3.4" ? LAN_FORM_CODE_HMAC : LAN_FORM_CODE_CRC;
}

std::string encrypted(std::string_view key, std::string_view text) {
    std::string sealed;
    (void)lan_ecb_encrypt(key, text, sealed);  // no text stays none
    return sealed;
}

bool decrypt(std::string_view key, std::string& text) {
    if (text.empty()) return true;
    // The input is copied because text is also the output.
    if (lan_ecb_decrypt(key, std::string(text), text) != 0) return false;
    const int length = aes_get_actual_length(bytes_of(text));
    text.resize(size_t(std::max(length, 0)));
    return length > 0;
}

// The 15 bytes are the version padded to 7 and two four-byte numbers, as report_bytes writes them.
// Only the version is checked.
bool take_header(const std::string& version, std::string& text) {
    if (text.size() < HEADER_SIZE || !text.starts_with(version)) return false;
    text.erase(0, HEADER_SIZE);
    return true;
}

// Both peers can compute this, as each knows the local key and both random strings. The XOR of the
// two is encrypted with the local key: in 3.4 the result is cut to LAN_KEY_SIZE, otherwise the
// start of rand_a serves as IV and the tag is dropped.
std::string session_key(const std::string& version, const std::string& key,
                        const std::string& rand_a, const std::string& rand_b) {
    std::string mixed(RAND_SIZE, '\0'), sealed, tag;
    std::ranges::transform(rand_a, rand_b, mixed.begin(), std::bit_xor<char>());
    if (version == "3.4") return encrypted(key, mixed).substr(0, LAN_KEY_SIZE);
    const std::string iv = rand_a.substr(0, CLOUD_IV_SIZE);
    (void)mbedtls_cipher_auth_encrypt_wrapper({key, iv, {}, mixed}, sealed, tag);  // the key fits
    return sealed;
}

}  // namespace

std::string lamp_wrap(LAN_FORM_E form, std::string_view key, LAN_FRAME_S frame) {
    frame.payload = form == LAN_FORM_LPV35 ? lan_frame_with_word(frame.ret_code, frame.payload)
                                           : encrypted(key, frame.payload);
    std::string bytes;
    (void)lan_frame_wrap(form, frame, key, bytes);  // else it stays empty
    return bytes;
}

// The cutter's form is taken from version_, so version_ has to stay declared before cutter_ in the
// class.
LampLink::LampLink(int fd, std::string version, std::string local_key)
    : fd_(fd),
      version_(std::move(version)),
      key_(std::move(local_key)),
      cutter_(lan_form_head(request_form(version_)), FRAME_MAX_BYTES) {
    if (tal_net_disable_nagle(fd_) != 0 || tal_net_set_timeout(fd_, WRITE_MS, true) != 0) hang_up();
}

LampLink::~LampLink() {
    (void)tal_net_close(fd_);  // it is gone either way
}

// Only shuts the socket down. Closing it here would let the system give the same number to another
// socket while fd() still returns it.
void LampLink::hang_up() {
    is_open_ = false;
    ::shutdown(fd_, SHUT_RDWR);
}

void LampLink::fail() {
    is_faulty_ = true;
    hang_up();
}

// One read may bring part of a frame or several, so next should be called until it gives nothing.
// An error ends the connection just as the peer's closing does.
void LampLink::read() {
    std::array<uint8_t, 16384> buffer;
    const int count = tal_net_recv(fd_, buffer);
    if (count <= 0) return hang_up();
    cutter_.add(text_of(std::span(buffer).first(size_t(count))));
}

std::optional<LAMP_FRAME_S> LampLink::next() {
    const auto bytes = is_open_ ? cutter_.next() : std::nullopt;
    if (!bytes) return std::nullopt;
    LAMP_FRAME_S request;
    // Numbers must rise strictly, starting above 0: after 5, a second 5 or a 4 ends the
    // connection, so a repeated frame is never handed out twice.
    if (!open_request(*bytes, request) || request.sequence <= last_sequence_) {
        fail();
        return std::nullopt;
    }
    last_sequence_ = request.sequence;
    return request;
}

bool LampLink::open_request(const std::string& bytes, LAMP_FRAME_S& out) const {
    LAN_FRAME_S frame;
    if (lan_frame_open(request_form(version_), bytes, key_, frame) != 0) return false;
    out = {frame.sequence, frame.type, std::move(frame.payload)};
    const bool has_header = out.type == LAN_TYPE_COMMAND || out.type == LAN_TYPE_COMMAND_NEW;
    if (version_ == "3.3") {  // no check but that the text is an object
        // In 3.3 the header stands in plain text before the encrypted part, so it comes off first.
        // In later versions it is encrypted along with the text and comes off last.
        if (has_header && !take_header(version_, out.text)) return false;
        return decrypt(key_, out.text) && (out.text.empty() || out.text.starts_with('{'));
    }
    const bool negotiates = out.type == LAN_TYPE_KEY_START || out.type == LAN_TYPE_KEY_FINISH;
    // Before the session only key frames pass, and after it only the others, so a key can't be
    // negotiated twice on one connection.
    if (negotiates == has_session_) return false;
    if (version_ == "3.4" && !decrypt(key_, out.text)) return false;
    return !has_header || take_header(version_, out.text);
}

void LampLink::on_key_start(const LAMP_FRAME_S& request, bool lies) {
    if (request.text.size() < RAND_SIZE) return fail();
    rand_a_ = request.text.substr(0, RAND_SIZE);
    rand_b_ = uni_random_string(RAND_SIZE);
    // Proves knowledge of the local key by signing the peer's random string. With lies, the lamp
    // signs its own instead, so the proof doesn't match what the peer expects.
    const std::string proof = cloud_hmac(key_, lies ? rand_b_ : rand_a_);
    write(answer_bytes(request.sequence, LAN_TYPE_KEY_ANSWER, 0, rand_b_ + proof));
}

void LampLink::on_key_finish(const LAMP_FRAME_S& request) {
    // An empty rand_b_ means that no key start came before. The check needs the local key, so key_
    // is replaced only afterwards.
    if (rand_b_.empty() || request.text != cloud_hmac(key_, rand_b_)) return fail();
    key_ = session_key(version_, key_, rand_a_, rand_b_);
    has_session_ = true;
}

std::string LampLink::answer_bytes(uint32_t sequence, uint32_t type, uint32_t code,
                                   std::string_view text) const {
    return lamp_wrap(answer_form(version_), key_, {sequence, type, code, std::string(text)});
}

std::string LampLink::report_bytes(uint32_t serial, std::string_view json) const {
    ByteWriter header;
    header.padded_text(version_, 7).be32(serial).be32(1);
    std::string payload(text_of(header.view()));
    // Here the header is encrypted together with the JSON. For 3.3 it must stay readable, so that
    // branch encrypts the JSON alone and bypasses lamp_wrap, which would encrypt both.
    if (version_ != "3.3") {
        payload += R"({"protocol":4,"t":)" + std::to_string(std::time(nullptr)) + R"(,"data":)";
        return answer_bytes(0, LAN_TYPE_REPORT, 0, payload.append(json) + '}');
    }
    std::string bytes;
    (void)lan_frame_wrap(LAN_FORM_CODE_CRC,
                         {0, LAN_TYPE_REPORT, 0, payload + encrypted(key_, json)}, {},
                         bytes);  // that form can't fail
    return bytes;
}

// A send may take only part of the bytes, so the rest is tried again until all are gone or the
// connection ends. Empty input, as from a failed wrap, sends nothing.
void LampLink::write(std::string_view bytes) {
    while (is_open_ && !bytes.empty()) {
        const int sent = tal_net_send(fd_, bytes_of(bytes));
        if (sent <= 0) return hang_up();
        bytes.remove_prefix(size_t(sent));
    }
}
