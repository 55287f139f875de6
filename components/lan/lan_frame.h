// The frames of the LAN, as phones, gateways, Wi-Fi devices and the installer's
// tool exchange them. Numbers are big-endian, sizes in bytes:
//
//   LPV35  00006699 0000 sequence type length | IV 12, AES-128-GCM text, tag 16 | 00009966
//   55AA   000055aa sequence type length | [return code] payload, CRC 4 or HMAC 32, 0000aa55
//
// The length counts what stands between the bars, or behind the only one.
//
// Pure: no state, no settings, no sockets; any thread. Bytes travel as
// std::string and std::string_view, and keys have 16 of them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

constexpr size_t LAN_KEY_SIZE = 16;
constexpr int OPRT_LAN_HEAD_OR_TAIL = -912;

enum LAN_HEAD_E : uint32_t {
    LAN_HEAD_55AA = 0x000055AA,   // protocols "3.3" and "3.4"
    LAN_HEAD_LPV35 = 0x00006699,  // protocol "3.5"
};

// Nothing in a 55AA frame tells its form: the reader must know what to expect.
enum LAN_FORM_E {
    LAN_FORM_LPV35,
    LAN_FORM_CRC,        // a request of "3.3"
    LAN_FORM_CODE_CRC,   // a response of "3.3"
    LAN_FORM_HMAC,       // a request of "3.4"
    LAN_FORM_CODE_HMAC,  // a response of "3.4"
};
LAN_HEAD_E lan_form_head(LAN_FORM_E form);

struct LAN_FRAME_S {
    uint32_t sequence = 0;
    uint32_t type = 0;
    uint32_t ret_code = 0;  // only in the two CODE forms; for LPV35 see lan_frame_take_word
    std::string payload;    // LPV35: the plain text; 55AA: the bytes as they travel
};

// The CRC forms need no key; for the others a wrong size is -2. LPV35 draws its
// IV unless one is given.
int lan_frame_wrap(LAN_FORM_E form, const LAN_FRAME_S& frame, std::string_view key,
                   std::string& out, std::string_view iv = {});

// LPV35: `bytes` is exactly one frame. OPRT_LAN_HEAD_OR_TAIL; -1 for a wrong
// length; the cipher's code for another key or a changed bit.
// 55AA: `bytes` begins with a frame. -2 for a wrong head, length or tail; -1 for
// a wrong HMAC. The CRC is not checked.
int lan_frame_open(LAN_FORM_E form, std::string_view bytes, std::string_view key, LAN_FRAME_S& out);

// What can be read without a key, and so must not be trusted yet.
struct LAN_FRAME_HEAD_S {
    LAN_HEAD_E head = LAN_HEAD_LPV35;
    uint32_t sequence = 0;
    uint32_t type = 0;
    uint64_t total_bytes = 0;  // of the frame, as its length field claims
};
// None: the bytes begin with neither head, or end before the length field does.
std::optional<LAN_FRAME_HEAD_S> lan_frame_peek(std::string_view bytes);

// An LPV35 response has its return code, the "response word", at the start of
// the plain text. It is written low byte first and read high byte first, as the
// peers do: test it only for 0.
std::string lan_frame_with_word(uint32_t word, std::string_view payload);
int lan_frame_take_word(LAN_FRAME_S& frame);  // from `payload` to `ret_code`; -1: too short

// The cipher of 55AA payloads, AES-128-ECB with PKCS#7 padding. Decrypting leaves
// the padding on (see aes_get_actual_length). -2: no key, no text, no whole blocks.
int lan_ecb_encrypt(std::string_view key, std::string_view text, std::string& out);
int lan_ecb_decrypt(std::string_view key, std::string_view text, std::string& out);

// Cuts a stream into whole frames, wherever it was split. Bytes before a head are
// skipped; so is a head with an impossible length or the wrong tail, which is
// logged now and then. Take all frames before the next `add`: then it never keeps
// more than that and one frame.
class LanFrameCutter final {
public:
    LanFrameCutter(LAN_HEAD_E head, size_t max_total_bytes)
        : head_(head), max_total_bytes_(max_total_bytes) {}

    void add(std::string_view bytes);
    std::optional<std::string> next();  // none: it needs more bytes

private:
    void skip_head(const char* why, uint64_t total_bytes);

    const LAN_HEAD_E head_;
    const size_t max_total_bytes_;
    std::string bytes_;
    size_t used_ = 0;  // of `bytes_`: handed out or skipped
    bool complained_ = false;
};
